/** Work orders from their dispatch to the goods' receipt, with their costs and overviews. */
import { joined } from '../../../api/joined'
import type { WorkOrdersApi } from '../../../api/production/orders'
import type { Subsystem } from '../../base/subsystem'
import { outputTables } from '../work-done/daily-output'
import { costs } from './costs'
import { keepGivenBack, pickedGoods } from './given-back'
import { tellMaterialIsIn } from './material-in'
import { operations, operationDuty } from './operations'
import { finishedWorkOrders, openWorkOrders, overviews, runningWorkOrders } from './overviews'
import { pickUndo, laidUndo, wantedByWork } from './picks'
import { goodsCodeTables, steps, madeUndo } from './work-orders'

/**
 * Other subsystems reach work orders through `hears`. Under `handedOut`, `pickedGoods` tells which
 * work orders still hold a material and takes it back, and `keepGivenBack` records returned goods
 * as a pick with negative quantities. An undo is offered to three handlers, for goods made,
 * material picked and material laid at the line.
 */
export const workOrders: Subsystem<WorkOrdersApi> = {
  endpoints: joined(steps, operations, overviews, costs),
  tables: { goodsCodes: goodsCodeTables, dailyOutput: outputTables },
  waiting: [openWorkOrders, finishedWorkOrders],
  figures: [runningWorkOrders],
  hears: {
    givenBack: [keepGivenBack],
    goodsIn: [tellMaterialIsIn],
    handedOut: [pickedGoods],
    personLeaves: [operationDuty],
    undo: [madeUndo, pickUndo, laidUndo],
    wanted: [wantedByWork],
  },
}
