/** Quantities in one unit, told in another. Both sides run this rule. */
import { exact, round } from '../money'

/** How many kilograms each unit of weight is. */
const KILOGRAMS: Record<string, number> = {
  kg: 1,
  公斤: 1,
  千克: 1,
  g: 0.001,
  克: 0.001,
  斤: 0.5,
  t: 1000,
  吨: 1000,
}

/** "100 件" of books are 100 本. Of two such words one is general; between 张 and 本 nobody can tell. */
const PIECE = ['件', '个', '只']
const PIECES = [...PIECE, ...'本册张片副套台把条支根枚块份幅面座辆架扇顶双']
const isSameThing = (one: string, other: string) =>
  one === other ||
  (PIECES.includes(one) && PIECES.includes(other) && [one, other].some((each) => PIECE.includes(each)))

/** Of two units for the same pieces, the one that says more: 把 rather than 件. */
export const clearerUnit = (one: string, other: string) =>
  PIECE.includes(one) && isSameThing(one, other) ? other : one

/**
 * The quantity in the unit `to`; nothing when no factor is known. `kg` is what one unit of the material weighs, in
 * which its stock is kept.
 */
export function inUnit(qty: number, from: string, to: string, kg = 0): number | undefined {
  if (from === to) return round(qty, 6)
  const [given, wanted] = [sizeOf(from), sizeOf(to)]
  const factor = isSameThing(given.unit, wanted.unit)
    ? given.size / wanted.size
    : given.unit === 'kg' && kg > 0
      ? given.size / (kg * wanted.size)
      : wanted.unit === 'kg' && kg > 0
        ? (given.size * kg) / wanted.size
        : undefined
  return factor && round(qty * factor, 6)
}

/** How many pieces or kilograms one of that unit is, where several are added up: 10,000 for 万件, and 1,000 for 吨. */
export const piecesIn = (unit = '') => sizeOf(unit).size

/** What else is only sold whole. */
const PACKS = [...'箱盒包袋桶瓶罐卷盘筐捆扎托对打组', 'pcs', 'PCS']

/** Whether the unit counts whole things. Anything else is weighed or measured. */
export function isCounted(unit: string) {
  const { unit: one } = sizeOf(unit)
  return PIECES.includes(one) || PACKS.includes(one)
}

export const isWeight = (unit: string) => sizeOf(unit).unit === 'kg'

/** What was weighed, in whole sheets: nobody has 0.6 of one. Half a drum is half a drum. */
export function wholePieces(qty: number, from: string, to: string) {
  return isWeight(from) && PIECES.includes(sizeOf(to).unit) && qty >= 1 ? Math.round(qty) : qty
}

/** At least so much, as it can be bought: 137.5 根 are 138, and 137.5 kg stay. */
export function buyable(qty: number, unit: string) {
  const { size } = sizeOf(unit)
  return isCounted(unit) ? round(Math.ceil(exact(qty * size)) / size, 6) : qty
}

/** "万张" is 10,000 of 张, "万" alone means pieces, and "吨" is 1,000 kg. */
function sizeOf(text: string) {
  const unit = text.trim()
  const weight = KILOGRAMS[unit.toLowerCase()]
  if (weight) return { unit: 'kg', size: weight }
  return unit.startsWith('万') ? { unit: unit.slice(1).trim() || '件', size: 10_000 } : { unit, size: 1 }
}
