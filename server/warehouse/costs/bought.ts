/** What purchased goods have cost turns out to be something else: the price of their order was mistyped, or more was paid for them. */
import { groupBy } from '../../../api/groups'
import { round, sharedBy } from '../../../api/money'
import { heard } from '../../base/hears'
import type { InCompany } from '../../base/lists'
import { postPurchase } from '../../finance/ledger/automatic'
import { dayInBooks } from '../../finance/ledger/balances'
import { type Correction, correctCosts } from '../../finance/ledger/later-costs'
import type { Posting } from '../../finance/ledger/voucher-draft'
import { MATERIALS } from '../masters/materials'
import { inStockUnitIfKnown } from '../stock/units'
import { gainOf, type Paper, standing } from './document-costs'
import { awaitAgain, noteBought, shareInvoice, takeOver, toldOfMistake } from './invoiced'
import { storePriced } from './prices'
import type { More } from './repriced'

declare module '../../base/hears' {
  interface Hears {
    /** Invoices have told another price of what came for the purchase `no`. */
    priceTold(change: InCompany, no: string): Promise<unknown>
  }
}

interface Bought extends Omit<Correction, 'more' | 'never'> {
  purchase: string
}

interface Mistyped extends Bought {
  /** In which the goods were ordered, and priced. */
  unit: string
  was: number
  price: number
  /** What came by these movements costs what was paid for it. */
  stay?: readonly string[]
}

/** The price of these purchased goods was mistyped: whoever has got them by now bears the right one. */
export async function correctBought(change: Posting, { sku, unit, was, price, stay = [], ...own }: Mistyped) {
  const goods = { sku, ...own }
  const papers = (await papersOf(change, own.purchase, true)).filter(
    (paper) => paper.sku === sku && !stay.includes(paper.undo),
  )
  const more = new Map(papers.map(({ id, worth }) => [id, Math.round(worth * (price / was - 1))]))
  await costOf(change, { ...goods, more })
  await shareInvoices(change, goods, price / was)
  // The material may have taken it from here.
  const material = await MATERIALS.get(change, sku)
  const each = material && (await inStockUnitIfKnown(change, { qty: 1, unit: material.unit }, { sku, unit }))
  if (each && material.pricedBy === own.purchase)
    await storePriced(change, { ...material, price: round(price * each, 4) })
}

/** The goods of a purchase have cost so many cents more, if possible those that came by these movements. */
export async function costMore(
  change: InCompany,
  { purchase, ...head }: Omit<Bought, 'sku'>,
  cents: number,
  undos: readonly string[],
) {
  const papers = await papersOf(change, purchase)
  const named = papers.filter(({ undo }) => undos.includes(undo))
  const own = named.length ? named : papers
  const shares = sharedBy(cents, own, ({ worth }) => worth)
  const more = new Map(own.map(({ id }, at) => [id, shares[at]!]))
  for (const [sku, some] of groupBy(own, (paper) => paper.sku))
    await costOf(change, { ...head, sku, more: new Map(some.map(({ id }) => [id, more.get(id)!])) })
}

/** What each paper of a purchase has cost by its order, in cents; without what invoices have told where they stay as they are. */
async function papersOf({ sql, session: { company } }: InCompany, purchase: string, isTold = false) {
  const papers = await sql<{ id: number; sku: string; undo: string; worth: number }>`
    select doc.id, doc.sku, undo,
      owed + coalesce(sum(case when told <> 0 and ${Number(isTold)} = 1 then 0 else bought end), 0) as worth
    from stock_docs as doc left join stock_invoiced as own on own.company = doc.company and own.doc = doc.id
    where doc.company = ${company} and reason = 'purchase' and record = ${purchase} and moved <> 0
    group by doc.id, doc.sku, undo, owed order by doc.id`
  return papers.map((paper) => ({ ...paper, worth: Number(paper.worth) })).filter(({ worth }) => worth)
}

async function costOf(change: InCompany, goods: Correction & { more: More }) {
  const { sql, session } = change
  for (const [id, cents] of goods.more)
    await sql`update stock_docs set owed = owed + ${cents} where company = ${session.company} and id = ${id}`
  await correctCosts(change, goods)
}

/** What invoices have told of these goods stays, whatever their order says. It may be for others, too, and the supplier's debt may wait. */
async function shareInvoices(change: InCompany, { purchase, sku, ...head }: Bought, times: number) {
  const papers = await change.sql<{ id: number; at: string }>`select id, at from stock_docs
    where company = ${change.session.company} and sku = ${sku} and reason = 'purchase' and record = ${purchase}`
  for (const { id, at } of papers)
    await retold(change, id, times, { ...head, date: await dayInBooks(change, at.slice(0, 10)) })
}

type Head = Pick<Bought, 'party' | 'summary' | 'date'>

/**
 * This delivery is worth `times` as much, and its invoices have told another price. Others that they are for follow, and so does the debt.
 * Where it was taken back, the paper `anew` has what they have told, and costs so much `more`.
 */
async function retold(change: InCompany, doc: number, times: number, head: Head, anew?: number) {
  const shared = await shareInvoice(change, { doc, times })
  const { summary } = head
  for (const [sku, more] of shared.corrections) await correctCosts(change, { sku, more, summary })
  await postPurchase(change, { ...head, gained: shared.more, undoes: true })
  const more = anew ? await takeOver(change, doc, anew) : 0
  for (const purchase of shared.purchases)
    for (const reckon of heard('priceTold')) await reckon(change, purchase)
  return { ...shared, more }
}

/**
 * Purchased goods have come, or go back below 0. Where they are those of a delivery that was taken back, whatever their quantity is now,
 * what its invoice has told stays. Answers how much more they cost by their invoice, in cents.
 */
export async function noteDelivery(change: Posting, goods: Parameters<typeof noteBought>[1], head: Head) {
  const mistake = await toldOfMistake(change, goods)
  if (!mistake) return noteBought(change, goods)
  return (await retold(change, mistake.doc, goods.owed / mistake.bought, head, goods.id)).more
}

/**
 * Fewer goods of this paper have come than it says, or more. Answers what those that never came had cost, and how much more all of them
 * cost now, in cents: an invoice that agreed with the order is for the next ones, too, and one that told another price for these alone.
 */
export async function correctDelivered(change: InCompany, paper: Paper, summary: string) {
  const { id, vid, sku, moved } = paper
  const stands = standing([paper])
  const shared = stands ? await retold(change, id, stands, { summary }) : undefined
  const own = shared?.corrections.get(sku)?.get(id) ?? 0
  const invoiced = await awaitAgain(change, id, stands > 0)
  const ordered = Math.round(gainOf(paper)) + own - (shared?.told ?? 0) - invoiced
  const never = Math.round(ordered * (1 - stands))
  const owed = ordered - never
  const more = (owed && (await noteBought(change, { id, vid, sku, owed }))) - invoiced
  return { never: Math.sign(moved) * never, more }
}
