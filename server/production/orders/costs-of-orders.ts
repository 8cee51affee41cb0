/** What sales orders bear for their goods, as the papers of these tell: for those that their work orders have made, and for others. */
import { groupBy } from '../../../api/groups'
import { sum, toYuan } from '../../../api/money'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { undeliveredOf } from '../../../api/sales/orders/rules'
import { SO_STATES } from '../../../api/sales/orders/states'
import type { Amount } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { goodsOf } from '../../sales/orders/chain/store'
import { CHAIN_ORDERS } from '../../sales/orders/records'
import { valueOf } from '../../warehouse/costs/values'
import { stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'

/** What is there of each line of a customer's order and hasn't left yet, and how much the customer pays for. */
const linesOf = CHAIN_ORDERS.derived((order) =>
  order.items.flatMap((line, item) => {
    if (order.own) return []
    const { sku, unit, qty: awaited } = goodsOf(order, item, undeliveredOf(line))
    const paid = SO_STATES[order.status].open ? line.qty : Math.min(line.qty, line.delivered_qty)
    return { order: order.order_no, item, sku, unit, awaited, paid: goodsOf(order, item, paid).qty }
  }),
)

/** What an order has got from the stock, as no work order has made it for that, with the latest day on which some has left. */
interface FromStock {
  order: string
  sku: string
  /** Its lines that are for these goods. */
  items: number[]
  /** How much of these lines that is. */
  share: number
  /** What these have cost, in yuan. */
  material: number
  work: number
  at: string
}

/**
 * A sales order bears the goods that have left for it by their papers, and those that are there for it. The others lie in the stock, or
 * whoever has taken them bears them: that is `givenUp`, in yuan, by the work order that has made them.
 */
export async function costsOfOrders(reading: InCompany, works: readonly Pick<WorkOrder, 'no' | 'part'>[]) {
  const { sql, session } = reading
  type Moves = Omit<FromStock, 'items' | 'share'> & { maker: string; qty: number }
  const moves = await sql<Moves>`
    select order_no as "order", sku, case when reason = 'made' then record else '' end as maker,
      sum(case when reason = 'issue' then 0 else moved end) as qty, max(at) as at,
      sum(case when moved < 0 then -cost else cost end) as material, sum(case when moved < 0 then -work else work end) as work
    from stock_docs
    where company = ${session.company} and order_no <> '' and moved <> 0
      and (reason in ('made', 'sale', 'sold') or (reason = 'issue' and (record = no or undo like 'outside %')))
    group by 1, 2, 3`
  const lines = (await linesOf(reading)).flat()
  for (const { order, sku, awaited, unit } of lines) {
    if (!awaited) continue
    const held = await valueOf(reading, sku)
    const qty = -(await inStock(reading, { sku, qty: awaited, unit }))
    const costing = (cents: number) => (held.qty > 0 ? (toYuan(cents) / held.qty) * qty : 0)
    moves.push({
      order,
      sku,
      maker: '',
      qty,
      material: costing(held.cents),
      work: costing(held.work),
      at: '',
    })
  }
  const parts = new Set(works.flatMap(({ no, part }) => (part ? no : [])))
  const givenUp = new Map<string, number>()
  const fromStock: FromStock[] = []
  for (const goods of groupBy(moves, ({ order, sku, maker }) =>
    parts.has(maker) ? maker : `${order} ${sku}`,
  ).values()) {
    const [{ order, sku }] = goods as [Moves]
    const [made, got] = [goods.filter(({ maker }) => maker), goods.filter(({ maker }) => !maker)]
    const total = (own: readonly Moves[], of: 'qty' | 'material' | 'work') =>
      Math.abs(sum(own, (each) => each[of]))
    const qty = total(got, 'qty')
    const isMade = qty ? Math.min(1, total(made, 'qty') / qty) : 1
    const cost = (own: readonly Moves[]) => total(own, 'material') + total(own, 'work')
    for (const { maker, material, work } of made)
      givenUp.set(maker, (material + work) * (1 - (cost(got) * isMade) / cost(made)) || 0)
    if (isMade === 1) continue
    const own = lines.filter((line) => line.order === order && line.sku === sku)
    let paid = 0
    for (const line of own) paid += await inStock(reading, { ...line, qty: line.paid })
    const [items, share] = [own.map(({ item }) => item), Math.min(1, (qty * (1 - isMade)) / (paid || qty))]
    const at = got.reduce((latest, each) => (each.at > latest ? each.at : latest), '')
    const [material, work] = [total(got, 'material') * (1 - isMade), total(got, 'work') * (1 - isMade)]
    fromStock.push({ order, sku, items, share, at, material, work })
  }
  return { givenUp, fromStock }
}

const inStock = async (reading: InCompany, goods: Amount & { sku: string }) =>
  (await inStockUnitIfKnown(reading, goods, (await stockRowOf(reading, goods.sku)) ?? {})) ?? 0
