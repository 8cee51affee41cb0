/** The factory's structure, the shop floor, materials and work orders. */
import type { ProductionApi } from '../../api/production'
import { joinedTopics, type Subsystem } from '../base/subsystem'
import { floor } from './floor'
import { materials } from './materials'
import { linkWork, sumDays, unitsOfDays, wagesOfOrders } from './old-output'
import { countsOfReports, tellersOfReports } from './old-counts'
import { hoursOfEquipment, unitsOfShifts } from './old-shifts'
import { workOrders } from './orders'
import { structure } from './structure'
import { sumMonths, sumOperations } from './structure/process-logs'

export const production: Subsystem<ProductionApi> = joinedTopics(structure, floor, materials, workOrders, {
  endpoints: {},
  upgrades: {
    linkWork,
    sumDays,
    wagesOfOrders,
    hoursOfEquipment,
    sumMonths,
    unitsOfDays,
    unitsOfShifts,
    unitsOfMonths: sumMonths,
    countsOfReports,
    pricesOfMonths: sumMonths,
    tellersOfReports,
    sumOperations,
  },
})
