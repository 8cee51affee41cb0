/** The three pages that a shop's customer sees. */
import {
  couponCondition,
  couponHeadline,
  isOpen,
  ORDER_STATES,
  type OrderStatus,
  UNLIMITED,
} from '../../../api/commerce/rules'
import type { Category, Product } from '../../../api/commerce/shop/catalogue'
import type { Coupon, Review } from '../../../api/commerce/shop/marketing'
import type { Shop } from '../../../api/commerce/shop/shops'
import { yuan, round } from '../../../api/money'
import { markup } from '../../base/markup'
import { DELIVERY, PICKUP, type Quote } from '../shop/checkout'
import type { StoredOrder } from '../shop/orders'
import { type Entry, fields, type Form, page, problem } from './page'

/**
 * The address is required only for delivery: `checkoutPage` leaves this entry out when the
 * customer picks the order up.
 */
export const CONTACT: Entry[] = [
  { name: 'customer', label: '称呼', most: 30, required: true },
  { name: 'phone', label: '手机号', most: 20, type: 'tel', required: true },
  { name: 'address', label: '收货地址', most: 200, required: true },
  { name: 'remark', label: '备注', most: 200 },
]
export const REVIEW: Entry[] = [{ name: 'content', label: '说点什么', most: 300 }]

interface Menu {
  categories: Category[]
  /** The chosen category, 0 for all. */
  category: number
  /** How many pages lie before this one. */
  turned: number
  /**
   * Decides alone whether there is a link to the next page; the menu never learns the number of
   * pages.
   */
  hasMore: boolean
  products: Product[]
  coupons: Coupon[]
  reviews: { avg: number; count: number; list: Review[] }
}

export function menuPage(
  shop: Shop,
  { categories, category, turned, hasMore, products, coupons, reviews }: Menu,
) {
  // Without `to` a link leads to the first page, so choosing another category starts it from the
  // beginning. On category 3 with two pages turned, the links back and on are `cat=3&page=1` and
  // `cat=3&page=3`.
  const link = (text: string, cat: number, to = 0, look = '') =>
    markup`<a class="${look}" href="/shop/${shop.slug}?cat=${cat}&page=${to}">${text}</a>`
  // A minimum or fee of 0 and an empty range drop out together with their separators. If nothing
  // is left, `note` draws no line at all.
  const delivery = [
    shop.min_order && `${yuan(shop.min_order)} 起送`,
    shop.delivery_fee && `配送费 ${yuan(shop.delivery_fee)}`,
    shop.delivery_range,
  ]
    .filter(Boolean)
    .join(' · ')
  // `inBrowser` relies on this structure: `data-shop` names its stored values, `#last` needs its
  // link, and the footer needs its `span`, `b` and `a`. The footer also tells it that this is the
  // menu, and stays hidden until the cart holds something.
  return page(
    shop.name,
    markup`${picture(shop.cover, 'cover')}
<header data-shop="${shop.slug}">${picture(shop.logo)}<div><h1>${shop.name}</h1>${note('', shop.intro)}${note('🕘 ', shop.hours)}${note('🛵 ', delivery)}${contact(shop)}</div></header>
<nav id="last" hidden><a>🧾 我的上一单 ›</a></nav>
${coupons.length ? markup`<nav>${coupons.map((coupon) => markup`<span>🎟 ${couponText(coupon)}</span>`)}</nav>` : ''}
${categories.length ? markup`<nav>${[{ id: 0, name: '全部' }, ...categories].map(({ id, name }) => link(name, id, 0, id === category ? 'on' : ''))}</nav>` : ''}
<section>${products.length ? products.map(item) : markup`<p class="middle">还没有上架商品</p>`}</section>
<nav>${turned ? link('‹ 上一页', category, turned - 1) : ''}${hasMore ? link('下一页 ›', category, turned + 1) : ''}</nav>
${reviews.count ? markup`<section><h2>评价 <b>★ ${reviews.avg}</b> <small>共 ${reviews.count} 条</small></h2>${reviews.list.map(review)}</section>` : ''}
<footer hidden><div><span></span> <b></b></div><a class="go">去结算</a></footer>`,
    shop.theme,
  )
}

