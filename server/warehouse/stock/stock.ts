/** What books the stock. Every subsystem that moves goods does it by `bookStock`. */
import { DEMO_COMPANY } from '../../../api/demo'
import { groupBy } from '../../../api/groups'
import { round, toCents, toYuan } from '../../../api/money'
import { timeText } from '../../../api/times'
import type { StockRow } from '../../../api/warehouse/stock'
import { LINE_STORE, UNPLACED } from '../../../api/warehouse/rules'
import { newId } from '../../base/database'
import { refuse } from '../../base/endpoints'
import { heard } from '../../base/hears'
import { type InCompany, nextVersion } from '../../base/lists'
import { dayOf, momentOf } from '../../base/same-event'
import { postPurchase } from '../../finance/ledger/automatic'
import { correctCosts, costMade } from '../../finance/ledger/later-costs'
import { postRestOf } from '../../finance/ledger/sale-vouchers'
import { leftOfBatch } from './batches'
import { batchesFollow } from './batches-follow'
import { movedBefore } from './counted'
import { addDocument, documentNumber, type Entered } from '../documents/document-log'
import { type Booked, type Booker, type Move, type Movement, MOVES, type StockLine } from './movement'
import { type Earlier, enteredBy, sameLately } from './moved-lately'
import { noteDelivery } from '../costs/bought'
import { keepAgain, keptLeave } from './kept'
import { freeFor, moveShare } from './shares'
import { stored } from './shelves'
import { hadLeft, NO_COST, placeAfter } from '../costs/document-costs'
import { priceOf, takeFirstPrice } from '../costs/prices'
import { valueThen } from '../costs/repriced'
import { rowsOf, storeRow } from './rows'
import { inStockUnit, inUnitOfRow } from './units'
import { conditionOf, spoiltNote, usableRowsOf } from './usable'
import { tellGoodsIn, tellGoodsLeft, tellKeepers } from './notices'
import { revalue } from '../costs/values'
import { WAREHOUSES } from '../masters/warehouses'

export type { Booked, Booker, Movement, StockLine } from './movement'

declare module '../../base/hears' {
  interface Hears {
    /** What moves now has done so in that place, before others. Goods that leave are told before they do. */
    movedBefore(change: Booker, place: number, moved: readonly StockLine[]): Promise<unknown>
  }
}

/**
 * Books the lines one after the other, with their documents, batches and voucher. A line that can't be served refuses
 * the whole action, so two lines on one row never take more than it holds together. Answers what became of each line.
 * Where somebody else, or another screen, has just moved the same, the user is asked first. `replaced` names the movements
 * that have given way to this one, by their `undo`.
 */
export async function bookStock(change: Booker, lines: readonly StockLine[], movement: Movement) {
  const { log, post, stays }: Move = MOVES[movement.as]
  const { rel, order, date, vid = '', vendor } = movement
  const { replaced, there } = await sameLately(change, lines, movement)
  const earlier = await movedBefore(change, lines, movement)
  const { place = earlier.place } = movement
  const counted = async (moved: readonly StockLine[]) => {
    for (const follow of moved.length ? heard('movedBefore') : []) await follow(change, place!, moved)
  }
  await counted(earlier.before.filter(({ qty }) => qty < 0))
  // Goods that left come back first, so that there are enough. Those that came in are taken out last.
  const isBack = replaced.some(({ kind }) => hadLeft(kind))
  if (isBack) await takeBack(change, replaced, movement)
  const booked: Booked[] = []
  const no = movement.no ?? (log && lines.length ? await documentNumber(change) : '')
  const numbered = { ...movement, no }
  const version = lines.length ? await nextVersion(change, 'stock', lines.length) : 0
  for (const [at, line] of lines.entries()) {
    // What has moved for another order already, and is the same, isn't moved again.
    const stands = there.has(line.sku) && { qty: 0, batch: undefined }
    const batched = line.batched ?? (isBack && replaced.some(({ sku }) => sku === line.sku))
    const own = { ...line, ...stands, batched, version: version - lines.length + at + 1 }
    booked.push(await bookLine(change, own, numbered))
  }
  if (replaced.length && !isBack) await takeBack(change, replaced, movement)
  const gained = stays ? 0 : await valueOf(change, lines, booked, { ...movement, place })
  const summary = movement.summary ?? `${no} ${rel}`.trim()
  if (!movement.undoes) {
    const entered = enteredBy(change, movement, lines, booked)
    const more = new Map<number, number>()
    for (const each of booked) {
      // What has come back bears its bill from there on.
      const own = movement.as === 'outside' ? { ...each, place } : each
      each.doc = await logMove(change, own, booked, numbered, entered)
      if (!each.doc || post !== postPurchase) continue
      const bought = { id: each.doc, vid, sku: each.row!.sku, owed: toCents(-each.cost!) }
      const invoiced = await noteDelivery(change, bought, { party: { id: vid, name: vendor }, summary, date })
      if (invoiced) more.set(each.doc, invoiced)
    }
    // Others that moved after these took their share of the stock's value without them.
    const placed = groupBy(
      booked.filter(({ doc, place }) => doc && (place || more.has(doc))),
      ({ row }) => row!.sku,
    )
    for (const [sku, own] of placed) {
      const late = new Set(own.map(({ doc }) => doc!))
      await correctCosts(change, { sku, late, more, summary })
    }
  }
  await counted(earlier.before.filter(({ qty }) => qty > 0))
  const voucher = await post?.(change, { gained, summary, order, date, party: { id: vid, name: vendor } })
  const { serves, record = serves?.no } = movement
  if (record && (movement.as === 'issue' || movement.as === 'line'))
    await costMade(change, record, date ?? dayOf(change))
  if (order) await postRestOf(change, order, date)
  if (!stays) await tellGoodsLeft(change, booked, numbered)
  // Nobody has waited for what the demonstration begins with.
  if (!stays && !movement.undoes && movement.as !== 'opening') await tellGoodsIn(change, booked)
  // What a report has used up was issued before, and the keeper has heard of it then.
  const handed = booked.filter(({ row, moved }, at) => row && moved && lines[at]!.short !== 'takeAll')
  if (log && !movement.keeperKnows) await tellKeepers(change, handed, numbered)
  return { lines: booked, vno: voucher?.vno, replaced: replaced.map(({ undo }) => undo) }
}

