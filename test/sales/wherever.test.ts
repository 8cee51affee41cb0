/** A seller finds an order's goods wherever they lie, and replaces what came back cracked. */
import { expect, test } from 'vitest'
import { material, newSupplier } from '../../server/testing/materials'
import { openHouse, press, sees, tap, tapInSheet } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const boss = await newCompany(house, '沈海棠', 'food')

test('boxes are sent from the store that has them, and cracked jars are replaced without a bill', async () => {
  const seen = { newest: 0 }
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const customer = await boss.send('POST /bizdata/customer/save', { ...blank, n: '晨光超市' })
  const plain = { type: '成品', mgr: '', cap: 0, loc: '', area: 0, stack: '', stacks: 0, bad: false }
  const dealer = await boss.send('POST /wms/warehouse/save', { ...plain, name: '经销商仓' })
  async function order(qty: number, unit: string, price: number) {
    const { id } = await boss.send('POST /so/save', {
      seen,
      customer_id: Number(customer.id.slice(2)),
      customer_name: '',
      order_date: '',
      deliver_date: '',
      items: [{ product_code: 'GJ', product_name: '果酱', unit, qty, price }],
      confirmed: true,
    })
    return id
  }
  const order_id = await order(10, '箱(24瓶)', 240)
  await boss.send('POST /so/to-wo', { order_id })
  const detail = () => boss.send(`GET /so/detail?id=${order_id}` as 'GET /so/detail')
  const [work] = (await detail()).wos
  await boss.send('POST /wo/finish', { seen: { done_qty: 0 }, wo_id: work!.id, good_qty: 10, bad_qty: 0 })
  const moved = { sku: 'GJ', fromWh: 'WH-02', toWh: dealer.id, toLoc: '', qty: 48, note: '' }
  const { no } = await boss.send('POST /wms/move/send', moved)
  await boss.send('POST /wms/move/receive', { no, seen: { qty: 48 } })

  const phone = await boss.open()
  await press(phone, '业务全链路')
  await press(phone, /^发货$/)
  await sees(phone, '经销商仓有 果酱 48 瓶')
  await tapInSheet(phone, '确认发货')
  await sees(phone, '已发货 ¥1,920，应收已生成')
  await press(phone, '知道了')
  await press(phone, /^发货$/)
  await tapInSheet(phone, '经销商仓')
  await tapInSheet(phone, '确认发货')
  await sees(phone, '已发货 ¥480，应收已生成')

  const [shipment] = await boss.send('GET /wms/sent?sku=GJ' as 'GET /wms/sent')
  const paper = { kind: '入库', sku: 'GJ', wh: 'WH-02', loc: '', rel: '', by: '' } as const
  await boss.send('POST /wms/doc/book', { ...paper, qty: 24, order: shipment!.no })
  await phone.reload()
  await press(phone, '业务全链路')
  await press(phone, '补发')
  await tapInSheet(phone, '补发')
  await sees(phone, '订单已重新打开')
  await press(phone, '转生产')
  expect((await detail()).items).toMatchObject([{ qty: 11, replaced: 1 }])
})

test('goods that a customer has ordered come into the store they are sold from, and what is made and not there is told', async () => {
  const seen = { newest: 0 }
  const owner = await newCompany(house, '顾明', 'metal')
  const { sku } = await owner.send('POST /mat/save', material({ name: '门锁', unit: '把' }))
  const { order_no } = await owner.send('POST /so/save', {
    seen,
    customer_id: 0,
    customer_name: '湖滨民宿',
    order_date: '',
    deliver_date: '',
    items: [{ product_code: sku, product_name: '门锁', unit: '把', qty: 100, price: 30 }],
  })
  const page = await owner.open('go=wms')
  await press(page, '多仓库管理')
  await press(page, '库存盘点')
  await page.getByLabel('门锁 实盘数量').fill('600')
  await press(page, '提交盘点单')
  await press(page, '盘到「成品仓」')
  await press(page, '确定')
  await sees(page, /盘点单已提交：\S+\s*成品仓/)
  await press(page, '知道了')
  await press(page, '通过')
  await press(page, '确定')
  await sees(page, '已通过，库存已调整')
  const { list } = await owner.send('GET /stock/list')
  expect(list).toMatchObject([
    { wh: '原料仓', qty: 0 },
    { wh: '成品仓', qty: 600 },
  ])

  await owner.send('POST /pur/vendor/save', newSupplier({ name: '金桥五金' }))
  const papers = await owner.open('go=wms')
  await tap(papers, '出入库管理')
  await tap(papers, '📥 入库单')
  await papers.getByLabel('物料').first().selectOption({ index: 1 })
  const store = papers.getByLabel('选择仓库').locator('option:checked')
  await expect.poll(() => store.innerText()).toBe('成品仓（WH-02）')
  // This supplier doesn't deliver them, so no goods are chosen any more.
  await papers.getByLabel('供应商').selectOption({ index: 1 })
  await sees(papers, '选择物料后显示')

  const plan = { rt: '', qty: 100, unit: '把', machine: '', team: '', plan: '', due: '' }
  const { no } = await owner.send('POST /prod/wo/save', { ...plan, seen, order: order_no })
  const paper = { kind: '入库', sku, wh: 'WH-01', qty: 1, loc: '', rel: '', by: '' } as const
  await owner.send('POST /wms/doc/book', paper)
  await owner.send('POST /prod/wo/pick', { no, sku, wh: 'WH-01', qty: 1, by: '', seen })
  await owner.send('POST /prod/wo/report', { no, qty: 30, seen: { done: 0, bad: 0 } })
  await page.reload()
  await press(page, '业务全链路')
  await press(page, '详情')
  await sees(page, '产 0 / 发 0 把 · 已完工未入库 30')
  const desk = await owner.open('go=erp', { size: 'desktop' })
  await desk.getByText(order_no).first().click()
  await sees(desk, '其中已入库')
})
