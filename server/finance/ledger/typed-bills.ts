/** A delivery's bill is booked with its sale. One that somebody has typed is booked by an accountant, who says so. */
import { LOSS, RECEIVABLE, SALES } from '../../../api/finance/ledger/subjects'
import { roundedYuan, sum, toYuan } from '../../../api/money'
import { dayText } from '../../../api/times'
import { audit, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { isMeant } from '../../base/same-event'
import { type Bill, unbookedBills } from '../../sales/orders/receivables/bill-rows'
import { saleKey } from '../../sales/orders/receivables/bills'
import { dayInBooks } from './balances'
import { whoIsOn } from './names'
import type { VoucherLine } from './voucher-draft'
import { postVoucher } from './vouchers'

/** Books them all, each under its own customer, with what was only typed as received. */
export async function bookTypedBills(change: Acting) {
  const bills = await unbookedBills(change)
  if (!bills.length) refuse('手工登记的应收都已记账')
  for (const { id, party, customer, amount, bill_date } of bills) {
    const voucher = await postVoucher(change, {
      source: 'sale',
      key: saleKey(id),
      date: await dayInBooks(change, bill_date || dayText()),
      summary: `补记应收 ${customer}`,
      party: { id: party, name: customer },
      names: { bill: id },
      lines: [
        { code: RECEIVABLE, debit: amount },
        { code: SALES, credit: amount },
      ],
    })
    await bookedBy(change, [{ id }], voucher.id)
  }
  const text = `${bills.length} 笔 ${roundedYuan(toYuan(sum(bills, ({ amount }) => amount)))}`
  await audit(change, '补记应收', text)
  return { booked: bills.length }
}

/** The typed bills that a voucher by hand books: only its author knows whether it is for them. */
export async function billsMeant(change: Acting, lines: readonly VoucherLine[]) {
  if (lines.some(({ code }) => code === LOSS)) return []
  const debtors = lines.filter(({ code, debit = 0, who }) => code === RECEIVABLE && debit > 0 && who)
  const bills = debtors.length ? await unbookedBills(change) : []
  const whoIs = bills.length ? await whoIsOn(change, RECEIVABLE) : undefined
  const meant: Bill[] = []
  for (const { party, who } of debtors) {
    const own = bills.filter((bill) => whoIs!.named(bill.customer, bill.party).name === who)
    if (!own.length) continue
    const amount = roundedYuan(toYuan(sum(own, (bill) => bill.amount)))
    const question = `${who} 有 ${own.length} 笔手工登记的应收还没有记账，共 ${amount}。这张凭证记的是它们吗？`
    if (await isMeant(change, `typed ${party || who}`, question, ['是', '不是'])) meant.push(...own)
  }
  return meant
}

/** In place of a voucher's id: the opening balances hold the bill. */
export const OPENED = -1

export async function bookedBy(
  { sql, session }: InCompany,
  bills: readonly Pick<Bill, 'id'>[],
  voucher: number,
) {
  for (const { id } of bills)
    await sql`update receivables set voucher = ${voucher} where company = ${session.company} and id = ${id}`
}

/** Their voucher is out of the books. */
export const unbook = ({ sql, session }: InCompany, voucher: number) =>
  sql`update receivables set voucher = 0 where company = ${session.company} and voucher = ${voucher}`