/** Each movement is told by a row. Where another record tells of it, such as a report at the line, nobody sees it. Answers its id. */
async function logMove(
  change: Booker,
  { row, moved, converted, cost = 0, work = 0, priced, place }: Booked,
  booked: readonly Booked[],
  movement: Movement,
  entered: Entered | undefined,
) {
  if (!row || !moved) return undefined
  const { as, no = '', order = '', serves, shipment, record = shipment ?? serves?.no ?? '' } = movement
  const { log }: Move = MOVES[as]
  const isSeen = log && !isBookedByStore(row, moved, booked)
  const costs = { cost: Math.abs(cost), work: Math.abs(work) }
  const goods = { reason: as, order_no: order, record, moved: converted, ...costs }
  const costing = priced === undefined ? { ...NO_COST, reason: as, order_no: order } : { ...goods, priced }
  const { name: mat, sku, unit, wh } = row
  const id = place ? await placeAfter(change, place) : newId()
  const at = movement.date ? movement.date + timeText().slice(10) : momentOf(change)
  const { by, rel, vid = '' } = movement
  const paper = { id, at, no, mat, sku, qty: Math.abs(moved), unit, wh, by, rel, costing, entered }
  if (!isSeen) return addDocument(change, { ...paper, kind: moved > 0 ? '移入' : '移出', loc: '', st: '' })
  const [came, left] = as === 'count' ? (['盘盈', '盘亏'] as const) : (['入库', '出库'] as const)
  const { kind = moved > 0 ? came : left, loc = row.loc, st = `已${kind}`, undo } = movement
  return addDocument(change, { ...paper, kind, loc, st, vid, undo })
}

/** Takes back what was entered by hand, or for no order, since the same is now booked for its record. */
async function takeBack(change: Booker, moves: readonly Earlier[], { rel }: Movement) {
  const [{ reason, order_no: order }] = moves as [Earlier]
  const lines = moves.map(({ sku, wh, qty, unit, kind }): StockLine => {
    // What lies at the line may have been used by now.
    const short = wh === LINE_STORE ? 'takeAll' : undefined
    return { sku, wh, unit, qty: hadLeft(kind) ? qty : -qty, batched: 'undone', short }
  })
  const as = reason as Movement['as']
  await bookStock({ ...change, entry: undefined }, lines, {
    as,
    order,
    rel: `并入 ${rel}`,
    keeperKnows: true,
  })
}

/** What goes between the line and a store is in the store's document already. */
const isBookedByStore = ({ wh }: StockRow, moved: number, booked: readonly Booked[]) =>
  wh === LINE_STORE && booked.some((other) => other.row?.wh !== LINE_STORE && other.moved * moved < 0)

