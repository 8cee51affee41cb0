/**
 * The vouchers of other subsystems' actions. Those say what has happened, in yuan, and this file knows the accounts.
 * Nothing is booked for an amount of 0, nor for what happened before the opening balances, which hold it.
 */
import type { VoucherSource } from '../../../api/finance/ledger/sources'
import {
  BILLS_GIVEN,
  BILLS_HELD,
  IN_WORK,
  LENT,
  LOSS,
  MATERIAL,
  PAYABLE,
  PREPAID,
  RECEIVABLE,
  RECEIVED_AHEAD,
  SALES,
  SOLD_COST,
  type SubjectCode,
  TAX_PAYABLE,
  WAGES_OWED,
} from '../../../api/finance/ledger/subjects'
import { type Figures, payFigures } from '../../../api/hr/pay-rules'
import type { Payslip } from '../../../api/hr/payroll'
import { sum, toCents, toYuan } from '../../../api/money'
import { AGAINST_DEBT } from '../../../api/sales/orders/rules'
import { ORDER_STATES } from '../../../api/sales/orders/states'
import { closingDay } from '../../../api/times'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { dayOf } from '../../base/twins'
import { ORDERS } from '../../sales/orders/orders'
import { openedIn } from './balances'
import { postVoucher, reverseVouchers, voucherOf } from './vouchers'
import type { Posting, VoucherDraft, VoucherLine } from './voucher-draft'

interface Event extends Pick<VoucherDraft, 'party' | 'names' | 'undoes'> {
  amount: number
  summary: string
  /** Today without it. */
  date?: string
  /** Names the record that is booked. */
  key?: string
}

/** `way` is how the money moved, in the words of the forms. */
type Paid = Event & { way: string }

/** What was paid for goods that came later, by their day. */
type Ahead = { date: string; amount: number }[]

/** Goods came into the stock, or left it: then it gained a negative amount. */
export interface StockEvent extends Omit<Event, 'amount' | 'key'> {
  /** In cents. */
  gained: number
  /** The sales order for whose delivery the cost waits in production. */
  order?: string
}

/** Materials went from the stock into production, or came back. */
export const postIssue = (change: Posting, { gained, order, ...head }: StockEvent) =>
  postUnlessEmpty(change, {
    ...head,
    source: 'issue',
    lines: [
      { code: IN_WORK, debit: -gained, memo: order },
      { code: MATERIAL, credit: -gained },
    ],
  })

/** Bought goods were accepted into the store. */
export const postPurchase = (change: Posting, { gained, ...head }: StockEvent) =>
  transfer(change, 'purchase', MATERIAL, PAYABLE, { ...head, amount: toYuan(gained) })

export const postPrepayment = (change: Posting, paid: Paid) =>
  transfer(change, 'payment', PREPAID, moneySubject(paid.way, BILLS_GIVEN), paid)

/**
 * `ahead` is what of it was for goods that came only later: a prepayment until their day. Where a bill of exchange is handed on,
 * `drawer` is the customer who had given it.
 */
export async function postPayment(
  change: Posting,
  { amount, ahead = [], way, drawer, ...head }: Paid & { ahead?: Ahead; drawer?: VoucherDraft['party'] },
) {
  const bill = drawer && { party: drawer.id ?? '', who: drawer.name ?? '' }
  const prepaid = toCents(sum(ahead, (part) => part.amount))
  const lines: VoucherLine[] = [
    { code: PAYABLE, debit: toCents(amount) - prepaid },
    { code: PREPAID, debit: prepaid },
    { code: moneySubject(way, BILLS_GIVEN), credit: toCents(amount), ...bill },
  ]
  await postUnlessEmpty(change, { ...head, source: 'payment', lines })
  await useAhead(change, ahead, head)
}

/** Of what a supplier owed as a customer, this has settled a debt that didn't exist yet. */
export async function postSettledAhead(change: Posting, ahead: Ahead, head: Omit<Event, 'amount'>) {
  const amount = sum(ahead, (part) => part.amount)
  await transfer(change, 'payment', PREPAID, PAYABLE, { ...head, amount })
  await useAhead(change, ahead, head)
}

async function useAhead(change: Posting, ahead: Ahead, { key, summary, party }: Omit<Event, 'amount'>) {
  for (const [at, part] of ahead.entries()) {
    const own = { key: key && `${key} ${at}`, summary: `${summary}（预付款冲抵）`, party }
    await postOffset(change, { ...part, ...own })
  }
}

