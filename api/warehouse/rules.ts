/** What follows from stock rows: occupancy, stack maps, replenishment and turnover. */
import { groupBy } from '../groups'
import { exact, round, sum } from '../money'
import type { Moved, StockLevel, StockRow, Warehouse } from './stock'
import { piecesIn } from './units'

/** Every company has these three. */
export const RAW_STORE = 'WH-01'
export const GOODS_STORE = 'WH-02'
export const LINE_STORE = 'WH-05'

/** The location of goods for which nobody has named one. */
export const UNPLACED = '待分配'

type Level = Pick<StockLevel, 'qty' | 'min'>

/** A level that is higher needs nobody's attention. */
export const SCARCE = 1.6

export const isLow = ({ qty, min }: Level) => qty < min
/** Not low yet, but below that many times the safety line. */
export const isNear = (level: Level, times: number) => !isLow(level) && level.qty < exact(times * level.min)
/** What to buy of some goods, in whole pieces, kilograms or smaller weights: 0.352 吨 of 0.5 need 0.398. */
export function needOf({ qty, min, unit }: Level & { unit?: string }) {
  const each = Math.max(piecesIn(unit), 1)
  return Math.max(Math.ceil(round((1.5 * min - qty) * each, 6)), 1) / each
}

/** 不良品仓 and 召回隔离仓 are for bad goods, unless whoever makes them says otherwise. 隔离开关仓 isn't. */
export const soundsBad = (name: string) =>
  /不良|不合格|次品|废品|报废|退货|召回|待检|隔离([品货仓库区]|$)/.test(name)

type Kind = Pick<Warehouse, 'type' | 'bad'>

export const holdsGoods = ({ type, bad }: Kind) => type === '成品' && !bad

/** Goods, semi-finished ones and those at subcontractors or at the line have stores that are kept apart. */
const holdsMaterials = ({ type }: Kind) => !['成品', '半成品', '外协', '车间'].includes(type)

/** Finished goods and raw material each travel between stores of their own kind, and both to where bad ones are kept. */
export function mayTravel(from: Kind, to: Kind) {
  const others = [from, to].filter(({ bad }) => !bad)
  return others.every(holdsGoods) || others.every(holdsMaterials)
}

/** A whole percentage; a capacity of 0 counts as 1. */
export const occupancy = (used: number, cap: number) => round((used / Math.max(cap, 1)) * 100, 0)

export interface StackPosition {
  code: string
  occ: boolean
  full: boolean
  held: { row: StockRow; qty: number }[]
}

type Stacked = Pick<Warehouse, 'id' | 'stack' | 'stacks'>

/** "A-05", "a05" and "A5" are one place. */
export const placeOf = (loc: string) =>
  loc
    .trim()
    .toUpperCase()
    .replace(/^([A-Z])-?0*/, '$1')

/** The positions by the rows' own locations. Nobody records when one is full. */
export function stacksByLocation(warehouse: Stacked, rows: readonly StockRow[]): StackPosition[] {
  const there = groupBy(
    rows.filter(({ qty }) => qty > 0),
    ({ loc }) => placeOf(loc),
  )
  return stackCodes(warehouse).map((code) => {
    const held = (there.get(code) ?? []).map((row) => ({ row, qty: row.qty }))
    return { code, occ: held.length > 0, full: false, held }
  })
}

/** The demonstration's map, which spreads the rows over the positions by a fixed rule. */
export function stacksSpread(warehouse: Stacked, rows: readonly StockRow[]): StackPosition[] {
  const base = (Number(warehouse.id.replace(/\D/g, '')) || 1) * 100
  return stackCodes(warehouse).map((code, at) => {
    const seed = base + at
    const occ = seed % 4 !== 0
    const row = rows[at % rows.length]
    const share = row ? row.qty / warehouse.stacks : 0
    const cap = row ? Math.max(Math.ceil(exact(share * 2)), 10) : 50
    const qty = occ && row ? Math.max(round(share * 3, 0), 1) : 0
    return { code, occ, full: (occ && seed % 7 === 0) || qty > cap, held: occ && row ? [{ row, qty }] : [] }
  })
}

export function stackCodes({ stack, stacks }: Stacked) {
  const letter = /([A-Z])\d+\s*-\s*[A-Z]\d+/.exec(stack)?.[1] ?? 'X'
  return Array.from({ length: stacks }, (_, at) => `${letter}${at + 1}`)
}

/**
 * How often each category turned over, by pieces and kilograms, in the order in which the categories first appear. A code has
 * the category of its first row: those that a transfer has added say only that.
 */
export function turnover(
  rows: readonly StockRow[],
  moved: readonly Moved[],
  categoryOf = ({ cat }: StockRow) => cat,
) {
  const bySku = new Map(moved.map((each) => [each.sku, each]))
  const first = new Map(rows.toReversed().map((row) => [row.sku, row]))
  return [...groupBy(rows, ({ sku }) => categoryOf(first.get(sku)!))].map(([cat, own]) => {
    const units = [...new Map(own.map(({ sku, unit }) => [sku, unit]))]
    const total = (way: 'in' | 'out') =>
      sum(units, ([sku, unit]) => (bySku.get(sku)?.[way] ?? 0) * piecesIn(unit))
    const stock = sum(own, ({ qty, unit }) => qty * piecesIn(unit))
    const [came, out] = [total('in'), total('out')]
    const turn = round(out / Math.max(round((stock + came) / 2, 0), 1))
    return { cat, rows: own.length, stock, in: came, out, turn, days: turn ? round(30 / turn, 0) : 999 }
  })
}
