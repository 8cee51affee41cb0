import { toCents } from '../../api/money'
import type { Acting } from '../base/lists'
import { postPurchase } from '../finance/ledger/automatic'
import { awaitCost } from '../warehouse/invoiced'
import { bookStock, type Movement } from '../warehouse/stock'
import type { Papers } from '../warehouse/papers'
import { moveBack } from '../warehouse/undoing'
import type { Handed } from '../warehouse/wanted'

/** After so many orders, nobody sends goods back. */
export const LATELY = 100

/** Whether the text of a paper by hand says that its goods go back to their supplier. */
export const isReturn = (text: string) => text.includes('退')

/** Goods of an order go back to their supplier, who is owed their `worth` less. Answers their row after that, and the voucher's number. */
export async function returnGoods(
  change: Acting,
  po: string,
  { row, qty, worth, batch }: Pick<Handed, 'row' | 'qty' | 'batch'> & { worth: number },
  paper: Omit<Movement, 'rel'> & { rel?: string },
) {
  const { sku, wh, unit } = row
  const summary = `退回供应商 ${paper.no} ${paper.vendor}`
  const movement = { rel: `${po} 退回供应商 ${paper.vendor}`, ...paper, summary }
  const { lines, vno } = await bookStock(
    change,
    [{ sku, wh, unit, qty: -qty, paid: -worth, batch }],
    movement,
  )
  const [{ row: after, cost = 0 }] = lines as [(typeof lines)[0]]
  // The stock has booked what they cost there, which needn't be what they were bought for.
  await owedLess(change, movement, sku, toCents(worth) - toCents(cost))
  return { after, vno }
}

/** They never went back, so the supplier is owed their `worth` again. Answers how that was booked. */
export async function undoReturn(
  change: Acting,
  papers: Papers,
  worth: number,
  purchase: Omit<Movement, 'no' | 'rel' | 'undo'>,
) {
  const [{ no, sku, cost }] = papers
  const movement = { ...purchase, summary: `撤回退货 ${no} ${purchase.vendor}` }
  await moveBack(change, papers, movement)
  await owedLess(change, movement, sku, toCents(cost) - toCents(worth))
  return movement
}

async function owedLess(
  change: Acting,
  { vid, vendor, summary = '', date }: Omit<Movement, 'rel'>,
  sku: string,
  cents: number,
) {
  await postPurchase(change, { gained: -cents, summary, date, party: { id: vid, name: vendor } })
  if (cents) await awaitCost(change, { vid, sku, cents })
}
