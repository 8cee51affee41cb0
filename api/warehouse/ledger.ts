import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../lists'
import type { ServerRole } from '../shell/session'

export interface LedgerLine extends Pick<Stamps, 'demo'> {
  name: string
  sku: string
  /** The warehouse's name. */
  wh: string
  loc: string
  qty: number
  unit: string
  min_qty: number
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

export interface PriceRight {
  user_id: number
  name: string
  dept: string
  role: ServerRole
  see_price: number
}

export const PriceRightEdit = Type.Object({
  user_id: Type.Integer(),
  see_price: Type.Union([Type.Literal(0), Type.Literal(1)]),
})
export type PriceRightEdit = Static<typeof PriceRightEdit>

export interface LedgerApi {
  'GET /stock/summary': { data: StockSummary }
  /** `?kw=` is looked for in names and codes; `?limit=` is 200 at most. */
  'GET /stock/list': { data: { list: LedgerLine[]; seePrice: boolean } }
  /** Only administrators get the list. */
  'GET /stock/perm': { data: { meCanSee: boolean; list: PriceRight[] } }
  'POST /stock/perm/set': { body: PriceRightEdit; data: null }
}
