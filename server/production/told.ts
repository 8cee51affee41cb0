/**
 * A worker and a leader may both report everything, each in portions of their own. So each report notes who else has told of
 * how many of its pieces, and within which others more of its own stand: they count once.
 */
import type { Stored } from '../../api/lists'
import { round, sum, takenInTurn } from '../../api/money'
import type { ProcessLog, Teller, Told } from '../../api/production/structure/process-logs'
import { DAY } from '../../api/times'
import { firstIdAt } from '../base/ids'
import type { InCompany } from '../base/lists'
import { PROCESS_LOGS } from './structure/process-logs'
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
export function toldOf<Log extends ProcessLog>(log: Log, { qty, ...teller }: Told): Log {
  const all = log.told ?? []
  const before = all.find(isBy(teller))?.qty ?? 0
  const now = { ...teller, qty: Math.max(0, round(before + qty, 6)) }
  const told = [...all.filter((each) => !isBy(teller)(each)), now].filter((each) => each.qty)
  return { ...log, told: told.length ? told : undefined }
}

/** How many of its pieces somebody has told of, or a report that would have paid nobody. */
export const toldMost = ({ told = [] }: ProcessLog, by: 'anybody' | 'unpaid' = 'anybody') =>
  Math.max(0, ...told.map(({ qty, isUnpaid }) => (by === 'anybody' || isUnpaid ? qty : 0)))

/** All that was reported with it, also what stands in others. */
export const wholeOf = ({ qty, within = {} }: Pick<ProcessLog, 'qty' | 'within'>) =>
  sum([qty, ...Object.values(within)])

/** A report with the `right` number of pieces: how many of them stand in others, and how many it has to hold itself. */
export async function sharedAnew(
  change: InCompany,
  log: Log,
  at: { step: string; worker: string },
  { right, user }: { right: number; user: number },
): Promise<{ log: Log; qty: number }> {
  const tellers = (log.told ?? []).filter(({ isUnpaid }) => !isUnpaid)
  const lately = (await reportedLately(change, at)).filter(({ no }) => no !== log.no)
  // Whoever tells of its pieces as well has told of those that it lacked.
  const more = lately.filter((each) => tellers.some((teller) => isBy(teller)(each)))
  const within = await withinOthers(change, log, more, right)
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
 * Somebody else has told of more pieces than the corrected report has. They may have meant those of `others` by the same user. What
 * is left was made, and stays as theirs: where a worker had typed 50 for 20, and the leader has told of 30, the report is now the
 * leader's, with 30 pieces, and the worker has told of 20 of them.
 */
async function keptAsTheirs(
  change: InCompany,
  log: Log,
  { qty, most, others }: { qty: number; most: Told; others: readonly Log[] },
) {
  const meant = takenInTurn(
    most.qty - qty,
    others.map((each) => untold(each, most)),
  )
  for (const [at, each] of others.entries())
    if (meant[at]) await PROCESS_LOGS.put(change, toldOf(each, { ...most, qty: meant[at] }))
  const left = round(most.qty - sum(meant), 6)
  if (left <= qty) return { log: toldOf(log, { ...most, qty: left - most.qty }), qty }
  const theirs = toldOf({ ...log, ...tellerOf(most) }, { ...most, qty: -most.qty })
  return { log: toldOf(theirs, { ...tellerOf(log), qty }), qty: left }
}

/** How many of the right pieces stand in which others: as far as there are so many, and of `more` what it lacked. */
async function withinOthers(change: InCompany, log: Log, more: readonly Log[], right: number) {
  const within = { ...log.within }
  const kept = takenInTurn(right, Object.values(within))
  const lacked = more.map((each) => untold(each, log))
  const found = takenInTurn(right - wholeOf(log), lacked)
  const changes = [
    ...Object.entries(within).map(([no, qty], at) => ({ no, qty: kept[at]! - qty })),
    ...more.map(({ no }, at) => ({ no, qty: found[at]! })),
  ]
  for (const { no, qty } of changes) {
    const other = qty && (await PROCESS_LOGS.get(change, no))
    if (other) await PROCESS_LOGS.put(change, toldOf(other, { ...tellerOf(log), qty }))
    within[no] = round((within[no] ?? 0) + qty, 6)
  }
  return Object.fromEntries(Object.entries(within).filter(([, qty]) => qty))
}

const tellerOf = ({ filedBy, road }: Teller): Teller => ({ filedBy, road })
