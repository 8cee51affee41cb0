/** Whether somebody else has reported the same pieces. */
import type { Stored } from '../../api/lists'
import { round, sum, takenInTurn } from '../../api/money'
import { bareName } from '../../api/names'
import { figureText } from '../../api/numbers'
import { userOf } from '../../api/production/floor/crews'
import { stepCode } from '../../api/production/floor/step-codes'
import type { Worker } from '../../api/production/floor/steps'
import type { ProcessLog } from '../../api/production/structure/process-logs'
import { operationsAt, stepUnit, inStepUnit } from '../../api/production/structure/routing-rules'
import type { StepInput } from '../../api/production/structure/routings'
import { shortTime } from '../../api/times'
import type { InCompany } from '../base/lists'
import { type Entry, isSame, isToldApart } from '../base/twins'
import { memberById } from '../org/people'
import type { Booker } from '../warehouse/stock'
import {
  type AtStep,
  isLoggedAt,
  isOpenHere,
  NOBODY,
  onlyOrderAt,
  orderNamed,
  ordersAt,
  piecesOf,
  unpaidAt,
} from './orders/at-step'
import { chainedAt, eitherWorkOrder } from './orders/chained'
import { payOnOrder } from './orders/progress'
import { WHOLE_ORDER } from './output'
import { untaken } from './same-material'
import { dropLog, keepLog, PROCESS_LOGS } from './structure/process-logs'
import { payFor } from './wages'
import { reportedLately, toldMost, toldOf, untold } from './told'
import type { Named, Target } from './work-target'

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
  const isHere = ({ rt, stepId, qty }: ProcessLog) =>
    rt === at.routing.code && stepId === at.step.id && qty > 0
  // Where nobody has reported meanwhile, as is usual, it doesn't matter which work order is meant.
  const since = await PROCESS_LOGS.sameSince(change, (log) => isHere(log) && log.no)
  if (!since.why) return since
  const { order, chained } =
    wo === undefined ? await onlyOrderAt(change, at) : wo ? await orderNamed(change, wo) : {}
  const no = order?.no ?? chained?.wo_no
  const isPaid = order && !(await paidAt(change, order, at)).room
  return PROCESS_LOGS.sameSince(change, (log) => {
    const { qty, unit, by } = log
    if (!isHere(log) || (no && (log.order ?? log.wo) !== no)) return undefined
    const isTheirs = worker.id ? log.worker === worker.id : by === worker.name
    const label = `${log.no}（${by} ${qty}${unit}）`
    if (isTheirs || by === NOBODY) return `这道工序刚有人报过工：${label}`
    return isPaid && `工单 ${order.no} 的这道工序已报满：${label}`
  })
}

/** The reports of workers at a step of the work order, and how much of its plan there they leave. */
async function paidAt(reading: InCompany, order: Stored<'workOrders'>, { routing, step }: AtStep) {
  const logs = (await PROCESS_LOGS.all(reading, { of: order.no })).filter(
    (log) => isLoggedAt(log, step) && log.by !== NOBODY,
  )
  const at = { routing, step }
  const plan = sum(operationsAt(order.ops, routing, step), ({ qty }) => qty) || order.qty
  const whole = inStepUnit(at, plan, order.unit) ?? Infinity
  return { logs, room: Math.max(0, round(whole - piecesOf(logs, stepUnit(routing, step), at), 6)) }
}

interface Entered {
  /** Whom it pays, if anybody. */
  by?: Worker
  qty: number
  unit: string
  filedBy: number
  /** On which they are reported. */
  dispatch?: Named['dispatch']
  /**
   * Where all pieces are the same, the request goes on, and turns the report down or closes the dispatch. Otherwise it
   * is dropped.
   */
  goesOn: boolean
  /** The material that the worker names. */
  inputs: readonly StepInput[]
}

/** So many of the entered pieces stand in earlier reports already. */
export interface Earlier {
  /** The newest of them. */
  log: ProcessLog
  qty: number
  within: Record<string, number>
  /** What those reports haven't taken of the material that the worker names. */
  named?: StepInput[]
}

/** The earlier reports that tell of the same pieces, or of some of them. Whoever enters them is asked. */
export async function reportedBefore(
  change: Booker & { entry?: Entry },
  target: Target,
  entered: Entered,
): Promise<Earlier | undefined> {
  return (await sameWork(change, target, entered)) ?? madeByOthers(change, target, entered)
}

/**
 * What was dispatched for a work order may have been made by colleagues, so whoever reports more on the dispatch than the order
 * needs is asked whether those pieces are the same.
 */
