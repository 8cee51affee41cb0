/** The factory's structure, the shop floor, materials and work orders. */
import type { ProductionApi } from '../../api/production'
import { joinedTopics, type Subsystem } from '../base/subsystem'
import { floor } from './floor'
import { materials } from './materials'
import { unitsOfReports } from './materials/assembly/routings'
import { linkProduction, stopsOfSteps } from './old-links'
import { linkFinished, linkWork, logOldReports, monthsOfReports, sumDays, wagesOfOrders } from './old-output'
import { hoursOfEquipment, priceShifts } from './old-shifts'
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
