/** The material that a worker's report at a step takes from the stores, and what the worker had in hand already. */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { coveredBy, usedOf, withIssued } from '../../../api/production/floor/material-in-hand'
import { isHandedOn, type NamedGoods, storeOf } from '../../../api/production/floor/needs'
import { stepCode } from '../../../api/production/floor/step-codes'
import type { Consumed, ProcessLog } from '../../../api/production/structure/process-logs'
import type { StepInput } from '../../../api/production/structure/routings'
import type { Amount } from '../../../api/warehouse/units'
import type { Acting, InCompany } from '../../base/lists'
import { dayText } from '../../../api/times'
import { refuse } from '../../base/refusal'
import { dayInBooks } from '../../finance/ledger/balances'
import { bookStock, type Booked as Taken } from '../../warehouse/stock/stock'
import { inStockUnit } from '../../warehouse/stock/units'
import { papersOf } from '../../warehouse/costs/document-costs'
import { moveBack, onUndo } from '../../warehouse/documents/undoing'
import { dropStepIssues, logStepIssue } from '../materials/records'
import { eitherWorkOrder } from '../orders/chained'
import { keepPick } from '../orders/progress'
import { keepWorkMoves, type WorkMoves, workMovesOf } from '../work-done/work-moves'
import type { Use } from './picked-material'
import { hand, lineOf, rowServing } from './picks'
import { dutyKey, HELD_MATERIAL, ON_DUTY } from './records'

/** What the line-side store held is a cost of the work order, unless it was picked for it and so charged before. */
export async function chargeOrder(
  change: InCompany,
  { no, by, wo, order = wo }: ProcessLog,
  consumed: readonly (Consumed & Pick<Taken, 'cost' | 'work'>)[],
) {
  const items = consumed
    .filter(({ taken, isPicked }) => taken && !isPicked)
    .map(({ sku, name, unit, taken, cost, work }) => ({ sku, name, unit, qty: taken, cost, work }))
  const workOrder = items.length && (await eitherWorkOrder(change, order))
  if (workOrder) await keepPick(change, workOrder, { items, by, report: no })
}

interface Booked extends Record<'named' | 'taken', StepInput[]> {
  log: ProcessLog
  uses: readonly Use[]
}

/** Takes what a report has used from the stores, but for what was picked for its work order or is in its worker's hands. */
export async function drawFor(change: Acting, { log, uses, named: inputs, taken }: Booked) {
  const key = keyOf(log)
  const { issued } = await heldBy(change, log)
  const others = uses.map(({ input, picked }) => ({ ...input, qty: round(input.qty - picked, 6) }))
  const held = usedOf(issued, others, inputs)
  const picks = await pickWithReport(change, log, inputs, held)
  const moves = (await workMovesOf(change, log.no))!
  const used = oneLineEach([...inputs, ...held, ...pickedOf(uses), ...taken])
  await keepWorkMoves(change, log.no, { ...moves, held, used })
  if (held.length)
    await hand(
      change,
      key,
      held.map((used) => ({ ...used, qty: -used.qty })),
    )
  return picks
}

/** The same for a corrected report. Its worker has named all that was used, wherever it came from. */
export async function drawAgain(change: Acting, booked: Booked) {
  const { issued } = await heldBy(change, booked.log)
  const ofOrder = withIssued({}, pickedOf(booked.uses))
  const rest = less(booked.named, coveredBy(ofOrder, booked.named))
  const named = less(rest, coveredBy(issued, rest)).filter(({ qty }) => qty)
  return drawFor(change, { ...booked, named })
}

const pickedOf = (uses: readonly Use[]) => uses.map(({ input, picked }) => ({ ...input, qty: picked }))

const less = (inputs: readonly StepInput[], covered: readonly number[]) =>
  inputs.map((input, at) => ({ ...input, qty: round(input.qty - covered[at]!, 6) }))

/** What several lines hold of a material in a unit, in one. */
export const oneLineEach = <Line extends NamedGoods & Amount>(lines: readonly Line[]) =>
  [...groupBy(lines, ({ sku, name, unit }) => `${sku || name} ${unit}`).values()].map((same) => ({
    ...same[0]!,
    qty: sum(same, ({ qty }) => qty),
  }))

