/** One row for each person and shift: its punches, and what a supervisor has passed for it. */
import type { Tally } from '../../api/hr/statistics'
import { lastDayOf } from '../../api/times'
import type { InCompany } from '../base/lists'

export const daysTables = [
  `create table attendance (
    company bigint not null, day text not null, emp text not null,
    came text not null default '', came_st text not null default '',
    went text not null default '', went_st text not null default '',
    vouched_in bigint not null default 0, vouched_out bigint not null default 0, on_leave text not null default '',
    primary key (company, day, emp));
  create index attendance_by_person on attendance (company, emp, day)`,
]

export interface Day {
  day: string
  emp: string
  /** The time of each punch as HH:MM, and how it was judged. Empty without the punch. */
  came: string
  came_st: string
  went: string
  went_st: string
  /** 1 where a passed field punch or fix card stands in for the punch. */
  vouched_in: number
  vouched_out: number
  /** The kind of leave. */
  on_leave: string
}

export async function clockIn({ sql, session }: InCompany, emp: string, day: string, hm: string, st: string) {
  await sql`insert into attendance (company, day, emp, came, came_st) values (${session.company}, ${day}, ${emp}, ${hm}, ${st})
    on conflict (company, day, emp) do update set came = excluded.came, came_st = excluded.came_st`
}

export async function clockOut(
  { sql, session }: InCompany,
  emp: string,
  day: string,
  hm: string,
  st: string,
) {
  await sql`update attendance set went = ${hm}, went_st = ${st}
    where company = ${session.company} and day = ${day} and emp = ${emp}`
}

export async function vouch(
  { sql, session }: InCompany,
  emp: string,
  day: string,
  came: boolean,
  went: boolean,
) {
  await sql`insert into attendance (company, day, emp, vouched_in, vouched_out)
    values (${session.company}, ${day}, ${emp}, ${came}, ${went})
    on conflict (company, day, emp) do update set
      vouched_in = attendance.vouched_in | excluded.vouched_in, vouched_out = attendance.vouched_out | excluded.vouched_out`
}

export async function markLeave({ sql, session }: InCompany, emp: string, days: string[], type: string) {
  for (const day of days) {
    await sql`insert into attendance (company, day, emp, on_leave) values (${session.company}, ${day}, ${emp}, ${type})
      on conflict (company, day, emp) do update set on_leave = excluded.on_leave`
  }
}

/** One person's days between two dates, newest first. */
export function daysOf({ sql, session }: InCompany, emp: string, from: string, to: string) {
  return sql<Day>`select day, emp, came, came_st, went, went_st, vouched_in, vouched_out, on_leave from attendance
    where company = ${session.company} and emp = ${emp} and day >= ${from} and day <= ${to} order by day desc`
}

export function everybodysDays({ sql, session }: InCompany, from: string, to: string) {
  return sql<Day>`select day, emp, came, came_st, went, went_st, vouched_in, vouched_out, on_leave from attendance
    where company = ${session.company} and day >= ${from} and day <= ${to}`
}

export const hasCome = (day?: Day) => Boolean(day && (day.came || day.vouched_in || day.vouched_out))

/** The month of everybody, or of one employee. */
export function countMonth({ sql, session }: InCompany, month: string, only = '') {
  return sql<Omit<Tally, 'otH'> & { emp: string }>`
    select emp,
      count(*) filter (where came_st in ('正常', '迟到') or vouched_in + vouched_out > 0) as days,
      count(*) filter (where came_st = '迟到' and vouched_in = 0) as late,
      count(*) filter (where went_st = '早退' and vouched_out = 0) as early,
      count(*) filter (where came_st = '旷工' and vouched_in + vouched_out = 0) as absent,
      count(*) filter (where on_leave <> '') as leave
    from attendance where company = ${session.company} and day >= ${`${month}-01`} and day <= ${lastDayOf(month)}
      and (${only} = '' or emp = ${only})
    group by emp`
}

/** The days on which people had leave and didn't come. */
export function daysOff({ sql, session }: InCompany, month: string) {
  return sql<Pick<Day, 'emp' | 'day' | 'on_leave'>>`select emp, day, on_leave from attendance
    where company = ${session.company} and day >= ${`${month}-01`} and day <= ${lastDayOf(month)}
      and on_leave <> '' and came = '' and vouched_in + vouched_out = 0`
}

/** The numbers of the employees who have clocked out of that day's shift. */
export async function whoLeftOn({ sql, session }: InCompany, day: string) {
  const rows = await sql<{ emp: string }>`
    select emp from attendance where company = ${session.company} and day = ${day} and went <> ''`
  return new Set(rows.map(({ emp }) => emp))
}

/** The numbers of the employees who have come to work since that day. */
export async function whoCameSince({ sql, session }: InCompany, from: string) {
  const rows = await sql<{ emp: string }>`select distinct emp from attendance
    where company = ${session.company} and day >= ${from} and (came <> '' or vouched_in + vouched_out > 0)`
  return new Set(rows.map(({ emp }) => emp))
}
