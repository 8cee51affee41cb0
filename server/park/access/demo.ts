/** Demonstration doors, people, passages and visitors. Every row is marked, and no real device or notice touches it. */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../../api/demo'
import type { AccessDemoApi, Person } from '../../../api/park/access/doors'
import { DAY, dayText, instantOf, MINUTE, timeText } from '../../../api/times'
import { type Change, type Sql, newId } from '../../base/database'
import type { Endpoints } from '../../base/endpoints'
import type { Job } from '../../base/jobs'
import { employeesOf, enrolMembers } from '../../org/employees'
import { RUNS_PARK } from '../rights'
import { type DoorAt, recordPassage, type ReportedPassage } from './passages'
import { addVisit } from './visits'

/**
 * Each row holds name, code, location, brand and way, in the order in which fill takes it apart.
 */
const DOORS = [
  ['厂区正门', 'D1', '厂区南侧', 'hikvision', '人脸+刷卡'],
  ['车间东门', 'D2', '印刷车间', 'zkteco', '人脸识别'],
  ['仓库货运门', 'D3', '厂区东侧', 'generic', '刷卡'],
] as const

/**
 * The position in this list makes the job and card numbers in fill: the first person gets E101 and
 * C1001, the third E103 and C1003. A name put in the middle shifts the numbers of those after it.
 */
const PEOPLE = [
  ...DEMO_PEOPLE,
  { name: '赵永福', dept: '生产一部' },
  { name: '孙立新', dept: '生产二部' },
  { name: '周建军', dept: '印刷车间' },
  { name: '吴晓燕', dept: '销售部' },
  { name: '郑文静', dept: '财务部' },
]

/** Name, organisation, reason, status, and how many minutes ago the visitor came. */
const VISITORS = [
  ['何志远', '海纳文化传播', '看样签稿', '已离开', 200],
  ['林晓峰', '晨光纸业', '送样洽谈', '在厂', 45],
  ['马思琪', '恒达设备服务', '设备保养', '预约', 0],
] as const

const PAST_DAYS = 14

export const accessDemo: Endpoints<AccessDemoApi> = {
  'POST /park/access/demo': {
    right: RUNS_PARK,
    run: ({ sql, session }) => fill(sql, session.company, { id: session.user, name: session.name }),
  },

  'POST /park/access/demo/clear': {
    right: RUNS_PARK,
    run: ({ sql, session }) => clear(sql, session.company),
  },
}

/**
 * Enrolment comes first, because fill looks up each person's employee number and department by
 * name.
 */
export async function fillDemoCompany({ sql }: Change) {
  await enrolMembers({ sql, session: { company: DEMO_COMPANY } })
  await fill(sql, DEMO_COMPANY, DEMO_PEOPLE[1]!)
}

/** The demonstration company's people go on coming and going, so its screens have a today. */
export const demoTraffic: Job = {
  every: 10 * MINUTE,
  async run({ sql }, now) {
    // One past day is included, so passages from the last minutes before midnight are still added
    // by the first run after it. Repeated runs build the same event keys, and without
    // demonstration doors nothing is added.
    await addPassages(sql, DEMO_COMPANY, now, 1)
    await sql`delete from access_passages where company = ${DEMO_COMPANY} and demo = 1 and at < ${dayText(-90, now)}`
  },
}

/**
 * Clearing first keeps a second filling from doubling the rows. Doors and persons must be stored
 * before addPassages, which reads them back from the tables.
 */
