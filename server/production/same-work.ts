/** Whether somebody else has reported the same pieces. */
import type { Stored } from '../../api/lists'
import { round, sum, takenInTurn } from '../../api/money'
import { bareName } from '../../api/names'
import { figureText } from '../../api/numbers'
import { userOf } from '../../api/production/floor/crews'
import { stepCode } from '../../api/production/floor/step-codes'
import type { Worker } from '../../api/production/floor/steps'
import type { Known, ProcessLog, Teller } from '../../api/production/structure/process-logs'
import type { StepInput } from '../../api/production/structure/routings'
import { shortTime } from '../../api/times'
import type { InCompany } from '../base/lists'
import { type Entry, isSame, isToldApart } from '../base/twins'
import { memberById } from '../org/people'
import type { Booker } from '../warehouse/stock'
import {
  allOrdersAt,
  type AtStep,
  isOpenHere,
  NOBODY,
  onlyOrderAt,
  orderNamed,
  ordersAt,
  paidAt,
  piecesOf,
} from './orders/at-step'
import { eitherWorkOrder } from './orders/chained'
import { payOnOrder } from './orders/progress'
import { WHOLE_ORDER } from './output'
import { untaken } from './same-material'
import { dropLog, keepLog, PROCESS_LOGS } from './structure/process-logs'
import { payFor } from './wages'
import { reportedLately, toldMost, toldOf, untold } from './told'
import { type Entered, isAtEnd, type Target } from './work-target'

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
  const { order, wo: no } =
    wo === undefined ? await onlyOrderAt(change, at) : wo ? await orderNamed(change, wo) : {}
  const isPaid = order && !(await paidAt(change, order, { at })).room
  return PROCESS_LOGS.sameSince(change, (log) => {
    const { qty, unit, by } = log
    if (!isHere(log) || (no && (log.order ?? log.wo) !== no)) return undefined
    const isTheirs = worker.id ? log.worker === worker.id : by === worker.name
    const label = `${log.no}（${by} ${qty}${unit}）`
    if (isTheirs || by === NOBODY) return `这道工序刚有人报过工：${label}`
    return isPaid && `工单 ${order.no} 的这道工序已报满：${label}`
  })
}

type Order = Stored<'workOrders'>
type Entering = Booker & { entry?: Entry }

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
export const reportedBefore = async (change: Entering, target: Target, entered: Entered) =>
  (await sameWork(change, target, entered)) ?? madeByOthers(change, target, entered)

/**
 * What was dispatched for a work order may have been made by colleagues, so whoever reports more on the dispatch than the order
 * needs is asked whether those pieces are the same.
 */
async function madeByOthers(change: Entering, { order, at }: Target, entered: Entered) {
  const { by, qty, dispatch } = entered
  if (!by || !order || !at || !dispatch) return undefined
  const { logs, room } = await paidAt(change, order, { at })
  const others = logs.filter(({ wo }) => wo !== dispatch.no)
  const log = others.at(-1)
  const same = round(qty - room, 6)
  const isSame = log && same > 0 && (await isReported(change, others, questionOf(entered, same)))
  return isSame ? ({ log, qty: same, within: { [log.no]: same } } as Earlier) : undefined
}

/**
 * The pieces that other people, or other screens, have reported, and of which this one hasn't told yet: the user is asked
 * whether they are among the new ones. It doesn't matter in which portions and on which of the last days either tells of them.
 */
async function sameWork(change: Entering, target: Target, entered: Entered): Promise<Earlier | undefined> {
  if (!change.entry || !entered.qty) return undefined
  const { by, qty, unit, filedBy, named = [] } = entered
  const teller = { filedBy, road: change.entry.road }
  const others = await untoldBy(teller, change, target, entered)
  const known = others.map((log) => piecesOf([log], unit))
  const taken = takenInTurn(qty, known)
  const parts = others.flatMap((log, at) =>
    taken[at] ? [{ log, qty: (log.qty * taken[at]) / known[at]!, taken: taken[at] }] : [],
  )
  if (!parts.length) return undefined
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
  const same = sum(taken)
  const undrawn = await untaken(change, named, parts)
  const { drops, ...question } = questionOf(entered, same)
  if (!(await isReported(change, others, { ...question, drops: drops && !undrawn.length, note })))
    return undefined
  await note(change)
  const within = Object.fromEntries(parts.map(({ log, taken }) => [log.no, taken]))
  return { log: others.at(-1)!, qty: same, within, named: undrawn }
}

