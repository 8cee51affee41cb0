/** The log of all work that was reported. Only `bookWork` writes it. */
import { PIECE_RATE } from '../../../api/hr/pay-rules'
import type { Stamps } from '../../../api/lists'
import { toCents } from '../../../api/money'
import { SEES_WAGES } from '../../../api/production/duties'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { piecesIn } from '../../../api/warehouse/units'
import { type Caller, mayUse } from '../../base/caller'
import { type InCompany, list } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { monthly } from '../../base/numbers'
import { renewRows, type Upgrade } from '../../base/upgrades'
import { workerId } from '../floor/workers'

export const seesWagesOf = (caller: Caller, worker?: string) =>
  worker === workerId(caller.user) || mayUse(caller, SEES_WAGES)

export const PROCESS_LOGS = list('procLogs', {
  key: 'no',
  read: { module: 'mes' },
  visible: ({ worker }, caller) => seesWagesOf(caller, worker),
  of: ({ order, wo }) => order ?? wo,
  at: ({ date }) => date,
})

/** Work for which nobody had set a price, or said how long it took. */
export const unpricedWork = PROCESS_LOGS.derived(({ unset, mode, worker, date, order, wo, step }) => {
  const lacks = mode === '计件' ? ('单价' as const) : ('工时' as const)
  return unset && worker ? { worker, month: date.slice(0, 7), wo: order ?? wo, step, lacks } : undefined
})

export const processTables = madeIn(
  5,
  // The log grows for ever, so its sums are kept beside it: one row for each person at each step, in each unit. `person` is the
  // worker's id, or the name of somebody who has none. The number and the names are those of the newest report.
  `create table process_totals (
    company bigint not null, rt text not null, step_id bigint not null, person text not null, unit text not null,
    seq bigint not null, step text not null, name text not null, demo bigint not null, reports bigint not null,
    qty double precision not null, cents double precision not null, newest bigint not null,
    primary key (company, rt, step_id, person, unit))`,
  // Pay asks what each worker made in a month, and workers see by which steps and prices it has come about.
  `create table month_wages (
    company bigint not null, month text not null, worker text not null, rt text not null, step text not null,
    mode text not null, rate double precision not null, unit text not null, qty double precision not null,
    cents double precision not null, primary key (company, month, worker, rt, step, mode, rate, unit))`,
)

/** What was reported of a whole work order was numbered like its first operation. */
export const unnumberedReports: Upgrade = async (change) => {
  const [whole, stored] = ['整单报工', '完工入库'] as const
  await renewRows(change, PROCESS_LOGS, (log) =>
    log.seq && !log.stepId && (log.step === whole || log.step === stored) ? { ...log, seq: 0 } : undefined,
  )
  await change.sql`update process_totals set seq = 0
    where company = ${change.session.company} and step_id = 0 and step in (${whole}, ${stored})`
}

/** Puts a report into the log under the next number, or in the place that a mistyped one has left. */
export async function keepLog(change: InCompany, entry: Omit<ProcessLog, 'no'>, instead?: string) {
  const no = instead ?? (await PROCESS_LOGS.newKey(change, monthly('PR')))
  const log = await PROCESS_LOGS.put(change, { no, ...entry })
  await addToMonth(change, log)
  await addToTotals(change, log)
  return log
}

/** Takes a report that was a mistake out of the log and its sums. An empty one keeps its place for the right quantity. */
export async function dropLog(change: InCompany, log: ProcessLog, { keepsPlace = false } = {}) {
  const { sql, session } = change
  const { no, stepId, by, worker, qty, wage, unit } = log
  const rt = summedUpIn(log)
  const { used: _used, counted: _counted, known: _known, among: _among, ...place } = log
  if (keepsPlace) await PROCESS_LOGS.put(change, { ...place, qty: 0, bad: 0, wage: 0, finished: 0 })
  else await PROCESS_LOGS.remove(change, no)
  await addToMonth(change, { ...log, qty: -qty, wage: -wage })
  await sql`update process_totals set reports = reports - 1, qty = qty - ${qty}, cents = cents - ${toCents(wage)}
    where company = ${session.company} and rt = ${rt} and step_id = ${stepId} and person = ${worker ?? by}
      and unit = ${unit}`
  await sql`delete from process_totals where company = ${session.company} and rt = ${rt} and reports = 0`
}

/** Operations that no routing knows have no step's id, so each has sums under its name. */
const summedUpIn = ({ rt, stepId, step }: ProcessLog) => (stepId ? rt : step)

async function addToTotals({ sql, session }: InCompany, log: ProcessLog & Stamps) {
  const { stepId, seq, step, by, worker, qty, wage, unit, rev } = log
  await sql`insert into process_totals
      (company, rt, step_id, person, seq, step, name, demo, reports, qty, cents, unit, newest)
    values (${session.company}, ${summedUpIn(log)}, ${stepId}, ${worker ?? by}, ${seq}, ${step}, ${by}, 0, 1, ${qty},
      ${toCents(wage)}, ${unit}, ${rev})
    on conflict (company, rt, step_id, person, unit) do update set
      seq = excluded.seq, step = excluded.step, name = excluded.name, demo = excluded.demo,
      reports = process_totals.reports + 1, qty = process_totals.qty + excluded.qty,
      cents = process_totals.cents + excluded.cents, newest = excluded.newest`
}

async function addToMonth({ sql, session }: InCompany, { worker, ...log }: ProcessLog) {
  const { rt, step, mode, date, qty, unit, unpaid } = log
  if (!worker) return
  // Where nobody had set a price, older reports say 0, and were paid as any piece is.
  const isPriced = log.rate || unpaid
  const rate = isPriced ? log.rate : PIECE_RATE * piecesIn(unit)
  const cents = isPriced ? toCents(log.wage) : qty * rate * 100
  await sql`insert into month_wages (company, month, worker, rt, step, mode, rate, unit, qty, cents)
    values (${session.company}, ${date.slice(0, 7)}, ${worker}, ${rt}, ${step}, ${isPriced ? mode : '计件'}, ${rate},
      ${unit}, ${qty}, ${cents})
    on conflict (company, month, worker, rt, step, mode, rate, unit) do update set
      qty = month_wages.qty + excluded.qty, cents = month_wages.cents + excluded.cents`
}

/** What workers made and earned from one month to another, apart from what earned nothing. */
export const monthWages = ({ sql, session }: InCompany, from: string, to: string) =>
  sql<{ month: string; worker: string; unit: string; qty: number; cents: number }>`
    select month, worker, unit, sum(qty) as qty, sum(cents) as cents from month_wages
    where company = ${session.company} and month >= ${from} and month <= ${to}
    group by month, worker, unit, cents <> 0`

/** The same for one of them, who may have reported under two ids: by the routing, the step and its price. */
export const wagesByStep = ({ sql, session }: InCompany, month: string, [one, other]: [string, string]) =>
  sql<Pick<ProcessLog, 'rt' | 'step' | 'mode' | 'rate' | 'unit' | 'qty'> & { cents: number }>`
    select rt, step, mode, rate, unit, sum(qty) as qty, sum(cents) as cents from month_wages
    where company = ${session.company} and month = ${month} and (worker = ${one} or worker = ${other})
    group by rt, step, mode, rate, unit having sum(qty) > 0 order by rt, step, rate`

/** Whether anybody has earned anything by the piece in these months. */
export async function isPieceWorkPaid({ sql, session }: InCompany, from: string, to: string) {
  const [some] = await sql`select month from month_wages
    where company = ${session.company} and month >= ${from} and month <= ${to} limit 1`
  return some !== undefined
}
