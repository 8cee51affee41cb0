/** A price far from the usual one may be a slip of the finger. */
import { roundPrice, yuan } from '../../api/money'
import { inUnit } from '../../api/warehouse/units'
import { isMeant } from '../kit/dialogs'
import { WEIGHTS } from '../production/goods'
import { MATERIALS } from '../warehouse/materials/records'
import { stockRowOf } from '../warehouse/stock/records'

/** What one of the goods costs at other times, in that unit; nothing where nobody has priced them, or may see that. */
export function usualPrice(sku: string, unit: string) {
  const price = MATERIALS.by('sku').get(sku)?.price ?? 0
  const own = stockRowOf(sku)?.unit ?? unit
  if (unit === own) return price || undefined
  return roundPrice(inUnit(price, unit, own, WEIGHTS.by('sku').get(sku)?.kg) ?? 0) || undefined
}

/** Whether the user means it. */
export async function isPriceMeant(goods: { sku?: string; name: string; unit: string; price: number }) {
  const { sku = '', name, unit, price } = goods
  const usual = usualPrice(sku, unit)
  const far = `${name} 平时 ${yuan(usual ?? 0)}/${unit}，这次 ${yuan(price)}/${unit}\n确认单价没有填错？`
  return !usual || isMeant(Math.max(price / usual, usual / price), 3, far)
}
