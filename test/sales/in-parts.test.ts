/** A joinery's customer fetches four cabinets in three parts, and pays for what has left. */
import { expect, test } from 'vitest'
import { fill, openHouse, press, sees, tapInSheet } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const boss = await newCompany(house, '沈海棠', 'metal')
const seller = await boss.hire('许诺', '中层')

test('what has left is billed without sending the rest', async () => {
  const seen = { newest: 0 }
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const customer = await boss.send('POST /bizdata/customer/save', { ...blank, n: '湖滨民宿' })
  // Four at 3,400 are worth 13,600, a sum that must never show up as one bill.
  const { order_no, id: order_id } = await boss.send('POST /so/save', {
    seen,
    customer_id: Number(customer.id.slice(2)),
    customer_name: '',
    order_date: '',
    deliver_date: '',
    items: [{ product_code: 'YG', product_name: '衣柜', unit: '件', qty: 4, price: 3400 }],
  })
  await boss.send('POST /so/to-wo', { order_id })
  const { wos } = await boss.send(`GET /so/detail?id=${order_id}` as 'GET /so/detail')
  // All four are finished at once, so stock never limits the partial deliveries below.
  await boss.send('POST /wo/finish', { seen: { done_qty: 0 }, wo_id: wos[0]!.id, good_qty: 4, bad_qty: 0 })
  // Asks the server anew on each call, which lets it be polled. The comparisons also check the
  // order of the bills.
  const bills = async () => (await boss.send('GET /ar/list')).list.map(({ amount }) => amount)

  const desk = await seller.open('go=erp', { size: 'desktop' })
  await press(desk, '成品销售')
  await press(desk, '新建发货单')
  await desk.getByLabel('发货物料').selectOption({ index: 1 })
  await fill(desk, { 出库数量: '2', '金额（元）': '6800' })
  await press(desk, '确认发货并出库')
  // Settling bills the two that have left, 2 × 3,400 = 6,800, and sends nothing more.
  await press(desk, `结算订单 ${order_no}`)
  await sees(desk, '已结算 ¥6,800，应收已生成')
  expect(await bills()).toEqual([6800])

  const phone = await boss.open()
  await press(phone, '业务全链路')
  await press(phone, /^发货$/)
  // The label counts what can still go: 4 − 2 = 2 here, and 1 the next time. A wrong count would
  // leave the field unfound.
  await fill(phone, { '衣柜（可发 2 件）': '1' })
  await sees(phone, '本次生成应收 ¥3,400')
  await tapInSheet(phone, '确认发货')
  await sees(phone, '已发货 ¥3,400，应收已生成')
  await press(phone, '知道了')
  await press(phone, /^发货$/)
  await fill(phone, { '衣柜（可发 1 件）': '1' })
  await tapInSheet(phone, '确认发货')
  await expect.poll(bills).toEqual([3400, 3400, 6800])
  await press(phone, '知道了')

  // The last one is still there.
  await press(phone, '详情')
  await tapInSheet(phone, '去撤回发货')
  // Several deliveries can each have this button, and Playwright won't click when more than one
  // matches, hence first().
  await phone.getByRole('button', { name: '撤回' }).first().click()
  await tapInSheet(phone, '确定')
  await sees(phone, '已撤回')
  // Taking one delivery back removes its bill of 3,400 and leaves the other two alone.
  expect(await bills()).toEqual([3400, 6800])
})
