/** A machine builder's accountant keeps a deposit apart from an older debt, and gives it back where the machine isn't built. */
import { expect, test } from 'vitest'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { material } from '../../server/testing/materials'
import { fill, openHouse, press, sees, tapInSheet } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const boss = await newCompany(house, '沈海棠', 'metal')
const accountant = await boss.hire('方立', '中层')
/**
 * Takes the permissions of the built-in accountant template, so the test follows that list when it
 * changes, and fails here if the template is renamed.
 */
const { p: perms } = ROLE_TEMPLATES.find(({ n }) => n === '会计')!
await boss.send('POST /perm/role/save', { id: 0, name: '会计', note: '', perms } as never)
/**
 * The id is looked up by name in the list of roles, because the role was saved with id 0 as a new
 * one.
 */
const [role] = (await boss.send('GET /perm/roles')).filter(({ name }) => name === '会计')
await boss.send('POST /perm/assign', { uid: accountant.id, roleId: role!.id })
await boss.send('POST /stock/perm/set', { user_id: accountant.id, see_price: 1 })

/**
 * Makes a customer and returns two ways to sell to them: order() leaves the goods unmade, and
 * deliver() takes a new order all the way out of the door.
 */
async function newCustomer(n: string) {
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const customer = await boss.send('POST /bizdata/customer/save', { ...blank, n })
  const order = (price: number) =>
    boss.send('POST /so/save', {
      seen: { newest: 0 },
      customer_id: Number(customer.id.slice(2)),
      customer_name: '',
      order_date: '',
      deliver_date: '',
      items: [{ product_code: '', product_name: '点胶机', unit: '台', qty: 1, price }],
    })
  // The order of the calls is fixed: the work order comes from the sales order, and the goods must
  // be finished before they can be sent. One item per order means that wos[0] is its only work
  // order.
  async function deliver(price: number) {
    const { id: order_id } = await order(price)
    await boss.send('POST /so/to-wo', { order_id })
    const { wos } = await boss.send(`GET /so/detail?id=${order_id}` as 'GET /so/detail')
    await boss.send('POST /wo/finish', { seen: { done_qty: 0 }, wo_id: wos[0]!.id, good_qty: 1, bad_qty: 0 })
    await boss.send('POST /so/deliver', { order_id, seen: { delivered: 0 } })
  }
  return { order, deliver }
}

test('a deposit waits for its machine, and goes back once that is given up', async () => {
  const { order, deliver } = await newCustomer('天工汽配')
  await deliver(120_000)
  // Ordered but not delivered, so it adds nothing to the ¥120,000 owed.
  const { order_no } = await order(800_000)

  const phone = await accountant.open('fn=vAR', { theme: 'dark' })
  await sees(phone, /S-\d+ · 应收 ¥120,000/)
  await press(phone, '回款登记')
  // One option for two orders: the delivered one isn't offered for a deposit.
  await expect.poll(() => phone.locator('datalist option').count()).toBe(1)
  const offered = await phone.locator('datalist option').getAttribute('value')
  expect(offered).toBe(`订单 ${order_no}`)
  // The order number in the note ties the money to that order, also with more words after it.
  await fill(phone, { '回款金额（元）': '100000', 说明: `${offered} 首款` })
  await press(phone, '确认登记')
  // The older debt stays whole. Without the tie, 100,000 could have been set against it and left
  // 20,000.
  await sees(phone, /当前应收 ¥120,000\s+预收款 ¥100,000/)
  await tapInSheet(phone, '知道了')

  const desk = await boss.open('fn=vChain', { size: 'desktop' })
  await desk.locator('.tab', { hasText: '销售订单' }).click()
  await press(desk, '结单')
  await tapInSheet(desk, '确定')
  // Closing the order leaves its deposit without a purpose, so the page asks what to do with the
  // money.
  await sees(desk, '付的钱还多 ¥100,000')
  await tapInSheet(desk, '退给客户')
  await sees(desk, '已结单')

  await phone.goto(`${house.address}local.html?fn=vAR`)
  await sees(phone, '待退给客户的预收款')
  await press(phone, '退款')
  await tapInSheet(phone, '确认')
  await sees(phone, '已登记退款 ¥100,000')
  // The deposit is gone and no refund is pending, while the debt is what it was before.
  expect(await boss.send('GET /ar/list')).toMatchObject({ advance: 0, refunds: [], sum: { bal: 120_000 } })

  // The bank has sent less.
  await desk.goto(`${house.address}local.html?go=erp`)
  await press(desk, '成品销售')
  // Undoing a refund asks what was really paid back, so a refund can be corrected instead of
  // removed.
  const correct = async (paidBack: string) => {
    await desk
      .getByRole('row', { name: /退款 R-/ })
      .getByRole('button', { name: '撤销' })
      .click()
    await desk.getByLabel('实际退了多少元').fill(paidBack)
    await tapInSheet(desk, '确定')
  }
  await correct('900000')
  // The limit is the deposit as it stood then, not the zero that is left of it now.
  await sees(desk, '当时最多可退 ¥100,000')
  await correct('90000')
  await sees(desk, '已更正为 ¥90,000')
  // 100,000 − 90,000 = 10,000 is the customer's deposit again.
  expect(await boss.send('GET /ar/list')).toMatchObject({ advance: 10_000, sum: { bal: 120_000 } })
})

