/** A provider's grade for the quarter, and the claims that it allows in a month. Staff share their provider's. */
import { GRADES, INACTIVE_DAYS } from '../../../api/enterprise/provider-rules'
import type { Assessment, Quota } from '../../../api/enterprise/providers'
import { dayText, instantOf, thisMonth } from '../../../api/times'
import type { Sql } from '../../base/database'
import type { Seller } from './sellers'

export async function assessmentOf(sql: Sql, seller: Seller): Promise<Assessment> {
  const { start, name } = quarterOf(Date.now())
  const { level, firstQuarter } = await gradeOf(sql, seller)
  const [counted] = await sql<{ staff: number; leads: number }>`select
    (select count(distinct staff) from provider_events
      where provider = ${seller.provider} and at >= ${start} and staff <> 0) as staff,
    (select count(*) from provider_events
      where provider = ${seller.provider} and at >= ${start} and kind = 'new') as leads`
  return {
    level,
    period: name,
    detail: JSON.stringify({ firstQuarter }),
    active_staff: counted!.staff,
    new_leads: counted!.leads,
    paid_customers: 0,
    paid_amount: 0,
  }
}

export async function quotaOf(sql: Sql, seller: Seller): Promise<Quota> {
  const { quota, name } = await gradeOf(sql, seller)
  const [claims] = await sql<{ used: number }>`select count(*) as used from provider_events
    where provider = ${seller.provider} and at >= ${instantOf(`${thisMonth()}-01`)} and kind = 'claim'`
  const { used } = claims!
  return { quota, used, left: Math.max(0, quota - used), levelName: name, inactiveDays: INACTIVE_DAYS }
}

/** The deals of this quarter or of the last one count, whichever are more, so that a quarter doesn't begin ungraded. */
async function gradeOf(sql: Sql, { provider, openedAt }: Seller) {
  const { start } = quarterOf(Date.now())
  const deals = await sql<{ at: number }>`select at from provider_events
    where provider = ${provider} and at >= ${quarterOf(start - 1).start} and kind = 'deal'`
  const recent = deals.filter(({ at }) => at >= start).length
  const most = Math.max(recent, deals.length - recent)
  const firstQuarter = openedAt >= start
  const grade = GRADES.find(({ level, deals }) => most >= deals || (firstQuarter && level === 'bronze'))!
  return { ...grade, firstQuarter }
}

function quarterOf(at: number) {
  const [year, month] = dayText(0, at).split('-')
  const quarter = Math.ceil(Number(month) / 3)
  return {
    name: `${year}-Q${quarter}`,
    start: instantOf(`${year}-${String(quarter * 3 - 2).padStart(2, '0')}-01`),
  }
}
