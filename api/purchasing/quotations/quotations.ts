import { type Static, Type } from '@sinclair/typebox'
import { Filled, Signed, Text } from '../../schemas'

/** What a supplier quoted for a material. Its status follows from `valid`: see `quotationState`. */
export interface Quotation extends NewQuotation {
  id: string
  vendor: string
  mat: string
  unit: string
  taxIn: number
  quoteDate: string
}

export interface PriceBookEntry {
  sku: string
  mat: string
  unit: string
  quotes: BookedPrice[]
}

/** A supplier's price, with the days to deliver and the quality grade, which quotations don't have. */
interface BookedPrice {
  /** Empty where the supplier master lacks the supplier. */
  vid: string
  vendor: string
  p: number
  lead?: number
  q?: 'A' | 'B'
}

export const NewQuotation = Type.Object({
  vid: Filled('供应商'),
  sku: Filled('物料'),
  /** Before tax. */
  price: Signed('报出单价'),
  taxRate: Type.Number({ minimum: 0, maximum: 100, title: '税率' }),
  /** The last day on which it holds. */
  valid: Text('有效期至', 10),
})
export type NewQuotation = Static<typeof NewQuotation>

export interface QuotationsApi {
  /** `?newest=` so many, newest first, and the older ones that still hold. `total` counts all that the company has. */
  'GET /pur/quotation/list': { data: { rows: Quotation[]; total: number } }
  /** What the materials cost at each supplier today. */
  'GET /pur/price-book': { data: PriceBookEntry[] }
  'POST /pur/quotation/save': { body: NewQuotation; data: { quotation: Quotation; lowest: number } }
}
