/**
 * Pieces that others have reported already count once. A worker has reported 60, and in the evening the leader enters 100. Asked
 * whether the 60 are among them, the leader says yes, and the report holds the other 40. It keeps the 100 as well: once the worker's 60
 * are corrected to 50, it holds 50.
 */
import { figureText, partsOf, round, sum, takenInTurn } from '../../../api/money'
import type { ProcessLog, Teller } from '../../../api/production/structure/process-logs'
import type { StepInput } from '../../../api/production/structure/routings'
import { DAY, dayText, instantOf, timeText } from '../../../api/times'
import { firstIdAt, timeOfId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { stockNamed } from '../../warehouse/stock/rows'
import type { Booker } from '../../warehouse/stock/stock'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { allOrdersAt, paidAt, piecesOf } from '../orders/at-step'
import { PROCESS_LOGS } from '../structure/process-logs'
import { speaksOf } from './counted-unpaid'
import { isSameBatch } from './same-question'
import type { Entered, Target } from './target'
import { reportsSince, workMovesOf } from './work-moves'

/** So many of the entered pieces stand in earlier reports. */
interface Earlier extends Required<Pick<ProcessLog, 'among'>> {
  qty: number
  /** Of the material that the worker names: what those reports haven't taken, and what they have. */
  named: StepInput[]
  taken: StepInput[]
}

/** So many of the entered pieces stand in this report, and are that part of it. */
interface Share {
  log: ProcessLog
  qty: number
  part: number
}

/** Pieces may be told of again after a weekend. */
const LATELY = 4 * DAY

/** Whoever enters pieces is asked whether others' are among them. A corrected report keeps the answer, and is reckoned anew. */
export async function reportedBefore(
  change: Booker,
  target: Target,
  entered: Entered,
): Promise<Earlier | undefined> {
  const { qty, unit, corrects, named = [] } = entered
  if (!qty || (corrects ? !corrects.among : !change.entry)) return undefined
  const shares = await sharesOfOthers(change, target, entered)
  const [same, logs] = [sum(shares, (share) => share.qty), shares.map(({ log }) => log)]
  if (!corrects) {
    const [known, rest, all] = [same, round(qty - same, 6), qty].map((pieces) => figureText(pieces) + unit)
    const yes = same < qty ? `含已报的 ${known}，再记 ${rest}` : '都已报过，不再记'
    const answers = { same: yes, other: `另外 ${all}`, again: true } as const
    if (!same || !(await isSameBatch(change, logs, entered, answers))) return undefined
  }
  const reports = corrects?.among?.reports ?? logs.map(({ no }) => no)
  return { qty: same, among: { entered: qty, reports }, ...(await takenBefore(change, named, shares)) }
}

/**
 * Which of the entered pieces others may have reported for the same worker. What the order needs may have been made by colleagues,
 * too: those that it doesn't lack any more may be theirs.
 */
async function sharesOfOthers(change: Booker, target: Target, entered: Entered) {
  const { order, at } = target
  const likely = await likelyLogs(change, target, entered)
  const isOwn = isBy(entered)
  const ofOrder = likely.filter((log) => isOwn(log) || target.wo === orderOf(log))
  const own = untold(ofOrder, entered.qty, target, entered)
  const shares = own.length ? own : untold(likely, entered.qty, target, entered)
  if (shares.length || !entered.by || !order || !at) return shares
  const { logs, lacking } = await paidAt(change, order, { at })
  return untold(logs, Math.max(0, round(entered.qty - lacking, 6)), target, entered)
}

/** The first so many pieces of those that others have reported, and of which this user hasn't told yet. */
function untold(logs: readonly ProcessLog[], most: number, { at }: Target, entered: Entered): Share[] {
  const { qty, unit, dispatch, corrects, day = dayText() } = entered
  const [isOwn, pieces] = [isBy(entered), (log: ProcessLog) => piecesOf([log], unit, at)]
  const place = logs.findIndex(({ no }) => no === corrects?.no)
  const inTurn = (place < 0 ? logs : logs.slice(0, place)).toSorted((a, b) =>
    toldAt(a).localeCompare(toldAt(b)),
  )
  // What ends a dispatch is what nobody has reported on one.
  const isOther = (log: ProcessLog) => !isOwn(log) && !(log.dispatch && dispatch?.of === 'step')
  const others = inTurn.filter(isOther).map((log) => ({ log, qty: pieces(log) }))
  for (const { among, ...log } of inTurn.filter(isOwn)) {
    const named = others.filter((other) => among?.reports.includes(other.log.no))
    const told = takenInTurn(
      pieces({ ...log, qty: among?.entered ?? 0 }),
      named.map(({ qty }) => qty),
    )
    for (const [each, other] of named.entries()) other.qty = round(other.qty - told[each]!, 6)
  }
  // Tickets come in any order, so the day's report of the same number is meant, also after others were told apart.
  const isMeant = (log: ProcessLog) =>
    corrects ? corrects.among!.reports.includes(log.no) : log.date === day && pieces(log) === qty
  // Who has entered new pieces since then has told the earlier ones apart.
  const isApart = (log: ProcessLog) =>
    !isMeant(log) && inTurn.slice(inTurn.indexOf(log)).some((own) => isOwn(own) && own.qty)
  const likely = others
    .filter(({ log }) => !isApart(log))
    .toSorted((a, b) => Number(isMeant(b.log)) - Number(isMeant(a.log)))
  return partsOf(likely, most).map(({ log, qty }) => ({ log, qty, part: qty / pieces(log) }))
}

const orderOf = ({ order, wo }: ProcessLog) => order ?? wo

const isBy =
  ({ filedBy, road }: Teller) =>
  (log: ProcessLog) =>
    log.filedBy === filedBy && log.road === road

/**
 * What a manager confirms in the evening was told before, and says nothing of what a colleague has told of since. Nor does a ticket of an
 * earlier day: it speaks of that day.
 */
const toldAt = ({ report, at, date, ofShift }: ProcessLog) =>
  report ? timeText(timeOfId(report)) : at && (ofShift || at.startsWith(date)) ? at : `${date} 24`

/** What may tell of the same pieces. Whoever pays nobody speaks of all that was made for the order. */
async function likelyLogs(
  reading: InCompany,
  { order, at, key, wo }: Target,
  { by, corrects, dispatch, filedBy, road, report, day }: Entered,
) {
  if (!by) {
    const logs = order ? await PROCESS_LOGS.all(reading, { of: order.no }) : []
    // Pieces that another of them had counted before stand in that one.
    return logs
      .filter((log) => speaksOf(log, key))
      .map((log) => ({ ...log, qty: round(log.qty - (log.known?.onOrder ?? 0), 6) }))
  }
  const [on, told] = [corrects?.ofShift ? undefined : (corrects?.date ?? day), corrects?.at ?? timeText()]
  // What a manager confirms was told on its day. Others who name an earlier day have found its tickets.
  const isLate = on !== undefined && !told.startsWith(on)
  const since = { step: key, worker: by.id, id: firstIdAt(instantOf(isLate ? on : told) - LATELY) }
  const lately = by.id ? await reportsSince(reading, since) : []
  const isOwn = isBy({ filedBy, road })
  const isOther = (log: ProcessLog) => !isOwn(log) && wo !== undefined && wo !== orderOf(log)
  if (corrects) return lately.filter((log) => !isOther(log) || corrects.among!.reports.includes(log.no))
  // Tickets of an earlier day come in any order, so none tells the others apart.
  const isOfThen = (log: ProcessLog) => log.date === on && (log.among || !isOwn(log))
  const logs = isLate && !report ? lately.filter(isOfThen) : lately
  // Once an order is full, forms propose the next one. One that takes pieces still was there to be chosen.
  const open =
    at && dispatch?.of !== 'step' && logs.some(isOther) ? await allOrdersAt(reading, at) : undefined
  const isProposed = (log: ProcessLog) => open && !open.some(({ wo }) => wo === orderOf(log))
  return logs.filter((log) => !isOther(log) || isProposed(log))
}

/**
 * What the earlier reports have taken of the material for these pieces. A leader's report takes nothing where nothing was picked and
 * nothing lies at the line.
 */
async function takenBefore(reading: InCompany, inputs: readonly StepInput[], shares: readonly Share[]) {
  const [left, all]: [StepInput[], StepInput[]] = [[], []]
  for (const input of inputs) {
    const { sku, name, unit, qty: needed } = input
    const [row] = await stockNamed(reading, { sku, name: sku ? '' : name })
    const code = row?.sku ?? sku
    const inStock = (row && (await inStockUnitIfKnown(reading, input, row))) || needed
    let taken = 0
    for (const { log, part } of shares) {
      const { used, line = [] } = (await workMovesOf(reading, log.no)) ?? {}
      const isSame = (other: StepInput) => (other.sku || other.name) === (sku || name) && other.unit === unit
      // What was picked for the work order stands in the log. At the line, some lay for everybody.
      const picked = log.used?.[code] ?? log.used?.[name] ?? 0
      const free = line.filter((each) => each.sku === code && !each.wo)
      const fromStock = picked + sum(free, (each) => each.qty)
      taken += part * (used ? sum(used.filter(isSame), (each) => each.qty) : (fromStock * needed) / inStock)
    }
    const rest = Math.max(0, round(needed - taken, 4))
    if (rest) left.push({ ...input, qty: rest })
    if (rest < needed) all.push({ ...input, qty: round(needed - rest, 6) })
  }
  return { named: left, taken: all }
}
