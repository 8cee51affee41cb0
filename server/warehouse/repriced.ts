/**
 * Goods came in at a mistyped price. Each document since then has taken its share of that, so the documents tell who has used the wrong
 * price. They get the right cost, and so does what is left in the stock.
 */
import { sum, toCents, toYuan } from '../../api/money'
import { numbersIn } from '../../api/warehouse/wanted'
import type { InCompany } from '../base/lists'
import type { Paper } from './undoing'
import { correctLast, correctValue, valueOf } from './values'

export const cameIn = ({ kind }: Pick<Paper, 'kind'>) => kind === '入库' || kind === '盘盈'

/** What has ever moved the value of these goods, the oldest first. */
export const costingPapers = ({ sql, session }: InCompany, sku: string) =>
  sql<Paper>`select * from stock_docs
    where company = ${session.company} and sku = ${sku} and qty > 0 and cost > 0 order by id`

/** Those that brought goods in for this purchase. */
export const papersOf = async (reading: InCompany, sku: string, purchase: string) =>
  (await costingPapers(reading, sku)).filter(
    (paper) => cameIn(paper) && numbersIn(paper.rel).includes(purchase),
  )

/**
 * These papers brought goods in at a price that is `times` the one that was typed. Answers in cents how much more the stock is worth,
 * and how much more each later paper has taken out of it, or brought back.
 */
export async function reprice(change: InCompany, sku: string, wrong: readonly Paper[], times: number) {
  const { sql, session } = change
  const ids = new Set(wrong.map(({ id }) => id))
  const papers = (await costingPapers(change, sku)).filter(({ id }) => id >= wrong[0]!.id)
  let held = (await valueOf(change, sku))!.qty - sum(papers, signedQty)
  let more = 0
  const taken: Taken[] = []
  for (const paper of papers) {
    const { id, cost } = paper
    const qty = signedQty(paper)
    const share = ids.has(id) ? times - 1 : excessOf(taken, paper)
    const own = Math.round(qty < 0 ? more * Math.max(-1, qty / held) : toCents(cost) * share)
    more += own
    held += qty
    if (!ids.has(id)) taken.push({ ...paper, cents: -own })
    await sql`update stock_docs set cost = ${cost + toYuan(Math.sign(qty) * own)}
      where company = ${session.company} and id = ${id}`
  }
  const [{ cost, qty }] = wrong as [Paper]
  await correctLast(change, sku, toCents(cost) / qty, times)
  return { stock: await correctValue(change, sku, more), taken }
}

type Taken = Paper & { cents: number }

const signedQty = (paper: Paper) => (cameIn(paper) ? paper.qty : -paper.qty)

/** What comes back from a record brings back its share of what that had taken too much, for each cent of its cost. */
function excessOf(taken: readonly Taken[], { rel }: Paper) {
  const numbers = numbersIn(rel)
  const own = taken.filter((paper) => numbersIn(paper.rel).some((no) => numbers.includes(no)))
  const cost = sum(own, (paper) => (cameIn(paper) ? -paper.cost : paper.cost))
  return cost && sum(own, ({ cents }) => cents) / toCents(cost)
}
