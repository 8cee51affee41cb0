/**
 * The one door for work done: whoever says that pieces were made calls `bookWork`, in its own transaction. It logs them
 * with their wage, and moves the work order, the dispatches, the picked material and the day's sums by them.
 */
import type { Stored } from '../../api/lists'
import { round } from '../../api/money'
import { neededOf } from '../../api/production/floor/needs'
import { isRunning } from '../../api/production/orders/rules'
import type { Consumed, ProcessLog } from '../../api/production/structure/process-logs'
import { batchAt, goodOutput, inStepUnit, stepUnit } from '../../api/production/structure/routing-rules'
import type { StepInput } from '../../api/production/structure/routings'
import { timeText } from '../../api/times'
import { measureOf, piecesIn } from '../../api/warehouse/units'
import type { InCompany } from '../base/lists'
import { refuse } from '../base/refusal'
import type { Entry } from '../base/twins'
import { askIfCorrected } from '../warehouse/corrected'
import type { Booker } from '../warehouse/stock'
import { takePicked, type Use, useAtLine } from './floor/picked'
import { countOnDispatches } from './floor/progress'
import { countOn } from './on-order'
import { type AtStep, NOBODY } from './orders/at-step'
import { tellNext } from './orders/next-operation'
import { payOnOrder } from './orders/progress'
import { WHOLE_ORDER } from './output'
import { countedElsewhere, countedUnpaid, reportedBefore } from './same-work'
import { countInDay, dayOfReport } from './shift-pieces'
import { keepLog } from './structure/process-logs'
import { type Pay, payFor } from './wages'
import { keepWorkMoves } from './work-moves'
import { type Named, type Target, targetOf } from './work-target'

export interface Work extends Named {
  qty: number
  bad?: number
  /** In which it counts: without it, in the step's unit. */
  unit?: string
  /** Only so many of the pieces are paid, beside those that a report without a worker had counted. */
  room?: number
  /** The hours really worked. Without them, time pay goes by the step's standard hours. */
  hours?: number
  machine?: string
  /** What it takes off the line-side store. Without it, what was picked for its work order. */
  inputs?: StepInput[]
  /** The material that its worker has named. The caller draws what `BookedWork` tells of it. */
  named?: StepInput[]
  /** When it was reported and by whom, where that wasn't now and by the caller. */
  day?: string
  filedBy?: number
  /** The id of a worker's report that a manager has confirmed. */
  report?: number
  /** What it was promised when it was reported. Without it, it earns by today's prices. */
  pay?: Pay
  /** The mistyped report in whose place it is entered. */
  corrects?: Stored<'procLogs'>
}

/** What tells the correction of a report from other work. */
export const enteredWork = (work: { step: string; wo: string; worker?: string; qty: number }) => {
  const { step: goods, wo: record, ...own } = work
  return { as: 'work', goods, record, ...own }
}

export interface BookedWork {
  log: ProcessLog
  /** The number of the work order that has taken the pieces, or an empty text. */
  wo: string
  /** What it has used, and how much of that had been picked for its work order. */
  uses: Use[]
  /** What has left the line-side store. */
  consumed: Consumed[]
  /** What is left to be drawn of the material that its worker has named. */
  named: StepInput[]
  /** The number of the first dispatch on which it has counted. */
  dispatch?: string
  /** These pieces were reported before, as `log` tells, and nothing was booked again. */
  isSame?: true
}

type Order = Stored<'workOrders'>

