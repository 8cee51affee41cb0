/**
 * A mistyped report is taken back, whichever screen it came from: each figure that `bookWork` has moved is moved back, on the
 * report's own day. The report leaves the log, so nobody has to leave it out.
 */
import { round, figureText } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { userOf } from '../../../api/production/floor/crews'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { enteredQty, isOwnOfToday, takenBackWith } from '../../../api/production/structure/log-rules'
import type { Correction } from '../../../api/production/structure/process-logs'
import type { Stored } from '../../../api/records'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { piecesIn } from '../../../api/warehouse/units'
import { audit, demand, refuse } from '../../base/endpoints'
import { heard } from '../../base/hears'
import type { Acting, InCompany } from '../../base/lists'
import { dayOf } from '../../base/same-event'
import { dayInBooks } from '../../finance/ledger/balances'
import { costMade } from '../../finance/ledger/later-costs'
import { notify } from '../../messaging/notices'
import { countFinished } from '../../sales/orders/chain/work'
import { stockAt } from '../../warehouse/stock/rows'
import { bookStock, type StockLine } from '../../warehouse/stock/stock'
import { countOnDispatch, countOnDispatches, followOrder, uncountOnDispatches } from '../floor/progress'
import { drawAgain, takeBackPick } from '../floor/report-picks'
import { settleReport } from '../floor/reports'
import { reporterMeant } from '../floor/workers'
import { NO_ORDER, NOBODY, stepAt } from '../orders/at-step'
import { chainedOf, eitherWorkOrder } from '../orders/chained'
import { tellNext, tellNotYet } from '../orders/next-operation'
import { payOnOrder } from '../orders/progress'
import { PICKS, workOrderOf, WORKORDERS } from '../orders/records'
import { uncountReport } from '../orders/recount'
import { dropLog, PROCESS_LOGS } from '../structure/process-logs'
import { LINE_DISPATCHES } from '../structure/records'
import { bookWork, doubtIn, pastDay, scaled } from './book-work'
import { correctOthers, onlyOnOrder } from './count-on-order'
import { WHOLE_ORDER } from './daily-output'
import { correctInDay, subjectOfWork } from './shift-pieces'
import type { Work } from './target'
import {
  dropWorkMoves,
  lackingSince,
  keepWorkMoves,
  type KeptMoves,
  reportsSince,
  workMovesOf,
  workMovesSince,
} from './work-moves'

interface Log extends Stored<'procLogs'> {
  /**
   * Reports of an older version: what the shifts of earlier days had named of their pieces, by the piece or the kilogram, counted on
   * those days, the latest first.
   */
  early?: { day: string; good: number; bad: number }[]
}

declare module '../../base/hears' {
  interface Hears {
    /** Takes back the report at a segment's end, of which its work order keeps a record. */
    segmentTakenBack(change: Acting, log: Log): Promise<unknown>
  }
}

/** Without a right quantity, the work was never done. */
export async function takeBackWork(change: Acting, correction: Correction) {
  const { session } = change
  const { no, qty, by, hours, day } = correction
  const log = (await PROCESS_LOGS.get(change, no)) ?? refuse('这条报工不存在，可能已撤回')
  if (!isOwnOfToday(log, session.user)) demand(session, PLANNING)
  const moves = await workMovesOf(change, no)
  if (!moves) return takeBackRecord(change, log)
  // Nobody is asked whether it is the same as what a colleague has entered.
  const own = { ...change, entry: undefined }
  const was = enteredQty(log)
  const before = await WORKORDERS.get(change, log.order ?? log.wo)

  const right = { by: by && (await reporterMeant(change, by)), hours, day: day && pastDay(day) }
  // What is typed anew may be mistyped as well.
  if (qty > was || hours) await doubtIn(change, await rightWork(change, log, moves, qty, right))
  await replace(own, log, moves, qty, right)
  await countOthersAgain(own, moves, before)
  if (log.report) await correctReport(change, log.report, { was, now: qty })
  const chained = await chainedOf(own, log.order ?? log.wo)
  if (chained) {
    await countFinished(own, chained)
    await costMade(own, chained.wo_no, dayOf(own))
  }
  if (before) await settleOrder(change, before, { isGone: !qty && !hours })

  const what = `${log.step} ${figureText(was)}${log.unit}${qty ? ` → ${figureText(qty)}${log.unit}` : ''}`
  // What is taken off it may be entered elsewhere, and counts on its day.
  const isLess = was ? was > qty : !hours && !by && !day
  const mistake = isLess ? mistakeIn(log, round(was - qty, 6)) : undefined
  await audit(change, qty ? '更正报工' : '撤回报工', `${no} ${log.by} ${what}`, mistake)
  const worker = userOf({ id: log.worker ?? '', name: log.by })
  const people = [worker, log.filedBy].filter((user) => user && user !== session.user) as number[]
  const title = qty ? '↩ 报工数量有误，已更正' : '↩ 报工登记有误，已撤回'
  await notify(change, [...new Set(people)], title, `${no} ${what}`, '报工', log.report ?? no)
  return null
}

