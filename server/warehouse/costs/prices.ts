/** What one of a material is priced at in its master, and what came into the stock at that price. */
import { round, sum, figureText } from '../../../api/money'
import type { Material } from '../../../api/warehouse/materials'
import type { StockRow } from '../../../api/warehouse/stock'
import { inUnit } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { wasMistyped } from '../../base/mistyped'
import type { Entry } from '../../base/same-event'
import { correctCosts } from '../../finance/ledger/later-costs'
import { MATERIALS } from '../masters/materials'
import { type Costing, costingOf, gainOf } from './document-costs'
import { stockRowOf } from '../stock/rows'
import { inStockUnitIfKnown } from '../stock/units'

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
export async function takeFirstPrice(change: InCompany, row: StockRow, price: number, pricedBy?: string) {
  const { sku, name, cat, unit, loc, min } = row
  const unknown = { sku, name, cat, unit, loc, min, shelf: 0, vendor: '', spec: '—', std: '—', use: '—' }
  const material: Material = (await MATERIALS.get(change, sku)) ?? unknown
  const each = !material.price && inUnit(1, material.unit, unit)
  if (each) await storePriced(change, { ...material, price: round(price * each, 4), pricedBy })
}

/**
 * Stores a material whose price may have changed. What no supplier had told a price for has come in at the former one. Its first price
 * has always been that, also where its purchase is put right; else the user is asked.
 */
export async function storePriced(change: InCompany & { entry?: Entry }, material: Material) {
  const { sku, name, unit, pricedBy } = material
  const was = await priceOf(change, sku)
  await MATERIALS.put(change, material)
  const price = await priceOf(change, sku)
  const atThat = (paper: Costing) => paper.moved > 0 && Math.abs(gainOf(paper) - paper.moved * was) < 1
  const brought = price === was ? [] : (await costingOf(change, sku)).filter(atThat)
  const papers = brought.filter(({ priced }) => priced === 'master')
  const used = `${figureText(sum(brought, ({ priced, moved }) => (priced === 'own' ? 0 : moved)))}${unit}入库`
  if (!papers.length || (was && !pricedBy && !(await wasMistyped(change, { what: name, used })))) return
  const more = new Map(papers.map((paper) => [paper.id, Math.round(paper.moved * price - gainOf(paper))]))
  await correctCosts(change, { sku, more, summary: `更正 ${name} 的单价` })
}
