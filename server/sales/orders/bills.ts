/**
 * What customers owe, and the payments that settle it. Every change here also moves the totals on the customer's
 * record. A customer never has an open bill and an advance at once.
 */
import { round, roundedYuan, sum, toCents, toYuan, yuan } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import type { Customer } from '../../../api/sales/customers/parties'
import type { ChainOrder } from '../../../api/sales/orders/chain'
import type { Payment } from '../../../api/sales/orders/desk'
import type { Receivable } from '../../../api/sales/orders/receivables'
import { AGAINST_DEBT, daysOverdue } from '../../../api/sales/orders/rules'
import { dayText } from '../../../api/times'
import { foldedName } from '../../../api/names'
import { refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import type { Acting, InCompany } from '../../base/lists'
import {
  postNewAdvance,
  postOtherDebtor,
  postReceipt,
  postRefund,
  postSale,
  postTurnover,
  postUsedAdvance,
  receiptKey,
  takeBackReceipt,
} from '../../finance/ledger/automatic'
import { dayInBooks } from '../../finance/ledger/balances'
import { audit } from '../../base/audit'
import { dayOf } from '../../base/twins'
import { settleNoticesOf } from '../../messaging/notices'
import { askIfCorrected, enteredMoney, noteMistake } from '../../warehouse/corrected'
import { CUSTOMERS, onNewCustomer } from '../customers/parties'
import { billedAhead, split, typedAsReceived } from './bill-twins'
import { changeEarned } from './chain-store'
import { addToTotals, PAYMENTS } from './records'

export const receivableTables = [
  `create table receivables (
    company bigint not null, id bigint not null, party text not null, customer text not null,
    amount bigint not null check (amount > 0), received bigint not null check (received >= 0 and received <= amount),
    receipted bigint not null, order_no text not null, invoice_no text not null, bill_date text not null,
    due_date text not null, primary key (company, id));
  create index receivables_by_due_date on receivables (company, due_date, amount, received);
  create index receivables_by_customer on receivables (company, party, id)`,
  // The ages are read from this index alone, however many bills are settled.
  `create index receivables_open on receivables (company, party, bill_date, due_date, amount, received)
    where received < amount`,
  // By who typed a bill, or an amount as received, and when, the same entry on another screen is recognised.
  `alter table receivables add column typed_by text not null default '';
  alter table receivables add column typed_by_id bigint not null default 0;
  alter table receivables add column paid_by text not null default '';
  alter table receivables add column paid_at text not null default '';
  alter table receivables add column paid_cents bigint not null default 0`,
  // The workbench counts by this index alone what is overdue.
  `create index receivables_overdue on receivables (company, due_date, received, amount) where received < amount`,
]

/** A row of the table. Amounts are cents. */
export interface Bill extends Omit<Receivable, 'bal' | 'overdue' | 'overdue_days'> {
  /** The customer's id, or empty when the typed name belongs to no record. `customer` is the name of that day. */
  party: string
  /** The part of `received` that stands in `PAYMENTS`. The rest was typed into the editor. */
  receipted: number
  /** Who typed it; empty for the bill of a delivery. */
  typed_by: string
  typed_by_id: number
  /** The last amount that somebody typed as received. */
  paid_by: string
  paid_at: string
  paid_cents: number
}

/** Fields of a bill that nobody has typed. */
const UNTYPED = { typed_by: '', typed_by_id: 0, paid_by: '', paid_at: '', paid_cents: 0 }

/** Records a payment, and settles the bills with it in their order. What is left over stays as an advance. */
export async function bookPayment(
  change: Acting,
  payment: Omit<Payment, 'no' | 'by' | 'advance'>,
  bills: Bill[],
) {
  const typed = await typedAsReceived(change, payment)
  if (typed) await replaceBill(change, await billOf(change, typed.id), typed)
  const open = typed ? [typed, ...bills.filter(({ id }) => id !== typed.id)] : bills
  const { left, settled } = await settle(change, open, toCents(payment.amount), payment.at)
  await addToTotals(change, payment.party, { back: payment.amount })
  await audit(change, '登记回款', `${payment.cus} ${roundedYuan(payment.amount)}`)
  const no = await PAYMENTS.newKey(change, (count) => `R-${1088 + count}`)
  const { amount, way, at: date, cus } = payment
  const advance = toYuan(left)
  // What settles a bill that is younger than the payment is an advance until that bill's day.
  const ahead = settled.filter((part) => part.date > date)
  await postReceipt(change, {
    key: receiptKey(no),
    amount,
    advance: sum([advance, ...ahead.map((each) => each.amount)]),
    way,
    date,
    summary: `收款 ${no} ${cus}`,
    party: partyOf(payment),
    ...(payment.bill && { names: { bill: payment.bill } }),
  })
  for (const part of ahead) await postUsedAdvance(change, { ...part, ...usedAdvance(payment, no) })
  return PAYMENTS.put(change, { ...payment, no, by: change.session.name, advance })
}

/**
 * Takes back a payment that never came: what it has settled is open again, and other advances of the customer settle
 * that. The bill that it was entered for is opened first, then the newest.
 */
export async function takeBackPayment(change: Acting, no: string) {
  const payment = await paymentOf(change, no)
  const { party, cus, amount, advance, way, note, bill: own = 0 } = payment
  if (way === AGAINST_DEBT) refuse(`这笔回款${note}，付款单不可撤销`)
  if (payment.refunds) return takeBackRefund(change, payment)
  const back = (await PAYMENTS.all(change, { of: party })).find(({ refunds }) => refunds === no)
  if (back) refuse(`这笔回款已退款，请先撤销退款 ${back.no}`)
  const settled = await change.sql<Bill>`select * from receivables
    where company = ${change.session.company} and party = ${party} and receipted > 0
    order by case when id = ${own} then 0 else 1 end, bill_date desc, id desc`
  let left = toCents(amount) - toCents(advance)
  for (const bill of settled) {
    const part = party || bill.customer === cus ? Math.min(left, bill.receipted) : 0
    if (!part) continue
    left -= part
    await replaceBill(change, bill, {
      ...bill,
      received: bill.received - part,
      receipted: bill.receipted - part,
    })
  }
  await PAYMENTS.remove(change, no)
  await addToTotals(change, party, { back: -amount })
  await takeBackReceipt(change, { no, advance, summary: `撤销收款 ${no} ${cus}`, party: partyOf(payment) })
  await useAdvances(change, party)
  await audit(change, '撤销回款', `${no} ${cus} ${roundedYuan(amount)}`)
}

/** What no bill has taken of a payment goes back to the customer, as for goods that came back. */
export async function refundPayment(
  change: Acting,
  { no, amount, way }: Pick<Payment, 'no' | 'amount' | 'way'>,
) {
  const payment = await paymentOf(change, no)
  const { party, cus, advance } = payment
  if (!advance) refuse('这笔回款没有多出的款项可退。退货的，请先在「应收账款」里调低应收金额')
  if (exceeds(amount, advance)) refuse(`这笔回款只多收了 ${yuan(advance)}，退款不能更多`)
  await askIfCorrected(change, [enteredMoney('refund', no, amount)])
  const refund = await PAYMENTS.newKey(change, (count) => `R-${1088 + count}`)
  await PAYMENTS.put(change, { ...payment, advance: round(advance - amount) })
  await PAYMENTS.put(change, {
    no: refund,
    party,
    cus,
    amount: -amount,
    advance: 0,
    way,
    at: dayOf(change),
    by: change.session.name,
    note: `退款 ${no}`,
    refunds: no,
  })
  await addToTotals(change, party, { back: -amount })
  const summary = `退款 ${refund} ${cus}`
  await postRefund(change, {
    key: receiptKey(refund),
    amount,
    way,
    summary,
    party: partyOf(payment),
  })
  await audit(change, '退款', `${refund} ${cus} ${roundedYuan(amount)}`)
}

export async function paymentOf(reading: InCompany, no: string) {
  return (await PAYMENTS.get(reading, no)) ?? refuse('该回款不存在，可能已被撤销')
}

async function takeBackRefund(change: Acting, { no, refunds = '', party, cus, amount, at: day }: Payment) {
  const payment = await paymentOf(change, refunds)
  await PAYMENTS.remove(change, no)
  await PAYMENTS.put(change, { ...payment, advance: round(payment.advance - amount) })
  await addToTotals(change, party, { back: -amount })
  await takeBackReceipt(change, {
    no,
    advance: amount,
    summary: `撤销退款 ${no} ${cus}`,
    party: partyOf(payment),
  })
  await useAdvances(change, party)
  const told = `退款 ${no}（${cus} ${roundedYuan(-amount)}）已撤销`
  await noteMistake(change, enteredMoney('refund', refunds, -amount), { day, told })
  await audit(change, '撤销退款', `${no} ${cus} ${roundedYuan(-amount)}`)
}

/** Under whose name the ledger holds it. */
const partyOf = ({ party: id, cus: name }: Pick<Payment, 'party' | 'cus'>) => ({ id, name })

/**
 * Bills a delivery, today unless it has a `bill_date`. The books have it on that day, too, unless another `date` is given. `rest` is what the order had still to be billed for, and `share`
 * the part of its material in production that leaves with the goods.
 */
export async function raiseReceivable(
  change: InCompany,
  sale: Pick<Bill, 'party' | 'customer' | 'order_no' | 'due_date'> & Partial<Pick<Bill, 'bill_date'>>,
  { amount, rest: open, share }: Record<'amount' | 'rest' | 'share', number>,
  date = sale.bill_date,
) {
  const id = newId()
  const cents = toCents(amount)
  const { bill_date = dayText() } = sale
  const bill = {
    ...sale,
    ...UNTYPED,
    id,
    amount: cents,
    received: 0,
    receipted: 0,
    invoice_no: '',
    bill_date,
  }
  let unbilled = cents
  for (const ahead of await billedAhead(change, sale, cents, toCents(open))) {
    const { taken, rest } = split(ahead, unbilled)
    unbilled -= taken.amount
    bill.received += taken.received
    bill.receipted += taken.receipted
    bill.invoice_no ||= ahead.invoice_no
    await replaceBill(change, ahead, rest)
  }
  await changeBill(change, undefined, bill)
  const { order_no: order, customer } = sale
  const summary = `销售发货 ${order} ${customer}`
  const own = { party: { id: sale.party, name: customer }, names: { bill: id } }
  await postSale(change, { key: saleKey(id), date, amount, order, share, summary, ...own })
}

/** Under this key, the sale of a receivable is booked. What changes its amount later goes on with it. */
export const saleKey = (id: number) => `receivable ${id}`

/** A delivery was worth more, or, below 0, less than it was billed for. Its invoice goes by that too. */
export async function postSaleChange(change: Acting, bill: Bill, cents: number, date?: string) {
  await changeEarned(change, bill, toYuan(cents))
  return postDifference(change, bill, cents, date)
}

/** What was sold is worth so much more in the books. */
export function postDifference(change: Acting, bill: Bill, cents: number, date?: string) {
  const { id, party, customer, order_no } = bill
  const summary = `${cents < 0 ? '冲减' : '调增'}应收 ${order_no} ${customer}`
  const own = { party: { id: party, name: customer }, names: { bill: id } }
  const key = `${saleKey(id)} ${newId()}`
  return postTurnover(change, { key, date, amount: toYuan(cents), summary, ...own })
}

/**
 * An order's goods of this worth, billed since that day, never left. What their customer has paid for them becomes an
 * advance. Where `all` that was billed comes back, nothing stays of a bill that somebody had raised. Answers by how much the
 * bills were lowered, and the day of their sale.
 */
export async function takeBackBill(
  change: Acting,
  { party, order_no, credited }: Pick<ChainOrder, 'party' | 'order_no' | 'credited'>,
  worth: number,
  { since, all }: { since: string; all: boolean },
) {
  const cents = toCents(worth)
  const bills = (await receivableRows(change, party)).filter((each) => each.order_no === order_no)
  // Where something was taken off the order's bills, it may have been off this delivery's own.
  const later = bills.filter((each) => each.bill_date >= since && (credited || each.amount >= cents))
  // Several deliveries may have been billed since. This one's bill is the first that tells of as much, or of more.
  const own = later.findLast(({ amount }) => amount === cents) ?? later.at(-1)
  // Another one that was taken back may have left its bill to this one. It then stands on several, or on an older one.
  const meant = own || credited ? [own].filter((bill) => bill !== undefined) : bills
  if (sum(meant, ({ amount }) => amount) < cents)
    refuse(
      `${order_no} 的应收后来改过，不能撤回\n请财务先在「应收账款」把应收金额改回 ${roundedYuan(worth)}，再撤回`,
    )
  const whole = all && bills.length === 1 ? bills[0]!.amount : cents
  const day = await dayOfSale(change, meant[0]!)
  await lowerBills(change, meant, whole)
  const told = `应收 ${order_no} ${roundedYuan(worth)}已撤回`
  await noteMistake(change, enteredMoney('bill', order_no, worth), { day, told })
  await settleNoticesOf(change, '应收', order_no)
  return { lowered: toYuan(whole), date: day }
}

/**
 * So much of an order's bills was never sold, as the books have it on the day of each. What their customer has paid too much
 * settles their other bills.
 */
export async function lowerBills(change: Acting, bills: readonly Pick<Bill, 'id'>[], cents: number) {
  let left = cents
  for (const { id } of bills) {
    // The bills before it may have freed money that has settled this one.
    const bill = await billOf(change, id)
    const less = Math.min(left, bill.amount)
    if (!less) break
    left -= less
    const amount = bill.amount - less
    const typed = bill.received - bill.receipted
    if (typed > amount)
      refuse(`${bill.order_no} 的应收里直接填了已收 ${roundedYuan(toYuan(typed))}，请财务先改回`)
    const day = await dayOfSale(change, bill)
    await postDifference(change, bill, -less, day)
    const tooMuch = Math.max(0, bill.received - amount)
    const paid = { received: bill.received - tooMuch, receipted: bill.receipted - tooMuch }
    await changeBill(change, bill, amount ? { ...bill, ...paid, amount } : undefined, day)
  }
}

/** A delivery was billed to the wrong customer, or to a name without a record: its sale was the other one's. */
export async function postOtherCustomer(change: Acting, before: Bill, after: Bill, date: string) {
  const own = { key: `${saleKey(after.id)} ${newId()}`, date, names: { bill: after.id } }
  const summary = `${after.order_no} 应收由 ${before.customer} 改为 ${after.customer}`.trim()
  const from = { id: before.party, name: before.customer }
  const to = { id: after.party, name: after.customer }
  return postOtherDebtor(change, { ...own, summary, amount: toYuan(after.amount), from, to })
}

/** When the sale of a bill was booked: a mistake in it is corrected on that day. */
export async function dayOfSale(reading: InCompany, { id, bill_date }: Bill) {
  const [sale] = await reading.sql<{ day: string }>`select vdate as day from fin_vouchers
    where company = ${reading.session.company} and source_key = ${saleKey(id)}`
  return dayInBooks(reading, sale?.day ?? (bill_date || dayText()))
}

/** When the sale of a bill was last changed. */
export async function lastSaleChange({ sql, session }: InCompany, { id }: Bill) {
  const key = `${saleKey(id)} `
  const [last] = await sql<{ day: string | null }>`select max(vdate) as day from fin_vouchers
    where company = ${session.company} and substr(source_key, 1, ${key.length}) = ${key}`
  return last!.day ?? undefined
}

/**
 * Adds, changes or deletes a bill. What its customer has paid for a bill that is deleted, is lower by now, or turns out to
 * be somebody else's, settles that customer's other bills. `day` is that of the mistake that is corrected.
 */
export async function changeBill(
  change: InCompany,
  before: Bill | undefined,
  after: Bill | undefined,
  day?: string,
) {
  const payer = before?.party
  const same = payer === after?.party ? after : undefined
  const freed = payer ? before.receipted - (same?.receipted ?? 0) : 0
  const kept = same ?? (after && freed ? { ...after, received: after.received - freed, receipted: 0 } : after)
  await replaceBill(change, before, kept)
  const since = before && (day ?? dayText())
  if (payer && freed) {
    await giveBack(change, payer, freed, day)
    await useAdvances(change, payer, since)
  }
  if (after) await useAdvances(change, after.party, since)
}

/** The bills and payments that bear a customer's name and belong to nobody become theirs, unless a namesake may be meant. */
async function takeOverBills(change: InCompany, { id, name: own }: Pick<Customer, 'id' | 'name'>) {
  const isNamed = (name: string) => foldedName(name) === foldedName(own)
  // Few bills belong to nobody, so these are read first, and the many customers only where one bears the name.
  const bills = (await receivableRows(change, '')).filter(({ customer }) => isNamed(customer))
  if (!bills.length) return
  if ((await CUSTOMERS.all(change)).some((other) => other.id !== id && isNamed(other.name))) return
  const payments = (await PAYMENTS.all(change, { of: '' })).filter(({ cus }) => isNamed(cus))
  await PAYMENTS.putAll(
    change,
    payments.map((payment) => ({ ...payment, party: id })),
  )
  for (const bill of bills) await replaceBill(change, bill, { ...bill, party: id })
  await addToTotals(change, id, { back: sum(payments, ({ amount }) => amount) })
  await useAdvances(change, id)
}
onNewCustomer(takeOverBills)

/** Makes advances of receipts again. Any of the customer's payments will do, but those that had come by that day go first. */
async function giveBack(change: InCompany, party: string, cents: number, day = dayText()) {
  let left = cents
  const payments = (await PAYMENTS.all(change, { of: party })).toReversed()
  for (const payment of payments.toSorted((a, b) => Number(a.at > day) - Number(b.at > day))) {
    const refunded = sum(payments, ({ refunds, amount }) => (refunds === payment.no ? -amount : 0))
    const part = Math.min(left, toCents(payment.amount) - toCents(payment.advance) - toCents(refunded))
    if (part <= 0) continue
    const { no, cus, at } = payment
    const free = latest(at, day)
    await PAYMENTS.put(change, { ...payment, advance: round(payment.advance + toYuan(part)), free })
    await postNewAdvance(change, {
      no,
      date: free,
      amount: toYuan(part),
      summary: `${no} ${cus} 转为预收款`,
      party: partyOf(payment),
    })
    left -= part
  }
}

/**
 * Settles a customer's open bills, the oldest first, with what they have paid in advance: on the first day on which both were
 * there, and not before `since`.
 */
async function useAdvances(change: InCompany, party: string, since = '') {
  const paid = party ? (await PAYMENTS.all(change, { of: party })).filter(({ advance }) => advance) : []
  const bills = paid.length ? await openReceivables(change, party) : []
  if (!bills.length) return
  for (const payment of paid) {
    const from = latest(payment.free ?? payment.at, since)
    const { left, settled } = await settle(change, bills, toCents(payment.advance), from)
    await PAYMENTS.put(change, { ...payment, advance: toYuan(left) })
    for (const { amount, date } of settled) {
      const own = { amount, date: await dayInBooks(change, date) }
      await postUsedAdvance(change, { ...own, ...usedAdvance(payment, payment.no) })
    }
  }
}

const usedAdvance = (payment: Pick<Payment, 'party' | 'cus'>, no: string) => {
  return { no, summary: `预收款 ${no} ${payment.cus} 抵应收`, party: partyOf(payment) }
}

const latest = (...days: string[]) => days.toSorted().at(-1)!

/**
 * Pays the bills in their order with what is there since that day. Answers the cents that are left over, and what was settled on
 * which day. The array keeps what the bills become.
 */
async function settle(change: InCompany, bills: Bill[], cents: number, since: string) {
  let left = cents
  const settled = []
  for (const [at, bill] of bills.entries()) {
    const part = Math.min(left, bill.amount - bill.received)
    if (!part) continue
    left -= part
    bills[at] = { ...bill, received: bill.received + part, receipted: bill.receipted + part }
    await replaceBill(change, bill, bills[at])
    const billed = bill.bill_date < dayText() ? bill.bill_date : dayText()
    settled.push({ date: latest(since, billed), amount: toYuan(part) })
  }
  return { left, settled }
}

/** Once an order is paid, nobody has to read any more that it is to be collected. */
async function endReminders(change: InCompany, { party, order_no }: Bill) {
  const { sql, session } = change
  const [open] = await sql`select 1 as one from receivables
    where company = ${session.company} and party = ${party} and received < amount and order_no = ${order_no} limit 1`
  if (!open) await settleNoticesOf(change, '应收', order_no)
}

/** Stores a bill in the place of another. */
async function replaceBill(change: InCompany, before: Bill | undefined, after: Bill | undefined) {
  const { sql, session } = change
  if (before) await sql`delete from receivables where company = ${session.company} and id = ${before.id}`
  if (after)
    await sql`insert into receivables
      (company, id, party, customer, amount, received, receipted, order_no, invoice_no, bill_date, due_date,
        typed_by, typed_by_id, paid_by, paid_at, paid_cents)
      values (${session.company}, ${after.id}, ${after.party}, ${after.customer}, ${after.amount}, ${after.received},
        ${after.receipted}, ${after.order_no}, ${after.invoice_no}, ${after.bill_date}, ${after.due_date},
        ${after.typed_by}, ${after.typed_by_id}, ${after.paid_by}, ${after.paid_at}, ${after.paid_cents})`
  if (after?.order_no && after.received === after.amount) await endReminders(change, after)
  for (const party of new Set([before?.party, after?.party])) {
    if (!party) continue
    const grown = (of: (bill: Bill) => number) =>
      toYuan((after?.party === party ? of(after) : 0) - (before?.party === party ? of(before) : 0))
    await addToTotals(change, party, {
      due: grown(({ amount, received }) => amount - received),
      back: grown(({ received, receipted }) => received - receipted),
    })
  }
}

/** What the customer of a bill has paid, oldest first. Without a record, customers are told apart by their name. */
export async function receiptsOf(reading: InCompany, { party, customer }: Pick<Bill, 'party' | 'customer'>) {
  const receipts = await PAYMENTS.all(reading, { of: party })
  return party ? receipts : receipts.filter(({ cus }) => cus === customer)
}

export async function billOf({ sql, session }: InCompany, id: number) {
  const [bill] = await sql<Bill>`select * from receivables where company = ${session.company} and id = ${id}`
  return bill ?? refuse('这笔应收不存在，可能已被删除')
}

/** Oldest first. */
export function openReceivables({ sql, session }: InCompany, party: string) {
  return sql<Bill>`select * from receivables
    where company = ${session.company} and party = ${party} and received < amount order by bill_date, id`
}

/** Newest first. */
export const receivablesOf = async (reading: InCompany, party: string) =>
  (await receivableRows(reading, party)).map(shownBill)

export const receivableRows = ({ sql, session }: InCompany, party: string) =>
  sql<Bill>`select * from receivables where company = ${session.company} and party = ${party} order by id desc`

export const billLabel = ({ customer, order_no, amount }: Bill) =>
  `${customer} ${order_no} ${roundedYuan(toYuan(amount))}`

export function shownBill({
  id,
  customer,
  amount,
  received,
  order_no,
  invoice_no,
  bill_date,
  due_date,
}: Bill): Receivable {
  const overdue_days = received < amount ? daysOverdue(due_date) : 0
  const amounts = { amount: toYuan(amount), received: toYuan(received), bal: toYuan(amount - received) }
  return {
    id,
    customer,
    ...amounts,
    order_no,
    invoice_no,
    bill_date,
    due_date,
    overdue: overdue_days > 0,
    overdue_days,
  }
}
