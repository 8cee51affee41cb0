/**
 * What production has cost for no order. After its month, a voucher makes it a cost of what was sold: one for each month, on its
 * last day, however late somebody closes it.
 */
import { type Finding, judged, movedTo } from '../../../api/finance/ledger/health'
import { IN_WORK, MATERIAL, OVERHEAD, SOLD_COST } from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { sum, toYuan } from '../../../api/money'
import { dayText, lastDayOf, monthBefore, thisMonth } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import type { Check } from '../../base/subsystem'

const NAMES = { [OVERHEAD]: '制造费用', [IN_WORK]: '没有对应订单的领料' }

export const idleCostChecks: Check = async (reading) => {
  const now = thisMonth()
  const [overhead, inWork] = [await chargedMonths(reading, OVERHEAD), await chargedMonths(reading, IN_WORK)]
  const opening = await openingInWork(reading)
  // Whatever no month has charged was taken off the opening balance.
  const carried = sum(inWork, ({ debit, credit }) => credit - debit)
  const halfBuilt = opening - Math.max(0, carried)
  const before = sum(overhead, ({ month, debit, credit }) => (month < now ? debit - credit : 0))
  const isCharged = before !== 0 || overhead.some(({ month, debit }) => month === now && debit)
  return {
    制造费用: judged(
      '以前月份的制造费用都已结转',
      !isCharged && ['na', '没有待结转的制造费用'],
      leftToCarry(overhead, OVERHEAD),
    ),
    生产成本: judged(
      '没有待结转的领料',
      leftToCarry(inWork, IN_WORK, opening),
      halfBuilt > 0 && halfBuiltAs(toYuan(halfBuilt)),
      ['na', '没有待结转的领料'],
    ),
  }
}

/** As goods of the store, they reach the work orders that finish them. */
const halfBuiltAs = (amount: number): Finding => [
  'part',
  `期初生产成本 ${amount.toFixed(2)} 元还没有归到订单：记账转入原材料，把没做完的产品按这个成本录入仓库，再由它的工单领用`,
  {
    voucher: { vdate: dayText(), summary: '期初在制品转入库存', items: movedTo(MATERIAL, IN_WORK, amount) },
  },
]

/** What half-built products had cost when the books began, in cents. It belongs to their orders, and to no month. */
async function openingInWork({ sql, session }: InCompany) {
  const [opening] = await sql<{ cents: number }>`
    select debit - credit as cents from fin_openings where company = ${session.company} and code = ${IN_WORK}`
  return Number(opening?.cents ?? 0)
}

/** Cents that a month has charged to the account, and taken off it; `open` is what no voucher of its last day has carried on. */
interface Charged {
  month: string
  debit: number
  credit: number
  open: number
}

/** The oldest month that is still open, or from which too much was carried on: more than its charges and the `opening` balance. */
function leftToCarry(months: readonly Charged[], code: keyof typeof NAMES, opening = 0): Finding | false {
  const past = months.filter(({ month }) => month < thisMonth())
  const name = NAMES[code]
  // A month's charge may have been corrected after it was carried on. Its own day takes that back, or the next month would.
  let beyond = -opening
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

/** What was charged for no order. Vouchers are read only for the days of credits: after some years there are far fewer. */
async function chargedMonths({ sql, session: { company } }: InCompany, code: keyof typeof NAMES) {
  const days = await sql<{ month: string; day: string | null; debit: number; credit: number }>`
    select line.period as month, vdate as day, sum(debit) as debit, sum(credit) as credit from fin_lines as line
      left join fin_vouchers as voucher
        on credit <> 0 and voucher.company = line.company and voucher.id = line.voucher
      where line.company = ${company} and code = ${code} and (code = ${OVERHEAD} or memo = '')
        and line.period in (select period from fin_totals where company = ${company} and code = ${code})
      group by line.period, vdate
    union all select period, null, debit, credit from fin_openings
      where company = ${company} and code = ${code} and code = ${OVERHEAD}
    order by month`
  return [...groupBy(days, ({ month }) => month)].map(([month, own]): Charged => {
    const [debit, credit] = [sum(own, (each) => Number(each.debit)), sum(own, (each) => Number(each.credit))]
    const closing = own.find(({ day }) => day && day === lastDayOf(month))
    return { month, debit, credit, open: debit - Math.min(debit, Number(closing?.credit ?? 0)) }
  })
}
