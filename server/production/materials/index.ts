import type { MaterialsApi } from '../../../api/production/materials'
import type { Subsystem } from '../../base/subsystem'
import { totalsTables } from './records'

export const materials: Subsystem<MaterialsApi> = { endpoints: {}, tables: { lineSideTotals: totalsTables } }
