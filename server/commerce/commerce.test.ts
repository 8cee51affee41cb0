import { expect, onTestFinished, test, vi } from 'vitest'
import type { OrderStatus } from '../../api/commerce/rules'
import type { SheetRow } from '../../api/commerce/shop/catalogue'
import type { Api, BodyOf, DataOf } from '../../api/contract'
import { editOf } from '../../api/edits'
import { round } from '../../api/money'
import { DAY, dayText } from '../../api/times'
import { buildApp } from '../app'
import { newToken } from '../base/caller'
import type { InCompany } from '../base/lists'
import * as domains from '../outside/domains'
import { addCustomer, CUSTOMERS } from '../sales/customers/parties'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'
import { person } from '../testing/people'
import { nameOperator } from './operator'

const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)

async function ask<Key extends keyof Api>(key: Key, body?: BodyOf<Key>, query = ''): Promise<DataOf<Key>> {
  const reply = await app.call((key + query) as string, { token, body })
  if (!reply.ok) throw new Error(reply.msg)
  return reply.data as DataOf<Key>
}

function post(url: string, form: Record<string, string | number>, remoteAddress?: string) {
  const payload = String(new URLSearchParams(Object.entries({ receipt: newToken(), ...form }) as string[][]))
  return app.fastify.inject({
    method: 'POST',
    url,
    payload,
    remoteAddress,
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
  })
}

/** A new current shop with ten portions at 13.5. */
async function newShop() {
  const shop = await ask('POST /shop/site/create', { name: '卤味店', theme: 'orange' })
  await ask('POST /shop/import/products', {
    site_id: 0,
    rows: [{ name: '鸡爪<b>', price: '¥13.5', stock: '10件', cat: '卤味' }],
  })
  const product = async () => (await ask('GET /shop/products')).products[0]!
  const { id } = await product()
  const order = (qty: number, total: number, more = {}) =>
    post(`/shop/${shop.slug}/checkout`, {
      cart: `${id}x${qty}`,
      total,
      customer: '周姐',
      phone: '+86 139-0000-0001',
      ...more,
    })
  return { ...shop, product, order }
}
const newestOrder = async () => (await ask('GET /shop/orders'))[0]!
const moveOrder = async (id: number, to: OrderStatus) => {
  const { status } = (await ask('GET /shop/orders')).find((order) => order.id === id)!
  await ask('POST /shop/order/update', { id, ...editOf({ status }, { status: to }) })
}

test('a recipe is used up once, and shelves and takings follow the order through every state', async () => {
  const shop = await newShop()
  await ask('POST /store/stock/in', {
    name: '卤料',
    unit: 'kg',
    qty: 5,
    price: 0,
    note: '',
    seen: { qty: 0 },
  })
  const item = async () => (await ask('GET /store/stock/list')).list[0]!
  await ask('POST /shop/bom/save', {
    product_id: (await shop.product()).id,
    ...editOf({}, { items: [{ item_id: (await item()).id, qty: 0.035 }] }),
  })
  const receipt = newToken()
  await Promise.all([shop.order(4, 54, { receipt }), shop.order(4, 54, { receipt })])
  expect(await ask('GET /shop/stats')).toMatchObject({ today: { n: 1, amt: 54 }, pending: 1, received: 1 })
  const { id } = await newestOrder()
  for (const [status, ...expected] of [
    ['已取消', 5, 10, 0],
    ['已完成', 4.86, 6, 54],
    ['已完成', 4.86, 6, 54],
    ['已接单', 4.86, 6, 0],
    ['已取消', 4.86, 10, 0],
    ['已完成', 4.86, 6, 54],
  ] as const) {
    await moveOrder(id, status)
    expect(
      [(await item()).qty, (await shop.product()).stock, (await ask('GET /store/cost/overview')).revenue],
      status,
    ).toEqual(expected)
  }
})

