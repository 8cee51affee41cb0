/** Whether somebody else has reported the same pieces. */
import type { Stored } from '../../api/lists'
import { round, sum } from '../../api/money'
import { bareName } from '../../api/names'
import { figureText } from '../../api/numbers'
import { userOf } from '../../api/production/floor/crews'
import { stepCode } from '../../api/production/floor/step-codes'
import type { Worker } from '../../api/production/floor/steps'
import type { ProcessLog } from '../../api/production/structure/process-logs'
import { operationsAt, stepUnit, inStepUnit } from '../../api/production/structure/routing-rules'
import type { StepInput } from '../../api/production/structure/routings'
import { DAY, dayText, instantOf, shortTime } from '../../api/times'
import type { InCompany } from '../base/lists'
import { type Entry, isSame, isToldApart } from '../base/twins'
import { memberById } from '../org/people'
import type { Booker } from '../warehouse/stock'
import {
  type AtStep,
  isLoggedAt,
  NOBODY,
  onlyOrderAt,
  orderNamed,
  ordersAt,
  piecesOf,
  unpaidAt,
} from './orders/at-step'
import { chainedAt, eitherWorkOrder } from './orders/chained'
import { WHOLE_ORDER } from './output'
import { untaken } from './same-material'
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

/**
 * What was dispatched for a work order may have been made by colleagues, so whoever reports more on the dispatch than the order
 * needs is asked whether those pieces are the same.
 */
export async function madeByOthers(
  change: Booker & { entry?: Entry },
  { order, at }: Target,
  { qty, unit, goesOn, dispatch }: Pick<Entered, 'qty' | 'unit' | 'goesOn'> & { dispatch: string },
): Promise<Known | undefined> {
  if (!order || !at) return undefined
  const { logs, room } = await paidAt(change, order, at)
  const others = logs.filter(({ wo }) => wo !== dispatch)
  const isAsked = room < qty && others.length > 0
  const drops = !room && !goesOn
  if (!isAsked || !(await isReported(change, others, { unit, rest: room, drops }))) return undefined
  return { log: others.at(-1)!, qty: round(qty - room, 6) }
}

interface Entered {
  by: Worker
  /** The day to which the pieces belong, and that of the report where it is another one, as after a night. */
  days: ReadonlySet<string>
  qty: number
  unit: string
  filedBy: number
  /** The pieces that nobody has reported on a dispatch: those of reports that have counted on one are others. */
  isRest: boolean
  /**
   * Where all pieces are the same, the request goes on, and turns the report down or closes the dispatch. Otherwise it
   * is dropped.
   */
  goesOn: boolean
  /** The material that the worker names. */
  inputs: readonly StepInput[]
}

/** So many of the entered pieces stand there already, by the newest of some earlier reports. */
export interface Known {
  log: ProcessLog
  qty: number
  /** What those reports haven't taken of the material that the worker names. */
  named?: StepInput[]
}

/** Over a weekend, the last day at a step lies so many days back. */
const LATELY = 3

/**
 * The pieces that other people, or other screens, have reported for this worker at this step, and that weren't told twice
 * yet: the user is asked whether they are among the new ones. A leader may enter a day's list the next morning, so as many
 * pieces that other people reported on the last day at the step are asked about as well.
 */
export async function sameWork(
  change: Booker & { entry?: Entry },
  target: Target,
  { by, days, qty, unit, filedBy, isRest, goesOn, inputs }: Entered,
): Promise<Known | undefined> {
  const { at, name } = target
  const { road } = change.entry ?? {}
  if (!road || !by.id || !name || !qty) return undefined
  const [first = ''] = [...days].sort()
  for (let back = 0; back <= LATELY; back++) {
    const during = back ? [dayBefore(first, back)] : [...days].sort()
    const logs = await Promise.all(during.map((day) => PROCESS_LOGS.all(change, { during: day })))
    const here = logs
      .flat()
      .filter(
        (log) =>
          log.worker === by.id &&
          !(isRest && log.dispatch) &&
          (!at || log.rt === at.routing.code) &&
          isLoggedAt(log, { id: at?.step.id, name }),
      )
    if (!here.length) continue
    const others: ProcessLog[] = []
    for (const log of here.toReversed()) {
      const isOwn = log.filedBy === filedBy && log.road === road
      if (isOwn || !toldOnce(log).qty || (await isOfOther(change, log, target, isRest))) continue
      if (await isToldApart(change, idOf(log, filedBy))) break
      others.unshift(log)
    }
    const known = others.map(toldOnce)
    const isAlike = [known, ...known.map((log) => [log])].some((logs) => piecesOf(logs, unit) === qty)
    if (others.length && (!back || isAlike))
      return askWhether(change, others, { qty, unit, filedBy, goesOn, inputs })
    if (back) return undefined
  }
  return undefined
}

