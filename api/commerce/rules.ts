/** The choices and the arithmetic that the back office, the back end and the public pages share. */
import { yuan, round, sum, NUMBER, typedNumber } from '../money'
import { statesWith } from '../states'
import type { Coupon } from './shop/marketing'
import { narrow } from '../narrow'

export const THEMES = ['orange', 'blue', 'green'] as const
export const SYNC_SCOPES = ['cats', 'products', 'coupons', 'settings'] as const
export const MARKETPLACES = [
  'taobao',
  'pdd',
  'douyin',
  'jd',
  'weidian',
  'youzan',
  'kuaishou',
  'meituan',
  'eleme',
] as const
export type Marketplace = (typeof MARKETPLACES)[number]
export type ExportTarget = 'meituan' | 'eleme' | 'douyin' | 'taobao' | 'jd' | 'weidian'

/** A product with this stock never sells out. */
export const UNLIMITED = -1

interface OrderState {
  /** The company can put an order into this state. */
  step?: true
  /** Nobody has taken it up yet. */
  waiting?: true
  /** There is still something to do, and the customer can still come for the goods. */
  open?: true
  /** It was sold and counts as takings. */
  done?: true
  cancelled?: true
}

/** The orders of the web shops. */
export type OrderStatus = '待接单' | '已接单' | '配送中' | '已完成' | '已取消'
export const ORDER_STATES: Record<OrderStatus, OrderState> = {
  待接单: { waiting: true, open: true },
  已接单: { open: true, step: true },
  配送中: { open: true, step: true },
  已完成: { step: true, done: true },
  已取消: { step: true, cancelled: true },
}
export const ORDER_STEPS = statesWith(ORDER_STATES, 'step')
export const isOpen = ({ status }: { status: OrderStatus }) => ORDER_STATES[status].open === true

/** The orders that are taken at the stores' counters. */
export type BranchStatus = '待确认' | '已下单' | '生产中' | '待提货' | '已完成' | '已取消'
export const BRANCH_STATES: Record<BranchStatus, OrderState> = {
  待确认: { waiting: true, open: true },
  已下单: { open: true, step: true },
  生产中: { open: true, step: true },
  待提货: { open: true, step: true },
  已完成: { step: true, done: true },
  已取消: { cancelled: true },
}
export const BRANCH_STEPS = statesWith(BRANCH_STATES, 'step')

/** What customers have asked for on the inquiry page. */
export type InquiryStatus = '待报价' | '已报价' | '已下单'
export const INQUIRY_STATES: Record<InquiryStatus, OrderState> = {
  待报价: { waiting: true },
  已报价: { step: true },
  已下单: { step: true },
}
export const INQUIRY_STEPS = statesWith(INQUIRY_STATES, 'step')

export type TollStatus = '待加工' | '加工中' | '已完成' | '已结算'
export const TOLL_STATES: Record<TollStatus, { done?: true; unbilled?: true }> = {
  待加工: {},
  加工中: {},
  已完成: { done: true, unbilled: true },
  已结算: { done: true },
}

export const MOST_PICTURE_BYTES = 5 * 1024 * 1024

export const isMerchantNumber = (text: string) => /^\d{8,12}$/.test(text)

type Terms = Pick<Coupon, 'ctype' | 'threshold' | 'amount' | 'discount'>

export function couponHeadline({ ctype, discount, amount }: Terms) {
  return ctype === 'discount' ? `${round(discount * 10, 1).toFixed(1)}折` : `减${yuan(amount)}`
}

export const couponCondition = ({ threshold }: Terms) => (threshold > 0 ? `满${threshold}可用` : '无门槛')

/** What a customer pays. A coupon lowers the price of the goods, never below nothing and never the delivery fee. */
export function billOf(lines: readonly { price: number; qty: number }[], fee: number, coupon?: Terms) {
  const goods = sum(lines, ({ price, qty }) => round(price * qty))
  let off = 0
  if (coupon && goods >= coupon.threshold)
    off =
      coupon.ctype === 'discount'
        ? round(goods - round(goods * coupon.discount))
        : Math.min(goods, coupon.amount)
  return { goods, off, fee, total: round(goods - off + fee) }
}

/** The first number in a cell of an imported sheet: "¥1,280.50", "¥1 280", "100件" and "1.2万" have one, "面议" and "0,5" have none. */
export function numberIn(cell = '') {
  const typed = narrow(cell).replace(/(?<![\d.,])\d{1,3}(\s\d{3})+(?!\d)/, (parted) =>
    parted.replace(/\s/g, ''),
  )
  const found = new RegExp(String.raw`(-?${NUMBER})\s*(万)?`).exec(typed)
  const number = found ? typedNumber(found[1]!) : NaN
  return Number.isNaN(number) ? undefined : round(number * (found![2] ? 10_000 : 1), 6)
}