test('an order of a product that is deleted meanwhile still uses up its ingredients', async () => {
  const shop = await newShop()
  const { id: product_id } = await shop.product()
  const batch = { name: '辣酱', unit: 'kg', qty: 5, price: 0, note: '', seen: { qty: 0 } }
  await ask('POST /store/stock/in', batch)
  const item = async () => (await ask('GET /store/stock/list')).list.find(({ name }) => name === '辣酱')!
  const items = [{ item_id: (await item()).id, qty: 0.5 }]
  await ask('POST /shop/bom/save', { product_id, ...editOf({}, { items }) })
  const ids = []
  for (const qty of [2, 4]) {
    await shop.order(qty, qty * 13.5)
    ids.push((await newestOrder()).id)
  }
  await ask('POST /shop/product/del', { id: product_id })
  for (const id of ids) await moveOrder(id, '已完成')
  expect((await item()).qty).toBe(2)
  expect(await app.database.sql`select item from shop_recipes where product = ${product_id}`).toEqual([])
})

test('who may edit them hears of a customer’s order and inquiry, and finds them on the to-do board', async () => {
  const manager = await app.signIn('manager', OTHER_COMPANY)
  const staff = await app.signIn('staff', OTHER_COMPANY)
  const heard = async (token: string, kind: string) =>
    (await app.call('GET /notice/list', { token })).data!.list.filter((each) => each.kind === kind).length
  const toDo = async (token: string) =>
    (await app.call('GET /todo/board', { token })).data!.groups.filter(({ type }) =>
      ['shop', 'inquiry'].includes(type),
    )
  const before = [await heard(manager, '网店'), await heard(manager, '询价')]
  const shop = await newShop()
  await shop.order(2, 27)
  const [{ company } = { company: 0 }] = await app.database.sql<{ company: number }>`
    select company from shops where id = ${shop.id}`
  const inquiry = { customer: '鸿运', phone: '0571-8888888', product: '纸盒', qty: '三千' }
  const receipt = newToken()
  for (let time = 0; time < 2; time++)
    await post(`/factory/portal.html?cid=${company}`, { ...inquiry, receipt }, '203.0.113.7')
  expect([await heard(manager, '网店'), await heard(manager, '询价')]).toEqual(before.map((n) => n + 1))
  expect(await toDo(manager)).toMatchObject([
    { type: 'shop' },
    { type: 'inquiry', items: [{ product: '纸盒' }] },
  ])
  expect([await heard(staff, '网店'), await toDo(staff)]).toEqual([0, []])
  await moveOrder((await newestOrder()).id, '已接单')
  expect((await toDo(manager)).find(({ type }) => type === 'shop')?.count ?? 0).toBe(
    (await ask('GET /shop/stats')).pending,
  )
  await ask('POST /portal/orders/del', (await ask('GET /portal/orders'))[0]!)
})

test('a cancelled order gives back only what it took from the shelf', async () => {
  const shop = await newShop()
  await shop.order(8, 108)
  const { id } = await newestOrder()
  await moveOrder(id, '已取消')
  await shop.order(7, 94.5)
  // What has been sold meanwhile isn't promised a second time unasked.
  const again = { id, ...editOf<{ status: OrderStatus }>({ status: '已取消' }, { status: '已接单' }) }
  expect(await ask('POST /shop/order/update', again)).toMatchObject({
    question: expect.stringContaining('「鸡爪<b>」订了 8 份，只剩 3 份'),
  })
  expect(await shop.product()).toMatchObject({ stock: 3 })
  await ask('POST /shop/order/update', { ...again, confirmed: true })
  await moveOrder(id, '已取消')
  expect(await shop.product()).toMatchObject({ stock: 3 })
})

test('one of three lamps comes back: shelf, order and takings follow', async () => {
  const shop = await newShop()
  await shop.order(3, 40.5)
  const { id, total } = await newestOrder()
  await moveOrder(id, '已完成')
  const takings = async () => (await ask('GET /store/cost/overview')).revenue
  const before = await takings()
  const lines = [{ id: (await shop.product()).id, qty: 1 }]
  const bringBack = () => ask('POST /shop/order/return', { id, lines, refund: 13.5, seen: { total } })
  await bringBack()
  expect(await newestOrder()).toMatchObject({ total: 27, items: '鸡爪<b>×3（退 鸡爪<b>×1）' })
  expect([(await shop.product()).stock, round((await takings()) - before)]).toEqual([8, -13.5])
  // A colleague's open form hears of it.
  await expect(bringBack()).rejects.toThrow('27')
  await moveOrder(id, '已取消')
  expect([(await shop.product()).stock, round((await takings()) - before)]).toEqual([10, -40.5])
})

