/** The factory's structure, the shop floor, materials and work orders. */
import type { ProductionApi } from '../../api/production'
import { joinedTopics, type Subsystem } from '../base/subsystem'
import { floor } from './floor'
import { materials } from './materials'
import { workOrders } from './orders'
import { structure } from './structure'

export const production: Subsystem<ProductionApi> = joinedTopics(structure, floor, materials, workOrders)
