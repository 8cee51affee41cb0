/**
 * Which goods can go to the customer of an order, where they lie, and what keeps the others from it. 发货, 转生产 and what they
 * say when there are none all ask here.
 */
import { round, sum } from '../../../api/money'
import type { ChainOrder, Fitting } from '../../../api/sales/orders/chain'
import { mayLeave } from '../../../api/sales/orders/goods'
import { isDispatched, perPiece, undeliveredOf, unmadeOf } from '../../../api/sales/orders/rules'
import { GOODS_STORE, holdsGoods } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import type { InCompany } from '../../base/lists'
import { doubtfulGoods } from '../../equipment/quality/door'
import { dispatchedFor } from '../../production/orders/chained'
import { storesOfWork } from '../../warehouse/document-log'
import { STOCK_TRANSFERS } from '../../warehouse/in-transit'
import { codesNamed } from '../../warehouse/stock-rows'
import { inStockUnit, inStockUnitIfKnown, inUnitOfRow } from '../../warehouse/stock-units'
import { usableRowsOf } from '../../warehouse/taken'
import { WAREHOUSES } from '../../warehouse/warehouses'
import { goodsOf } from './chain-store'
import { CHAIN_ORDERS, CHAIN_WORK } from './records'

/** Goods of one code that lie together. */
type Lot = Omit<Fitting, 'item' | 'ordered'>

/** What the orders so far have left of each code. */
export type Shelves = Map<string, Lot[]>

/**
 * What was made for the order and hasn't left yet, in the turn in which it leaves: from the store that somebody has `chosen`,
 * from where the order's goods came in, and from 成品仓. The rest stays in 别仓 until that is chosen.
 */
export async function ownGoods(
  reading: InCompany,
  order: ChainOrder,
  { chosen, shelves = new Map() }: { chosen?: string; shelves?: Shelves } = {},
) {
  const own: Fitting[] = []
  for (const [item, line] of order.items.entries()) {
    const ordered = undeliveredOf(line)
    // An older order may count in a unit that its goods don't have. It can be closed all the same.
    if (!ordered) continue
    const { sku, unit, qty } = goodsOf(order, item, ordered)
    const lots = shelves.get(sku) ?? (await lotsOf(reading, sku))
    const cameInto = await storesOfWork(reading, sku, await worksOf(reading, order))
    const stores = [chosen, ...cameInto, GOODS_STORE]
    const isFar = ({ wh }: Lot) => !stores.includes(wh)
    const turnOf = (lot: Lot) => (isFar(lot) ? stores.length : stores.indexOf(lot.wh))
    const inTurn = lots.toSorted((a, b) => keptLast(a, b) || turnOf(a) - turnOf(b))
    const needed = await inStockUnit(reading, { qty, unit }, lots[0] ?? {})
    const [first, rest] = parted(inTurn, needed)
    shelves.set(sku, rest)
    for (const lot of meantFor(item, ordered, first, needed))
      own.push({ ...lot, of: order.order_no, kept: mayLeave(lot) && isFar(lot) ? '别仓' : lot.kept })
  }
  return own
}

/**
 * All that fits the order: its own goods, what else its lines still want, and what is over. Of that, what is free comes first,
 * then what was made for other orders, and what is kept in its store comes last.
 */
export async function goodsFor(reading: InCompany, order: ChainOrder, chosen?: string): Promise<Fitting[]> {
  const [shelves, spare] = [new Map(), new Map()] as [Shelves, Shelves]
  const found = await ownGoods(reading, order, { chosen, shelves })
  for (const [item, line] of order.items.entries()) {
    let ordered = unmadeOf(line)
    for (const [sku, whose] of ordered ? await codesFor(reading, order, item) : []) {
      const lots =
        spare.get(sku) ?? (await spareOf(reading, order, shelves.get(sku) ?? (await lotsOf(reading, sku))))
      const needed = await inStockUnitIfKnown(reading, goodsOf(order, item, ordered), lots[0] ?? {})
      const [wanted, over] = parted(lots, needed)
      spare.set(sku, over)
      const fitting = meantFor(item, ordered, wanted, needed).map((lot) => ({ whose, ...lot }))
      found.push(...fitting)
      ordered = round(ordered - sum(fitting.filter(isFree), (lot) => lot.ordered), 6)
    }
  }
  return [
    ...found,
    ...(await unstored(reading, order)),
    ...[...spare.values()].flat().filter(({ qty }) => qty),
  ]
}

/** What production has reported for the order, and no store has received yet. */
async function unstored(reading: InCompany, { order_no: of, items }: ChainOrder): Promise<Fitting[]> {
  return (await dispatchedFor(reading, of)).flatMap(({ prod: name, unit, done, receipt, item = 0 }) => {
    const qty = round(done - (receipt?.qty ?? 0), 6)
    const ordered = round(qty * perPiece(items[item]!), 6)
    return qty > 0
      ? { sku: '', name, qty, unit, wh: '', store: '车间', item, ordered, of, kept: '待入库' }
      : []
  })
}

/** So many of the goods, the first of them first, and what is left of them. */
function parted(lots: readonly Lot[], wanted = 0) {
  const [first, rest] = [[] as Lot[], [] as Lot[]]
  for (const lot of lots) {
    const qty = Math.min(lot.qty, wanted)
    wanted = round(wanted - qty, 6)
    if (qty) first.push({ ...lot, qty })
    rest.push({ ...lot, qty: round(lot.qty - qty, 6) })
  }
  return [first, rest] as const
}

