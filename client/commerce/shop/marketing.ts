/** The tabs for marketing (pickup codes, coupons, members) and for reviews. */
import { html, nothing } from 'lit-html'
import { couponCondition, couponHeadline } from '../../../api/commerce/rules'
import type { Coupon, Review, ShopMember } from '../../../api/commerce/shop/marketing'
import type { DataOf } from '../../../api/contract'
import { button, link, callout, card, type View, dotted } from '../../kit/page'
import { askText, askWhich, say } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { ifMay, may } from '../../shell/session/user'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { saved, together } from '../../shell/requests/service'
import { askDay, askNumber, deleteAfter, placeMark } from '../merchant-orders'
import { type Around, type Body, office } from './office'
import { redraw } from '../../shell/routing/routing'

export function marketTab({ draw }: Around): Body<readonly [Coupon[], DataOf<'GET /shop/admin/members'>]> {
  const counter = form({
    code: field.text('核销码', {
      required: '请输入核销码',
      keys: 'numeric',
      hint: '输入 6 位核销码',
      note: '客户到店报 6 位数字，输入后点核销，订单自动完成',
    }),
  })
  let result: View = nothing

  async function redeem(typed: { code: string }) {
    const reply = await settled(apiPost('/shop/admin/verify', typed))
    if (!reply.ok) {
      if (reply.offline) return say('网络错误')
      result = callout(reply.msg || '核销失败', 'red')
      return draw()
    }
    const { order_no, customer, items, total } = reply.data
    result = callout(`✅ 核销成功\n订单 ${order_no}\n客户 ${customer}\n${items}\n金额 ¥${total}`, 'green')
    counter.reset()
    draw()
    void redraw()
  }

  return {
    load: () => together(apiGet('/shop/admin/coupons'), apiGet('/shop/admin/members')),
    content: ([coupons, members]) => [
      ifMay(
        'shop.edit',
        card(
          '🔍 到店核销',
          html`<div class="stacked shop-code">${counter.view('核销', redeem)}${result}</div>`,
        ),
      ),
      card(
        '🎁 优惠券',
        rows(coupons, couponRow, may('shop.edit') ? '还没有优惠券，点右上「+ 新建」' : '还没有优惠券'),
        ifMay('shop.edit', link('+ 新建', addCoupon)),
      ),
      card(
        `👥 会员（共 ${members.total} 人）`,
        rows(members.list, memberRow, '还没有会员，客户下单后自动成为会员'),
      ),
    ],
  }
}

function couponRow(coupon: Coupon) {
  const { id, name, taken, total, used, end_date } = coupon
  const remove = () => deleteAfter('删除该券？', () => apiPost('/shop/admin/coupon/del', { id }))
  return row({
    title: html`${couponHeadline(coupon)} <small>${name}</small>`,
    text: dotted(
      couponCondition(coupon),
      `已领 ${taken}/${total}`,
      `已用 ${used}`,
      end_date && `至 ${end_date}`,
    ),
    end: ifMay('shop.edit', button('删', remove, 'small danger')),
  })
}

function memberRow({ phone, name, order_cnt, last_at, total_amt }: ShopMember, at: number) {
  return row({
    icon: placeMark(at),
    title: html`${phone} <small>${name}</small>`,
    text: `${order_cnt} 单 · 最近 ${last_at}`,
    end: `¥${total_amt}`,
  })
}

async function addCoupon() {
  const name = (await askText('券名称（如 满50减10、新客立减5）'))?.trim()
  if (!name) return
  const terms = await askTerms()
  if (!terms) return
  const total = await askNumber('发行数量', 100, (value) =>
    Number.isInteger(value) && value >= 1 && value <= 1e9 ? '' : '发行数量请填大于 0 的整数',
  )
  if (total === null) return
  const end = await askDay('截止日期 YYYY-MM-DD（可空）')
  if (end === null) return
  const coupon = { name, ...terms, total, end_date: end || null, site_id: office.shop?.id }
  await saved(apiPost('/shop/admin/coupon/save', coupon), { alert: true, next: redraw })
}

async function askTerms() {
  const kind = await askWhich('优惠券类型', [
    ['full', '满减'],
    ['discount', '折扣'],
  ] as const)
  if (!kind) return null
  if (kind === 'discount') {
    const discount = await askNumber('折扣（如 0.88 = 8.8折）', 0.88, (value) =>
      value >= 0.01 && value < 1 ? '' : '折扣请填 0 到 1 之间的数，如 8.8 折填 0.88',
    )
    return discount === null ? null : { ctype: 'discount' as const, threshold: 0, amount: 0, discount }
  }
  const threshold = await askNumber('满多少可用（0=无门槛）', 50)
  if (threshold === null) return null
  const amount = await askNumber('减多少元', 10, (value) =>
    value >= 0.01 && value <= 1e9 ? '' : '减免金额要大于 0',
  )
  return amount === null ? null : { ctype: 'full' as const, threshold, amount, discount: 1 }
}

export function reviewsTab(): Body<DataOf<'GET /shop/admin/reviews'>> {
  return {
    load: () => apiGet('/shop/admin/reviews'),
    content: ({ avg, count, list }) => [
      html`<div class="kpi stacked shop-middle">
        <strong>${avg}</strong>${stars(avg)}
        <p>共 ${count} 条评价</p>
      </div>`,
      rows(list, reviewRow, '还没有评价'),
    ],
  }
}

const stars = (rating: number) =>
  html`<span class="shop-stars">${'★'.repeat(Math.min(5, Math.round(rating)))}</span>`

function reviewRow({ id, name, rating, content, reply, d }: Review) {
  const answerReview = async () => {
    const reply = await askText('回复内容')
    if (reply !== null)
      await saved(apiPost('/shop/admin/review/reply', { id, reply }), { alert: true, next: redraw })
  }
  return row({
    title: name || '匿名',
    mark: stars(rating),
    text: [content, reply && `我的回复：${reply}`, d].filter(Boolean),
    buttons: ifMay('shop.edit', button(reply ? '改回复' : '回复', answerReview, 'small')),
  })
}
