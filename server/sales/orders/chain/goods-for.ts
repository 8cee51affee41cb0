/**
 * Which goods can go to the customer of an order, where they lie, and what keeps the others from it. 发货, 转生产 and what they
 * say when there are none all ask here.
 */
import { round, sum } from '../../../../api/money'
import type { ChainOrder, Fitting, OrderLine } from '../../../../api/sales/orders/chain'
import { heldBackText, offersFrom } from '../../../../api/sales/orders/goods'
import { isDispatched, perPiece, undeliveredOf, undoneOf, unmadeOf } from '../../../../api/sales/orders/rules'
import { SO_STATES } from '../../../../api/sales/orders/states'
import { GOODS_STORE } from '../../../../api/warehouse/rules'
import { OUTSIDE } from '../../../../api/warehouse/wanted'
import type { InCompany } from '../../../base/lists'
import { dispatchedFor } from '../../../production/orders/chained'
import { receiptsOf } from '../../../warehouse/documents/document-log'
import { outsideFor } from '../../../warehouse/documents/outside'
import { STOCK_TRANSFERS } from '../../../warehouse/stock/in-transit'
import { codesNamed } from '../../../warehouse/stock/rows'
import { inStockUnit, inStockUnitIfKnown } from '../../../warehouse/stock/units'
import { billOf, billsOf } from '../materials/product-bills'
import { goodsOf } from './store'
import { type Lot, lotsOf, parted } from './lots'
import { hasOtherSizes, madeFor } from './made-for'
import { CHAIN_ORDERS, CHAIN_WORK } from '../records'

/** What the orders so far have left of each code. */
export type Shelves = Map<string, Lot[]>

/**
 * What was made for the order and hasn't left yet, in the turn in which it leaves: from the store that somebody has `chosen`,
 * from where the order's goods came in, and from 成品仓. The rest stays in 别仓 until that is chosen.
 */
export async function ownGoods(
  reading: InCompany,
  order: ChainOrder,
  chosen?: string,
  shelves: Shelves = new Map(),
) {
  for (const [item, line] of order.items.entries()) {
    const { sku } = goodsOf(order, item)
    if (undeliveredOf(line)) shelves.set(sku, await shelfFor(reading, order, sku, chosen))
  }
  const own = await heldFor(reading, order, shelves)
  return own.map((lot): Fitting => ({ ...lot, of: order.order_no, whose: undefined }))
}

/** The open orders whose goods are there to be sent: not while all of them are outside, or have operations left. */
export async function readyOrders(
  reading: InCompany,
  orders: readonly ChainOrder[],
): Promise<ReadonlySet<number>> {
  const outside = new Set((await STOCK_TRANSFERS.open(reading)).flatMap(({ sku, sent }) => (sent ? sku : [])))
  const ready = new Set<number>()
  for (const order of orders) {
    const isDone = (line: OrderLine) => storedOf(line).some(({ heldBack }) => !heldBack)
    const done = order.items.flatMap((line, item) => (isDone(line) ? goodsOf(order, item).sku : []))
    if (!done.length || !SO_STATES[order.status].open) continue
    const own = done.some((sku) => outside.has(sku)) ? await ownGoods(reading, order) : []
    if (!own.length || own.some(({ heldBack }) => heldBack !== '在途' && heldBack !== '未做完'))
      ready.add(order.id)
  }
  return ready
}

/** What the company still holds of what was made for the order, wherever that lies. */
export async function heldFor(reading: InCompany, order: ChainOrder, shelves: Shelves) {
  const held: Fitting[] = []
  for (const [item, line] of order.items.entries())
    // An older order may count in a unit that its goods don't have. It can be closed all the same.
    for (const { ordered, heldBack } of storedOf(line)) {
      const { sku } = goodsOf(order, item)
      const lots = shelves.get(sku) ?? (await lotsOf(reading, sku))
      const [own, rest] = await partFor(reading, order, item, ordered, lots)
      shelves.set(sku, rest)
      held.push(...own.map((lot) => ({ ...lot, heldBack: lot.heldBack ?? heldBack })))
    }
  return held
}

