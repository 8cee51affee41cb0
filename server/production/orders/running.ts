/** The work orders that are being made, as every screen that names them counts them. */
import { LINE_DISPATCH_STATES, WORK_ORDER_STATES } from '../../../api/production/states'
import type { PlannedWork } from '../../../api/sales/orders/chain'
import { WO } from '../../../api/sales/orders/states'
import type { InCompany } from '../../base/lists'
import { CHAIN_WORK } from '../../sales/orders/records'
import { LINE_DISPATCHES, LINES } from '../structure/records'
import { countBegun, unfinishedWorkOrders, workOrderCounts } from './records'

/** Production's own, and those of the chain. */
export async function countRunning(reading: InCompany) {
  const chained = (await CHAIN_WORK.open(reading)).filter(({ status }) => status === WO.making)
  return (await countBegun(reading)) + chained.length
}

const chainStates = CHAIN_WORK.derived(({ status }) => (status === WO.closed ? undefined : { status }))

/** How many there are, and how many of them are finished: production's own, and those of the chain. */
export async function countWorkOrders(reading: InCompany) {
  const own = await workOrderCounts(reading)
  const chained = await chainStates(reading)
  const made = chained.filter(({ status }) => status === WO.made).length
  return { total: own.total + chained.length, finished: own.已完工 + made }
}

const dispatched = LINE_DISPATCHES.derived(({ wo, lineId, st }) =>
  wo && LINE_DISPATCH_STATES[st].open ? { wo, lineId } : undefined,
)

/** Production's own that are unfinished, each with the line that makes it, as the chain shows its work orders. */
export async function plannedWork(reading: InCompany): Promise<PlannedWork[]> {
  const lines = await LINES.all(reading)
  const lineIds = new Map((await dispatched(reading)).map(({ wo, lineId }) => [wo, lineId]))
  const lineOf = (no: string) => lines.find(({ id, wo }) => wo === no || id === lineIds.get(no))?.name ?? ''
  return (await unfinishedWorkOrders(reading)).map(({ no, prod, cus = '', qty, done, unit, due, st }) => ({
    wo_no: no,
    product_name: prod,
    customer_name: cus,
    pe: due,
    line_name: lineOf(no),
    qty,
    done_qty: done,
    unit,
    status: WORK_ORDER_STATES[st].begun ? WO.making : WO.waiting,
  }))
}
