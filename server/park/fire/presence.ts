/** Who is on the premises at this moment, as far as punches, the workshop's steps, the doors and the gate tell. */
import { userOf } from '../../../api/production/floor/crews'
import { WHEREABOUTS } from '../../../api/park/access/labels'
import { dayText, HOUR, shortTime, timeText } from '../../../api/times'
import { type Sql, states } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { punchedNow } from '../../hr/attendance/hours'
import { employeesOf } from '../../org/employees'
import { ON_DUTY } from '../../production/floor/records'

/** No shift is longer. Whoever came earlier has left by a door that doesn't tell, or never checked out at their step. */
const LONGEST_STAY = 14 * HOUR

export interface Presence {
  /** The user ids of those who have an account. */
  users: number[]
  /** Names everybody, for whoever calls the roll outside and for the report on the next day. */
  roll: string
}

export async function presenceOf(reading: InCompany): Promise<Presence> {
  const { sql, session } = reading
  const [employees, punched, duties, holders, visitors] = await Promise.all([
    employeesOf(sql, session.company),
    punchedNow(reading),
    ON_DUTY.all(reading),
    passedIn(sql, session.company),
    sql<Outsider>`select name, org, in_time from visitors where company = ${session.company} and demo = 0
      and status in ${states(WHEREABOUTS, 'inside')} order by id`,
  ])
  const atSteps = new Set(
    duties
      .filter(({ ts }) => ts > Date.now() - LONGEST_STAY)
      .map(({ worker, name }) => userOf({ id: worker, name }) ?? worker),
  )
  const entered = new Set(holders.map(({ emp }) => emp))
  const staff = employees.filter(
    ({ no, userId }) => atSteps.has(userId ?? `e${no}`) || (punched.get(no) ?? entered.has(no)),
  )
  const outsiders = [...visitors, ...holders.filter(({ emp }) => !emp)]
  return {
    users: staff.flatMap(({ userId }) => userId ?? []),
    roll: [
      named(
        '在厂员工',
        staff.map(({ name }) => name),
      ),
      named('访客和外来人员', outsiders.map(calledOut)),
    ].join('\n'),
  }
}

interface Outsider {
  name: string
  org: string
  in_time?: string
}

/** Whom the gate let in on an earlier day may have left unnoticed. */
function calledOut({ name, org, in_time = '' }: Outsider) {
  const since = in_time && in_time < dayText() ? `${shortTime(in_time)} 入厂` : ''
  const about = [org, since].filter(Boolean).join('，')
  return about ? `${name}（${about}）` : name
}

const named = (who: string, names: string[]) =>
  `${who} ${names.length} 人${names.length ? `：${names.join('、')}` : ''}`

/** Whose last passage led in, with the employee number where it is an employee's. */
function passedIn(sql: Sql, company: number) {
  return sql<Outsider & { emp: string }>`
    select p.name, p.dept as org, p.emp from access_persons p join (
      select person_id, direction, row_number() over (partition by person_id order by at desc, id desc) as place
      from access_passages where company = ${company} and at > ${timeText(Date.now() - LONGEST_STAY)}
        and result = 'pass' and demo = 0) last on last.person_id = p.id and last.place = 1 and last.direction = 'in'
    where p.company = ${company} and p.demo = 0 order by p.id`
}