/** A part of what is owed to a supplier was settled by a prepayment. */
export const postOffset = (change: Posting, offset: Event) =>
  transfer(change, 'payment', PAYABLE, PREPAID, offset)

/** An order was delivered. What the books hold in production for that order becomes the cost of the sale. */
export async function postSale(
  change: Posting,
  { order, share = 1, ...sale }: Event & { order: string; share?: number },
) {
  await postTurnover(change, sale)
  await postCostOf(change, order, share)
}

/** A customer owes for what was sold; by a negative amount, less than was booked. */
export const postTurnover = (change: Posting, sale: Event) =>
  transfer(change, 'sale', RECEIVABLE, SALES, sale)

/** Somebody else than `from` owes for what was sold. */
export function postOtherDebtor(
  change: Posting,
  { amount, from, to, ...head }: Event & Record<'from' | 'to', { id: string; name: string }>,
) {
  const lines: VoucherLine[] = [
    { code: RECEIVABLE, debit: toCents(amount), party: to.id, who: to.name },
    { code: RECEIVABLE, debit: -toCents(amount), party: from.id, who: from.name },
  ]
  return postUnlessEmpty(change, { ...head, source: 'sale', lines })
}

/**
 * What the books hold in production for an order becomes a cost: it was delivered, or nothing of it will be any more. Today
 * without a `date`.
 */
export async function postCostOf(change: Posting, order: string, share = 1, date?: string) {
  const cost = Math.round((await heldInWork(change, order)) * share)
  await postSoldCost(change, order, cost, { date, summary: `结转 ${order} 的材料成本` })
}

/** A share of an order's goods never left after all, so production holds their cost again. */
export async function takeBackCostOf(change: Posting, order: string, share: number, date: string) {
  const cost = Math.round((await soldCostOf(change, order)) * share)
  await postSoldCost(change, order, -cost, { date, summary: `撤回发货，转回 ${order} 的材料成本` })
}

const postSoldCost = (
  change: Posting,
  order: string,
  cost: number,
  head: Pick<VoucherDraft, 'date' | 'summary'>,
) =>
  postUnlessEmpty(change, {
    ...head,
    source: 'sale_cost',
    lines: [
      { code: SOLD_COST, debit: cost, memo: order },
      { code: IN_WORK, credit: cost, memo: order },
    ],
  })

/**
 * Goods that were made for an order have left for something else, and so does what they have cost: to the order that got them,
 * or else to the cost of sales. Answers the cents.
 */
export async function postCostOfLost(change: Posting, order: string, amount: number, to?: string) {
  const held = await heldInWork(change, order)
  const cost = Math.min(toCents(amount), held)
  if (cost <= 0) return 0
  await postUnlessEmpty(change, {
    source: 'sale_cost',
    summary: to ? `${order} 的货改发 ${to}，转入材料成本` : `结转 ${order} 另行出库的货的材料成本`,
    lines: [
      { code: to ? IN_WORK : SOLD_COST, debit: cost, memo: to },
      { code: IN_WORK, credit: cost, memo: order },
    ],
  })
  if (to) await postLateCost(change, to)
  return cost
}

/** What the books hold in production for an order, in cents. */
export const heldInWork = (reading: InCompany, order: string) => costOf(reading, IN_WORK, order)

/** What of an order's cost in production its deliveries have taken, in cents. */
export const soldCostOf = (reading: InCompany, order: string) => costOf(reading, SOLD_COST, order)

async function costOf({ sql, session }: InCompany, code: SubjectCode, order: string) {
  const lines = await sql<{ cents: number }>`select debit - credit as cents from fin_lines
    where company = ${session.company} and code = ${code} and memo = ${order}`
  return sum(lines, ({ cents }) => cents)
}

/**
 * What production takes or gives back for an order that has left already belongs to the cost of that sale. `since` is the day
 * of the movement, or of the one that it takes back.
 */
export async function postLateCost(change: Posting, order: string, since = dayOf(change)) {
  const sold = await ORDERS.get(change, order)
  if (!sold || ORDER_STATES[sold.st].open) return
  const { sql, session } = change
  const [sale] = await sql<{ day: string | null }>`select max(vdate) as day from fin_vouchers
    where source = 'sale_cost' and company = ${session.company} and id in (
      select voucher from fin_lines where company = ${session.company} and code = '5001' and memo = ${order})`
  await postCostOf(change, order, 1, since > (sale!.day ?? '') ? since : sale!.day!)
}

interface Reimbursement extends Paid {
  key: string
  /** The account of the expense. */
  subject: SubjectCode
  dept: string
  item: string
}

