/**
 * The one door for work done: whoever says that pieces were made calls `bookWork`, in its own transaction. It logs them
 * with their wage, and moves the work order, the dispatches, the picked material and the day's sums by them.
 */
import { round } from '../../../api/money'
import { neededOf } from '../../../api/production/floor/needs'
import { isRunning } from '../../../api/production/orders/rules'
import type { Consumed, ProcessLog } from '../../../api/production/structure/process-logs'
import {
  asksForHours,
  batchAt,
  goodOutput,
  inStepUnit,
  stepUnit,
} from '../../../api/production/structure/routing-rules'
import type { StepInput } from '../../../api/production/structure/routings'
import { dayText, instantOf, timeText } from '../../../api/times'
import { measureOf, piecesIn } from '../../../api/warehouse/units'
import { refuse } from '../../base/refusal'
import { costMade } from '../../finance/ledger/later-costs'
import type { Booker } from '../../warehouse/stock/stock'
import { takePicked, type Use, useAtLine } from '../floor/picked-material'
import { countOnDispatches, plannedHours } from '../floor/progress'
import { chargeOrder } from '../floor/report-picks'
import { type AtStep, NOBODY } from '../orders/at-step'
import { tellNext } from '../orders/next-operation'
import { payOnOrder } from '../orders/progress'
import { keepLog } from '../structure/process-logs'
import { countPieces } from './count-on-order'
import { countedUnpaid } from './counted-unpaid'
import { WHOLE_ORDER } from './daily-output'
import { askIfMeant } from './doubts'
import { reportedBefore } from './same-work'
import { countInDay, dayOfReport } from './shift-pieces'
import { type Entered, type Target, targetOf, type Work } from './target'
import { type Pay, payFor } from './wages'
import { keepWorkMoves } from './work-moves'

export interface BookedWork {
  log: ProcessLog
  /** What it has used, and how much of that had been picked for its work order. */
  uses: Use[]
  /** What has left the line-side store. */
  consumed: Consumed[]
  /** The material that its worker has named: what is left to be drawn, and what earlier reports of the same pieces have taken. */
  named: StepInput[]
  taken: StepInput[]
}

/** Finds out how much of the work is new, and books that. */
export async function bookWork(change: Booker, given: Work): Promise<BookedWork> {
  const target = await targetOf(change, given)
  const entered = enteredAt(change, target, given)
  const { by, dispatch } = entered

  // Pieces that others have reported count once.
  const earlier = await reportedBefore(change, target, entered)
  const work = earlier ? partOf(entered, 1 - earlier.qty / entered.qty) : entered
  const day = await dayOfReport(change, target, work)
  // Nobody has typed what the end of a record or a dispatch books, and what a manager confirms was asked about before.
  const isTyped = !given.record && dispatch?.of !== 'step' && given.report === undefined
  if (isTyped) await askIfMeant(change, target, work)
  // Pieces that a leader's 整单报工 has counted are only paid.
  const known = by && (await countedUnpaid(change, target, work))
  const { among, named = entered.named, taken } = earlier ?? {}
  return bookNew(change, target, { ...work, day, known, among, named, taken, entered })
}

/** What is left of the entered work once its user has said which pieces were reported before. */
interface NewWork extends Entered, Pick<ProcessLog, 'known' | 'among'> {
  day: string
  taken?: StepInput[]
  entered: Entered
}

/** Logs new work, and moves all that goes by it. What is moved here, `takeBackWork` moves back. */
async function bookNew(change: Booker, target: Target, work: NewWork): Promise<BookedWork> {
  const { order, op, at, name, key, wo = '' } = target
  const { by, qty, bad, unit, day, dispatch, record, corrects, named = [], taken } = work
  // Before the pieces are counted: once they finish the work order, nothing is left beside the line.
  const { uses, used, consumed, line } = await useMaterial(change, target, work)
  const made = {
    rt: at?.routing.code ?? order?.rt ?? (name || WHOLE_ORDER),
    stepId: at?.step.id ?? 0,
    qty,
    by: by?.name || NOBODY,
    worker: by?.id || undefined,
  }
  const forDispatches = { ...made, wo, until: corrects?.at }
  const pay = await earnedBy(change, target, work, forDispatches)
  const hours = hoursOf(pay, work.hours)
  const isLate = await payOnOrder(change, wo, { op: op?.id ?? 0, step: name, wage: pay.wage, hours })
  const onOrder = await countPieces(change, target, work)
  // Whoever corrects a report compares the order with what it was before that.
  if (order && !corrects) await tellNext(change, order)

  // A step may count in sheets what leaves production as books.
  const { product = { qty: piecesIn(unit), unit: measureOf(unit) }, newAtStep, finished, ...moved } = onOrder
  const row = { step: key, machine: work.machine ?? op?.machine ?? '', worker: by?.id ?? '' }
  const ofDay = { ...row, op: name || WHOLE_ORDER, hours: record?.hours, kwh: record?.kwh }
  const counted = { newAtStep, finished, bad, unit, product }
  const left = await countInDay(change, day, counted, ofDay)
  const dispatches = by ? await countOnDispatches(change, forDispatches, dispatch?.of) : {}
  const log = await keepLog(
    change,
    {
      ...made,
      wo: dispatch?.no ?? record?.no ?? (wo || '—'),
      order: dispatch && (wo || undefined),
      seq: at?.step.seq ?? op?.seq ?? 0,
      step: name || WHOLE_ORDER,
      ...pay,
      unit,
      out: at && goodOutput(at.step, qty),
      bad,
      finished: left,
      ...moved,
      date: day,
      ofShift: corrects ? corrects.ofShift : (!work.entered.day && day !== dayText()) || undefined,
      filedBy: work.filedBy,
      report: work.report,
      used: Object.keys(used).length ? used : undefined,
      dispatch: dispatch?.no ?? Object.keys(dispatches)[0],
      at: corrects?.at ?? timeText(),
      road: work.road,
      among: work.among,
    },
    corrects?.no,
  )
  // What another record has counted is taken back there.
  if (!record)
    await keepWorkMoves(change, log.no, {
      ...row,
      op: op?.id ?? 0,
      isRunning: op && isRunning(op),
      pieces: newAtStep,
      finished,
      product,
      hours,
      dispatches: dispatch ? { ...dispatches, [dispatch.no]: qty } : dispatches,
      line,
      inputs: work.entered.inputs,
      worked: work.entered.hours || undefined,
    })
  const costing = consumed.map((used, at) => ({ ...used, cost: line[at]!.cost, work: line[at]!.work }))
  await chargeOrder(change, log, costing)
  if (isLate) await costMade(change, wo, day)
  return { log, uses, consumed, named, taken: taken ?? [] }
}

