/** Whether somebody else has reported the same pieces. */
import type { Stored } from '../../api/lists'
import { sum } from '../../api/money'
import { bareName } from '../../api/names'
import { figureText } from '../../api/numbers'
import { userOf } from '../../api/production/floor/crews'
import { stepCode } from '../../api/production/floor/step-codes'
import type { Worker } from '../../api/production/floor/steps'
import type { ProcessLog } from '../../api/production/structure/process-logs'
import { operationsAt, stepUnit, inStepUnit } from '../../api/production/structure/routing-rules'
import { shortTime } from '../../api/times'
import type { InCompany } from '../base/lists'
import { type Entry, isSame } from '../base/twins'
import { memberById } from '../org/people'
import type { Booker } from '../warehouse/stock'
import {
  type AtStep,
  isLoggedAt,
  type Meant,
  NOBODY,
  onlyOrderAt,
  ordersAt,
  piecesOf,
  unpaidAt,
} from './orders/at-step'
import { chainedAt, chainedOf, eitherWorkOrder } from './orders/chained'
import { workOrderOf } from './orders/records'
import { WHOLE_ORDER } from './output'
import { PROCESS_LOGS } from './structure/process-logs'
import type { Target } from './work-target'

/**
 * For the `stands` of a report at a step: whether the same pieces were reported since its form was opened. Colleagues don't
 * stop each other until the work order's plan there is paid.
 */
export async function reportedSince(
  change: InCompany & { body: { wo?: string; seen: { newest: number } } },
  at: AtStep,
  worker: Worker,
) {
  const { wo } = change.body
  const isHere = ({ rt, stepId }: ProcessLog) => rt === at.routing.code && stepId === at.step.id
  // Where nobody has reported meanwhile, as is usual, it doesn't matter which work order is meant.
  const since = await PROCESS_LOGS.sameSince(change, (log) => isHere(log) && log.no)
  if (!since.why) return since
  const { order, chained } = await orderNamed(change, at, wo)
  const no = order?.no ?? chained?.wo_no
  const isPaid = order && (await isPaidAt(change, order, at))
  return PROCESS_LOGS.sameSince(change, (log) => {
    const { qty, unit, by } = log
    if (!isHere(log) || (no && (log.order ?? log.wo) !== no)) return undefined
    const isTheirs = worker.id ? log.worker === worker.id : by === worker.name
    const label = `${log.no}（${by} ${qty}${unit}）`
    if (isTheirs || by === NOBODY) return `这道工序刚有人报过工：${label}`
    return isPaid && `工单 ${order.no} 的这道工序已报满：${label}`
  })
}

async function orderNamed(reading: InCompany, at: AtStep, wo?: string): Promise<Meant> {
  if (wo === undefined) return onlyOrderAt(reading, at)
  const chained = await chainedOf(reading, wo)
  return chained ? { chained } : { order: wo ? await workOrderOf(reading, wo) : undefined }
}

async function isPaidAt(reading: InCompany, order: Stored<'workOrders'>, { routing, step }: AtStep) {
  const logs = await PROCESS_LOGS.all(reading, { of: order.no })
  const at = { routing, step }
  const plan = sum(operationsAt(order.ops, routing, step), ({ qty }) => qty) || order.qty
  const paid = logs.filter((log) => isLoggedAt(log, step) && log.by !== NOBODY)
  const whole = inStepUnit(at, plan, order.unit)
  return whole !== undefined && piecesOf(paid, stepUnit(routing, step), at) >= whole
}

interface Entered {
  by: Worker
  /** The day to which the pieces belong. */
  day: string
  qty: number
  unit: string
  filedBy: number
  /** The pieces that nobody has reported on a dispatch: those of reports that have counted on one are others. */
  isRest: boolean
  /**
   * Where the pieces are the same, the request goes on, and turns the report down or closes the dispatch. Otherwise it
   * is dropped.
   */
  goesOn: boolean
}

/**
 * An earlier report of the same pieces. The user is asked about it where other people, or other screens, have reported
 * at least as many for this worker at this step and day as this user has on this screen, the new ones included.
 */
