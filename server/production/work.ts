/**
 * The one door for work done: whoever says that pieces were made calls `bookWork`, in its own transaction. It logs them
 * with their wage, and moves the work order, the dispatches, the picked material and the day's sums by them.
 */
import type { Stored } from '../../api/lists'
import { exact, round, sum } from '../../api/money'
import { isOpenFor, userOf } from '../../api/production/floor/crews'
import { neededOf } from '../../api/production/floor/needs'
import { stepCode } from '../../api/production/floor/step-codes'
import type { Worker } from '../../api/production/floor/steps'
import { lastOf } from '../../api/production/orders/rules'
import type { Operation } from '../../api/production/orders/work-orders'
import { OPERATION_STATES } from '../../api/production/states'
import type { Consumed, ProcessLog } from '../../api/production/structure/process-logs'
import {
  goodOutput,
  isLastStep,
  operationsAt,
  routingsOfOrder,
  stepUnit,
} from '../../api/production/structure/routing-rules'
import type { StepInput } from '../../api/production/structure/routings'
import { DAY, dayText } from '../../api/times'
import { inUnit, piecesIn } from '../../api/warehouse/units'
import type { InCompany } from '../base/lists'
import type { Booker } from '../warehouse/stock'
import { pickedFor, useAtLine } from './floor/picked'
import { countOnDispatches } from './floor/progress'
import { ON_DUTY } from './floor/records'
import { hasWorkedOn, nightShiftOf } from './floor/shifts'
import { workerId } from './floor/steps'
import {
  type AtStep,
  isLoggedAt,
  NOBODY,
  onlyOrderAt,
  orderMeant,
  ordersAt,
  piecesOf,
  routingsFor,
  stepOfOrder,
} from './orders/at-step'
import { chainedAt, chainedOf, payOn } from './orders/chained'
import { addedTo, countReport } from './orders/progress'
import { workOrderOf, WORKORDERS } from './orders/records'
import { addToDay, type KnownDay, lastDaysAt, type Told, WHOLE_ORDER } from './output'
import { keepLog, PROCESS_LOGS } from './structure/process-logs'
import { type Pay, payFor } from './wages'

export interface Work {
  /** The routing's step, or the name of an operation that no routing knows. Without it, the work order as a whole. */
  at?: AtStep | string
  /**
   * The work order. An empty text is none; without a word it is the only one on which the step's pieces can count, and
   * where several fit, the user is asked.
   */
  wo?: string
  /** The id of the work order's operation, where the report is about one. */
  op?: number
  /** Whom it pays; without it, nobody. */
  by?: Worker
  qty: number
  bad?: number
  /** In which it counts: without it, in the step's unit. */
  unit?: string
  /** The hours really worked. Without them, time pay goes by the step's standard hours. */
  hours?: number
  machine?: string
  /** What it takes off the line-side store. Without it, what was picked for its work order. */
  inputs?: StepInput[]
  /** The dispatch on which it was reported, and which the caller moves itself. */
  dispatch?: { of: 'line' | 'step'; no: string }
  /** Another record that the caller moves itself: how many of the pieces it has finished, and what its machines ran. */
  record?: { no: string; finished: number; hours?: number; kwh?: number }
  /** When it was reported and by whom, where that wasn't now and by the caller. */
  day?: string
  filedBy?: number
  /** The id of a worker's report that a manager has confirmed. */
  report?: number
}

export interface BookedWork {
  log: ProcessLog
  /** The number of the work order that has taken the pieces, or an empty text. */
  wo: string
  /** What has left the line-side store. */
  consumed: Consumed[]
  /** The number of the first dispatch on which it has counted. */
  dispatch?: string
}

type Order = Stored<'workOrders'>