const mistakeIn = ({ date: day, worker, order, wo, step }: Log, qty: number) => ({
  day,
  about: subjectOfWork({ worker, order: order ?? wo, step, qty }),
})

/** Once a report is corrected: the line follows its work order, and whoever goes on with that is told. */
async function settleOrder(change: Acting, before: WorkOrder, { isGone }: { isGone: boolean }) {
  const order = await workOrderOf(change, before.no)
  const received = order.inDone && isGone ? (order.receipt?.qty ?? 0) : 0
  // What was delivered was made, whoever reports it anew.
  const done = Math.max(order.done, received)
  await followOrder(change, done > order.done ? await WORKORDERS.put(change, { ...order, done }) : order)
  await tellNext(change, before)
  await tellNotYet(change, before)
}

/** Takes back what another record has counted, or says where that is done. */
async function takeBackRecord(change: Acting, log: Log) {
  const { no, step, qty, unit, by } = log
  const record = takenBackWith(log)
  if (record === 'goods') refuse('完工入库请在「出入库管理」撤回入库单，工单随之更正')
  if (record !== 'segment') refuse(`${no} 不是在报工页面登记的，或登记较早，不能撤回`)
  for (const takeBack of heard('segmentTakenBack')) await takeBack(change, log)
  await audit(change, '撤回报工', `${no} ${by} ${step} ${figureText(qty)}${unit}`, mistakeIn(log, qty))
  return null
}

const orderNumberOf = ({ order, wo }: Log, { dispatches }: KeptMoves) =>
  order ?? (wo in dispatches || wo === '—' ? NO_ORDER : wo)

/** Whose work it really was, how long it took and on which day it was done, where that was mistyped. */
type Corrected = Pick<Work, 'by' | 'hours' | 'day'>

/** Takes a report off all that it has moved, and enters the right one in its place, if any. */
async function replace(change: Acting, log: Log, moves: KeptMoves, qty: number, right: Corrected = {}) {
  const usedUp = await takeOffOrder(change, log, moves)
  await takeOffDispatches(change, log, moves)
  await bringBack(change, log, moves, usedUp)
  // A day of wiring may have hours alone.
  const isDone = qty > 0 || Boolean(right.hours || (!enteredQty(log) && (right.by || right.day)))
  await dropLog(change, log, { keepsPlace: isDone })
  await (isDone ? enterAgain(change, log, moves, qty, right) : dropWorkMoves(change, log.no))
}

/**
 * Other reports may have found too little of its material at the line, only paid for pieces that it had counted, or told of its
 * pieces as well.
 */
async function countOthersAgain(change: Acting, moves: KeptMoves, order?: WorkOrder) {
  const ofOrder = order ? await PROCESS_LOGS.all(change, { of: order.no }) : []
  const telling = [moves.report]
  for (const { no, among } of [...(await reportsSince(change, moves)), ...ofOrder])
    if (among?.reports.some((each) => telling.includes(each))) telling.push(no)
  const paying = [...telling, ...ofOrder.filter(({ known }) => known).map(({ no }) => no)]
  const lies = async ({ sku }: KeptMoves['line'][number]) => (await stockAt(change, sku, LINE_STORE))?.qty
  for (const no of new Set([...(await lackingSince(change, moves)), ...paying])) {
    if (no === moves.report) continue
    // Those that lacked material find more only while some still lies there.
    if (paying.includes(no) || (await Promise.all(moves.line.map(lies))).some(Boolean))
      await countAgain(change, no)
  }
}

/** Enters a colleague's report once more as it is. No goods are awaited anew of an order that ends with as many as before. */
async function countAgain(change: Acting, no: string) {
  const [log, moves] = [await PROCESS_LOGS.get(change, no), await workMovesOf(change, no)]
  if (!log || !moves || !enteredQty(log)) return
  const order = await WORKORDERS.get(change, log.order ?? log.wo)
  await replace(change, log, moves, enteredQty(log))
  const now = order?.inDone && (await workOrderOf(change, order.no))
  if (now && now.st === order.st && now.done === order.done)
    await costMade(change, (await WORKORDERS.put(change, { ...now, inDone: true })).no, dayOf(change))
}

/** The worker's own list shows a confirmed report as it counts now. */
const correctReport = (change: InCompany, id: number, { was, now }: { was: number; now: number }) =>
  was && now
    ? change.sql`update prod_reports set good_qty = good_qty * ${now} / ${was}
        where company = ${change.session.company} and id = ${id}`
    : settleReport(change, id, '已撤回')

/** Enters the right work in its place. */
async function enterAgain(change: Acting, log: Log, moves: KeptMoves, qty: number, right: Corrected) {
  const work = await rightWork(change, log, moves, qty, right)
  const { dispatch } = work
  if (dispatch) await countOnDispatch(change, { no: dispatch.no, stepId: log.stepId }, qty)
  const booked = await bookWork(change, work)
  if (moves.used) await drawAgain(change, booked)
}

