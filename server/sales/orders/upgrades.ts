/** Brings the payments, bills and shipments of older versions up to date: they say what they belong to. */
import { LOSS, RECEIVABLE } from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { round, sum, toCents, toYuan } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { WITH_BILL } from '../../../api/sales/orders/rules'
import { SO_STATES } from '../../../api/sales/orders/states'
import { dayText } from '../../../api/times'
import type { ChainOrder, OrderLine } from '../../../api/sales/orders/chain'
import { foldedName } from '../../../api/names'
import { soundsOutside } from '../../../api/warehouse/wanted'
import type { Payment, Shipment } from '../../../api/sales/orders/desk'
import { renewRows, type Upgrade } from '../../base/upgrades'
import { costMade } from '../../finance/ledger/later-costs'
import { unbilledDebts } from '../../finance/ledger/opening-bills'
import { postReceipt, receiptKey } from '../../finance/ledger/receipt-vouchers'
import { takeBackCostOf } from '../../finance/ledger/sale-vouchers'
import { OPENED } from '../../finance/ledger/typed-bills'
import { dispatchedFor } from '../../production/orders/chained'
import { WORKORDERS } from '../../production/orders/records'
import { linesOf } from '../../finance/ledger/vouchers'
import { storeValue, valueOf } from '../../warehouse/costs/values'
import { noteOutside } from '../../warehouse/documents/outside'
import { rowsOf, stockAt, stockRowOf, storeRow } from '../../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { CUSTOMERS } from '../customers/parties'
import { type Bill, receivableRows } from './receivables/bill-rows'
import { changeBill } from './receivables/bills'
import { newNumber, partyOf, writeOff } from './receivables/receipts'
import { unbilledGoods } from './receivables/unbilled'
import { billedOf } from './dispatch'
import { goodsOf, storeOrder, withProduced } from './chain/store'
import { CHAIN_ORDERS, CHAIN_WORK, PAYMENTS, SHIPMENTS } from './records'
import { credit } from './returns'

/** Payments say which bills have taken them: the one that they were entered for, or else the oldest. */
export const billsOfPayments: Upgrade = async (change) => {
  const { sql, session } = change
  const paid = await sql<Bill>`select *, received - typed as received from receivables
    where company = ${session.company} and received > typed order by bill_date, id`
  const bills = groupBy(paid, ({ party, customer }) => party || customer)
  const payments: (Payment & { recovered?: number })[] = await PAYMENTS.all(change)
  const refunds = groupBy(payments, ({ refunds: no }) => no)
  for (const payment of payments.toSorted((a, b) => Number(!a.bill) - Number(!b.bill))) {
    const { no, party, cus, amount, advance, recovered = 0, bill: meant } = payment
    let left = toCents(amount - advance - recovered + sum(refunds.get(no) ?? [], (refund) => refund.amount))
    const settled: Payment['settled'] = {}
    const own = bills.get(party || cus) ?? []
    for (const bill of [...own.filter(({ id }) => id === meant), ...own]) {
      const part = Math.max(0, Math.min(left, bill.received))
      settled[bill.id] = (settled[bill.id] ?? 0) + part || undefined
      bill.received -= part
      left -= part
    }
    await PAYMENTS.put(change, { ...payment, settled })
  }
}

/** Typed bills say which voucher books them: the first one by hand that has added to their customer's debt in their month since. */
export const vouchersOfBills: Upgrade = async ({ sql, session }) => {
  await sql`update receivables set voucher = coalesce((
      select min(entry.id) from fin_lines as line join fin_vouchers as entry
        on entry.company = line.company and entry.id = line.voucher
      where line.company = receivables.company and code = '1122' and debit > 0 and entry.id > receivables.id and undone = 0
        and (source = 'manual' and line.period = substr(bill_date, 1, 7)
            and (who = customer or line.party = receivables.party and line.party <> '')
          or source_key like 'receivable ' || receivables.id || ' %')), 0)
    where company = ${session.company} and typed_by <> ''`
}

/** Money that was typed on a bill is a payment for it. The books have it where they hold no more than is still owed. */
export const paymentsOfTypedMoney: Upgrade = async (change) => {
  const { sql, session } = change
  // Nobody was asked to book these.
  await sql`update receivables set voucher = ${OPENED} where company = ${session.company}
    and typed = amount and voucher = 0 and unsold is null`
  const bills = await sql<Bill & { typed: number }>`select * from receivables
    where company = ${session.company} and typed > 0 order by id`
  const unbilled = bills.length ? await unbilledDebts(change) : new Map<string, number>()
  for (const { id, party, customer: cus, typed, typed_by: by, bill_date, order_no } of bills) {
    const no = await newNumber(change)
    const paid = {
      party,
      cus,
      at: bill_date || dayText(),
      way: WITH_BILL,
      note: `应收收款 ${order_no}`.trim(),
    }
    const settled = { [id]: typed }
    await PAYMENTS.put(change, { ...paid, no, by, amount: toYuan(typed), advance: 0, bill: id, settled })
    const who = foldedName((await CUSTOMERS.get(change, party))?.name ?? cus)
    const owed = unbilled.get(who) ?? 0
    const amount = toYuan(Math.max(0, Math.min(typed, owed)))
    unbilled.set(who, owed - toCents(amount))
    const head = { key: receiptKey(no), summary: `收款 ${no} ${cus}`, party: partyOf(paid) }
    await postReceipt(change, { ...head, amount, advance: 0, way: paid.way, date: paid.at })
  }
}

