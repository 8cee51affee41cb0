/** Reads the sentences that fill in a form: "领5卷铜版纸", "WO-2201做了8000". */
import { groupBy } from '../../../../api/groups'
import { exact } from '../../../../api/money'
import { NUMBER, typedNumber } from '../../../../api/numbers'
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
}

const KINDS = [
  ['in', /入库|收货|到货/],
  ['out', /出库|发料/],
  ['pick', /领料|要领|领用|要料|拿料|取料|^领/],
  ['report', /报工|做了|完成|生产了|干了/],
] as const

const UNIT =
  /^\s*(公斤|千克|kg|平方米|平米|毫升|[卷张令桶箱包件米升瓶套版台吨斤袋盒根块片条支个只本册副把双捆筒罐颗])/i
/** What follows a number that tells a weight per area or a size. */
const MEASURE = /^\s*(g|克|mm|cm|[x×*]\d)/i

/**
 * A quantity in a sentence: its digits, then 万 or 千. What counts hours, days or money is none, and neither is the
 * beginning of a longer number.
 */
export const QUANTITY = `(${NUMBER})(?:\\s*([万千]))?(?![.,，]?\\d|\\s*(?:[万千]|个?小时|分钟|天|元))`

export const quantityOf = (digits: string, factor = '') =>
  exact(typedNumber(digits) * ({ 万: 10_000, 千: 1000 }[factor] ?? 1))

function numbersIn(text: string) {
  return [...text.matchAll(new RegExp(QUANTITY, 'g'))].map(
    ({ 0: digits, 1: figures = '', 2: factor, index }) => ({
      value: quantityOf(figures, factor),
      before: text.slice(0, index),
      digits,
      after: text.slice(index + digits.length),
    }),
  )
}

/** The form that a sentence may fill in. A sentence without a number fills in none. */
export function commandKind(text: string) {
  return numbersIn(text)[0]?.value ? KINDS.find(([, words]) => words.test(text))?.[0] : undefined
}

export function reportIn(text: string): ReportCommand | undefined {
  const found = /WO[-\s]?(\d{3,})/i.exec(text)
  if (!found) return undefined
  const [before, after] = [text.slice(0, found.index), text.slice(found.index + found[0].length)]
  return { wo: `WO-${found[1]}`, qty: (numbersIn(after)[0] ?? numbersIn(before)[0])?.value ?? 0 }
}

type Named = Pick<Goods, 'sku' | 'name' | 'spec'>

/** Nothing when the stock holds no such goods. The quantity is 0 when every number belongs to the goods themselves. */
export function goodsIn(text: string, stock: readonly Named[]): GoodsCommand | undefined {
  const named = stock.filter(({ name }) => squeezed(name) && squeezed(text).includes(squeezed(name)))
  const [longest] = [...groupBy(named, ({ name }) => name)].sort(([a], [b]) => b.length - a.length)
  const similar = similarGoods(text, stock)
  const plain = plainName(similar[0] ?? '')
  if (plain.length > squeezed(longest?.[0] ?? '').length)
    return similar.length > 1
      ? undefined
      : goodsIn(
          text.replace(withAnyBlanks(plain), () => ` ${similar[0]} `),
          stock,
        )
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

/** The names that the sentence may mean: people leave out what specifies goods, and say 铜版纸 for 157g铜版纸. */
export function similarGoods(text: string, stock: readonly Pick<Goods, 'name'>[]) {
  const names = [...new Set(stock.map(({ name }) => name))]
  const said = names.filter((name) => plainName(name).length > 1 && squeezed(text).includes(plainName(name)))
  const most = Math.max(...said.map((name) => plainName(name).length))
  return said.filter((name) => plainName(name).length === most)
}

/** The goods that a question names, by their whole names if it can. */
export function goodsAsked(text: string, stock: readonly Goods[]) {
  const names = similarGoods(text, stock)
  const whole = names.filter((name) => squeezed(text).includes(squeezed(name)))
  return stock.filter(({ name }) => (whole.length ? whole : names).includes(name))
}

/** Without what stands in brackets, and without grades and measures: 圆钢 for 45号圆钢, 螺栓 for M8×30螺栓. */
const plainName = (name: string) =>
  squeezed(name).replace(/[（(][^）)]*[）)]|[a-zφ]?\d[\d.,×x*]*(?:号|#|g|克|kg|mm|cm|m)?(?![a-z])/gi, '')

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
    (own) => own.digits === digits && before.endsWith(own.before) && after.startsWith(own.after),
  )
}
