/** A month of punches, leave and overtime, person by person. */
import { stateOf } from '../../api/approval/documents/record'
import { groupBy } from '../../api/groups'
import { countDays } from '../../api/hr/attendance-rules'
import type { Tally } from '../../api/hr/statistics'
import { sum } from '../../api/money'
import type { InCompany } from '../base/lists'
import { daysIn } from './days'
import { OVERTIME } from './request-records'

export async function tallyOf(reading: InCompany, emp: string, month: string) {
  return (await talliesOf(reading, month, emp))(emp)
}

/** Answers a function that tells each employee's tally, or only that of one of them. */
export async function talliesOf(reading: InCompany, month: string, only = '') {
  const days = groupBy(await daysIn(reading, month, only), ({ emp }) => emp)
  const requests = await OVERTIME.all(reading, { of: only || undefined, during: month })
  const passed = groupBy(
    requests.filter(({ st }) => stateOf(st).passed),
    ({ emp }) => emp,
  )
  return (emp: string): Tally => {
    const otH = sum(passed.get(emp) ?? [], ({ hours }) => hours)
    return { ...countDays(days.get(emp) ?? []), otH: Math.max(0, otH) }
  }
}
