/** What customers order in the web shops. */
import { type Static, Type } from '@sinclair/typebox'
import type { Question } from '../../question'
import { Adding, type ById, type Editing, Figure, Filled, Id, OneOf, Positive } from '../../schemas'
import { ORDER_STEPS, type OrderStatus } from '../rules'

export interface OrderLine {
  id: number
  name: string
  price: number
  qty: number
  /** How much of it is off the shelf: nothing of an unlimited product, and nothing while the order is cancelled. */
  held?: number
}
export interface ShopOrder {
  id: number
  shop: number
  shop_name: string
  order_no: string
  customer: string
  phone: string
  items: string
  /** The JSON of its `OrderLine`s. */
  lines: string
  total: number
  otype: string
  address: string
  remark: string
  created_at: string
  status: OrderStatus
}
export interface ShopStats {
  today: { n: number; amt: number }
  pending: number
  month: { n: number; amt: number }
  /** The takings of the month before, which are booked once it is over. */
  lastMonth: { amt: number }
  /** How many orders have ever come in. Unlike `pending`, it grows with each new one, whatever is accepted meanwhile. */
  received: number
}
export const OrderStep = Type.Object({ status: OneOf<OrderStatus>('状态', ORDER_STEPS) })
/** What comes back of an order, by the products' ids, and what its customer gets for it. */
export const GoodsBack = Adding(
  { total: Figure('订单金额') },
  Type.Object({
    id: Id,
    lines: Type.Array(
      Type.Object({ id: Id, qty: Type.Integer({ minimum: 1, maximum: 1e9, title: '退回数量' }) }),
      {
        minItems: 1,
        maxItems: 100,
        title: '退回的商品',
      },
    ),
    refund: Positive('退款'),
  }),
)
export const PickupCode = Type.Object({ code: Filled('核销码', 40) })

/** These cover all of the company's shops, so that no order waits where nobody looks. */
export interface ShopOrdersApi {
  'GET /shop/stats': { data: ShopStats }
  'GET /shop/orders': { data: ShopOrder[] }
  /** Asks first where an order that was cancelled finds less than was ordered. */
  'POST /shop/order/update': {
    body: Editing<ById & { confirmed?: boolean }, Static<typeof OrderStep>>
    data: Question | null
  }
  'POST /shop/order/return': { body: Static<typeof GoodsBack>; data: null }
  'POST /shop/admin/verify': {
    body: Static<typeof PickupCode>
    data: Pick<ShopOrder, 'order_no' | 'customer' | 'items' | 'total'>
  }
}