test('what comes back in a later month lowers the takings of that month', async () => {
  const shop = await newShop()
  await shop.order(3, 40.5)
  const { id } = await newestOrder()
  await moveOrder(id, '已完成')
  const lines = [{ id: (await shop.product()).id, qty: 1 }]
  const takings = async () => {
    const { list } = await ask('GET /store/cost/trend')
    return list.slice(-2).map(({ revenue }) => revenue)
  }
  const [, sold] = await takings()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 31 * DAY })
  onTestFinished(() => void vi.useRealTimers())
  await ask('POST /shop/order/return', { id, lines, refund: 13.5, seen: { total: 40.5 } })
  expect(await takings()).toEqual([sold, -13.5])
  await moveOrder(id, '已取消')
  expect(await takings()).toEqual([sold, -40.5])
})

test('a stranger cannot order from another shop’s shelf, nor without end', async () => {
  const elsewhere = await (await newShop()).product()
  const shop = await newShop()
  const statuses = []
  for (let i = 0; i < 30; i++)
    statuses.push((await shop.order(1, 13.5, { cart: `${elsewhere.id}x1` })).statusCode)
  expect(new Set(statuses)).toEqual(new Set([400]))
  expect((await shop.order(1, 13.5)).statusCode).toBe(429)
})

test('the customer decides no amount, and keeps what was typed after a refusal', async () => {
  const shop = await newShop()
  await ask('POST /shop/save', { id: shop.id, ...editOf({}, { delivery_fee: 3, min_order: 20 }) })
  const delivery = { otype: '外卖配送', address: '桂花巷 2 号' }
  for (const [qty, total, more, problem] of [
    [1, 0.01, {}, '金额已更新'],
    [11, 148.5, {}, '只剩 10 份'],
    [1, 13.5, { phone: '12' }, '请填写 11 位手机号'],
    [1, 16.5, delivery, '满 ¥20 起送'],
    [2, 30, { otype: '外卖配送' }, '请填写收货地址'],
    [1, 13.5, { remark: '长'.repeat(201) }, '备注最多 200 个字'],
  ] as const) {
    const { statusCode, body } = await shop.order(qty, total, more)
    expect([statusCode, body], problem).toEqual([400, expect.stringContaining(problem)])
    expect(body).toContain('value="周姐"')
    expect(body).not.toContain('鸡爪<b>')
  }
  expect((await shop.order(-1, -13.5)).body).toContain('请先选择商品')
  await shop.order(2, 30, delivery)
  expect(await newestOrder()).toMatchObject({ total: 30, phone: '13900000001', ...delivery })
  const rush = await Promise.all([shop.order(5, 67.5), shop.order(5, 67.5)])
  expect(rush.map(({ statusCode }) => statusCode).toSorted()).toEqual([303, 400])
})

test('a coupon holds once for a phone and as often as it was issued; a pickup code once; then comes the review', async () => {
  const shop = await newShop()
  await ask('POST /shop/admin/coupon/save', {
    name: '八八折',
    ctype: 'discount',
    threshold: 0,
    amount: 0,
    discount: 0.88,
    total: 2,
    end_date: null,
  })
  const coupon = (await ask('GET /shop/admin/coupons'))[0]!.id
  const address = String((await shop.order(3, 35.64, { coupon })).headers.location).split('#')[0]!
  expect((await shop.order(1, 11.88, { coupon })).body).toContain('限用这张优惠券一次')
  await shop.order(1, 11.88, { coupon, phone: '13900000002' })
  expect((await shop.order(1, 11.88, { coupon, phone: '13900000003' })).body).toContain('已不能使用')

  expect((await post(address, { rating: 5 })).body).toContain('订单完成后才能评价')
  const code = /class="code">(\d{6})/.exec((await app.fastify.inject(address)).body)![1]!
  expect(await app.call('POST /shop/admin/verify', { token: app.admin, body: { code } })).toMatchObject({
    ok: false,
  })
  expect(await ask('POST /shop/admin/verify', { code })).toMatchObject({ total: 35.64 })
  await expect(ask('POST /shop/admin/verify', { code })).rejects.toThrow('已经用过')
  for (const rating of [4, 1]) await post(address, { rating, content: '香' })
  expect(await ask('GET /shop/admin/reviews')).toMatchObject({ avg: 4, count: 1 })
  expect(await ask('GET /shop/admin/coupons')).toMatchObject([{ taken: 2, used: 1 }])
  expect(await ask('GET /shop/admin/members')).toMatchObject({
    total: 2,
    list: [{ total_amt: 35.64, name: '周姐' }, { order_cnt: 1 }],
  })
})

