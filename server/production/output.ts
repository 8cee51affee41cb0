/**
 * What production has made. Efficiency and quality go by `madeSince`, which tells the pieces of every operation.
 * Whoever asks how many products were made calls `finishedSince`, which counts each piece once. Shifts and workers'
 * reports have tables of their own; every other way of reporting calls `countOutput`.
 */
import { groupBy } from '../../api/groups'
import { exact, sum } from '../../api/money'
import { stepOfCode } from '../../api/production/floor/step-codes'
import type { Shift } from '../../api/production/floor/shifts'
import { isLastStep, stepUnit } from '../../api/production/structure/routing-rules'
import type { Routing } from '../../api/production/structure/routings'
import { dayText } from '../../api/times'
import { piecesIn } from '../../api/warehouse/units'
import type { Caller } from '../base/caller'
import type { InCompany } from '../base/lists'
import { shiftsWithOutput } from './floor/shifts'
import { workerId } from './floor/steps'
import { WORKORDERS } from './orders/records'
import { ROUTINGS } from './structure/records'

export const outputTables = [
  `create table daily_output (
    company bigint not null, day text not null, op text not null, machine text not null, worker text not null,
    for_pay bigint not null, demo bigint not null, reports bigint not null, good double precision not null,
    bad double precision not null, hours double precision not null, kwh double precision not null,
    primary key (company, day, op, machine, worker, for_pay))`,
  `alter table daily_output add column finished double precision not null default 0`,
]

/** Stands for the operation where a work order is reported on as a whole. */
export const WHOLE_ORDER = '整单报工'

/** Pieces that one worker made at an operation on a day. */
export interface Made {
  day: string
  op: string
  machine: string
  /** The worker's id. Empty where a supervisor typed a name. */
  worker: string
  demo: boolean
  reports: number
  good: number
  bad: number
  /** The pieces that have left production: at their last operation, or by a report on a whole work order. */
  finished: number
}

interface Counted extends Pick<Made, 'op' | 'good'>, Partial<Omit<Made, 'op' | 'good' | 'reports'>> {
  /** The pieces were logged for their wage. A shift's closing report may name the same pieces again. */
  forPay?: boolean
  /** The running hours and the electricity, where the report names them. */
  hours?: number
  kwh?: number
  /** In which the report counts. An order may be made in 万件. */
  unit?: string
}

/** The pieces are the caller's, unless the report names their worker. */
export async function countOutput(
  { sql, session }: InCompany & { session: Pick<Caller, 'user'> },
  made: Counted,
) {
  const { day = dayText(), op, machine = '', worker = workerId(session.user) } = made
  const { forPay = false, demo = false, hours = 0, kwh = 0 } = made
  const { good, bad, finished } = inPieces(made, made.unit)
  await sql`insert into daily_output
      (company, day, op, machine, worker, for_pay, demo, reports, good, bad, finished, hours, kwh)
    values (${session.company}, ${day}, ${op}, ${machine}, ${worker}, ${forPay}, ${demo}, 1, ${good}, ${bad},
      ${finished}, ${hours}, ${kwh})
    on conflict (company, day, op, machine, worker, for_pay) do update set
      reports = daily_output.reports + 1, good = daily_output.good + excluded.good,
      bad = daily_output.bad + excluded.bad, finished = daily_output.finished + excluded.finished, hours = daily_output.hours + excluded.hours,
      kwh = daily_output.kwh + excluded.kwh`
}

function inPieces({ good, bad = 0, finished = 0 }: Pick<Counted, 'good' | 'bad' | 'finished'>, unit = '') {
  const each = piecesIn(unit)
  return { good: exact(good * each), bad: exact(bad * each), finished: exact(finished * each) }
}

/** The running hours and the electricity that were counted, for each operation and day. */
export function countedHours({ sql, session }: InCompany, from: string) {
  return sql<{ day: string; op: string; demo: number; hours: number; kwh: number }>`
    select day, op, max(demo) as demo, sum(hours) as hours, sum(kwh) as kwh from daily_output
    where company = ${session.company} and day >= ${from} group by day, op having sum(hours) > 0 order by day, op`
}

