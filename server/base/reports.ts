/** Reports over whole lists, which are reckoned again only when one of these has changed. */
import type { ListName } from '../../api/records'
import { dayText } from '../../api/times'
import { askedOnce, memoryOf, versionsOf } from './held-rows'
import type { InCompany } from './lists'
import { madeOnce } from '../../api/made-once'

/** So many companies' reports are kept, those that were asked for last. */
const MOST = 20
let count = 0

/**
 * Makes a reader, whose answers are kept for GETs, and in a change until it writes something. Name every list that `reckon`
 * reads; what it answers may depend on the day, but on nobody's rights.
 */
export function reckonedFrom<Report>(
  lists: readonly ListName[],
  reckon: (reading: InCompany) => Promise<Report>,
) {
  type Kept = Map<number, { from: string; report: Report }>
  const name = `report ${++count}`
  const keptIn = madeOnce((_memory: object): Kept => new Map())
  return async (reading: InCompany) => {
    const { company } = reading.session
    const memory = memoryOf(reading.sql)
    if (!memory) return askedOnce(reading.sql, `${name} ${company}`, () => reckon(reading))
    const kept = keptIn(memory)
    // The versions are read first, so what changes meanwhile is reckoned again the next time.
    const versions = await versionsOf(reading.sql, company)
    const from = JSON.stringify([dayText(), lists.map((list) => versions.get(list))])
    const last = kept.get(company)
    const report = last?.from === from ? last.report : await reckon(reading)
    kept.delete(company)
    kept.set(company, { from, report })
    for (const first of kept.keys()) if (kept.size > MOST) kept.delete(first)
    return report
  }
}
