/**
 * The terms of a step's pay were mistyped: its rate, its unit, whether it pays by the piece or by the hour, or its standard hours. Whoever
 * was paid by them is paid anew, as if the right ones had always stood there.
 */
import { round } from '../../../api/money'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import { REPORT_STATES } from '../../../api/production/states'
import { dayText, monthBefore, thisMonth } from '../../../api/times'
import { states } from '../../base/database'
import type { Acting, InCompany } from '../../base/lists'
import { wasMistyped } from '../../base/mistyped'
import { costMade } from '../../finance/ledger/later-costs'
import { stepAt } from '../orders/at-step'
import { eitherWorkOrder } from '../orders/chained'
import { payOnOrder } from '../orders/progress'
import { type Pay, payFor } from '../work-done/wages'
import { workMovesOf } from '../work-done/work-moves'
import { isLower, keepPromises, type Priced, rateOf, replacePrices } from './former-prices'
import { dropLog, keepLog, PROCESS_LOGS } from './process-logs'

interface Change {
  /** The routing whose steps have these rates, and its product; none for the library of operations. */
  rt?: string
  prod?: string
  before: readonly Priced[]
  now: readonly Priced[]
}

/** Asks where somebody was paid by one of the former terms. */
export async function correctRates(change: Acting, { rt = '', prod = '标准工序', before, now }: Change) {
  const changed = before.flatMap((each) => {
    const other = now.find(({ id }) => id === each.id)
    const figure = other && changedTerm(each, other)
    return figure ? { ...each, figure, isLowered: isLower(other, each) } : []
  })
  const [first] = changed
  if (!first) return
  const paid: { log: ProcessLog; isLowered: boolean }[] = []
  for (const log of await paidLately(change)) {
    const at = changed.find((each) => (rt ? log.rt === rt && log.stepId === each.id : log.step === each.name))
    if (!at || !isPaidBy(log, at)) continue
    // Standard hours stand for those that nobody has told.
    const { worked } = at.figure === '标准工时' ? ((await workMovesOf(change, log.no)) ?? {}) : {}
    if (!worked) paid.push({ log, isLowered: at.isLowered })
  }
  const promised = await promisedAt(change, changed)
  const used = `${paid.length + promised.length} 条报工`
  const what = [prod, ...changed.map(({ name }) => name)].join(' ')
  if (!(paid.length + promised.length)) return
  const lowered = changed.filter(({ isLowered }) => isLowered)
  const since =
    lowered.length === changed.length ? '从明天起' : lowered.length ? '从今天起，降价的从明天起' : undefined
  const hasNeverHeld = await wasMistyped(change, { what, used, figure: first.figure, since })
  if (hasNeverHeld) await replacePrices(change, rt, changed, now)
  else await keepPromises(change, rt, before, now)
  // From today on means all day.
  const isDue = (day: string, isLowered: boolean) => hasNeverHeld || (day >= dayText() && !isLowered)
  for (const { log, isLowered } of paid) if (isDue(log.date, isLowered)) await payAnew(change, log)
  for (const { id, day, isLowered } of promised)
    if (isDue(day, isLowered))
      await change.sql`update prod_reports set pay = '' where company = ${change.session.company} and id = ${id}`
}

/** What work is paid by otherwise than before, if anything. */
function changedTerm(was: Priced, now: Priced) {
  if (was.mode !== now.mode || was.wage_type !== now.wage_type) return '计价方式'
  if (rateOf(was) !== rateOf(now) || was.unpaid !== now.unpaid || was.unit !== now.unit) return '单价'
  return was.mode !== '计件' && was.stdH !== now.stdH ? '标准工时' : undefined
}

const isPaidBy = ({ rate, unset }: Pick<Pay, 'rate' | 'unset'>, each: Priced) =>
  unset ? !rateOf(each) : rate === rateOf(each)

/** What waits for its confirmation is to be paid by the rate of its day. Without a promise, that is looked up then. */
async function promisedAt(
  { sql, session }: InCompany,
  changed: readonly (Priced & { isLowered: boolean })[],
) {
  const waiting = await sql<{
    id: number
    name: string
    day: string
    pay: string
  }>`select id, op_name as name, wd as day, pay from prod_reports
    where company = ${session.company} and status in ${states(REPORT_STATES, 'waiting')} and pay <> ''`
  return waiting.flatMap(({ id, name, day, pay }) => {
    const promise: Pay = JSON.parse(pay)
    const at = changed.find((each) => each.name === name && isPaidBy(promise, each))
    return at ? { id, day, isLowered: at.isLowered } : []
  })
}

/** This month and last. Whoever was paid wrongly notices by payday. */
async function paidLately(reading: InCompany) {
  const months = [monthBefore(thisMonth()), thisMonth()]
  const logs = await Promise.all(months.map((during) => PROCESS_LOGS.all(reading, { during })))
  return logs.flat().filter(({ worker }) => worker)
}

/** The report stays as it is, but for its pay. */
async function payAnew(change: Acting, log: ProcessLog) {
  const { no, rt, stepId, step: name, unit, qty, date: day, order = log.wo } = log
  const { op: id = 0, worked: hours } = (await workMovesOf(change, no)) ?? {}
  const op = (await eitherWorkOrder(change, order))?.ops.find((each) => each.id === id)
  const pay = await payFor(change, { at: await stepAt(change, rt, stepId), op, name, unit, qty, hours, day })
  const more = { op: id, step: name, wage: round(pay.wage - log.wage), hours: 0 }
  if (await payOnOrder(change, order, more)) await costMade(change, order)
  await dropLog(change, log, { keepsPlace: true })
  await keepLog(change, { ...log, unset: undefined, ...pay }, no)
}
