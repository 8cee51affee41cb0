/** The time in which a company has lived, so that what grows with it can be measured. */
import { DEMO_COMPANY } from '../../../api/demo'
import { DAY, dayText, daysBetween, timeText } from '../../../api/times'
import type { Acting, List } from '../../../server/base/lists'
import { later } from '../../../server/demo-days'

interface Past {
  i: number
  /** Its time text, and the day of that. */
  at: string
  day: string
  isOld: boolean
}

/**
 * So many records for each year, spread evenly, the oldest first. The last twelve months' are numbered from 0, however
 * old the company is. What is older than that has long ended.
 */
export function* overYears(years: number, aYear: number): Generator<Past> {
  for (let year = years - 1; year >= 0; year--) {
    for (let n = 0; n < aYear; n++) {
      const time = Date.now() - (year + 1 - n / aYear) * 365 * DAY
      yield { i: year * aYear + n, at: timeText(time), day: dayText(0, time), isOld: year > 0 }
    }
  }
}

/** The record as it would be, had all its dates been as long ago as that day. */
export function datedBack<Row>(row: Row, day: string): Row {
  return JSON.parse(later(JSON.stringify(row), daysBetween(dayText(), day)) as string)
}

/** So many rows a year after the pattern of the demonstration company's. */
export async function copy<Row>(
  change: Acting,
  list: List<Row>,
  years: number,
  aYear: number,
  own: (record: Past) => object,
) {
  const patterns = await list.all({ sql: change.sql, session: { company: DEMO_COMPANY } })
  for (const record of overYears(years, aYear)) {
    const pattern = datedBack(patterns[record.i % patterns.length]!, record.day)
    await list.put(change, { ...pattern, demo: undefined, ...own(record) })
  }
}
