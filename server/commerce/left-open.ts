/** The shops' orders that nobody has completed. Only completed ones are takings, so the books would never hold these. */
import { BRANCH_STATES } from '../../api/commerce/rules'
import { dayText } from '../../api/times'
import { states } from '../base/database'
import type { Check } from '../base/subsystem'

/** What is ordered on the web takes some days to arrive. */
const DAYS_TO_ARRIVE = 7

export const leftOpenCheck: Check = async ({ sql, session: { company } }) => {
  const [left] = await sql<Record<'counter' | 'web' | 'amount', number>>`
    select count(case when road = 'counter' then 1 end) as counter, count(case when road = 'web' then 1 end) as web,
      coalesce(sum(amount), 0) as amount
    from (select 'counter' as road, amount from branch_orders where company = ${company}
        and status in ${states(BRANCH_STATES, 'open')} and coalesce(need_date, day) < ${dayText()}
      union all select 'web' as road, total as amount from shop_orders where company = ${company}
        and is_open = 1 and created_at < ${dayText(-DAYS_TO_ARRIVE)}) as late`
  const { counter, web, amount } = left!
  if (!counter && !web) return {}
  const orders = [
    counter && `${counter} 张门店订单过了交期`,
    web && `${web} 张网店订单下单超过 ${DAYS_TO_ARRIVE} 天`,
  ]
  const hint = `${orders.filter(Boolean).join('，')}，还没有标为「已完成」，共 ${amount.toFixed(2)} 没有计入收入`
  return { 未完成的门店订单: ['part', hint, counter ? undefined : { action: 'vShop' }] }
}
