/** What one unit of a material weighs. */
import { type InCompany, list } from '../../base/lists'
import { demoWeights } from '../demo'

export const WEIGHTS = list('weights', { key: 'sku', read: 'member', demo: demoWeights })

/** In kilograms; 0 where nobody has said it. */
export async function weightOf(reading: InCompany, sku: string) {
  return (await WEIGHTS.get(reading, sku))?.kg ?? 0
}
