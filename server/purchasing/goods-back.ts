import { toCents } from '../../api/money'
import type { Acting } from '../base/lists'
import { bookStock, type Movement, type StockLine } from '../warehouse/stock'
import { awaitInvoiced } from '../warehouse/invoiced'
import { owedLess } from '../warehouse/undoing'
import type { Handed } from '../warehouse/wanted'

/** Goods of an order go back to their supplier, who is owed their `worth` less. Answers their row after that. */
export async function returnGoods(
  change: Acting,
  po: string,
  { row, qty, worth, batch }: Pick<Handed, 'row' | 'qty'> & Pick<StockLine, 'batch'> & { worth: number },
  paper: Omit<Movement, 'rel'> & { rel?: string },
) {
  const { sku, wh, unit } = row
  const summary = `退回供应商 ${paper.no} ${paper.vendor}`
  const movement = { rel: `${po} 退回供应商 ${paper.vendor}`, ...paper, summary }
  await awaitInvoiced(change, { vid: paper.vid ?? '', sku, cents: toCents(worth) })
  const { lines } = await bookStock(change, [{ sku, wh, unit, qty: -qty, paid: -worth, batch }], movement)
  const [{ row: after, cost = 0 }] = lines as [(typeof lines)[0]]
  await owedLess(change, movement, { sku, cents: toCents(worth) - toCents(cost) })
  return after
}
