/** Brings the payments of older versions up to date. */
import { groupBy } from '../../../api/groups'
import { sum, toCents } from '../../../api/money'
import type { Payment } from '../../../api/sales/orders/desk'
import type { Upgrade } from '../../base/upgrades'
import type { Bill } from './receivables/bill-rows'
import { PAYMENTS } from './records'

/** Payments say which bills have taken them: the one that they were entered for, or else the oldest. */
export const billsOfPayments: Upgrade = async (change) => {
  const { sql, session } = change
  const paid = await sql<Bill>`select * from receivables
    where company = ${session.company} and receipted > 0 order by bill_date, id`
  const bills = groupBy(paid, ({ party, customer }) => party || customer)
  const payments: (Payment & { bill?: number })[] = await PAYMENTS.all(change)
  const refunds = groupBy(payments, ({ refunds: no }) => no)
  for (const { bill: meant, ...payment } of payments.toSorted((a, b) => Number(!a.bill) - Number(!b.bill))) {
    const { no, party, cus, amount, advance, recovered = 0 } = payment
    let left = toCents(amount - advance - recovered + sum(refunds.get(no) ?? [], (refund) => refund.amount))
    const settled: Payment['settled'] = {}
    const own = bills.get(party || cus) ?? []
    for (const bill of [...own.filter(({ id }) => id === meant), ...own]) {
      const part = Math.max(0, Math.min(left, bill.receipted))
      settled[bill.id] = (settled[bill.id] ?? 0) + part || undefined
      bill.receipted -= part
      left -= part
    }
    await PAYMENTS.put(change, { ...payment, settled })
  }
}
