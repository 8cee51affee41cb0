/**
 * What production has cost for no order. After its month, a voucher makes it a cost of what was sold: one for each month, on its
 * last day, however late somebody closes it.
 */
import { type Finding, judged, movedTo } from '../../../api/finance/ledger/health'
import { IN_WORK, OVERHEAD, SOLD_COST } from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { sum, toYuan } from '../../../api/money'
import { lastDayOf, monthBefore, thisMonth } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import type { Check } from '../../base/subsystem'
import { balancesOf } from './balances'

const NAMES = { [OVERHEAD]: '制造费用', [IN_WORK]: '没有对应订单的领料' }

export const idleCostChecks: Check = async (reading) => {
  const overhead = (await balancesOf(reading, thisMonth())).get(OVERHEAD)!
  const [ofOverhead, inWork] = [await leftToCarry(reading, OVERHEAD), await leftToCarry(reading, IN_WORK)]
  return {
    制造费用: judged(
      '以前月份的制造费用都已结转',
      !overhead.open && !overhead.debit && ['na', '没有待结转的制造费用'],
      ofOverhead,
    ),
    生产成本: inWork || ['na', '没有待结转的领料'],
  }
}

/** The oldest month that is still open, or from which too much was carried on. */
async function leftToCarry(reading: InCompany, code: keyof typeof NAMES): Promise<Finding | false> {
  const months = [...groupBy(await chargedDays(reading, code), ({ day }) => day.slice(0, 7))].map(
    ([month, days]) => {
      const [debit, credit] = [sum(days, (each) => each.debit), sum(days, (each) => each.credit)]
      // A voucher of a month's last day has closed that month.
      const last = month && lastDayOf(month)
      const closing = days.find(({ day }) => day && day === last)
      return { month, debit, credit, open: debit - Math.min(debit, closing?.credit ?? 0) }
    },
  )
  const past = months.filter(({ month }) => month < thisMonth())
  const name = NAMES[code]
  // A month's charge may have been corrected after it was carried on. Its own day takes that back, or the next month would.
  let beyond = 0
  for (const { month, debit, credit } of past) {
    beyond += credit - debit
    if (beyond <= 0) continue
    const yuan = toYuan(beyond)
    const summary = `冲减 ${month} 多结转的${name}`
    const voucher = { vdate: lastDayOf(month), summary, items: movedTo(code, SOLD_COST, yuan) }
    return ['part', `${name}后来更正过，多结转了 ${yuan.toFixed(2)} 元`, { voucher }]
  }
  const whole = sum(past, ({ debit }) => debit) - sum(months, ({ credit }) => credit)
  if (whole <= 0) return false
  // Any other voucher has closed the oldest months that were open.
  let left = whole - sum(past, ({ open }) => open)
  const oldest = past.find(({ open }) => (left += open) > 0)!
  // An opening balance of older books names no month.
  const month = oldest.month || monthBefore(thisMonth())
  const items = movedTo(SOLD_COST, code, toYuan(Math.min(left, whole)))
  const voucher = { vdate: lastDayOf(month), summary: `结转 ${month} ${name}`, items }
  return ['part', `以前月份的${name} ${toYuan(whole).toFixed(2)} 元还没有结转，仍计在存货里`, { voucher }]
}

/** What each day has charged to the account for no order, and taken off it. */
async function chargedDays({ sql, session: { company } }: InCompany, code: keyof typeof NAMES) {
  const days = await sql<{ day: string; debit: number; credit: number }>`
    select day, sum(debit) as debit, sum(credit) as credit from (
      select vdate as day, debit, credit from fin_lines as line
        join fin_vouchers as voucher on voucher.company = line.company and voucher.id = line.voucher
        where line.company = ${company} and code = ${code} and (code = ${OVERHEAD} or memo = '')
          and line.period in (select period from fin_totals where company = ${company} and code = ${code})
      union all select period, debit, credit from fin_openings
        where company = ${company} and code = ${code} and code = ${OVERHEAD}) as charged
    group by day order by day`
  return days.map(({ day, debit, credit }) => ({ day, debit: Number(debit), credit: Number(credit) }))
}
