/**
 * A mistyped report is taken back, whichever screen it came from: each figure that `bookWork` has moved is moved back, on the
 * report's own day. The report leaves the log, so nobody has to leave it out.
 */
import type { Stored } from '../../api/lists'
import { exact, round } from '../../api/money'
import { figureText } from '../../api/numbers'
import { PLANNING } from '../../api/production/duties'
import type { WorkOrder } from '../../api/production/orders/work-orders'
import { userOf } from '../../api/production/floor/crews'
import { dayText } from '../../api/times'
import { LINE_STORE } from '../../api/warehouse/rules'
import { measureOf, piecesIn } from '../../api/warehouse/units'
import { audit } from '../base/audit'
import { demand, refuse } from '../base/endpoints'
import type { Acting, InCompany } from '../base/lists'
import { dayInBooks } from '../finance/ledger/balances'
import { notify } from '../messaging/notices'
import { bookStock, type StockLine } from '../warehouse/stock'
import { valueOf } from '../warehouse/values'
import { countOnDispatches, uncountOnDispatches } from './floor/progress'
import { takeBackPick } from './floor/report-picks'
import { chainedOf, eitherWorkOrder, payOn } from './orders/chained'
import { type Taken, uncountReport } from './orders/recount'
import { payOnOrder } from './orders/progress'
import { PICKS, WORKORDERS } from './orders/records'
import { addToDay, lastDaysAt } from './output'
import { leftProduction, newPieces } from './shift-pieces'
import { dropLog, PROCESS_LOGS } from './structure/process-logs'
import {
  dropWorkMoves,
  keepWorkMoves,
  type Kept,
  type WorkMoves,
  workMovesOf,
  workMovesSince,
} from './work-moves'

type Log = Stored<'procLogs'>
type Moves = Kept<WorkMoves>

export async function takeBackWork(change: Acting, no: string) {
  const log = (await PROCESS_LOGS.get(change, no)) ?? refuse('这条报工不存在，可能已撤回')
  const { session } = change
  const isOwn = log.filedBy === session.user && !log.report && log.at?.startsWith(dayText())
  if (!isOwn) demand(session, PLANNING)
  const moves = (await workMovesOf(change, no)) ?? refuse(`${no} 不是在报工页面登记的，或登记较早，不能撤回`)
  // Nobody is asked whether it is the same as what a colleague has entered.
  const own = { ...change, entry: undefined }

  const usedUp = await takeOffOrder(own, log, moves)
  await takeOffDispatches(own, log, moves)
  await bringBack(own, log, moves, usedUp)
  await dropLog(own, log)
  await dropWorkMoves(own, no)
  if (log.report)
    await change.sql`update prod_reports set status = '已驳回' where company = ${session.company} and id = ${log.report}`

  const what = `${log.step} ${figureText(log.qty)}${log.unit}`
  await audit(change, '撤回报工', `${no} ${log.by} ${what}`)
  const worker = userOf({ id: log.worker ?? '', name: log.by })
  const told = [worker, log.filedBy].filter((user) => user && user !== session.user) as number[]
  const text = `${what}，请按实际数量重新报工`
  await notify(change, [...new Set(told)], '↩ 报工登记有误，已撤回', text, '报工', no)
}

/**
 * Takes it off its work order and its day. What colleagues have reported since may count now. Answers what lies at the line
 * again where that has opened the order.
 */
async function takeOffOrder(change: Acting, log: Log, moves: Moves) {
  const { counted, step, order: wo = log.wo } = log
  const [wage, hours] = [-log.wage, -moves.hours]
  const chained = await chainedOf(change, wo)
  if (chained) await payOn(change, chained, step, wage, hours)
  else if (await WORKORDERS.get(change, wo)) await payOnOrder(change, wo, { op: moves.op, wage, hours })
  const { usedUp, less, more } = counted
    ? await uncountReport(change, { ...log, counted })
    : { usedUp: undefined, less: { moved: -moves.pieces, finished: -moves.finished }, more: [] }
  await moveInDay(change, log, moves, { ...less, bad: -log.bad, reports: -1 })
  for (const { log: other, ...taken } of more) {
    const good = await moveInDay(change, other, (await workMovesOf(change, other.no))!, taken)
    const finished = round(other.finished + taken.finished, 6)
    await PROCESS_LOGS.put(change, { ...other, good: exact(other.good + good), finished })
  }
  return usedUp
}

/** Changes what a report counts on its day, and answers by how much. What a shift has named there as well stays known. */
async function moveInDay(
  change: InCompany,
  log: Log,
  { step, machine, worker, product }: Moves,
  { moved, finished, bad = 0, reports = 0 }: Taken & { bad?: number; reports?: number },
) {
  const [each, unit, day] = [piecesIn(log.unit), measureOf(log.unit), log.date]
  const [known] = await lastDaysAt(change, { day, step, unit, worker: log.worker })
  const entered = { good: exact(moved * each), bad: exact(bad * each) }
  const made = await newPieces(change, { day, unit, known: known!, before: [] }, step, entered)
  const good = made.good / each
  const left =
    moved < 0 || finished < 0
      ? -leftProduction(-good, { moved: -moved, finished: -finished })
      : leftProduction(good, { moved, finished })
  await addToDay(change, {
    ...made,
    day,
    step,
    op: log.step,
    machine,
    worker,
    unit,
    reports,
    finished: { qty: round(left * product.qty, 6), unit: product.unit },
  })
  return good
}

/** What its worker has reported there since may have found no room, so it is counted once more. */
async function takeOffDispatches(change: InCompany, log: Log, moves: Moves) {
  const { rt, stepId, by } = log
  if (!Object.keys(moves.dispatches).length) return
  const free = []
  for (const later of await workMovesSince(change, moves)) {
    const report = await PROCESS_LOGS.get(change, later.report)
    // Those that were reported on a dispatch stay there.
    if (report?.by === by && report.rt === rt && !(report.wo in later.dispatches))
      free.push({ report, later })
  }
  for (const { later } of free.toReversed()) await uncountOnDispatches(change, stepId, later.dispatches)
  await uncountOnDispatches(change, stepId, moves.dispatches)
  for (const { report, later } of free) {
    const wo = report.order ?? report.wo
    const dispatches = await countOnDispatches(change, { ...report, wo: wo === '—' ? '' : wo })
    await PROCESS_LOGS.put(change, { ...report, dispatch: Object.keys(dispatches)[0] })
    await keepWorkMoves(change, report.no, { ...later, dispatches })
  }
}

/** Brings back the material that was taken with the report, as far as it hadn't been picked before. */
async function bringBack(change: Acting, log: Log, moves: Moves, usedUp: WorkOrder['usedUp'] = []) {
  const wo = log.order ?? log.wo
  const order = await eitherWorkOrder(change, wo)
  const lines: StockLine[] = usedUp.map((share) => ({ ...share, wh: LINE_STORE, wo }))
  for (const { sku, qty, cost, wo } of moves.line.filter((each) => each.qty)) {
    // What nobody knows a price for takes the first one that is known.
    const paid = wo || (!cost && (await valueOf(change, sku))?.unpriced) ? undefined : (cost ?? 0)
    lines.push({ sku, wh: LINE_STORE, qty, wo, paid })
  }
  if (lines.length)
    await bookStock(change, lines, {
      as: 'line',
      order: order?.order,
      rel: `撤回报工 ${log.no}`,
      date: await dayInBooks(change, log.date),
    })
  await takeBackPick(change, log, moves)
  for (const pick of order ? await PICKS.all(change, { of: order.no }) : [])
    if (pick.report === log.no) await PICKS.remove(change, pick.no)
}
