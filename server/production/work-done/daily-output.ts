/**
 * What production has made, summed up for each day. Only `bookWork` writes these sums. Efficiency and quality go by
 * `madeSince`, which tells the pieces of every operation; whoever asks how many products were made calls
 * `finishedSince`, which counts each piece once. Pieces and kilograms never share a row.
 */
import { dayText } from '../../../api/times'
import { type Amount, goodRate, together } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'

export const outputTables = madeIn(
  7,
  // Pieces that are reported and named again at the end of a shift count once. So each step keeps apart what was "reported"
  // and what shifts have named "at_shift_end". "step" is its code, whatever the operation is called, and "unit" what the row
  // adds up, such as 件 or kg.
  `create table work_days (
    company bigint not null, day text not null, step text not null, op text not null, machine text not null,
    worker text not null, unit text not null, demo bigint not null, reports bigint not null,
    good double precision not null, bad double precision not null, finished double precision not null,
    hours double precision not null, kwh double precision not null, reported double precision not null,
    at_shift_end double precision not null, bad_reported double precision not null,
    bad_at_shift_end double precision not null, primary key (company, day, step, op, machine, worker, unit));
  create index work_days_of_step on work_days (company, step, day)`,
)

/** Stands for the operation where a work order is reported on as a whole. */
export const WHOLE_ORDER = '整单报工'

/** The same for goods of the sales chain that have come into the store. */
export const FINISHED = '完工入库'

/** Pieces that one worker made at an operation on a day. */
export interface Made {
  day: string
  op: string
  machine: string
  /** The worker's id. Empty where a supervisor typed a name. */
  worker: string
  /** What is added up, such as 件 or kg: the measure that `measureOf` names. */
  unit: string
  reports: number
  good: number
  bad: number
  /** The pieces that have left production: at their last operation, or by a report on a whole work order. */
  finished: number
}

/** What a report says of the pieces at a step, in pieces or kilograms. */
export interface Pieces {
  good: number
  bad: number
}

/** What adds to a day's sums: all figures of `Made`, and what the report or the shift itself has named. */
export interface DayEntry extends Omit<Made, 'reports' | 'finished'> {
  step: string
  /** How many reports it is: one, or -1 where a mistake is taken off the day, with figures below 0. */
  reports?: number
  /** What has left production, with its own measure: a step may weigh the milk that leaves it as cups. */
  finished?: Amount
  reported?: Pieces
  atShiftEnd?: Pieces
  /** The running hours and the electricity, where the report names them. */
  hours?: number
  kwh?: number
}

export const NO_PIECES: Pieces = { good: 0, bad: 0 }

/** What a worker's reports and shifts have named at a step on a day. Without a worker, they may speak of a whole crew. */
export type Named = Required<Pick<DayEntry, 'worker' | 'reported' | 'atShiftEnd'>>

export async function namedAt(
  { sql, session }: InCompany,
  { day, step, unit }: Pick<DayEntry, 'day' | 'step' | 'unit'>,
) {
  const rows = await sql<Record<'good' | 'bad' | 'named' | 'named_bad', number> & { worker: string }>`
    select worker, sum(reported) as good, sum(bad_reported) as bad, sum(at_shift_end) as named,
      sum(bad_at_shift_end) as named_bad
    from work_days where company = ${session.company} and day = ${day} and step = ${step} and unit = ${unit}
    group by worker`
  return rows.map(({ worker, good, bad, named, named_bad }): Named => {
    return { worker, reported: { good, bad }, atShiftEnd: { good: named, bad: named_bad } }
  })
}

/** What workers have named at the end of a month's shifts and nobody has reported for them, so that it earns nothing. */
export function unreportedIn({ sql, session }: InCompany, month: string) {
  return sql<{ worker: string; op: string; unit: string; qty: number }>`
    select worker, min(op) as op, unit, sum(qty) as qty from (
      select worker, step, max(op) as op, unit, sum(at_shift_end) - sum(reported) as qty from work_days
      where company = ${session.company} and day >= ${`${month}-01`} and day <= ${`${month}-31`} and worker <> ''
      group by day, step, worker, unit having sum(at_shift_end) > sum(reported)
    ) as days group by worker, step, unit order by worker, step`
}

