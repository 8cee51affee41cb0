import type { StructureApi } from '../../../api/production/structure'
import type { Subsystem } from '../../base/subsystem'

export const structure: Subsystem<StructureApi> = { endpoints: {} }
