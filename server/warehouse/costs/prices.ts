/** What one of a material is priced at, in its master, and what came into the stock at that. */
import { round, sum, figureText } from '../../../api/money'
import type { Material } from '../../../api/warehouse/materials'
import type { StockRow } from '../../../api/warehouse/stock'
import { inUnit } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { wasMistyped } from '../../base/mistyped'
import type { Entry } from '../../base/twins'
import { postPurchase } from '../../finance/ledger/automatic'
import { dayInBooks } from '../../finance/ledger/balances'
import { type Correction, correctCosts } from '../../finance/ledger/later-costs'
import { shareInvoice } from './invoiced'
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
  const brought = price === was ? [] : (await costingOf(change, sku)).filter(atThat)
  const papers = brought.filter(({ priced }) => priced === 'master')
  const used = `${figureText(sum(brought, ({ priced, moved }) => (priced === 'own' ? 0 : moved)))}${unit}入库`
  if (!papers.length || (was && !(await wasMistyped(change, { what: name, used })))) return
  const more = new Map(papers.map((paper) => [paper.id, Math.round(paper.moved * price - gainOf(paper))]))
  await correctCosts(change, { sku, more, summary: `更正 ${name} 的单价` })
}

interface Bought extends Omit<Correction, 'more' | 'never'> {
  purchase: string
}

interface Mistyped extends Bought {
  /** In which the goods were ordered, and priced. */
  unit: string
  was: number
  price: number
  /** Their cost is known from elsewhere by now. */
  isTold?: boolean
}

/** The price of these purchased goods was mistyped: whoever has got them by now bears the right one. */
export async function correctBought(
  change: InCompany & { entry?: Entry },
  { sku, unit, was, price, isTold, ...own }: Mistyped,
) {
  const goods = { sku, ...own }
  if (!isTold) await repriceBought(change, goods, price / was, true)
  await shareInvoices(change, goods, price / was)
  // The material may have taken it from its first delivery.
  const material = await MATERIALS.get(change, sku)
  const each = material && (await inStockUnitIfKnown(change, { qty: 1, unit: material.unit }, { sku, unit }))
  if (material && each && material.price === round(was * each, 4))
    await storePriced(change, { ...material, price: round(price * each, 4) })
}

/**
 * These purchased goods have cost `times` as much. Where only the price on their order was mistyped, what an invoice has told by now
 * stays.
 */
export async function repriceBought(
  change: InCompany,
  { purchase, ...goods }: Bought,
  times: number,
  onOrder = false,
) {
  const { company } = change.session
  const papers = await change.sql<{ id: number; worth: number }>`
    select doc.id, owed + coalesce(sum(case when told <> 0 and ${Number(onOrder)} = 1 then 0 else bought end), 0) as worth
    from stock_docs as doc left join stock_invoiced as own on own.company = doc.company and own.doc = doc.id
    where doc.company = ${company} and doc.sku = ${goods.sku} and reason = 'purchase' and record = ${purchase} and moved <> 0
    group by doc.id, owed`
  const meant = papers.filter(({ worth }) => Number(worth))
  const more = new Map(meant.map(({ id, worth }) => [id, Math.round(Number(worth) * (times - 1))]))
  for (const [id, cents] of more)
    await change.sql`update stock_docs set owed = owed + ${cents} where company = ${company} and id = ${id}`
  await correctCosts(change, { ...goods, more })
}

/** What invoices have told of these goods stays, whatever their order says. It may be for others, too, and the supplier's debt may wait. */
async function shareInvoices(change: InCompany, { purchase, sku, party, summary }: Bought, times: number) {
  const papers = await change.sql<{ id: number; at: string }>`select id, at from stock_docs
    where company = ${change.session.company} and sku = ${sku} and reason = 'purchase' and record = ${purchase}`
  for (const { id: doc, at } of papers) {
    const { corrections, more: gained } = await shareInvoice(change, { doc, times })
    for (const [other, more] of corrections) await correctCosts(change, { sku: other, more, summary })
    const date = await dayInBooks(change, at.slice(0, 10))
    await postPurchase(change, { party, summary, date, gained, undoes: true })
  }
}
