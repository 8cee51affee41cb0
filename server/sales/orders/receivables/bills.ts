/** How a customer's bill comes about, changes and goes, with its sale in the books. */
import { RECEIVABLE } from '../../../../api/finance/ledger/subjects'
import { sum, toCents, toYuan } from '../../../../api/money'
import type { Customer } from '../../../../api/sales/customers/parties'
import { daysOfTerm, USUAL_TERM } from '../../../../api/sales/customers/party-rules'
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import type { Shipment } from '../../../../api/sales/orders/desk'
import { SO_STATES } from '../../../../api/sales/orders/states'
import { dayText, instantOf } from '../../../../api/times'
import { refuse } from '../../../base/endpoints'
import { newId } from '../../../base/database'
import type { Acting, InCompany } from '../../../base/lists'
import { postTurnover } from '../../../finance/ledger/sale-vouchers'
import { dayInBooks } from '../../../finance/ledger/balances'
import { whoIsOn } from '../../../finance/ledger/names'
import { settleNoticesOf } from '../../../messaging/notices'
import { CUSTOMERS } from '../../customers/parties'
import { askWhetherTyped } from './bill-twins'
import { changeEarned } from '../chain/store'
import { addToTotals, chainOrderOf, isPaid, PAYMENTS, SHIPMENTS } from '../records'
import { type Bill, billOf, newBill, receivableRows, replaceBill, soldCents, billsOfOrder } from './bill-rows'
import { awaitGoods } from './invoices'
import { loseLess } from './receipts'
import { billedOn, payBills } from './settling'

/**
 * Bills a delivery: what was typed for its order is due as it stands, and only the rest becomes a bill. Its sale bears the id of
 * that bill, whatever is left of it. The books have it on the day of the bill, too, unless another `date` is given.
 */
export async function raiseReceivable(
  change: InCompany,
  sale: Pick<Bill, 'party' | 'customer' | 'order_no' | 'bill_date'> & Partial<Pick<Bill, 'due_date'>>,
  amount: number,
  date = sale.bill_date,
) {
  const bill = await unpaidBill(change, { ...sale, amount: toCents(amount) })
  await askWhetherTyped(change, bill)
  await changeBill(change, undefined, bill)
  const { id, order_no, customer } = bill
  const summary = `销售发货 ${order_no} ${customer}`
  const own = { party: { id: sale.party, name: customer }, names: { bill: id } }
  await postTurnover(change, { key: saleKey(id), date, amount, summary, ...own })
  return payInStages(change, bill)
}

/** A delivery's bill is due by its customer's term. */
async function unpaidBill(reading: InCompany, sale: Pick<Bill, 'party' | 'bill_date'> & Partial<Bill>) {
  const { term = USUAL_TERM } = (await CUSTOMERS.get(reading, sale.party)) ?? {}
  const due_date = dayText(Math.min(daysOfTerm(term), 3650), instantOf(sale.bill_date))
  return newBill({ due_date, ...sale, unsold: 0 })
}

/** So much of a stage was typed by mistake, though its goods have left: that is due with the rest of the delivery. */
export async function billWithRest(change: Acting, stage: Bill, cents: number) {
  const { party, customer, order_no } = stage
  const { day, source_key } = (await saleOf(change, stage))!
  const id = Number(source_key.split(' ')[1])
  const rest = (await billsOfOrder(change, stage)).find((bill) => bill.id === id)
  const bill = rest ?? (await unpaidBill(change, { id, party, customer, order_no, bill_date: day }))
  await changeBill(change, rest, { ...bill, amount: bill.amount + cents }, day)
  await payInStages(change, bill)
}

/** What was typed for an order is for what leaves first, such as the goods of this bill. Answers what is left of that. */
async function payInStages(change: InCompany, { id }: Pick<Bill, 'id'>) {
  const bill = await billOf(change, id)
  const sale = await saleOf(change, bill)
  let left = bill.amount
  for (const stage of await billsOfOrder(change, bill)) {
    const sold = Math.min(stage.unsold, left)
    left -= sold
    const after = { ...stage, unsold: stage.unsold - sold, voucher: stage.voucher || (sale?.id ?? 0) }
    if (sold) await changeBill(change, stage, after, sale?.day)
  }
  const rest = { ...bill, amount: left }
  if (left < bill.amount) await changeBill(change, bill, rest, sale?.day)
  return rest
}

/** What was typed after its goods had left is for those of the bill `first`, and then for others of the order. */
export async function takeUpStage(change: Acting, first: Bill) {
  const others = (await billsOfOrder(change, first)).filter(({ id }) => id !== first.id)
  for (const bill of [first, ...others.toReversed()]) if (!bill.typed_by) await payInStages(change, bill)
  const order = await chainOrderOf(change, { id: first.order_no, party: first.party })
  if (!order || !SO_STATES[order.status].open) await endStages(change, first, 0)
}

/**
 * An order has ended. What was billed ahead for goods that `never` leave needn't be paid, the last of it first. Anything else that
 * was typed beyond its price is for the accountant to book.
 */
