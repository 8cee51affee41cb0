import { round } from '../money'

/** How a price went over its months, oldest first. Changes are percentages. */
export function priceTrend(prices: readonly number[]) {
  const [first, previous, last] = [prices[0]!, prices.at(-2)!, prices.at(-1)!]
  const mean = prices.reduce((total, price) => total + price) / prices.length
  const change = round(((last - first) / first) * 100, 6)
  return {
    first,
    last,
    change,
    monthly: ((last - previous) / previous) * 100,
    mean: round(mean, mean < 10 ? 2 : 0),
    trend: change > 3 ? ('上涨' as const) : change < -3 ? ('下降' as const) : ('平稳' as const),
  }
}
