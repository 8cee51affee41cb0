/** The warehouse's purchase records as this page sees them. */
import type { PriceBookEntry } from '../../../api/purchasing/legacy/quotations'
import { priceBookOf } from '../../../api/purchasing/legacy/rules'
import { mirror } from '../../shell/mirrors'
import { isDemoCo } from '../../shell/storage/lists'

export const PURCHASES = mirror('purchases')
export const RETURNS = mirror('purchaseReturns')
export const QCLOG = mirror('arrivalInspections')
export const QNOTES = mirror('supplierQuotations')
export const PRICE_BOOK = mirror('priceBook')

/** Needs `PRICE_BOOK` and `QNOTES`, and so the price right. */
export function priceBook(): readonly PriceBookEntry[] {
  return isDemoCo() ? PRICE_BOOK : priceBookOf(QNOTES)
}