export async function bookWork(change: Booker & { entry?: Entry }, given: Work): Promise<BookedWork> {
  const { by, dispatch, record, corrects, filedBy = change.session.user } = given
  const target = await targetOf(change, given)
  const { order, op, at, name, key, wo = '' } = target
  const entered = countedAt(at, given, order)
  const { unit, bad } = entered
  const isForAny = by && !dispatch && !given.op && !corrects
  const other = isForAny && (await countedElsewhere(change, target, entered))
  if (other) return bookWork(change, { ...given, wo: other })

  // Work that names its day stays there.
  const worker = by?.id
  if (!given.day) await askIfCorrected(change, [enteredWork({ step: key, wo, worker, qty: entered.qty })])
  const reportDay = await dayOfReport(change, {
    step: key,
    worker,
    filedBy,
    filed: given.day ?? change.entry?.day,
    unit: measureOf(unit),
    pieces: (entered.qty + bad) * piecesIn(unit),
  })
  const { day } = reportDay

  const { earlier, work, named } = await withoutEarlier(change, target, { ...given, filedBy }, entered)
  if (!work) return { log: earlier!.log, wo, uses: [], consumed: [], named: [], isSame: true }
  const { qty, known } = await payable(change, target, work, unit)

  // Before the pieces are counted: once they finish the work order, nothing is left beside the line.
  const { uses, used, consumed, line } = await useMaterial(change, target, { ...work, qty, day })
  const pay = by
    ? (work.pay ?? (await payFor(change, { at, op, name, unit, qty, hours: work.hours, day })))
    : UNPAID
  const hours = by ? hoursOf(pay, work.hours) : 0
  await payOnOrder(change, wo, { op: op?.id ?? 0, step: name, wage: pay.wage, hours })
  const onOrder = await countOn(change, target, { day, unit, qty, bad, known, corrects }, record)
  // Whoever corrects a report compares the order with what it was before that.
  if (order && !corrects) await tellNext(change, order)

  // A step may count in sheets what leaves production as books.
  const { product = { qty: piecesIn(unit), unit: measureOf(unit) } } = onOrder
  const row = { step: key, machine: work.machine ?? op?.machine ?? '', worker: worker ?? '' }
  const onDay = await countInDay(
    change,
    reportDay,
    { ...onOrder, bad, unit, product },
    { ...row, op: name || WHOLE_ORDER, hours: record?.hours, kwh: record?.kwh },
  )

  const entry = {
    rt: at?.routing.code ?? order?.rt ?? (name || WHOLE_ORDER),
    stepId: at?.step.id ?? 0,
    qty,
    by: by?.name || NOBODY,
    worker: worker || undefined,
  }
  const counted = { ...entry, wo, until: corrects?.at }
  const on = by ? await countOnDispatches(change, counted, dispatch?.of) : {}
  const [first] = Object.keys(on)
  const log = await keepLog(
    change,
    {
      ...entry,
      wo: dispatch?.no ?? record?.no ?? (wo || '—'),
      order: dispatch && (wo || undefined),
      seq: at?.step.seq ?? op?.seq ?? 1,
      step: name || WHOLE_ORDER,
      ...pay,
      unit,
      out: at && goodOutput(at.step, qty),
      bad,
      ...onDay,
      apart: onOrder.apart,
      known: onOrder.known,
      date: day,
      filedBy,
      report: work.report,
      used: Object.keys(used).length ? used : undefined,
      dispatch: dispatch?.no ?? first,
      at: corrects?.at ?? timeText(),
      road: change.entry?.road ?? corrects?.road,
      counted: onOrder.counted,
      told: corrects?.told,
      within: earlier?.within ?? corrects?.within,
    },
    corrects?.no,
  )
  // What another record has counted is taken back there.
  if (!record)
    await keepWorkMoves(change, log.no, {
      ...row,
      op: op?.id ?? 0,
      isRunning: op && isRunning(op),
      pieces: onOrder.newAtStep,
      finished: onOrder.finished,
      product,
      hours,
      dispatches: dispatch ? { ...on, [dispatch.no]: qty } : on,
      line,
      inputs: work.inputs,
      worked: work.hours || undefined,
    })
  return { log, wo, uses, consumed, named, dispatch: first }
}

/** The work without the pieces that others have reported, if anything is left of it, and the material still to be drawn. */
async function withoutEarlier(
  change: Booker & { entry?: Entry },
  target: Target,
  given: Work & { filedBy: number },
  { qty, unit }: Pick<ProcessLog, 'qty' | 'unit'>,
) {
  const { by, dispatch, filedBy, report, named = [] } = given
  const goesOn = dispatch?.of === 'step' || report !== undefined
  const entered = { by, qty, unit, filedBy, dispatch, goesOn, inputs: named }
  const earlier = await reportedBefore(change, target, entered)
  if (!earlier) return { work: given, named }
  // What only this worker has used is drawn, though the pieces count no more.
  const { named: undrawn = named } = earlier
  const part = Math.max(0, 1 - earlier.qty / qty)
  return { earlier, work: part || undrawn.length ? partOf(given, part) : undefined, named: undrawn }
}

