/**
 * A leader's 整单报工 counts pieces on the work order, but pays nobody. When their worker reports them, they are paid, and only
 * the others move on: after 整单报工 of 40, a worker who reports 60 is paid for 60, and the order goes from 40 to 60.
 */
import type { Stored } from '../../../api/records'
import { round } from '../../../api/money'
import { stepCode } from '../../../api/production/floor/step-codes'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { InCompany } from '../../base/lists'
import type { Booker } from '../../warehouse/stock/stock'
import { isOpenHere, NOBODY, ordersAt, paidAt } from '../orders/at-step'
import { WHOLE_ORDER } from './daily-output'
import { isSameBatch } from './same-question'
import { PROCESS_LOGS } from '../structure/process-logs'
import { mostTold } from './told-by-others'
import { type Entered, isAtEnd, type Target } from './target'

type OnOrder = Target & { order: Stored<'workOrders'> }

/** How many of the entered pieces are only paid, as their work order has counted them. */
export async function countedUnpaid(change: Booker, { order, ...place }: Target, entered: Entered) {
  const { qty, corrects } = entered
  const found = order && qty && (await unpaidOn(change, { ...place, order }))
  if (!found) return undefined
  const { report, unpaid } = found
  // Pieces that such a report has told of later were counted by the worker's.
  const told = mostTold(corrects?.told?.filter(({ isUnpaid }) => isUnpaid))
  const counted = Math.min(unpaid, round(qty - told, 6))
  const isKnown = corrects?.known || (counted > 0 && (told > 0 || (await isTheSame(change, report, entered))))
  if (!isKnown) return undefined
  const onOrder = Math.max(0, counted)
  // A report on the whole order doesn't count in the day's sums of the steps before the last.
  return { onOrder, atStep: isAtEnd(order, place) || report.step !== WHOLE_ORDER ? onOrder : 0 }
}

/**
 * The number of another work order that has counted all of them, and where they are to be paid: once that order is full, forms
 * propose the next one.
 */
export async function countedElsewhere(change: Booker, target: Target, entered: Entered) {
  const { order: own, at } = target
  if (!change.entry || !at || !own) return undefined
  const reportOn = async (order: OnOrder['order']) => {
    const found = await unpaidOn(change, { ...target, order })
    return found && found.unpaid >= entered.qty ? found.report : undefined
  }
  // What its own order has counted comes first.
  if (await reportOn(own)) return undefined
  for (const { order, isKnown } of await ordersAt(change, at)) {
    // One that takes pieces still was there to be chosen.
    const report = isKnown && !isOpenHere(order, at) ? await reportOn(order) : undefined
    if (report && (await isTheSame(change, report, entered))) return order.no
  }
  return undefined
}

/** The newest report without a worker that has counted pieces at this step of the work order, and how many nobody was paid for. */
async function unpaidOn(reading: InCompany, { order, key, ...place }: OnOrder) {
  const report = (await PROCESS_LOGS.all(reading, { of: order.no })).findLast(
    (log) => log.by === NOBODY && speaksOf(log, key),
  )
  if (!report) return undefined
  const { unpaid } = await paidAt(reading, order, { ...place, name: place.name || WHOLE_ORDER })
  // Where the units can't be converted, nobody knows.
  return unpaid < Infinity ? { report, unpaid } : undefined
}

const isTheSame = (change: Booker, report: ProcessLog, { filedBy }: Entered) =>
  isSameBatch(change, [report], { filedBy, unit: report.unit })

/** Whether a report on a work order speaks of this step, alone or with all others. */
export const speaksOf = ({ rt, stepId, step }: ProcessLog, key: string) =>
  step === WHOLE_ORDER || key === (stepId ? stepCode(rt, { id: stepId }) : step)
