/** The stock and the warehouses as this page sees them, for every subsystem that shows goods. */
import { sum } from '../../../api/money'
import { toldApart } from '../../../api/namesakes'
import { holdsGoods, isLow, occupancy, UNPLACED } from '../../../api/warehouse/rules'
import { TRANSFER_STATES } from '../../../api/warehouse/states'
import type { StockLevel, StockRow, Warehouse } from '../../../api/warehouse/stock'
import type { StockTransfer } from '../../../api/warehouse/transfers'
import { dotted } from '../../kit/page'
import { worded } from '../../shell/words/industry-words'
import { mirror } from '../../shell/requests/mirrors'

export const WSTOCK = mirror('stock')
export const WAREHOUSES = mirror('warehouses')
export const STOCK_COUNTS = mirror('counts')

/** A warehouse that isn't in the list shows as its id. */
export function whOf(id: string): Warehouse {
  return (
    WAREHOUSES.by('id').get(id) ?? {
      id,
      name: id,
      type: '—',
      mgr: '—',
      cap: 0,
      loc: '',
      area: 0,
      stack: '',
      stacks: 0,
      bad: false,
    }
  )
}

/** The stores from which goods are used and sold. */
export const usableStores = () => WAREHOUSES.filter(({ bad }) => !bad)
/** What may be used of the goods that lie there. */
export const usableStock = () =>
  WSTOCK.flatMap((row) => (whOf(row.wh).bad ? [] : { ...row, qty: row.usable ?? row.qty }))

/** What a form adds to the quantity that is there. */
export const usableNote = ({ usable, unit }: StockRow) =>
  usable === undefined ? '' : `，其中 ${usable} ${unit}可用`

/** "成品仓 · A-01", as far as it is known. */
export const placeOf = ({ wh, loc }: Pick<StockRow, 'wh' | 'loc'>) =>
  dotted(wh && whOf(wh).name, ![UNPLACED, '—'].includes(loc) && loc) || '—'

export const rowsIn = (id: string) => WSTOCK.filter(({ wh }) => wh === id)
export const usedIn = (id: string) => sum(rowsIn(id), ({ qty }) => qty)
/** In per cent; nothing without a capacity. */
export const occupancyOf = (id: string) =>
  whOf(id).cap ? Math.min(100, occupancy(usedIn(id), whOf(id).cap)) : undefined
/** What the warehouses whose capacity is known can hold, and what lies there. */
export function allCapacity() {
  const known = WAREHOUSES.filter(({ cap }) => cap)
  const [cap, used] = [sum(known, (each) => each.cap), sum(known, ({ id }) => usedIn(id))]
  return { cap, used, rate: cap ? occupancy(used, cap) : undefined }
}
const isGoodsStore = (id: string) => holdsGoods(whOf(id))
export const goodsStores = () => WAREHOUSES.filter(holdsGoods)
/** The finished goods that may be sold. */
export const goodsInStock = () => usableStock().filter(({ qty, wh }) => qty > 0 && isGoodsStore(wh))
/** The oldest row of a code, whatever its warehouse. */
export const stockRowOf = (sku: string) => WSTOCK.by('sku').get(sku)

/** The codes of the goods that are low, by the levels of `GET /stock/scarce`. */
export const lowCodes = (levels: readonly StockLevel[]) => new Set(levels.filter(isLow).map(({ sku }) => sku))

/** What is on its way between two warehouses. */
export const underway = (transfers: readonly StockTransfer[]) =>
  transfers.filter(({ st }) => TRANSFER_STATES[st].moving && !TRANSFER_STATES[st].outside)
/** What others are working on. */
export const outside = (transfers: readonly StockTransfer[]) =>
  transfers.filter(({ st }) => TRANSFER_STATES[st].outside)

/** The category in this industry's words. It is stored in those of a printing plant. */
export const categoryName = ({ cat }: Pick<StockRow, 'cat'>) => worded(cat)

/** Tells a row from the others in a form's choice. */
export const keyOf = ({ sku, wh }: Pick<StockRow, 'sku' | 'wh'>) => `${sku}@${wh}`
export const stockByKey = (key?: string, stock: readonly StockRow[] = WSTOCK) =>
  stock.find((row) => keyOf(row) === key)

/** What choices call each code: its name, and after one that several codes have, the category and the code. */
export function goodsNames() {
  const goods = [...new Set(WSTOCK.map(({ sku }) => sku))].map((sku) => stockRowOf(sku)!)
  const names = toldApart(
    goods,
    ({ name }) => name,
    (row) => `${categoryName(row)} · ${row.sku}`,
  )
  return new Map(goods.map((row) => [row.sku, names.get(row)!]))
}

/** Whatever the stock knows, as the choices of a form's field. */
export function goodsChoices() {
  return [...goodsNames()].map(([sku, name]) => [sku, `${name}（${stockRowOf(sku)!.unit}）`] as const)
}

/** Stock rows as the choices of a form's field. */
export function stockChoices(stock: readonly StockRow[]) {
  const names = goodsNames()
  return stock.map(
    (row) => [keyOf(row), `${names.get(row.sku)}（${whOf(row.wh).name} · ${row.qty} ${row.unit}）`] as const,
  )
}

export function warehouseChoices(warehouses: readonly Warehouse[]) {
  return warehouses.map(({ id, name }) => [id, `${name}（${id}）`] as const)
}