/** A tap on a product shows its picture and its text whole. */
function item({ id, name, price, orig_price, img, descr, stock }: Product) {
  // The most that the script lets one customer choose: stock 80 gives 80, stock 1500 gives 999,
  // and 0 shows the product as sold out in place of the buttons.
  const most = stock === UNLIMITED ? 999 : Math.min(stock, 999)
  // The script takes a press on `.less` as minus one and on the other button as plus one, and
  // writes the quantity into `output`.
  const stepper = markup`<span class="step" data-id="${id}" data-price="${price}" data-most="${most}"><button class="less" aria-label="减少${name}" hidden>−</button><output></output><button aria-label="添加${name}">+</button></span>`
  // The buttons stand outside `details`, so that pressing them does not unfold the product.
  return markup`<div class="item"><details><summary>${picture(img)}<div><h3>${name}</h3>${note('', descr)}<b>${yuan(price)}</b> ${orig_price > price ? markup`<del>${yuan(orig_price)}</del>` : ''}</div></summary></details>${most ? stepper : markup`<small>已售罄</small>`}</div>`
}

/** Other customers see only the first character of the reviewer's name. */
function review({ name, rating, content, reply, d }: Review) {
  // Spreading the name splits it by code points, so a rare character or an emoji is not cut in
  // half.
  return markup`<div class="review">${[...name][0] ?? ''}** <b>${'★'.repeat(rating)}</b> <small>${d}</small>${note('', content)}${note('商家回复：', reply)}</div>`
}

/**
 * Draws the first view, each new quote and each refusal alike, with what was typed taken from
 * `form`. The sums come from the quote; only the amounts of the lines are multiplied here. Without
 * lines there are no choices and no button to order with.
 */
export function checkoutPage(
  shop: Shop,
  { lines, short, coupons, coupon, delivers, off, fee, total }: Quote,
  form: Form,
  refusal = '',
) {
  // The cart in the form that `inBrowser` stores, so that the menu later shows what the quote
  // holds. Two of product 7 at 18 become `{"7":[2,18]}` here and `7x2` in the hidden field below.
  const cart = JSON.stringify(Object.fromEntries(lines.map(({ id, qty, price }) => [id, [qty, price]])))
  // The receipt stays the same through every redrawing, which makes a second sending recognisable.
  // For pickup, where no address input is drawn, a typed address travels hidden and is there again
  // when the customer returns to delivery.
  const hidden = {
    receipt: form.receipt ?? '',
    cart: lines.map(({ id, qty }) => `${id}x${qty}`).join(','),
    total,
    ...(delivers ? {} : { address: form.address ?? '' }),
  }
  // The script presses `#requote` when a choice changes; `formnovalidate` lets that through while
  // the contact fields are still empty. The order button must stay first, since the Enter key
  // presses a form's first submit button. A coupon is preselected by identity, so `coupon` must be
  // the very object from `coupons`.
  const choices = markup`<section>
<label>取货方式<select name="otype" data-requote>${option(PICKUP, PICKUP, !delivers)}${option(DELIVERY, DELIVERY, delivers)}</select></label>
${coupons.length ? markup`<label>优惠券<select name="coupon" data-requote>${option('', `不使用（${coupons.length} 张可用）`, !coupon)}${coupons.map((each) => option(each.id, couponText(each), each === coupon))}</select></label>` : ''}
${fields(
  CONTACT.filter(({ name }) => delivers || name !== 'address'),
  form,
)}
<button>提交订单 · ${yuan(total)}</button><button id="requote" name="requote" value="1" formnovalidate hidden></button>
<p class="middle">${delivers ? '货到付款' : '到店付款'}，现在不用付钱</p></section>`
  return page(
    `确认订单 · ${shop.name}`,
    markup`${head(shop, '确认订单')}<form method="post" action="/shop/${shop.slug}/checkout" data-cart="${cart}">
${Object.entries(hidden).map(([name, value]) => markup`<input type="hidden" name="${name}" value="${value}">`)}
<section>${problem(refusal)}${problem([...new Set(short)].join('，'))}
${lines.map(({ name, price, qty }) => amount(`${name} × ${qty}`, yuan(round(price * qty))))}
${off ? amount('优惠券', `−${yuan(off)}`) : ''}${fee ? amount('配送费', yuan(fee)) : ''}
<div class="line"><h2>合计</h2><b>${yuan(total)}</b></div></section>${lines.length ? choices : ''}</form>`,
    shop.theme,
  )
}

