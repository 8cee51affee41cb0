/**
 * The vouchers of other subsystems' actions. Those say what has happened, in yuan, and this file knows the accounts.
 * Nothing is booked for an amount of 0, nor for what happened before the opening balances, which hold it. Here are the stock,
 * suppliers and claims; sales, receipts and wages have files of their own.
 */
import type { VoucherSource } from '../../../api/finance/ledger/sources'
import {
  BANK,
  BILLS_GIVEN,
  BILLS_HELD,
  IN_WORK,
  LOSS,
  MATERIAL,
  PAYABLE,
  PREPAID,
  SOLD_COST,
  type SubjectCode,
} from '../../../api/finance/ledger/subjects'
import { sum, toCents, toYuan } from '../../../api/money'
import { AGAINST_DEBT, WRITTEN_OFF } from '../../../api/sales/orders/rules'
import { dayOf } from '../../base/same-event'
import { openedIn } from './balances'
import type { Posting, VoucherDraft, VoucherLine } from './voucher-draft'
import { postVoucher } from './vouchers'

export interface Event extends Pick<VoucherDraft, 'party' | 'names' | 'undoes' | 'seen'> {
  amount: number
  summary: string
  /** Today without it. */
  date?: string
  /** Names the record that is booked. */
  key?: string
}

/** `way` is how the money moved, in the words of the forms. */
export type Paid = Event & { way: string }

/** What was paid for goods that came later, by their day. */
type Ahead = { date: string; amount: number }[]

/** Goods came into the stock, or left it: then it gained a negative amount. */
export interface StockEvent extends Omit<Event, 'amount' | 'key'> {
  /** In cents. */
  gained: number
  /** The sales order for whose delivery the cost waits in production. */
  order?: string
}

const postLeft =
  (source: VoucherSource, code: SubjectCode) =>
  (change: Posting, { gained, order, ...head }: StockEvent) =>
    postUnlessEmpty(change, {
      ...head,
      source,
      lines: [
        { code, debit: -gained, memo: order },
        { code: MATERIAL, credit: -gained },
      ],
    })

/** Materials went from the stock into production, or came back, also as finished goods. */
export const postIssue = postLeft('issue', IN_WORK)

/** Goods left for an order, whose bill they await, or, below 0, came back. */
export const postSent = postLeft('sale_cost', IN_WORK)

/** The same where they are billed. */
export const postSold = postLeft('sale_cost', SOLD_COST)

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

/** A bill of exchange is no money yet: it goes to the account `bills`. */
export function moneySubject(way: string, bills: SubjectCode): SubjectCode {
  if (way === WRITTEN_OFF) return LOSS
  if (way === '承兑汇票') return bills
  if (way === '票据背书') return BILLS_HELD
  if (way === AGAINST_DEBT) return PAYABLE
  return way === '现金' ? '1001' : way === '微信/支付宝' ? '1012' : BANK
}

export function transfer(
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

export async function postUnlessEmpty(change: Posting, draft: VoucherDraft) {
  const { lines, date = dayOf(change) } = draft
  if (!lines.some(({ debit, credit }) => debit || credit)) return undefined
  return date.slice(0, 7) < (await openedIn(change)) ? undefined : postVoucher(change, draft)
}
