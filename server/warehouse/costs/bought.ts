/** What purchased goods have cost turns out to be something else: the price of their order was mistyped, or more was paid for them. */
import { round, toCents } from '../../../api/money'
import type { InCompany } from '../../base/lists'
import type { Entry } from '../../base/twins'
import { postPurchase } from '../../finance/ledger/automatic'
import { dayInBooks } from '../../finance/ledger/balances'
import { type Correction, correctCosts } from '../../finance/ledger/later-costs'
import { MATERIALS } from '../masters/materials'
import { inStockUnitIfKnown } from '../stock/units'
import { type Paper, standing } from './document-costs'
import { awaitAgain, noteBought, shareInvoice } from './invoiced'
import { storePriced } from './prices'
import type { More } from './repriced'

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

/**
 * Fewer goods of this paper have come than it says, or more. Answers what those that never came had cost, and how much more all of them
 * cost now, in cents: an invoice that agreed with the order is for the next ones, too, and one that told another price for these alone.
 */
export async function correctDelivered(change: InCompany, paper: Paper, summary: string) {
  const { id, vid, sku, cost } = paper
  const stands = standing([paper])
  const { corrections, told } = stands ? await shareInvoice(change, { doc: id, times: stands }) : NOT_TOLD
  for (const [other, more] of corrections) await correctCosts(change, { sku: other, more, summary })
  const own = corrections.get(sku)?.get(id) ?? 0
  const invoiced = await awaitAgain(change, id, stands > 0)
  const ordered = toCents(cost) + own - told - invoiced
  const never = Math.round(ordered * (1 - stands))
  const owed = ordered - never
  return { never, more: (owed && (await noteBought(change, { id, vid, sku, owed }))) - invoiced }
}

const NOT_TOLD = { corrections: new Map<string, More>(), told: 0 }
