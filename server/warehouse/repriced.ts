/**
 * Goods turn out to have cost something else: their price was mistyped, their invoice tells another one, or a tax that is deducted, or
 * they never came. Each document since then has taken its share of that, so the documents tell who has used it. They get the right
 * cost, and so does what is left in the stock.
 */
import { sum, toYuan } from '../../api/money'
import { numbersIn } from '../../api/warehouse/wanted'
import type { InCompany } from '../base/lists'
import { cameIn, costingPapers, type Paper } from './papers'
import { correctValue, valueOf } from './values'

/** By the id of a document: how much more its goods have cost, in cents. */
export type More = ReadonlyMap<number, number>

export type Taken = Paper & { cents: number }

/**
 * Answers in cents how much more the stock is worth, and how much more each later paper has taken out of it, or brought back. Nobody has
 * used what `never` came, so it is all there to be taken out.
 */
export async function reprice(change: InCompany, sku: string, more: More, never?: number) {
  const { sql, session } = change
  const papers = await costingPapers(change, sku)
  const first = Math.min(...more.keys())
  const value = (await valueOf(change, sku)) ?? { qty: 0, cents: 0 }
  const was = { qty: value.qty - sum(papers, signedQty), cents: value.cents - sum(papers, signedCents) }
  const now = { ...was }
  const taken: Taken[] = []
  // By the number of a record: what it has got, and how much more that has cost.
  const records = new Map<string, Record<'cost' | 'more', number>>()
  let left = 0
  for (const paper of papers) {
    const { id, rel, vid } = paper
    const [qty, cents] = [signedQty(paper), signedCents(paper)]
    const numbers = vid ? [] : numbersIn(rel)
    let own = more.get(id) ?? 0
    if (id > first && !more.has(id)) {
      // What comes back from a record brings back its share of that.
      const from = records.get(numbers.find((no) => records.has(no)) ?? '')
      if (qty < 0) own = priceOf(was) && Math.round(cents * (priceOf(now) / priceOf(was) - 1))
      else if (from && from.cost > 0) own = Math.round((cents * from.more) / from.cost)
      if (own) taken.push({ ...paper, cents: -own })
    }
    for (const no of numbers) {
      const { cost, more } = records.get(no) ?? { cost: 0, more: 0 }
      records.set(no, { cost: cost - cents, more: more - own })
    }
    was.qty += qty
    was.cents += cents
    if (id === never) left = cents + own
    else {
      now.qty += qty
      now.cents += cents + own
    }
    const cost = toYuan(Math.abs(cents + own))
    if (own && paper.no)
      await sql`update stock_docs set cost = ${cost} where company = ${session.company} and id = ${id}`
    else if (own)
      await sql`update stock_line_uses set cost = ${cost} where company = ${session.company} and id = ${id}`
  }
  return { stock: await correctValue(change, sku, Math.round(now.cents + left - was.cents)), taken }
}

const signedQty = (paper: Paper) => (cameIn(paper) ? paper.qty : -paper.qty)
const signedCents = (paper: Paper) => (cameIn(paper) ? paper.cost : -paper.cost) * 100
const priceOf = ({ qty, cents }: Record<'qty' | 'cents', number>) => (qty > 0 && cents > 0 ? cents / qty : 0)