export async function endStages(change: Acting, order: Pick<Bill, 'party' | 'order_no'>, never: number) {
  let left = toCents(never)
  for (const { id, unsold } of (await billsOfOrder(change, order)).toReversed()) {
    if (!unsold) continue
    // Those after it may have freed money that has settled this one.
    const stage = await billOf(change, id)
    const less = Math.min(left, unsold)
    left -= less
    const sold = soldCents(stage)
    const beyond = { ...stage, amount: unsold - less, unsold: null, voucher: 0 }
    await changeBill(change, stage, sold ? { ...stage, amount: sold, unsold: 0 } : beyond)
    if (sold && beyond.amount) await changeBill(change, undefined, { ...beyond, id: newId(), received: 0 })
  }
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
 * An order's goods of this worth, which those `sent` shipments tell of, never left, and their bill goes as it stands by now. What their
 * customer has paid for them becomes an advance. Where all that was billed comes back (`isAll`), nothing stays of a bill that somebody
 * had raised. What was typed for the order waits for its goods again. Answers by how much the sale was lowered, and its day.
 */
export async function takeBackBill(
  change: Acting,
  { party, order_no }: Pick<ChainOrder, 'party' | 'order_no'>,
  worth: number,
  { sent, isAll }: { sent: readonly Shipment[]; isAll: boolean },
) {
  const shipments = await SHIPMENTS.all(change, { of: order_no })
  const isOwn = ({ id }: Bill) => sent.some(({ bill }) => bill === id)
  const isOthers = (bill: Bill) => !isOwn(bill) && shipments.some((shipment) => shipment.bill === bill.id)
  const all = (await billsOfOrder(change, { party, order_no })).toReversed()
  // What seemed to have come back before its bill has another one, which no shipment names either.
  const rank = (bill: Bill) => (isOwn(bill) ? 0 : bill.typed_by ? 2 : 1)
  const bills = all.filter((bill) => !isOthers(bill)).toSorted((a, b) => rank(a) - rank(b))
  const sold =
    sum(bills, soldCents) || refuse(`${order_no} 的应收已改为其他客户，请财务先在「应收账款」改回，再撤回`)
  const cents = isAll ? sold : Math.min(sold, toCents(worth))
  const [{ bill: id = 0, at: bill_date }] = sent as [Shipment]
  const day = await dayOfSale(change, { id, voucher: 0, bill_date })
  await lowerBills(change, bills, cents, day)
  // What was typed is for the goods that have left since.
  for (const bill of all.filter(isOthers)) await payInStages(change, bill)
  await settleNoticesOf(change, '应收', order_no)
  return { lowered: toYuan(cents), day }
}

/**
 * So much of an order's bills was never sold, as the books have it on the day of each. What their customer has paid too much
 * settles their other bills. What somebody typed stays for goods that are `back` since that day, and are to leave once more.
 */
export async function lowerBills(
  change: Acting,
  bills: readonly Pick<Bill, 'id'>[],
  cents: number,
  back?: string,
) {
  let left = cents
  for (const { id } of bills) {
    // The bills before it may have freed money that has settled this one.
    const bill = await billOf(change, id)
    const less = Math.min(left, soldCents(bill))
    if (!less) continue
    left -= less
    const stays = bill.typed_by && back
    const day = stays || (await dayOfSale(change, bill))
    await postDifference(change, bill, -less, day)
    const voucher = less < soldCents(bill) ? bill.voucher : 0
    const after = stays ? { unsold: (bill.unsold ?? 0) + less, voucher } : { amount: bill.amount - less }
    await changeBill(change, bill, { ...bill, ...after }, day)
  }
}

/** The voucher that books the sale of a bill. */
export async function saleOf({ sql, session }: InCompany, { id, voucher }: Pick<Bill, 'id' | 'voucher'>) {
  type Sale = { id: number } & Record<'vno' | 'day' | 'source_key', string>
  const [sale] = await sql<Sale>`select id, vno, vdate as day, source_key from fin_vouchers
    where company = ${session.company} and id in (${voucher}, (
      select id from fin_vouchers where company = ${session.company} and source_key = ${saleKey(id)}))
    order by id limit 1`
  return sale
}

/** When the sale of a bill was booked: a mistake in it is corrected on that day. */
export const dayOfSale = async (reading: InCompany, bill: Pick<Bill, 'id' | 'voucher' | 'bill_date'>) =>
  dayInBooks(reading, (await saleOf(reading, bill))?.day ?? (bill.bill_date || dayText()))

/**
 * Adds or changes a bill, or deletes it with the last of its amount. What its customer has paid for a bill that is deleted, is lower by now, or turns out to
 * be somebody else's, settles that customer's other bills. `day` is that of the mistake that is corrected.
 */
export async function changeBill(
  change: InCompany,
  before: Bill | undefined,
  changed: Bill | undefined,
  day?: string,
) {
  const after = changed?.amount ? changed : undefined
  const isTheirs = after && (!before?.party || before.party === after.party)
  const received = isTheirs ? Math.min((before ?? after).received, after.amount) : 0
  const since = day ?? (before ? dayText() : billedOn(after!))
  if (before) await loseLess(change, before, before.received - received, since)
  await replaceBill(change, before, after && { ...after, received })
  const payers = new Map([before, after].flatMap((bill) => (bill ? [[bill.party, bill.customer]] : [])))
  for (const [party = '', cus = ''] of payers) await payBills(change, { party, cus }, since, before)
}

/** The bills and payments that bear a customer's name and belong to nobody become theirs, unless a namesake may be meant. */
export async function takeOverBills(change: InCompany, { id, name: own }: Pick<Customer, 'id' | 'name'>) {
  // Few bills belong to nobody, so these are read first.
  const unowned = await receivableRows(change, '')
  if (!unowned.length) return
  const whoIs = await whoIsOn(change, RECEIVABLE)
  const isNamed = (name: string) => whoIs.named(name).ids.join() === id
  const bills = unowned.filter(({ customer }) => isNamed(customer))
  const payments = (await PAYMENTS.all(change, { of: '' })).filter(({ cus }) => isNamed(cus))
  for (const payment of payments) await PAYMENTS.put(change, { ...payment, party: id })
  for (const bill of bills) await replaceBill(change, bill, { ...bill, party: id })
  await addToTotals(change, id, { back: sum(payments.filter(isPaid), ({ amount }) => amount) })
  await payBills(change, { party: id, cus: own }, dayText())
}
