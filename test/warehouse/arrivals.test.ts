/*
 * Takes one material of a new company from its record through purchase, arrival, sale and shipment
 * to the vouchers in the books. What the test is about goes through the screens, while the orders
 * and the customer it needs are sent straight to the back end. The steps build on each other's
 * stock, so their order matters.
 */
import { expect, test } from 'vitest'
import { agree, fill, openHouse, press, sees, tap } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

test('goods that an order awaits come in by its arrival, a shipment leads on to its bill, and the books to what the stock cost', async () => {
  const owner = await newCompany(house)
  const page = await owner.open('go=wms')
  // Asks the back end anew at each call, so it tells the stock as it is at that moment.
  const stock = async () => (await owner.send('GET /stock/list')).list
  await tap(page, '原料档案')
  await tap(page, '新增原料')
  await fill(page, { 物料名称: '白卡 250g', '每单位重量（kg）': '0.05', '参考单价（元）': '0.3' })
  await page.getByLabel('计量单位').selectOption('张')
  await tap(page, '保存原料档案')
  await agree(page, '原料档案已建立')
  // The number is given by the server. The company is new, so the first entry is the material just
  // made.
  const { sku } = (await stock())[0]!

  const seen = { newest: 0 }
  const items = [{ sku, qty: 1000, price: 0.4 }]
  await owner.send('POST /pur/order/save', { supplier_id: '', expect_date: '', wh: 'WH-01', items, seen })
  await page.goto(`${house.address}local.html?go=wms`)
  await tap(page, '出入库')
  await tap(page, /入库/)
  await page.getByLabel('物料').first().selectOption({ index: 1 })
  await fill(page, { 数量: '1000' })
  await tap(page, '提交单据')
  await sees(page, '还有 1,000 张 白卡 250g 没有到货')
  await press(page, '的到货，去登记')
  await tap(page, '提交质检')
  await agree(page, '质检完成')
  // 1,000 and not 2,000: the paper begun by hand gave way to the arrival and wasn't booked as
  // well.
  expect(await stock()).toMatchObject([{ qty: 1000 }])

  // Some of it is sold as it is.
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id } = await owner.send('POST /bizdata/customer/save', { ...blank, n: '远山印务', credit: 50_000 })
  const line = { product_code: sku, product_name: '白卡 250g', unit: '张', qty: 100, price: 1 }
  const order = { customer_name: '', order_date: '', deliver_date: '', items: [line], seen }
  // The customer's id starts with two characters that the order doesn't take; it wants the number
  // after them.
  const sold = await owner.send('POST /so/save', { ...order, customer_id: Number(id.slice(2)) })
  // The answer may have another shape, without a number. This stops the test early and tells the
  // type checker that order_no is there.
  if (!('order_no' in sold)) throw new Error('the order was not taken')
  // Booked by hand, without an order behind it. This is the kind of entry that still lacks a
  // voucher at the end.
  const booking = { kind: '入库', sku, qty: 100, wh: 'WH-02', loc: '', rel: '', by: '' } as const
  await owner.send('POST /wms/doc/book', booking)
  // Only a part of the order is there yet, or wanted.
  await page.goto(`${house.address}local.html`)
  await tap(page, '业务全链路')
  await tap(page, /^发货$/)
  await fill(page, { 出库数量: '60' })
  // The amount follows the quantity: 60 pieces at a price of 1 make 60.
  await expect.poll(() => page.getByLabel('金额（元）').inputValue()).toBe('60')
  await page.goto(`${house.address}local.html?go=erp`)
  await tap(page, '成品销售')
  await tap(page, '新建发货单')
  await page.getByLabel('发货物料').selectOption({ index: 1 })
  await fill(page, { 出库数量: '100', '发货数量（展示）': '100 张', '金额（元）': '100' })
  await tap(page, '确认发货并出库')
  await sees(page, '还没有生成应收账款')
  // The shipment names no order, so the app offers the customer's open one and leads on to it.
  await press(page, `结算订单 ${sold.order_no}`)
  await page.locator('.sought').filter({ hasText: sold.order_no }).waitFor()

  // What was booked by hand has no voucher yet.
  await page.goto(`${house.address}local.html?go=cost`)
  await tap(page, '数据体检')
  await tap(page, '补凭证')
  await page.getByLabel('其余部分记入').selectOption({ index: 3 })
  await press(page, '生成凭证')
  await sees(page, '库存的成本等于原材料和库存商品科目余额')
})
