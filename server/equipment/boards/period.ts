/** What both boards share: who may use them, and the days that they cover. */
import { groupBy } from '../../../api/groups'
import { foldedName } from '../../../api/names'
import { dayText, monthDay, shortDay } from '../../../api/times'
import { limitOf } from '../../base/input'
import type { Acting, InCompany, List } from '../../base/lists'
import { dayOf, type Entry, isSame } from '../../base/same-event'
import { memberById } from '../../org/people'

// The boards belong to the equipment and to production alike.
export const read = { module: ['device', 'mes'] } as const
export const edit = { ...read, edit: true } as const

/** Whether two typed names mean the same thing, whatever blanks and wide signs they have. */
export const isSameName = (one: string, other: string) => foldedName(one) === foldedName(other)

/**
 * Two people read one meter, or note one standstill, and their figures may differ slightly: the second is asked about each of
 * the colleagues' entries. Who says that it is another one may still enter the same next time, and is asked again.
 */
export async function askIfToldBy<Row extends { id: number; date: string; filedBy?: number }>(
  change: Acting & { entry?: Entry },
  entries: List<Row>,
  { isIt, what, same }: { isIt: (row: Row) => boolean; what: (row: Row) => string; same: string },
) {
  for (const row of await entries.all(change, { during: dayOf(change) })) {
    if (!isIt(row) || !row.filedBy || row.filedBy === change.session.user) continue
    const colleague = (await memberById(change, row.filedBy))?.name ?? '同事'
    const day = row.date === dayText() ? '今天' : `${shortDay(row.date)} `
    const question = `${colleague} ${day}已录入 ${what(row)}。是${same}吗？`
    await isSame(change, { id: `told ${row.id}`, question, same, drops: true, again: true })
  }
}

/** How many days a request asks for, and the first of them. */
export function periodOf(query: { days?: string }) {
  const days = limitOf(query.days, 90, 14)
  return { days, from: dayText(1 - days) }
}

/** The rows of a dated list from that day until today, oldest first. */
export async function since<Row extends { date: string }>(list: List<Row>, reading: InCompany, from: string) {
  const months = new Set<string>()
  for (let back = 0; dayText(-back) >= from; back++) months.add(dayText(-back).slice(0, 7))
  const rows = []
  for (const during of [...months].toReversed()) rows.push(await list.all(reading, { during }))
  return rows.flat().filter(({ date }) => date >= from)
}

/** The rows of each day that has any, oldest first. `d` is the day as a board shows it. */
export function byDay<Row extends { date: string }>(rows: Row[]) {
  return [...groupBy(rows, ({ date }) => date)]
    .sort(([a], [b]) => a.localeCompare(b))
    .map(([date, ofDay]) => ({ d: monthDay(date), ofDay }))
}
