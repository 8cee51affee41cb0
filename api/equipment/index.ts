import type { BoardsApi } from './boards'
import type { DevicesApi } from './devices'

export interface EquipmentApi extends DevicesApi, BoardsApi {}
