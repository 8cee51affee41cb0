/** The figures that the assistant answers with, counted as the screens count them. */
import { SEES_ALL_PARTIES } from '../../../api/sales/customers/duties'
import { isShiftDay, isWorking } from '../../../api/org/employee-rules'
import { groupBy } from '../../../api/groups'
import { cameTooLate, hasCome, isLate, shiftAt } from '../../../api/hr/attendance-rules'
import { sum } from '../../../api/money'
import type { FieldRecord } from '../../../api/production/floor/field-records'
import { dayText, instantOf } from '../../../api/times'
import { isLow } from '../../../api/warehouse/rules'
import { together } from '../../../api/warehouse/units'
import type { AnswersApi, DayFigures, Goods, Ranked, Ranking } from '../../../api/workbench/assistant'
import { FIELD_RECORD_STATES, REPORT_STATES } from '../../../api/production/states'
import { waitingDocuments } from '../../approval/documents/overviews'
import { mayUse } from '../../base/caller'
import { states } from '../../base/database'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { daysOf } from '../../hr/attendance/days'
import { dutyOf } from '../../hr/attendance/hours'
import { LEAVES } from '../../hr/applications/request-records'
import { workingInScope } from '../../hr/staff'
import { attendanceNow } from '../../hr/attendance/statistics'
import { employeesOf, ownRecord } from '../../org/employees'
import { recordOn } from '../../org/past-facts'
import { workerId, workersOf } from '../../production/floor/workers'
import { atOperations, type Made, madeSince, qualityOf } from '../../production/work-done/daily-output'
import { contractsEndingSoon } from '../../sales/customers/contracts-due'
import { usableLevels } from '../../warehouse/stock/levels'
import { MATERIALS } from '../../warehouse/masters/materials'

const SCOPES = { admin: 'company', manager: 'dept', staff: 'mine' } as const

export const answers: Endpoints<AnswersApi> = {
  'GET /ai/dash': {
    right: 'member',
    async run(reading) {
      const { session } = reading
      const scope = SCOPES[session.role]
      const levels = [...(await usableLevels(reading)).values()]
      const figures: DayFigures = {
        scope,
        dept: scope === 'dept' ? session.dept : undefined,
        stock: { cnt: levels.length, low: levels.filter(isLow).length },
        appr: { pending: (await waitingDocuments.find(reading, 1)).count },
      }
      if (scope === 'mine') figures.att = await ownAttendance(reading)
      else if (mayUse(session, { module: 'hr' })) {
        const { away, ...att } = await attendanceNow(reading)
        figures.att = att
        figures.leave = { away, pending: await waitingLeaves(reading) }
      }
      if (mayUse(session, { module: 'mes' })) {
        const counts = await whoCounts(reading, scope)
        figures.prod = await production(reading, scope, counts)
        figures.ops = await fieldWork(reading, counts)
      }
      return figures
    },
  },

  'GET /ai/agg': {
    right: { role: 'manager', module: 'mes' },
    async run(reading, { type }) {
      if (type !== 'machine' && type !== 'worker' && type !== 'op') refuse('没有这种排名')
      return { list: await ranking(reading, type) }
    },
  },

  'GET /ai/counts': {
    right: 'member',
    async run(reading) {
      const seesContracts = mayUse(reading.session, SEES_ALL_PARTIES)
      return {
        employees: (await employeesOf(reading.sql, reading.session.company)).filter(isWorking).length,
        contractsDue: seesContracts ? (await contractsEndingSoon(reading)).length : undefined,
      }
    },
  },

  'GET /ai/goods': {
    right: 'member',
    async run(reading) {
      const specs = new Map((await MATERIALS.all(reading)).map(({ sku, spec }) => [sku, spec]))
      const levels = [...(await usableLevels(reading)).values()]
      return levels.map(({ sku, name, qty, unit }): Goods => {
        return { sku, name, qty, unit, spec: specs.get(sku) ?? '' }
      })
    },
  },
}

async function ownAttendance(reading: Acting): Promise<DayFigures['att']> {
  const emp = (await ownRecord(reading))?.no ?? ''
  const { group: hours, shift, planned } = await dutyOf(reading, emp)
  const { day } = shift
  const [punched] = await daysOf(reading, emp, day, day)
  if (!punched || !hasCome(punched)) return { came: 0, total: 1, late: 0 }
  const punch = { came: 1, total: 1, late: Number(isLate(punched)), firstIn: punched.came }
  // Nobody is absent on a day off, as the month counts it too.
  const absent = !isLate(punched) && cameTooLate(punched) && isShiftDay(day, planned)
  if (!isLate(punched) && !absent) return punch
  return {
    ...punch,
    absent,
    lateMin: shiftAt(hours, instantOf(`${day} ${punched.came}`)).sinceStart - hours.flex,
  }
}

