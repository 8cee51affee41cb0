/** The shift records, and what the ledger and the boards add up from them. */
import { round } from '../../../api/money'
import { userOf } from '../../../api/production/floor/crews'
import type { Span } from '../../../api/production/floor/energy'
import type { EnergySum, LedgerTotals, Shift, ShiftsApi } from '../../../api/production/floor/shifts'
import { SHIFT_STATES } from '../../../api/production/states'
import { dayText, HOUR, instantOf, timeText } from '../../../api/times'
import { type Amount, together } from '../../../api/warehouse/units'
import type { Endpoints } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { putRow } from '../../base/rows'
import { punchedDay } from '../../hr/attendance/days'

export const shiftTables = madeIn(
  8,
  // `kwh_cost` is what the electricity alone has cost, at the price of its step, and `run_hours` the hours that the equipment
  // ran, which colleagues at the same step share. The output counts in `unit`.
  `create table shifts (
    company bigint not null, id bigint not null, code text not null, step text not null, worker text not null,
    name text not null, day text not null, is_open bigint not null, has_energy bigint not null, demo bigint not null,
    out_qty double precision not null, hours double precision not null, kwh double precision not null,
    air double precision not null, cost double precision not null, data text not null,
    kwh_cost double precision not null default 0, run_hours double precision not null default 0,
    unit text not null default '', primary key (company, id));
  create index shifts_that_are_open on shifts (company, code, worker) where is_open = 1`,
  `create index shifts_by_day on shifts (company, day, is_open, step, demo, kwh, kwh_cost, hours)`,
  // Every report asks on which day its worker's shift began.
  `create index shifts_of_worker on shifts (company, worker, day)`,
  // Shifts grow for ever, so their sums are kept beside them. "powered" are those whose energy was reported.
  `create table shift_sums (
    company bigint not null, step text not null, worker text not null, unit text not null, name text not null,
    demo bigint not null, newest bigint not null, closed bigint not null, powered bigint not null,
    out_qty double precision not null, hours double precision not null, run_hours double precision not null,
    kwh double precision not null, air double precision not null, cost double precision not null,
    primary key (company, step, worker, unit))`,
)

/** The day on which the worker's shift began, also when that was at another step. */
export const dayOf = ({ day, in: begun }: Pick<Shift, 'day' | 'in'>) => day ?? begun.slice(0, 10)

export async function keepShift({ sql, session }: InCompany, shift: Shift) {
  await countShift({ sql, session }, shift.id, -1)
  const { id, code, step, worker, by, st, outQty = 0, unit = '', hours = 0, energy } = shift
  const used = (item: string) => energy?.rows.find((row) => row.item === item)
  const columns = {
    is_open: SHIFT_STATES[st].open ?? false,
    has_energy: Boolean(energy),
    out_qty: outQty,
    unit,
    hours,
    run_hours: energy?.hours ?? 0,
    kwh: used('电')?.qty ?? 0,
    kwh_cost: used('电')?.cost ?? 0,
    air: used('风')?.qty ?? 0,
    cost: energy?.cost ?? 0,
    data: JSON.stringify(shift),
  }
  const begun = { code, step, worker, name: by, day: dayOf(shift), demo: 0 }
  await putRow(sql, 'shifts', { company: session.company, id }, columns, begun)
  await countShift({ sql, session }, id, 1)
}

/** Adds the stored shift to the sums, or takes it out of them before it changes. */
async function countShift({ sql, session }: InCompany, id: number, sign: 1 | -1) {
  await sql`insert into shift_sums
      (company, step, worker, unit, name, demo, newest, closed, powered, out_qty, hours, run_hours, kwh, air, cost)
    select company, step, worker, unit, name, demo, id, ${sign} * (1 - is_open), ${sign} * has_energy, ${sign} * out_qty,
      ${sign} * has_energy * hours, ${sign} * run_hours, ${sign} * kwh, ${sign} * air, ${sign} * cost
    from shifts where company = ${session.company} and id = ${id}
    on conflict (company, step, worker, unit) do update set
      name = excluded.name, demo = excluded.demo, newest = excluded.newest, closed = shift_sums.closed + excluded.closed,
      powered = shift_sums.powered + excluded.powered, out_qty = shift_sums.out_qty + excluded.out_qty,
      hours = shift_sums.hours + excluded.hours, run_hours = shift_sums.run_hours + excluded.run_hours, kwh = shift_sums.kwh + excluded.kwh,
      air = shift_sums.air + excluded.air, cost = shift_sums.cost + excluded.cost`
}

