/** The choices and the arithmetic that the back office, the back end and the public pages share. */
import { round, sum } from '../money'
import { NUMBER, typedNumber } from '../numbers'
import type { Coupon } from './shop/marketing'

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
  /** The shop still has to do something, and the customer can still come for the goods. */
  open?: true
}
const stepsOf = <State extends string>(states: Record<State, OrderState>) =>
  (Object.keys(states) as State[]).filter((state) => states[state].step)

/** The orders of the web shops. */
const ORDER_STATES = {
  待接单: { open: true },
  已接单: { open: true, step: true },
  配送中: { open: true, step: true },
  已完成: { step: true },
  已取消: { step: true },
} satisfies Record<string, OrderState>
export type OrderStatus = keyof typeof ORDER_STATES
export const ORDER_STEPS = stepsOf(ORDER_STATES)
export const isOpen = ({ status }: { status: OrderStatus }) => 'open' in ORDER_STATES[status]

/** The orders that are taken at the stores' counters. */
const BRANCH_STATES = {
  待确认: {},
  已下单: { step: true },
  生产中: { step: true },
  待提货: { step: true },
  已完成: { step: true },
  已取消: {},
} satisfies Record<string, OrderState>
export type BranchStatus = keyof typeof BRANCH_STATES
export const BRANCH_STEPS = stepsOf(BRANCH_STATES)

/** What customers have asked for on the inquiry page. */
const INQUIRY_STATES = {
  待报价: {},
  已报价: { step: true },
  已下单: { step: true },
} satisfies Record<string, OrderState>
export type InquiryStatus = keyof typeof INQUIRY_STATES
export const INQUIRY_STEPS = stepsOf(INQUIRY_STATES)

/** What the question about toll work offers; any other word is taken as well. */
export const TOLL_STATES = ['待加工', '加工中', '已完成', '已结算'] as const
export const MOST_PICTURE_BYTES = 5 * 1024 * 1024

export const isMerchantNumber = (text: string) => /^\d{8,12}$/.test(text)

type Terms = Pick<Coupon, 'ctype' | 'threshold' | 'amount' | 'discount'>

export function couponHeadline({ ctype, discount, amount }: Terms) {
  return ctype === 'discount' ? `${round(discount * 10, 1).toFixed(1)}折` : `减¥${amount}`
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

/** The first number in a cell of an imported sheet: "¥1,280.50", "100件" and "1.2万" have one, "面议" and "0,5" have none. */
export function numberIn(cell = '') {
  const found = new RegExp(String.raw`(-?${NUMBER})\s*(万)?`).exec(cell.normalize('NFKC'))
  const number = found ? typedNumber(found[1]!) : NaN
  return Number.isNaN(number) ? undefined : round(number * (found![2] ? 10_000 : 1), 6)
}
