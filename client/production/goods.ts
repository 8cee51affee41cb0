/** Goods by the names that they have today. A record keeps the name of its day, and a routing that of its last edit. */
import { type NamedGoods, rowsOf, servingRow } from '../../api/production/floor/needs'
import type { RoutingStep } from '../../api/production/structure/routings'
import { weightFor } from '../../api/warehouse/weights'
import { LINE_STORE } from '../../api/warehouse/rules'
import type { StockRow } from '../../api/warehouse/stock'
import { holds, inUnit } from '../../api/warehouse/units'
import { askWhich } from '../kit/dialogs'
import { mirror } from '../shell/requests/mirrors'
import { amount } from '../warehouse/stock/goods-and-papers'
import { categoryName, whOf, WSTOCK, usableStock } from '../warehouse/stock/records'

export const WEIGHTS = mirror('weights')

/** As far as the stock has been loaded and knows the code. */
export const goodsName = ({ sku = '', name }: NamedGoods) => WSTOCK.by('sku').get(sku)?.name ?? name

export function withNames(step: RoutingStep): RoutingStep {
  const { outSku: sku, outName: name, ins } = step
  return {
    ...step,
    outName: goodsName({ sku, name }),
    ins: ins.map((input) => ({ ...input, name: goodsName(input) })),
  }
}

type Need = NamedGoods & { qty: number; unit: string }

/**
 * What the stock holds of a material, in the unit of the need, in which store, and whether that `covers` it. Where the
 * stock's unit can't be converted, the quantity comes in that one, and `covers` is missing.
 */
export function heldFor(need: Need, wh: string): { qty: number; unit: string; wh: string; covers?: boolean } {
  const row = servingRow(usableStock(), need, wh, (each) => covers(each, need))
  const qty = row ? inUnit(row.qty, row.unit, need.unit, weightFor(WEIGHTS, row.sku).kg) : 0
  return qty === undefined ? row! : { qty, unit: need.unit, wh: row?.wh ?? wh, covers: qty >= need.qty }
}

const covers = (row: StockRow, need: Need) => holds(row, need, weightFor(WEIGHTS, row.sku).kg)

/** The stores, other than the line-side one, of which each holds all that is needed. */
export function storesFor(needs: readonly Need[]) {
  const stock = usableStock().filter(({ wh }) => wh !== LINE_STORE)
  return [...new Set(stock.map(({ wh }) => wh))].filter((wh) =>
    needs.every((need) => rowsOf(stock, need).some((row) => row.wh === wh && covers(row, need))),
  )
}

/**
 * The code of a name that was typed, or an empty text for what the stock doesn't know. Of several that share the name the
 * user chooses; it answers nothing when they don't.
 */
export async function skuMeant(name: string) {
  const named = new Map(WSTOCK.filter((row) => row.name === name).map((row) => [row.sku, row]))
  if (named.size < 2) return [...named.keys()][0] ?? ''
  return askWhich(
    `有 ${named.size} 种物料叫「${name}」，是哪一种？`,
    [...named].map(([sku, row]) => [
      sku,
      `${sku} · ${categoryName(row)} · ${whOf(row.wh).name} ${amount(row)}`,
    ]),
  )
}
