/** A month of punches, leave and overtime, person by person. */
import { stateOf } from '../../api/approval/documents/record'
import { groupBy } from '../../api/groups'
import type { Tally } from '../../api/hr/statistics'
import { sum } from '../../api/money'
import type { InCompany } from '../base/lists'
import { countMonth } from './days'
import { OVERTIME } from './request-records'

const NONE: Omit<Tally, 'otH'> = { days: 0, late: 0, early: 0, absent: 0, leave: 0 }

export async function tallyOf(reading: InCompany, emp: string, month: string) {
  return (await talliesOf(reading, month, emp))(emp)
}

/** Answers a function that tells each employee's tally, or only that of one of them. */
export async function talliesOf(reading: InCompany, month: string, only = '') {
  const counts = new Map(
    (await countMonth(reading, month, only)).map(({ emp, ...counted }) => [emp, counted]),
  )
  const requests = await OVERTIME.all(reading, { of: only || undefined, during: month })
  const passed = groupBy(
    requests.filter(({ st }) => stateOf(st).passed),
    ({ emp }) => emp,
  )
  return (emp: string): Tally => {
    const otH = sum(passed.get(emp) ?? [], ({ hours }) => hours)
    return { ...(counts.get(emp) ?? NONE), otH: Math.max(0, otH) }
  }
}