interface Row {
  data: string
  unit: string
}

/** The open shifts of one step, or of all, oldest first. */
export async function openShifts({ sql, session }: InCompany, code = '') {
  // The bound on `code` leads the database to the index of the open shifts.
  const rows = await sql<Row>`
    select data, unit from shifts
    where company = ${session.company} and is_open = 1 and code >= ${code} and ${code} in ('', code)`
  return rows.map(shiftOf).sort((a, b) => a.id - b.id)
}

export async function shiftById({ sql, session }: InCompany, id: number): Promise<Shift | undefined> {
  const [row] =
    await sql<Row>`select data, unit from shifts where company = ${session.company} and id = ${id}`
  return row && shiftOf(row)
}

/** The worker's shifts of yesterday and today, oldest first. */
async function lastShiftsOf({ sql, session }: InCompany, worker: string) {
  const rows = await sql<Row>`
    select data, unit from shifts where company = ${session.company} and day >= ${dayText(-1)} and worker = ${worker}`
  return rows.map(shiftOf).sort((a, b) => a.id - b.id)
}

/**
 * The day on which the worker's shift began, also when a night's work is reported after it. Whoever has forgotten to check
 * out works on a new day all the same.
 */
export async function dayOfShift(reading: InCompany, worker: string) {
  const shifts = await lastShiftsOf(reading, worker)
  const open = shifts.filter((shift) => !shift.out && hoursSince(shift.in) < 14)
  const [today, last] = [dayText(), shifts.at(-1)]
  return firstDay(reading, worker, open.length || !last?.out || last.out < today ? open : [last])
}

/** Whoever changes to another step, as when a machine breaks at night, or has had a break, goes on with their shift. */
export async function dayAtCheckIn(reading: InCompany, worker: string) {
  const shifts = await lastShiftsOf(reading, worker)
  // One that began long ago was checked out late.
  return firstDay(
    reading,
    worker,
    shifts.filter(({ in: begun, out }) => hoursSince(begun) < 14 && (!out || hoursSince(out) < 2)),
  )
}

const hoursSince = (time: string) => (Date.now() - instantOf(time)) / HOUR

/** Not everybody checks in at a step, and some do only after midnight. The punch in the evening tells, too. */
async function firstDay(reading: InCompany, worker: string, shifts: Shift[]) {
  const user = userOf({ id: worker, name: '' })
  const punched = user && (await punchedDay(reading, user))
  return [dayText(), punched || [], ...shifts.map(dayOf)].flat().sort()[0]!
}

/**
 * The day of the last shift at a step within a week, the worker's or without one anybody's; none while that goes on. Whoever has
 * forgotten to check out is taken to be at work.
 */
export async function lastDayOver({ sql, session: { company } }: InCompany, code: string, worker: string) {
  const from = dayText(-7)
  type Dated = Row & { day: string }
  const [last] = await (worker
    ? sql<Dated>`
        select day, data, unit from shifts
        where company = ${company} and worker = ${worker} and day >= ${from} and code = ${code}
        order by day desc, id desc limit 1`
    : sql<Dated>`
        select day, data, unit from shifts where company = ${company} and day >= ${from} and code = ${code}
        order by day desc, id desc limit 1`)
  return last && shiftOf(last).out ? last.day : undefined
}

/** When a step ran whose energy was reported, as far as that can overlap with a shift that began `since`. */
export async function energyReported({ sql, session }: InCompany, code: string, since: string) {
  const rows = await sql<Row>`
    select data, unit from shifts where company = ${session.company} and day >= ${dayText(-2, instantOf(since))}
      and is_open = 0 and has_energy = 1 and code = ${code}`
  return rows.map(shiftOf).flatMap(({ in: begun, out }): Span[] => (out ? [{ in: begun, out }] : []))
}

/** The shifts since that day that are over and were reported. Some steps only work on what others make, and have no output. */
export async function reportedShifts({ sql, session }: InCompany, from: string) {
  const rows = await sql<Row>`
    select data, unit from shifts where company = ${session.company} and day >= ${from} and is_open = 0`
  return rows.map(shiftOf).filter(({ outQty, bad }) => outQty || (outQty === undefined && bad !== undefined))
}

