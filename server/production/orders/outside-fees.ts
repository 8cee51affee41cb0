import { groupBy } from '../../../api/groups'
import { sharedBy } from '../../../api/money'
import type { InCompany } from '../../base/lists'
import { CHAIN_WORK } from '../../sales/orders/records'
import { WORKORDERS } from './records'

const dispatched = WORKORDERS.derived(({ no, order, part, qty }) => ({ no, order, part, qty }))
const chained = CHAIN_WORK.derived(({ wo_no: no, order_no: order, part, qty }) => ({ no, order, part, qty }))

/**
 * What others have done for sales orders, or for the one of that number, as their invoices tell: in cents, by the work order. Those that
 * make an order's products share it by their pieces.
 */
export async function outsideFees(reading: InCompany, only = '') {
  const fees = await reading.sql<{ order: string; cents: number }>`
    select memo as "order", sum(debit - credit) as cents from fin_lines
    where company = ${reading.session.company} and code = '5001' and code <> '2221' and invoice <> 0
      and memo <> '' and (${only} = '' or memo = ${only}) group by memo`
  const shares = new Map<string, number>()
  if (!fees.length) return shares
  const works = groupBy([...(await chained(reading)), ...(await dispatched(reading))], ({ order }) => order)
  for (const { order, cents } of fees) {
    const own = (works.get(order) ?? []).filter(({ part }) => !part)
    const parts = sharedBy(Number(cents), own, ({ qty }) => qty)
    for (const [at, { no }] of own.entries()) shares.set(no, parts[at]!)
  }
  return shares
}
