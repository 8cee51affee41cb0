/** Takes a customer's order. The customer only names products and quantities; every amount is worked out here. */
import { yuan } from '../../../api/money'
import { randomInt } from 'node:crypto'
import { billOf, ORDER_STATES, type OrderStatus, UNLIMITED } from '../../../api/commerce/rules'
import type { Product } from '../../../api/commerce/shop/catalogue'
import type { OrderLine } from '../../../api/commerce/shop/orders'
import { barePhone, isPhone } from '../../../api/phones'
import { dayText, timeText } from '../../../api/times'
import { type Sql, states } from '../../base/database'
import { refuse } from '../../base/endpoints'
import { nextCount, padded } from '../../base/numbers'
import { notifyThoseWho } from '../../messaging/notices'
import { checkedName } from '../../org/people'
import { offeredCoupons } from './marketing'
import { takeFromShelves } from './orders'
import { edit, type OpenShop } from './records'

/**
 * These texts are both the values that `otype` is compared with and what the order row stores, so
 * changing one changes what the form has to send.
 */
export const PICKUP = '到店自取'
export const DELIVERY = '外卖配送'
const MOST_LINES = 100

/** The checkout form's fields. `cart` is "12x4,15x1": product ids with their quantities. */
export type Wishes = Partial<
  Record<'cart' | 'otype' | 'coupon' | 'customer' | 'phone' | 'address' | 'remark' | 'total', string>
>
export type Quote = Awaited<ReturnType<typeof quote>>

/** What the cart costs now. Of each product it holds only as much as is on sale, and `short` names what is missing. */
export async function quote(sql: Sql, shop: OpenShop, { cart = '', otype, coupon: chosen }: Wishes) {
  // Keyed by product id, so a repeated product keeps its last quantity instead of the sum:
  // "12x4,12x1" asks for 1.
  const wanted = new Map<number, number>()
  for (const entry of cart.split(',')) {
    // An empty cart splits into one empty entry, which fails here too. Quantities run from 1 to
    // 999, and 15 digits keep an id within the integers that a number holds exactly.
    const [, id, qty] = /^(\d{1,15})x([1-9]\d{0,2})$/.exec(entry) ?? refuse('请先选择商品')
    wanted.set(Number(id), Number(qty))
  }
  if (wanted.size > MOST_LINES) refuse(`一单最多 ${MOST_LINES} 种商品`)
  const lines: OrderLine[] = []
  const short = []
  for (const [id, asked] of wanted) {
    const [product] = await sql<Product>`select name, price, stock from shop_products
      where company = ${shop.company} and shop = ${shop.id} and id = ${id} and status = 1`
    // With 3 in stock, 5 asked gives 3 and an entry in `short`; unlimited stock gives all 5.
    const qty = !product ? 0 : product.stock === UNLIMITED ? asked : Math.min(asked, product.stock)
    if (qty < asked)
      short.push(product ? `「${product.name}」${qty ? `只剩 ${qty} 份` : '已售罄'}` : '有商品已下架')
    if (product && qty) lines.push({ id, name: product.name, price: product.price, qty })
  }
  // A coupon's threshold is measured against the goods alone, so this first bill has neither
  // delivery fee nor coupon.
  const { goods } = billOf(lines, 0)
  const coupons = (await offeredCoupons(sql, shop)).filter(({ threshold }) => goods >= threshold)
  // A chosen coupon that no longer applies leaves this undefined and the quote goes on at the
  // price without it; `placeOrder` refuses that case.
  const coupon = coupons.find(({ id }) => String(id) === chosen)
  // Any other or missing `otype` counts as pickup, without a fee.
  const delivers = otype === DELIVERY
  return {
    lines,
    short,
    coupons,
    coupon,
    delivers,
    ...billOf(lines, delivers ? shop.delivery_fee : 0, coupon),
  }
}

/** An order that is sent twice with the same receipt counts once. */
export async function placeOrder(sql: Sql, shop: OpenShop, receipt: string, wishes: Wishes) {
  const { company } = shop
  const change = { sql, session: { company } }
  // This comes before the quote: the first sending may have emptied the shelf or used up the
  // coupon, and a repeat would then be refused instead of leading to its order.
  const [placed] = await sql`select 1 as one from shop_orders where receipt = ${receipt}`
  if (placed) return
  const { lines, short, coupon, delivers, goods, total } = await quote(sql, shop, wishes)
  if (short.length) refuse('库存有变动，请核对后再提交')
  if (wishes.coupon && !coupon) refuse('这张优惠券已不能使用，请核对金额后再提交')
  // The customer's total is only compared, never stored. A missing one becomes NaN, which equals
  // nothing, and is refused.
  if (Number(wishes.total) !== total) refuse('金额已更新，请核对后再提交')
  const customer = checkedName(wishes.customer ?? '', '称呼')
  const phone = barePhone(wishes.phone)
  if (!isPhone(phone)) refuse('请填写 11 位手机号')
  const address = delivers ? wishes.address || refuse('请填写收货地址') : ''
  if (delivers && goods < shop.min_order) refuse(`满 ${yuan(shop.min_order)} 起送，也可以选择${PICKUP}`)
  if (coupon) {
    // A cancelled order frees the coupon for the same phone number.
    const [again] = await sql`select 1 as one from shop_orders
      where company = ${company} and shop = ${shop.id} and phone = ${phone} and coupon = ${coupon.id} and status not in ${states(ORDER_STATES, 'cancelled')}`
    if (again) refuse('每个手机号限用这张优惠券一次')
  }
  const id = await nextCount(change, 'shop orders')
  const items =
    lines.map(({ name, qty }) => `${name}×${qty}`).join('，') + (coupon ? `（用券：${coupon.name}）` : '')
  // The lines as returned here are stored with the order; `dropRecipe` later reads their ids to
  // see whether an open order still needs a recipe.
  const taken = await takeFromShelves(change, lines)
  // Order 42 on 2025-03-07 becomes W250307-0042.
  const no = `W${dayText().slice(2).replaceAll('-', '')}-${padded(id, 4)}`
  await sql`insert into shop_orders (company, id, shop, shop_name, order_no, receipt, code, customer, phone, items, lines,
      coupon, total, otype, address, remark, created_at, status, is_open)
    values (${company}, ${id}, ${shop.id}, ${shop.name}, ${no},
      ${receipt}, ${await freeCode(sql, company)}, ${customer}, ${phone}, ${items}, ${JSON.stringify(taken)},
      ${coupon?.id ?? 0}, ${total}, ${delivers ? DELIVERY : PICKUP}, ${address}, ${wishes.remark ?? ''}, ${timeText()}, ${'待接单' satisfies OrderStatus}, 1)`
  const text = `${shop.name} ${no}：${items}，共 ${yuan(total)}，${delivers ? DELIVERY : PICKUP}`
  await notifyThoseWho(change, edit, `${customer}在网店下了单，请接单`, text, '网店', no)
}

/** Six digits that no open or recent order of the company has. */
async function freeCode(sql: Sql, company: number): Promise<string> {
  // The upper bound is exclusive, so codes run from 100000 to 999999 and have no leading zero.
  const code = String(randomInt(100_000, 1_000_000))
  const [taken] = await sql`select 1 as one from shop_orders where company = ${company} and code = ${code}
    and (created_at >= ${dayText(-30)} or is_open = 1)`
  // A taken code leads to another draw, until one is free.
  return taken ? freeCode(sql, company) : code
}
