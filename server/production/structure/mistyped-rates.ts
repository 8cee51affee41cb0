/** A rate was mistyped: whoever was paid by it is paid anew, as if the right one had always stood there. */
import { round } from '../../../api/money'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { REPORT_STATES } from '../../../api/production/states'
import { monthBefore, thisMonth } from '../../../api/times'
import { states } from '../../base/database'
import type { Acting, InCompany } from '../../base/lists'
import { wasMistyped } from '../../base/mistyped'
import { stepAt } from '../orders/at-step'
import { eitherWorkOrder } from '../orders/chained'
import { payOnOrder } from '../orders/progress'
import { type Pay, payFor } from '../work-done/wages'
import { workMovesOf } from '../work-done/work-moves'
import { type Priced, replacePrices } from './former-prices'
import { dropLog, keepLog, PROCESS_LOGS } from './process-logs'

interface Change {
  /** The routing whose steps have these rates, and its product; none for the library of operations. */
  rt?: string
  prod?: string
  before: readonly Priced[]
  now: readonly Priced[]
}

const rateOf = ({ rate, wage }: Priced) => rate || wage

/** Asks where one of the former rates has paid somebody. */
export async function correctRates(change: Acting, { rt = '', prod = '标准工序', before, now }: Change) {
  const changed = before.filter((each) =>
    now.some((other) => other.id === each.id && rateOf(other) !== rateOf(each)),
  )
  const isPaidBy = (log: ProcessLog) => (each: Priced) =>
    (rt ? log.rt === rt && log.stepId === each.id : log.step === each.name) &&
    (log.unset ? !rateOf(each) : log.rate === rateOf(each))
  const logs = changed.length ? await paidLately(change) : []
  const paid = logs.filter((log) => changed.some(isPaidBy(log)))
  const promised = changed.length ? await promisedAt(change, changed) : []
  const reports = paid.length + promised.length
  const what = [prod, ...changed.map(({ name }) => name)].join(' ')
  if (!reports || !(await wasMistyped(change, { what, used: `${reports} 条报工` }))) return
  await replacePrices(change, rt, changed, now)
  for (const log of paid) await payAnew(change, log)
  for (const { id } of promised)
    await change.sql`update prod_reports set pay = '' where company = ${change.session.company} and id = ${id}`
}

/** What waits for its confirmation is to be paid by the rate of its day. Without a promise, that is looked up then. */
async function promisedAt({ sql, session }: InCompany, changed: readonly Priced[]) {
  const waiting = await sql<{
    id: number
    name: string
    pay: string
  }>`select id, op_name as name, pay from prod_reports
    where company = ${session.company} and status in ${states(REPORT_STATES, 'waiting')} and pay <> ''`
  return waiting.filter(({ name, pay }) => {
    const { rate, unset }: Pay = JSON.parse(pay)
    return changed.some((each) => each.name === name && (unset ? !rateOf(each) : rateOf(each) === rate))
  })
}

/** This month and last. Whoever was paid wrongly notices by payday. */
async function paidLately(reading: InCompany) {
  const months = [monthBefore(thisMonth()), thisMonth()]
  const logs = await Promise.all(months.map((during) => PROCESS_LOGS.all(reading, { during })))
  return logs.flat().filter(({ worker }) => worker)
}

/** The report stays as it is, but for its pay. */
async function payAnew(change: InCompany, log: ProcessLog) {
  const { no, rt, stepId, step: name, unit, qty, date: day, order = log.wo } = log
  const { op: id = 0, worked: hours } = (await workMovesOf(change, no)) ?? {}
  const op = (await eitherWorkOrder(change, order))?.ops.find((each) => each.id === id)
  const pay = await payFor(change, { at: await stepAt(change, rt, stepId), op, name, unit, qty, hours, day })
  await payOnOrder(change, order, { op: id, step: name, wage: round(pay.wage - log.wage), hours: 0 })
  await dropLog(change, log, { keepsPlace: true })
  await keepLog(change, { ...log, unset: undefined, ...pay }, no)
}
