/*
 * Merges the request maps of production's areas into one, keyed by method and path.
 */
import type { FloorApi } from './floor'
import type { MaterialsApi } from './materials'
import type { WorkOrdersApi } from './orders'
import type { StructureApi } from './structure'

export interface ProductionApi extends StructureApi, FloorApi, MaterialsApi, WorkOrdersApi {}
