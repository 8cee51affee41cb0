import type { StockLevel } from './stock'

export interface LedgerLine {
  name: string
  sku: string
  /** The warehouse's name. */
  wh: string
  loc: string
  qty: number
  unit: string
  min_qty: number
  /** Whether all warehouses together hold less than the safety line. */
  low: boolean
  /** Only for who may see prices. */
  price?: number
}

export interface StockSummary {
  cnt: number
  seePrice: boolean
  /** Only for who may see prices. */
  value?: number
  low: number
  lowList: { name: string; qty: number; unit: string }[]
}

export interface LedgerApi {
  /** What is below its safety line, or not far above it. */
  'GET /stock/scarce': { data: StockLevel[] }
  'GET /stock/summary': { data: StockSummary }
  /** `?kw=` is looked for in names and codes; `?limit=` is 200 at most, after the first `?from=` of all `total`. */
  'GET /stock/list': { data: { list: LedgerLine[]; total: number; seePrice: boolean } }
}