/** What of a line has come into a store and hasn't left yet: what is done, and what has operations left. */
function storedOf(line: OrderLine) {
  const begun = round(undoneOf(line) - unmadeOf(line), 6)
  const parts = [
    { ordered: round(undeliveredOf(line) - begun, 6), heldBack: undefined },
    { ordered: begun, heldBack: '未做完' },
  ] as const
  return parts.filter(({ ordered }) => ordered > 0)
}

/** So much of a line as was `ordered`, the first of the goods first, and what is left of them. */
export async function partFor(
  reading: InCompany,
  order: ChainOrder,
  item: number,
  ordered: number,
  lots: readonly Lot[],
) {
  const needed = await inStockUnit(reading, goodsOf(order, item, ordered), lots[0] ?? {})
  const [first, rest] = parted(lots, needed, ({ heldBack }) => heldBack !== '不合格')
  return [meantFor(item, ordered, first, needed), rest] as const
}

/**
 * All that fits the order: its own goods, what else its lines still want, and what is over. Of that, what is free comes first,
 * then what was made for other orders, and what is kept in its store comes last.
 */
export async function goodsFor(reading: InCompany, order: ChainOrder, chosen?: string): Promise<Fitting[]> {
  const shelves: Shelves = new Map()
  const found = await ownGoods(reading, order, chosen, shelves)
  const spare = new Set<string>()
  for (const [item, line] of order.items.entries()) {
    let ordered = unmadeOf(line)
    for (const [sku, whose] of ordered ? await codesFor(reading, order, item) : []) {
      const rest = shelves.get(sku) ?? (await shelfFor(reading, order, sku, chosen))
      const lots = spare.has(sku) ? rest : await spareOf(reading, order, rest)
      const inTurn = lots.toSorted((a, b) => Number(!!a.heldBack) - Number(!!b.heldBack))
      const needed = await inStockUnitIfKnown(reading, goodsOf(order, item, ordered), lots[0] ?? {})
      const [wanted, over] = parted(inTurn, needed)
      shelves.set(sku, over)
      spare.add(sku)
      const fitting = meantFor(item, ordered, wanted, needed).map((lot) => ({ whose, ...lot }))
      found.push(...fitting)
      ordered = round(ordered - sum(fitting.filter(isFree), (lot) => lot.ordered), 6)
    }
  }
  const over = [...spare].flatMap((sku) => shelves.get(sku)!.filter(({ qty }) => qty))
  return [...found, ...(await unstored(reading, order)), ...(await madeOutside(reading, order)), ...over]
}

/** Of that, in words, what can be sent at once and nobody else waits for, and what else may spare making it. */
export async function stockedFor(reading: InCompany, order: ChainOrder) {
  const goods = await goodsFor(reading, order)
  const offers = offersFrom({ order, items: order.items, goods })
  return {
    stocked: offers.flatMap(({ of, text }) => (of ? [] : text)).join('、'),
    heldBack: heldBackText(goods.filter(({ of }) => !of)),
  }
}

/** What production has reported for the order, and no store has received yet. */
async function unstored(reading: InCompany, { order_no: of, items }: ChainOrder): Promise<Fitting[]> {
  return (await dispatchedFor(reading, of)).flatMap(({ prod: name, unit, done, receipt, item = 0 }) => {
    const qty = round(done - (receipt?.qty ?? 0), 6)
    const ordered = round(qty * perPiece(items[item]!), 6)
    return qty > 0
      ? { sku: '', name, qty, unit, wh: '', store: '车间', item, ordered, of, heldBack: '待入库' }
      : []
  })
}