test('imports and saves change only what they name, and the export is safe to open', async () => {
  const shop = await newShop()
  const { id, name, cat_id } = await shop.product()
  const rows = [{ name, price: '1,280.5元', stock: '' }, { name: '=1+1' }, { price: '3' }]
  expect(await ask('POST /shop/import/products', { site_id: shop.id, rows })).toEqual({
    created: 1,
    updated: 1,
    cat_new: 0,
    skipped: 1,
    unpriced: 1,
  })
  const unpriced = (await ask('GET /shop/products')).products[1]!
  expect(unpriced).toMatchObject({ name: '=1+1', status: 0 })
  await ask('POST /shop/product/save', { id: unpriced.id, ...editOf({ price: 0 }, { price: 6 }) })
  expect((await ask('GET /shop/products')).products[1]).toMatchObject({ status: 1 })
  await expect(
    ask('POST /shop/import/products', { site_id: 0, rows: [{ name, price: '面议' }] }),
  ).rejects.toThrow('价格不正确')
  const exported = (site: number) =>
    app.fastify.inject({
      url: `/api/shop/export/platform?platform=jd&site_id=${site}`,
      headers: { authorization: `Bearer ${token}` },
    })
  expect((await exported(1)).statusCode).toBe(404)
  expect((await exported(0)).body).toMatch(
    /^\uFEFF"商品名称".*\r\n"鸡爪<b>","1280.5","","10","卤味".*\r\n"'=1\+1"/,
  )
  await ask('POST /shop/product/save', {
    id,
    ...editOf({ price: 1280.5, status: 1 }, { price: 9, status: 0 }),
  })
  await ask('POST /shop/product/save', { id, ...editOf({ price: 9 }, { price: 8 }) })
  expect(await shop.product()).toMatchObject({ price: 8, status: 0, stock: 10, cat_id })
  expect((await shop.order(1, 8)).statusCode).toBe(400)
  await expect(ask('POST /shop/upload', { data: `data:image/png;base64,${btoa('<svg/>')}` })).rejects.toThrow(
    '只能上传',
  )
})

test('new prices from a sheet leave the stock as it is after what was sold since', async () => {
  const shop = await newShop()
  await shop.order(10, 135)
  const reprice = (stock?: 'held') =>
    ask('POST /shop/import/products', {
      site_id: shop.id,
      rows: [{ name: '鸡爪<b>', price: '15', stock: '10' }],
      stock,
    })
  expect(await reprice()).toMatchObject({ question: expect.stringContaining('「鸡爪<b>」10，现有 0') })
  expect(await shop.product()).toMatchObject({ price: 13.5, stock: 0 })
  await reprice('held')
  expect(await shop.product()).toMatchObject({ price: 15, stock: 0 })
})

test.for([
  [
    { price: '1.2万', stock: '2万+' },
    { price: 12_000, stock: 20_000 },
  ],
  [
    { price: '￥1 200', stock: '1 500 件' },
    { price: 1200, stock: 1500 },
  ],
  [{ stock: '-3' }, { stock: 0 }],
  [{ stock: '-1' }, { stock: -1 }],
])('the cells %o are imported as %o', async ([cells, expected]) => {
  const shop = await newShop()
  const rows = [{ name: '鸡爪<b>', ...(cells as SheetRow) }]
  await ask('POST /shop/import/products', { site_id: 0, rows, stock: 'sheet' })
  expect(await shop.product()).toMatchObject(expected!)
})

