/** One row for each person and shift: its punches, and what a supervisor has passed for it. */
import { groupBy } from '../../../api/groups'
import type { Day } from '../../../api/hr/attendance-rules'
import { dayText, HOUR, instantOf, lastDayOf } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { putRow } from '../../base/rows'

export const daysTables = madeIn(
  2,
  `create table attendance (
    company bigint not null, day text not null, emp text not null,
    came text not null default '', came_st text not null default '',
    went text not null default '', went_st text not null default '',
    vouched_in bigint not null default 0, vouched_out bigint not null default 0, on_leave text not null default '',
    primary key (company, day, emp));
  create index attendance_by_person on attendance (company, emp, day)`,
  // A month is read by two queries, one for the usual days and one for the others. Each has its own index.
  `create index attendance_usual on attendance (company, day, emp) where came <> '' and came_st = '正常'
    and went_st = '正常' and vouched_in = 0 and vouched_out = 0 and on_leave = '';
  create index attendance_unusual on attendance (company, day) where not (came <> '' and came_st = '正常'
    and went_st = '正常' and vouched_in = 0 and vouched_out = 0 and on_leave = '')`,
)

/** Adds to what is known of somebody's day. */
const keepDay = (
  { sql, session }: InCompany,
  emp: string,
  day: string,
  known: Partial<Record<keyof Day, string | boolean>>,
) => putRow(sql, 'attendance', { company: session.company, day, emp }, known)

export const clockIn = (change: InCompany, emp: string, day: string, came: string, came_st: string) =>
  keepDay(change, emp, day, { came, came_st })

export const clockOut = (change: InCompany, emp: string, day: string, went: string, went_st: string) =>
  keepDay(change, emp, day, { went, went_st })

/** Sets which of a day's punches are vouched for. */
export const vouch = (
  change: InCompany,
  emp: string,
  day: string,
  vouched_in: boolean,
  vouched_out: boolean,
) => keepDay(change, emp, day, { vouched_in, vouched_out })

export async function markLeave(change: InCompany, emp: string, days: string[], on_leave: string) {
  for (const day of days) await keepDay(change, emp, day, { on_leave })
}

/** One person's days between two dates, newest first. */
export function daysOf({ sql, session }: InCompany, emp: string, from: string, to: string) {
  return sql<Day>`select day, emp, came, came_st, went, went_st, vouched_in, vouched_out, on_leave from attendance
    where company = ${session.company} and emp = ${emp} and day >= ${from} and day <= ${to} order by day desc`
}

/** A month of everybody, or of one employee, by their numbers. */
export async function daysIn(reading: InCompany, month: string, only?: string) {
  const [from, to] = [`${month}-01`, lastDayOf(month)]
  if (only !== undefined) return new Map([[only, await daysOf(reading, only, from, to)]])
  const { sql, session } = reading
  const unusual = await sql<Day>`
    select day, emp, came, came_st, went, went_st, vouched_in, vouched_out, on_leave from attendance
    where company = ${session.company} and day >= ${from} and day <= ${to} and not (came <> '' and came_st = '正常'
      and went_st = '正常' and vouched_in = 0 and vouched_out = 0 and on_leave = '')`
  const found = groupBy(unusual, ({ emp }) => emp)
  // Most days are alike for most people, and tens of thousands of them are told as one text for each day.
  const usual = await sql<{ day: string; emps: string }>`
    select day, string_agg(emp, ${'\n'}) as emps from attendance
    where company = ${session.company} and day >= ${from} and day <= ${to} and came <> '' and came_st = '正常'
      and went_st = '正常' and vouched_in = 0 and vouched_out = 0 and on_leave = '' group by day`
  for (const { day, emps } of usual) {
    const same = { ...USUAL, day }
    for (const emp of emps.split('\n')) {
      const days = found.get(emp)
      if (days) days.push(same)
      else found.set(emp, [same])
    }
  }
  return found
}

/** A day on which nothing was out of the ordinary. A month's sums ask whether there was a punch, not for its time. */
const USUAL = {
  emp: '',
  came: '正常',
  came_st: '正常',
  went: '正常',
  went_st: '正常',
  vouched_in: 0,
  vouched_out: 0,
  on_leave: '',
}

export function everybodysDays({ sql, session }: InCompany, from: string, to: string) {
  return sql<Day>`select day, emp, came, came_st, went, went_st, vouched_in, vouched_out, on_leave from attendance
    where company = ${session.company} and day >= ${from} and day <= ${to}`
}

/** The numbers of those who came on each day since, in one text a day. */
export async function comersSince({ sql, session }: InCompany, from: string) {
  const rows = await sql<{ day: string; emps: string }>`
    select day, string_agg(emp, ${'\n'}) as emps from attendance
    where company = ${session.company} and day >= ${from} and (came <> '' or vouched_in = 1 or vouched_out = 1)
    group by day`
  return new Map(rows.map(({ day, emps }) => [day, emps.split('\n')]))
}

/** The first day on which each employee came, or one of them, by their numbers. Whoever never has is missing. */
export async function firstPunches({ sql, session }: InCompany, only = '') {
  const rows = await sql<{ no: string; day: string | null }>`select no, (
      select day from attendance where company = employees.company and emp = no
        and (came <> '' or vouched_in = 1 or vouched_out = 1)
      order by company, emp, day limit 1) as day
    from employees where company = ${session.company} and ${only} in ('', no)`
  return new Map(rows.flatMap(({ no, day }) => (day ? [[no, day] as const] : [])))
}

/** The first day on which that many had begun to punch; nothing as long as fewer do. */
export async function punchedSince(reading: InCompany, many: number) {
  return [...(await firstPunches(reading)).values()].toSorted()[many - 1]
}

/**
 * The day of the shift at which this user is by their punches: the last one, until some time after it. Nobody is at work for
 * longer than 14 hours, so whoever forgot to clock out has gone.
 */
export async function punchedDay({ sql, session }: InCompany, user: number) {
  const [last] = await sql<Day>`select day, came, went from attendance
    where company = ${session.company} and day >= ${dayText(-1)} and came <> '' and emp = (
      select no from employees where company = ${session.company} and user_id = ${user} limit 1)
    order by day desc limit 1`
  if (!last) return undefined
  const { day, came, went } = last
  const hoursSince = (hm: string) => (Date.now() - instantOf(`${day} ${hm}`)) / HOUR
  if (hoursSince(came) >= 14) return undefined
  // Whoever went at an earlier hour than they came went on the next day.
  const isStillHere = !went || hoursSince(went) - (went < came ? 24 : 0) < 2
  return isStillHere ? day : undefined
}

/** The days between these on which anybody came. */
export async function daysWorked({ sql, session }: InCompany, from: string, to: string) {
  const rows = await sql<{ day: string }>`select distinct day from attendance
    where company = ${session.company} and day >= ${from} and day <= ${to}
      and (came <> '' or vouched_in = 1 or vouched_out = 1)`
  return new Set(rows.map(({ day }) => day))
}

/** Who of all, or of `only` one, came to that day's shift: the numbers of those who have clocked out, and of the others. */
export async function whoCameOn({ sql, session }: InCompany, day: string, only = '') {
  const rows = await sql<{ emp: string; went: string }>`select emp, went from attendance
    where company = ${session.company} and day = ${day} and (came <> '' or went <> '' or vouched_in = 1)
      and ${only} in ('', emp)`
  const numbers = (some: typeof rows) => new Set(some.map(({ emp }) => emp))
  return {
    left: numbers(rows.filter(({ went }) => went)),
    atWork: numbers(rows.filter(({ went }) => !went)),
  }
}