export async function shiftsOver({ sql, session }: InCompany, from: string) {
  const rows = await sql<Row>`
    select data, unit from shifts where company = ${session.company} and day >= ${from} and is_open = 0 and hours > 0`
  return rows.map(shiftOf)
}

/** The hours and the electricity of the shifts since that day that are over, for each operation and day. */
export function electricityOfShifts({ sql, session }: InCompany, from: string) {
  return sql<{ date: string; op: string; hours: number; kwh: number; cost: number }>`
    select day as date, step as op, sum(hours) as hours, sum(kwh) as kwh, sum(kwh_cost) as cost
    from shifts where company = ${session.company} and day >= ${from} and is_open = 0 group by day, step`
}

/** The electricity alone, for each day. */
export function dailyElectricity({ sql, session }: InCompany, from: string) {
  return sql<{ date: string; kwh: number; cost: number }>`
    select day as date, sum(kwh) as kwh, sum(kwh_cost) as cost
    from shifts where company = ${session.company} and day >= ${from} and is_open = 0 group by day`
}

const shiftOf = ({ data, unit }: Row): Shift => Object.assign(JSON.parse(data), { unit })

const PAGE = 50

export const shifts: Endpoints<
  Pick<ShiftsApi, `GET /floor/${'shifts' | 'shifts/open' | 'ledger' | 'energy'}`>
> = {
  'GET /floor/shifts/open': {
    right: { module: 'mes' },
    async run(reading, { code = '' }) {
      const list = await openShifts(reading, code)
      const reported = code && list.length ? await energyReported(reading, code, list[0]!.in) : []
      return { list, now: timeText(), reported }
    },
  },

  'GET /floor/shifts': {
    right: { module: 'mes' },
    async run({ sql, session }, query) {
      const rows = await sql<Row>`
        select data, unit from shifts
        where company = ${session.company} and id < ${Number(query.before ?? Number.MAX_SAFE_INTEGER)}
          and has_energy >= ${query.energy === '1'}
        order by id desc limit ${PAGE + 1}`
      return { list: rows.slice(0, PAGE).map(shiftOf), more: rows.length > PAGE }
    },
  },

  'GET /floor/ledger': {
    right: { module: 'mes' },
    async run({ sql, session }) {
      const [totals] = await sql<Omit<LedgerTotals, 'outQty'>>`
        select (select count(*) from shifts where company = ${session.company} and day = ${dayText()}) as today,
          cast(coalesce(sum(closed), 0) as bigint) as closed, coalesce(sum(cost), 0) as "energyCost",
          count(distinct step) as steps, count(distinct worker) as workers
        from shift_sums where company = ${session.company}`
      const made = await sql<Amount>`
        select unit, sum(out_qty) as qty from shift_sums where company = ${session.company} group by unit`
      return { ...totals!, outQty: together(made), energyCost: round(totals!.energyCost) }
    },
  },

  'GET /floor/energy': {
    right: { module: 'mes' },
    async run({ sql, session }) {
      const bySteps = await sql<EnergySum>`
        select step as name, cast(sum(powered) as bigint) as shifts, sum(run_hours) as hours,
          sum(kwh) as kwh, sum(air) as air, sum(cost) as cost
        from shift_sums where company = ${session.company} and powered > 0 group by step order by max(newest) desc`
      const byWorkers = await sql<EnergySum>`
        select max(name) as name, cast(sum(powered) as bigint) as shifts, sum(hours) as hours,
          sum(kwh) as kwh, sum(air) as air, sum(cost) as cost
        from shift_sums where company = ${session.company} and powered > 0 group by worker order by max(newest) desc`
      return { bySteps: dearestFirst(bySteps), byWorkers: dearestFirst(byWorkers) }
    },
  },
}

function dearestFirst(groups: EnergySum[]): EnergySum[] {
  return groups
    .map((sum) => {
      const [hours, air, cost] = [round(sum.hours), round(sum.air), round(sum.cost)]
      return { ...sum, hours, kwh: round(sum.kwh, 1), air, cost }
    })
    .sort((a, b) => b.cost - a.cost)
}