async function waitingLeaves(reading: Acting) {
  const people = new Set((await workingInScope(reading)).map(({ no }) => no))
  return (await LEAVES.open(reading)).filter(({ emp }) => people.has(emp)).length
}

/** Tells by a worker's id whether what they did on a day, or today, is in the scope. */
type Counts = (worker: string, day?: string) => boolean

async function whoCounts(reading: Acting, scope: DayFigures['scope']): Promise<Counts> {
  const { user, deptId } = reading.session
  if (scope === 'company') return () => true
  if (scope === 'mine') return (worker) => worker === workerId(user)
  const people = await employeesOf(reading.sql, reading.session.company)
  const records = new Map(people.map((each) => [`e${each.no}`, each]))
  for (const each of people) if (each.userId) records.set(workerId(each.userId), each)
  return (worker, day = dayText()) => {
    const record = records.get(worker)
    return record !== undefined && recordOn(record, day).deptId === deptId
  }
}

const total = (made: Made[], field: 'good' | 'bad' | 'finished') =>
  together(made.map((each) => ({ qty: each[field], unit: each.unit })))

/**
 * A report that waits is among the day's reports, but its pieces count only once it is confirmed. People and departments
 * are told what they made at their operations; the company, what left production.
 */
async function production(
  reading: Acting,
  scope: DayFigures['scope'],
  counts: Counts,
): Promise<DayFigures['prod']> {
  const pieces = scope === 'company' ? 'finished' : 'good'
  const [today, yesterday] = [dayText(), dayText(-1)]
  const first = `${today.slice(0, 7)}-01`
  const made = (await madeSince(reading, today === first ? yesterday : first)).filter(({ worker, day }) =>
    counts(worker, day),
  )
  const unconfirmed = await reading.sql<{ user_id: number }>`
    select user_id from prod_reports where company = ${reading.session.company} and wd = ${today} and status in ${states(REPORT_STATES, 'waiting')}`
  const waiting = unconfirmed.map(({ user_id }) => workerId(user_id)).filter((worker) => counts(worker))
  const madeOn = (date: string) => made.filter(({ day }) => day === date)
  const [now, month] = [madeOn(today), made.filter(({ day }) => day >= first)]
  return {
    cnt: sum(now, ({ reports }) => reports) + waiting.length,
    good: total(now, pieces),
    bad: total(now, 'bad'),
    rate: qualityOf(now),
    people: new Set([...now.map(({ worker }) => worker).filter(Boolean), ...waiting]).size,
    prevGood: total(madeOn(yesterday), pieces),
    pending: waiting.length,
    monthGood: total(month, pieces),
    monthBad: total(month, 'bad'),
    monthRate: qualityOf(month),
  }
}

/** Two workers of one name are two rows. Whoever weighs their work comes after those who count it. */
async function ranking(reading: Acting, type: Ranking) {
  const made = atOperations(await madeSince(reading, dayText(type === 'worker' ? 0 : -29)))
  const measures = total(made, 'good').map(({ unit }) => unit)
  const placeOf = ({ good: [first] }: Ranked) => (first ? measures.indexOf(first.unit) : measures.length)
  const names = type === 'worker' && new Map((await workersOf(reading)).map(({ id, name }) => [id, name]))
  return [...groupBy(made, (each) => each[type])]
    .map(([key, parts]) => ({
      k: names ? (names.get(key) ?? '') : key,
      good: total(parts, 'good'),
      bad: total(parts, 'bad'),
    }))
    .filter(({ k }) => k && k !== '—')
    .sort(
      (a, b) =>
        placeOf(a) - placeOf(b) || (b.good[0]?.qty ?? 0) - (a.good[0]?.qty ?? 0) || a.k.localeCompare(b.k),
    )
    .slice(0, 8)
}

async function fieldWork({ sql, session }: Acting, counts: Counts): Promise<DayFigures['ops']> {
  const rows = await sql<{ user_id: number; data: string }>`
    select user_id, data from field_records where company = ${session.company} and wd = ${dayText()}`
  const records = rows
    .filter(({ user_id }) => counts(workerId(user_id)))
    .map(({ data }): FieldRecord => JSON.parse(data))
    .filter(({ status }) => !FIELD_RECORD_STATES[status].refused)
  const ofKind = (kind: FieldRecord['kind']) => ({ cnt: records.filter((each) => each.kind === kind).length })
  const pending = records.filter(({ status }) => FIELD_RECORD_STATES[status].waiting).length
  return { pick: ofKind('pick'), in: ofKind('in'), out: ofKind('out'), pending }
}
