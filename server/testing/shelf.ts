import { bookStock, type Booker, type StockLine } from '../warehouse/stock/stock'

/** Puts goods on the shelf before a test begins, or takes them off, without a document or a voucher. */
export async function stockShelf(change: Booker, lines: readonly StockLine[]) {
  const booked = await bookStock(change, lines, { as: 'opening', rel: '' })
  return booked.lines
}
