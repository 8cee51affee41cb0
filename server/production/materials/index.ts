import type { MaterialsApi } from '../../../api/production/materials'
import type { Subsystem } from '../../base/subsystem'

export const materials: Subsystem<MaterialsApi> = { endpoints: {} }
