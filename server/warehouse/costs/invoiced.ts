/**
 * Which purchases have got their invoice, and what that has changed in their cost: it may tell another price, and a tax that is
 * deducted. Who has used the goods by then is found by `reprice`.
 */
import { sharedBy, sum, takenInTurn, toYuan } from '../../../api/money'
import { dayText } from '../../../api/times'
import { newId, ROOM } from '../../base/database'
import { heard } from '../../base/hears'
import type { InCompany } from '../../base/lists'
import type { Posting } from '../../finance/ledger/voucher-draft'
import type { More } from './repriced'
import type { Paper } from './document-costs'

/** What an invoice has told of goods: they were bought for so much, and have cost so much more, in cents. */
interface Invoiced {
  /** The voucher that books it, or the invoice itself. */
  voucher: number
  /** The document that brought the goods. Below 0, that was a mistake, and they are still to come. */
  doc: number
  vid: string
  sku: string
  bought: number
  cents: number
  /** By so much their price is above that of the order. */
  more: number
  /** What they were bought for by the order when it told another price; 0 where it has the order's. */
  told: number
  /** What their supplier is called on it. */
  seller?: string
}

export interface Invoice extends Pick<Invoiced, 'voucher' | 'bought' | 'cents' | 'seller'> {
  more?: number
  /** It has another price than the order. */
  isOther?: boolean
  /** The documents of the deliveries that it is for. */
  docs: readonly number[]
}

/** By material and document: by how many cents the goods cost more. */
export type Told = ReadonlyMap<string, More>

/** An invoice has come for these deliveries: for all of them, or else for the first ones. */
export async function noteInvoice(
  change: InCompany,
  { voucher, bought, cents, more = 0, seller, isOther, docs }: Invoice,
): Promise<Told> {
  const goods = (await openDeliveries(change)).filter(({ id }) => docs.includes(id))
  const prices = goods.map(({ owed }) => owed)
  // What lowers the price of several is shared among them.
  const isForAll = isOther || sum(prices) === bought
  const parts = isForAll ? sharedBy(bought, prices) : takenInTurn(bought, prices)
  const [costs, rises] = [sharedBy(cents, parts), sharedBy(more, parts)]
  const rows = goods.map(({ id: doc, vid, sku }, at): Invoiced => {
    const part = parts[at]!
    const told = isOther ? part : 0
    return { voucher, doc, vid, sku, bought: part, cents: costs[at]!, more: rises[at]!, told, seller }
  })
  const found = rows.filter((row) => row.bought)
  for (const row of found) await note(change, row)
  for (const purchase of new Set(goods.map(({ record }) => record)))
    for (const reckon of heard('priceTold')) await reckon(change, purchase)
  return correctionsIn(found)
}

/** What suppliers are called on the invoices of their goods, the newest first. */
export const sellersOfGoods = ({ sql, session: { company } }: InCompany) =>
  sql<{ id: string; name: string }>`select vid as id, seller as name from stock_invoiced
    where company = ${company} and seller <> '' group by vid, seller order by max(id) desc`

/** What somebody else has done with these goods has cost so much. */
export async function noteFee(
  change: InCompany,
  { voucher, cents, seller }: Pick<Invoiced, 'voucher' | 'cents' | 'seller'>,
  goods: readonly Delivery[],
): Promise<Told> {
  const costs = sharedBy(cents, goods, ({ qty }) => qty)
  const rows = goods.map(({ id: doc, vid, sku }, at): Invoiced => {
    return { voucher, doc, vid, sku, bought: 0, cents: costs[at]!, more: 0, told: 0, seller }
  })
  for (const row of rows) await note(change, row)
  return correctionsIn(rows)
}

/**
 * These goods are those of a paper that was taken back, and have its bill. Where others have been entered anew before them, they share it by
 * quantity. Answers by how much each paper's goods cost more.
 */
export async function takeOverFee(
  change: Posting,
  { doc, sku, vid }: Pick<Invoiced, 'doc' | 'sku' | 'vid'>,
): Promise<More> {
  const { sql, session, entry } = change
  const { company } = session
  const mistake = entry?.paper ?? 0
  const rows = await sql<Invoiced>`update stock_invoiced set doc = ${doc}
    where company = ${company} and doc < 0 and bought = 0 and sku = ${sku} and vid = ${vid} and (${Number(!mistake)} = 1 or -doc in (
      select paper.id from stock_docs as paper join stock_docs as wrong on wrong.company = paper.company and wrong.no = paper.no
      where wrong.company = ${company} and wrong.id = ${mistake})) returning *`
  if (rows.length || !mistake) return new Map([[doc, sum(rows, ({ cents }) => cents)]])
  const parts = await sql<Invoiced & { id: number; qty: number }>`
    select own.*, paper.qty from stock_invoiced as own join stock_docs as paper on paper.company = own.company and paper.id = own.doc
    where own.company = ${company} and own.bought = 0 and own.sku = ${sku} and own.vid = ${vid}
      and own.doc > ${mistake} and own.doc < ${mistake + ROOM}`
  const [paper] = await sql<{
    qty: number
  }>`select qty from stock_docs where company = ${company} and id = ${doc}`
  const all = paper!.qty + sum([...new Map(parts.map((part) => [part.doc, part.qty])).values()])
  const more = new Map([[doc, 0]])
  for (const { id, qty: _, ...part } of parts) {
    const cents = Math.round((part.cents * paper!.qty) / all)
    await sql`update stock_invoiced set cents = cents - ${cents} where company = ${company} and id = ${id}`
    await note(change, { ...part, doc, cents })
    more.set(doc, more.get(doc)! + cents).set(part.doc, (more.get(part.doc) ?? 0) - cents)
  }
  return more
}

