import { type Static, Type } from '@sinclair/typebox'
import { Filled, Signed, Text } from '../../schemas'

declare module '../../lists' {
  interface Lists {
    supplierQuotations: Quotation
    priceBook: PriceBookEntry
  }
}

/** What a supplier quoted for a material. Its status follows from `valid`: see `quoStatus`. */
export interface Quotation {
  id: string
  vendor: string
  mat: string
  sku: string
  unit: string
  /** Before tax. */
  price: number
  taxRate: number
  taxIn: number
  /** The last day on which it holds. */
  valid: string
  quoteDate: string
}

export interface PriceBookEntry {
  mat: string
  unit: string
  /** Supplier, price, days to deliver and quality grade. A quotation tells neither of the last two. */
  quotes: { v: string; p: number; lead?: number; q?: 'A' | 'B' }[]
}

export const NewQuotation = Type.Object({
  vid: Filled('供应商'),
  sku: Filled('物料'),
  price: Signed('报出单价'),
  taxRate: Type.Number({ minimum: 0, maximum: 100, title: '税率' }),
  valid: Text('有效期至', 10),
})
export type NewQuotation = Static<typeof NewQuotation>

export interface QuotationsApi {
  'POST /pur/quotation/save': { body: NewQuotation; data: { quotation: Quotation; lowest: number } }
}
