/** Reads the sentences that fill in a form: "领5卷铜版纸", "WO-2201做了8000". */
import { groupBy } from '../../../../api/groups'
import { exact, NUMBER, typedNumber } from '../../../../api/money'
import type { Goods } from '../../../../api/workbench/assistant'

export type Movement = 'pick' | 'in' | 'out'

export interface GoodsCommand {
  mat_name: string
  /** Missing where the sentence fits several goods of one name. */
  sku?: string
  qty: number
  unit: string
}

export interface ReportCommand {
  wo: string
  /** 0 when the sentence doesn't tell. */
  qty: number
  /** Missing where the sentence names none, or counts in 个, which people say of anything. */
  unit?: string
}

const KINDS = [
  ['in', /入库|收货|到货/],
  ['out', /出库|发料/],
  ['pick', /领料|要领|领用|要料|拿料|取料|^领/],
  ['report', /报工|做了|完成|生产了|干了/],
] as const

const UNITS =
  '公斤|千克|kg|平方米|平米|毫升|[卷张令桶箱包件米升瓶套版台吨斤袋盒根块片条支个只本册副把双捆筒罐颗]'
const UNIT = new RegExp(`^\\s*(${UNITS})`, 'i')
/** What follows a number that tells a weight per area or a size. */
const MEASURE = /^\s*(g|克|mm|cm|[x×*]\d)/i

const DIGITS = '零一二三四五六七八九'
/** 千斤顶, 万向轮 and 十字 begin a name. */
const FACTOR = '[万千百十](?!斤顶|向|叶|字|合)'
const FIGURE = `(?:${NUMBER}|[两${DIGITS.slice(1)}])`

/**
 * A quantity in a sentence: 300, 1.5万, 1万2千 or 1万2. What counts hours, days or money is none, nor is the 3 of 3号机, nor
 * a piece of something longer that isn't read whole.
 */
const WHOLE = `${FIGURE}\\s*${FACTOR}(?:\\s*零?${FIGURE}\\s*${FACTOR})*(?:\\s*零?${FIGURE})?|${NUMBER}`
const NOT_BEFORE = `[.,，]?\\d|\\s*(?:${FACTOR}|[零两${DIGITS}]|号|个?小时|分钟|天|元)`
export const QUANTITY = `(${WHOLE})(?!${NOT_BEFORE})`

const FACTORS: Record<string, number> = { 万: 10_000, 千: 1000, 百: 100, 十: 10 }

/** NaN for what is no number, such as 2千1万. */
export function quantityOf(phrase: string) {
  let [total, least] = [0, Infinity]
  for (const [, zero, figure = '', unit] of phrase.matchAll(
    new RegExp(`(零?)(${FIGURE})\\s*([万千百十])?`, 'g'),
  )) {
    const value = figure === '两' ? 2 : DIGITS.includes(figure) ? DIGITS.indexOf(figure) : typedNumber(figure)
    // The 2 of 1万2 stands for 2千.
    const isShort = !unit && !zero && total > 0 && figure.length === 1
    const factor = unit ? FACTORS[unit]! : isShort ? least / 10 : 1
    if (!(value * factor < least)) return NaN
    total += value * factor
    least = factor
  }
  return exact(total)
}

function numbersIn(text: string) {
  return [...text.matchAll(new RegExp(QUANTITY, 'g'))].map(({ 0: digits, index }) => ({
    value: quantityOf(digits),
    before: text.slice(0, index),
    digits,
    after: text.slice(index + digits.length),
  }))
}

/** The form that a sentence may fill in. A sentence without a number fills in none. */
export function commandKind(text: string) {
  return numbersIn(text)[0]?.value ? KINDS.find(([, words]) => words.test(text))?.[0] : undefined
}

/** The number behind the verb: "3号机做了500" speaks of 500. */
const MADE = new RegExp(`(?:做了?|完成了?|生产了?|干了|报工)\\s*${QUANTITY}`)

export function reportIn(text: string): ReportCommand | undefined {
  const found = /WO[-\s]?(\d{3,})/i.exec(text)
  if (!found) return undefined
  const [before, after] = [text.slice(0, found.index), text.slice(found.index + found[0].length)]
  const made = MADE.exec(after) ?? MADE.exec(before)
  const named = made
    ? { value: quantityOf(made[1]!), after: made.input.slice(made.index + made[0].length) }
    : (numbersIn(after)[0] ?? numbersIn(before)[0])
  const unit = UNIT.exec(named?.after ?? '')?.[1]
  return { wo: `WO-${found[1]}`, qty: named?.value ?? 0, unit: unit === '个' ? undefined : unit }
}

type Named = Pick<Goods, 'sku' | 'name' | 'spec'>

