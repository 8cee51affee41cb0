/** Coupons, members and reviews. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Figure, Filled, Id, OneOf, Text } from '../../schemas'
import { DayOrNone, OfShop } from '../fields'

/**
 * `discount` is the share of the price that remains, not the part taken off. With 0.85 and goods
 * for 200, `billOf` takes off 200 - 170 = 30, and the headline reads 8.5折. A 'full' coupon of 30
 * on goods for 20 takes off only 20. A `threshold` of 0 means no condition.
 */
export const NewCoupon = Type.Object({
  name: Filled('券名称', 60),
  ctype: OneOf('类型', ['full', 'discount']),
  threshold: Figure('门槛'),
  amount: Figure('减免金额'),
  discount: Type.Number({ minimum: 0.01, maximum: 1, title: '折扣' }),
  total: Type.Integer({ minimum: 1, maximum: 1e9, title: '发行数量' }),
  end_date: DayOrNone('截止日期'),
})
export type NewCoupon = Static<typeof NewCoupon>
/**
 * The shop is added here and not in `NewCoupon`, since `Coupon` extends that type and would
 * otherwise carry an optional `site_id` in replies.
 */
export const CouponOfShop = Type.Object({ ...OfShop.properties, ...NewCoupon.properties })
export interface Coupon extends NewCoupon {
  id: number
  /** Orders that carry it and aren't cancelled. */
  taken: number
  /** Those of them that are completed. */
  used: number
}
export interface ShopMember {
  phone: string
  name: string
  order_cnt: number
  last_at: string
  total_amt: number
}
export interface Review {
  id: number
  name: string
  rating: number
  content: string
  reply: string
  d: string
}
export const ReviewReply = Type.Object({ id: Id, reply: Text('回复内容', 500) })

export interface MarketingApi {
  'GET /shop/admin/coupons': { data: Coupon[] }
  'POST /shop/admin/coupon/save': { body: Static<typeof CouponOfShop>; data: null }
  'POST /shop/admin/coupon/del': { body: ById; data: null }
  'GET /shop/admin/members': { data: { list: ShopMember[]; total: number } }
  'GET /shop/admin/reviews': { data: { avg: number; count: number; list: Review[] } }
  'POST /shop/admin/review/reply': { body: Static<typeof ReviewReply>; data: null }
}
