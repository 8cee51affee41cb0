/** A month of punches, leave and overtime, person by person. */
import { stateOf } from '../../api/approval/documents/record'
import type { Overtime } from '../../api/hr/requests'
import type { Tally } from '../../api/hr/statistics'
import { sum } from '../../api/money'
import { lastDayOf } from '../../api/times'
import type { InCompany } from '../base/lists'
import { countDays, countMonth, daysOf } from './days'
import { OVERTIME, passedHours } from './request-records'

export async function tallyOf(at: InCompany, emp: string, month: string): Promise<Tally> {
  const days = await daysOf(at, emp, `${month}-01`, lastDayOf(month))
  return { ...countDays(days), otH: passedHours(await OVERTIME.all(at, { of: emp, during: month })) }
}

/** Answers a function that tells each employee's tally. */
export async function talliesOf(at: InCompany, month: string) {
  const counts = new Map((await countMonth(at, month)).map(({ emp, ...counted }) => [emp, counted]))
  const hoursOf = await overtimeOf(at, month)
  const none = countDays([])
  return (emp: string): Tally => ({ ...(counts.get(emp) ?? none), otH: hoursOf(emp) })
}

export async function overtimeOf(at: InCompany, month: string) {
  const hours = new Map<string, number>()
  const passed = (await OVERTIME.all(at, { during: month })).filter(({ st }: Overtime) => stateOf(st).passed)
  for (const row of passed) hours.set(row.emp, sum([hours.get(row.emp) ?? 0, row.hours]))
  return (emp: string) => Math.max(0, hours.get(emp) ?? 0)
}