/** Nothing when the stock holds no such goods. The quantity is 0 when every number belongs to the goods themselves. */
export function goodsIn(text: string, stock: readonly Named[]): GoodsCommand | undefined {
  const named = stock.filter(({ name }) => squeezed(name) && squeezed(text).includes(squeezed(name)))
  const [longest] = [...groupBy(named, ({ name }) => name)].sort(([a], [b]) => b.length - a.length)
  const { names: similar, word } = goodsCalled(text, stock)
  if (word.length > squeezed(longest?.[0] ?? '').length) {
    if (similar.length > 1) return undefined
    const whole = text.replace(withAnyBlanks(word), () => ` ${similar[0]} `)
    return goodsIn(whole, stock)
  }
  if (!longest) return undefined
  const [mat_name, namesakes] = longest
  const rest = text.replace(withAnyBlanks(mat_name), '｜')
  const specified = namesakes.filter(({ spec }) => wordsOf(spec).some((word) => rest.includes(word)))
  const [goods, rival] = specified.length ? specified : namesakes

  const specWords = namesakes.flatMap(({ spec }) => wordsOf(spec))
  const numbers = numbersIn(rest).map(({ value, before, digits, after }) => ({
    qty: value,
    unit: UNIT.exec(after)?.[1] ?? '',
    describes: MEASURE.test(after) || specWords.some((word) => standsIn(word, before, digits, after)),
  }))
  const free = numbers.filter(({ describes }) => !describes)
  // Of glue that comes in "25kg" drums, "领胶水25kg" still asks for 25 kg.
  const { qty = 0, unit = '' } = free.find(hasUnit) ?? free[0] ?? numbers.find(hasUnit) ?? {}
  return { mat_name, sku: rival ? undefined : goods!.sku, qty, unit }
}

/**
 * The names that the sentence may mean: people leave out what specifies goods, and say 铜版纸 for 157g铜版纸, or 面粉 for
 * 高筋面粉.
 */
export const similarGoods = (text: string, stock: readonly Pick<Goods, 'name'>[]) =>
  goodsCalled(text, stock).names

/** These names with the word that the sentence has for them. */
function goodsCalled(text: string, stock: readonly Pick<Goods, 'name'>[]) {
  const names = [...new Set(stock.map(({ name }) => name))]
  const said = squeezed(text)
  const longest = (wordOf: (name: string) => string) => {
    const words = names.map((name) => ({ name, word: wordOf(name) })).filter(({ word }) => word)
    const most = Math.max(...words.map(({ word }) => word.length))
    const found = words.filter(({ word }) => word.length === most)
    return { names: found.map(({ name }) => name), word: found[0]?.word ?? '' }
  }
  const whole = longest((name) => {
    const plain = plainName(name)
    return plain.length > 1 && said.includes(plain) ? plain : ''
  })
  if (whole.word) return whole
  const last = longest((name) => lastWord(plainName(name), said))
  if (last.word) return last
  const rest = said.replace(new RegExp(`${QUANTITY}(?:${UNITS})?`, 'gi'), '').replace(AROUND, '')
  return longest((name) => (rest.length === 1 && plainName(name).endsWith(rest) ? rest : ''))
}

/** What stands around the goods: of "领20公斤粉" and "粉还有多少", 粉 is left. */
const AROUND =
  /领料|要料|拿料|取料|发料|要领|领用?|入库|出库|收货|到货|还|有|没有|剩下?|多少|几|[公斤张个桶箱袋了的点吗我要]/g

/** As much of a name's end as the sentence has, from two characters on. */
function lastWord(name: string, said: string) {
  for (let from = 1; from <= name.length - 2; from++)
    if (said.includes(name.slice(from))) return name.slice(from)
  return ''
}

/** The goods that a question names, by their whole names if it can. */
export function goodsAsked(text: string, stock: readonly Goods[]) {
  const names = similarGoods(text, stock)
  const whole = names.filter((name) => squeezed(text).includes(productOf(name)))
  return stock.filter(({ name }) => (whole.length ? whole : names).includes(name))
}

/** What production has made is called 成品·支架 or 半成品·支架 in the store. */
const productOf = (name: string) => squeezed(name).replace(/^半?成品·/, '')

/** Without what stands in brackets, and without grades and measures: 圆钢 for 45号圆钢, 螺栓 for M8×30螺栓. */
const plainName = (name: string) =>
  productOf(name).replace(/[（(][^）)]*[）)]|[a-zφ]?\d[\d.,×x*]*(?:号|#|g|克|kg|mm|cm|m)?(?![a-z])/gi, '')

/** What people call the goods. */
export const everydayName = ({ name }: Pick<Goods, 'name'>) => {
  const plain = plainName(name)
  return plain.length > 1 ? plain : name
}

const hasUnit = ({ unit }: { unit: string }) => unit !== ''
const squeezed = (text: string) => text.replace(/\s/g, '')
const wordsOf = (spec: string) => spec.split(/[\s/,，·]+/).filter(Boolean)

/** Dictation and hurried typing put blanks where they like. */
function withAnyBlanks(name: string) {
  const letters = Array.from(squeezed(name), (letter) => letter.replace(/[$()*+.?[\\\]^{|}]/, '\\$&'))
  return new RegExp(letters.join('\\s*'))
}

/** Whether the number, with what stands around it in the sentence, is that word of a specification. */
function standsIn(word: string, before: string, digits: string, after: string) {
  return numbersIn(word).some(
    (inWord) => inWord.digits === digits && before.endsWith(inWord.before) && after.startsWith(inWord.after),
  )
}