/** What every operation has made since that day. A worker's report on a work order counts once it is confirmed. */
export async function madeSince(reading: InCompany, from: string): Promise<Made[]> {
  const { sql, session } = reading
  const routings = new Map((await ROUTINGS.all(reading)).map((routing) => [routing.code, routing]))
  const shifts = (await shiftsWithOutput(reading, from)).map((shift) => madeInShift(shift, routings))
  type Row = Omit<Made, 'demo'> & { demo: number }
  const confirmed = await sql<Omit<Row, 'worker'> & { user_id: number; wo_no: string }>`
    select wo_no, wd as day, op_name as op, machine, user_id, max(demo) as demo, count(*) as reports,
      sum(good_qty) as good, sum(bad_qty) as bad, sum(finished) as finished
    from prod_reports where company = ${session.company} and wd >= ${from} and status = '已确认'
    group by wo_no, wd, op_name, machine, user_id order by wd, op_name, machine`
  const counted = await sql<Row & { for_pay: number }>`
    select day, op, machine, worker, for_pay, demo, reports, good, bad, finished from daily_output
    where company = ${session.company} and day >= ${from} order by day, op, machine, worker`

  const reported = []
  for (const { user_id, wo_no, ...row } of confirmed) {
    const unit = (await WORKORDERS.get(reading, wo_no))?.unit
    reported.push({ ...row, ...inPieces(row, unit), worker: workerId(user_id) })
  }
  const made = (row: Row): Made => ({ ...row, op: row.op || WHOLE_ORDER, demo: row.demo > 0 })
  const paid = counted.filter(({ for_pay }) => for_pay).map(made)
  const others = [...reported, ...counted.filter(({ for_pay }) => !for_pay)].map(made)
  return [...shifts, ...others, ...beyond(shifts, paid)].filter(
    ({ good, bad, finished }) => good + bad + finished,
  )
}

/** The products that were finished since that day. A piece counts once, however many operations it went through. */
export const finishedSince = async (reading: InCompany, from: string) =>
  sum(await madeSince(reading, from), ({ finished }) => finished)

export const finishedToday = (reading: InCompany) => finishedSince(reading, dayText())

function madeInShift(shift: Shift, routings: Map<string, Routing>): Made {
  const { in: begun, code, step: op, worker, demo, outQty: good = 0, bad } = shift
  const found = stepOfCode(code, (rt) => routings.get(rt))
  const finished = found && isLastStep(found.routing, found.step) ? good : 0
  return {
    day: begun.slice(0, 10),
    op,
    machine: '',
    worker,
    demo: Boolean(demo),
    reports: 1,
    ...inPieces({ good, bad, finished }, found && stepUnit(found.routing, found.step)),
  }
}

/**
 * Pieces that were logged for pay and named again at the end of a shift count once. They are set against the worker's
 * own shifts first, and then against those of the others at that operation, since one may report for a whole crew.
 */
function beyond(shifts: Made[], paid: Made[]) {
  const ofCrew = ({ day, op }: Made) => `${day} ${op}`
  const ofWorker = (made: Made) => `${made.worker} ${ofCrew(made)}`
  const piecesBy = (key: (made: Made) => string) =>
    new Map([...groupBy(shifts, key)].map(([each, own]) => [each, sum(own, ({ good, bad }) => good + bad)]))
  const [own, left] = [piecesBy(ofWorker), piecesBy(ofCrew)]
  const setAgainst = (made: Made, named = 0) => {
    const twice = Math.min(made.good, named)
    if (twice) left.set(ofCrew(made), exact(left.get(ofCrew(made))! - twice))
    const good = exact(made.good - twice)
    return { ...made, good, finished: Math.min(made.finished, good) }
  }
  return paid
    .map((made) => setAgainst(made, own.get(ofWorker(made))))
    .map((made) => setAgainst(made, left.get(ofCrew(made))))
}