async function fill(sql: Sql, company: number, host: { id: number; name: string }) {
  await clear(sql, company)
  for (const [name, code, location, brand, way] of DOORS) {
    await sql`insert into access_doors (company, id, name, code, location, brand, way, demo)
      values (${company}, ${newId()}, ${name}, ${code}, ${location}, ${brand}, ${way}, 1)`
  }
  // Elsewhere, an invented person may only share a real colleague's name.
  const employees = company === DEMO_COMPANY ? await employeesOf(sql, company) : []
  for (const [at, { name, dept }] of PEOPLE.entries()) {
    const { no = '', deptId = 0 } = employees.find((each) => each.name === name) ?? {}
    await sql`insert into access_persons (company, id, name, emp, dept, dept_id, job_no, card_no, phone, person_type, status,
        since, demo)
      values (${company}, ${newId()}, ${name}, ${no}, ${dept}, ${deptId}, ${`E${101 + at}`}, ${`C${1001 + at}`}, '', '员工', 1,
        ${dayText(-PAST_DAYS)}, 1)`
  }
  await addPassages(sql, company, Date.now(), PAST_DAYS)
  for (const [name, org, reason, status, minutes] of VISITORS) {
    // The visitor of 200 minutes ago left 70 minutes after coming, so 130 minutes ago. The one who
    // is only booked gets neither time.
    const came = Date.now() - minutes * MINUTE
    const visit_at = timeText(came).slice(0, 16)
    const rest = { phone: '', plate_no: '', idcard: '', host: host.name, host_id: host.id, demo: true }
    const { id } = await addVisit(sql, company, { name, org, reason, visit_at, ...rest })
    // The state is set after addVisit has made the visit. Here host and visit_at are the row's own
    // columns, not variables, and approve_status 1 keeps the visit out of escalateVisits, which
    // looks for 0.
    await sql`update visitors set status = ${status}, approve_status = 1, approve_by = host, approve_at = visit_at,
      in_time = ${status === '预约' ? '' : timeText(came)}, out_time = ${status === '已离开' ? timeText(came + 70 * MINUTE) : ''}
      where company = ${company} and id = ${id}`
  }
}

async function clear(sql: Sql, company: number) {
  await sql`delete from access_doors where company = ${company} and demo = 1`
  await sql`delete from access_persons where company = ${company} and demo = 1`
  await sql`delete from access_passages where company = ${company} and demo = 1`
  await sql`delete from visitors where company = ${company} and demo = 1`
}

/** The passages of today and of so many days before it. A day always gets the same ones, and each is stored once. */
async function addPassages(sql: Sql, company: number, now: number, pastDays: number) {
  const doors =
    await sql<DoorAt>`select * from access_doors where company = ${company} and demo = 1 order by id`
  const people =
    await sql<Person>`select * from access_persons where company = ${company} and demo = 1 order by id`
  // Without doors the loop has to end at once, as the remainder by zero in pass would pick no
  // door.
  for (let ago = pastDays; ago >= 0 && doors.length; ago--) {
    const midnight = instantOf(dayText(-ago, now))
    const pass = async (
      at: number,
      card_no: string,
      minute: number,
      direction: ReportedPassage['direction'],
    ) => {
      const time = midnight + minute * MINUTE + at * 7000
      const passage = {
        event: `${card_no} ${time}`,
        at: timeText(time),
        card_no,
        direction,
        result: 'pass',
      } as const
      // Passages still to come today are left out; in the demonstration company demoTraffic stores
      // them once their time has passed.
      if (time <= now) await recordPassage(sql, doors[at % doors.length]!, passage)
    }
    for (const [at, { card_no }] of people.entries()) {
      // A number from 0 to 52 that depends on the day and the position. 0 means a day away and 1 a
      // missing exit; otherwise it is added in minutes to both times. With 29, somebody enters at
      // 08:24 and leaves at 17:59, plus seven seconds for each position.
      const whim = (Math.floor(midnight / DAY) * 17 + at * 29) % 53
      if (whim === 0) continue
      await pass(at, card_no, 7 * 60 + 55 + whim, 'in')
      if (whim !== 1) await pass(at, card_no, 17 * 60 + 30 + whim, 'out')
    }
    // This card number is outside the run that fill hands out from C1001, so the log also shows a
    // passage by a card without a holder.
    await pass(2, 'C9009', 9 * 60 + 12, 'in')
  }
}