test('a second shop is filled from the first, and its orders reach the merchant', async () => {
  const first = await newShop()
  await expect(ask('POST /shop/site/create', { name: '分店', slug: first.slug })).rejects.toThrow('已被占用')
  const second = await ask('POST /shop/site/create', { name: '分店' })
  const sync = async () =>
    (await ask('POST /shop/sync', { from: first.id, to: [second.id], scope: ['cats', 'products'] })).result
  expect(await sync()).toMatchObject([{ cats: 1, products_new: 1, products_upd: 0 }])
  const { id: sold, price } = await first.product()
  await ask('POST /shop/product/save', { id: sold, ...editOf({ price }, { price: 15 }) })
  expect(await sync()).toMatchObject([{ cats: 0, products_new: 0, products_upd: 1 }])
  await ask('POST /store/stock/in', {
    name: '鸡爪',
    unit: 'kg',
    qty: 9,
    price: 0,
    note: '',
    seen: { qty: 0 },
  })
  const item_id = (await ask('GET /store/stock/list')).list.at(-1)!.id
  await ask('POST /shop/bom/save', { product_id: sold, ...editOf({}, { items: [{ item_id, qty: 0.5 }] }) })
  for (const products_upd of [1, 0]) expect(await sync()).toMatchObject([{ products_upd }])
  const [, id] = /data-id="(\d+)"/.exec((await app.fastify.inject(`/shop/${second.slug}`)).body)!
  await post(`/shop/${second.slug}/checkout`, {
    cart: `${id}x1`,
    total: 15,
    customer: '周姐',
    phone: '13900000001',
  })
  const order = await newestOrder()
  expect(order).toMatchObject({ shop_name: '分店', total: 15 })
  await expect(ask('POST /shop/site/del', first)).rejects.toThrow('当前网店不能删除')
  for (const shop of [second, first]) {
    await ask('POST /shop/site/current', shop)
    expect(await ask('GET /shop/my')).toMatchObject({ id: shop.id })
  }
  await expect(ask('POST /shop/site/del', second)).rejects.toThrow('未完成的订单')
  await moveOrder(order.id, '已取消')
  await ask('POST /shop/site/del', second)
  expect((await app.fastify.inject(`/shop/${second.slug}`)).statusCode).toBe(404)
})

test('each manager adds to the shop that they work on, whichever a colleague has chosen', async () => {
  const first = await newShop()
  const second = await ask('POST /shop/site/create', { name: '灯具二店' })
  const colleague = await person(app, 'manager', OTHER_COMPANY)
  await colleague.must('POST /shop/site/current', { id: second.id })
  await ask('POST /shop/product/save', { name: '台灯', price: 89 })
  expect((await ask('GET /shop/products')).products.map(({ name }) => name)).toEqual(['鸡爪<b>', '台灯'])
  expect((await colleague.must('GET /shop/products')).products).toEqual([])

  // A page that still shows the first shop adds to that one.
  await ask('POST /shop/site/current', { id: second.id })
  await ask('POST /shop/cat/save', { name: '吊灯', site_id: first.id })
  expect((await ask('GET /shop/products')).categories).toEqual([])
  // Whoever has lost their shop works on another one.
  await ask('POST /shop/site/current', { id: first.id })
  await ask('POST /shop/site/del', { id: second.id })
  expect((await colleague.must('GET /shop/my'))!.id).not.toBe(second.id)
})

