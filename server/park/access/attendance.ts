/** Attendance, worked out from the passages each time it is asked for. A changed rule holds for past days too. */
import { DEMO_COMPANY } from '../../../api/demo'
import { round, sum } from '../../../api/money'
import {
  type AttendanceApi,
  AttendanceRule,
  type ClockRow,
  type MonthRow,
} from '../../../api/park/access/attendance'
import { dayText, HOUR, instantOf, isDay, thisMonth } from '../../../api/times'
import { Editing } from '../../../api/schemas'
import type { Sql } from '../../base/database'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { putRow } from '../../base/rows'
import { calendarOf } from '../../hr/attendance/tallies'
import { employeesOf } from '../../org/employees'
import { RUNS_PARK, SEES_PARK } from '../rights'
import { holdersOf } from './holders'
import { narrow } from '../../../api/narrow'

export const attendanceTables = [
  `create table access_attendance_rules (
    company bigint primary key, work_in text not null, work_out text not null, late_min bigint not null,
    enabled bigint not null)`,
]

const USUAL_RULE: AttendanceRule = { work_in: '08:30', work_out: '17:30', late_min: 10, enabled: 1 }

export const attendance: Endpoints<AttendanceApi> = {
  'GET /park/access/att/list': {
    right: SEES_PARK,
    async run(reading) {
      const { sql, session } = reading
      const [date, cfg] = [dayText(), await ruleOf(sql, session.company)]
      const { daysOf } = await expectedIn(reading, thisMonth())
      const people = (cfg.enabled ? await attendees(sql, session.company, date, dayText(1)) : []).filter(
        (person) => person.days.length || daysOf(person).includes(date),
      )
      const list = people.map((person) => clockRow(person, cfg))
      const present = people.filter(({ days }) => days.length).length
      const late = list.filter(({ status }) => status === '迟到').length
      const stats = { total: people.length, present, late, absent: people.length - present }
      return { date, cfg, stats, list: present ? list : [] }
    },
  },

  'GET /park/access/att/month': {
    right: SEES_PARK,
    async run(reading, query) {
      const { sql, session } = reading
      const { company } = session
      const month = query.month || thisMonth()
      if (!isDay(`${month}-01`)) refuse('月份请按 2026-12 的样子填写')
      const rule = await ruleOf(sql, company)
      if (!rule.enabled) refuse('门禁联动考勤未启用')
      const { workdays, daysOf } = await expectedIn(reading, month)
      const people = await attendees(sql, company, `${month}-01`, `${month}-32`)
      const persons = people.filter(({ days }) => days.length).length
      const list = persons ? people.map((person) => monthRow(person, rule, daysOf(person))) : []
      const total = (figure: 'days' | 'late' | 'incomplete') => sum(list, (row) => row[figure])
      const summary = { persons, days: total('days'), late: total('late'), incomplete: total('incomplete') }
      return { month, workdays: workdays.length, summary, list }
    },
  },

  'POST /park/access/att/save': {
    right: RUNS_PARK,
    body: Editing({}, AttendanceRule),
    async run({ sql, session }, body) {
      const rule = edited(AttendanceRule, await ruleOf(sql, session.company), body)
      const times = {
        work_in: clockTime(rule.work_in, '上班时间'),
        work_out: clockTime(rule.work_out, '下班时间'),
      }
      await putRow(sql, 'access_attendance_rules', { company: session.company }, { ...rule, ...times })
    },
  },
}

/** The calendar of the people at the doors: HR's, where they have a record there. */
async function expectedIn(reading: InCompany, month: string) {
  const { workdays, daysOf } = await calendarOf(reading, month)
  const employees = new Map(
    (await employeesOf(reading.sql, reading.session.company)).map((each) => [each.no, each]),
  )
  return { workdays, daysOf: ({ emp = '' }: Attendee) => daysOf(employees.get(emp)) }
}

interface Day {
  day: string
  first_in: string | null
  last_out: string | null
}

interface Attendee {
  person_name: string
  dept: string
  /** The employee number of who has one. */
  emp?: string
  /** The day from which the person is expected; nothing once the authorisation is disabled or deleted. */
  since?: string
  /** The days with a record. */
  days: Day[]
}

