import type { QualityApi } from './quality'

export interface EquipmentApi extends QualityApi {}