test('a domain is set up only when it points here and its certificate is served', async () => {
  const { slug } = await newShop()
  onTestFinished(() => void (vi.unstubAllEnvs(), vi.restoreAllMocks()))
  vi.stubEnv('SHOP_SERVER_IP', '203.0.113.7').stubEnv('PLATFORM_DOMAIN', 'platform.example')
  for (const domain of ['a.com; rm', '../x.com', 'a.com/b', '10.0.0.1', 'localhost', 'app.platform.example'])
    await expect(ask('POST /shop/domain/set', { domain }), domain).rejects.toThrow('域名')
  const squat = () =>
    app.call('POST /shop/domain/set', { token: app.admin, body: { domain: 'luwei.example' } })
  expect(await squat()).toMatchObject({ ok: true })
  await ask('POST /shop/domain/set', { domain: 'https://WWW.Luwei.example/' })
  const addresses = vi.spyOn(domains, 'addressesOf').mockResolvedValue({ ips: ['198.51.100.1'], msg: '' })
  const certificate = vi.spyOn(domains, 'certificateEnd').mockResolvedValue(undefined)
  await expect(ask('POST /shop/domain/apply')).rejects.toThrow('解析未生效')
  addresses.mockResolvedValue({ ips: ['203.0.113.7'], msg: '' })
  await expect(ask('POST /shop/domain/apply')).rejects.toThrow('证书还没有签发')
  certificate.mockResolvedValue(Date.now())
  const platform = buildApp(app.database).get('/', async () => 'the platform')
  const leadsTo = async () =>
    (await platform.inject({ url: '/', headers: { host: 'www.luwei.example' } })).headers.location
  onTestFinished(() => platform.close())
  expect(await leadsTo()).toBeUndefined()
  await ask('POST /shop/domain/apply')
  expect(await leadsTo()).toBe(`/shop/${slug}`)
  expect(await squat()).toMatchObject({ ok: false, msg: '这个域名已被其他网店绑定' })
  expect(await app.call('POST /shop/domain/apply', { token: app.admin })).toMatchObject({ ok: false })
  await app.call('POST /shop/domain/remove', { token: app.admin })
  await ask('POST /shop/domain/remove')
  expect((await platform.inject('/api/shop/domain/known?domain=luwei.example')).statusCode).toBe(404)
})

test('marketplace keys keep their secret, and nothing passes for authorised', async () => {
  for (const app_secret of ['s3cret', ''])
    await ask('POST /shop/platform/save', { platform: 'jd', ...editOf({}, { app_key: 'k', app_secret }) })
  expect((await ask('GET /shop/platforms')).list).toEqual({
    jd: { app_key: 'k', app_key_set: true, app_secret_set: true, note: '', status: 1 },
  })
  expect(JSON.stringify(await app.database.sql`select * from marketplace_accounts`)).not.toContain('s3cret')
  await expect(ask('POST /wxpay/sub/set', { sub_mchid: '12345678' })).rejects.toThrow('尚未开通')
})

test('only the company that the operator names sees all merchants', async () => {
  await expect(ask('GET /isv/merchants')).rejects.toThrow('仅平台运营方')
  const { slug } = await newShop()
  await nameOperator(app.database, OTHER_COMPANY)
  await ask('POST /isv/config', { rate: 0.25 })
  expect(await ask('GET /isv/overview')).toMatchObject({ rate: 0.25 })
  const merchants = (await ask('GET /isv/merchants')).list
  expect(merchants.map(({ name }) => name)).not.toContain('岚峪演示小店')
  expect(merchants).toContainEqual(expect.objectContaining({ slug }))
  expect(await app.call('GET /isv/overview', { token: app.admin })).toMatchObject({ status: 403 })
  await nameOperator(app.database, 0)
  await expect(ask('GET /isv/overview')).rejects.toThrow('仅平台运营方')
})

test('inquiries reach their company, keep their quote, and are limited for a stranger', async () => {
  const inquire = () =>
    post(
      `/factory/portal.html?cid=${OTHER_COMPANY}`,
      { customer: '何先生', phone: '13900000001', product: '画册' },
      '198.51.100.9',
    )
  for (let i = 0; i < 10; i++) await inquire()
  expect((await inquire()).statusCode).toBe(429)
  const { id } = (await ask('GET /portal/orders'))[0]!
  type Inquiry = DataOf<'GET /portal/orders'>[number]
  const quoting = (quote: number) =>
    editOf<Pick<Inquiry, 'status' | 'quote'>>({ status: '待报价', quote: 0 }, { status: '已报价', quote })
  await ask('POST /portal/orders/update', { id, ...quoting(880.5) })
  await expect(ask('POST /portal/orders/update', { id, ...quoting(900) })).rejects.toThrow('改为「880.5」')
  // The page has promised the customer a call.
  const waits = async () =>
    (await ask('GET /todo/board')).groups.some(
      ({ type, items }) => type === 'inquiry' && items.some((item) => 'id' in item && item.id === id),
    )
  expect(await waits()).toBe(true)
  await ask('POST /portal/orders/called', { id })
  expect(await waits()).toBe(false)
  await ask('POST /portal/orders/update', { id, was: { status: '已报价' }, now: { status: '已下单' } })
  const inquiries = await ask('GET /portal/orders')
  expect([inquiries.length, inquiries[0]]).toMatchObject([10, { status: '已下单', quote: 880.5 }])
})