/** What others may be making the rest of the order of, as cloth that is sewn. */
async function madeOutside(reading: InCompany, order: ChainOrder) {
  const unmade = order.items.flatMap((line, item) => (unmadeOf(line) ? goodsOf(order, item) : []))
  const sent = (await Promise.all(unmade.map((goods) => outsideFor(reading, goods)))).flat()
  return [...new Map(sent.map((each) => [each.no, each])).values()].flatMap((each): Fitting[] => {
    const { no: sku, from: name, whose: store, qty, unit } = each
    return name && store !== OUTSIDE ? [{ sku, name, qty, unit, wh: '', store, heldBack: '外加工' }] : []
  })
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

/** Anybody may have them, and they can leave. */
const isFree = ({ of, heldBack }: Lot) => !of && !heldBack

/** The goods of a code in the turn in which this order gets them. A dealer's leave only where somebody has chosen their store. */
async function shelfFor(reading: InCompany, order: ChainOrder, sku: string, chosen?: string) {
  const works = await worksOf(reading, order)
  const stores = [chosen, ...(await receiptsOf(reading, sku, works)).map(({ wh }) => wh), GOODS_STORE]
  const turnOf = ({ heldBack, wh }: Lot) => (!heldBack ? stores.indexOf(wh) : heldBack === '别仓' ? 99 : 100)
  return (await lotsOf(reading, sku))
    .map((lot): Lot => (lot.heldBack || stores.includes(lot.wh) ? lot : { ...lot, heldBack: '别仓' }))
    .toSorted((a, b) => turnOf(a) - turnOf(b))
}

/** Goods of one code are alike. So many as were made for other open orders come last, and name these. */
async function spareOf(reading: InCompany, order: ChainOrder, lots: readonly Lot[]) {
  let free = lots
  const promised: Lot[] = []
  for (const { of, whose, qty, heldBack } of lots[0] ? await othersWaiting(reading, order, lots[0]) : []) {
    const [theirs, rest] = parted(free, qty)
    promised.push(...theirs.map((lot) => ({ ...lot, of, whose, heldBack: lot.heldBack ?? heldBack })))
    free = rest
  }
  return [...free, ...promised]
}

/** The other open orders that wait for goods like these, which were made for them already. */
async function othersWaiting(reading: InCompany, { id }: ChainOrder, row: Lot) {
  const found = []
  for (const other of await CHAIN_ORDERS.open(reading))
    for (const [item, line] of other.id === id ? [] : other.items.entries())
      for (const { ordered, heldBack } of storedOf(line)) {
        const made = goodsOf(other, item, ordered)
        const qty = made.sku === row.sku ? await inStockUnitIfKnown(reading, made, row) : 0
        const { order_no: of, customer_name: whose } = other
        if (qty) found.push({ of, whose, qty, heldBack })
      }
  return found
}

/**
 * Under which codes a line's goods may lie, each with the other customer for whom they were made, if any: its own, and those of its
 * name. Only what has a bill of its own is another product.
 */
export async function codesFor(
  reading: InCompany,
  order: ChainOrder,
  item: number,
  named: (name: string) => Promise<readonly { sku: string }[]> = (name) => codesNamed(reading, name),
) {
  const { sku, name } = goodsOf(order, item)
  const line = order.items[item]!
  const { product_code } = line
  const bills = await billsOf(reading)
  const bill = billOf(bills, line)
  const alike = [...(await named(`成品·${name}`)), ...(await named(name))].map((row) => row.sku)
  const codes = new Map<string, string | undefined>()
  for (const code of [sku, ...alike.filter((each) => (bills.get(each) ?? bill) === bill)])
    if (!(await hasOtherSizes(reading, code, name)))
      codes.set(code, await madeFor(reading, code, { party: order.party, product_code }))
  return [...codes].toSorted(([, a], [, b]) => Number(!!a) - Number(!!b))
}

/** The work orders that make the order. */
const worksOf = async (reading: InCompany, order: ChainOrder) =>
  isDispatched(order)
    ? (await dispatchedFor(reading, order.order_no)).map(({ no }) => no)
    : (await CHAIN_WORK.all(reading, { of: order.id })).map(({ wo_no }) => wo_no)
