/** What one unit of a material weighs. */
import type { Weight } from '../../../api/warehouse/weights'
import { heard } from '../../base/hears'
import { type Acting, type InCompany, list } from '../../base/lists'
import { demoWeights } from '../demo'

export const WEIGHTS = list('weights', { key: 'sku', read: 'member', demo: demoWeights })

declare module '../../base/hears' {
  interface Hears {
    /** One unit of a material weighs something else than goods have come by so far. */
    weighed(change: Acting, goods: Weight): Promise<unknown>
  }
}

/** In kilograms; 0 where nobody has said it. */
export async function weightOf(reading: InCompany, sku: string) {
  return (await WEIGHTS.get(reading, sku))?.kg ?? 0
}

/** 0 forgets it. */
export async function keepWeight(change: Acting, weight: Weight) {
  const { sku, kg } = weight
  const was = await weightOf(change, sku)
  if (!kg) return WEIGHTS.remove(change, sku)
  await WEIGHTS.put(change, weight)
  if (was && was !== kg) for (const listener of heard('weighed')) await listener(change, weight)
}