/** What a document has brought, as far as its invoice hasn't come; below 0, goods went back. */
export type Delivery = Pick<
  Paper,
  'id' | 'no' | 'mat' | 'sku' | 'qty' | 'unit' | 'rel' | 'at' | 'vid' | 'record' | 'undo'
> & {
  /** In cents. */
  owed: number
}

/** The invoice of what came before that day seldom comes. */
export const expectedSince = () => dayText(-93)

/** The oldest first, but those whose invoice seldom comes last. */
export const openDeliveries = ({ sql, session: { company } }: InCompany) => sql<Delivery>`
  select id, no, mat, sku, qty, unit, rel, at, vid, record, undo, owed from stock_docs where company = ${company} and owed <> 0
  order by at < ${expectedSince()}, id`

type Owed = Pick<Delivery, 'id' | 'vid' | 'sku' | 'owed'>

async function note({ sql, session: { company } }: InCompany, row: Invoiced) {
  const { voucher, doc, vid, sku, bought, cents, more, told, seller = '' } = row
  await sql`insert into stock_invoiced (company, id, voucher, doc, vid, sku, bought, cents, more, told, seller)
    values (${company}, ${newId()}, ${voucher}, ${doc}, ${vid}, ${sku}, ${bought}, ${cents}, ${more}, ${told}, ${seller})`
  await sql`update stock_docs set owed = owed - ${bought} where company = ${company} and id = ${doc}`
}

function correctionsIn(rows: readonly Invoiced[], times = 1): Told {
  const found = new Map<string, Map<number, number>>()
  for (const { doc, sku, cents } of rows) {
    if (doc < 0 || !cents) continue
    const own = found.get(sku) ?? new Map<number, number>()
    found.set(sku, own.set(doc, (own.get(doc) ?? 0) + cents * times))
  }
  return found
}

/**
 * The price of these goods was mistyped on their order, or their quantity, and is `times` as much. What their invoice has told stays: where
 * it is for others, too, each gets its share by the right prices. Answers what that changes in their cost, of which `purchases`, how much of
 * this delivery's cost is `told` so, and how much `more` is owed for those that were taken back and are entered anew: their order's price
 * went back in full, and less of it had been left.
 */
export async function shareInvoice(
  { sql, session: { company } }: InCompany,
  { doc, times }: { doc: number; times: number },
) {
  const rows = await sql<
    Invoiced & { id: number; record: string }
  >`select own.*, record from stock_invoiced as own
    join stock_docs as paper on paper.company = own.company and paper.id = abs(own.doc)
    where own.company = ${company} and voucher in (
      select voucher from stock_invoiced where company = ${company} and doc in (${doc}, ${-doc}) and told <> 0)
    order by own.id`
  const prices = rows.map((row) => (Math.abs(row.doc) === doc ? Math.round(row.bought * times) : row.bought))
  const told = (figure: 'cents' | 'more') => sum(rows, (row) => row.bought + row[figure])
  const [costs, owed] = [sharedBy(told('cents'), prices), sharedBy(told('more'), prices)]
  for (const [at, { id }] of rows.entries()) {
    const price = prices[at]!
    await sql`update stock_invoiced set bought = ${price}, cents = ${costs[at]! - price}, more = ${owed[at]! - price}
      where company = ${company} and id = ${id}`
  }
  const changed = rows.map((row, at) => ({ ...row, cents: costs[at]! - row.bought - row.cents }))
  const anew = rows.map((row, at) => (row.doc < 0 ? row.bought - prices[at]! : 0))
  const own = costs.filter((_, at) => rows[at]!.doc === doc)
  const purchases = new Set(rows.map(({ record }) => record))
  return { corrections: correctionsIn(changed), told: sum(own), more: sum(anew), purchases }
}

/**
 * That voucher is out of the books. Answers what that changes in the goods' cost, by how much `less` is owed for them, and how much more than
 * its order it had told of each purchase.
 */
