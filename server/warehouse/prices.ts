/** What one of a material is priced at, in its master, and what came into the stock at that. */
import { round, sum } from '../../api/money'
import { figureText } from '../../api/numbers'
import type { Material } from '../../api/warehouse/materials'
import type { StockRow } from '../../api/warehouse/stock'
import { inUnit } from '../../api/warehouse/units'
import type { InCompany } from '../base/lists'
import { wasMistyped } from '../base/mistyped'
import type { Entry } from '../base/twins'
import { type Correction, correctCosts } from '../finance/ledger/later-costs'
import { repriceBought } from './invoiced'
import { MATERIALS } from './materials'
import { type Costing, costingSince, gainOf } from './papers'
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
  if (each) await storePriced(change, { ...material, price: round(price * each, 4) })
}

/**
 * Stores a material whose price may have changed. What no supplier had told a price for has come in at the former one. Its first price
 * has always been that; else the user is asked.
 */
export async function storePriced(change: InCompany & { entry?: Entry }, material: Material) {
  const { sku, name, unit } = material
  const was = await priceOf(change, sku)
  await MATERIALS.put(change, material)
  const price = await priceOf(change, sku)
  const atThat = (paper: Costing) => paper.moved > 0 && Math.abs(gainOf(paper) - paper.moved * was) < 1
  const brought = price === was ? [] : (await costingSince(change, sku)).filter(atThat)
  const papers = brought.filter(({ priced }) => priced === 'master')
  const used = `${figureText(sum(brought, ({ priced, moved }) => (priced === 'own' ? 0 : moved)))}${unit}入库`
  if (!papers.length || (was && !(await wasMistyped(change, { what: name, used })))) return
  const more = new Map(papers.map((paper) => [paper.id, Math.round(paper.moved * price - gainOf(paper))]))
  await correctCosts(change, { sku, more, summary: `更正 ${name} 的单价` })
}

interface Mistyped extends Pick<Correction, 'party' | 'summary'> {
  purchase: string
  sku: string
  /** In which the goods were ordered, and priced. */
  unit: string
  was: number
  price: number
}

/** The price of these purchased goods was mistyped: whoever has got them by now bears the right one. */
export async function correctBought(
  change: InCompany & { entry?: Entry },
  { purchase, sku, unit, was, price, ...head }: Mistyped,
) {
  const more = await repriceBought(change, { sku, purchase, onOrder: true }, price / was)
  await correctCosts(change, { sku, more, ...head })
  // The material may have taken it from its first delivery.
  const material = await MATERIALS.get(change, sku)
  const each = material && (await inStockUnitIfKnown(change, { qty: 1, unit: material.unit }, { sku, unit }))
  if (material && each && material.price === round(was * each, 4))
    await storePriced(change, { ...material, price: round(price * each, 4) })
}
