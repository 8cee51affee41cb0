/** The factory's structure, the shop floor, materials and work orders. */
import type { ProductionApi } from '../../api/production'
import { joinedTopics, type Subsystem } from '../base/subsystem'
import { floor } from './floor'
import {
  hoursOfEquipment,
  linkFinished,
  linkProduction,
  monthsOfReports,
  priceShifts,
  stopsOfSteps,
} from './links'
import { materials } from './materials'
import { unitsOfReports } from './materials/assembly/routings'
import { linkWork, logOldReports, sumDays, wagesOfOrders } from './old-output'
import { workOrders } from './orders'
import { structure } from './structure'
import { sumMonths } from './structure/process-logs'

export const production: Subsystem<ProductionApi> = {
  ...joinedTopics(structure, floor, materials, workOrders),
  upgrades: {
    linkProduction,
    linkFinished,
    priceShifts,
    stopsOfSteps,
    logOldReports,
    unitsOfReports,
    monthsOfReports,
    linkWork,
    sumDays,
    wagesOfOrders,
    hoursOfEquipment,
    sumMonths,
  },
}
