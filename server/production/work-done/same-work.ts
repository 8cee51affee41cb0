/**
 * Pieces that others have reported already count once. A worker has reported 30, and then the leader reports 50: asked whether
 * the 30 are among them, the leader says yes, and only 20 are booked. `told-by-others.ts` keeps who has told of which pieces.
 */
import { round, sum, takenInTurn } from '../../../api/money'
import { userOf } from '../../../api/production/floor/crews'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { StepInput } from '../../../api/production/structure/routings'
import { dayText, HOUR, instantOf, isWorkDay } from '../../../api/times'
import { heard } from '../../base/hears'
import type { Acting, InCompany } from '../../base/lists'
import { stockNamed } from '../../warehouse/stock/rows'
import type { Booker } from '../../warehouse/stock/stock'
import { inStockUnitIfKnown } from '../../warehouse/stock/units'
import { allOrdersAt, paidAt, piecesOf } from '../orders/at-step'
import { eitherWorkOrder } from '../orders/chained'
import { payOnOrder } from '../orders/progress'
import { dropLog, keepLog, PROCESS_LOGS } from '../structure/process-logs'
import { speaksOf } from './counted-unpaid'
import { WHOLE_ORDER } from './daily-output'
import { enterOthers, isOtherBatch, isSameBatch } from './same-question'
import type { Entered, Target } from './target'
import { enteredQty, mostTold, reportedLately, untold, withTold } from './told-by-others'
import { payFor } from './wages'
import { workMovesOf } from './work-moves'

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
export const reportedBefore = async (change: Booker, target: Target, entered: Entered) =>
  (await toldByOthers(change, target, entered)) ?? madeByOthers(change, target, entered)

/**
 * What a work order needs may have been made by colleagues, so whoever reports more than it still lacks is asked whether those
 * pieces are the same. A few too many are just that: whoever tells of a colleague's pieces tells of all in a report, or most. And
 * where the colleague's report has told of theirs, the order lacks hardly any of them.
 */
async function madeByOthers(
  change: Booker,
  { order, at }: Target,
  entered: Entered,
): Promise<Earlier | undefined> {
  const { by, qty, dispatch } = entered
  if (!by || !order || !at) return undefined
  const { logs, lacking } = await paidAt(change, order, { at })
  const others = logs.filter(
    (log) => untold(log, entered) && (dispatch ? log.wo !== dispatch.no : log.worker !== by.id),
  )
  const log = others.at(-1)
  const same = Math.min(round(qty - lacking, 6), piecesOf(others, entered.unit, at))
  const isMost = log && same > piecesOf([log], entered.unit, at) / 2
  const isTold = same > Math.max(qty / 2, piecesOf(others, entered.unit, at) / 10)
  if (!log || !(isMost || isTold) || !(await isSameBatch(change, others, questionOf(entered, same))))
    return undefined
  return { log, qty: same, within: { [log.no]: same } }
}

/** Pieces of an earlier report that are among the entered ones: `qty` in its own unit, `entered` in theirs. */
interface Share {
  log: ProcessLog
  qty: number
  entered: number
}

/**
 * The pieces that other people, or other screens, have reported, and of which this one hasn't told yet: the user is asked
 * whether they are among the new ones. It doesn't matter in which portions and on which of the last days either tells of them.
 */
async function toldByOthers(change: Booker, target: Target, entered: Entered): Promise<Earlier | undefined> {
  if (!change.entry || !entered.qty) return undefined
  const { qty, unit, named = [] } = entered
  const logs = await likelyLogs(change, target, entered)
  let others = await untoldOfOthers(change, target, entered, logs)
  const newest = others.at(-1)
  if (!newest) return undefined
  const portions = portionsOf(newest, logs, entered)
  if (portions.length) others = [newest]
  else if (await makesOtherPieces(change, entered, newest)) others = addingUpTo(entered, others)
  const shares = sharedOut(qty + piecesOf(portions, unit), unit, others)
  if (!shares.length) return undefined
  const same = sum(shares, (share) => share.entered)
  const undrawn = await untaken(change, named, shares)
  const note = ({ sql }: Pick<Booker, 'sql'>) => noteTold({ ...change, sql }, target, entered, shares)
  const { drops, ...question } = questionOf(entered, same)
  if (!(await isSameBatch(change, others, { ...question, drops: drops && !undrawn.length, note })))
    return undefined
  if (portions.length && !(await keepsTheirs(change, target, newest, portions))) return undefined
  await note(change)
  const within = Object.fromEntries(shares.map(({ log, entered }) => [log.no, entered]))
  return { log: others.at(-1)!, qty: same, within, named: undrawn }
}

