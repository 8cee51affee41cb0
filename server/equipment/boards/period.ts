/** What both boards share: who may use them, and the days that they cover. */
import { groupBy } from '../../../api/groups'
import { narrow } from '../../../api/narrow'
import { dayText, monthDay } from '../../../api/times'
import { limitOf } from '../../base/input'
import type { Acting, InCompany, List } from '../../base/lists'
import { type Entry, isSame } from '../../base/twins'
import { memberById } from '../../org/people'

// The boards belong to the equipment and to production alike.
export const read = { module: ['device', 'mes'] } as const
export const edit = { ...read, edit: true } as const

/** Whether two typed names mean the same thing, whatever blanks and wide signs they have. */
export const isSameName = (one: string, other: string) => plain(one) === plain(other)
const plain = (name: string) => narrow(name).replace(/\s/g, '').toLowerCase()

/** Two people read one meter, or note one standstill: the second is asked whether it is what the first has entered. */
export async function askIfToldBy(
  change: Acting & { entry?: Entry },
  found: { id: number; filedBy?: number } | undefined,
  { what, same }: { what: string; same: string },
) {
  if (!found?.filedBy || found.filedBy === change.session.user) return
  const colleague = (await memberById(change, found.filedBy))?.name ?? '同事'
  const question = `${colleague} 今天已录入 ${what}。是${same}吗？`
  await isSame(change, { id: `told ${found.id}`, question, same, drops: true })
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
