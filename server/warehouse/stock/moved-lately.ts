/**
 * What has moved since yesterday, for the question whether a movement is one that a colleague, or another screen, has
 * entered already. `bookStock` asks before it books, and notes afterwards what it has booked.
 */
import { dayText, midnight, timeText } from '../../../api/times'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { newId } from '../../base/database'
import { pruning } from '../../base/jobs'
import type { InCompany } from '../../base/lists'
import { isSame } from '../../base/twins'
import { madeIn } from '../../base/made-in'
import type { Booked, Booker, Movement, Served, StockLine } from './movement'
import { stockRowOf } from './rows'
import { inStockUnitIfKnown } from './units'

export const movedTables = [
  ...madeIn(
    2,
    // `booking` is one call of `bookStock`, and `serves` the record for which it moved them.
    `create table stock_moves (
    company bigint not null, id bigint not null, booking bigint not null, at bigint not null, user_id bigint not null,
    who text not null, road text not null, reason text not null, goods text not null, sku text not null,
    wh text not null, qty double precision not null, unit text not null, serves text not null, no text not null,
    party text not null, order_no text not null, rel text not null, primary key (company, id));
  create index stock_moves_by_age on stock_moves (at)`,
    `create index stock_moves_of_goods on stock_moves (company, goods, wh, road, user_id)`,
  ),
  `alter table stock_moves add column doc bigint not null default 0`,
]

const since = () => midnight(-1)

export const pruneMoves = pruning((sql) => sql`delete from stock_moves where at < ${since()}`)

/** Costs, bills and goods under way rest on what has moved for these, so their movements are never taken back. */
const ORDERS: readonly string[] = ['work', 'sale', 'purchase', 'transfer']

export interface Earlier {
  id: number
  doc: number
  booking: number
  at: number
  who: string
  road: string
  reason: string
  goods: string
  sku: string
  wh: string
  qty: number
  unit: string
  serves: string
  no: string
  party: string
  order_no: string
  rel: string
}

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
    const { who, at, qty } = moves[0]!
    // A paper by hand may say nothing of what it was for.
    const rel = moves[0]!.rel.replace(/^—?$/, qty < 0 ? '出库' : '入库')
    const what = moves.map(({ goods, qty, unit }) => `${goods} ${Math.abs(qty)} ${unit}`).join('、')
    const question = `${who} 已登记过 ${what}（${rel}，${timeOf(at)}）。是同一批吗？`
    const drops = isNoMore(moving.serves, moves[0]!) || undefined
    if (!(await isSame(change, { id: `stock ${booking}`, question, drops }))) continue
    const stands = ORDERS.includes(moves[0]!.serves) && moves[0]!.no
    if (stands) for (const line of asked) if (moves.some((move) => isOf(move, line))) there.add(line.sku)
    if (!stands) replaced.push(...(await allOf(change, moves)))
  }
  return { replaced, there }
}

const isOf = ({ sku, goods }: Earlier, line: StockLine) =>
  sku === line.sku || goods === calledAlike(line.fresh?.name ?? '')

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
  const [user, { road }] = [filed?.id ?? session.user, entry!]
  const goods = (await stockRowOf(change, sku))?.name ?? fresh?.name ?? ''
  return sql<Earlier>`select * from stock_moves
    where company = ${session.company} and wh = ${wh} and goods = ${calledAlike(goods)}
      and not (road = ${road} and user_id = ${user})
      and at >= ${since()} and qty * ${qty} > 0
      and (abs(qty - ${qty}) < 0.0001 or (unit <> ${unit} and ${unit} <> ''))
    order by at desc`
}

function mayBeSame({ entry }: Booker, move: Earlier, { qty }: StockLine, moving: Movement) {
  const { as, serves, vid = serves?.party } = moving
  if (entry!.own.has(`stock ${move.booking}`)) return false
  // A sale and a transfer are two events. A paper by hand may tell of either.
  const kind = kindOf(as, qty)
  const other = kindOf(move.reason, qty)
  if (kind && other && kind !== other) return false
  if (as === move.reason && vid && move.party && vid !== move.party) return false
  if (!serves || serves.kind !== move.serves) return true
  if (serves.no && move.no && serves.no !== move.no) return false
  return !(serves.rest && (serves.no ?? '') === move.no)
}

/** What is made comes in, and what is used goes out, whichever way. */
function kindOf(as: string, qty: number) {
  if (as === 'hand') return undefined
  return as === 'other' || as === 'line' || as === 'issue' ? (qty > 0 ? 'made' : 'used') : as
}

async function isAsMuch(change: Booker, move: Earlier, { sku, qty, unit = move.unit }: StockLine) {
  const converted = await inStockUnitIfKnown(change, { qty, unit }, { sku, unit: move.unit })
  return converted !== undefined && Math.abs(converted - move.qty) < 0.0001
}

/** Whether what is being entered would add nothing to what has moved: a paper by hand, or the same record's once more. */
const isNoMore = (serves: Served | undefined, found: Earlier) =>
  !serves || (!serves.ends && serves.kind === found.serves && [undefined, found.no].includes(serves.no))

/** All that the booking has done with these goods, also at the line. Nobody is asked about it again. */
async function allOf({ sql, session }: Booker, moves: readonly Earlier[]) {
  const all: Earlier[] = []
  const { booking } = moves[0]!
  for (const sku of new Set(moves.map((move) => move.sku)))
    all.push(
      ...(await sql<Earlier>`delete from stock_moves
        where company = ${session.company} and booking = ${booking} and sku = ${sku} returning *`),
    )
  return all
}

/** What moved by that document was entered wrongly, so nobody is asked any more whether theirs is the same. */
export const forgetMoved = ({ sql, session: { company } }: InCompany, doc: number) =>
  sql`delete from stock_moves where company = ${company} and booking in (
    select booking from stock_moves where company = ${company} and doc = ${doc})`

const timeOf = (at: number) => {
  const text = timeText(at)
  return `${text.startsWith(dayText()) ? '' : '昨天 '}${text.slice(11, 16)}`
}

/** Notes what a request has moved, so that the next one can be asked about it. */
export async function noteMoved(change: Booker, booked: readonly Booked[], moving: Movement) {
  const { sql, session, entry } = change
  // Who enters what a count has found, or missed, is asked by `movedBefore`.
  if (!entry || moving.as === 'count') return
  const { as, rel, order = '', serves, vid = serves?.party ?? '', filed } = moving
  const [booking, at] = [newId(), Date.now()]
  entry.own.add(`stock ${booking}`)
  for (const { row, moved, doc = 0 } of booked)
    if (row && moved)
      await sql`insert into stock_moves (company, id, booking, at, user_id, who, road, reason, goods, sku, wh, qty, unit,
          serves, no, party, order_no, rel, doc)
        values (${session.company}, ${newId()}, ${booking}, ${at}, ${filed?.id ?? session.user},
          ${filed?.name ?? session.name}, ${entry.road}, ${as}, ${calledAlike(row.name)}, ${row.sku}, ${row.wh},
          ${moved}, ${row.unit}, ${serves?.kind ?? ''}, ${serves?.no ?? ''}, ${vid}, ${order}, ${rel}, ${doc})`
}
