/** How a customer's bill comes about, changes and goes, with its sale in the books. */
import { roundedYuan, sum, toCents, toYuan } from '../../../../api/money'
import type { Customer } from '../../../../api/sales/customers/parties'
import { daysOfTerm, USUAL_TERM } from '../../../../api/sales/customers/party-rules'
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import { dayText, instantOf } from '../../../../api/times'
import { foldedName } from '../../../../api/names'
import { refuse } from '../../../base/endpoints'
import { newId } from '../../../base/database'
import type { Acting, InCompany } from '../../../base/lists'
import { postSale, postTurnover } from '../../../finance/ledger/sale-vouchers'
import { dayInBooks } from '../../../finance/ledger/balances'
import { settleNoticesOf } from '../../../messaging/notices'
import { CUSTOMERS } from '../../customers/parties'
import { billedAhead, split } from './bill-twins'
import { changeEarned } from '../chain/store'
import { addToTotals, isPaid, PAYMENTS } from '../records'
import { type Bill, billOf, newBill, receivableRows, replaceBill } from './bill-rows'
import { awaitGoods } from './invoices'
import { loseLess, payInstead } from './receipts'
import { billedOn, payBills } from './settling'

/**
 * Bills a delivery. The books have it on the day of the bill, too, unless another `date` is given. `rest`
 * is what the order had still to be billed for, and `share` the part of its material in production that leaves with the goods.
 */
export async function raiseReceivable(
  change: InCompany,
  sale: Pick<Bill, 'party' | 'customer' | 'order_no' | 'bill_date'> & Partial<Pick<Bill, 'due_date'>>,
  { amount, rest: open, share }: Record<'amount' | 'rest' | 'share', number>,
  date = sale.bill_date,
) {
  const cents = toCents(amount)
  const { term = USUAL_TERM } = (await CUSTOMERS.get(change, sale.party)) ?? {}
  const due_date = dayText(Math.min(daysOfTerm(term), 3650), instantOf(sale.bill_date))
  const bill = newBill({ due_date, ...sale, amount: cents })
  let unbilled = cents
  const dueDays = []
  for (const ahead of await billedAhead(change, sale, cents, toCents(open))) {
    const { taken, rest } = split(ahead, unbilled)
    unbilled -= taken.amount
    bill.received += taken.received
    bill.receipted += taken.receipted
    bill.invoice_no ||= ahead.invoice_no
    if (taken.received < taken.amount && ahead.due_date) dueDays.push(ahead.due_date)
    await replaceBill(change, ahead, rest)
    await payInstead(change, ahead, bill.id, taken.receipted)
  }
  // Of a payment in stages, the next one is due first.
  bill.due_date = dueDays.toSorted()[0] ?? bill.due_date
  await changeBill(change, undefined, bill)
  const { id, order_no: order, customer } = bill
  const summary = `销售发货 ${order} ${customer}`
  const own = { party: { id: sale.party, name: customer }, names: { bill: id } }
  await postSale(change, { key: saleKey(id), date, amount, order, share, summary, ...own })
  return bill
}

/** Under this key, the sale of a receivable is booked. What changes its amount later goes on with it. */
export const saleKey = (id: number) => `receivable ${id}`

/** A delivery was worth more, or, below 0, less than it was billed for. Its invoice goes by that too. */
export async function postSaleChange(change: Acting, bill: Bill, cents: number, date?: string) {
  await awaitGoods(change, await changeEarned(change, bill, toYuan(cents)), date)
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
 * An order's goods of this worth, which those `sent` bills tell of, never left. What their customer has paid for them becomes an
 * advance. Where `all` that was billed comes back, nothing stays of a bill that somebody had raised. Answers by how much the
 * bills were lowered, and the day of their sale.
 */
export async function takeBackBill(
  change: Acting,
  { party, order_no, credited = 0 }: Pick<ChainOrder, 'party' | 'order_no' | 'credited'>,
  worth: number,
  { sent, all }: { sent: readonly (number | undefined)[]; all: boolean },
) {
  const cents = toCents(worth)
  const bills = (await receivableRows(change, party)).filter((each) => each.order_no === order_no)
  // What seemed to have come back before its bill has another one.
  const own = bills.filter(({ id }) => sent.includes(id))
  const meant = own.length && (sum(own, ({ amount }) => amount) >= cents || credited > 0) ? own : bills
  if (sum(meant, ({ amount }) => amount) < cents)
    refuse(
      `${order_no} 的应收后来改过，不能撤回\n请财务先在「应收账款」把应收金额改回${change.session.seesPrices ? ` ${roundedYuan(worth)}` : '原来的数'}，再撤回`,
    )
  const whole = all && bills.length === 1 ? bills[0]!.amount : cents
  const day = await dayOfSale(change, meant[0]!)
  await lowerBills(change, meant, whole)
  await settleNoticesOf(change, '应收', order_no)
  return { lowered: toYuan(whole), day }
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
      refuse(
        `${bill.order_no} 的应收里直接填了已收${change.session.seesPrices ? ` ${roundedYuan(toYuan(typed))}` : '金额'}，请财务先改回`,
      )
    const day = await dayOfSale(change, bill)
    await postDifference(change, bill, -less, day)
    await changeBill(change, bill, amount ? { ...bill, amount } : undefined, day)
  }
}

/** When the sale of a bill was booked: a mistake in it is corrected on that day. */
export async function dayOfSale(reading: InCompany, { id, bill_date }: Bill) {
  const [sale] = await reading.sql<{ day: string }>`select vdate as day from fin_vouchers
    where company = ${reading.session.company} and source_key = ${saleKey(id)}`
  return dayInBooks(reading, sale?.day ?? (bill_date || dayText()))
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
  const typed = after ? after.received - after.receipted : 0
  const isTheirs = after && (!before?.party || before.party === after.party)
  const paid = isTheirs ? Math.min((before ?? after).receipted, after.amount - typed) : 0
  const since = day ?? (before ? dayText() : billedOn(after!))
  if (before) await loseLess(change, before, before.receipted - paid, since)
  await replaceBill(change, before, after && { ...after, received: typed + paid, receipted: paid })
  const payers = new Map([before, after].flatMap((bill) => (bill ? [[bill.party, bill.customer]] : [])))
  for (const [party = '', cus = ''] of payers) await payBills(change, { party, cus }, since, before)
}

/** The bills and payments that bear a customer's name and belong to nobody become theirs, unless a namesake may be meant. */
export async function takeOverBills(change: InCompany, { id, name: own }: Pick<Customer, 'id' | 'name'>) {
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
  await addToTotals(change, id, { back: sum(payments.filter(isPaid), ({ amount }) => amount) })
  await payBills(change, { party: id, cus: own }, dayText())
}
