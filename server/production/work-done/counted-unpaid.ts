/**
 * A leader's 整单报工 counts pieces on the work order, but pays nobody. When their worker reports them, they are paid, and only
 * the others move on: after 整单报工 of 40, a worker who reports 60 is paid for 60, and the order goes from 40 to 60.
 */
import type { Stored } from '../../../api/records'
import { sum } from '../../../api/money'
import { stepCode } from '../../../api/production/floor/step-codes'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { InCompany } from '../../base/lists'
import type { Booker } from '../../warehouse/stock/stock'
import { NOBODY, paidAt, piecesOf } from '../orders/at-step'
import { WHOLE_ORDER } from './daily-output'
import { isSameBatch } from './same-question'
import { PROCESS_LOGS } from '../structure/process-logs'
import { type Entered, isAtEnd, type Target } from './target'

type OnOrder = Target & { order: Stored<'workOrders'> }

/** How many of the entered pieces are only paid, as their work order has counted them. */
export async function countedUnpaid(change: Booker, { order, ...place }: Target, entered: Entered) {
  const { qty, corrects } = entered
  const found = order && qty && (await unpaidOn(change, { ...place, order }, entered))
  if (!found) return undefined
  const { report, unpaid } = found
  const onOrder = Math.max(0, Math.min(unpaid, qty))
  const isKnown = corrects
    ? corrects.known
    : onOrder && (await isSameBatch(change, [report], { ...entered, unit: report.unit }))
  if (!isKnown) return undefined
  // A report on the whole order doesn't count in the day's sums of the steps before the last.
  return { onOrder, atStep: isAtEnd(order, place) || report.step !== WHOLE_ORDER ? onOrder : 0 }
}

/** The newest report without a worker that has counted pieces at this step of the work order, and how many nobody was paid for. */
async function unpaidOn(reading: InCompany, { order, key, ...place }: OnOrder, { corrects, unit }: Entered) {
  const all = await PROCESS_LOGS.all(reading, { of: order.no })
  const end = all.findIndex(({ no }) => no === corrects?.no)
  const logs = all.slice(0, end < 0 ? undefined : end).filter((log) => log.qty && speaksOf(log, key))
  const report = logs.findLast((log) => log.by === NOBODY)
  if (!report) return undefined
  // A corrected report knows only what was counted before it.
  const counted = ({ known, ...log }: ProcessLog) =>
    log.by === NOBODY ? piecesOf([log], unit, place.at) : -(known?.onOrder ?? 0)
  const most = end < 0 ? Infinity : sum(logs, counted)
  const { unpaid } = await paidAt(reading, order, { ...place, name: place.name || WHOLE_ORDER })
  // Where the units can't be converted, nobody knows.
  return unpaid < Infinity ? { report, unpaid: Math.min(unpaid, most) } : undefined
}

/** Whether a report on a work order speaks of this step, alone or with all others. */
export const speaksOf = ({ rt, stepId, step }: ProcessLog, key: string) =>
  step === WHOLE_ORDER || key === (stepId ? stepCode(rt, { id: stepId }) : step)