/** What the worker has in hand at the step, on duty or not. */
const heldBy = async (reading: Acting, log: ProcessLog) =>
  (await ON_DUTY.get(reading, keyOf(log))) ?? (await HELD_MATERIAL.get(reading, keyOf(log))) ?? { issued: {} }

const keyOf = ({ rt, stepId, worker = '' }: ProcessLog) => dutyKey(stepCode(rt, { id: stepId }), worker)

/**
 * Takes what a report has used up, as far as the stock holds it, and answers what was really taken. It belongs to the cost
 * of the report's work order, like what the worker already `held` and has used up.
 */
async function pickWithReport(
  change: Acting,
  { no, wo, order: served = wo, step, by, date }: ProcessLog,
  inputs: StepInput[],
  held: StepInput[],
) {
  if (!inputs.length && !held.length) return []
  const workOrder = await eitherWorkOrder(change, served)
  const wanted = await asStocked(change, inputs)
  const taken = await bookStock(
    change,
    wanted.map(({ row, asked }) => ({
      sku: '',
      wh: '',
      ...row,
      loc: undefined,
      qty: -asked,
      short: 'takeAll',
    })),
    {
      as: 'issue',
      order: workOrder?.order,
      by,
      rel: `报工领料 ${[no, workOrder?.no, step].filter(Boolean).join(' ')}`,
      serves: workOrder ? { kind: 'work', no: workOrder.no, rest: true } : { kind: 'report', no },
      undo: `report ${no}`,
      date: await dayInBooks(change, date),
    },
  )
  const picks = []
  const used = []
  for (const [at, { input, row, asked }] of wanted.entries()) {
    const { sku, wh, unit } = row ?? lineOf(input)
    const { moved, cost, work } = taken.lines[at]!
    const pick = { sku, name: row?.name ?? input.name, qty: Math.abs(moved), unit, wh }
    picks.push({ ...pick, asked: isHandedOn(input, row) ? 0 : asked })
    // What an earlier step has made is no material: the cost of its pieces was reported there.
    if (input.kind !== '半成品') used.push({ ...pick, cost, work })
    else if (row && pick.qty)
      await logStepIssue(change, { report: no, step, by, semi: { ...pick, sku: row.sku } })
  }
  for (const { input, row, asked: qty } of await asStocked(change, held))
    if (input.kind !== '半成品') used.push({ ...(row ?? input), qty, cost: undefined, work: undefined })
  const items = used
    .filter(({ qty }) => qty)
    .map(({ sku = '', name, qty, unit, cost, work }) => ({ sku, name, qty, unit, cost, work }))
  if (workOrder && items.length) await keepPick(change, workOrder, { items, by, report: no })
  return picks
}

/** The report was a mistake: what it took from the stores lies there again, and its worker has in hand what it had used up. */
export async function takeBackPick(change: Acting, log: ProcessLog, { held }: WorkMoves) {
  const { no, date, at = date } = log
  const papers = await papersOf(change, `report ${no}`, at.slice(0, 10), dayText())
  const workOrder = await eitherWorkOrder(change, log.order ?? log.wo)
  const serves = workOrder ? ({ kind: 'work', no: workOrder.no } as const) : ({ kind: 'report', no } as const)
  if (papers) await moveBack(change, papers, { as: 'issue', order: workOrder?.order, serves, date })
  if (held?.length) await hand(change, keyOf(log), held)
  await dropStepIssues(change, no)
}
export const reportUndo = onUndo('report', (_, no) =>
  refuse(`这是随报工 ${no} 领用的物料\n报工有误的，请在报工记录中撤回`),
)

/** The rows that serve a step's inputs, and how much of them is `asked` for in their own unit. */
async function asStocked(change: Acting, inputs: StepInput[]) {
  const found = []
  for (const input of inputs) {
    const row = await rowServing(change, input, storeOf(input), input)
    found.push({ input, row, asked: row ? await inStockUnit(change, input, row) : input.qty })
  }
  return found
}