/** Bills that a voucher by hand has written off were still collected. What the books lack of them is settled by it, the newest first. */
export const billsOfLosses: Upgrade = async (change) => {
  const { sql, session } = change
  const losses = await sql<{ id: number; date: string; summary: string; name: string }>`
    select id, vdate as date, summary, by_name as name from fin_vouchers
    where company = ${session.company} and source = 'manual' and undone = 0 and id in (
      select voucher from fin_lines where company = ${session.company} and code = ${LOSS} and debit > 0)
    order by id desc`
  const unbilled = losses.length ? await unbilledDebts(change) : new Map<string, number>()
  for (const { id, name, ...voucher } of losses) {
    const lines = await linesOf(change, id)
    for (const line of lines.filter(({ code }) => code === RECEIVABLE)) {
      const who = foldedName((await CUSTOMERS.get(change, line.party))?.name ?? line.who)
      const owed = unbilled.get(who) ?? 0
      line.credit = Math.min(line.credit, Math.max(0, -owed))
      unbilled.set(who, owed + line.credit)
    }
    await writeOff({ ...change, session: { ...session, name } }, id, { ...voucher, lines })
  }
}

/** Shipments say by which bill they are billed: the first one of their order since. What was taken off an order is for what came back first. */
export const billsOfShipments: Upgrade = async (change) => {
  const { sql, session } = change
  const bills = await sql<Bill>`select * from receivables
    where company = ${session.company} and order_no <> '' and typed_by = '' order by id`
  const own = groupBy(bills, ({ order_no }) => order_no)
  const orders = new Map((await CHAIN_ORDERS.all(change)).map((order) => [order.order_no, order]))
  const taken = new Map<string, number>()
  for (const shipment of await SHIPMENTS.all(change)) {
    const { order: no, at, served, qtyN = 0, back = 0, unbilledBack = 0 } = shipment
    const { items = [], credited = 0, billed } = orders.get(no) ?? {}
    const line = served && items[served.line]
    const isBilled = line && billed && billedOf({ billed }, line) >= line.delivered_qty
    const bills = own.get(no) ?? []
    const bill = (bills.find(({ bill_date }) => bill_date >= at) ?? (isBilled ? bills.at(-1) : undefined))?.id
    const each = served && qtyN ? (served.qty * (items[served.line]?.price ?? 0)) / qtyN : 0
    const amount = round(Math.min(credited - (taken.get(no) ?? 0), each * (back - unbilledBack)))
    taken.set(no, (taken.get(no) ?? 0) + Math.max(0, amount))
    if (bill || amount > 0)
      await SHIPMENTS.put(change, { ...shipment, bill, ...(amount > 0 && { credited: { amount, day: at } }) })
  }
}

/** Shipments without an order say which receivables are for them: those that were typed for their customer since their month. */
export const billsOfShipmentsAlone: Upgrade = async (change) => {
  const { sql, session } = change
  const bills = await sql<Bill>`select * from receivables
    where company = ${session.company} and typed_by <> '' order by id`
  for (const { no, party, at, amount } of await unbilledGoods(change)) {
    let left = toCents(amount)
    const billed: Shipment['billed'] = {}
    for (const bill of bills.filter((each) => each.party === party)) {
      const part = (bill.bill_date || at) < at.slice(0, 7) ? 0 : Math.min(left, bill.amount)
      if (part) billed[bill.id] = toYuan(part)
      bill.amount -= part
      left -= part
    }
    await SHIPMENTS.put(change, { ...(await SHIPMENTS.get(change, no))!, billed })
  }
}

/** What was typed for an order in hand says that its deliveries book it. */
export const billsOfOrdersInHand: Upgrade = async (change) => {
  for (const { party, order_no } of await CHAIN_ORDERS.open(change))
    for (const bill of await receivableRows(change, party))
      if (bill.order_no === order_no && bill.unsold === null && !bill.voucher)
        await changeBill(change, bill, { ...bill, unsold: bill.amount })
}

/** What goes back to a customer says how much it is. */
export const amountsOfRefunds: Upgrade = (change) =>
  renewRows(change, PAYMENTS, (payment) =>
    payment.goesBack ? { ...payment, goesBack: payment.advance || -payment.amount } : undefined,
  )

