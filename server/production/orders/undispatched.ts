/** What of a sales order no work order makes yet. */
import { exact, round, sum } from '../../../api/money'
import { madeInAll, quantityOf } from '../../../api/production/orders/rules'
import type { Dispatchable } from '../../../api/production/orders/work-orders'
import { routingsOf } from '../../../api/production/structure/routing-rules'
import type { ChainOrder } from '../../../api/sales/orders/chain'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { perPiece, unmadeOf } from '../../../api/sales/orders/rules'
import { inUnit } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { productOf } from '../../sales/orders/chain/store'
import { dispatchable, withMade } from '../../sales/orders/dispatch'
import { stockedFor } from '../../sales/orders/chain/goods-for'
import { ROUTINGS } from '../structure/records'
import { WORKORDERS } from './records'

/** How many pieces a work order will still bring into the store. */
const toCome = WORKORDERS.derived((workOrder) => {
  const { order, item, inDone, receipt } = workOrder
  const pieces = Math.max(0, madeInAll(workOrder) - (receipt?.qty ?? 0))
  return inDone ? undefined : { order, item, pieces }
})

/** What work orders make for a sales order, or have made. */
const planned = WORKORDERS.derived((workOrder) => {
  const { order, unit } = workOrder
  return { order, unit, qty: madeInAll(workOrder) }
})

/** What is left to make of a sales order, and what lies in a store for it. Refuses for an order that can't be dispatched. */
export async function undispatched(reading: InCompany, row: SalesOrder) {
  const { order } = await dispatchable(reading, row)
  return {
    products: await productsOf(reading, row, order),
    ...(order ? await stockedFor(reading, order) : { stocked: '', heldBack: '' }),
  }
}

async function productsOf(reading: InCompany, row: SalesOrder, order?: ChainOrder): Promise<Dispatchable[]> {
  const routings = await ROUTINGS.all(reading)
  const madeBy = (prod: string) => {
    const [only, another] = routingsOf(routings, prod)
    return another ? undefined : only?.code
  }
  if (!order) {
    const { qty, unit } = quantityOf(row.qty, row.unmade || undefined)
    const own = (await planned(reading)).filter((each) => each.order === row.id)
    const given = sum(own, (each) => inUnit(each.qty, each.unit, unit) ?? 0)
    return [{ prod: row.prod, qty: qty && Math.max(0, exact(qty - given)), unit, rt: madeBy(row.prod) }]
  }
  return (await afterWork(reading, order)).map((line) => {
    const [left, prod] = [unmadeOf(line), productOf(line) || '—']
    const { dispatched, qty, unit } = line
    const open = dispatched
      ? { qty: round(left / perPiece(line), 6), unit: dispatched.unit }
      : quantityOf(`${qty} ${unit}`, left)
    return { prod, ...open, rt: madeBy(prod) }
  })
}

/** The order's lines once all of production's work orders have brought in their goods. */
export async function afterWork(reading: InCompany, { order_no, items }: ChainOrder) {
  const own = (await toCome(reading)).filter(({ order }) => order === order_no)
  return own.reduce((lines, { pieces, item }) => withMade(lines, pieces, item), items)
}
