/** What sales orders bear for their goods, as the papers of these tell: for those that their work orders have made, and for others. */
import { groupBy } from '../../../api/groups'
import { sum, toYuan } from '../../../api/money'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { undeliveredOf } from '../../../api/sales/orders/rules'
import { SO_STATES } from '../../../api/sales/orders/states'
import type { Amount } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { goodsOf, soldOf } from '../../sales/orders/chain/store'
import { CHAIN_ORDERS } from '../../sales/orders/records'
import { valueOf } from '../../warehouse/costs/values'
import { stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'

/** What is there of each line of a customer's order and hasn't left yet, and how much the customer pays for. */
const linesOf = CHAIN_ORDERS.derived((order) => {
  if (order.own) return []
  const { open } = SO_STATES[order.status]
  return soldOf(order).map(({ qty }, item) => {
    const { sku, unit, qty: awaited } = goodsOf(order, item, open ? undeliveredOf(order.items[item]!) : 0)
    return { order: order.order_no, item, sku, unit, awaited, paid: goodsOf(order, item, qty).qty }
  })
})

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

/** Goods that an order's work orders have made, by their `maker`, or that it has got, below 0. */
type Moves = Omit<FromStock, 'items' | 'share'> & { maker: string; qty: number }

/**
 * A sales order bears the goods that have left for it by their papers, and those that are there for it. The others lie in the stock, or
 * whoever has taken them bears them: that is `givenUp`, in yuan, by the work order that has made them.
 */
export async function costsOfOrders(reading: InCompany, works: readonly Pick<WorkOrder, 'no' | 'part'>[]) {
  const { sql, session } = reading
  const moves = await sql<Moves>`
    select order_no as "order", sku, case when reason = 'made' then record else '' end as maker,
      sum(case when reason = 'issue' then 0 else moved end) as qty, max(at) as at,
      sum(case when moved < 0 then -cost else cost end) as material, sum(case when moved < 0 then -work else work end) as work
    from stock_docs
    where company = ${session.company} and order_no <> '' and moved <> 0
      and (reason in ('made', 'sale', 'sold') or (reason = 'issue' and (record = no or undo like 'outside %')))
    group by 1, 2, 3`
  const lines = (await linesOf(reading)).flat()
  const waiting = lines.filter(({ awaited }) => awaited)
  for (const [sku, own] of groupBy(waiting, (line) => line.sku)) {
    const held = await valueOf(reading, sku)
    const wanted = await Promise.all(own.map((line) => inStock(reading, { ...line, qty: line.awaited })))
    // Others may have taken some of that, or it has burnt.
    const all = Math.max(held.qty, sum(wanted)) || 1
    for (const [at, { order }] of own.entries()) {
      const part = -wanted[at]! / all
      const costs = { material: toYuan(held.cents) * part, work: toYuan(held.work) * part }
      moves.push({ order, sku, maker: '', qty: Math.max(0, held.qty) * part, ...costs, at: '' })
    }
  }
  const parts = new Set(works.flatMap(({ no, part }) => (part ? no : [])))
  const givenUp = new Map<string, Record<'material' | 'work', number>>()
  const fromStock: FromStock[] = []
  const keyOf = ({ order, sku, maker }: Moves) => (parts.has(maker) ? maker : `${order} ${sku}`)
  for (const goods of groupBy(moves, keyOf).values()) {
    const [{ order, sku }] = goods as [Moves]
    const makers = goods.filter(({ maker }) => maker)
    const [made, got] = [totalOf(makers), totalOf(goods.filter(({ maker }) => !maker))]
    // Some of what the order has got may have come from the stock.
    const own = got.qty ? Math.min(1, made.qty / got.qty) : 1
    for (const goods of makers) {
      const givenUpOf = (part: 'material' | 'work') =>
        goods[part] - own * got[part] * (made[part] ? goods[part] / made[part] : goods.qty / (made.qty || 1))
      givenUp.set(goods.maker, { material: givenUpOf('material'), work: givenUpOf('work') })
    }
    if (own === 1) continue
    const served = lines.filter((line) => line.order === order && line.sku === sku)
    const paid = sum(await Promise.all(served.map((line) => inStock(reading, { ...line, qty: line.paid }))))
    fromStock.push({
      order,
      sku,
      items: served.map(({ item }) => item),
      share: Math.min(1, ((1 - own) * got.qty) / (paid || got.qty)),
      material: (1 - own) * got.material,
      work: (1 - own) * got.work,
      at: goods
        .map(({ at }) => at)
        .sort()
        .at(-1)!,
    })
  }
  return { givenUp, fromStock }
}

/** Without its sign. */
function totalOf(moves: readonly Moves[]) {
  const all = (of: 'qty' | 'material' | 'work') => Math.abs(sum(moves, (each) => each[of]))
  return { qty: all('qty'), material: all('material'), work: all('work') }
}

const inStock = async (reading: InCompany, goods: Amount & { sku: string }) =>
  (await inStockUnitIfKnown(reading, goods, (await stockRowOf(reading, goods.sku)) ?? {})) ?? 0
