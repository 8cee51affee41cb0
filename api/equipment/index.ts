/*
 * Merges the route maps of devices, boards, patrols and quality into one type.
 */
import type { BoardsApi } from './boards'
import type { DevicesApi } from './devices'
import type { PatrolsApi } from './patrols'
import type { QualityApi } from './quality'

export interface EquipmentApi extends DevicesApi, BoardsApi, PatrolsApi, QualityApi {}
