/** The material that a worker's report at a step takes from the stores, and what the worker had in hand already. */
import { isHandedOn, storeOf } from '../../../api/production/floor/needs'
import { stepCode } from '../../../api/production/floor/step-codes'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { StepInput } from '../../../api/production/structure/routings'
import { dayText } from '../../../api/times'
import { timeOfId } from '../../base/ids'
import type { Acting } from '../../base/lists'
import { refuse } from '../../base/refusal'
import { bookStock } from '../../warehouse/stock'
import { inStockUnit } from '../../warehouse/stock-units'
import { moveBack, onUndo, papersOf } from '../../warehouse/undoing'
import { logStepIssue } from '../materials/records'
import { eitherWorkOrder } from '../orders/chained'
import { keepPick } from '../orders/progress'
import { type Kept, keepWorkMoves, type WorkMoves, workMovesOf } from '../work-moves'
import { hand, lineOf, PICK_LOGS, rowServing } from './picks'
import { dutyKey } from './records'

/**
 * Takes what a report has used up, as far as the stock holds it, and answers what was really taken. It belongs to the cost
 * of the report's work order, like what the worker already `held` and has used up.
 */
export async function pickWithReport(
  change: Acting,
  { no, rt, wo, order: served = wo, step, by, date }: ProcessLog,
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
    },
  )
  const picks = []
  for (const [at, { input, row, asked }] of wanted.entries()) {
    const { sku, wh, unit } = row ?? lineOf(input)
    const pick = { sku, name: row?.name ?? input.name, qty: Math.abs(taken.lines[at]!.moved), unit, wh }
    picks.push({ ...pick, asked: isHandedOn(input, row) ? 0 : asked })
    if (row && pick.qty && input.kind === '半成品') {
      await logStepIssue(change, { report: no, step, by, semi: { ...pick, sku: row.sku } })
    }
  }
  const items = picks
    .filter(({ qty }) => qty)
    .map(({ sku, name, qty, unit, wh }) => ({ sku, name, qty, unit, wh }))
  if (items.length) await PICK_LOGS.put(change, { no, rt, step, by, date, items })
  const others = (await asStocked(change, held)).map(({ input, row, asked }) => {
    return { input, ...(row ?? input), qty: asked }
  })
  // What an earlier step has made is no material: the cost of its pieces was reported there.
  const costed = picks.map((pick, at) => {
    return { input: wanted[at]!.input, ...pick, cost: taken.lines[at]!.cost }
  })
  const used = [...costed, ...others.map((other) => ({ ...other, cost: undefined }))]
    .filter(({ input, qty }) => qty && input.kind !== '半成品')
    .map(({ sku = '', name, qty, unit, cost }) => ({ sku, name, qty, unit, cost }))
  if (workOrder && used.length) await keepPick(change, workOrder, { items: used, by, report: no })
  const moves = (await workMovesOf(change, no))!
  await keepWorkMoves(change, no, { ...moves, held })
  return picks
}

/** The report was a mistake: what it took from the stores lies there again, and its worker has in hand what it had used up. */
export async function takeBackPick(change: Acting, log: ProcessLog, { id, held }: Kept<WorkMoves>) {
  const { no, rt, stepId, worker = '' } = log
  const papers = await papersOf(change, `report ${no}`, dayText(0, timeOfId(id)))
  const workOrder = await eitherWorkOrder(change, log.order ?? log.wo)
  const serves = workOrder ? ({ kind: 'work', no: workOrder.no } as const) : ({ kind: 'report', no } as const)
  if (papers) await moveBack(change, papers, { as: 'issue', order: workOrder?.order, serves })
  if (held?.length) await hand(change, dutyKey(stepCode(rt, { id: stepId }), worker), held)
  await PICK_LOGS.remove(change, no)
}
onUndo('report', (_, no) => refuse(`这是随报工 ${no} 领用的物料\n报工有误的，请在报工记录中撤回`))

/** The rows that serve a step's inputs, and how much of them is `asked` for in their own unit. */
async function asStocked(change: Acting, inputs: StepInput[]) {
  const found = []
  for (const input of inputs) {
    const row = await rowServing(change, input, storeOf(input), input)
    found.push({ input, row, asked: row ? await inStockUnit(change, input, row) : input.qty })
  }
  return found
}