/** An employee got back what they had paid for the company, unless a manager's claim has paid it already. */
export function postReimbursement(change: Posting, claim: Reimbursement) {
  const { key, subject, dept, item, amount, way, ...head } = claim
  const lines: VoucherLine[] = [
    { code: subject, debit: toCents(amount), dept, memo: item },
    { code: moneySubject(way, BILLS_GIVEN), credit: toCents(amount) },
  ]
  return postUnlessEmpty(change, { ...head, key, source: 'expense', joins: true, lines })
}

/**
 * Sales are booked by their whole price. The invoice tells how much of it is tax; one that is reversed takes it back by
 * a negative amount.
 */
export function postSalesTax(change: Posting, { amount, summary }: Event) {
  const lines: VoucherLine[] = [
    { code: SALES, credit: -toCents(amount) },
    { code: TAX_PAYABLE, credit: toCents(amount), memo: '销项税额' },
  ]
  return postUnlessEmpty(change, { source: 'sale', summary, lines })
}

/**
 * So much tax of an order's invoices is for goods that are still to come. It isn't taken off the sales before they are booked,
 * and waits among what the customer pays ahead.
 */
export async function postTaxAhead(
  change: Posting,
  { amount, date, party }: Omit<Event, 'summary'>,
  order: string,
) {
  const cents = toCents(amount) - (await costOf(change, RECEIVED_AHEAD, order))
  await postUnlessEmpty(change, {
    source: 'sale',
    date,
    party,
    summary: `${order} ${cents > 0 ? '先开票后发货，税额待冲减收入' : '发货，冲减收入的税额'}`,
    seen: true,
    lines: [
      { code: RECEIVED_AHEAD, debit: cents, memo: order },
      { code: SALES, credit: cents },
    ],
  })
}

/** A customer paid `amount`, of which `advance` is for goods that have not been billed yet. */
export function postReceipt(change: Posting, { amount, advance, way, ...head }: Paid & { advance: number }) {
  const lines: VoucherLine[] = [
    { code: moneySubject(way, BILLS_HELD), debit: toCents(amount) },
    { code: RECEIVABLE, credit: toCents(amount) - toCents(advance) },
    { code: RECEIVED_AHEAD, credit: toCents(advance) },
  ]
  return postUnlessEmpty(change, { ...head, source: 'receipt', lines })
}

/** What a customer owed, in cents, until somebody wrote it off as a loss. */
export async function lossOf({ sql, session }: InCompany, { id, name }: Record<'id' | 'name', string>) {
  const [lost] = await sql<{ cents: number | null }>`select sum(credit - debit) as cents from fin_lines
    where company = ${session.company} and code = ${RECEIVABLE} and (who = ${name} or party = ${id} and party <> '')
      and voucher in (select voucher from fin_lines where company = ${session.company} and code = ${LOSS})`
  return Number(lost?.cents ?? 0)
}

/** A customer has paid what was written off. */
export const postRecovered = (
  change: Posting,
  { no, amount, ...head }: Omit<Event, 'summary'> & { no: string },
) =>
  postUnlessEmpty(change, {
    ...head,
    source: 'receipt',
    key: `${receiptKey(no)} recovered`,
    summary: `收款 ${no} 收回坏账`,
    seen: true,
    lines: [
      { code: RECEIVABLE, debit: toCents(amount) },
      { code: LOSS, credit: toCents(amount) },
    ],
  })

/** What a customer had paid too much went back. */
export const postRefund = (change: Posting, refund: Paid) =>
  transfer(change, 'receipt', RECEIVED_AHEAD, moneySubject(refund.way, BILLS_HELD), refund)

/** Under this key, a payment is booked. What happens to its advance later goes on with it. */
export const receiptKey = (no: string) => `receipt ${no}`

/** A receipt never came, nor what its advance has settled. */
export async function takeBackReceipt(
  change: Posting,
  { no, advance, ...head }: { no: string; advance: number } & Pick<Event, 'summary' | 'party'>,
) {
  const receipt = await voucherOf(change, receiptKey(no))
  const lines = await reverseVouchers(change, receiptKey(no), head.summary)
  const held = sum(lines, ({ code, debit, credit }) => (code === RECEIVED_AHEAD ? credit - debit : 0))
  // Older versions moved an advance by vouchers that didn't name its payment.
  const moved = { ...head, amount: advance - toYuan(held) }
  if (receipt) await transfer(change, 'receipt', RECEIVED_AHEAD, RECEIVABLE, moved)
}