/** The work as it should have been entered: with as much less material, and at its own pay unless the day or the hours were wrong. */
async function rightWork(
  change: InCompany,
  log: Log,
  moves: KeptMoves,
  qty: number,
  right: Corrected,
): Promise<Work> {
  const { rt, stepId, step, mode, rate, unset, unpaid, worker: id = '', by: name } = log
  const entered = enteredQty(log)
  const part = entered ? qty / entered : 1
  const at = (await stepAt(change, rt, stepId)) ?? (step === WHOLE_ORDER ? undefined : step)
  // Whoever was paid by the hour has worked as long as they said.
  const all = log.among ? (log.wage * entered) / log.qty : log.wage
  const wage = round(mode === '计件' ? qty * rate : moves.worked ? all : all * part)
  const of = (await LINE_DISPATCHES.get(change, log.wo)) ? ('line' as const) : ('step' as const)
  return {
    at,
    wo: orderNumberOf(log, moves),
    op: moves.op || undefined,
    by: right.by ?? (name === NOBODY ? undefined : { id, name }),
    dispatch: log.wo in moves.dispatches ? { of, no: log.wo } : undefined,
    qty,
    bad: log.bad,
    unit: log.unit,
    hours: right.hours ?? moves.worked,
    machine: moves.machine,
    inputs: moves.inputs && scaled(moves.inputs, part),
    named: moves.used && scaled(moves.used, part),
    day: right.day ?? log.early?.[0]?.day ?? log.date,
    filedBy: log.filedBy,
    report: log.report,
    // A report that held none of its pieces has earned nothing yet.
    pay:
      right.hours === undefined && !right.day && log.wage ? { mode, rate, wage, unset, unpaid } : undefined,
    corrects: log,
  }
}

/**
 * Takes it off its work order and its day. What colleagues have reported since may count now. Answers what lies at the line
 * again where that has opened the order.
 */
async function takeOffOrder(change: Acting, log: Log, moves: KeptMoves) {
  const { counted, step, order: wo = log.wo } = log
  await payOnOrder(change, wo, { op: moves.op, step, wage: -log.wage, hours: -moves.hours })
  const { usedUp, own, others } = counted
    ? await uncountReport(change, { ...log, counted }, moves.isRunning)
    : { usedUp: undefined, own: { newAtStep: -moves.pieces, finished: -moves.finished }, others: [] }
  const newAtStep = round(own.newAtStep - (counted ? onlyOnOrder(log.known) : 0), 6)
  const left = { newAtStep, finished: own.finished, bad: -log.bad }
  for (const { day, good, bad } of log.early ?? []) {
    const [qty, spoilt] = [good / piecesIn(log.unit), bad / piecesIn(log.unit)]
    const part = { newAtStep: -qty, finished: left.finished && -qty, bad: -spoilt }
    await correctInDay(change, { ...log, date: day }, moves, part)
    for (const of of ['newAtStep', 'finished', 'bad'] as const) left[of] = round(left[of] - part[of], 6)
  }
  await correctInDay(change, log, moves, { ...left, reports: -1 })
  await correctOthers(change, others)
  return usedUp
}

/** What its worker has reported there since may have found no room, so it is counted once more. */
async function takeOffDispatches(change: InCompany, log: Log, moves: KeptMoves) {
  const { rt, stepId, by } = log
  if (!Object.keys(moves.dispatches).length) return
  const free = []
  for (const later of await workMovesSince(change, moves)) {
    const report = await PROCESS_LOGS.get(change, later.report)
    // Those that were reported on a dispatch stay there.
    if (report?.by === by && report.rt === rt && !(report.wo in later.dispatches))
      free.push({ report, later })
  }
  for (const { dispatches } of [moves, ...free.map(({ later }) => later)].toReversed())
    await uncountOnDispatches(change, stepId, dispatches)
  for (const { report, later } of free) {
    const counted = { ...report, wo: orderNumberOf(report, later), until: report.at }
    const dispatches = await countOnDispatches(change, counted)
    await PROCESS_LOGS.put(change, { ...report, dispatch: Object.keys(dispatches)[0] })
    await keepWorkMoves(change, report.no, { ...later, dispatches })
  }
}

/** Brings back the material that was taken with the report, as far as it hadn't been picked before. */
async function bringBack(change: Acting, log: Log, moves: KeptMoves, usedUp: WorkOrder['usedUp'] = []) {
  const wo = log.order ?? log.wo
  const order = await eitherWorkOrder(change, wo)
  const lines: StockLine[] = usedUp.map((share) => ({ ...share, wh: LINE_STORE, wo }))
  for (const { sku, qty, cost, work, wo } of moves.line.filter((each) => each.qty)) {
    lines.push({ sku, wh: LINE_STORE, qty, wo, paid: wo ? undefined : (cost ?? 0), work })
  }
  if (lines.length)
    await bookStock(change, lines, {
      as: 'line',
      order: order?.order,
      rel: `撤回报工 ${log.no}`,
      record: wo,
      date: await dayInBooks(change, log.date),
    })
  await takeBackPick(change, log, moves)
  for (const pick of order ? await PICKS.all(change, { of: order.no }) : [])
    if (pick.report === log.no) await PICKS.remove(change, pick.no)
}
