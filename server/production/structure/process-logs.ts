/** The process log. Whoever reports work at a step does it by `logProcess`. */
import type { Stamps } from '../../../api/lists'
import { toCents } from '../../../api/money'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { goodOutput, rtWage, stepUnit, workedWage } from '../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../api/production/structure/routings'
import { dayText } from '../../../api/times'
import type { Caller } from '../../base/caller'
import { refuse } from '../../base/endpoints'
import { type InCompany, list } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { countOutput } from '../output'

export const PROC_LOGS = list('procLogs', {
  key: 'no',
  read: { module: 'mes' },
  of: ({ wo }) => wo,
  at: ({ date }) => date,
})

export const processTables = [
  // The log grows for ever, so its sums are kept beside it: one row for each person at each step.
  `create table process_totals (
    company bigint not null, rt text not null, seq bigint not null, step text not null, person text not null,
    demo bigint not null, reports bigint not null, qty double precision not null, cents double precision not null,
    unit text not null, newest bigint not null, primary key (company, rt, seq, step, person, demo))`,
]

interface Reporter extends InCompany {
  session: Pick<Caller, 'company' | 'user'>
}

export interface ProcessReport {
  qty: number
  /** Whose work it was. */
  by: string
  worker?: string
  /** The number of a work order or of a line dispatch. */
  wo?: string
  /** The hours really worked. Without them, time pay goes by the step's standard hours. */
  hours?: number
  /** The day on which the worker's shift began. A night shift's pieces count on that day. */
  shiftDay?: string
}

/** Logs a report under the next number, with the wage and the good output that follow from the step. It moves no stock. */
export async function logProcess(
  change: Reporter,
  routing: Routing & Partial<Stamps>,
  step: RoutingStep,
  { qty, by, worker, wo, hours, shiftDay }: ProcessReport,
  stamps: { date?: string; demo?: true } = {},
): Promise<ProcessLog> {
  if (!(qty > 0)) refuse('请填写完成数量')
  const log = await PROC_LOGS.put(change, {
    no: await PROC_LOGS.newKey(change, monthly('PR')),
    rt: routing.code,
    wo: wo || '—',
    seq: step.seq,
    step: step.name,
    mode: step.mode,
    rate: step.rate,
    qty,
    unit: stepUnit(routing, step),
    wage: hours === undefined ? rtWage(step, qty) : workedWage(step, qty, hours),
    out: goodOutput(step, qty),
    date: dayText(),
    by: by || '—',
    worker,
    filedBy: change.session.user,
    demo: routing.demo && ['step'],
    ...stamps,
  })
  await change.sql`insert into process_totals (company, rt, seq, step, person, demo, reports, qty, cents, unit, newest)
    values (${change.session.company}, ${log.rt}, ${log.seq}, ${log.step}, ${log.by}, ${Boolean(log.demo)}, 1, ${qty},
      ${toCents(log.wage)}, ${log.unit}, ${log.rev})
    on conflict (company, rt, seq, step, person, demo) do update set
      reports = process_totals.reports + 1, qty = process_totals.qty + excluded.qty,
      cents = process_totals.cents + excluded.cents, unit = excluded.unit, newest = excluded.newest`
  const day = shiftDay ?? log.date
  const made = { day, op: log.step, worker: worker ?? '', good: qty, demo: Boolean(log.demo) }
  await countOutput(change, { ...made, forPay: true })
  return log
}
