/** What follows from the suppliers' quotations. */
import { groupBy } from '../../groups'
import { exact, round, roundPrice } from '../../money'
import { dayText } from '../../times'
import type { PriceBookEntry, Quotation } from './quotations'

export const withTax = (price: number, rate: number) => roundPrice(exact(price * (100 + rate)) / 100)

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
