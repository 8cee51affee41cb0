/** Coupons, members and reviews. A customer takes a coupon by ordering with it, and becomes a member by ordering. */
import {
  type Coupon,
  CouponOfShop,
  type MarketingApi,
  type NewCoupon,
  type Review,
  ReviewReply,
  type ShopMember,
} from '../../../api/commerce/shop/marketing'
import { round } from '../../../api/money'
import { dayText } from '../../../api/times'
import { ORDER_STATES } from '../../../api/commerce/rules'
import { type Sql, states, newId } from '../../base/database'
import { checkedDay } from '../../base/days'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { checkedName } from '../../org/people'
import { deletion, mustFind } from '../rows'
import { currentShop, edit, type OpenShop, ownShop, view } from './records'

const CANCELLED = states(ORDER_STATES, 'cancelled')
export const couponsTables = [
  `create table shop_coupons (
    company bigint not null, shop bigint not null, id bigint not null, name text not null, ctype text not null,
    threshold double precision not null, amount double precision not null, discount double precision not null,
    total bigint not null, end_date text, primary key (company, id));
  create table shop_reviews (
    company bigint not null, shop bigint not null, id bigint not null, name text not null, rating bigint not null,
    content text not null, reply text not null, d text not null, primary key (company, id))`,
]

const currentId = async (reading: Acting) => (await currentShop(reading))?.id ?? 0

export const marketing: Endpoints<MarketingApi> = {
  'GET /shop/admin/coupons': {
    right: view,
    run: async (reading) => couponsOf(reading, await currentId(reading)),
  },

  'POST /shop/admin/coupon/save': {
    right: edit,
    body: CouponOfShop,
    again: true,
    async run(change, body) {
      if (body.ctype === 'full' && !round(body.amount)) refuse('减免金额要大于 0')
      if (body.ctype === 'discount' && body.discount === 1) refuse('折扣要小于 1，如 0.88')
      if ((checkedDay(body.end_date, '截止日期') || dayText()) < dayText()) refuse('截止日期不能早于今天')
      await addCoupon(change, (await ownShop(change, body.site_id)).id, {
        ...body,
        name: checkedName(body.name, '券名称'),
      })
      await audit(change, '新建优惠券', `${body.name} ${body.total} 张`)
    },
  },

  'POST /shop/admin/coupon/del': deletion(
    edit,
    '删除优惠券',
    ({ sql, session, body }) =>
      sql`delete from shop_coupons where company = ${session.company} and id = ${body.id} returning name`,
  ),

  'GET /shop/admin/members': {
    right: view,
    async run(reading) {
      const { company } = reading.session
      const members = await reading.sql<ShopMember & { members: number }>`
        select m.phone, o.customer as name, order_cnt, substr(o.created_at, 1, 16) as last_at, total_amt, members
        from (select phone, count(*) as order_cnt, sum(total) as total_amt, max(id) as newest, count(*) over () as members
          from shop_orders where company = ${company} and shop = ${await currentId(reading)} and status not in ${CANCELLED}
          group by phone order by total_amt desc, phone limit 30) m
        join shop_orders o on o.company = ${company} and o.id = m.newest order by total_amt desc, m.phone`
      const list = members.map(({ members: _all, ...each }) => ({
        ...each,
        total_amt: round(each.total_amt),
      }))
      return { list, total: members[0]?.members ?? 0 }
    },
  },

  'GET /shop/admin/reviews': {
    right: view,
    run: async (reading) => reviewsOf(reading, await currentId(reading), 500),
  },

  'POST /shop/admin/review/reply': {
    right: edit,
    body: ReviewReply,
    async run({ sql, session }, body) {
      mustFind(
        await sql`update shop_reviews set reply = ${body.reply.trim()} where company = ${session.company} and id = ${body.id} returning id`,
      )
    },
  },
}

export function couponsOf({ sql, session }: InCompany, shop: number) {
  return sql<Coupon>`select id, name, ctype, threshold, amount, discount, total, end_date,
      (select count(*) from shop_orders o where o.company = c.company and o.coupon = c.id and status not in ${CANCELLED}) as taken,
      (select count(*) from shop_orders o where o.company = c.company and o.coupon = c.id and status in ${states(ORDER_STATES, 'done')}) as used
    from shop_coupons c where company = ${session.company} and shop = ${shop} order by id desc`
}

/** The shop's coupons that are neither used up nor out of date. */
export async function offeredCoupons(sql: Sql, shop: OpenShop) {
  const coupons = await couponsOf({ sql, session: shop }, shop.id)
  return coupons.filter(({ taken, total, end_date }) => taken < total && (!end_date || end_date >= dayText()))
}

export async function addCoupon({ sql, session }: InCompany, shop: number, coupon: NewCoupon) {
  const { name, ctype, threshold, amount, discount, total, end_date } = coupon
  await sql`insert into shop_coupons (company, shop, id, name, ctype, threshold, amount, discount, total, end_date)
    values (${session.company}, ${shop}, ${newId()}, ${name}, ${ctype}, ${round(threshold)}, ${round(amount)}, ${discount}, ${total}, ${end_date})`
}

/** A review has the id of its order. */
export async function reviewsOf({ sql, session: { company } }: InCompany, shop: number, most: number) {
  const [all] = await sql<{ count: number; stars: number }>`
    select count(*) as count, cast(coalesce(sum(rating), 0) as bigint) as stars from shop_reviews where company = ${company} and shop = ${shop}`
  const list = await sql<Review>`select id, name, rating, content, reply, d from shop_reviews
    where company = ${company} and shop = ${shop} order by d desc, id desc limit ${most}`
  return { avg: all!.count && round(all!.stars / all!.count, 1), count: all!.count, list }
}