/** What was reported lately, as far as this teller hasn't told of it. */
async function untoldBy(teller: Teller, change: Entering, target: Target, { by, dispatch }: Entered) {
  // What nobody has reported on a dispatch is other work than what has counted on one.
  const isRest = dispatch?.of === 'step'
  const others: ProcessLog[] = []
  for (const log of (await likelyLogs(change, target, by)).toReversed()) {
    const qty = untold(log, teller)
    if (!qty || (isRest && log.dispatch) || (await isOfOther(change, log, target, isRest))) continue
    if (await isToldApart(change, idOf(log, teller.filedBy))) break
    others.unshift({ ...log, qty })
  }
  return others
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
  { order, wo: own }: ProcessLog,
  { at, wo }: Target,
  isDispatched: boolean,
) {
  const other = order ?? own
  if (wo === undefined || other === wo) return false
  if (!at || isDispatched) return (await eitherWorkOrder(reading, other)) !== undefined
  return (await allOrdersAt(reading, at)).some((offered) => offered.wo === other)
}

/**
 * The number of another work order on which a report without a worker had counted these pieces, and nobody was paid for them:
 * once that order is full, forms propose the next one.
 */
export async function countedElsewhere(change: Entering, target: Target, { qty }: Entered) {
  const { order, at } = target
  if (!change.entry || !at || !order) return undefined
  const countedOn = async (order: Order) => {
    const found = await unpaidOn(change, { ...target, order })
    return found && found.unpaid >= qty ? found.report : undefined
  }
  // What its own order has counted comes first.
  if (await countedOn(order)) return undefined
  for (const { order: other, isKnown } of await ordersAt(change, at)) {
    // One that takes pieces still was there to be chosen.
    const report = isKnown && !isOpenHere(other, at) ? await countedOn(other) : undefined
    if (report && (await isReported(change, [report]))) return other.no
  }
  return undefined
}

/**
 * How many of these pieces stand on their work order already, by a report that has paid nobody, such as one on the whole
 * order. They are paid, and only the others move on.
 */
export async function countedUnpaid(
  change: Entering,
  target: Target,
  { qty, corrects }: Entered,
): Promise<Known | undefined> {
  const { order } = target
  const found = order && qty && (await unpaidOn(change, { ...target, order }))
  if (!found) return undefined
  const { report, unpaid } = found
  // What such a report has told of later, it hasn't counted.
  const told = corrects ? toldMost(corrects, 'unpaid') : 0
  const counted = Math.min(unpaid, round(qty - told, 6))
  const isSame = corrects?.known || (counted > 0 && (told > 0 || (await isReported(change, [report]))))
  if (!isSame) return undefined
  const onOrder = Math.max(0, counted)
  // A report on the whole order doesn't count in the day's sums of the steps before the last.
  return { onOrder, atStep: isAtEnd(order, target) || report.step !== WHOLE_ORDER ? onOrder : 0 }
}

/** The newest report without a worker that has counted pieces at this step of the work order, and how many nobody was paid for. */
async function unpaidOn(reading: InCompany, { order, key, ...place }: Target & { order: Order }) {
  const report = (await PROCESS_LOGS.all(reading, { of: order.no })).findLast(
    (log) => log.by === NOBODY && (log.step === WHOLE_ORDER || keyOf(log) === key),
  )
  if (!report) return undefined
  const { unpaid } = await paidAt(reading, order, { ...place, name: place.name || WHOLE_ORDER })
  // Where the units can't be converted, nobody knows.
  return unpaid < Infinity ? { report, unpaid } : undefined
}

const keyOf = ({ rt, stepId, step }: ProcessLog) => (stepId ? stepCode(rt, { id: stepId }) : step)

/** Who says that it is another batch speaks for themselves: a colleague may still enter the same. */
const idOf = ({ no }: ProcessLog, teller: number) => `work ${no} ${teller}`

interface Question {
  unit?: string
  /** So many of the new pieces count all the same. */
  rest?: number
  /** Whose report is entered, where that isn't the caller's. */
  teller?: number
  /** Nothing is booked then. */
  drops?: boolean
  note?: (change: Pick<Booker, 'sql'>) => Promise<unknown>
}

/**
 * What is asked where so many of the pieces are known. Where all are, nothing is left to be booked, but a worker's report is
 * turned down, and a dispatch is closed.
 */
function questionOf({ qty, unit, filedBy, dispatch, report }: Entered, same: number): Question {
  const rest = round(qty - same, 6)
  return { unit, rest, teller: filedBy, drops: !rest && dispatch?.of !== 'step' && report === undefined }
}

/** Asks whether the pieces of earlier reports are those, or among those, that are entered now. */
async function isReported(
  change: Entering,
  logs: readonly ProcessLog[],
  { unit = logs.at(-1)!.unit, rest = 0, teller = change.session.user, drops, note }: Question = {},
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
