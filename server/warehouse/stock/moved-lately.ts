/**
 * What has moved since yesterday, for the question whether a movement is one that a colleague, or another screen, has
 * entered already. `bookStock` asks before it books.
 */
import { round } from '../../../api/money'
import { dayText, midnight, timeText } from '../../../api/times'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { firstIdAt, newId, timeOfId } from '../../base/database'
import { type Subject, tellSubject } from '../../base/corrections'
import { isSame } from '../../base/same-event'
import { memberById } from '../../org/people'
import { hadLeft, type Paper } from '../costs/document-costs'
import type { Entered } from '../documents/document-log'
import type { Booked, Booker, Movement, Served, StockLine } from './movement'
import { stockRowOf } from './rows'
import { inStockUnitIfKnown } from './units'

/** Costs, bills and goods under way rest on what has moved for these, so their movements are never taken back. */
const ORDERS: readonly string[] = ['work', 'sale', 'purchase', 'transfer']

export type Earlier = Paper & Entered & { handler: string }

/** Finished goods have a code of their own for each order, and their product's name. */
export const calledAlike = (name: string) => name.replace(/^成品·/, '')

/**
 * Asks about each booking of somebody else, or of another screen, that has moved the same quantity of the same goods in
 * the same direction. Of those that the user calls the same, `replaced` are to be taken back, since they are booked
 * anew now. The codes in `there` have moved for another order: that stands, and they aren't moved again.
 */
export async function sameLately(change: Booker, lines: readonly StockLine[], moving: Movement) {
  const [replaced, there] = [[] as Earlier[], new Set<string>()]
  const { entry } = change
  const asked =
    entry && moving.serves?.kind !== 'count'
      ? lines.filter((line) => line.qty && isOwnEvent(line, lines, moving))
      : []
  const lately = await Promise.all(asked.map((line) => movedLately(change, line, moving)))
  const found = new Map<number, Earlier[]>()
  for (const [at, line] of asked.entries()) {
    const taken = [...found.values()].flat()
    const moves = lately[at]!.filter((move) => !taken.some(({ id }) => id === move.id))
    for (const move of moves) {
      if (!mayBeSame(change, move, line, moving) || !(await isAsMuch(change, move, line))) continue
      found.set(move.booking, [...(found.get(move.booking) ?? []), move])
      break
    }
  }
  for (const [booking, moves] of found) {
    const { user_id, handler, kind, ...first } = moves[0]!
    const who = (await memberById(change, user_id))?.name ?? handler
    // A paper by hand may say nothing of what it was for.
    const rel = first.rel.replace(/^—?$/, hadLeft(kind) ? '出库' : '入库')
    const what = moves.map(({ mat, qty, unit }) => `${calledAlike(mat)} ${qty} ${unit}`).join('、')
    const question = `${who} 已登记过 ${what}（${rel}，${timeOf(booking)}）。是同一批吗？`
    const drops = isNoMore(moving.serves, moves[0]!) || undefined
    if (!(await isSame(change, { id: `stock ${booking}`, question, drops }))) continue
    const stands = ORDERS.includes(first.serves) && first.served
    if (stands) for (const line of asked) if (moves.some((move) => isOf(move, line))) there.add(line.sku)
    if (!stands) replaced.push(...(await allOf(change, moves)))
  }
  return { replaced, there }
}

const isOf = ({ sku, mat }: Earlier, line: StockLine) =>
  sku === line.sku || calledAlike(mat) === calledAlike(line.fresh?.name ?? '')

/** Nobody is asked about the line where a report, or the store from which the goods come, is asked about already. */
export function isOwnEvent({ sku, wh, qty }: StockLine, lines: readonly StockLine[], { as }: Movement) {
  if (wh !== LINE_STORE) return true
  return !(as === 'line' && qty < 0) && !lines.some((other) => other.sku === sku && other.qty * qty < 0)
}

/**
 * How as much, if that can be, has moved to or from that store by somebody else or on another screen, the newest first.
 * The index alone passes over the thousands that one person may enter on one screen.
 */
async function movedLately(change: Booker, line: StockLine, { filed }: Movement) {
  const { sql, session, entry } = change
  const { sku, wh, qty, unit = '', fresh } = line
  const [user, { road }] = [filed ?? session.user, entry!]
  const name = calledAlike((await stockRowOf(change, sku))?.name ?? fresh?.name ?? '')
  const lately = await sql<Earlier>`select * from stock_docs
    where company = ${session.company} and wh = ${wh} and mat in (${name}, ${`成品·${name}`})
      and booking >= ${firstIdAt(midnight(-1))} and not (road = ${road} and user_id = ${user})
      and qty > 0 and (abs(qty - ${Math.abs(qty)}) < 0.0001 or (unit <> ${unit} and ${unit} <> ''))
    order by booking desc`
  return lately.filter(({ kind }) => hadLeft(kind) === qty < 0)
}