/** Those who passed a door in that time, then those who were expected and didn't. Visitors are neither. */
async function attendees(sql: Sql, company: number, from: string, before: string): Promise<Attendee[]> {
  const withDemo = company === DEMO_COMPANY
  const holders = new Map((await holdersOf(sql, company)).map((holder) => [holder.id, holder]))
  const expected = [...holders.values()].filter(
    ({ status, person_type, since, demo }) =>
      status && person_type !== '访客' && since < before && (withDemo || !demo),
  )
  const days = await sql<Day & { id: number; person_name: string; dept: string }>`
    select person_id as id, substr(at, 1, 10) as day, max(person_name) as person_name, max(dept) as dept,
      min(at) filter (where direction = 'in') as first_in, max(at) filter (where direction = 'out') as last_out
    from access_passages
    where company = ${company} and at >= ${from} and at < ${before} and result = 'pass' and stopped = 0
      and person_id > 0
      and person_type <> '访客' and demo <= ${withDemo}
    group by 1, 2 order by 1, 2`
  const people = new Map<number, Attendee>(
    expected.map(({ id, name, dept, emp, since }) => [id, { person_name: name, dept, emp, since, days: [] }]),
  )
  for (const { id, day, first_in, last_out, ...then } of days) {
    const { name: person_name = then.person_name, dept = then.dept } = holders.get(id) ?? {}
    if (!people.has(id)) people.set(id, { person_name, dept, days: [] })
    // An exit before the day's first entry ends the day before.
    const isOwn = !first_in || (last_out !== null && last_out >= first_in)
    people.get(id)!.days.push({ day, first_in, last_out: isOwn ? last_out : null })
  }
  return [...people.values()].sort((a, b) => Number(!a.days.length) - Number(!b.days.length))
}

function clockRow({ person_name, dept, days: [today] }: Attendee, rule: AttendanceRule): ClockRow {
  const late_min = today ? minutesLate(today, rule) : 0
  const status = !today?.first_in ? '缺卡' : late_min ? '迟到' : '正常'
  return {
    person_name,
    dept,
    first_in: today?.first_in ?? '',
    last_out: today?.last_out ?? '',
    status,
    late_min,
  }
}

/** Today isn't over, so it is neither an absence nor a missing clock-out yet. */
function monthRow(
  { person_name, dept, since, days }: Attendee,
  rule: AttendanceRule,
  expected: readonly string[],
): MonthRow {
  const today = dayText()
  const attended = new Set(days.map(({ day }) => day))
  const whole = days.filter(({ first_in, last_out }) => first_in && last_out)
  const hours = sum(whole, (day) => (instantOf(day.last_out!) - instantOf(day.first_in!)) / HOUR)
  const times = (side: 'first_in' | 'last_out') =>
    days.flatMap((day) => day[side]?.slice(11, 16) ?? []).sort()
  return {
    person_name,
    dept,
    days: days.length,
    absent: since ? expected.filter((day) => day >= since && day < today && !attended.has(day)).length : 0,
    late: days.filter((day) => minutesLate(day, rule)).length,
    incomplete: days.filter(({ day, first_in, last_out }) => !first_in || (!last_out && day < today)).length,
    avg_hours: whole.length ? round(hours / whole.length, 1).toFixed(1) : '',
    earliest: times('first_in')[0] ?? '',
    latest: times('last_out').at(-1) ?? '',
  }
}

/** Whole minutes after the start of work, once they are more than the rule allows; else 0. */
function minutesLate({ day, first_in }: Day, { work_in, late_min }: AttendanceRule) {
  const minutes = first_in ? Math.floor((instantOf(first_in) - instantOf(`${day} ${work_in}`)) / 60_000) : 0
  return minutes > late_min ? minutes : 0
}

async function ruleOf(sql: Sql, company: number) {
  const [rule] = await sql<AttendanceRule>`
    select work_in, work_out, late_min, enabled from access_attendance_rules where company = ${company}`
  return rule ?? USUAL_RULE
}

/** Takes "8:30" and "08：30" as 08:30. */
function clockTime(typed: string, label: string) {
  const time = narrow(typed).trim().padStart(5, '0')
  return /^([01]\d|2[0-3]):[0-5]\d$/.test(time) ? time : refuse(`${label}请按 08:30 的样子填写`)
}
