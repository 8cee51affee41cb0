/** Quantities in one unit, converted to another. Both sides run this rule. */
import { groupBy } from '../groups'
import { round, strictPercent, sum } from '../money'
import { REAM, singleUnit, sizeOf } from '../measures'

/**
 * A quantity in the unit in which it is wanted. Only `inUnit` converts one to another record's unit, so a figure that was
 * never converted doesn't fit where one of these is asked for.
 */
export type Converted = number & { readonly [converted]: true }
declare const converted: unique symbol

/** For a figure that was typed in the very unit in which it is wanted. */
export const asTyped = (qty: number) => qty as Converted

/** "100 件" of books are 100 本. Of two such words one is general; between 张 and 本 nobody can tell. */
const PIECE = ['件', '个', '只']
const PIECES = [...PIECE, ...'本册张片副套台把条支根枚块份幅面座辆架扇顶双']
const isSameThing = (one: string, other: string) =>
  one === other ||
  (PIECES.includes(one) && PIECES.includes(other) && [one, other].some((each) => PIECE.includes(each)))

/** Whether both are names of one unit, or its multiples: 吨 and kg, but not 件 and 张. */
export const isSameUnit = (one: string, other: string) => sizeOf(one).unit === sizeOf(other).unit

/** Of two units for the same pieces, the one that says more: 把 rather than 件. */
export const clearerUnit = (one: string, other: string) =>
  PIECE.includes(one) && isSameThing(one, other) ? other : one

/** How what is kept in one unit can be ordered or entered in another, such as by weight or in boxes; empty where nobody can say. */
export const unitHint = (given: string, unit: string) =>
  isWeight(given) && !isWeight(unit)
    ? `在原料档案里填写每${unit}的重量后，就能按重量登记`
    : packHint(given, unit)

const packHint = (given: string, unit: string) =>
  [...'箱托件包袋盒捆组'].includes(given) && given !== unit
    ? `每${given}有多${unit}的，单位写明数量就能换算，如「${given}(24${unit})」`
    : ''

/**
 * The quantity in the unit `to`; nothing when no factor is known. `kg` is what one unit of the material weighs, in
 * which its stock is kept.
 */
export function inUnit(qty: number, from: string, to: string, kg = 0): Converted | undefined {
  if (from === to) return asTyped(round(qty, 6))
  const [given, wanted] = [sizeOf(from), sizeOf(to)]
  const factor = isSameThing(given.unit, wanted.unit)
    ? given.size / wanted.size
    : given.unit === 'kg' && kg > 0
      ? given.size / weightOf(to, kg)
      : wanted.unit === 'kg' && kg > 0
        ? weightOf(from, kg) / wanted.size
        : undefined
  // A quantity has six digits: 0.333333 of 24 bottles are 8 of them.
  const digits = factor && Math.max(0, 6 - Math.ceil(Math.max(0, Math.log10(factor))))
  return factor ? asTyped(round(qty * factor, digits)) : undefined
}

/**
 * What one of that unit weighs, where `kg` is the weight of one of the material. That of paper may be a sheet's or a 令's: no
 * sheet weighs a kilogram, and each 令 does.
 */
function weightOf(unit: string, kg: number) {
  const isWeighedInReams = kg >= 1 && singleUnit(unit) === '令'
  return (kg * sizeOf(unit).size) / (isWeighedInReams ? REAM : 1)
}

/** Whether a row of the stock covers a need, which is converted to its unit. `kg` as above. */
export function holds(row: { qty: number; unit: string }, need: { qty: number; unit: string }, kg = 0) {
  const converted = inUnit(need.qty, need.unit, row.unit, kg)
  return converted !== undefined && row.qty >= converted
}

/** How many pieces or kilograms one of that unit is, where several are added up: 10,000 for 万件, and 1,000 for 吨. */
export const piecesIn = (unit = '') => sizeOf(unit).size

export interface Amount {
  qty: number
  unit: string
}

/** In what quantities of different things are added up: 件 for all that is counted, and kg for all that is weighed. */
export const measureOf = (unit: string) => (isCounted(unit || '件') ? '件' : sizeOf(unit).unit)

/** One sum for each unit. A board adds up thousands of rows in a few units, and what those mean is asked once. */
export const inEachUnit = (amounts: readonly Amount[]): Amount[] =>
  [...groupBy(amounts, ({ unit }) => unit)].map(([unit, own]) => {
    return { qty: sum(own, ({ qty }) => qty), unit }
  })

/** Quantities of different things, one sum for each measure. */
export function together(amounts: readonly Amount[]): Amount[] {
  const sums = groupBy(inEachUnit(amounts), ({ unit }) => measureOf(unit))
  return [...sums]
    .map(([unit, own]) => ({
      qty: round(
        sum(own, ({ qty, unit }) => qty * piecesIn(unit)),
        6,
      ),
      unit,
    }))
    .filter(({ qty }) => qty)
    .sort((one, other) => Number(other.unit === '件') - Number(one.unit === '件'))
}