const dayBefore = (day: string, back: number) => dayText(0, instantOf(day) - back * DAY)

/** The pieces of a report that nobody else has told of as well. */
const toldOnce = (log: ProcessLog) => ({ ...log, qty: round(log.qty - (log.again ?? 0), 6) })

/** Asks whether these pieces are among the new ones, and notes it. */
async function askWhether(
  change: Booker & { entry?: Entry },
  logs: readonly ProcessLog[],
  { qty, unit, filedBy: teller, goesOn, inputs }: Omit<Entered, 'by' | 'days' | 'isRest'>,
): Promise<Known | undefined> {
  const known = logs.map(toldOnce)
  const same = Math.min(qty, piecesOf(known, unit))
  let left = same
  const parts = known.flatMap((each, at) => {
    const there = piecesOf([each], unit)
    const taken = Math.min(left, there)
    left = round(left - taken, 6)
    return taken ? { log: logs[at]!, qty: (each.qty * taken) / there } : []
  })
  async function note({ sql }: Pick<Booker, 'sql'>) {
    const toldBy = { filedBy: teller, road: change.entry?.road }
    for (const { log, qty } of parts)
      await PROCESS_LOGS.put({ ...change, sql }, { ...log, again: round((log.again ?? 0) + qty, 6), toldBy })
  }
  const named = await untaken(change, inputs, parts)
  const drops = same === qty && !goesOn && !named.length
  if (!(await isReported(change, known, { unit, rest: round(qty - same, 6), teller, drops, note })))
    return undefined
  await note(change)
  return { log: logs.at(-1)!, qty: same, named }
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
  for (const { order: other, isKnown } of await ordersAt(change, at)) {
    if (!isKnown || other.no === order.no) continue
    const report = await unpaidReport(change, other.no, key)
    const unpaid = report ? await unpaidAt(change, other, { at, name }, unit) : 0
    if (unpaid >= qty && unpaid < Infinity && (await isReported(change, [report!], { unit: report!.unit })))
      return other.no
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
  { qty, unit, isSame }: Pick<Entered, 'qty' | 'unit'> & { isSame?: boolean },
): Promise<{ report: ProcessLog; qty: number } | undefined> {
  if (!order || !name || !qty) return undefined
  const found = await unpaidReport(change, order.no, key)
  const unpaid = found ? await unpaidAt(change, order, { op, at, name }, unit) : 0
  if (!found || unpaid <= 0 || unpaid === Infinity) return undefined
  return isSame || (await isReported(change, [found], { unit: found.unit }))
    ? { report: found, qty: Math.min(qty, unpaid) }
    : undefined
}

/** Asks whoever reports pieces without a worker about those that workers have reported since the last such report. */
export async function askIfPaid(
  change: Booker & { entry?: Entry },
  { order, key }: Target,
  { qty, unit }: Pick<Entered, 'qty' | 'unit'>,
): Promise<Known | undefined> {
  if (!order) return undefined
  const logs = (await PROCESS_LOGS.all(change, { of: order.no })).filter(
    (log) => log.step === WHOLE_ORDER || keyOf(log) === key,
  )
  const since = newAtStep(logs.slice(logs.findLastIndex((log) => log.by === NOBODY) + 1))
  const same = Math.min(qty, piecesOf(since, unit))
  if (!same || !(await isReported(change, since, { unit, rest: round(qty - same, 6), drops: same === qty })))
    return undefined
  return { log: since.at(-1)!, qty: same }
}

/** The reports without the pieces that one without a worker had counted at their step before. */
export const newAtStep = (logs: readonly ProcessLog[]) =>
  logs.map((log) => ({ ...log, qty: log.qty - (log.known?.atStep ?? 0) })).filter(({ qty }) => qty)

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
