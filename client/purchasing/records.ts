/** The warehouse's purchase records as this page sees them. */
import type { PriceBookEntry } from '../../api/purchasing/quotations/quotations'
import { priceBookOf } from '../../api/purchasing/quotations/rules'
import { mirror } from '../shell/mirrors'
import { isDemoCompany } from '../shell/storage/lists'

/** Only a file holds all of them. */
export const PURCHASES = mirror('purchases')
export const RETURNS = mirror('purchaseReturns')
export const SUPPLIER_QUOTATIONS = mirror('supplierQuotations')
export const PRICE_BOOK = mirror('priceBook')

/** Needs `PRICE_BOOK` and `SUPPLIER_QUOTATIONS`, and so the price right. */
export function priceBook(): readonly PriceBookEntry[] {
  return isDemoCompany() ? PRICE_BOOK : priceBookOf(SUPPLIER_QUOTATIONS)
}
