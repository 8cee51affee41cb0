/** Which bills a customer's money settles. */
import { round, toCents, toYuan } from '../../../../api/money'
import type { Payment } from '../../../../api/sales/orders/desk'
import { SO_STATES } from '../../../../api/sales/orders/states'
import { dayText } from '../../../../api/times'
import type { InCompany } from '../../../base/lists'
import { dayInBooks } from '../../../finance/ledger/balances'
import { postUsedAdvance } from '../../../finance/ledger/receipt-vouchers'
import { CHAIN_ORDERS, isPaid, PAYMENTS } from '../records'
import { type Bill, openCents, openReceivables, receivableRows, replaceBill, soldCents } from './bill-rows'

type Payer = Pick<Payment, 'party' | 'cus'>

/**
 * Settles a customer's bills anew with what they have paid, as if all had been entered in its order. A payment is for the bill for which it
 * was entered, then for the orders that its note names, and then for what is due first. While the customer waits for an order that it
 * names, it waits, too. The books follow from the day `since` on. `changed` is a bill as it was before, and `entered` a payment that they
 * don't have yet. Answers how much of that settles bills at once.
 */
export async function payBills(
  change: InCompany,
  { party, cus }: Payer,
  since: string,
  changed?: Bill,
  entered?: string,
) {
  const before = (await receivableRows(change, party)).filter(({ customer }) => party || customer === cus)
  const bills = new Map(before.toSorted(byDueDay).map((bill) => [bill.id, { ...bill }]))
  const orders = await openOrders(change, party)
  // What was settled before is as it would have been.
  const from = changed && billedOn(changed) < since ? billedOn(changed) : since
  const isSince = ({ at }: Payment, bill?: Bill) =>
    at >= from || !bill || billedOn(bill) >= from || Boolean(bill.unsold)
  const purses = (await PAYMENTS.all(change, { of: party })).flatMap((payment) => {
    const { advance, settled = {}, cus: payer } = payment
    if (!isPaid(payment) || !(party || payer === cus)) return []
    const anew = Object.keys(settled).filter((id) => isSince(payment, bills.get(+id)))
    return advance || anew.length ? purseOf(payment, anew, bills, orders) : []
  })
  // What pays a bill pays for goods that have left first, and for the others it is an advance in the books.
  const sold = new Map([...bills].map(([id, bill]) => [id, Math.max(0, soldCents(bill) - bill.received)]))
  const sales = await salesOf(change, party)
  shareOut(purses, [...bills.values()])

  for (const bill of before) {
    const after = bills.get(bill.id)!
    if (after.received !== bill.received) await replaceBill(change, bill, after)
  }
  let atOnce = 0
  for (const { payment, left, kept, settled, dayFor } of purses) {
    const { goesBack = 0, settled: was = {}, ahead: before = {} } = payment
    const ahead: typeof before = {}
    const days = new Map<string, number>()
    const count = (bill: Bill | undefined, cents: number) => {
      const date = latest(since, bill ? dayFor(bill) : payment.at, sales.get(bill?.id ?? 0) ?? '')
      days.set(date, (days.get(date) ?? 0) + cents)
    }
    for (const id of Object.keys(was)
      .map(Number)
      .filter((id) => !kept[id])) {
      count(changed?.id === id ? changed : bills.get(id), (before[id] ?? 0) - was[id]!)
    }
    for (const id of Object.keys(settled).map(Number)) {
      const more = settled[id]! - (kept[id] ?? 0)
      const part = Math.min(more, sold.get(id)!)
      sold.set(id, sold.get(id)! - part)
      ahead[id] = more - part || undefined
      count(bills.get(id), part)
    }
    for (const [day, cents] of days) {
      const amount = toYuan(cents)
      if (payment.no === entered && day === since) atOnce = amount
      else await postUsedAdvance(change, payment, { amount, date: await dayInBooks(change, day) })
    }
    const isMoved = (id: string) => was[+id] !== settled[+id] || before[+id] !== ahead[+id]
    if (Object.keys({ ...was, ...settled }).some(isMoved))
      await PAYMENTS.put(change, { ...payment, advance: round(toYuan(left) + goesBack), settled, ahead })
  }
  return atOnce
}