async function bookLine(
  change: Booker,
  line: StockLine & { version: number },
  movement: Movement,
): Promise<Booked> {
  const { sku, wh, short, batch, wo, version } = line
  if (!Number.isFinite(line.qty)) refuse('请输入有效数量')
  const { stays, uses: isUse }: Move = MOVES[movement.as]
  const { uses = isUse } = movement
  // Batches are those of the stores: what lies at the line has left them.
  const leaves = line.qty < 0 && wh !== LINE_STORE && !stays && !line.batched
  const [rows, condition] = await Promise.all([
    rowsOf(change, sku),
    leaves ? conditionOf(change, sku) : { batches: [], kept: [] },
  ])
  const [oldest] = rows
  const before = rows.find((row) => row.wh === wh)
  const known = before ?? { ...line.fresh, ...oldest, sku }
  const unit = line.unit ?? (before ? undefined : line.fresh?.unit)
  let qty = await inStockUnit(change, { qty: line.qty, unit }, known)
  if (typeof batch === 'number') {
    const left = await leftOfBatch(change, { sku, wh, batch, stored: await stored(change, rows) })
    qty = -Math.min(-qty, await inUnitOfRow(change, left, oldest, known))
  }
  const held = before?.qty ?? 0
  const there = leaves && batch === undefined ? await usableRowsOf(change, sku, condition) : []
  const { qty: usable = 0, spoilt = 0 } = there.find((row) => row.wh === wh) ?? {}
  const expired = uses && short !== 'takeAll' ? await inUnitOfRow(change, spoilt, oldest, before) : 0
  const free =
    before && qty < 0 && wh === LINE_STORE ? await freeFor(change, before, wo) : round(held - expired, 6)
  if (round(free + qty, 6) < 0) {
    const { name = sku, unit = '' } = known
    if (short !== 'takeAll')
      refuse((short?.(free) ?? `库存不足：${name} 仅 ${free} ${unit}`) + spoiltNote(expired, unit))
    qty = -free
  }
  if (!before && line.qty < 0) return { row: undefined, moved: 0, converted: 0 }

  const row = {
    ...(before ?? (await freshRow(change, line, oldest))),
    qty: round(held + qty, 6),
    upd: timeText(),
  }
  row.loc = line.loc || row.loc || UNPLACED
  await storeRow(change, row, version)
  const moved = round(row.qty - held, 6)
  const converted = await inUnitOfRow(change, moved, row, oldest)
  if (wo && moved) await moveShare(change, { sku, wo, qty: moved, order_no: movement.order ?? '' })
  if (moved > 0 && movement.undoes) await keepAgain(change, sku, movement.no!, converted)
  const left = await inUnitOfRow(change, row.qty, row, oldest)
  // What somebody uses is good.
  const areThese = uses || movement.undoes ? false : undefined
  const { batches, kept } = condition
  const { batch_no } = batches.find(({ id }) => id === batch) ?? {}
  const leaving = { wh, batch_no, qty: -converted, left, areThese }
  const bad = await keptLeave(change, kept, oldest ?? row, leaving, movement.no ?? '')
  const goods = { name: row.name, qty: converted, left, held: batches, usable, bad, stays }
  return { row, moved, converted, ...(await batchesFollow(change, line, goods, movement)) }
}

/**
 * What the stock gained in value, in cents: nothing by goods that only change their warehouse. Each of the `booked` lines gets
 * its `cost`.
 */
async function valueOf(
  change: Booker,
  lines: readonly StockLine[],
  booked: readonly Booked[],
  { as, place, serves }: Movement,
) {
  const net = new Map<string, { qty: number; paid?: number | 'parts'; work?: number }>()
  for (const [at, { wo, paid, work = paid === undefined ? undefined : 0 }] of lines.entries()) {
    const { row, moved, converted } = booked[at]!
    if (wo || !row || !moved) continue
    if (typeof paid === 'number' && paid && as === 'purchase')
      await takeFirstPrice(change, row, paid / moved, serves?.no)
    const before = net.get(row.sku)
    const cents =
      typeof paid === 'number' ? (Number(before?.paid) || 0) + toCents(paid) : (paid ?? before?.paid)
    const works = work === undefined ? before?.work : (before?.work ?? 0) + toCents(work)
    net.set(row.sku, { qty: round((before?.qty ?? 0) + converted, 6), paid: cents, work: works })
  }
  const ofGoods = groupBy(
    booked.filter((_, at) => !lines[at]!.wo),
    ({ row }) => row?.sku,
  )
  let [gained, worked] = [0, 0]
  for (const [sku, { qty, paid, work: own }] of net) {
    const cents = paid === 'parts' ? -gained : paid
    if (!qty) continue
    const before = place ? await valueThen(change, sku, place, qty) : undefined
    const price = () => priceOf(change, sku)
    const work = paid === 'parts' ? -worked : own
    const worth = await revalue(change, sku, { qty, paid: cents, work, before, price })
    gained += worth.gained
    worked += worth.worked
    for (const each of ofGoods.get(sku)!) {
      each.cost = round((-toYuan(worth.gained) * each.converted) / qty, 6)
      each.work = round((-toYuan(worth.worked) * each.converted) / qty, 6)
      each.priced = worth.priced
      each.place = before && place
    }
  }
  return gained
}

async function freshRow(
  change: InCompany,
  { sku, wh, unit: given, fresh }: StockLine,
  known?: StockRow,
): Promise<StockRow> {
  if (!(await WAREHOUSES.get(change, wh))) refuse('仓库不存在')
  const { cat = '—' } = { ...known, ...fresh }
  return {
    sku,
    wh,
    // The papers that bring the goods may still call them by an older name.
    name: known?.name ?? fresh?.name ?? refuse('没有这种物料'),
    unit: known?.unit ?? fresh?.unit ?? given ?? '',
    cat,
    min: known?.min ?? fresh?.min ?? 0,
    qty: 0,
    loc: UNPLACED,
    upd: '',
  }
}

/**
 * A safety line for goods that come into the stock for the first time, in the demonstration alone. A real company's
 * lines are those of its material master: nobody could change one that was made up.
 */
export const madeUpLine = ({ session }: InCompany, min: number) =>
  session.company === DEMO_COMPANY ? { min } : undefined
