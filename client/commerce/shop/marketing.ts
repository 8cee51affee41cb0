/** The tabs for marketing (pickup codes, coupons, members) and for reviews. */
import { yuan } from '../../../api/money'
import { couponCondition, couponHeadline } from '../../../api/commerce/rules'
import type { Coupon, Review, ShopMember } from '../../../api/commerce/shop/marketing'
import type { DataOf } from '../../../api/contract'
import { html, button, link, callout, card, type View, dotted, stack } from '../../kit/page'
import { askText, say } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { row, rows, tinted, kpi, kpis } from '../../kit/records'
import { may } from '../../shell/session/user'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { saved, together } from '../../shell/requests/service'
import { sendAfterAsking, placeMark } from '../merchant-orders'
import { type Body, office } from './office'
import { redraw } from '../../shell/routing/routing'

/**
 * The form and the last result live in this closure, so they outlast a redraw. `content` returns a
 * function for the same reason: it reads `result` again at each draw, where a ready-made view
 * would keep the old one.
 */
export function marketTab(): Body<readonly [Coupon[], DataOf<'GET /shop/admin/members'>]> {
  const counter = form({
    code: field.text('核销码', {
      required: '请输入核销码',
      keys: 'numeric',
      hint: '输入 6 位核销码',
      note: '客户到店报 6 位数字，输入后点核销，订单自动完成',
    }),
  })
  let result: View

  // A refusal is shown in the card beside the code, while a lost connection gets a dialog and
  // leaves the previous result standing.
  async function redeem(typed: { code: string }) {
    const reply = await settled(apiPost('/shop/admin/verify', typed))
    if (!reply.ok) {
      if (reply.offline) return say('网络错误')
      result = callout(reply.msg || '核销失败', 'red')
      return
    }
    const { order_no, customer, items, total } = reply.data
    result = callout(
      `✅ 核销成功\n订单 ${order_no}\n客户 ${customer}\n${items}\n金额 ${yuan(total)}`,
      'green',
    )
    // Cleared after a success alone, so that a refused code stays in the field to be corrected.
    counter.reset()
    await redraw()
  }

  return {
    // Both replies are joined into one, which `content` takes apart in the same order: coupons,
    // then members.
    load: () => together(apiGet('/shop/admin/coupons'), apiGet('/shop/admin/members')),
    content:
      ([coupons, members]) =>
      () => [
        may('shop.edit') && card('🔍 到店核销', stack(counter.view('核销', redeem), result)),
        card(
          '🎁 优惠券',
          rows(coupons, couponRow, may('shop.edit') ? '还没有优惠券，点右上「+ 新建」' : '还没有优惠券'),
          may('shop.edit') && link('+ 新建', addCoupon),
        ),
        card(
          `👥 会员（共 ${members.total} 人）`,
          rows(members.list, memberRow, '还没有会员，客户下单后自动成为会员'),
        ),
      ],
  }
}

/**
 * The delete request is wrapped in a function, so it isn't sent before the question has been
 * answered.
 */
function couponRow(coupon: Coupon) {
  const { id, name, taken, total, used, end_date } = coupon
  const remove = () => sendAfterAsking('删除该券？', () => apiPost('/shop/admin/coupon/del', { id }))
  return row({
    title: html`${couponHeadline(coupon)} <small>${name}</small>`,
    text: dotted(
      couponCondition(coupon),
      `已领 ${taken}/${total}`,
      `已用 ${used}`,
      end_date && `至 ${end_date}`,
    ),
    end: may('shop.edit') && button('删', remove, 'small danger'),
  })
}

function memberRow({ phone, name, order_cnt, last_at, total_amt }: ShopMember, at: number) {
  return row({
    icon: placeMark(at),
    title: html`${phone} <small>${name}</small>`,
    text: `${order_cnt} 单 · 最近 ${last_at}`,
    end: yuan(total_amt),
  })
}

function addCoupon() {
  // Both functions read `coupon` when they are called, though it is declared below them; a call
  // before `form` has returned would throw. The written return type is needed as well: `coupon`
  // takes its type from a form that holds these functions, and inferring both would go round in a
  // circle.
  const isDiscount = (): boolean => coupon.draft.ctype === 'discount'
  const isFull = () => !isDiscount()
  const coupon = form({
    name: field.text('券名称（如 满50减10、新客立减5）', { required: true, max: 60 }),
    ctype: field.one('优惠券类型', TYPES, { value: 'full', required: true }),
    threshold: field.amount('满多少可用（0=无门槛）', { value: 50, min: 0, required: true, when: isFull }),
    amount: field.amount('减多少元', { value: 10, above: 0, required: true, when: isFull }),
    discount: field.number('折扣（如 0.88 = 8.8折）', {
      value: 0.88,
      min: 0.01,
      max: 0.99,
      required: true,
      when: isDiscount,
    }),
    total: field.number('发行数量', { value: 100, min: 1, whole: true, required: true }),
    end_date: field.date('截止日期（可空）'),
  })
  coupon.sheet('新建优惠券', '保存', ({ threshold, amount, discount, end_date, ...values }) => {
    // The fields of the other type are hidden but may still hold their defaults, so they are
    // overwritten with neutral values. 满50减10 is sent with a discount of 1, and a 0.88 discount
    // with a threshold and an amount of 0.
    const terms = isFull() ? { threshold, amount, discount: 1 } : { threshold: 0, amount: 0, discount }
    // An empty date is sent as null, meaning no end. `site_id` is undefined as long as no shop has
    // been loaded into `office`.
    const body = { ...values, ...terms, end_date: end_date || null, site_id: office.shop?.id }
    return saved(apiPost('/shop/admin/coupon/save', body), { done: '已保存' })
  })
}

/**
 * `as const` keeps `full` and `discount` as literal types, in place of plain strings. The first of
 * each pair is the value that `isDiscount` compares and the request carries; the second is its
 * label.
 */
const TYPES = [
  ['full', '满减'],
  ['discount', '折扣'],
] as const

export function reviewsTab(): Body<DataOf<'GET /shop/admin/reviews'>> {
  return {
    load: () => apiGet('/shop/admin/reviews'),
    content: ({ avg, count, list }) => [
      kpis(kpi(stars(avg), avg, '', `共 ${count} 条评价`)),
      rows(list, reviewRow, '还没有评价'),
    ],
  }
}

/**
 * Rounds to whole stars and stops at five: 4.5 gives five, 4.4 gives four. A rating that rounds
 * below zero would make `repeat` throw.
 */
const stars = (rating: number) => tinted('★'.repeat(Math.min(5, Math.round(rating))), 'amber')

/**
 * The button and its label depend on whether the review has been answered; both cases send the
 * same request, so a new answer goes out just like the first.
 */
function reviewRow({ id, name, rating, content, reply, d }: Review) {
  const answerReview = async () => {
    // This `reply` hides the one from the review. Null sends nothing, whereas an empty text is
    // still sent.
    const reply = await askText('回复内容')
    if (reply !== null) await saved(apiPost('/shop/admin/review/reply', { id, reply }), { alert: true })
  }
  return row({
    title: name || '匿名',
    mark: stars(rating),
    text: [content, reply && `我的回复：${reply}`, d].filter(Boolean),
    buttons: may('shop.edit') && button(reply ? '改回复' : '回复', answerReview, 'small'),
  })
}