export async function addToDay(change: InCompany, { finished, reports = 1, ...entry }: DayEntry) {
  const isAlike = !finished || finished.unit === entry.unit
  await addRow(change, { ...entry, reports, finished: isAlike ? (finished?.qty ?? 0) : 0 })
  if (isAlike || !finished.qty) return
  const { day, step, op, machine, worker } = entry
  const whose = { day, step, op, machine, worker, unit: finished.unit }
  await addRow(change, { ...whose, reports: 0, good: 0, bad: 0, finished: finished.qty })
}

type DayRow = Omit<DayEntry, 'finished'> & Pick<Made, 'reports' | 'finished'>

async function addRow({ sql, session }: InCompany, row: DayRow) {
  const { day, step, op, machine, worker, unit, reports, good, bad, finished, hours = 0, kwh = 0 } = row
  const { reported = NO_PIECES, atShiftEnd = NO_PIECES } = row
  await sql`insert into work_days
      (company, day, step, op, machine, worker, unit, demo, reports, good, bad, finished, hours, kwh,
        reported, at_shift_end, bad_reported, bad_at_shift_end)
    values (${session.company}, ${day}, ${step}, ${op}, ${machine}, ${worker}, ${unit}, 0, ${reports}, ${good}, ${bad},
      ${finished}, ${hours}, ${kwh}, ${reported.good}, ${atShiftEnd.good}, ${reported.bad}, ${atShiftEnd.bad})
    on conflict (company, day, step, op, machine, worker, unit) do update set
      reports = work_days.reports + excluded.reports, good = work_days.good + excluded.good,
      bad = work_days.bad + excluded.bad, finished = work_days.finished + excluded.finished,
      hours = work_days.hours + excluded.hours, kwh = work_days.kwh + excluded.kwh,
      reported = work_days.reported + excluded.reported,
      at_shift_end = work_days.at_shift_end + excluded.at_shift_end,
      bad_reported = work_days.bad_reported + excluded.bad_reported,
      bad_at_shift_end = work_days.bad_at_shift_end + excluded.bad_at_shift_end`
}

/** The running hours and the electricity that were counted, for each operation and day. */
export function countedHours({ sql, session }: InCompany, from: string) {
  return sql<{ day: string; op: string; hours: number; kwh: number }>`
    select day, op, sum(hours) as hours, sum(kwh) as kwh from work_days
    where company = ${session.company} and day >= ${from} group by day, op having sum(hours) > 0 order by day, op`
}

/** The electricity alone, for each day. */
export function countedElectricity({ sql, session }: InCompany, from: string) {
  return sql<{ day: string; kwh: number }>`
    select day, sum(kwh) as kwh from work_days
    where company = ${session.company} and day >= ${from} group by day having sum(kwh) > 0`
}

/** What every operation has made since that day. A worker's report on a work order counts once it is confirmed. */
export function madeSince({ sql, session }: InCompany, from: string): Promise<Made[]> {
  return sql<Made>`
    select day, op, machine, worker, unit, cast(sum(reports) as bigint) as reports, sum(good) as good,
      sum(bad) as bad, sum(finished) as finished
    from work_days where company = ${session.company} and day >= ${from}
    group by day, op, machine, worker, unit having sum(good + bad + finished) > 0
    order by day, op, machine, worker, unit`
}

/** What was made at operations: goods that come into a store have been worked on before. */
export const atOperations = <Row extends Pick<Made, 'op'>>(made: readonly Row[]) =>
  made.filter(({ op }) => op !== FINISHED)

/** The percentage of good ones, over all operations; none without a report. */
export function qualityOf(made: readonly Made[]) {
  const tried = made.map((each) => ({ ...each, all: each.good + each.bad }))
  return tried.some(({ all }) => all) ? goodRate(tried) : undefined
}

/** The products that were finished since that day. A piece counts once, however many operations it went through. */
export async function finishedSince({ sql, session }: InCompany, from: string) {
  return together(
    await sql<Amount>`select unit, sum(finished) as qty from work_days
      where company = ${session.company} and day >= ${from} group by unit`,
  )
}

export const finishedToday = (reading: InCompany) => finishedSince(reading, dayText())
