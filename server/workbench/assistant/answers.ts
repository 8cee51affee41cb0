/** The figures that the assistant answers with. A rejected report counts nowhere. */
import { shiftAt } from '../../../api/hr/attendance-rules'
import { round, sum } from '../../../api/money'
import { inScope } from '../../../api/org/employee-rules'
import type { FieldRecord } from '../../../api/production/floor/field-records'
import { daysLeft, isDueSoon } from '../../../api/sales/customers/contract-rules'
import { dayText, instantOf } from '../../../api/times'
import type { AnswersApi, DayFigures, Goods } from '../../../api/workbench/assistant'
import { waitingDocuments } from '../../approval/documents/overviews'
import { mayUse } from '../../base/caller'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { type Day, daysOf, everybodysDays, hasCome } from '../../hr/days'
import { groupsOf } from '../../hr/groups'
import { LEAVES } from '../../hr/request-records'
import { isWorking, workingInScope } from '../../hr/staff'
import { employeesOf, ownRecord, scopeOf } from '../../org/employees'
import { CONTRACTS } from '../../sales/customers/records'
import { MATERIALS } from '../../warehouse/materials'

const SCOPES = { admin: 'company', manager: 'dept', staff: 'mine' } as const

export const answers: Endpoints<AnswersApi> = {
  'GET /ai/dash': {
    right: 'member',
    async run(reading) {
      const { sql, session } = reading
      const scope = SCOPES[session.role]
      const [stock] = await sql<DayFigures['stock']>`
        select count(distinct sku) as cnt, count(*) filter (where qty < min) as low
        from stock where company = ${session.company}`
      const figures: DayFigures = {
        scope,
        dept: scope === 'dept' ? session.dept : undefined,
        stock: stock!,
        appr: { pending: (await waitingDocuments.find(sql, session, 1)).count },
      }
      if (scope === 'mine') figures.att = await ownAttendance(reading)
      else if (mayUse(session, { module: 'hr' })) {
        figures.att = await attendance(reading)
        figures.leave = await waitingLeaves(reading)
      }
      if (mayUse(session, { module: 'mes' })) {
        const counts = await whoCounts(reading, scope)
        figures.prod = await production(reading, counts)
        figures.ops = await fieldWork(reading, counts)
      }
      return figures
    },
  },

  'GET /ai/agg': {
    right: { role: 'manager' },
    async run({ sql, session, query: { type = '' } }) {
      if (!['machine', 'worker', 'op'].includes(type)) refuse('没有这种排名')
      if (!mayUse(session, { module: 'mes' })) refuse('没有权限，请联系管理员', 403)
      // Two workers of one name are two rows.
      const rows = await sql<{ k: string; good: number; bad: number; demo: number }>`
        select max(label) as k, sum(good_qty) as good, sum(bad_qty) as bad, min(demo) as demo from (
          select good_qty, bad_qty, demo,
            case ${type} when 'machine' then machine when 'op' then op_name else user_name end as label,
            case ${type} when 'machine' then machine when 'op' then op_name else cast(user_id as text) end as which
          from prod_reports where company = ${session.company} and status <> '已驳回'
            and wd >= ${dayText(type === 'worker' ? 0 : -29)}) as reports
        where label <> '' group by which order by good desc, k limit 8`
      const list = rows.map(({ k, good, bad, demo }) => ({
        k,
        good: round(good, 3),
        bad: round(bad, 3),
        demo: demo && type !== 'worker' ? ['k'] : undefined,
      }))
      return { list }
    },
  },

  'GET /ai/counts': {
    right: { role: 'manager' },
    async run(reading) {
      const today = dayText()
      return {
        employees: (await employeesOf(reading.sql, reading.session.company)).filter(isWorking).length,
        contractsDue: (await CONTRACTS.shown(reading)).filter(({ to }) => isDueSoon(daysLeft(to, today)))
          .length,
      }
    },
  },

  'GET /ai/goods': {
    right: 'member',
    async run(reading) {
      const specs = new Map((await MATERIALS.all(reading)).map(({ sku, spec }) => [sku, spec]))
      const rows = await reading.sql<{ sku: string; name: string; demo: number }>`
        select sku, name, max(demo) as demo from stock where company = ${reading.session.company}
        group by sku, name order by min(place)`
      return rows.map(({ sku, name, demo }): Goods => ({
        sku,
        name,
        spec: specs.get(sku) ?? '',
        demo: demo ? ['name', 'spec'] : undefined,
      }))
    },
  },
}

