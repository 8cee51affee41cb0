/** The addresses of a shop: its products, the checkout, and an order with its review. */
import type { FastifyInstance, FastifyReply } from 'fastify'
import { ORDER_STATES } from '../../../api/commerce/rules'
import type { Product } from '../../../api/commerce/shop/catalogue'
import { dayText } from '../../../api/times'
import { countAttempt } from '../../base/attempts'
import { newToken } from '../../base/caller'
import type { Database, Sql } from '../../base/database'
import { networkOf, refuse } from '../../base/endpoints'
import { categoriesOf } from '../shop/catalogue'
import { placeOrder, quote } from '../shop/checkout'
import { offeredCoupons, reviewsOf } from '../shop/marketing'
import type { StoredOrder } from '../shop/orders'
import { shopAt, shopWith } from '../shop/records'
import { checkLengths, type Form, receiptOf, refusalOf, send } from './page'
import { checkoutPage, CONTACT, menuPage, orderPage, REVIEW } from './shop-pages'

const PER_PAGE = 60
type Asked = { Params: Record<'slug' | 'receipt', string>; Querystring: Form; Body: Form }

export function serveShops(pages: FastifyInstance, { sql, change }: Database) {
  const showMenu = async (reply: FastifyReply, slug: string, query: Form) => {
    const shop = await shopAt(sql, slug)
    const reading = { sql, session: shop }
    const [category, turned] = [wholeIn(query.cat), wholeIn(query.page)]
    const products =
      await sql<Product>`select id, name, price, orig_price, img, descr, stock from shop_products
      where company = ${shop.company} and shop = ${shop.id} and status = 1 and (cat_id = ${category} or cast(${category} as bigint) = 0)
      order by id limit ${PER_PAGE + 1} offset ${Math.min(turned, 10_000) * PER_PAGE}`
    return send(
      reply,
      menuPage(shop, {
        category,
        turned,
        products: products.slice(0, PER_PAGE),
        hasMore: products.length > PER_PAGE,
        categories: await categoriesOf(reading, shop.id),
        coupons: await offeredCoupons(sql, shop),
        reviews: await reviewsOf(reading, shop.id, 5),
      }),
    )
  }
  pages.get<Asked>('/shop/:slug', ({ params, query }, reply) => showMenu(reply, params.slug, query))
  pages.get<Asked>('/shop.html', ({ query }, reply) => showMenu(reply, query.slug ?? '', query))

  pages.get<Asked>('/shop/:slug/checkout', async ({ params, query: { cart } }, reply) => {
    const shop = await shopAt(sql, params.slug)
    return send(reply, checkoutPage(shop, await quote(sql, shop, { cart }), { receipt: newToken() }))
  })

  pages.post<Asked>('/shop/:slug/checkout', async ({ params, body: form, ip }, reply) => {
    const shop = await shopAt(sql, params.slug)
    const receipt = receiptOf(form)
    if (form.requote) return send(reply, checkoutPage(shop, await quote(sql, shop, form), form))
    const refusal = await refusalOf(async () => {
      checkLengths(CONTACT, form)
      // Guests who share the shop's wireless network have one address.
      await countAttempt(change, `shop order ${shop.id} ${networkOf(ip)}`, { most: 30, minutes: 10 })
      await change(async ({ sql }) => placeOrder(sql, await shopAt(sql, params.slug), receipt, form))
    })
    if (!refusal) return reply.redirect(`/shop/${shop.slug}/order/${receipt}#new`, 303)
    return send(
      reply.code(Math.max(refusal.status, 400)),
      checkoutPage(shop, await quote(sql, shop, form), form, refusal.msg),
    )
  })

  pages.get<Asked>('/shop/:slug/order/:receipt', async ({ params }, reply) => {
    const order = await orderOf(sql, params.receipt)
    const shop = await shopWith({ sql, session: order }, order.shop)
    const [review] = await sql<{ reply: string }>`
      select reply from shop_reviews where company = ${order.company} and id = ${order.id}`
    return send(reply, orderPage(shop, order, review))
  })

  pages.post<Asked>('/shop/:slug/order/:receipt', async ({ params, body: form }, reply) => {
    const { company, shop, id, customer, status, receipt } = await orderOf(sql, params.receipt)
    if (!ORDER_STATES[status].done) refuse('订单完成后才能评价')
    if (!/^[1-5]$/.test(form.rating ?? '')) refuse('请选择评分')
    checkLengths(REVIEW, form)
    await change(
      ({ sql }) => sql`insert into shop_reviews (company, shop, id, name, rating, content, reply, d)
      values (${company}, ${shop}, ${id}, ${customer}, ${Number(form.rating)}, ${form.content ?? ''}, '', ${dayText()})
      on conflict (company, id) do nothing`,
    )
    return reply.redirect(receipt, 303)
  })
}

const wholeIn = (text = '') => (/^\d{1,15}$/.test(text) ? Number(text) : 0)

async function orderOf(sql: Sql, receipt: string) {
  const [order] = await sql<StoredOrder>`select * from shop_orders where receipt = ${receipt}`
  return order ?? refuse('订单不存在', 404)
}
