/** What the books lack of the shops: their sales, and what they have bought and spent. */
import { type Static, Type } from '@sinclair/typebox'
import { Adding, OneOf, Signed } from '../../schemas'
import type { CostKind } from '../../park/store/rules'
import { BOOKED_ELSEWHERE, SHOP_MONEY } from './subjects'

export const ShopSettlement = Adding(
  { takings: Signed('营业收入'), costs: Signed('采购和支出') },
  Type.Object({
    way: Type.Optional(OneOf('收款方式', SHOP_MONEY)),
    taxRate: Type.Optional(Type.Number({ minimum: 0, maximum: 100, title: '税率' })),
    paid: Type.Optional(OneOf('付款方式', [...SHOP_MONEY, BOOKED_ELSEWHERE])),
  }),
)
export type ShopSettlement = Static<typeof ShopSettlement>

/** In yuan. */
export interface ShopMonth {
  month: string
  /** What customers have paid and the books lack. What came back is taken off. */
  takings: number
  /** What somebody has written as income by hand in that month, and so isn't among them. */
  byHand: number
  costs: { category: CostKind; amount: number }[]
}

/** With the answers of the last time. */
export interface ShopGap extends Omit<ShopSettlement, 'seen'> {
  takings: number
  costs: number
  months: ShopMonth[]
}

export interface ShopBooksApi {
  'GET /fin/shops/gap': { data: ShopGap }
  /** Up to two vouchers for each month, on that month's last day or today. */
  'POST /fin/shops/settle': { body: ShopSettlement; data: { vnos: string[] } }
}