/** What the worker earns. Who doesn't say how long it took has worked as long as their dispatch had planned. */
async function earnedBy(
  change: Booker,
  { at, op, name }: Target,
  { by, pay, unit, qty, hours, day, among }: NewWork,
  forDispatches: Parameters<typeof plannedHours>[1],
) {
  if (!by || (among && !qty)) return UNPAID
  const planned = at && asksForHours(at.step) ? await plannedHours(change, forDispatches) : undefined
  return pay ?? payFor(change, { at, op, name, unit, qty, hours: hours || planned, day })
}

/** Uses what was picked for the work order, and what the worker has named of the line-side store. */
async function useMaterial(change: Booker, { at, name, wo = '' }: Target, work: NewWork) {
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
function partOf({ inputs, pay, ...work }: Entered, part: number): Entered {
  const qty = round(work.qty * part, 6)
  return {
    ...work,
    qty,
    hours: work.hours && round(work.hours * part),
    inputs: inputs && scaled(inputs, part),
    pay: pay && { ...pay, wage: pay.mode === '计件' ? round(qty * pay.rate) : round(pay.wage * part) },
  }
}

/** The day of work that a manager has to confirm, and what it will earn then, by the prices of that day. */
export async function promisedFor(change: Booker, work: Work) {
  const target = await targetOf(change, work)
  const entered = enteredAt(change, target, work)
  const day = await dayOfReport(change, target, entered)
  const { op, at, name } = target
  const { unit, qty, hours } = entered
  return { day, pay: await payFor(change, { at, op, name, unit, qty, hours, day }) }
}

/** What is odd about the figures of work that isn't booked yet, though its user says that they are right. */
export async function doubtIn(change: Booker, work: Work) {
  const target = await targetOf(change, work)
  return askIfMeant(change, target, enteredAt(change, target, work))
}

/** The hours that were reported, or else those that time pay stands for. */
const hoursOf = ({ mode, rate, wage }: Pay, hours?: number) =>
  hours || (mode === '计时' && rate ? round(wage / rate) : 0)

const UNPAID = { mode: '计件' as const, rate: 0, wage: 0 }

/** The day of work that is entered late. It is paid in the month of then, at the prices of then. */
export function pastDay(day: string) {
  if (!instantOf(day)) refuse('请选择完成日期')
  if (day > dayText()) refuse('完成日期不能晚于今天')
  return day
}

const enteredAt = ({ entry, session }: Booker, target: Target, work: Work): Entered => ({
  ...inStepOf(target, work),
  filedBy: work.filedBy ?? session.user,
  road: work.corrects ? work.corrects.road : entry?.road,
})

/** The log adds up what was reported at a step, so it counts in the step's unit, whatever the work order counts in. */
function inStepOf({ at, order }: Target, work: Work) {
  const { qty, bad = 0 } = work
  const own = at && stepUnit(at.routing, at.step)
  const unit = work.unit ?? own ?? order?.unit ?? '件'
  const given = { ...work, bad, unit }
  // A mistyped report was logged in that unit already.
  if (!own || !work.unit || work.corrects) return given
  const [good, spoilt] = [qty, bad].map((pieces) => inStepUnit(at, pieces, unit))
  if (good === undefined) return given
  return { ...given, unit: own, qty: good, bad: spoilt! }
}

/** What a step's routing says that this much work has used. */
function needsAt(at: AtStep | undefined, work: Pick<Work, 'qty' | 'hours'>) {
  const needs = at?.step.ins.map((input) => ({ ...input, qty: neededOf(input, batchAt(at), work) ?? 0 }))
  return needs?.filter(({ qty }) => qty) ?? []
}
