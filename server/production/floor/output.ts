import { sum } from '../../../api/money'
import type { Shift } from '../../../api/production/floor/shifts'
import type { InCompany } from '../../base/lists'

/** The pieces of the confirmed work-order reports and the end-of-shift reports since that day, over all operations. */
export async function reportedOutput({ sql, session: { company } }: InCompany, since: string) {
  const [reports] = await sql<{ good: number; bad: number }>`
    select coalesce(sum(good_qty), 0) as good, coalesce(sum(bad_qty), 0) as bad from prod_reports
    where company = ${company} and wd >= ${since} and status = '已确认'`
  const closed = await sql<{ data: string }>`
    select data from shifts where company = ${company} and day >= ${since} and is_open = 0`
  const shifts = closed.map(({ data }): Shift => JSON.parse(data))
  return {
    good: sum([reports!.good, ...shifts.map(({ outQty = 0 }) => outQty)]),
    bad: sum([reports!.bad, ...shifts.map(({ bad = 0 }) => bad)]),
  }
}