/**
 * The same for whoever buys them: what has one unit keeps it, and paper in reams isn't counted in sheets beside other pieces.
 */
export function inOwnUnits(amounts: readonly Amount[]): Amount[] {
  const measures = groupBy(inEachUnit(amounts), ({ unit }) =>
    singleUnit(unit) === '令' ? '令' : measureOf(unit),
  )
  return [...measures.values()]
    .flatMap((own) => (own.length === 1 && own[0]!.unit ? own : together(own)))
    .filter(({ qty }) => qty)
    .sort((one, other) => Number(isCounted(other.unit)) - Number(isCounted(one.unit)))
}

/**
 * Quantities of one thing, such as a step's work: in the unit of the first where all can be converted to it, or else one
 * sum for each measure.
 */
export function added(amounts: readonly Amount[]): Amount[] {
  const [first] = amounts
  if (!first) return []
  const converted = amounts.map(({ qty, unit }) => inUnit(qty, unit, first.unit))
  const known = converted.filter((qty) => qty !== undefined)
  return known.length < converted.length ? together(amounts) : [{ qty: sum(known), unit: first.unit }]
}

/** What was made or inspected in one unit, how much of it was good, and in how many reports. */
export interface Tried {
  unit: string
  all: number
  good: number
  reports: number
}

/**
 * How much was good, as the two figures of a percentage. Pieces and kilograms have a share each, which counts as often as it
 * was reported: a thousand cups don't outweigh ten tons of milk.
 */
export function goodAmong(tried: readonly Tried[]) {
  const found = groupBy(
    tried.filter(({ all }) => all),
    ({ unit }) => unit,
  )
  const units = [...found].map(([unit, own]) => {
    const total = (field: 'all' | 'good') => sum(own, (each) => each[field]) * piecesIn(unit)
    return { unit, all: total('all'), good: total('good'), reports: sum(own, ({ reports }) => reports) }
  })
  const measures = [...groupBy(units, ({ unit }) => measureOf(unit)).values()].map((own) => {
    const total = (field: 'all' | 'good' | 'reports') => sum(own, (each) => each[field])
    return { all: total('all'), good: total('good'), reports: total('reports') }
  })
  if (measures.length < 2) return measures[0] ?? { all: 0, good: 0 }
  return {
    all: sum(measures, ({ reports }) => reports),
    good: sum(measures, ({ all, good, reports }) => (good / all) * reports),
  }
}

/** The percentage of what was good; 0 where nothing was made. */
export function goodRate(tried: readonly Tried[]) {
  const { good, all } = goodAmong(tried)
  return strictPercent(good, all, 1)
}

/** What else is only sold whole. */
const PACKS = [...'箱盒包袋桶瓶罐杯听碗筒卷盘筐捆扎托对组颗粒']

/** Whether the unit counts single things, such as 张, 本 or 万件. A 令 is paper, whatever is made of it. */
export function isPiece(unit: string) {
  const one = sizeOf(singleUnit(unit))
  return one.size === 1 && PIECES.includes(one.unit)
}

/** Whether the unit counts whole things. Anything else is weighed or measured. */
function isCounted(unit: string) {
  const { unit: one } = sizeOf(unit)
  return PIECES.includes(one) || PACKS.includes(one)
}

/** Whether a hundredth of the unit is still something: of 万张 and 令 as of what is weighed, but not of a sheet. */
export const isDivisible = (unit: string) => !isCounted(unit) || piecesIn(unit) > 1

const isWeight = (unit: string) => sizeOf(unit).unit === 'kg'

/** What was weighed, in whole sheets: nobody has 0.6 of one. Half a drum is half a drum. */
export function wholePieces(qty: number, from: string, to: string) {
  if (from === to || !isWeight(from)) return qty
  const { unit, size } = sizeOf(to)
  const pieces = round(qty * size, 6)
  return PIECES.includes(unit) && pieces >= 1 ? round(Math.round(pieces) / size, 6) : qty
}

/**
 * At least so much, as it can be bought: 137.5 根 are 138, and 137.5 kg stay. A recipe takes 0.041667 of a carton for one of 24
 * jars: for 240 of them, 10.00008 are 10.
 */
export function buyable(qty: number, unit: string) {
  const { size } = sizeOf(unit)
  const pieces = round(qty * size, 6)
  const whole = Math.max(Math.floor(pieces), Math.ceil(pieces * (1 - 1e-5) - 1e-3))
  return isCounted(unit) ? round(whole / size, 6) : qty
}

/** Is handed out whole, and not opened for a part, as a drum or a roll is. */
const UNOPENED = [...PIECES, ...'瓶罐箱盒杯碗']

/** What leaves the store where so much is needed: a whole carton for 20 of the 24 jars that it holds. */
export const handedOut = (qty: number, unit = '') =>
  UNOPENED.includes(sizeOf(unit).unit) ? buyable(qty, unit) : qty
