/** How accepted goods go back to their supplier, whichever book holds their order. */
import type { Acting } from '../base/lists'
import { bookStock, type Movement } from '../warehouse/stock/stock'
import type { Papers } from '../warehouse/costs/document-costs'
import { moveBack } from '../warehouse/documents/undoing'
import type { Handed } from '../warehouse/documents/wanted'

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
  const text = { rel: `${po} 退回供应商 ${paper.vendor}`, summary: `退回供应商 ${paper.no} ${paper.vendor}` }
  const goods = { sku, wh, unit, qty: -qty, paid: -worth, batch }
  const { lines, vno } = await bookStock(change, [goods], { ...text, ...paper, record: po })
  return { after: lines[0]!.row, vno }
}

/** They never went back, so the supplier is owed them again. Answers how that was booked. */
export async function undoReturn(
  change: Acting,
  papers: Papers,
  purchase: Omit<Movement, 'no' | 'rel' | 'undo'>,
) {
  const movement = { ...purchase, summary: `撤回退货 ${papers[0].no} ${purchase.vendor}` }
  await moveBack(change, papers, movement)
  return movement
}
