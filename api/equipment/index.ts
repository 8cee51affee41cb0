import type { PatrolsApi } from './patrols'
import type { QualityApi } from './quality'

export interface EquipmentApi extends PatrolsApi, QualityApi {}