export async function forgetInvoice({ sql, session: { company } }: InCompany, voucher: number) {
  const rows = await sql<Invoiced>`
    delete from stock_invoiced where company = ${company} and voucher = ${voucher} returning *`
  const purchases = new Map<string, number>()
  for (const { doc, bought, more } of rows) {
    const [paper] = await sql<{ record: string }>`update stock_docs set owed = owed + ${doc > 0 ? bought : 0}
      where company = ${company} and id = ${Math.abs(doc)} returning record`
    if (paper) purchases.set(paper.record, (purchases.get(paper.record) ?? 0) + more)
  }
  return {
    purchases,
    corrections: correctionsIn(rows, -1),
    // By the order's price, which was put right since.
    less: sum(rows, ({ told, bought }) => told && told - bought),
    vid: rows[0]?.vid ?? '',
  }
}

/**
 * These goods never came. Their invoice is for the next ones. Answers what it had changed in their cost. Where some did come, one that has
 * told another price `stays` with them.
 */
export async function awaitAgain({ sql, session: { company } }: InCompany, doc: number, stays = false) {
  await sql`update stock_docs set owed = 0 where company = ${company} and id = ${doc}`
  const rows = await sql<Invoiced>`update stock_invoiced set doc = -doc
    where company = ${company} and doc = ${doc} and (told = 0 or ${Number(stays)} = 0) returning *`
  return sum(rows, ({ cents }) => cents)
}

/** Goods have come, or go back below 0. Their invoice may have been there before them. Answers what it changes in their cost. */
export async function noteBought(change: Posting, goods: Owed) {
  const { sql, session } = change
  const { id: doc, owed } = goods
  await sql`update stock_docs set owed = ${owed} where company = ${session.company} and id = ${doc}`
  let [left, more] = [owed, 0]
  for (const { id, ...row } of await invoicedBefore(change, goods)) {
    if (row.told || !left) continue
    const share = Math.min(1, left / row.bought)
    await sql`delete from stock_invoiced where company = ${session.company} and id = ${id}`
    const [came, toCome] = [{ ...row, doc }, { ...row }]
    for (const figure of ['bought', 'cents', 'more'] as const) {
      came[figure] = Math.round(row[figure] * share)
      toCome[figure] -= came[figure]
    }
    await note(change, came)
    if (share < 1) await note(change, toCome)
    left -= came.bought
    more += came.cents
  }
  return more
}

/**
 * An invoice that has told another price than the order is for one delivery. Where that was taken back, the next paper of these goods enters
 * it anew. Answers the mistake, and what it was bought for.
 */
export async function toldOfMistake(change: Posting, goods: Owed) {
  const rows = (await invoicedBefore(change, goods)).filter(({ told }) => told)
  const doc = rows[0]?.doc
  return doc && { doc: -doc, bought: sum(rows, (row) => (row.doc === doc ? row.bought : 0)) }
}

/** What has been invoiced and is still to come: first what this paper enters anew, or its purchase does. */
const invoicedBefore = ({ sql, session: { company }, entry }: Posting, { id, vid, sku, owed }: Owed) => sql<
  Invoiced & { id: number }
>`
  select own.* from stock_invoiced as own join stock_docs as paper on paper.company = own.company and paper.id = ${id}
    left join stock_docs as wrong on wrong.company = own.company and wrong.id = -own.doc
  where own.company = ${company} and own.doc < 0 and own.vid = ${vid} and own.sku = ${sku} and own.bought * ${Math.sign(owed)} > 0
  order by case when wrong.id = ${entry?.paper ?? 0} then 0 when wrong.record = paper.record then 1 else 2 end, own.doc, own.id`

/** These goods are those of the mistake, and have its invoice. Answers what it changes in their cost. */
export async function takeOver({ sql, session: { company } }: InCompany, mistake: number, doc: number) {
  const rows = await sql<Invoiced>`update stock_invoiced set doc = ${doc}
    where company = ${company} and doc = ${-mistake} and told <> 0 returning *`
  return sum(rows, ({ cents }) => cents)
}

/** By the movement that brought the goods of a purchase: what they have cost, tax included, as their order, invoice or payment tells. */
export async function costOfPurchase({ sql, session: { company } }: InCompany, purchase: string) {
  const papers = await sql<{ undo: string; cents: number }>`
    select undo, sum(owed + coalesce((
      select sum(more + case when own.doc > 0 then bought else 0 end) from stock_invoiced as own
      where own.company = paper.company and own.doc in (paper.id, -paper.id)), 0)) as cents
    from stock_docs as paper where company = ${company} and record = ${purchase} and reason = 'purchase'
    group by undo`
  return papers.map(({ undo, cents }) => [undo, toYuan(Number(cents))] as const)
}

/** What the invoices of goods that are still to come have changed in their cost. */
export async function awaitedCents({ sql, session }: InCompany) {
  const [all] = await sql<{ cents: number | null }>`
    select sum(cents) as cents from stock_invoiced where company = ${session.company} and doc < 0`
  return Number(all!.cents ?? 0)
}