type OfPayment = Pick<Event, 'amount' | 'summary' | 'party' | 'date'> & { no?: string }
const ofAdvance = ({ no, ...event }: OfPayment) => ({
  ...event,
  key: no && `${receiptKey(no)} ${newId()}`,
})

/** What a customer had paid in advance settled a bill. */
export const postUsedAdvance = (change: Posting, used: OfPayment) =>
  transfer(change, 'receipt', RECEIVED_AHEAD, RECEIVABLE, ofAdvance(used))

/** A payment that had settled a customer's bill is free again, and becomes an advance. */
export const postNewAdvance = (change: Posting, advance: OfPayment) =>
  transfer(change, 'receipt', RECEIVABLE, RECEIVED_AHEAD, ofAdvance(advance))

/** `subject` is the account of the department's wages. */
type Slip = Figures & Partial<Pick<Payslip, 'no' | 'name' | 'subject' | 'repaid'>>

/** Books the wages of a month and their payment: the slips that are paid now, less those that are taken back. */
export async function postWages(change: Posting, month: string, paid: Slip[], takenBack: Slip[] = []) {
  const cents = (figure: (slip: Slip) => number) =>
    sum(paid, (slip) => toCents(figure(slip))) - sum(takenBack, (slip) => toCents(figure(slip)))
  const net = cents((slip) => payFigures(slip).net)
  const insurance = cents(({ ins, fund }) => ins + fund)
  const tax = cents((slip) => slip.tax)
  const repaid = cents((slip) => slip.repaid ?? 0)
  const earned = net + insurance + tax + repaid
  const kind = takenBack.length ? '（撤回）' : ''
  const subjects = new Set([...paid, ...takenBack].map(subjectOfWages))
  const earnedAt = (code: SubjectCode) =>
    cents((slip) =>
      subjectOfWages(slip) === code ? payFigures(slip).gross - slip.deduct + (slip.repaid ?? 0) : 0,
    )
  // What the company owed already when the books began is only paid.
  const owed = subjects.delete(WAGES_OWED) ? earnedAt(WAGES_OWED) : 0
  // Each slip is paid once: two colleagues may well earn the same.
  const names = { payment: newId() }
  await postUnlessEmpty(change, {
    source: 'salary',
    names,
    date: closingDay(month),
    summary: `计提 ${month} 工资${kind}`,
    lines: [
      ...[...subjects].map((code) => ({ code, debit: earnedAt(code) })),
      { code: WAGES_OWED, credit: earned - owed },
    ],
  })
  await postUnlessEmpty(change, {
    source: 'salary_pay',
    names,
    summary: `发放 ${month} 工资${kind}`,
    lines: [
      { code: WAGES_OWED, debit: earned },
      { code: '1002', credit: net },
      { code: '2241', credit: insurance, memo: '代扣社保、公积金' },
      { code: TAX_PAYABLE, credit: tax, memo: '代扣个税' },
      ...repayments(paid, 1),
      ...repayments(takenBack, -1),
    ],
  })
}

/** An advance or a loan that was taken off the pay. */
const repayments = (slips: Slip[], times: 1 | -1) =>
  slips.map(({ no, name, repaid = 0 }): VoucherLine => {
    return { code: LENT, credit: times * toCents(repaid), party: no, who: name }
  })

const subjectOfWages = ({ subject = '6602' }: Slip) => subject

/** A bill of exchange is no money yet: it goes to the account `bills`. */
function moneySubject(way: string, bills: SubjectCode): SubjectCode {
  if (way === '承兑汇票') return bills
  if (way === '票据背书') return BILLS_HELD
  if (way === AGAINST_DEBT) return PAYABLE
  return way === '现金' ? '1001' : way === '微信/支付宝' ? '1012' : '1002'
}

function transfer(
  change: Posting,
  source: VoucherSource,
  debit: SubjectCode,
  credit: SubjectCode,
  event: Event,
) {
  const { amount, ...head } = event
  const lines: VoucherLine[] = [
    { code: debit, debit: toCents(amount) },
    { code: credit, credit: toCents(amount) },
  ]
  return postUnlessEmpty(change, { ...head, source, lines })
}

async function postUnlessEmpty(change: Posting, draft: VoucherDraft) {
  const { lines, date = dayOf(change) } = draft
  if (!lines.some(({ debit, credit }) => debit || credit)) return undefined
  return date.slice(0, 7) < (await openedIn(change)) ? undefined : postVoucher(change, draft)
}