/** How many of each earlier report's pieces are among so many, the oldest report first. */
function sharedOut(pieces: number, unit: string, logs: readonly ProcessLog[]) {
  const sizes = logs.map((log) => piecesOf([log], unit))
  const entered = takenInTurn(pieces, sizes)
  const shares = logs.map((log, at): Share => {
    return { log, qty: (log.qty * entered[at]!) / sizes[at]!, entered: entered[at]! }
  })
  return shares.filter((share) => share.entered)
}

/** Where all are the same, nothing is booked, but a worker's report is turned down all the same, and a dispatch closed. */
function questionOf({ qty, unit, filedBy, dispatch, report }: Entered, same: number) {
  const rest = round(qty - same, 6)
  return { filedBy, unit, rest, drops: !rest && dispatch?.of !== 'step' && report === undefined }
}

/** What others have reported and may be the same: each with only those of its pieces that this user hasn't told of. */
async function untoldOfOthers(change: Booker, target: Target, entered: Entered, logs: readonly ProcessLog[]) {
  const others: ProcessLog[] = []
  for (const log of logs.toReversed()) {
    const qty = untold(log, entered)
    if (!qty || (endsDispatch(entered) && log.dispatch)) continue
    const all = round(piecesOf(portionsOf(log, logs, entered), entered.unit) + entered.qty, 6)
    if (await isForOtherOrder(change, log, target, { ...entered, qty: all })) continue
    // That settles the older ones, too.
    if (await isOtherBatch(change, log, entered)) break
    others.unshift({ ...log, qty })
  }
  return others
}

/** What ends a dispatch is what nobody has reported on one. */
const endsDispatch = ({ dispatch }: Entered) => dispatch?.of === 'step'

/** Whether somebody reports other pieces than their colleagues, so that only equal numbers tell of the same ones. */
async function makesOtherPieces(change: Booker, entered: Entered, newest: ProcessLog) {
  const { by, qty, unit, filedBy, day = dayText() } = entered
  // Who tells of an earlier day tells of all that a report of then has.
  if (newest.date < day && qty < piecesOf([newest], unit)) return true
  // What workers say of their own reports doesn't speak for their leader.
  const users = by && newest.filedBy === userOf(by) ? [filedBy] : [filedBy, newest.filedBy]
  return Boolean(by) && !endsDispatch(entered) && enterOthers(change, users)
}

/**
 * The newest reports that make up exactly so many pieces, or all where more are entered at once. Who makes 50 each day reports them
 * at about the same hour, so those of the working day before are others.
 */
function addingUpTo({ qty, unit }: Entered, logs: ProcessLog[]) {
  if (logs.length > 1 && piecesOf(logs, unit) <= qty) return logs
  const since = Date.now() - (isWorkDay(dayText(-1)) ? 22 : 70) * HOUR
  const likely = logs.filter(({ at = '' }) => instantOf(at) > since)
  const from = likely.findLastIndex((_, at) => piecesOf(likely.slice(at), unit) === qty)
  return from < 0 ? likely.filter((log) => piecesOf([log], unit) === qty).slice(-1) : likely.slice(from)
}

/** What the user has reported since a colleague did, if it comes to exactly as many pieces with the entered ones. */
function portionsOf(theirs: ProcessLog, logs: readonly ProcessLog[], entered: Entered) {
  const since = logs.slice(logs.findIndex(({ no }) => no === theirs.no) + 1)
  const own = since.filter((log) => !log.told && !untold(log, entered))
  const all = round(piecesOf(own, entered.unit) + entered.qty, 6)
  return !theirs.told && piecesOf([theirs], entered.unit) === all ? own : []
}

declare module '../../base/hears' {
  interface Hears {
    /** Takes back a report whose pieces were reported twice. */
    toldTwice(change: Acting, report: string): Promise<unknown>
  }
}

/**
 * A colleague's report and these `portions` tell of the same pieces, and all were paid. Those that have named their material stay.
 * The colleague's does as well where its order was full by then, so that forms proposed the next one. Answers whether it stays.
 */
async function keepsTheirs(
  change: Booker,
  { wo }: Target,
  theirs: ProcessLog,
  portions: readonly ProcessLog[],
) {
  const other = theirs.order ?? theirs.wo
  const isElsewhere = other !== wo && (await eitherWorkOrder(change, other)) !== undefined
  const stays = isElsewhere || (await workMovesOf(change, theirs.no))?.used !== undefined
  for (const takeBack of heard('toldTwice'))
    for (const { no } of stays ? portions : [theirs]) await takeBack(change as Acting, no)
  return stays
}