/** How many pieces are paid, and how many of them a report without a worker had counted before. */
async function payable(change: Booker & { entry?: Entry }, target: Target, work: Work, unit: string) {
  const { order, at } = target
  const { by, room, corrects } = work
  const { qty } = countedAt(at, work, order)
  const known = by && (await countedUnpaid(change, target, { qty, unit, corrects }))
  if (room === undefined) return { qty, known }
  const most = countedAt(at, { ...work, qty: room }, order).qty + (known?.qty ?? 0)
  if (qty && !most) refuse('前道工序做好的都已报过，没有可报的数量')
  return { qty: Math.min(qty, round(most, 6)), known }
}

/** Uses what was picked for the work order, and what the worker has named of the line-side store. */
async function useMaterial(change: Booker, { at, name, wo = '' }: Target, work: Work & { day: string }) {
  const { inputs, day, corrects } = work
  const { uses, used } = await takePicked(change, wo, inputs ?? needsAt(at, work), corrects?.at)
  const atLine = inputs
    ? uses
    : uses.map(({ input, picked }) => ({ input: { ...input, qty: picked }, picked }))
  return { uses, used, ...(await useAtLine(change, wo, { step: name, day }, atLine)) }
}

/** So much of the material. */
export const scaled = (inputs: readonly StepInput[], part: number) =>
  inputs.map((input) => ({ ...input, qty: round(input.qty * part, 6) })).filter(({ qty }) => qty)

/** The same work, but only so much of it. */
function partOf({ inputs, pay, ...work }: Work, part: number): Work {
  const qty = round(work.qty * part, 6)
  return {
    ...work,
    qty,
    hours: work.hours && round(work.hours * part),
    inputs: inputs && scaled(inputs, part),
    pay: pay && { ...pay, wage: pay.mode === '计件' ? round(qty * pay.rate) : round(pay.wage * part) },
  }
}

/** What tells the correction of this work from other work. */
export async function eventOf(reading: InCompany, work: Work) {
  const { order, at, key, wo = '' } = await targetOf(reading, work)
  return enteredWork({ step: key, wo, worker: work.by?.id, qty: countedAt(at, work, order).qty })
}

/** What this work earns by the prices of its day. */
export async function payOfDay(reading: InCompany, work: Work) {
  const { order, op, at, name } = await targetOf(reading, work)
  const { hours, day } = work
  return payFor(reading, { at, op, name, ...countedAt(at, work, order), hours, day })
}

/** The hours that were reported, or else those that time pay stands for. */
const hoursOf = ({ mode, rate, wage }: Pay, hours?: number) =>
  hours || (mode === '计时' && rate ? round(wage / rate) : 0)

const UNPAID = { mode: '计件' as const, rate: 0, wage: 0 }

/** The log adds up what was reported at a step, so it counts in the step's unit, whatever the work order counts in. */
function countedAt(at: AtStep | undefined, { qty, bad = 0, unit: typed }: Work, order?: Order) {
  const own = at && stepUnit(at.routing, at.step)
  const given = typed ?? own ?? order?.unit ?? '件'
  const [good, spoilt] =
    at && typed !== undefined ? [qty, bad].map((pieces) => inStepUnit(at, pieces, given)) : []
  if (own === undefined || good === undefined || spoilt === undefined) return { unit: given, qty, bad }
  return { unit: own, qty: good, bad: spoilt }
}

/** What a step's routing says that this much work has used. */
function needsAt(at: AtStep | undefined, work: Pick<Work, 'qty' | 'hours'>) {
  const needs = at?.step.ins.map((input) => ({ ...input, qty: neededOf(input, batchAt(at), work) ?? 0 }))
  return needs?.filter(({ qty }) => qty) ?? []
}
