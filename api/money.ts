/** Sums and roundings that never show the error of binary fractions, and the reading of typed numbers. Both sides use these. */
import { narrow } from './narrow'

/** Drops that error: 8100 / 0.27 is 30000, not 29999.999999999996. Use it before `Math.floor` or `Math.ceil`. */
export function exact(value: number) {
  return Number(value.toPrecision(15))
}

/** Rounds half away from zero, to cents unless told otherwise: 1.005 becomes 1.01. */
export function round(value: number, digits = 2) {
  const scale = 10 ** digits
  const scaled = Math.abs(value) * scale
  const nearest = Math.round(scaled)
  // `exact` is slow, and it decides only for what lies near a half or has more digits than a number holds.
  const isClear = scaled < 1e13 && Math.abs(scaled - nearest) < 0.4
  return (Math.sign(value) * (isClear ? nearest : Math.round(exact(scaled)))) / scale || 0
}

/** Adds amounts or quantities of up to six decimals: 0.1 and 0.2 make 0.3. */
export function sum(values: readonly number[]): number
export function sum<Row>(rows: readonly Row[], valueOf: (row: Row) => number): number
export function sum(rows: readonly unknown[], valueOf: (row: unknown) => number = Number) {
  // Whole numbers add up exactly, and far faster than fractions that are rounded at each step.
  return rows.reduce<number>((total, row) => total + Math.round(valueOf(row) * 1e6), 0) / 1e6 || 0
}

export const toCents = (yuan: number) => round(yuan * 100, 0)
export const toYuan = (cents: number) => cents / 100

/** 186000.5 → "186,000.5". The formats of `Intl` would cost a phone a tenth of a second before its first screen. */
export function grouped(value: number) {
  const [whole, fraction] = String(value).split('.')
  return [whole!.replace(/\B(?=(\d{3})+$)/g, ','), fraction].filter(Boolean).join('.')
}

/** A difference with its sign: "+2", "-1", "0". */
export const signed = (difference: number) => `${difference > 0 ? '+' : ''}${difference}`

/** Rounds a price per piece. Cents tell little of a bottle cap, so below one yuan it keeps four decimals. */
export const roundPrice = (price: number, digits = 2) => round(price, Math.abs(price) < 1 ? 4 : digits)

/**
 * 2774 → "¥2,774", 240.5 → "¥240.50", and -16 → "-¥16". A unit price keeps up to three decimals, or four below one yuan.
 */
export function yuan(amount: number) {
  const shown = roundPrice(amount, 3)
  const figure = grouped(Math.abs(shown)).replace(/\.\d$/, '$&0')
  return `${shown < 0 ? '-' : ''}¥${figure}`
}

/** The same, rounded to cents. */
export const roundedYuan = (amount: number) => yuan(round(amount))

/** A unit price with its cents: "¥7300.00", but "¥0.008". */
export const unitYuan = (price: number) =>
  roundPrice(price) === round(price) ? `¥${round(price).toFixed(2)}` : yuan(price)

/** How many per cent `part` is of `whole`; 0 where there is no whole. */
export function percent(part: number, whole: number, digits = 0) {
  return whole > 0 ? round((part / whole) * 100, digits) : 0
}

/** For pass rates: only all of them are 100, and only none of them 0. With one reject among 10,000 it is 99.9. */
export function strictPercent(part: number, whole: number, digits = 0) {
  const rate = percent(part, whole, digits)
  if (part <= 0 || part >= whole) return rate
  const least = 10 ** -digits
  return round(Math.min(Math.max(rate, least), 100 - least), digits)
}

/**
 * A total and the unit beside it: 128.6 万元, but plain yuan below 100,000, where a small company would read little more
 * than "0.0 万元".
 */
export const inLargeUnit = (amount: number): [figure: string, unit: string] =>
  Math.abs(amount) < 100_000 ? [roundedYuan(amount), ''] : [inWan(amount), '万元']

/** The same within a text: "128.6 万元", or "¥380". */
export const roughYuan = (amount: number) => inLargeUnit(amount).join(' ').trim()

/** In ten thousands: 1,286,000 is "128.6". */
export const inWan = (amount: number, digits = 1) => round(amount / 10_000, digits).toFixed(digits)

