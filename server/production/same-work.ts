/** Whether somebody else has reported the same pieces. */
import type { Stored } from '../../api/lists'
import { sum } from '../../api/money'
import { bareName } from '../../api/names'
import { figureText } from '../../api/numbers'
import { userOf } from '../../api/production/floor/crews'
import type { Worker } from '../../api/production/floor/steps'
import type { ProcessLog } from '../../api/production/structure/process-logs'
import { operationsAt, stepUnit, inStepUnit } from '../../api/production/structure/routing-rules'
import { shortTime } from '../../api/times'
import type { InCompany } from '../base/lists'
import { type Entry, isSame } from '../base/twins'
import { memberById } from '../org/people'
import type { Booker } from '../warehouse/stock'
import { type AtStep, isLoggedAt, type Meant, NOBODY, onlyOrderAt, piecesOf } from './orders/at-step'
import { chainedOf, eitherWorkOrder } from './orders/chained'
import { workOrderOf } from './orders/records'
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
  { at, name, wo }: Target,
  { by, day, qty, unit, filedBy, isRest, goesOn }: Entered,
) {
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
  const logs = []
  for (const log of ofWorker) if (!(await isOfOther(change, log, wo))) logs.push(log)
  const others = logs.filter((log) => !isOwn(log))
  const last = others.at(-1)
  if (!last || piecesOf(logs.filter(isOwn), unit) + qty > piecesOf(others, unit)) return undefined

  const filer = last.filedBy === userOf(by) ? undefined : await memberById(change, last.filedBy)
  const who = filer ? `${bareName(filer.name)} 已为 ${by.name} 报过` : `${by.name} 已报过`
  const where = [last.no, last.order ?? last.wo, last.at && shortTime(last.at)].filter(
    (each) => each && each !== '—',
  )
  const label = `${last.step} ${figureText(last.qty)}${last.unit}（${where.join('，')}）`
  const found = { id: `work ${last.no}`, question: `${who} ${label}。是同一批吗？` }
  return (await isSame(change, goesOn ? found : { ...found, drops: true })) ? last : undefined
}

/** Whether both are known to be for different work orders: then they are different pieces. */
async function isOfOther(reading: InCompany, { order, wo }: ProcessLog, no: string | undefined) {
  const own = order ?? wo
  return no !== undefined && own !== no && (await eitherWorkOrder(reading, own)) !== undefined
}
