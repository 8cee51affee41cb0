/** What customers owe, added up: in all, by the day on which it is due, and by its age. */
import { toYuan } from '../../../../api/money'
import type { ReceivableSums } from '../../../../api/sales/orders/receivables'
import { type Bands, daysOverdue } from '../../../../api/sales/orders/rules'
import { dayText } from '../../../../api/times'
import type { InCompany } from '../../../base/lists'

/** The open bills by the day on which they are due. What they still owe is in cents. */
export function openByDueDate({ sql, session }: InCompany) {
  return sql<{ due_date: string; count: number; bal: number }>`
    select due_date, count(*) as count, sum(amount - received) as bal
    from receivables where company = ${session.company} and received < amount group by due_date`
}

export async function receivableSums({ sql, session }: InCompany): Promise<ReceivableSums> {
  const [all] = await sql<{ count: number; total: number; received: number; late: number; overdue: number }>`
    select count(*) as count, coalesce(sum(amount), 0) as total, coalesce(sum(received), 0) as received,
      count(*) filter (where received < amount and due_date <> '' and due_date < ${dayText()}) as late,
      coalesce(sum(amount - received) filter (where due_date <> '' and due_date < ${dayText()}), 0) as overdue
    from receivables where company = ${session.company}`
  const { count, total, received, late, overdue } = all!
  return {
    count,
    total: toYuan(total),
    received: toYuan(received),
    bal: toYuan(total - received),
    overdue: toYuan(overdue),
    overdue_cnt: late,
  }
}

/** What customers owe in all, and what of it for goods that have left. It reads the open bills alone. */
export async function owedInAll({ sql, session }: InCompany) {
  const [open] = await sql<{ cents: number; sold: number }>`
    select coalesce(sum(amount - received), 0) as cents, coalesce(sum(amount - received - coalesce(unsold, 0))
      filter (where received < amount - coalesce(unsold, 0)), 0) as sold
    from receivables where company = ${session.company} and received < amount`
  return { all: toYuan(open!.cents), sold: toYuan(open!.sold) }
}

/** For each customer: its open balances by the days since their billing, and its longest delay. */
export async function agesByCustomer({ sql, session }: InCompany) {
  const rows = await sql<{ party: string; band: number; bal: number; first_due: string | null }>`
    select party, band, sum(bal) as bal, min(nullif(due_date, '')) as first_due from (
      select party, due_date, amount - received as bal,
        case when bill_date = '' or bill_date >= ${dayText(-30)} then 0 when bill_date >= ${dayText(-60)} then 1
          when bill_date >= ${dayText(-90)} then 2 else 3 end as band
      from receivables where company = ${session.company} and received < amount) as bills
    group by party, band`
  const ages = new Map<string, { bands: Bands; lateDays: number }>()
  for (const { party, band, bal, first_due } of rows) {
    const age = ages.get(party) ?? { bands: [0, 0, 0, 0], lateDays: 0 }
    age.bands[band] = toYuan(bal)
    ages.set(party, { ...age, lateDays: Math.max(age.lateDays, daysOverdue(first_due ?? '')) })
  }
  return ages
}