test('an inquiry that is sent again after Back counts once, and one that was changed in between is not lost', async () => {
  const url = `/factory/portal.html?cid=${OTHER_COMPANY}`
  let cookie = ''
  for (const product of ['名片', '名片', '海报']) {
    const { body, headers } = await app.fastify.inject({ url, headers: { cookie } })
    cookie = String(headers['set-cookie']).split(';')[0]!
    const receipt = /name="receipt" value="(.+?)"/.exec(body)![1]!
    await post(url, { receipt, customer: '白女士', phone: '+86 １３９-0000-0002', product })
  }
  expect((await ask('GET /portal/orders')).filter(({ customer }) => customer === '白女士')).toMatchObject([
    { product: '海报', phone: '13900000002' },
    { product: '名片' },
  ])
})

test('toll work replaces its totals, and stores are ranked by their orders', async () => {
  const toll = { customer: '鸿运', material: '', in_qty: 100, price: 0.35, in_date: null, due_date: null }
  await expect(ask('POST /oem/orders', { ...toll, due_date: '2027-02-30' })).rejects.toThrow(
    '交期不是有效的日期',
  )
  await ask('POST /oem/orders', { ...toll, due_date: dayText() })
  const { reminders } = await ask('GET /dashboard/cfg')
  expect(reminders.map(({ title }) => title)).toContain('1 单来料加工到了交期')
  const { id } = (await ask('GET /oem/orders'))[0]!
  for (const used_qty of [50, 101]) {
    const [order] = await ask('GET /oem/orders')
    const progress = { used_qty, out_qty: 97, loss_qty: 4, status: '加工中' as const }
    await ask('POST /oem/orders/update', { id, ...editOf(order!, progress) })
  }
  expect(await ask('GET /oem/stats')).toEqual({
    total: { n: 1, fee: 33.95, lossRate: 3.96 },
    stock: [{ customer: '鸿运', material: '', unit: '件', inq: 100, used: 101, left: -1 }],
  })

  for (const name of ['东店', '西店'])
    await ask('POST /store/save', { name, address: '', manager: '', phone: '' })
  const west = (await ask('GET /store/list'))[1]!
  for (const store_id of [west.id, 0])
    await ask('POST /store/orders/save', {
      store_id,
      customer: '周姐',
      phone: '',
      product: '名片',
      spec: '',
      qty: 3,
      price: 0.1,
      need_date: null,
      remark: '',
    })
  const stats = await ask('GET /store/stats')
  expect(stats).toMatchObject({
    month: { amt: 0.6, n: 2 },
    stores: [{ name: '西店', amt: 0.3 }, { n: 0 }],
    byStatus: { 待确认: 2 },
  })
  expect(stats.trend[13]!.amt).toBe(0.6)
  const takings = async () => (await ask('GET /store/cost/overview')).revenue
  const [before, [order]] = [await takings(), await ask('GET /store/orders')]
  for (const [from, to, taken] of [
    ['待确认', '已完成', 0.3],
    ['已完成', '生产中', 0],
  ] as const) {
    await ask('POST /store/orders/update', { id: order!.id, was: { status: from }, now: { status: to } })
    expect(round((await takings()) - before)).toBe(taken)
  }
  // One of three comes back, and then the others.
  await ask('POST /store/orders/update', {
    id: order!.id,
    was: { status: '生产中' },
    now: { status: '已完成' },
  })
  const bringBack = (qty: number, refund: number, amount: number) =>
    ask('POST /store/orders/return', { id: order!.id, qty, refund, seen: { amount } })
  await bringBack(1, 0.1, 0.3)
  await expect(bringBack(3, 0.1, 0.2)).rejects.toThrow('只有 2')
  expect(round((await takings()) - before)).toBe(0.2)
  await bringBack(2, 0.2, 0.2)
  expect(round((await takings()) - before)).toBe(0)
  // They were another order’s. This one is completed again, with the two that were left.
  await ask('POST /store/orders/update', {
    id: order!.id,
    was: { status: '已取消' },
    now: { status: '已完成' },
  })
  expect((await ask('GET /store/orders'))[0]).toMatchObject({ status: '已完成', qty: 2, amount: 0.2 })
  expect(round((await takings()) - before)).toBe(0.2)
  await ask('POST /store/del', west)
  expect(await ask('GET /store/orders', undefined, `?store_id=${west.id}`)).toMatchObject([
    { store_name: '西店' },
  ])
})

