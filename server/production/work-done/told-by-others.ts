/**
 * A worker and a leader may both report everything, each in portions of their own, and each piece counts once. So reports note
 * who else has told of their pieces. The worker reports 30; the leader 50, with these 30 among them; the worker 70 more:
 *
 *     PR-1  by the worker   qty 30                       told: [the leader, 30]
 *     PR-2  by the leader   qty 20   within: {PR-1: 30}  told: [the worker, 20]
 *     PR-3  by the worker   qty 50   within: {PR-2: 20}
 *
 * That makes 100, and the leader hasn't told of the last 50 yet.
 */
import type { Stored } from '../../../api/records'
import { round, sum, takenInTurn } from '../../../api/money'
import type { ProcessLog, Teller, ToldBy } from '../../../api/production/structure/process-logs'
import { DAY } from '../../../api/times'
import { firstIdAt } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { NOBODY } from '../orders/at-step'
import { PROCESS_LOGS } from '../structure/process-logs'
import { workMovesSince } from './work-moves'

type Log = Stored<'procLogs'>

/** Pieces may be told of again after a weekend. */
const LATELY = 4 * DAY

/** What was reported for a worker at a step in the last days. */
export async function reportedLately(reading: InCompany, at: { step: string; worker: string }) {
  const moves = await workMovesSince(reading, { ...at, id: firstIdAt(Date.now() - LATELY) })
  const logs = await Promise.all(moves.map(({ report }) => PROCESS_LOGS.get(reading, report)))
  return logs.filter((log) => log !== undefined)
}

const isBy =
  ({ filedBy, road }: Teller) =>
  (other: Teller) =>
    other.filedBy === filedBy && other.road === road

/** How many of a report's pieces somebody hasn't told of. */
export function untold(log: ProcessLog, teller: Teller) {
  if (isBy(teller)(log)) return 0
  return round(log.qty - (log.told?.find(isBy(teller))?.qty ?? 0), 6)
}

/** The report, once somebody has told of so many more of its pieces, or fewer. */
export function withTold(log: Log, { filedBy, road }: Teller, more: number, isUnpaid?: true): Log {
  const isTheirs = isBy({ filedBy, road })
  const qty = Math.max(0, round(more + (log.told?.find(isTheirs)?.qty ?? 0), 6))
  const others = log.told?.filter((each) => !isTheirs(each)) ?? []
  const told = qty ? [...others, { filedBy, road, qty, isUnpaid }] : others
  return { ...log, told: told.length ? told : undefined }
}

/** How many of a report's pieces others have told of. They all speak of the same ones. */
export const mostTold = (told: readonly ToldBy[] = []) => Math.max(0, ...told.map(({ qty }) => qty))

/** The number that was entered: what the report holds itself, and what stands in others. */
export const enteredQty = ({ qty, within = {} }: Pick<ProcessLog, 'qty' | 'within'>) =>
  sum([qty, ...Object.values(within)])

/**
 * Corrects the number that was entered to the `right` one. Answers the report with what stands in others now, and how many
 * pieces it has to hold itself.
 */
export async function sharedAnew(
  change: InCompany,
  log: Log,
  at: { step: string; worker: string },
  { right, user }: { right: number; user: number },
): Promise<{ log: Log; qty: number }> {
  const tellers = (log.told ?? []).filter(({ isUnpaid }) => !isUnpaid)
  const lately = (await reportedLately(change, at)).filter(({ no }) => no !== log.no)
  // Where too few were entered, the others stand in what the same colleagues have reported beyond them.
  const theirs = lately.filter((each) => tellers.some((teller) => isBy(teller)(each)))
  const within = await withinOthers(change, log, theirs, right)
  const qty = round(right - sum(Object.values(within)), 6)
  // What a report without a worker had counted before, a later one can't have told of.
  const fresh = Math.max(0, qty - (log.known?.onOrder ?? 0))
  const told = log.told?.map((each) => (each.isUnpaid ? { ...each, qty: Math.min(each.qty, fresh) } : each))
  const now = { ...log, told, within: Object.keys(within).length ? within : undefined }

  const others = tellers.filter((each) => ![log.filedBy, user].includes(each.filedBy))
  const most = others.toSorted((one, other) => other.qty - one.qty)[0]
  if (!most || most.qty <= qty) return { log: now, qty }
  // Where the report is withdrawn whole, nobody is thought to have meant the others.
  return keptAsTheirs(change, now, { qty, most, others: right ? lately.filter(isBy(log)) : [] })
}

/**
 * A colleague has told of more pieces than the corrected report has. They may have meant those of `others`, by its own user.
 * What is left was made, and stays as theirs: where a worker had typed 50 for 20, and the leader has told of 30, the report is
 * now the leader's, with 30 pieces, and the worker has told of 20 of them.
 */
async function keptAsTheirs(
  change: InCompany,
  log: Log,
  { qty, most, others }: { qty: number; most: ToldBy; others: readonly Log[] },
) {
  const meant = takenInTurn(
    most.qty - qty,
    others.map((each) => untold(each, most)),
  )
  for (const [at, each] of others.entries())
    if (meant[at]) await PROCESS_LOGS.put(change, withTold(each, most, meant[at]))
  const left = round(most.qty - sum(meant), 6)
  if (left <= qty) return { log: withTold(log, most, left - most.qty), qty }
  const { filedBy, road } = most
  const theirs = { ...withTold(log, most, -most.qty), filedBy, road }
  return { log: withTold(theirs, log, qty), qty: left }
}

/** How many of the `right` pieces stand in which others: no more than did, and what was lacking in `more`. */
async function withinOthers(change: InCompany, log: Log, more: readonly Log[], right: number) {
  const within = { ...log.within }
  const kept = takenInTurn(right, Object.values(within))
  const lacking = takenInTurn(
    Math.max(0, right - enteredQty(log)),
    more.map((each) => untold(each, log)),
  )
  const changes = [
    ...Object.entries(within).map(([no, qty], at) => ({ no, qty: kept[at]! - qty })),
    ...more.map(({ no }, at) => ({ no, qty: lacking[at]! })),
  ]
  for (const { no, qty } of changes) {
    const other = qty && (await PROCESS_LOGS.get(change, no))
    if (other) await PROCESS_LOGS.put(change, withTold(other, log, qty, log.by === NOBODY || undefined))
    within[no] = round((within[no] ?? 0) + qty, 6)
  }
  return Object.fromEntries(Object.entries(within).filter(([, qty]) => qty))
}
