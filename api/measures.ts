/** What units there are, and numbers that are typed with theirs. */
import { exact, typedNumber } from './money'
import { narrow } from './narrow'

/** The sheets of paper in a 令. */
export const REAM = 500

/** The names of units, and how many of a basic one each is. */
const MEASURES = [
  ['kg', 1, 'kg 公斤 千克'],
  ['kg', 1000, 't 吨 公吨'],
  ['kg', 0.5, '斤'],
  ['kg', 0.05, '两'],
  ['kg', 0.45359237, '磅 lb'],
  ['kg', 0.001, 'g 克'],
  ['kg', 0.000001, 'mg 毫克'],
  ['米', 1, 'm 米'],
  ['米', 1000, 'km 公里 千米'],
  ['米', 100, '百米'],
  ['米', 0.1, 'dm 分米'],
  ['米', 0.01, 'cm 厘米 公分'],
  ['米', 0.001, 'mm 毫米'],
  ['米', 0.9144, 'yd 码'],
  ['米', 0.3048, 'ft 英尺'],
  ['米', 0.0254, '英寸'],
  ['升', 1, 'l 升 公升'],
  ['升', 1000, 'kl 千升'],
  ['升', 0.001, 'ml 毫升 cc'],
  ['升', 3.785411784, '加仑'],
  ['平方米', 1, 'm2 平方米 平米 平方'],
  ['平方米', 0.01, 'dm2 平方分米'],
  ['平方米', 0.0001, 'cm2 平方厘米'],
  ['平方米', 0.09290304, 'ft2 平方英尺 平方尺'],
  ['立方米', 1, 'm3 立方米 立方'],
  ['度', 1, 'kwh 度 千瓦时'],
  ['件', 1, 'pc pcs 件'],
  ['件', 1000, 'k kpcs'],
  ['件', 100, '百件 百个 百只 百支'],
  ['件', 12, '打'],
  ['件', 144, '罗'],
  ['张', 1, '张'],
  ['张', REAM, '令'],
] as const
const SIZES = new Map<string, { unit: string; size: number }>(
  MEASURES.flatMap(([unit, size, names]) => names.split(' ').map((name) => [name, { unit, size }])),
)
/** A unit may have one of these before it: "万张" is 10,000 张. */
const TIMES: Record<string, number> = { 万: 10_000, 千: 1000 }

/** "箱(24瓶)" is a box of 24 瓶. */
const PACK = /^[^(]+\((\d+(?:\.\d+)?)([^\d)][^)]*)\)$/

function packOf(text: string) {
  const [, size, unit] = PACK.exec(narrow(text).replace(/\s/g, '')) ?? []
  return unit && Number(size) ? { size: Number(size), unit } : undefined
}

/** In what the store keeps such goods: 瓶 for 箱(24瓶), so that one can be taken out. */
export const looseUnit = (unit: string) => packOf(unit)?.unit ?? unit

/** One of what the unit counts: 本 of 万本, and 瓶 of 箱(24瓶). What is weighed stays as it is. */
export function singleUnit(unit: string): string {
  const text = unit.trim()
  const pack = packOf(text)
  if (pack) return singleUnit(pack.unit)
  return TIMES[text[0] ?? ''] && !SIZES.has(text) ? text.slice(1).trim() || '件' : text
}

/** "万张" is 10,000 of 张, "万" alone means pieces, and "吨" is 1,000 kg. Capitals and blanks don't matter. */
export function sizeOf(text: string): { unit: string; size: number } {
  const unit = narrow(text).replace(/\s/g, '').toLowerCase()
  const times = TIMES[unit[0] ?? '']
  const pack = unit.endsWith(')') && packOf(unit)
  if (pack) {
    const one = sizeOf(pack.unit)
    return { unit: one.unit, size: one.size * pack.size }
  }
  if (SIZES.has(unit) || !times) return SIZES.get(unit) ?? { unit, size: 1 }
  const one = sizeOf(unit.slice(1) || '件')
  return { unit: one.unit, size: one.size * times }
}

/**
 * The number in a typed text that may name its unit, in the one that is wanted: "2吨" are 2000 kg, and no number of sheets. A
 * figure such as "12-15" or "5元/100张" is none.
 */
export function numberIn(text: string, wanted = '') {
  const [, figure = '', given = ''] =
    /^¥?([-+]?[\d.,]+)(.*)$/.exec(narrow(text).replace(/\s/g, '').replaceAll('。', '.')) ?? []
  const number = figure ? typedNumber(figure) : typedNumber(text)
  if (!given) return number
  // "1.2万" are 12,000 of whatever is wanted.
  const own = wanted || '件'
  const [from, to] = [sizeOf(TIMES[given] ? given + singleUnit(own) : given), sizeOf(own)]
  return from.unit === to.unit ? exact((number * from.size) / to.size) : NaN
}

/** The unit that a field's label names: "重量（kg）", "体积m³", "运费". */
export function unitOf(label: string) {
  const [, inBrackets, atEnd] = /\(([^()/]+)[^()]*\)|([a-z%°][a-z\d]*)$/i.exec(narrow(label)) ?? []
  return inBrackets ?? atEnd ?? (/[价费额薪款]$/.test(label) ? '元' : '')
}