/**
 * `satisfies` makes the compiler demand a text for each status, so a new one cannot be forgotten
 * here.
 */
const STANDINGS = {
  待接单: '已下单，等商家接单',
  已接单: '商家已接单',
  配送中: '配送中',
  已完成: '订单已完成',
  已取消: '订单已取消',
} satisfies Record<OrderStatus, string>

/**
 * `reviewed` is left out while there is no review, which offers the form; with a review its place
 * is taken by thanks and any reply. Either shows only once the order's status counts as done.
 */
export function orderPage(shop: Shop, order: StoredOrder, reviewed?: { reply: string }) {
  const { status, code, customer, phone, order_no, items, total, otype, address, remark, created_at } = order
  // The form has no `action` and so posts to the order's own address. It has no `data-cart`
  // either, so the script leaves it to the browser. Five stars come first and are thus the
  // default.
  const reviewing = reviewed
    ? markup`<section><p class="told">感谢您的评价</p>${note('商家回复：', reviewed.reply)}</section>`
    : markup`<section><form method="post"><label>评分<select name="rating">${[5, 4, 3, 2, 1].map((stars) => option(stars, '★'.repeat(stars), false))}</select></label>${fields(REVIEW, {})}<button>提交评价</button></form></section>`
  // `data-order` is there even when empty: its presence lets the script clear the cart after a new
  // order, and the value `open` makes it keep asking for news.
  return page(
    `订单 · ${shop.name}`,
    markup`${head(shop, STANDINGS[status])}
${isOpen(order) ? markup`<section class="middle"><p>核销码</p><b class="code">${code}</b><p>${otype === DELIVERY ? '收货时报给送货的人' : '取货时报给商家'}，并当面付款。请收藏或截图本页。</p></section>` : ''}
<section data-order="${isOpen(order) ? 'open' : ''}">${items}<div class="line"><h2>合计</h2><b>${yuan(total)}</b></div>
<p>${order_no} · ${created_at.slice(0, 16)} · ${otype}</p><p>${customer} ${phone}</p>${note('送到：', address)}${note('备注：', remark)}</section>
${ORDER_STATES[status].done ? reviewing : ''}${shop.address || shop.phone ? markup`<section>${contact(shop)}</section>` : ''}`,
    shop.theme,
  )
}

function head({ slug, name }: Shop, title: string) {
  return markup`<header data-shop="${slug}"><div><p><a href="/shop/${slug}">‹ ${name}</a></p><h1>${title}</h1></div></header>`
}

function contact({ address, phone }: Shop) {
  return markup`${note('📍 ', address)}${phone && markup`<p><a href="tel:${phone}">📞 ${phone}</a></p>`}`
}

/**
 * Empty text comes back as it is, so a lead such as 🕘 never stands alone.
 */
const note = (lead: string, text: string) => text && markup`<p>${lead}${text}</p>`
const amount = (label: string, text: string) =>
  markup`<div class="line"><span>${label}</span><span>${text}</span></div>`
const couponText = (coupon: Coupon) => `${couponHeadline(coupon)} · ${couponCondition(coupon)}`

function option(value: string | number, text: string, isChosen: boolean) {
  return markup`<option value="${value}" ${isChosen ? 'selected' : ''}>${text}</option>`
}

function picture(address: string, look = '') {
  // Only web addresses and paths from the root become pictures; an empty or other value draws
  // nothing.
  return /^(https?:\/\/|\/)/i.test(address)
    ? markup`<img class="${look}" src="${address}" alt="" loading="lazy">`
    : ''
}