/** When the goods of bills left that somebody had typed before. */
async function salesOf({ sql, session }: InCompany, party: string) {
  const sales = await sql<{ id: number; day: string }>`
    select bill.id, vdate as day from receivables as bill join fin_vouchers as sale
      on sale.company = bill.company and sale.id = bill.voucher
    where bill.company = ${session.company} and party = ${party} and voucher > 0 and unsold is not null`
  return new Map(sales.map(({ id, day }) => [id, day]))
}

/** What of a payment may settle bills, and which. The bills are then as if it had never been there. */
function purseOf(
  payment: Payment,
  anew: readonly string[],
  bills: ReadonlyMap<number, Bill>,
  orders: readonly string[],
) {
  const { at, note, advance, goesBack = 0 } = payment
  const settled = { ...payment.settled }
  let left = toCents(advance) - toCents(goesBack)
  for (const id of anew) {
    const cents = settled[+id] ?? 0
    left += cents
    delete settled[+id]
    const bill = bills.get(+id)
    if (bill) bill.received -= Math.min(cents, bill.received)
  }
  const isMeant = ({ id, order_no }: Bill) => id === payment.bill || names(note, order_no)
  const meant = [...bills.values()].filter(isMeant)
  const rest = latest(at, ...meant.map(billedOn))
  return {
    payment,
    left,
    kept: { ...settled },
    settled,
    meant,
    waits: orders.some((order) => names(note, order)),
    /** The first day on which it could settle the bill. */
    dayFor: (bill: Bill) => latest(isMeant(bill) ? at : rest, billedOn(bill)),
  }
}
type Purse = ReturnType<typeof purseOf>

/** Each day, what is there pays what is open. */
function shareOut(purses: readonly Purse[], all: readonly Bill[]) {
  const bills = all.filter(openCents)
  function pay(own: Purse, bill: Bill) {
    const part = Math.min(own.left, openCents(bill))
    if (!part) return
    own.left -= part
    own.settled[bill.id] = (own.settled[bill.id] ?? 0) + part
    bill.received += part
  }
  for (const own of purses) for (const bill of own.meant) if (bill.id === own.payment.bill) pay(own, bill)
  const days = new Set([...all.map(billedOn), ...purses.map(({ payment }) => payment.at)])
  for (const day of [...days].toSorted()) {
    const due = bills.filter((bill) => openCents(bill) && billedOn(bill) <= day)
    for (const own of purses.filter(({ left, payment }) => left && payment.at <= day))
      for (const bill of own.waits ? own.meant : [...own.meant, ...due])
        if (own.dayFor(bill) <= day) pay(own, bill)
  }
}

/** Whether the text names the order by its whole number. One or two digits may be anything, such as the month in 12月货款. */
export const names = (text: string, order: string) =>
  text.includes(order) &&
  !/^\d{0,2}$/.test(order) &&
  text.split(order).some((after, at, parts) => {
    return at > 0 && !/^[\da-z]/i.test(after) && !/[\da-z]$/i.test(parts[at - 1]!)
  })

/** The numbers of the orders for which the customer still waits. */
const openOrders = async (reading: InCompany, party: string) =>
  (await CHAIN_ORDERS.all(reading, { of: party })).flatMap(({ status, order_no }) =>
    SO_STATES[status].open ? order_no : [],
  )

/** Which open bills a payment would settle if all others stayed as they are, and what would be left of it. */
export async function wouldSettle(reading: InCompany, payment: Payment) {
  const { party, cus } = payment
  const open = (await openReceivables(reading, party)).filter(({ customer }) => party || customer === cus)
  const own = purseOf(
    payment,
    [],
    new Map(open.map((bill) => [bill.id, bill])),
    await openOrders(reading, party),
  )
  shareOut([own], open)
  return own
}

export const billedOn = ({ bill_date }: Bill) => (bill_date < dayText() ? bill_date : dayText())
const latest = (...days: string[]) => days.toSorted().at(-1)!

const dueDay = ({ due_date, bill_date }: Bill) => due_date || bill_date
const byDueDay = (one: Bill, other: Bill) =>
  dueDay(one).localeCompare(dueDay(other)) ||
  one.bill_date.localeCompare(other.bill_date) ||
  one.id - other.id