export async function bookWork(change: Booker, work: Work): Promise<BookedWork> {
  const { by, dispatch, record, filedBy = change.session.user } = work
  const order = await orderOf(change, work)
  const chained = order ? undefined : await chainedMeant(change, work)
  const no = order?.no ?? chained?.wo_no
  const op = order && operationOf(order, work)
  const called = op?.name ?? (typeof work.at === 'string' ? work.at : '')
  const meant = order && called ? await stepOfOrder(change, order, op ?? { name: called }) : undefined
  const at = typeof work.at === 'object' ? work.at : meant
  const name = at?.step.name ?? called
  const { unit, qty, bad } = countedAt(at, work, order)
  const worker = by?.id ?? workerId(filedBy)
  const each = piecesIn(unit)
  const [step, filed] = await Promise.all([
    name ? keyOf(at ?? name) : lastKey(change, order),
    work.day ?? dayOfShift(change, worker),
  ])
  const pieces = (qty + bad) * each
  const days = await lastDaysAt(change, { day: filed, step, worker: by?.id })
  const known = by ? await dayOfPieces(change, days, { worker, filedBy, pieces }) : days[0]!
  const { day } = known

  // Before the pieces are counted: once they finish the work order, nothing is left beside the line.
  const inputs =
    work.inputs ?? (order && at ? await pickedNeeds(change, order, at, { qty, hours: work.hours }) : [])
  const consumed = await useAtLine(change, no ?? '', name, inputs)
  const pay = by ? await payFor(change, { at, op, name, unit, qty, hours: work.hours }) : UNPAID
  const hours = by ? hoursOf(pay, work.hours) : 0
  const taken = order
    ? await countOn(change, order, { at, op, name, day, unit, qty, bad, wage: pay.wage, hours })
    : { moved: qty, finished: record?.finished ?? (at && isLast(at) ? qty : 0) }
  if (chained) await payOn(change, chained, name, pay.wage, hours)

  const entered = { good: exact(taken.moved * each), bad: exact(bad * each) }
  // Nobody's report may be about pieces that the last shifts have named.
  const told = by ? entered : await beyondLastShifts(change, days, step, entered)
  const added = beyond(known.told, known.said, told)
  // Where nobody reported on the last operation, the order ends with its plan.
  const ofPlan = Math.max(0, taken.finished - taken.moved) * each
  const finished = exact(Math.min(added.good, taken.finished * each) + ofPlan)
  const machine = work.machine ?? op?.machine ?? ''
  const run = { hours: record?.hours, kwh: record?.kwh }
  const entry = { day, step, op: name || WHOLE_ORDER, machine, worker, finished, told, ...run }
  await addToDay(change, { ...entry, ...added })

  const log = await keepLog(change, {
    rt: at?.routing.code ?? order?.rt ?? (name || WHOLE_ORDER),
    wo: dispatch?.no ?? record?.no ?? no ?? '—',
    order: dispatch && no,
    stepId: at?.step.id ?? 0,
    seq: at?.step.seq ?? op?.seq ?? 1,
    step: name || WHOLE_ORDER,
    ...pay,
    qty,
    unit,
    out: at && goodOutput(at.step, qty),
    bad,
    good: exact(added.good / each),
    finished: exact(finished / each),
    date: day,
    by: by?.name || NOBODY,
    worker: by?.id || undefined,
    filedBy,
    report: work.report,
  })
  const counted = by && (await countOnDispatches(change, log, dispatch?.of))
  return { log, wo: no ?? '', consumed, dispatch: counted }
}

/** How long the work took: as it was told, or as time pay reckons it. */
const hoursOf = ({ mode, rate, wage }: Pay, told?: number) =>
  told ?? (mode === '计时' && rate ? round(wage / rate) : 0)

const UNPAID = { mode: '计件' as const, rate: 0, wage: 0 }

interface ShiftOutput {
  at: AtStep
  /** The step's name at the check-in, under which the shift's hours count too. */
  op: string
  /** The day on which it began. */
  day: string
  worker: string
  qty: number
  bad: number
}

/** What a worker says at the end of a shift pays nobody. Of its pieces, those count that no report has told that day. */
export async function bookShift(change: InCompany, { at, op, day, worker, qty, bad }: ShiftOutput) {
  const each = piecesIn(stepUnit(at.routing, at.step))
  const said = { good: exact(qty * each), bad: exact(bad * each) }
  const step = keyOf(at)
  const [known] = await lastDaysAt(change, { day, step })
  const added = beyond(known!.said, known!.told, said)
  const finished = isLast(at) ? added.good : 0
  await addToDay(change, { day, step, op, machine: '', worker, said, finished, ...added })
}

/**
 * The day to which a worker's pieces belong. Where most of them were named at the end of one of the worker's last shifts,
 * and no report has told of them, they are those. Only what workers report themselves since they checked in is surely new.
 */
async function dayOfPieces(
  reading: InCompany,
  [filed, ...before]: KnownDay[],
  { worker, filedBy, pieces }: { worker: string; filedBy: number; pieces: number },
) {
  // Several days may be entered at once, so the report goes to the one that it fits best.
  const [best] = before
    .map((known) => ({ known, named: known.untold.good + known.untold.bad }))
    .filter(({ named }) => named * 2 > pieces)
    .toSorted((a, b) => Math.abs(a.named - pieces) - Math.abs(b.named - pieces))
  const isNew = best && worker === workerId(filedBy) && (await hasWorkedOn(reading, filed!.day, worker))
  return best && !isNew ? best.known : filed!
}