/** Lines of orders say what needn't be paid of them, as it came back. */
export const refundsOfLines: Upgrade = async (change) => {
  for (const { credited, ...shipment } of await SHIPMENTS.all(change))
    if (credited) await credit(change, shipment, credited.amount, credited)
}

/** Goods of a product that has a code lay under another one, which production had made up. They are planned with by the first. */
export const codesOfMadeGoods: Upgrade = async (change) => {
  const { sql, session } = change
  const codes = new Map<string, string>()
  for (const { dispatched, product_code } of (await CHAIN_ORDERS.all(change)).flatMap(({ items }) => items)) {
    const made = dispatched?.sku && (await stockRowOf(change, dispatched.sku))
    const own = product_code && (await stockRowOf(change, product_code))
    if (made && product_code && made.sku !== product_code && (!own || own.unit === made.unit))
      codes.set(made.sku, product_code)
  }
  await renewRows(change, CHAIN_ORDERS, (order) => {
    const items = order.items.map((line) => {
      const { dispatched } = line
      return codes.has(dispatched?.sku ?? '')
        ? { ...line, dispatched: { ...dispatched!, sku: undefined } }
        : line
    })
    return items.some((line, item) => line !== order.items[item]) ? { ...order, items } : undefined
  })
  for (const [from, sku] of codes) {
    const known = await stockRowOf(change, sku)
    for (const row of await rowsOf(change, from)) {
      const { qty = 0, loc = row.loc } = (await stockAt(change, sku, row.wh)) ?? {}
      await storeRow(change, { ...row, ...known, wh: row.wh, loc, sku, qty: round(qty + row.qty, 6) })
      await storeRow(change, { ...row, qty: 0 })
    }
    const [made, others] = [await valueOf(change, from), await valueOf(change, sku)]
    const all = {
      ...others,
      qty: round(others.qty + made.qty, 6),
      cents: others.cents + made.cents,
      work: others.work + made.work,
    }
    await storeValue(change, sku, all)
    await storeValue(change, from, { qty: 0, cents: 0, last: 0, work: 0 })
    const { company } = session
    await sql`update batches set sku = ${sku} where company = ${company} and sku = ${from}`
    await sql`update kept_goods set sku = ${sku} where company = ${company} and sku = ${from}`
  }
}

/** It said what a paper by hand was for, and whose cost the goods were since. */
type Lost = NonNullable<OrderLine['lostBy']>[number] & { rel?: string; voucher?: number; cents?: number }

/** Goods that were out to be worked on had once left their order, and came back by the paper with which they had gone. */
export const goodsOutside: Upgrade = async (change) => {
  const { sql, session } = change
  for (const before of await CHAIN_ORDERS.open(change)) {
    let order: ChainOrder = before
    for (const [item, { lostBy = [] }] of before.items.entries())
      for (const lost of lostBy as Lost[]) {
        if (!lost.rel || !soundsOutside(lost.rel)) continue
        const goods = goodsOf(before, item, lost.qty)
        const { sku } = goods
        const row = await stockRowOf(change, sku)
        const qty = row && (await inStockUnitIfKnown(change, goods, row))
        const [paper] = await sql<{ at: string; by: string; wh: string; loc: string; cost: number }>`
          select at, handler as by, wh, loc, cost from stock_docs
          where company = ${session.company} and no = ${lost.no} and sku = ${sku}`
        // With bought ones among them, their cost has left as well.
        if (!qty || !paper || paper.cost) continue
        const { at, by, wh, loc } = paper
        const out = { qty, by, carrier: lost.rel, date: at.slice(0, 10) }
        const { no } = await noteOutside(change, { ...row, wh, loc }, out)
        await sql`update stock_docs set reason = 'outside', moved = 0,
            undo = case when no = ${lost.no} then ${`outside ${no}`} else '' end
          where company = ${session.company} and sku = ${sku} and (no = ${lost.no} or undo = ${`outside ${lost.no}`})`
        const value = await valueOf(change, sku)
        await storeValue(change, sku, { ...value, qty: value.qty + qty })
        const line = order.items[item]!
        const found = {
          ...line,
          produced_qty: round(line.produced_qty + lost.qty, 6),
          lost_qty: rest(line.lost_qty ?? 0, lost.qty) || undefined,
          lostBy: line.lostBy!.filter((each) => each !== lost),
        }
        order = withProduced(order, order.items.with(item, found))
      }
    if (order !== before) await storeOrder(change, order)
  }
}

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
  const giveUp = ({ no, order }: Maker, yuan: number) =>
    sql`update stock_docs set order_no = ${order}, work = ${yuan} * moved / (select sum(moved) from stock_docs as own
          where own.company = ${company} and own.record = ${no} and own.reason = 'made' and own.moved > 0)
      where company = ${company} and record = ${no} and reason = 'made' and moved > 0`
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
        where company = ${company} and order_no = ${order_no} and reason in ('sale', 'sold')`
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
        where company = ${company} and record = ${no} and reason = 'made'`
      await costMade(change, no, dayText())
    }
  }
}
