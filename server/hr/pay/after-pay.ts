/** What is settled once its month's pay is submitted, or entered by hand, no longer changes that pay. */
import { monthBefore } from '../../../api/times'
import type { Acting } from '../../base/lists'
import { notify } from '../../messaging/notices'
import { whoSeesTo } from '../../org/people'
import { fixedSlips, isOpen, keptSlips } from './kept'

/** Those who may correct anybody's payslip. */
const PAYING = { role: 'admin', module: 'hr', edit: true } as const

/** Tells whoever settles these days of somebody, if they come too late for the pay, and whoever can still correct that. */
export async function tellIfPaid(
  change: Acting,
  { emp, name }: { emp: string; name: string },
  days: string[],
  text = '考勤已更正，这个月的工资不会随之改变。有差额的，请在工资条里更正，或计入下个月',
) {
  const isFixed = await fixedSlips(change)
  for (const month of new Set(days.map((day) => day.slice(0, 7)))) {
    const [slip] = await keptSlips(change, { from: month, before: monthBefore(month, -1), no: emp })
    if (!slip || !isFixed(slip)) continue
    const state = !isOpen(slip) ? '已发放' : slip.calc ? '已提交核算' : '已手工填写'
    const people = new Set([change.session.user, ...(await whoSeesTo(change, PAYING))])
    await notify(change, [...people], `💰 ${name} ${month} 的工资${state}`, text, 'info')
  }
}
