/** What one of a material is priced at, in its master. */
import { round } from '../../api/money'
import type { Material } from '../../api/warehouse/materials'
import type { StockRow } from '../../api/warehouse/stock'
import { inUnit } from '../../api/warehouse/units'
import type { InCompany } from '../base/lists'
import { MATERIALS } from './materials'
import { stockRowOf } from './stock-rows'
import { inStockUnitIfKnown } from './stock-units'

/** The master's price of one, in the unit of the code's oldest row, in cents; 0 where the units can't be converted. */
export async function priceOf(reading: InCompany, sku: string) {
  const material = await MATERIALS.get(reading, sku)
  if (!material?.price) return 0
  const one = { qty: 1, unit: (await stockRowOf(reading, sku))?.unit }
  return ((await inStockUnitIfKnown(reading, one, material)) ?? 0) * material.price * 100
}

/**
 * A material that nobody has priced takes the price of its first delivery, and goods that are only in the stock are
 * entered with it. At 0, they would be used free of charge.
 */
export async function takeFirstPrice(change: InCompany, row: StockRow, price: number) {
  const { sku, name, cat, unit, loc, min } = row
  const unknown = { sku, name, cat, unit, loc, min, shelf: 0, vendor: '', spec: '—', std: '—', use: '—' }
  const material: Material = (await MATERIALS.get(change, sku)) ?? unknown
  const each = !material.price && inUnit(1, material.unit, unit)
  if (each) await MATERIALS.put(change, { ...material, price: round(price * each, 4) })
}