/** The smaller of two changes in one direction; 0 for those that go apart. */
export const common = (one: number, other: number) =>
  one * other > 0 ? Math.sign(one) * Math.min(Math.abs(one), Math.abs(other)) : 0

/** How much of an amount each of these rooms takes, one after the other; below 0, of what goes back. */
export function takenInTurn(amount: number, rooms: readonly number[]) {
  let left = amount
  return rooms.map((room) => {
    const taken = common(left, room)
    left = round(left - taken, 6)
    return taken
  })
}

/** So much of these, one after the other: each that gives some, with its part as `qty`, and what is `left` of it. */
export function partsOf<Each extends { qty: number }>(all: readonly Each[], wanted: number) {
  const taken = takenInTurn(
    wanted,
    all.map(({ qty }) => qty),
  )
  return all.flatMap((each, at) => {
    const qty = taken[at]!
    return qty ? { ...each, qty, left: round(each.qty - qty, 6) } : []
  })
}

/** Whole cents for each, by their weights, of which some may be below 0: together, they are the amount. */
export function sharedBy<Row>(cents: number, rows: readonly Row[], weightOf: (row: Row) => number = Number) {
  const weights = rows.map(weightOf)
  const parts = sum(weights) ? weights : weights.map(Math.abs)
  const all = sum(parts) || 1
  let [passed, given] = [0, 0]
  return parts.map((part) => {
    passed += part
    const own = Math.round((cents * passed) / all) - given
    given += own
    return own
  })
}

/** Commas part the thousands of 1,234 and 12,345.6, and nothing else. */
const GROUPED = /^[-+]?[1-9]\d{0,2}(,\d{3})+(\.\d*)?$/

/** Without blanks, and with the points that some keyboards have for decimals. */
const squeezed = (text: string) => narrow(text).replaceAll('。', '.').replace(/\s/g, '')

/**
 * The plain digits of a typed number: "１，２３４。5" becomes "1234.5". Where other commas stand, they stay, so that the text
 * counts as no number: "0,5" must not become 5.
 */
export function plainNumber(text: string) {
  const typed = squeezed(text)
  return GROUPED.test(typed) ? typed.replaceAll(',', '') : typed
}

/** The number in a typed text, or NaN. An empty text is 0. */
export const typedNumber = (text: string) => Number(plainNumber(text))

/** A share as a spreadsheet shows it: "3%" is 0.03. Any other number stands for itself. */
export function shareIn(text: string) {
  const typed = squeezed(text)
  return typed.endsWith('%') ? exact(typedNumber(typed.slice(0, -1)) / 100) : typedNumber(typed)
}

/** An amount as a spreadsheet's accounting format shows it: "¥ 1,200.00", "(200.00)", and "-" for nothing. */
export function accountedNumber(text: string) {
  const typed = squeezed(text)
    .replace('¥', '')
    .replace(/^\((.+)\)$/, '-$1')
  return /^[-–—]$/.test(typed) ? 0 : typedNumber(typed)
}

/** The only number in a text that may name its unit too, such as "18吨", "¥1.2万" and "2 m3"; otherwise NaN. */
export function numberWithUnit(text: string) {
  // The digit of "m3" belongs to the unit.
  const figures = squeezed(text).replace(/[a-z]\d+/gi, ' ')
  const [found, second] = Array.from(figures.matchAll(/([-+]?[\d.,]+)(万?)/g)).filter(([each]) =>
    /\d/.test(each),
  )
  if (!found || second) return NaN
  return exact(typedNumber(found[1]!) * (found[2] ? 10_000 : 1))
}

/** Finds a number within a sentence, with the commas between its digits. `typedNumber` tells whether they are right. */
export const NUMBER = String.raw`(?:\d+(?:[,，]\d+)*(?:\.\d+)?|\.\d+)`

/** 186000 → "186,000", and 1037.5 kg of what is counted in tons → "1.0375". A quotient is cut: 2 / 3 → "0.667". */
export function figureText(value: number) {
  const typed = round(value, 4)
  if (Math.abs(typed - value) < 1e-9) return grouped(typed)
  return Math.abs(value) < 0.1
    ? value.toLocaleString('zh-CN', { maximumSignificantDigits: 3 })
    : grouped(round(value, 3))
}
