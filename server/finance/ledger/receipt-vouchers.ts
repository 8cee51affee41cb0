/** What customers pay, also ahead of their bills, and what is written off or paid back. */
import { BILLS_HELD, LOSS, RECEIVABLE, RECEIVED_AHEAD } from '../../../api/finance/ledger/subjects'
import { sum, toCents } from '../../../api/money'
import type { Payment } from '../../../api/sales/orders/desk'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { type Event, type Paid, moneySubject, transfer, postUnlessEmpty } from './automatic'
import { whoIsOn } from './names'
import type { Posting, VoucherDraft, VoucherLine } from './voucher-draft'

/** A customer paid `amount`, of which `advance` is for goods that have not been billed yet. */
export function postReceipt(
  change: Posting,
  { amount, advance, way, ...head }: Paid & { advance: number } & Pick<VoucherDraft, 'joins'>,
) {
  const lines: VoucherLine[] = [
    { code: moneySubject(way, BILLS_HELD), debit: toCents(amount) },
    { code: RECEIVABLE, credit: toCents(amount) - toCents(advance) },
    { code: RECEIVED_AHEAD, credit: toCents(advance) },
  ]
  return postUnlessEmpty(change, { ...head, source: 'receipt', lines })
}

/** What a customer owed, in cents, until somebody wrote it off as a loss, perhaps under another of their names. */
export async function lossOf(reading: InCompany, { id, name }: Record<'id' | 'name', string>) {
  const { sql, session } = reading
  const lost = await sql<{ party: string; who: string; cents: number }>`
    select party, who, credit - debit as cents from fin_lines
    where company = ${session.company} and code = ${RECEIVABLE}
      and voucher in (select voucher from fin_lines where company = ${session.company} and code = ${LOSS})`
  if (!lost.length) return 0
  const { named } = await whoIsOn(reading, RECEIVABLE)
  const isTheirs = (each: (typeof lost)[number]) => named(each.who, each.party).name === named(name, id).name
  return sum(lost.filter(isTheirs), ({ cents }) => Number(cents))
}

/** What a customer had paid too much went back. */
export const postRefund = (change: Posting, refund: Paid) =>
  transfer(change, 'receipt', RECEIVED_AHEAD, moneySubject(refund.way, BILLS_HELD), refund)

/** Under this key, a payment is booked. What happens to its advance later goes on with it. */
export const receiptKey = (no: string) => `receipt ${no}`

type Payer = Pick<Payment, 'no' | 'party' | 'cus'>
const ofPayment = ({ no, party: id, cus: name }: Payer) => ({
  key: `${receiptKey(no)} ${newId()}`,
  party: { id, name },
})

/** What a customer had paid in advance settled a bill, or, below 0, is free again. */
export const postUsedAdvance = (change: Posting, paid: Payer, used: Pick<Event, 'amount' | 'date'>) =>
  transfer(change, 'receipt', RECEIVED_AHEAD, RECEIVABLE, {
    ...used,
    ...ofPayment(paid),
    summary: used.amount < 0 ? `${paid.no} ${paid.cus} 转为预收款` : `预收款 ${paid.no} ${paid.cus} 抵应收`,
  })

/** What was written off is no loss: the customer has paid it after all, or didn't owe it. */
export const postRecovered = (change: Posting, paid: Payer, recovered: Pick<Event, 'amount' | 'date'>) =>
  transfer(change, 'receipt', RECEIVABLE, LOSS, {
    ...recovered,
    ...ofPayment(paid),
    summary: `${paid.no} ${paid.cus} 冲回坏账`,
    seen: true,
  })
