/** What the company that operates the platform sees of all merchants. */
import { type Static, Type } from '@sinclair/typebox'

export interface OperatorOverview {
  shops: number
  paid_shops: number
  amount_month: number
  orders_month: number
  commission_month: number
  /** Per cent of the paid amount. */
  rate: number
}
export interface Merchant {
  name: string
  pay_enabled: boolean
  slug: string
  domain: string
  auth_app_id: string
  auth_at: string
  paid_orders: number
  paid_amount: number
  all_orders: number
}
export interface PaidOrder {
  shop: string
  customer: string
  tel: string
  order_no: string
  paid_at: string
  total: number
  /**
   * A plain string, not `OrderStatus`, so the compiler won't catch a misspelt state in a
   * comparison.
   */
  status: string
}
/**
 * Both ends are admitted and fractions pass: 0, 0.6 and 5 fit, 5.1 is refused. The overview gives
 * its `rate` in per cent of the paid amount, where 0.6 on 1,000 makes 6.
 */
export const Commission = Type.Object({ rate: Type.Number({ minimum: 0, maximum: 5, title: '分润比例' }) })

export interface OperatorApi {
  'GET /isv/overview': { data: OperatorOverview }
  'GET /isv/merchants': { data: { list: Merchant[] } }
  'GET /isv/orders': { data: { list: PaidOrder[] } }
  'POST /isv/config': { body: Static<typeof Commission>; data: null }
}