test('a counter order that nobody completes is told of from its day on, and missed among the takings', async () => {
  const order = { store_id: 0, customer: '周姐', phone: '13900000001', product: '台灯', spec: '', remark: '' }
  await ask('POST /store/orders/save', { ...order, qty: 2, price: 89, need_date: dayText(-1) })
  const missed = async () =>
    (await ask('GET /fin/health')).items.find(({ name }) => name === '未完成的门店订单')
  expect(await missed()).toMatchObject({ state: 'part', hint: expect.stringContaining('178.00') })
  expect((await ask('GET /dashboard/cfg')).reminders).toContainEqual(
    expect.objectContaining({ title: '1 张门店订单到了交期', view: 'vStore' }),
  )
  const { id, status } = (await ask('GET /store/orders'))[0]!
  await ask('POST /store/orders/update', { id, was: { status }, now: { status: '已完成' } })
  expect(await missed()).toBeUndefined()
})

test('flour and boxes that a customer brings are two stocks, and tons add to kilograms', async () => {
  const bring = { customer: '麦香', price: 1, in_date: null, due_date: null }
  for (const [material, in_qty, unit] of [
    ['面粉', 50, '公斤'],
    ['面粉', 1, '吨'],
    ['面粉', 3, '袋'],
    ['纸盒', 200, ''],
  ] as const)
    await ask('POST /oem/orders', { ...bring, material, in_qty, unit })
  const stock = (await ask('GET /oem/stats')).stock.filter(({ customer }) => customer === '麦香')
  expect(stock.map(({ material, inq, unit }) => `${material} ${inq}${unit}`)).toEqual([
    '面粉 1050公斤',
    '面粉 3袋',
    '纸盒 200件',
  ])
})

test('a renamed customer’s material stays one stock, and two of one name have a stock each', async () => {
  const change = <Result>(act: (within: InCompany) => Promise<Result>) =>
    app.database.change(({ sql }) => act({ sql, session: { company: OTHER_COMPANY } }))
  const newCustomer = (name: string) => change((within) => addCustomer(within, { name }))
  const bring = (customer: string) =>
    ask('POST /oem/orders', {
      customer,
      material: '',
      in_qty: 10,
      price: 1,
      in_date: null,
      due_date: null,
    })
  const stock = async () =>
    (await ask('GET /oem/stats')).stock
      .filter(({ customer }) => customer.includes('喜'))
      .map(({ customer, inq }) => [customer, inq])

  const first = await newCustomer('双喜印务')
  await bring('双喜印务')
  await change((within) => CUSTOMERS.put(within, { ...first, name: '喜盈门' }))
  await bring('喜盈门')
  expect(await stock()).toEqual([['喜盈门', 20]])

  for (const name of ['双喜印务', '双喜印务']) await newCustomer(name)
  await expect(bring('双喜印务')).rejects.toThrow('有 2 家客户叫「双喜印务」，请从列表中选择')
  const listed = await ask('GET /archive/directory', undefined, '?kind=customer')
  await bring(listed.find(({ name }) => name === '双喜印务')!.label!)
  expect(await stock()).toEqual([
    ['喜盈门', 20],
    ['双喜印务', 10],
  ])
})
