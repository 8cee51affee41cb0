/** Numbers as people type and read them. Every field, question, pasted table and sentence reads them by these rules. */
import { exact, grouped, round } from './money'
import { narrow } from './narrow'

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