function mayBeSame({ entry }: Booker, move: Earlier, { qty }: StockLine, moving: Movement) {
  const { as, serves, vid = serves?.party } = moving
  if (entry!.own.has(`stock ${move.booking}`)) return false
  // A sale and a transfer are two events. A paper by hand may tell of either.
  const kind = kindOf(as, qty)
  const other = kindOf(move.reason, qty)
  if (kind && other && kind !== other) return false
  if ((as === move.reason || (kind === 'sale' && other)) && vid && move.party && vid !== move.party)
    return false
  if (!serves || serves.kind !== move.serves) return true
  if (serves.no && move.served && serves.no !== move.served) return false
  return !(serves.rest && (serves.no ?? '') === move.served)
}

/** What is made comes in, and what is used goes out, whichever way. */
function kindOf(as: string, qty: number) {
  if (as === 'hand') return undefined
  if (as === 'sold') return 'sale'
  return as === 'other' || as === 'line' || as === 'issue' ? (qty > 0 ? 'made' : 'used') : as
}

async function isAsMuch(change: Booker, move: Earlier, { sku, qty, unit = move.unit }: StockLine) {
  const converted = await inStockUnitIfKnown(change, { qty, unit }, { sku, unit: move.unit })
  return converted !== undefined && Math.abs(Math.abs(converted) - move.qty) < 0.0001
}

/** Whether what is being entered would add nothing to what has moved: a paper by hand, or the same record's once more. */
const isNoMore = (serves: Served | undefined, found: Earlier) =>
  !serves || (!serves.ends && serves.kind === found.serves && [undefined, found.served].includes(serves.no))

/** All that the booking has done with these goods, also at the line. Nobody is asked about it again, nor takes it back. */
async function allOf({ sql, session: { company } }: Booker, moves: readonly Earlier[]) {
  const all: Earlier[] = []
  for (const sku of new Set(moves.map((move) => move.sku)))
    all.push(
      ...(await sql<Earlier>`select * from stock_docs
        where company = ${company} and sku = ${sku} and booking = ${moves[0]!.booking} and qty > 0`),
    )
  for (const { id } of all)
    await sql`update stock_docs set booking = 0, undo = '' where company = ${company} and id = ${id}`
  return all
}

const timeOf = (booking: number) => {
  const text = timeText(timeOfId(booking))
  return `${text.startsWith(dayText()) ? '' : '昨天 '}${text.slice(11, 16)}`
}

/**
 * What a movement has in common with the one that is entered in its place: for whom its goods move, or at most as many of them. A paper by hand
 * names nobody, so it may be any other one of these goods, or with this quantity.
 */
export function subjectOfMove(
  goods: readonly { sku: string; moved: number }[],
  { served, party }: Pick<Entered, 'served' | 'party'>,
): Subject {
  const parts: Record<string, number> = {}
  for (const { sku, moved } of goods) {
    const what = `${moved < 0 ? 'out' : 'in'} ${sku}`
    parts[what] = round((parts[what] ?? 0) + Math.abs(moved), 6)
  }
  const byHand = Object.entries(parts).flat()
  const names = served || party ? [`moved for ${served || party}`] : byHand.map((each) => `moved ${each}`)
  return { names, parts }
}

/** How a request enters this movement, so that the next one can be asked about it. */
export function enteredBy(
  change: Booker,
  movement: Movement,
  lines: readonly StockLine[],
  booked: readonly Booked[],
): Entered | undefined {
  const { entry, session } = change
  const { as, serves, vid, filed } = movement
  // Who enters what a count has found, or missed, is asked by `movedBefore`.
  if (!entry || as === 'count') return undefined
  const booking = newId()
  entry.own.add(`stock ${booking}`)
  const { kind = '', no = '', party = '' } = serves ?? {}
  const head = { booking, road: entry.road, user_id: filed ?? session.user }
  const entered = { ...head, serves: kind, served: no, party: vid ?? party }
  const own = booked.flatMap(({ row, moved }, at) =>
    row && moved && isOwnEvent(lines[at]!, lines, movement) ? { sku: row.sku, moved } : [],
  )
  tellSubject(change, subjectOfMove(own, entered))
  return entered
}