/** Tells the last days at a step of what their shifts have named and no report has told yet. Answers the rest. */
async function beyondLastShifts(change: InCompany, [, ...before]: KnownDay[], step: string, told: Told) {
  const nothing = { good: 0, bad: 0, finished: 0, machine: '', worker: '' }
  let rest = told
  for (const { day, untold } of before) {
    const [good, bad] = [Math.min(rest.good, untold.good), Math.min(rest.bad, untold.bad)]
    if (!good && !bad) continue
    await addToDay(change, { ...nothing, day, step, op: WHOLE_ORDER, told: { good, bad } })
    rest = { good: exact(rest.good - good), bad: exact(rest.bad - bad) }
  }
  return rest
}

/**
 * What a report, or a shift, adds to the pieces that are known at a step. Both name the same ones, so the larger of the
 * two sums holds, whichever comes first.
 */
function beyond(own: Told, others: Told, named: Told): Told {
  const more = (of: keyof Told) =>
    exact(Math.max(own[of] + named[of], others[of]) - Math.max(own[of], others[of]))
  return { good: more('good'), bad: more('bad') }
}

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
  const chained = await chainedOf(change, wo)
  const given = wo && !chained ? await workOrderOf(change, wo) : undefined
  const isHere = ({ rt, stepId }: ProcessLog) => rt === at.routing.code && stepId === at.step.id
  // Where nobody has reported meanwhile, as is usual, it doesn't matter which work order is meant.
  const since = await PROCESS_LOGS.sameSince(change, (log) => isHere(log) && log.no)
  if (!since.why) return since
  const order = wo === undefined ? await onlyOrderAt(change, at) : given
  const no = chained?.wo_no ?? order?.no
  const isPaid = order && (await isPaidAt(change, order, at))
  return PROCESS_LOGS.sameSince(change, (log) => {
    const { qty, unit, by } = log
    if (!isHere(log) || (no && (log.order ?? log.wo) !== no)) return undefined
    const isTheirs = worker.id ? log.worker === worker.id : by === worker.name
    const told = `${log.no}（${by} ${qty}${unit}）`
    if (isTheirs || by === NOBODY) return `这道工序刚有人报过工：${told}`
    return isPaid && `工单 ${order.no} 的这道工序已报满：${told}`
  })
}

async function isPaidAt(reading: InCompany, order: Order, { routing, step }: AtStep) {
  const logs = await PROCESS_LOGS.all(reading, { of: order.no })
  const unit = stepUnit(routing, step)
  const plan = sum(operationsAt(order.ops, routing, step), ({ qty }) => qty) || order.qty
  const paid = logs.filter((log) => isLoggedAt(log, step) && log.by !== NOBODY)
  return piecesOf(paid, unit) >= (inUnit(plan, order.unit, unit) ?? plan)
}

async function orderOf(change: InCompany, { at, wo, op, dispatch, record }: Work) {
  if (record) return undefined
  // An operation and a dispatch know their work order, in whatever state that is by now.
  if (wo && (op || dispatch || typeof at !== 'object'))
    return (await chainedOf(change, wo)) ? undefined : workOrderOf(change, wo)
  if (typeof at !== 'object') return undefined
  return dispatch && wo === undefined ? onlyOrderAt(change, at) : orderMeant(change, at, wo)
}

/** The chain's work order for which the pieces are: the given one, and without a word the only one that fits. */
async function chainedMeant(change: InCompany, { at, wo, record }: Work) {
  if (record || wo !== undefined || typeof at !== 'object') return chainedOf(change, record ? '' : wo)
  const [only, another] = await chainedAt(change, at.routing)
  if (!only || another) return undefined
  // Several of production's own may fit as well.
  return (await ordersAt(change, at)).some(({ isKnown }) => isKnown) ? undefined : only
}

/** The operation on which the pieces count: at a step, the worker's own first. */
function operationOf({ ops }: Order, { at, op, by }: Work): Operation | undefined {
  if (op) return ops.find(({ id }) => id === op)
  if (typeof at !== 'object') return undefined
  const here = operationsAt(ops, at.routing, at.step)
  const own = by && here.find((each) => isOpenFor(each, { ...by, id: userOf(by) }))
  return own ?? here.find(({ st }) => OPERATION_STATES[st].open) ?? here[0]
}

