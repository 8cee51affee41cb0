/** What is settled once its month is paid, or its pay entered by hand, no longer changes that pay. */
import { groupBy } from '../../../api/groups'
import { money, payFigures, type Typed } from '../../../api/hr/pay-rules'
import { round } from '../../../api/money'
import { daysBetween, daysFrom, dayText, lastDayOf, monthBefore } from '../../../api/times'
import type { Hears } from '../../base/hears'
import { type Acting, type InCompany, isDemoCompany } from '../../base/lists'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { employeesOf } from '../../org/employees'
import { whoSeesTo } from '../../org/people'
import { type FixedSlip, isFixed, isOpen, keepSlip, type KeptSlip, keptSlips } from './kept'
import { reckoningOf } from './payslips'

/** Those who may correct anybody's payslip. */
const PAYING = { role: 'admin', module: 'hr', edit: true } as const

function putRight(what: string) {
  return `${what}已更正，已定的工资不会随之改变。有差额的，请在工资条里更正，或计入下个月`
}

/** Tells whoever settles these days of somebody, if they come too late for the pay, and whoever can still correct that. */
export async function tellIfPaid(
  change: Acting,
  { emp, name }: { emp: string; name: string },
  days: string[],
  text = putRight('考勤'),
) {
  const months = new Set(days.map((day) => day.slice(0, 7)))
  const slips = (await keptSlips(change, { from: '', no: emp })).filter(
    (slip) => months.has(slip.month) && isFixed(slip),
  )
  if (!slips.length) return
  const states = groupBy(slips, (slip) => (isOpen(slip) ? '已手工填写' : '已发放'))
  const settled = [...states].map(
    ([st, slips]) => `${slips.map(({ month }) => month).join('、')} 的工资${st}`,
  )
  const people = new Set([change.session.user, ...(await whoSeesTo(change, PAYING))])
  const record = `${slips.at(-1)!.month} ${emp}`
  await notify(change, [...people], `💰 ${name} ${settled.join('，')}`, text, '工资表', record)
}

export const tellOfPaidSalary: Hears['salaryChanged'] = async (change, { no: emp, name }, from) => {
  const days = daysFrom(from, daysBetween(from, dayText()) + 1)
  await tellIfPaid(change, { emp, name }, days, putRight('月薪'))
}

const LATER = putRight('在职日期')

/**
 * Somebody's last day lies in a month that is paid already. The next slip proposes to take back what was too much, and
 * whoever does the pay hears of it. Where they come back, or never left, it no longer does, and what such a month lacks is
 * told, too.
 */
export const tellOfPaidStay: Hears['stayChanged'] = async (change, { no, name, dept, pos }, day) => {
  if (isDemoCompany(change)) return
  const slips = await keptSlips(change, { from: day.slice(0, 7), no })
  const people = [...(await whoSeesTo(change, PAYING)), change.session.user]
  let overpaid = 0
  /** The last month that was paid. */
  let last = ''
  const owed: string[] = []
  for (const slip of slips.filter(isFixed)) {
    const more = await paidTooMuch(change, slip)
    const record = `${slip.month} ${no}`
    await settleNoticesOf(change, '工资表', record, LATER)
    if (more < 0) owed.push(slip.month)
    if (isOpen(slip)) {
      const title = `💰 ${name} ${slip.month} 的工资算多了`
      const text = `最后工作日是 ${day}。请重新计算这张工资条，再提交核算`
      if (more > 0) await notify(change, people, title, text, '工资表', record)
      continue
    }
    last = slip.month
    overpaid = round(overpaid + Math.max(0, more))
  }
  await tellIfPaid(change, { emp: no, name }, owed, LATER)
  if (!last) return
  const month = monthBefore(last, -1)
  const unpaid = { st: '待发放', paidAt: '', confirmAt: '', note: '', typed: {} } as const
  const fresh: KeptSlip = { no, name, dept, pos, month, ...unpaid }
  const next = slips.find((slip) => slip.month === month) ?? fresh
  if (overpaid === (next.overpaid ?? 0)) return
  await takeBackWith(change, next, overpaid)
  if (!overpaid) return
  const text = `最后工作日是 ${day}，之后的工资已经发了。${month} 的工资条带出了要扣回的金额，不够扣的请本人退回`
  await notify(change, people, `💰 ${name} 的工资多发了`, text, '工资表', `${month} ${no}`)
}

/** A slip proposes to take back so much of what earlier ones have paid. Whoever does the pay may have let them keep some of it. */
function takeBackWith(change: Acting, { typed, ...slip }: KeptSlip, overpaid: number) {
  const deduct = Math.max(0, round((typed.deduct ?? 0) + overpaid - (slip.overpaid ?? 0)))
  return keepSlip(change, {
    ...slip,
    note: overpaid ? `离职前多发 ${money(overpaid)}，待扣回` : '',
    overpaid: overpaid || undefined,
    typed: { ...typed, deduct: deduct || undefined },
  })
}

/** A slip that is withdrawn is paid anew without what was too much, so no later one takes that back as well. */
export async function settleWithdrawn(change: Acting, slip: FixedSlip) {
  const later = await keptSlips(change, { from: monthBefore(slip.month, -1), no: slip.no })
  const next = later.find((each) => each.overpaid && isOpen(each))
  if (!next) return
  const others = round(next.overpaid! - (await paidTooMuch(change, slip)))
  await takeBackWith(change, next, Math.max(0, others))
}

/**
 * What a slip has paid beyond what the stay of today brings, with the rewards and deductions that were typed on it. It is
 * below 0 where days are owed.
 */
async function paidTooMuch(reading: InCompany, slip: FixedSlip) {
  const people = await employeesOf(reading.sql, reading.session.company, lastDayOf(slip.month))
  const employee = people.find(({ no }) => no === slip.no)!
  const { reckon } = await reckoningOf(reading, slip.month, people, slip.no)
  const { base, bonus, deduct } = slip.typed
  const typed: Typed = { bonus, deduct, ...(!employee.salary && { base }) }
  const now = reckon(employee, typed)
  // A day off within the stay that was settled after payday is for who does the pay.
  if (now.base >= slip.base) return round(slip.base - now.base)
  return Math.max(0, round(payFigures(slip).net - payFigures(now).net))
}
