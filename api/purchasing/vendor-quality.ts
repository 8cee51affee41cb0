/** How good the suppliers of the master are, by what was inspected and by their scores. */
import { groupBy } from '../groups'
import { round, strictPercent, sum } from '../money'
import { goodRate, inOwnUnits, type Tried } from '../warehouse/units'
import { shortName } from '../warehouse/vendors'
import type { Inspected } from './orders/rules'

export const passRate = ({ total, good }: Inspected) => strictPercent(good, total, 1)

export type Level = 'A+' | 'A' | 'B' | 'C' | 'D'

/** `from` holds the least figure of A+, A, B and C. */
function levelOf(figure: number, from: number[]): Level {
  return (['A+', 'A', 'B', 'C'] as const).find((_, at) => figure >= from[at]!) ?? 'D'
}

/**
 * Suppliers by their pass rate, the best first; a supplier's branches rank as one, and equal ones keep their order. Two
 * suppliers of one name come with different names.
 */
export function qualityRanking(suppliers: readonly { vendor: string; tried: Tried[] }[]) {
  return [...groupBy(suppliers, ({ vendor }) => shortName(vendor))]
    .map(([name, entries]) => {
      const all = totalOf(entries)
      return { name, ...all, level: levelOf(all.rate, [99, 97, 95, 90]) }
    })
    .sort((a, b) => b.rate - a.rate)
}

export function totalOf(suppliers: readonly { tried: Tried[] }[]) {
  const tried = suppliers.flatMap((each) => each.tried)
  const amounts = (qtyOf: (each: Tried) => number) =>
    inOwnUnits(tried.map((each) => ({ qty: qtyOf(each), unit: each.unit })))
  return {
    batches: sum(tried, ({ reports }) => reports),
    total: amounts(({ all }) => all),
    good: amounts(({ good }) => good),
    bad: amounts(({ all, good }) => all - good),
    rate: goodRate(tried),
  }
}

export type Scores = readonly [onTime: number, quality: number, price: number, service: number]

export function rating([onTime, quality, price, service]: Scores) {
  const score = round((3 * onTime + 3 * quality + 2 * price + 2 * service) / 10, 0)
  return { score, level: levelOf(score, [90, 85, 75, 65]) }
}
