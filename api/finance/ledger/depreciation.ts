/** Straight-line depreciation by months. The editor previews with it, and the back end books with it. */
import { round } from '../../money'
import { monthsBetween } from '../../times'

/** In yuan, rounded to cents. `salvage` is a percentage. */
export function straightLine(cost: number, years: number, salvage: number) {
  const residual = round((cost * salvage) / 100)
  const base = round(cost - residual)
  const months = round(years * 12, 6)
  return { residual, base, months, monthly: months ? round(base / months) : 0 }
}

/** Which month of its depreciation this is for an asset: 1 for the one after the purchase, above `months` for none. */
export const monthOfTerm = (bought: string, period: string) => monthsBetween(bought.slice(0, 7), period)
