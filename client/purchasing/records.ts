/** The warehouse's purchase records as this page sees them. */
import { mirror } from '../shell/requests/mirrors'

export const RETURNS = mirror('purchaseReturns')

/** Only a file holds all of these. */
export const PURCHASES = mirror('purchases')
export const SUPPLIER_QUOTATIONS = mirror('supplierQuotations')