/** The goods with their parts of what a line has `ordered`: together just that, where as many are there as are `needed`. */
function meantFor(item: number, ordered: number, lots: readonly Lot[], needed = 0) {
  let left = needed
  const missing = () => round(ordered * (left / needed), 6)
  return lots.map((lot) => {
    const before = missing()
    left = round(left - lot.qty, 6)
    return { ...lot, item, ordered: round(before - missing(), 6) }
  })
}

const keptLast = (a: Lot, b: Lot) => Number(!!a.kept) - Number(!!b.kept)

/** Anybody may have them, and they can leave. */
const isFree = ({ of, kept }: Lot) => !of && !kept

/** What the order's own goods leave, with the other orders for which some of that was made. */
async function spareOf(reading: InCompany, { id }: ChainOrder, lots: Lot[]) {
  const promised: Lot[] = []
  let free = lots
  for (const other of await CHAIN_ORDERS.open(reading))
    for (const [item, line] of other.id === id ? [] : other.items.entries()) {
      const made = goodsOf(other, item, undeliveredOf(line))
      if (made.sku !== lots[0]?.sku || !made.qty) continue
      const [own, rest] = parted(free, await inStockUnitIfKnown(reading, made, lots[0]))
      const { order_no: of, customer_name: whose } = other
      promised.push(...own.map((lot) => ({ ...lot, of, whose })))
      free = rest
    }
  return [...free, ...promised].toSorted(keptLast)
}

/**
 * Under which codes a line's goods may lie, each with the other customer for whom they were made, if any: its own, and those that
 * production has given to others of its name. Whoever orders without a code means what is called so.
 */
async function codesFor(reading: InCompany, order: ChainOrder, item: number) {
  const { sku, name } = goodsOf(order, item)
  const { product_code } = order.items[item]!
  const names = [`成品·${name}`, ...(product_code ? [] : [name])]
  const alike = await Promise.all(names.map((each) => codesNamed(reading, each)))
  const codes = new Map<string, string | undefined>()
  for (const code of [sku, ...alike.flat().map((row) => row.sku)])
    codes.set(code, await madeFor(reading, code, { party: order.party, product_code }))
  return [...codes].toSorted(([, a], [, b]) => Number(!!a) - Number(!!b))
}

/** What was ordered without a code, or got another one in production. */
const madeToOrder = CHAIN_ORDERS.derived((order) => {
  const { party, customer_name: cus } = order
  const lines = order.items.map(({ product_code: code }, item) => ({ sku: goodsOf(order, item).sku, code }))
  const made = lines.filter(({ sku, code }) => sku !== code)
  return made.length ? made.map((line) => ({ ...line, party, cus })) : undefined
})

/**
 * The other customer for whom the goods of this code were made: they may bear that one's print. A product that has a code of its
 * own is the same for everybody.
 */
export async function madeFor(
  reading: InCompany,
  sku: string,
  { party, product_code }: { party: string; product_code?: string },
) {
  const made = (await madeToOrder(reading)).flat().filter((line) => line.sku === sku)
  const isTheirs = made.some(
    (line) => line.party === party || (line.code && line.code === (product_code ?? line.code)),
  )
  return isTheirs ? undefined : made.at(-1)?.cus
}

/** The work orders that make the order. */
const worksOf = async (reading: InCompany, order: ChainOrder) =>
  isDispatched(order)
    ? (await dispatchedFor(reading, order.order_no)).map(({ no }) => no)
    : (await CHAIN_WORK.all(reading, { of: order.id })).map(({ wo_no }) => wo_no)

/** Where the goods of a code lie, those in 成品仓 first, and what keeps them there. */
async function lotsOf(reading: InCompany, sku: string): Promise<Lot[]> {
  const stores = new Map((await WAREHOUSES.all(reading)).map((store) => [store.id, store]))
  const rows = await usableRowsOf(reading, sku)
  const lying = ({ name, unit, wh, qty }: StockRow): Lot => {
    return { sku, name, unit, qty, wh, store: stores.get(wh)!.name }
  }
  const sold = rows.filter(({ wh }) => holdsGoods(stores.get(wh)!))
  // Whoever has a store for rejected goods keeps them there, and not in 成品仓.
  let good = sold.toSorted((a, b) => Number(a.wh === GOODS_STORE) - Number(b.wh === GOODS_STORE)).map(lying)
  const kept = rows
    .filter((row) => !sold.includes(row))
    .map((row): Lot => ({ ...lying(row), kept: '非成品仓' }))
  for (const { left, waiting } of await doubtfulGoods(reading, sku)) {
    const [doubtful, others] = parted(good, left)
    kept.push(...doubtful.map((lot) => ({ ...lot, kept: waiting ? '待检' : '不合格' }) as const))
    good = others
  }
  for (const transfer of rows[0] ? await STOCK_TRANSFERS.open(reading) : []) {
    if (transfer.sku !== sku) continue
    const qty = await inUnitOfRow(reading, transfer.qty, transfer, rows[0])
    kept.push({ ...lying({ ...rows[0]!, wh: transfer.toWh, qty }), store: '路上', kept: '在途' })
  }
  return [...good.toReversed(), ...kept]
}
