/** Brings the orders of older versions up to date, with the papers of their goods. */
import { sum, toYuan } from '../../../api/money'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { SO_STATES } from '../../../api/sales/orders/states'
import { dayText } from '../../../api/times'
import type { OrderLine } from '../../../api/sales/orders/chain'
import { type Upgrade } from '../../base/upgrades'
import { costMade } from '../../finance/ledger/later-costs'
import { takeBackCostOf } from '../../finance/ledger/sale-vouchers'
import { dispatchedFor } from '../../production/orders/chained'
import { WORKORDERS } from '../../production/orders/records'
import { soldOf } from './chain/store'
import { ORDERS } from './orders'
import { CHAIN_ORDERS, CHAIN_WORK, SHIPMENTS } from './records'

/**
 * Goods that were made for customers lay in the stores without a cost, and each bill took a share of what production held. Those of the
 * orders in hand are costed from their papers, as if that had always been so: what has left for them costs what it has taken.
 */
export const costsOfMadeGoods: Upgrade = async (change) => {
  const { sql, session } = change
  const { company } = session
  await sql`update stock_docs set reason = 'made' where company = ${company} and reason = 'issue' and moved > 0
    and (undo like 'finish %' or undo like 'made %')`
  // What others bear of a work order's cost stood with it, and with the line of its order.
  type Maker = Pick<WorkOrder, 'no' | 'order' | 'item' | 'part'> & { stored?: { work?: number } }
  type Lost = NonNullable<OrderLine['lostBy']>[number] & { cents?: number; work?: number }
  // Both name all the reasons of an index, which finds them by that.
  const giveUp = ({ no, order }: Maker, yuan: number) =>
    sql`update stock_docs set order_no = ${order}, work = ${yuan} * moved / (select sum(moved) from stock_docs as own
          where own.company = ${company} and own.record = ${no} and own.reason = 'made' and own.moved > 0
            and own.reason in ('issue', 'line', 'made'))
      where company = ${company} and record = ${no} and reason = 'made' and moved > 0
        and reason in ('issue', 'line', 'made')`
  const makers: Maker[] = [
    ...(await WORKORDERS.all(change)),
    ...(await CHAIN_WORK.all(change)).map((work) => ({ ...work, no: work.wo_no, order: work.order_no })),
  ]
  for (const maker of makers) if (maker.stored?.work) await giveUp(maker, maker.stored.work)
  for (const { order_no, items, status } of await CHAIN_ORDERS.all(change))
    for (const [line, { lostBy = [] }] of SO_STATES[status].open ? [] : items.entries()) {
      const given = sum(lostBy, ({ cents = 0, work = 0 }: Lost) => toYuan(cents) + work)
      const maker = makers.find(({ order, item = 0, part }) => order === order_no && item === line && !part)
      if (!given || !maker) continue
      await giveUp(maker, given)
      await sql`update stock_docs set work = -cost
        where company = ${company} and order_no = ${order_no} and order_no <> '' and reason in ('sale', 'sold')`
    }
  for (const { id, order_no, own } of await CHAIN_ORDERS.open(change)) {
    const works = [
      ...(await CHAIN_WORK.all(change, { of: id })).flatMap(({ part, wo_no }) => (part ? [] : wo_no)),
      ...(await dispatchedFor(change, order_no)).map(({ no }) => no),
    ]
    if (own || !works.length) continue
    for (const { no, sku = '', paper = '', bill } of await SHIPMENTS.all(change, { of: order_no }))
      await sql`update stock_docs set order_no = ${order_no}, priced = '', reason = ${bill === undefined ? 'sale' : 'sold'}
        where company = ${company} and sku = ${sku} and reason = 'sale' and moved < 0 and cost = 0
          and (undo = ${`shipment ${no}`} or (undo = ${`delivery ${order_no}`} and no = ${paper}))`
    await takeBackCostOf(change, order_no)
    for (const no of works) {
      await sql`update stock_docs set order_no = ${order_no}
        where company = ${company} and record = ${no} and reason = 'made' and reason in ('issue', 'line', 'made')`
      await costMade(change, no, dayText())
    }
  }
}

/** What had replaced other goods, or was paid back, counted among the pieces that pay for an order. */
export const onlyPaidPieces: Upgrade = async (change) => {
  for (const order of await CHAIN_ORDERS.all(change)) {
    const cameBack = order.items.some(({ replaced, refunded }) => replaced || refunded)
    const row = cameBack && (await ORDERS.get(change, order.order_no))
    if (row) await ORDERS.put(change, { ...row, sold: soldOf(order) })
  }
}