/** Who came so late that it counts as absence is late too. A passed fix card stands for a punch in time. */
const isLate = ({ came_st, vouched_in }: Day) => ['迟到', '旷工'].includes(came_st) && !vouched_in

async function ownAttendance(reading: Acting): Promise<DayFigures['att']> {
  const emp = (await ownRecord(reading))?.no ?? ''
  const hours = (await groupsOf(reading))(emp)
  const { day } = shiftAt(hours)
  const [own] = await daysOf(reading, emp, day, day)
  if (!own || !hasCome(own)) return { came: 0, total: 1, late: 0 }
  const punch = { came: 1, total: 1, late: Number(isLate(own)), firstIn: own.came }
  if (!punch.late) return punch
  return { ...punch, lateMin: shiftAt(hours, instantOf(`${day} ${own.came}`)).sinceStart - hours.flex }
}

async function attendance(reading: Acting): Promise<DayFigures['att']> {
  const people = new Set((await workingInScope(reading)).map(({ no }) => no))
  const days = await everybodysDays(reading, dayText(), dayText())
  const came = days.filter((day) => people.has(day.emp) && hasCome(day))
  return { came: came.length, total: people.size, late: came.filter(isLate).length }
}

async function waitingLeaves(reading: Acting) {
  const scope = await scopeOf(reading)
  const leaves = await LEAVES.all(reading)
  return { pending: leaves.filter((leave) => leave.st === '待审批' && inScope(scope, leave)).length }
}

type Counts = (record: { user_id: number }) => boolean

/** Tells whether a record is that of somebody in the scope. */
async function whoCounts({ sql, session }: Acting, scope: DayFigures['scope']): Promise<Counts> {
  if (scope === 'company') return () => true
  if (scope === 'mine') return ({ user_id }) => user_id === session.user
  const members = await sql<{ user_id: number }>`
    select user_id from members where company = ${session.company} and dept = ${session.dept}`
  const ids = new Set(members.map(({ user_id }) => user_id))
  return ({ user_id }) => ids.has(user_id)
}

async function production({ sql, session }: Acting, counts: Counts): Promise<DayFigures['prod']> {
  const [today, yesterday] = [dayText(), dayText(-1)]
  const first = `${today.slice(0, 7)}-01`
  type Row = { user_id: number; wd: string } & Record<'cnt' | 'good' | 'bad' | 'pending', number>
  const rows = await sql<Row>`
    select user_id, wd, count(*) as cnt, sum(good_qty) as good, sum(bad_qty) as bad,
      count(*) filter (where status = '待确认') as pending
    from prod_reports
    where company = ${session.company} and wd >= ${today === first ? yesterday : first} and status <> '已驳回'
    group by wd, user_id`
  const days = (from: string, to: string) =>
    rows.filter((row) => counts(row) && row.wd >= from && row.wd <= to)
  const total = (of: Row[], field: 'cnt' | 'good' | 'bad' | 'pending') => sum(of, (row) => row[field])
  const [now, month] = [days(today, today), days(first, today)]
  const [good, bad] = [total(now, 'good'), total(now, 'bad')]
  return {
    cnt: total(now, 'cnt'),
    good,
    bad,
    rate: good + bad ? round((good / (good + bad)) * 100, 1) : undefined,
    people: now.length,
    prevGood: total(days(yesterday, yesterday), 'good'),
    pending: total(now, 'pending'),
    monthGood: total(month, 'good'),
    monthBad: total(month, 'bad'),
  }
}

async function fieldWork({ sql, session }: Acting, counts: Counts): Promise<DayFigures['ops']> {
  const rows = await sql<{ user_id: number; data: string }>`
    select user_id, data from field_records where company = ${session.company} and wd = ${dayText()}`
  const records = rows
    .filter(counts)
    .map(({ data }): FieldRecord => JSON.parse(data))
    .filter(({ status }) => status !== '已驳回')
  const ofKind = (kind: FieldRecord['kind']) => ({ cnt: records.filter((each) => each.kind === kind).length })
  const pending = records.filter(({ status }) => status === '待处理').length
  return { pick: ofKind('pick'), in: ofKind('in'), out: ofKind('out'), pending }
}