export async function sameWork(
  change: Booker & { entry?: Entry },
  target: Target,
  { by, day, qty, unit, filedBy, isRest, goesOn }: Entered,
) {
  const { at, name } = target
  const { road } = change.entry ?? {}
  if (!road || !by.id || !name) return undefined
  const ofWorker = (await PROCESS_LOGS.all(change, { during: day })).filter(
    (log) =>
      log.worker === by.id &&
      !(isRest && log.dispatch) &&
      (!at || log.rt === at.routing.code) &&
      isLoggedAt(log, { id: at?.step.id, name }),
  )
  const isOwn = (log: ProcessLog) => log.filedBy === filedBy && log.road === road
  if (ofWorker.every(isOwn)) return undefined
  const logs: ProcessLog[] = []
  for (const log of ofWorker) if (!(await isOfOther(change, log, target, isRest))) logs.push(log)
  const others = logs.filter((log) => !isOwn(log))
  const isCovered = piecesOf(logs.filter(isOwn), unit) + qty <= piecesOf(others, unit)
  // Whoever has entered some pieces alone may find that a leader has entered the last ones.
  const since = logs.slice(logs.findLastIndex(isOwn) + 1)
  const found = isCovered ? others.at(-1) : since.findLast((log) => piecesOf([log], unit) === qty)
  return found && (await isReported(change, found, { drops: !goesOn })) ? found : undefined
}

/**
 * Whether both are surely for different work orders: then they are different pieces. Once an order is full, forms propose the
 * next one, so only an order that takes pieces still was there to be chosen. A dispatch was made for its own.
 */
async function isOfOther(
  reading: InCompany,
  { order, wo }: ProcessLog,
  { at, wo: no }: Target,
  isDispatched: boolean,
) {
  const own = order ?? wo
  if (no === undefined || own === no) return false
  const found = await eitherWorkOrder(reading, own)
  if (!found || !at || isDispatched) return found !== undefined
  const offered = [
    ...(await ordersAt(reading, at)).map((each) => each.order.no),
    ...(await chainedAt(reading, at.routing)).map((each) => each.wo_no),
  ]
  return offered.includes(own)
}

/**
 * How many of these pieces stand on their work order already, by a `report` that has paid nobody, such as one on the whole
 * order. They are paid, and only the others move on.
 */
export async function countedUnpaid(
  change: Booker & { entry?: Entry },
  { order, op, at, name, key }: Target,
  { qty, unit, isSame }: Pick<Entered, 'qty' | 'unit'> & { isSame?: boolean },
): Promise<{ report: ProcessLog; qty: number } | undefined> {
  if (!order || !name) return undefined
  const logs = await PROCESS_LOGS.all(change, { of: order.no })
  const found = logs.findLast((log) => log.by === NOBODY && (log.step === WHOLE_ORDER || keyOf(log) === key))
  const unpaid = found ? await unpaidAt(change, order, { op, at, name }, unit) : 0
  if (!found || unpaid <= 0 || unpaid === Infinity) return undefined
  return isSame || (await isReported(change, found))
    ? { report: found, qty: Math.min(qty, unpaid) }
    : undefined
}

/** Asks whoever reports pieces without a worker about those that workers have reported since the last such report. */
export async function askIfPaid(
  change: Booker & { entry?: Entry },
  { order, key }: Target,
  { qty, unit }: Pick<Entered, 'qty' | 'unit'>,
) {
  if (!order) return
  const logs = (await PROCESS_LOGS.all(change, { of: order.no })).filter(
    (log) => log.step === WHOLE_ORDER || keyOf(log) === key,
  )
  const since = newAtStep(logs.slice(logs.findLastIndex((log) => log.by === NOBODY) + 1))
  const last = since.at(-1)
  if (last && qty <= piecesOf(since, unit)) await isReported(change, last, { drops: true })
}

/** The reports without the pieces that one without a worker had counted at their step before. */
export const newAtStep = (logs: readonly ProcessLog[]) =>
  logs.map((log) => ({ ...log, qty: log.qty - (log.known?.atStep ?? 0) })).filter(({ qty }) => qty)

const keyOf = ({ rt, stepId, step }: ProcessLog) => (stepId ? stepCode(rt, { id: stepId }) : step)

/** Asks whether the pieces are those of an earlier report. */
async function isReported(change: Booker & { entry?: Entry }, log: ProcessLog, { drops = false } = {}) {
  const { no, by, worker, filedBy, step, qty, unit, at } = log
  const filer =
    worker && filedBy === userOf({ id: worker, name: by }) ? undefined : await memberById(change, filedBy)
  const name = filer && bareName(filer.name)
  const who = !worker && name ? `${name} 已报过` : name ? `${name} 已为 ${by} 报过` : `${by} 已报过`
  const where = [no, log.order ?? log.wo, at && shortTime(at)].filter((each) => each && each !== '—')
  const label = `${step} ${figureText(qty)}${unit}（${where.join('，')}）`
  const found = { id: `work ${no}`, question: `${who} ${label}。是同一批吗？` }
  return isSame(change, drops ? { ...found, drops } : found)
}
