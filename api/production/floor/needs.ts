/** What a step needs of its materials, and which row of the stock serves it. */
import { round } from '../../money'
import { type MaterialKind, matKind } from '../../warehouse/material-kinds'
import { LINE_STORE, RAW_STORE } from '../../warehouse/rules'
import type { StockRow } from '../../warehouse/stock'
import type { StepInput } from '../structure/routings'

/** An input is semi-finished goods from the line-side store, or comes from the raw-material store. */
export const storeOf = ({ kind }: Pick<StepInput, 'kind'>) => (kind === '半成品' ? LINE_STORE : RAW_STORE)

/** Goods as a record names them. Without a code, they were typed before the stock knew them. */
export interface NamedGoods {
  sku?: string
  name: string
}

/** The rows of some goods: by their code, or by a name that only one code has. */
export function rowsOf<Row extends StockRow>(stock: readonly Row[], { sku, name }: NamedGoods) {
  if (sku) return stock.filter((row) => row.sku === sku)
  const named = stock.filter((row) => row.name === name)
  return named.every((row) => row.sku === named[0]!.sku) ? named : []
}

/**
 * Which kind of material these goods are. Goods that lie at the line and were never in the raw store are semi-finished;
 * what was bought for the raw store isn't, whatever it is called.
 */
export function kindOf(goods: NamedGoods, stock: readonly StockRow[]): MaterialKind {
  const rows = rowsOf(stock, goods)
  const isIn = (store: string) => rows.some(({ wh }) => wh === store)
  if (rows.some(({ cat }) => cat === '半成品') || (isIn(LINE_STORE) && !isIn(RAW_STORE))) return '半成品'
  const kind = matKind(goods.name, rows[0]?.cat)
  return kind === '半成品' && isIn(RAW_STORE) ? '原料' : kind
}

/**
 * The row that serves a material: the one in that warehouse, or else the first in any. Where it doesn't cover what is needed,
 * as in a company with two works, another store's that does.
 */
export function servingRow<Row extends StockRow>(
  stock: readonly Row[],
  goods: NamedGoods,
  wh: string,
  covers: (row: Row) => boolean = () => true,
) {
  const rows = rowsOf(stock, goods)
  const own = rows.find((row) => row.wh === wh) ?? rows[0]
  if (!own || wh === LINE_STORE || covers(own)) return own
  return rows.find((row) => row.wh !== LINE_STORE && covers(row)) ?? own
}

/** What an earlier step hands on lies in no store, unless a supervisor enters it there. */
export const isHandedOn = ({ kind }: Pick<StepInput, 'kind'>, row?: StockRow) => kind === '半成品' && !row

/** How much of an input the work takes; nothing while the figure that it goes by is unknown. `batch` is that of `batchAt`. */
export function neededOf(input: StepInput, batch: number, work: { qty?: number; hours?: number }) {
  const batches = input.basis === 'hour' ? work.hours : (work.qty ?? 0) / batch
  return batches && batches > 0 ? round(input.qty * batches, 6) : undefined
}