async function madeByOthers(
  change: Booker & { entry?: Entry },
  { order, at }: Target,
  { by, qty, unit, goesOn, dispatch }: Entered,
): Promise<Earlier | undefined> {
  if (!by || !order || !at || !dispatch) return undefined
  const { logs, room } = await paidAt(change, order, at)
  const others = logs.filter(({ wo }) => wo !== dispatch.no)
  const newest = others.at(-1)
  const drops = !room && !goesOn
  if (room >= qty || !newest || !(await isReported(change, others, { unit, rest: room, drops })))
    return undefined
  const same = round(qty - room, 6)
  return { log: newest, qty: same, within: { [newest.no]: same } }
}

/**
 * The pieces that other people, or other screens, have reported, and of which this one hasn't told yet: the user is asked
 * whether they are among the new ones. It doesn't matter in which portions and on which of the last days either tells of them.
 */
async function sameWork(
  change: Booker & { entry?: Entry },
  target: Target,
  entered: Entered,
): Promise<Earlier | undefined> {
  const { by, qty, filedBy, dispatch } = entered
  if (!change.entry || !qty) return undefined
  const { road } = change.entry
  // What nobody has reported on a dispatch is other work than what has counted on one.
  const isRest = dispatch?.of === 'step'
  const others: ProcessLog[] = []
  for (const log of (await likelyLogs(change, target, by)).toReversed()) {
    if (!untold(log, { filedBy, road }) || (isRest && log.dispatch)) continue
    if (await isOfOther(change, log, target, isRest)) continue
    if (await isToldApart(change, idOf(log, filedBy))) break
    others.unshift(log)
  }
  return others.length ? askWhether(change, target, others, entered) : undefined
}

/** What was reported lately for the same worker. Whoever pays nobody speaks of all that was made for the order. */
async function likelyLogs(reading: InCompany, { order, key }: Target, by?: Worker): Promise<ProcessLog[]> {
  if (by) return by.id ? reportedLately(reading, { step: key, worker: by.id }) : []
  const logs = order ? await PROCESS_LOGS.all(reading, { of: order.no }) : []
  // What a report without a worker had counted before stands there.
  return logs
    .filter((log) => log.step === WHOLE_ORDER || keyOf(log) === key)
    .map((log) => ({ ...log, qty: round(log.qty - (log.known?.onOrder ?? 0), 6) }))
}

/** Asks whether these pieces are among the new ones, and notes it. */
async function askWhether(
  change: Booker & { entry?: Entry },
  target: Target,
  logs: readonly ProcessLog[],
  { by, qty, unit, filedBy, goesOn, inputs }: Entered,
): Promise<Earlier | undefined> {
  const teller = { filedBy, road: change.entry?.road }
  const others = logs.map((log) => ({ ...log, qty: untold(log, teller) }))
  const same = Math.min(qty, piecesOf(others, unit))
  const known = others.map((log) => piecesOf([log], unit))
  const taken = takenInTurn(same, known)
  const parts = others.flatMap((log, at) =>
    taken[at] ? [{ log, qty: (log.qty * taken[at]) / known[at]!, taken: taken[at] }] : [],
  )
  async function note({ sql }: Pick<Booker, 'sql'>) {
    const own = { ...change, sql }
    for (const { log, qty, taken } of parts) {
      const found = (await PROCESS_LOGS.get(own, log.no))!
      const told = toldOf(found, { ...teller, qty, isUnpaid: by ? undefined : true })
      await PROCESS_LOGS.put(own, told)
      const fresh = round(toldMost(told) - toldMost(found), 6)
      if (fresh && log.unset && log.step === WHOLE_ORDER)
        await payAtStep(own, target, told, { qty: fresh, taken: (taken * fresh) / qty, unit })
    }
  }
  const named = await untaken(change, inputs, parts)
  const drops = same === qty && !goesOn && !named.length
  const asked = { unit, rest: round(qty - same, 6), teller: filedBy, drops, note }
  if (!same || !(await isReported(change, others, asked))) return undefined
  await note(change)
  const within = Object.fromEntries(parts.map(({ log, taken }) => [log.no, taken]))
  return { log: logs.at(-1)!, qty: same, within, named }
}

/**
 * Nobody sets a price for a whole order. Those of its pieces that are told of at a step as well earn what they do there: `qty`
 * in the log's unit, and `taken` in the step's.
 */
