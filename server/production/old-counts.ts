/** Completes the reports of older versions. */
import type { Counted, ProcessLog, Teller } from '../../api/production/structure/process-logs'
import { inUnit, isSameUnit } from '../../api/warehouse/units'
import type { Stored } from '../../api/lists'
import type { Upgrade } from '../base/upgrades'
import { WORKORDERS } from './orders/records'
import { PROCESS_LOGS } from './structure/process-logs'

/**
 * Whoever takes a report back has to know what it has counted on its work order. Only an order whose goods aren't all received yet
 * still moves.
 */
export const countsOfReports: Upgrade = async (change) => {
  for (const order of (await WORKORDERS.all(change)).filter(({ inDone }) => !inDone)) {
    const logs = await PROCESS_LOGS.all(change, { of: order.no })
    const counted = logs.map((log) => ({ ...log, counted: log.counted ?? countedBy(order, log) }))
    await PROCESS_LOGS.putAll(
      change,
      counted.filter((log, at) => log.counted && !logs[at]!.counted),
    )
  }
}

function countedBy(order: Stored<'workOrders'>, log: Stored<'procLogs'>): Counted | undefined {
  const { stepId, step, qty, bad, unit, finished, known, apart } = log
  if (known || apart) return undefined
  const isHere = order.ops.filter((op) => (stepId && op.step ? op.step.id === stepId : op.name === step))
  // Several may share it: the pieces count on whoever made them, and then on the others.
  const op = isHere.find(({ ownerId }) => ownerId && log.worker === `u${ownerId}`) ?? isHere[0]
  // What counted on no operation has moved the order where it finished some of it.
  if (!op && !finished && step !== '整单报工') return undefined
  // An operation with a larger plan than the order is planned in the unit of its step.
  const isOwnPlan = op && op.qty > order.qty && !isSameUnit(unit, order.unit)
  const inOrder = (pieces: number) => (isOwnPlan ? pieces : inUnit(pieces, unit, order.unit))
  const [good, spoilt] = [inOrder(qty), inOrder(bad)]
  return good === undefined || spoilt === undefined ? undefined : { op: op?.id ?? 0, good, bad: spoilt }
}

/** Reports of an older version name one teller alone. */
export const tellersOfReports: Upgrade = async (change) => {
  const logs = (await PROCESS_LOGS.all(change)) as (ProcessLog & { again?: number; toldBy?: Teller })[]
  const told = logs.flatMap(({ again, toldBy, ...log }) =>
    again && toldBy ? [{ ...log, told: [{ ...toldBy, qty: again }] }] : [],
  )
  await PROCESS_LOGS.putAll(change, told)
}
