/**
 * Where the hub's records are kept. An order's row also holds its figures, so that totals over all orders are one
 * query. Every action ends with `saveOrder`, which works them out again from the order's receipts and payments.
 */
import { DEMO_COMPANY } from '../../../api/demo'
import { groupBy } from '../../../api/groups'
import { sum } from '../../../api/money'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import { cashOf } from '../../../api/purchasing/hub/faults'
import { balanceOf, isStocked, orderFigures, orderLines } from '../../../api/purchasing/hub/figures'
import type { Overpaid } from '../../../api/purchasing/hub/hub'
import type { Order, OrderFile, Payment } from '../../../api/purchasing/hub/records'
import { HUB_ORDER_STATES, PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { useInvoice } from '../../approval/documents/invoices'
import { type Change, newId } from '../../base/database'
import { refuse } from '../../base/endpoints'
import { type InCompany, list } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { costOfPurchase, type Delivery, openDeliveries } from '../../warehouse/costs/invoiced'
import { demoFiles, demoInvoices, demoNotes, demoPayments, demoPrepayments, demoReceipts } from './demo'

/** The index by supplier holds every figure, so that totals never read the orders themselves. */
export const hubTables = madeIn(
  6,
  `create table hub_orders (
    company bigint not null, no text not null, place bigint not null, sup text not null, st text not null,
    date text not null, expect_date text not null, late_after text not null, is_full bigint not null,
    amount double precision not null, payable double precision not null, paid double precision not null,
    transit_qty double precision not null, transit_amt double precision not null,
    unshipped double precision not null, receipts bigint not null, notes bigint not null, payments bigint not null,
    data text not null, sup_id text not null default '', primary key (company, no));
  create index hub_orders_by_place on hub_orders (company, place)`,
  `create index hub_orders_sums on hub_orders (company, date, amount, transit_qty, transit_amt)`,
  `create index hub_orders_unpaid on hub_orders (company, place, notes, payable, paid, sup, no) where payable > paid`,
  // Quantities are added up by their units, from the lines.
  `create index hub_orders_by_supplier on hub_orders (company, sup_id, sup, place, late_after, is_full, amount, payable,
    paid, transit_qty, transit_amt, receipts, notes, payments)`,
  `create index hub_orders_on_their_way on hub_orders (company) where is_full = 0`,
)

/** Receipts and inbound notes are found by their order, payments and prepayments by their supplier. */
export const GOODS_RECEIPTS = list('goodsReceipts', {
  read: 'prices',
  key: 'no',
  of: ({ po }) => po,
  held: true,
  demo: demoReceipts,
})
export const INBOUND_NOTES = list('inboundNotes', {
  read: 'prices',
  key: 'no',
  of: ({ po }) => po,
  demo: demoNotes,
})
export const SUPPLIER_PAYMENTS = list('supplierPayments', {
  read: 'prices',
  key: 'no',
  of: ({ supId }) => supId,
  open: ({ st }) => !PAYMENT_STATES[st].paid,
  demo: demoPayments,
})
export const PREPAYMENTS = list('prepayments', {
  read: 'prices',
  key: 'no',
  of: ({ supId }) => supId,
  open: (prepayment) => exceeds(balanceOf(prepayment), 0),
  demo: demoPrepayments,
})

/** The largest body of a request with photos and signatures. */
export const WITH_PICTURES = 8_000_000

export async function orderByNumber({ sql, session }: InCompany, no: string): Promise<Order | undefined> {
  const [row] = await sql<{ data: string }>`
    select data from hub_orders where company = ${session.company} and no = ${no}`
  return row && JSON.parse(row.data)
}

export async function fileOf(reading: InCompany, no: string): Promise<OrderFile> {
  const order = (await orderByNumber(reading, no)) ?? refuse('单据不存在')
  const payments = []
  for (const each of order.pays) payments.push((await SUPPLIER_PAYMENTS.get(reading, each))!)
  const receipts = (await GOODS_RECEIPTS.all(reading, { of: no })).toReversed()
  return withCost(reading, { order, receipts, payments })
}

/** Adds what the store's papers tell by now of the goods' cost. */
export async function withCost(reading: InCompany, file: OrderFile): Promise<OrderFile> {
  const cost: Record<string, number> = {}
  for (const [undo, yuan] of await costOfPurchase(reading, file.order.no)) {
    const no = file.receipts.find((receipt) => receiptKey(receipt.no) === undo)?.no ?? ''
    cost[no] = sum([cost[no] ?? 0, yuan])
  }
  return { ...file, cost }
}

/** The file of an order whose goods may be shipped, received and paid. */
export async function placedFile(reading: InCompany, no: string) {
  const file = await fileOf(reading, no)
  const { st } = file.order
  return HUB_ORDER_STATES[st].placed ? file : refuse(`该采购单状态为「${st}」，不能发货、验收或付款`)
}

export async function saveOrder(change: InCompany, old: OrderFile) {
  const { sql, session } = change
  const file = await withCost(change, old)
  const { order, receipts } = file
  const { amount, payable, paid, isFull, transitQty, transitAmt, unshipped } = orderFigures(file)
  if (HUB_ORDER_STATES[order.st].says === 'arrivals')
    order.st = isFull ? '已验收' : receipts.length ? '部分验收' : '待验收'
  const notes = receipts.filter(isStocked).length
  // Goods in transit are late once the first day that anybody promised has passed.
  const [lateAfter = ''] = [order.expectDate, ...order.shipments.map(({ eta }) => eta)].filter(Boolean).sort()
  await sql`insert into hub_orders (company, no, place, sup_id, sup, st, date, expect_date, late_after, is_full, amount,
      payable, paid, transit_qty, transit_amt, unshipped, receipts, notes, payments, data)
    values (${session.company}, ${order.no}, ${newId()}, ${order.supId}, ${order.sup}, ${order.st},
      ${order.date}, ${order.expectDate}, ${lateAfter}, ${isFull}, ${amount}, ${payable}, ${paid}, ${transitQty},
      ${transitAmt}, ${unshipped}, ${receipts.length}, ${notes}, ${file.payments.length}, ${JSON.stringify(order)})
    on conflict (company, no) do update set
      st = excluded.st, late_after = excluded.late_after, amount = excluded.amount, is_full = excluded.is_full, payable = excluded.payable,
      paid = excluded.paid, transit_qty = excluded.transit_qty,
      transit_amt = excluded.transit_amt, unshipped = excluded.unshipped, receipts = excluded.receipts,
      notes = excluded.notes, payments = excluded.payments, data = excluded.data`
}

/** The store's papers tell another cost of a purchase, which may be an order of the hub. */
export async function reckonOrder(change: InCompany, no: string) {
  if (await orderByNumber(change, no)) await saveOrder(change, await fileOf(change, no))
}

/**
 * The lines of all orders that aren't received in full, and of those placed in that month. Goods that the stock doesn't know
 * yet have no code.
 */
export async function hubLines(reading: InCompany, month = 'none') {
  const open = await reading.sql<{ data: string; receipts: number }>`
    select data, receipts from hub_orders
    where company = ${reading.session.company} and (is_full = 0 or date >= ${month} and date < ${`${month}z`})`
  const lines = []
  for (const row of open) {
    const order: Order = JSON.parse(row.data)
    const receipts = row.receipts ? await GOODS_RECEIPTS.all(reading, { of: order.no }) : []
    lines.push(
      ...orderLines({ order, receipts }).map((line) => ({
        ...line,
        no: order.no,
        sup: order.sup,
        by: order.by,
        at: order.date,
        /** What was given up isn't bought. */
        bought: HUB_ORDER_STATES[order.st].over ? line.received : line.qty,
        placed: HUB_ORDER_STATES[order.st].placed === true,
      })),
    )
  }
  return lines
}

/** What the hub's orders still await, for the other book. */
export const awaitedByHub = async (reading: InCompany) =>
  (await hubLines(reading)).flatMap(({ toReceive, ...line }) =>
    toReceive ? { ...line, qty: toReceive } : [],
  )

/** By order: the money that its payment orders still ask for. What a prepayment covers is settled at once. */
export async function unsettled(reading: InCompany) {
  const orders = groupBy(await SUPPLIER_PAYMENTS.open(reading), ({ po }) => po)
  return new Map([...orders].map(([po, own]) => [po, sum(own, cashOf)]))
}

export async function countOrders({ sql, session }: InCompany) {
  const [all] = await sql<{ count: number }>`
    select count(*) as count from hub_orders where company = ${session.company}`
  return all!.count
}

export async function fillTheDemo({ sql }: Change) {
  const change = { sql, session: { company: DEMO_COMPANY } }
  for (const file of demoFiles()) await saveOrder(change, file)
  for (const invoice of demoInvoices()) await useInvoice(change, invoice)
}

/** What was paid for the supplier's other orders, and none of their accepted goods needs. */
export async function overpaidBeside(reading: InCompany, { no, supId }: Order) {
  const orders = await reading.sql<{ no: string }>`select no from hub_orders
    where company = ${reading.session.company} and sup_id = ${supId} and no <> ${no} and paid > payable`
  const overpaid: Overpaid[] = []
  for (const { no: po } of orders) overpaid.push(...overpaidOf(await fileOf(reading, po)))
  return overpaid
}

/** The same, where it is a prepayment by now, as the other order was ended. */
export const creditsBeside = async (reading: InCompany, { no, supId }: Order) =>
  (await PREPAYMENTS.open(reading)).flatMap((credit): Overpaid[] => {
    const { invoice, po } = credit
    const isOthers = invoice && credit.supId === supId && po !== no
    return isOthers ? [{ payment: '', po, invoice, amt: balanceOf(credit) }] : []
  })

/** What was paid for an order, and none of its accepted goods needs. */
export function overpaidOf(file: OrderFile) {
  const { payable, settled } = orderFigures(file)
  let left = rest(settled, payable)
  return file.payments.flatMap(({ no: payment, po, st, amt, moved = 0, invoice }): Overpaid[] => {
    const over = PAYMENT_STATES[st].paid ? Math.min(left, rest(amt, moved)) : 0
    left = rest(left, over)
    return over ? [{ payment, po, invoice: invoice.no, amt: over }] : []
  })
}

/** What the hub has accepted of a supplier's goods and hasn't paid yet. */
export async function openAtHub(reading: InCompany, supplier: string) {
  const [sums] = await reading.sql<{ payable: number; paid: number }>`
    select coalesce(sum(payable), 0) as payable, coalesce(sum(paid), 0) as paid from hub_orders
    where company = ${reading.session.company} and sup_id = ${supplier}`
  const waiting = (await SUPPLIER_PAYMENTS.open(reading)).filter(({ supId }) => supId === supplier)
  return rest(sums!.payable, sums!.paid - sum(waiting, cashOf))
}

export async function paymentOf(reading: InCompany, no: string) {
  return (await SUPPLIER_PAYMENTS.get(reading, no)) ?? refuse('付款单不存在')
}

/** Under this key, the store's papers tell which receipt they belong to. */
export const receiptKey = (grn: string) => `receipt ${grn}`

/** Those that a payment order names, by that key. It came with their invoice. */
export const receiptsPaid = SUPPLIER_PAYMENTS.derived(({ grns }) => grns.map(receiptKey))

/** Newest first. A month's invoice may be for several orders. */
export const paymentsTo = async (reading: InCompany, supId: string) =>
  (await SUPPLIER_PAYMENTS.all(reading, { of: supId })).toReversed()

/** The store's papers of what they pay, as far as no invoice has come. Goods that were entered anew have another receipt. */
export async function deliveriesPaidBy(
  reading: InCompany,
  payments: readonly Pick<Payment, 'po' | 'grns'>[],
) {
  const open = await openDeliveries(reading)
  const found = new Set<Delivery>()
  for (const { po, grns } of payments) {
    const receipts = await GOODS_RECEIPTS.all(reading, { of: po })
    const named = receipts.filter(({ no }) => grns.includes(no)).map(({ no }) => receiptKey(no))
    for (const each of open)
      if (each.record === po && (!named.length || named.includes(each.undo))) found.add(each)
  }
  return [...found]
}

/** Whom a voucher for it names. */
export const payee = ({ supId: id, sup: name }: Pick<Payment, 'supId' | 'sup'>) => ({ id, name })
