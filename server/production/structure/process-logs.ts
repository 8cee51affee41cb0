/** The process log. Whoever reports work at a step does it by `logProcess`. */
import type { Stamps } from '../../../api/lists'
import { toCents } from '../../../api/money'
import type { Worker } from '../../../api/production/floor/steps'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import {
  goodOutput,
  isLastStep,
  stepUnit,
  wageOf,
  workedWage,
} from '../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../api/production/structure/routings'
import { dayText } from '../../../api/times'
import type { Caller } from '../../base/caller'
import { refuse } from '../../base/endpoints'
import { type InCompany, list } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { countOutput } from '../output'

export const PROCESS_LOGS = list('procLogs', {
  key: 'no',
  read: { module: 'mes' },
  of: ({ wo }) => wo,
  at: ({ date }) => date,
})

export const processTables = [
  `create table process_totals (
    company bigint not null, rt text not null, seq bigint not null, step text not null, person text not null,
    demo bigint not null, reports bigint not null, qty double precision not null, cents double precision not null,
    unit text not null, newest bigint not null, primary key (company, rt, seq, step, person, demo))`,
  // The log grows for ever, so its sums are kept beside it: one row for each person at each step. `person` is the
  // worker's id, or the name of somebody who has none. The number, the names and the unit are those of the newest report.
  `drop table process_totals;
  create table process_totals (
    company bigint not null, rt text not null, step_id bigint not null, person text not null, seq bigint not null,
    step text not null, name text not null, demo bigint not null, reports bigint not null,
    qty double precision not null, cents double precision not null, unit text not null, newest bigint not null,
    primary key (company, rt, step_id, person))`,
]

interface Reporter extends InCompany {
  session: Pick<Caller, 'company' | 'user'>
}

export interface ProcessReport {
  qty: number
  /** Whose work it was. */
  by: Worker
  /** The number of a work order or of a line dispatch. */
  wo?: string
  /** The hours really worked. Without them, time pay goes by the step's standard hours. */
  hours?: number
  /** The pieces that it has finished, where a work order tells. Otherwise the routing's last step finishes them. */
  finished?: number
  /** The day on which the worker's shift began. A night shift's pieces count on that day. */
  shiftDay?: string
}

/** Logs a report with the wage and the good output that follow from the step. It moves no stock. */
export async function logProcess(
  change: Reporter,
  routing: Routing & Partial<Stamps>,
  step: RoutingStep,
  { qty, by, wo, hours, finished = isLastStep(routing, step) ? qty : 0, shiftDay }: ProcessReport,
  stamps: { date?: string; demo?: true } = {},
): Promise<ProcessLog> {
  if (!(qty > 0)) refuse('请填写完成数量')
  const log = await keepLog(change, {
    rt: routing.code,
    wo: wo || '—',
    stepId: step.id,
    seq: step.seq,
    step: step.name,
    mode: step.mode,
    rate: step.rate,
    qty,
    unit: stepUnit(routing, step),
    wage: hours === undefined ? wageOf(step, qty) : workedWage(step, qty, hours),
    out: goodOutput(step, qty),
    date: dayText(),
    by: by.name || '—',
    worker: by.id || undefined,
    filedBy: change.session.user,
    demo: routing.demo && ['step'],
    ...stamps,
  })
  const day = shiftDay ?? log.date
  const made = { day, op: log.step, worker: by.id, good: qty, finished, demo: Boolean(log.demo) }
  await countOutput(change, { ...made, unit: log.unit, forPay: true })
  return log
}

/** Puts a report into the log under the next number. */
export async function keepLog(change: InCompany, entry: Omit<ProcessLog, 'no'> & Partial<Stamps>) {
  const no = await PROCESS_LOGS.newKey(change, monthly('PR'))
  const log = await PROCESS_LOGS.put(change, { no, ...entry })
  await addToTotals(change, log)
  return log
}

export async function addToTotals({ sql, session }: InCompany, log: ProcessLog & Stamps) {
  const { rt, stepId, seq, step, by, worker, qty, wage, unit, rev, demo } = log
  await sql`insert into process_totals
      (company, rt, step_id, person, seq, step, name, demo, reports, qty, cents, unit, newest)
    values (${session.company}, ${rt}, ${stepId}, ${worker ?? by}, ${seq}, ${step}, ${by}, ${Boolean(demo)}, 1, ${qty},
      ${toCents(wage)}, ${unit}, ${rev})
    on conflict (company, rt, step_id, person) do update set
      seq = excluded.seq, step = excluded.step, name = excluded.name, demo = excluded.demo,
      reports = process_totals.reports + 1, qty = process_totals.qty + excluded.qty,
      cents = process_totals.cents + excluded.cents, unit = excluded.unit, newest = excluded.newest`
}
