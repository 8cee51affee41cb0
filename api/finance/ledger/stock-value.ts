/** What the stock has cost against 原材料 in the books, and the voucher that settles the difference at a month's end. */
import { type Static, Type } from '@sinclair/typebox'
import { Adding, OneOf, Signed } from '../../schemas'
import { REST_SUBJECTS } from './subjects'

export const Settlement = Adding(
  { gap: Signed('差额') },
  Type.Object({ rest: Type.Optional(OneOf('其余部分', REST_SUBJECTS)) }),
)
export type Settlement = Static<typeof Settlement>

/** In yuan. Above 0, the stock is worth more than the books say. */
export interface StockGap {
  worth: number
  booked: number
  gap: number
  /** What it is made of, month by month, each with the account that bears it. */
  causes: { month: string; what: string; code: string; subject: string; amount: number }[]
  /** What remains of each month: booked by hand, or from before the stock's cost was kept. */
  rests: { month: string; amount: number }[]
}

export interface StockValueApi {
  'GET /fin/stock/gap': { data: StockGap }
  /** One voucher for each month, on that month's last day or today; none for a month whose movements cancel out. */
  'POST /fin/stock/settle': { body: Settlement; data: { vnos: string[] } }
}