async function payAtStep(
  change: Booker,
  { at, op, name }: Target,
  log: ProcessLog,
  { qty, taken, unit }: { qty: number; taken: number; unit: string },
) {
  const pay = await payFor(change, { at, op, name, unit, qty: taken, day: log.date })
  if (pay.unset) return
  const before = await payFor(change, { name: '', unit: log.unit, qty })
  const wage = round(log.wage + pay.wage - before.wage)
  // Only what was done at one step alone can have its terms, such as time pay.
  const isAll = toldMost(log) === log.qty
  const rate = isAll && pay.mode !== '计件' ? pay.rate : round(wage / log.qty, 6)
  await dropLog(change, log, { keepsPlace: true })
  await keepLog(change, { ...log, ...(isAll && pay), rate, wage, unset: isAll ? undefined : true }, log.no)
  await payOnOrder(change, log.order ?? log.wo, { op: 0, wage: round(wage - log.wage), hours: 0 })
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
 * The number of another work order on which a report without a worker had counted these pieces, and nobody was paid for them:
 * once that order is full, forms propose the next one.
 */
export async function countedElsewhere(
  change: Booker & { entry?: Entry },
  { order, at, name, key }: Target,
  { qty, unit }: Pick<Entered, 'qty' | 'unit'>,
) {
  if (!change.entry || !at || !order) return undefined
  async function unpaidOn(other: Stored<'workOrders'>) {
    const report = await unpaidReport(change, other.no, key)
    const unpaid = report ? await unpaidAt(change, other, { at, name }, unit) : 0
    return unpaid >= qty && unpaid < Infinity ? report : undefined
  }
  // What its own order has counted comes first.
  if (await unpaidOn(order)) return undefined
  for (const { order: other, isKnown } of await ordersAt(change, at)) {
    // One that takes pieces still was there to be chosen.
    const report = isKnown && !isOpenHere(other, at) ? await unpaidOn(other) : undefined
    if (report && (await isReported(change, [report], { unit: report.unit }))) return other.no
  }
  return undefined
}

/** The newest report without a worker that has counted pieces at this step of the work order. */
const unpaidReport = async (reading: InCompany, no: string, key: string) =>
  (await PROCESS_LOGS.all(reading, { of: no })).findLast(
    (log) => log.by === NOBODY && (log.step === WHOLE_ORDER || keyOf(log) === key),
  )

/**
 * How many of these pieces stand on their work order already, by a `report` that has paid nobody, such as one on the whole
 * order. They are paid, and only the others move on.
 */
export async function countedUnpaid(
  change: Booker & { entry?: Entry },
  { order, op, at, name, key }: Target,
  { qty, unit, corrects }: Pick<Entered, 'qty' | 'unit'> & { corrects?: ProcessLog },
): Promise<{ report: ProcessLog; qty: number } | undefined> {
  if (!order || !qty) return undefined
  const found = await unpaidReport(change, order.no, key)
  const unpaid = found ? await unpaidAt(change, order, { op, at, name: name || WHOLE_ORDER }, unit) : 0
  if (!found || unpaid === Infinity) return undefined
  // What such a report has told of later, it hasn't counted.
  const told = corrects ? toldMost(corrects, 'unpaid') : 0
  const counted = Math.min(unpaid, round(qty - told, 6))
  const isSame =
    corrects?.known ||
    (counted > 0 && (told > 0 || (await isReported(change, [found], { unit: found.unit }))))
  return isSame ? { report: found, qty: Math.max(0, counted) } : undefined
}

const keyOf = ({ rt, stepId, step }: ProcessLog) => (stepId ? stepCode(rt, { id: stepId }) : step)

/** Who says that it is another batch speaks for themselves: a colleague may still enter the same. */
const idOf = ({ no }: ProcessLog, teller: number) => `work ${no} ${teller}`

interface Asked {
  unit: string
  /** So many of the new pieces count all the same. */
  rest?: number
  /** Whose report is entered, where that isn't the caller's. */
  teller?: number
  /** Nothing is booked then. */
  drops?: boolean
  note?: (change: Pick<Booker, 'sql'>) => Promise<unknown>
}

/** Asks whether the pieces of earlier reports are those, or among those, that are entered now. */
async function isReported(
  change: Booker & { entry?: Entry },
  logs: readonly ProcessLog[],
  { unit, rest = 0, teller = change.session.user, drops, note }: Asked,
) {
  const newest = logs.at(-1)!
  const { no, by, worker, filedBy, step, at } = newest
  const filer =
    worker && filedBy === userOf({ id: worker, name: by }) ? undefined : await memberById(change, filedBy)
  const name = filer && bareName(filer.name)
  const who = !worker && name ? `${name} 已报过` : name ? `${name} 已为 ${by} 报过` : `${by} 已报过`
  const number = logs.length > 1 ? `${no} 等 ${logs.length} 次` : no
  const where = [number, newest.order ?? newest.wo, at && shortTime(at)].filter(
    (each) => each && each !== '—',
  )
  const known = piecesOf(logs, unit)
  const label = `${step} ${figureText(known || newest.qty)}${known ? unit : newest.unit}（${where.join('，')}）`
  const more = rest ? `\n是的话，只计多出的 ${figureText(rest)}${unit}` : ''
  const question = `${who} ${label}。是同一批吗？${more}`
  return isSame(change, { id: idOf(newest, teller), question, ...(drops && { drops, note }) })
}