/** What was reported lately for the same worker. Whoever pays nobody speaks of all that was made for the order. */
async function likelyLogs(reading: InCompany, { order, key }: Target, { by }: Entered) {
  if (by) return by.id ? reportedLately(reading, { step: key, worker: by.id }) : []
  const logs = order ? await PROCESS_LOGS.all(reading, { of: order.no }) : []
  // Pieces that another of them had counted before stand in that one.
  return logs
    .filter((log) => speaksOf(log, key))
    .map((log) => ({ ...log, qty: round(log.qty - (log.known?.onOrder ?? 0), 6) }))
}

/**
 * Whether both are surely for different work orders: then they are different pieces. Once an order is full, forms propose the
 * next one, so only an order that takes pieces still was there to be chosen; the same pieces are as many then. A dispatch was made
 * for its own order.
 */
async function isForOtherOrder(
  reading: InCompany,
  log: ProcessLog,
  { at, wo }: Target,
  { qty, unit, dispatch }: Entered,
) {
  const other = log.order ?? log.wo
  if (wo === undefined || other === wo) return false
  const areAsMany = piecesOf([{ ...log, qty: enteredQty(log) }], unit) === qty
  if (at && dispatch?.of !== 'step' && areAsMany)
    return (await allOrdersAt(reading, at)).some((offered) => offered.wo === other)
  return (await eitherWorkOrder(reading, other)) !== undefined
}

/** Notes in the earlier reports that this user has told of their pieces as well. */
async function noteTold(change: Booker, target: Target, { by, unit, ...teller }: Entered, shares: Share[]) {
  for (const { log, qty, entered } of shares) {
    const before = (await PROCESS_LOGS.get(change, log.no))!
    const now = withTold(before, teller, qty, by ? undefined : true)
    await PROCESS_LOGS.put(change, now)
    const fresh = round(mostTold(now.told) - mostTold(before.told), 6)
    if (fresh && now.unset && now.step === WHOLE_ORDER)
      await payAtStep(change, target, now, { qty: fresh, entered: (entered * fresh) / qty, unit })
  }
}

/**
 * Nobody sets a price for a whole order, so its pieces earn what any piece does. Those that are told of at a step as well earn
 * what they do there.
 */
async function payAtStep(
  change: Booker,
  { at, op, name }: Target,
  log: ProcessLog,
  { qty, entered, unit }: Omit<Share, 'log'> & { unit: string },
) {
  const pay = await payFor(change, { at, op, name, unit, qty: entered, day: log.date })
  if (pay.unset) return
  const before = await payFor(change, { name: '', unit: log.unit, qty })
  const wage = round(log.wage + pay.wage - before.wage)
  // Only what was done at one step alone can have its terms, such as time pay.
  const isAll = mostTold(log.told) === log.qty
  const rate = isAll && pay.mode !== '计件' ? pay.rate : round(wage / log.qty, 6)
  await dropLog(change, log, { keepsPlace: true })
  await keepLog(change, { ...log, ...(isAll && pay), rate, wage, unset: isAll ? undefined : true }, log.no)
  await payOnOrder(change, log.order ?? log.wo, { op: 0, wage: round(wage - log.wage), hours: 0 })
}

/**
 * What the earlier reports haven't taken of the material for `qty` of their pieces. A leader's report takes nothing where
 * nothing was picked and nothing lies at the line.
 */
async function untaken(
  reading: InCompany,
  inputs: readonly StepInput[],
  reports: readonly { log: ProcessLog; qty: number }[],
) {
  const left = []
  for (const input of inputs) {
    const { sku, name, unit, qty: needed } = input
    const [row] = await stockNamed(reading, { sku, name: sku ? '' : name })
    const code = row?.sku ?? sku
    const inStock = (row && (await inStockUnitIfKnown(reading, input, row))) || needed
    let taken = 0
    for (const { log, qty } of reports) {
      const { used, line = [] } = (await workMovesOf(reading, log.no)) ?? {}
      const isSame = (other: StepInput) => (other.sku || other.name) === (sku || name) && other.unit === unit
      // What was picked for the work order stands in the log. At the line, some lay for everybody.
      const picked = log.used?.[code] ?? log.used?.[name] ?? 0
      const free = line.filter((each) => each.sku === code && !each.wo)
      const fromStock = picked + sum(free, (each) => each.qty)
      const all = used ? sum(used.filter(isSame), (each) => each.qty) : (fromStock * needed) / inStock
      taken += (all * qty) / log.qty
    }
    if (round(needed - taken, 4) > 0) left.push({ ...input, qty: round(needed - taken, 4) })
  }
  return left
}