test('one invoice for the month is for all deliveries, also for the last one, and what never comes is written off', async () => {
  const { deliver } = await newCustomer('佳美门窗')
  for (const price of [1130, 2260]) await deliver(price)
  const desk = await boss.open('go=erp', { size: 'desktop' })
  await press(desk, '成品销售')
  await press(desk, '发票管理')
  await sees(desk, /已发货未开票（\d）/)
  await press(desk, '＋ 新增开票')
  await desk.getByLabel('客户').selectOption({ label: '佳美门窗' })
  // The customer's orders arrive after the choice above. Options of a closed list don't count as
  // visible, so this waits for attached.
  await desk.getByLabel('订单').locator('option', { hasText: '2,260' }).waitFor({ state: 'attached' })
  await desk.getByLabel('订单').selectOption({ label: '不关联订单' })
  await fill(desk, { '不含税金额（元）': '4000' })
  await press(desk, '保存开票申请')
  // 4,000 × 1.13 = 4,520 with tax, against 1,130 + 2,260 = 3,390 delivered. The 1,130 left over
  // needs a purpose.
  await sees(desk, '这张发票多 ¥1,130')
  await tapInSheet(desk, '接下来要发的货')
  await sees(desk, /用于 .*SO-.*待发的货/)
  await tapInSheet(desk, '知道了')
  await deliver(1130)
  // The last delivery equals what was invoiced ahead, so nothing of this customer's is left to
  // invoice.
  expect((await boss.send('GET /sales/uninvoiced')).filter(({ cus }) => cus === '佳美门窗')).toEqual([])

  const phone = await accountant.open('fn=vAR')
  await press(phone, '收款')
  // Written off through the account field: the bill is settled without any money coming in.
  await phone.getByLabel('收款账户').selectOption('坏账核销')
  await tapInSheet(phone, '确认')
  await sees(phone, '已结清')
  await press(phone, '+ 应收单')
  // This customer has no record of their own; a bill entered by hand takes any name.
  await fill(phone, { 客户: '路过的客人', 应收金额: '700', 开单日: '2026-12-28' })
  await tapInSheet(phone, '保存')
  await press(phone, '返回费控中心')
  await press(phone, /数据体检/)
  await sees(phone, '手工新增的应收 路过的客人 700.00 还没有记账')
  await press(phone, '补记凭证')
  await tapInSheet(phone, '确定')
  await sees(phone, '已补记 1 笔应收')
})

test('goods that left without an order wait for their own bill, whatever else is billed of the same amount', async () => {
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party } = await boss.send('POST /bizdata/customer/save', { ...blank, n: '北岸机械' })
  const { sku } = await boss.send('POST /mat/save', material({ name: '配电箱', unit: '台', price: 0 }))
  const paper = { kind: '入库', sku, qty: 10, wh: 'WH-02', loc: '', rel: '', by: '', order: '' } as const
  await boss.send('POST /wms/doc/book', paper)
  // Two deliveries without an order, worth 700 and 200. The 10 taken in above cover both.
  for (const qtyN of [7, 2]) {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 台`, amount: qtyN * 100 }
    const sent = { party, order: '', ...goods, carrier: '', st: '已发货', seen: { newest: 0 } } as const
    await boss.send('POST /sales/shipment/save', sent)
  }
  const phone = await accountant.open('fn=vAR', { theme: 'dark' })
  await sees(phone, '已发货，还没有登记应收')
  await press(phone, '+ 应收单')
  await fill(phone, { 客户: '北岸机械', 应收金额: '700' })
  const goods = phone.locator('dialog .chip', { hasText: '7 台' })
  // The same amount ticks the 7 units by itself, once it has been typed. The click then unties
  // them, so this bill of 700 is for something else.
  await expect.poll(() => goods.locator('input').isChecked()).toBe(true)
  await goods.click()
  await tapInSheet(phone, '保存')
  await sees(phone, '已保存')

  const desk = await accountant.open('fn=vAR', { size: 'desktop' })
  await press(desk, '登记应收')
  // Both deliveries are still unbilled, 900 together. Billing 880 leaves 20, and the page asks
  // whether that will follow.
  await fill(desk, { 应收金额: '880' })
  await tapInSheet(desk, '保存')
  await sees(desk, '余下的以后再登记吗')
  await tapInSheet(desk, '不再收')
  await sees(desk, '已保存')
  // Empty, because the 20 were given up; otherwise they would go on waiting here.
  expect(await boss.send('GET /fin/unbilled')).toEqual([])
})