/** The log adds up what was reported at a step, so it counts in the step's unit, whatever the work order counts in. */
function countedAt(at: AtStep | undefined, { qty, bad = 0, unit: told }: Work, order?: Order) {
  const own = at && stepUnit(at.routing, at.step)
  const given = told ?? own ?? order?.unit ?? '件'
  const unit = own !== undefined && inUnit(1, given, own) ? own : given
  const counted = (pieces: number) => inUnit(pieces, given, unit)!
  return { unit, qty: counted(qty), bad: counted(bad) }
}

interface Reported {
  at?: AtStep
  op?: Operation
  name: string
  day: string
  unit: string
  qty: number
  bad: number
  wage: number
  hours: number
}

/**
 * Counts on the work order. Answers how many of the pieces it hadn't heard of, never above its plan, and how many it has
 * finished, both in the report's unit.
 */
async function countOn(
  change: Booker,
  order: Order,
  { at, op, name, day, unit, qty, bad, wage, hours }: Reported,
) {
  const inOrder = (pieces: number) => inUnit(pieces, unit, order.unit) ?? pieces
  const inReport = (pieces: number) => inUnit(pieces, order.unit, unit) ?? pieces
  const logs = name ? await PROCESS_LOGS.all(change, { of: order.no }) : []
  const isAtEnd = op ? lastOf(order).includes(op) : !at || isLast(at)
  const report = {
    wo_no: order.no,
    op_id: op?.id ?? 0,
    good_qty: inOrder(qty),
    bad_qty: inOrder(bad),
    wd: day,
    wage,
    hours,
  }
  // What an order without that operation has passed on the way moves nothing.
  const isCounted = op || isAtEnd
  const finished = isCounted ? inReport((await countReport(change, report)) ?? 0) : 0
  if (!isCounted && wage) {
    const now = await workOrderOf(change, order.no)
    await WORKORDERS.put(change, {
      ...now,
      wages: addedTo(now.wages, 0, wage),
      hours: addedTo(now.hours, 0, hours),
    })
  }
  if (!name) return { moved: finished, finished }
  // A report on the whole order has told the pieces of its last operation.
  const told = logs.filter(
    (log) => isLoggedAt(log, { id: at?.step.id, name }) || (isAtEnd && log.step === WHOLE_ORDER),
  )
  const here = at ? operationsAt(order.ops, at.routing, at.step) : op ? [op] : []
  const plan = inReport(sum(here, (each) => each.qty) || order.qty)
  return { moved: Math.max(0, Math.min(qty, round(plan - piecesOf(told, unit), 6))), finished }
}

/** What the step has used of the material that was picked for its work order. */
async function pickedNeeds(
  reading: InCompany,
  { no }: Order,
  { routing, step }: AtStep,
  work: Pick<Work, 'qty' | 'hours'>,
) {
  const picked = await pickedFor(reading, no)
  return step.ins
    .filter(({ sku, name }) => picked.has(sku || name))
    .map((input) => ({ ...input, qty: neededOf(input, routing.base, work) ?? 0 }))
    .filter(({ qty }) => qty)
}

/**
 * The day on which the worker's shift began, also when a night's work is reported after it. Whoever has forgotten to check
 * out works on a new day all the same.
 */
export async function dayOfShift(reading: InCompany, worker: string) {
  const [all, night] = await Promise.all([ON_DUTY.all(reading), nightShiftOf(reading, worker)])
  const duties = all.filter((duty) => duty.worker === worker)
  const begun = duties.length ? duties.map(({ ts }) => ts) : night
  const now = Date.now()
  return dayText(0, Math.min(now, ...begun.filter((ts) => ts > now - DAY)))
}

const isLast = ({ routing, step }: AtStep) => isLastStep(routing, step)

const keyOf = (at: AtStep | string) => (typeof at === 'string' ? at : stepCode(at.routing.code, at.step))

/** The pieces of a whole work order are those of its last operation. */
async function lastKey(reading: InCompany, order?: Order) {
  if (!order) return WHOLE_ORDER
  const last = order.ops.at(-1)
  if (last) return keyOf((await stepOfOrder(reading, order, last)) ?? last.name)
  const [routing] = routingsOfOrder(await routingsFor(reading, order), order)
  return routing ? stepCode(routing.code, routing.steps.at(-1)!) : WHOLE_ORDER
}
