/** What follows from the warehouse's orders, inspections and quotations. */
import { groupBy } from '../../groups'
import { exact, round, sum } from '../../money'
import { dayText } from '../../times'
import { shortName } from '../../warehouse/vendors'
import type { PriceBookEntry, Quotation } from '../quotations/quotations'

/** An order above this amount waits for approval. */
export const APPROVAL_LIMIT = 50_000

export const REASONS = ['—', '外观破损', '规格不符', '含水率超标', '印刷适性差', '其他'] as const

export const RETURN_WAYS = {
  换货: '供应商换货（补足数量）',
  退款: '供应商退款（冲减采购额）',
  让步接收: '让步接收（降价入库）',
  报废: '我方报废（供应商拒赔）',
}

export const amountOf = (lines: readonly { qty: number; price?: number }[]) =>
  sum(lines, ({ qty, price = 0 }) => qty * price)

export function arrivalFault({ total, good, why }: { total: number; good: number; why: string }) {
  if (!(total > 0)) return '请输入到货总数'
  if (good < 0) return '合格数量不能为负'
  if (good > total) return '合格数量不能大于到货总数'
  return good < total && why === '—' ? '存在不合格品，请选择不合格原因' : undefined
}

interface Inspected {
  total: number
  good: number
}

/** In whole per cent. */
export const rejectRate = ({ total, good }: Inspected) => round((round(total - good, 6) / total) * 100, 0)
export const passRate = ({ total, good }: Inspected) => (total ? round((good / total) * 100, 1) : 0)

export type Level = 'A+' | 'A' | 'B' | 'C' | 'D'

/** `from` holds the least figure of A+, A, B and C. */
function levelOf(figure: number, from: number[]): Level {
  return (['A+', 'A', 'B', 'C'] as const).find((_, at) => figure >= from[at]!) ?? 'D'
}

/**
 * Suppliers by their pass rate, the best first; a supplier's branches rank as one. Equal ones keep the order of the log.
 * The log gives two suppliers of one name different names.
 */
export function qualityRanking(log: readonly (Inspected & { vendor: string })[]) {
  return [...groupBy(log, ({ vendor }) => shortName(vendor))]
    .map(([name, entries]) => {
      const all = totalOf(entries)
      const rate = passRate(all)
      return { name, batches: entries.length, ...all, rate, level: levelOf(rate, [99, 97, 95, 90]) }
    })
    .sort((a, b) => b.rate - a.rate)
}

export function totalOf(entries: readonly Inspected[]) {
  const [total, good] = [sum(entries, (each) => each.total), sum(entries, (each) => each.good)]
  return { total, good, bad: round(total - good, 6) }
}

export type Scores = readonly [onTime: number, quality: number, price: number, service: number]

export function rating([onTime, quality, price, service]: Scores) {
  const score = round((3 * onTime + 3 * quality + 2 * price + 2 * service) / 10, 0)
  return { score, level: levelOf(score, [90, 85, 75, 65]) }
}

export const withTax = (price: number, rate: number) => round(exact(price * (100 + rate)) / 100)

interface Quoted {
  sku: string
  price: number
  valid: string
}

export function quotationState({ valid }: Pick<Quoted, 'valid'>): '有效' | '即将到期' | '已过期' {
  return valid < dayText() ? '已过期' : valid <= dayText(7) ? '即将到期' : '有效'
}

/** The quotations that have not expired, by stock code. */
export function currentQuotations<Each extends Quoted>(quotations: readonly Each[]) {
  const today = dayText()
  return groupBy(
    quotations.filter(({ valid }) => valid >= today),
    ({ sku }) => sku,
  )
}

/** How a price stands among the current quotations of its material. A single one is compared with nothing. */
export function standing(price: number, current: readonly Quoted[] = []) {
  const lowest = Math.min(...current.map((each) => each.price))
  return {
    isLowest: price === lowest && current.length > 1,
    above: price > lowest ? round(price - lowest, 6) : 0,
  }
}

/** The price book of a real company: its current quotations. */
export function priceBookOf(quotations: readonly Quotation[]): PriceBookEntry[] {
  return [...currentQuotations(quotations).values()].map((group) => {
    const { sku, mat, unit } = group[0]!
    return { sku, mat, unit, quotes: group.map(({ vid, vendor, price: p }) => ({ vid, vendor, p })) }
  })
}
