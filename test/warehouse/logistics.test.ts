/*
 * Drives the logistics screens and the stock batches: recording a carrier, comparing freight,
 * following a shipment until it is signed for, and receiving and issuing goods by batch. The first
 * test starts with an empty company, while the others sign in to the house's own data. The local
 * helpers press the first button whose name contains a text and fill the last field with exactly
 * the given label. Two tests put two users side by side, to check edits that collide and what each
 * role may see.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { agree, openHouse, sees, signIn } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const tap = (page: Page, name: string) => page.getByRole('button', { name }).first().click()
/**
 * The label has to match exactly, since a shorter one such as 数量 is also a part of 出库数量.
 */
const type = (page: Page, label: string, text: string) =>
  page.getByLabel(label, { exact: true }).last().fill(text)

async function openLogistics(page: Page) {
  await page.goto(`${house.address}local.html?go=wms`)
  await tap(page, '物流管理')
  await sees(page, '物流商档案 · 车型')
}

test('a new company gets from nothing to a signed shipment', async () => {
  const owner = await newCompany(house)
  const page = await owner.open('go=wms')
  await tap(page, '物流管理')
  await sees(page, '还没有物流商')
  await tap(page, '录入物流商')
  await type(page, '名称', '顺风车队')
  await type(page, '核定载重(吨)', '18吨')
  await type(page, '报价', '200-277 元/吨')
  await tap(page, '保存物流商')
  await sees(page, '载重18吨')

  await tap(page, '询价发货')
  await tap(page, '查询比价')
  // Nothing is compared until the weight is known.
  await sees(page, '请先填写重量')
  await type(page, '出发城市', '重庆')
  await type(page, '到达城市', '成都')
  await type(page, '重量kg', '3000')
  await tap(page, '查询比价')
  await sees(page, '约 329 km')
  await tap(page, '选它下单')
  // 3,000 kg are 3 tonnes. The middle of 200 and 277 is 238.5, and three times that is 715.5,
  // rounded to 716.
  expect(await page.getByLabel('运费（元）').inputValue()).toBe('716')
  await tap(page, '确认下单')
  await sees(page, '请至少填写一行商品明细')
  await tap(page, '知道了')
  await type(page, '品名', '纸箱')
  // Replaces the calculated 716. The comma must be understood, as the paper later shows a total of
  // ¥1,280.
  await type(page, '运费（元）', '1,280')

  // Without a network the form says so and keeps what was typed, which then goes out by itself.
  await page.context().setOffline(true)
  await tap(page, '确认下单')
  await sees(page, '网络错误')
  await page.context().setOffline(false)
  // Nothing is pressed after the network is back, so the order that arrives is the one kept by the
  // form. Its number ends in 001, as it is the company's first.
  await agree(page, /下单成功 · LG\d{6}001/)
  await sees(page, '共 1 单')

  // Each press moves the shipment on by one state, and the button is named after the current one.
  // The second step asks for the number of the waybill.
  await tap(page, '待接单，推进状态')
  await tap(page, '已接单，推进状态')
  await page.fill('dialog input', 'YD-7')
  await tap(page, '确定')
  await tap(page, '运输中，推进状态')
  await tap(page, '确定')
  await sees(page, '已签收')
  // A shipment that is signed for is finished and can't be moved on.
  await expect.poll(() => page.getByRole('button', { name: '推进状态' }).count()).toBe(0)
  await page.getByText('查看单据').click()
  await sees(page, '运费合计：¥1,280')
  // The newest state is on top.
  expect(await page.locator('.steps b').allInnerTexts()).toEqual(['已签收', '运输中', '已接单', '已下单'])

  // Replaced in the page so that the button prepares the paper without opening the browser's print
  // dialog.
  await page.evaluate(() => void (window.print = () => {}))
  await tap(page, '打印发货单')
  // Applies the styles for print, so that innerText returns what would be on the paper.
  await page.emulateMedia({ media: 'print' })
  const printed = await page.innerText('body')
  // [^]* also runs across line breaks, so this checks that the parts are there and in which order.
  expect(printed).toMatch(/发货单位\s*海棠[^]*YD-7[^]*序号\s*品名\s*规格[^]*纸箱[^]*签收日期/)
  expect(printed).not.toMatch('物流轨迹')
  await page.emulateMedia({ media: 'screen' })

  await page.goto(`${house.address}local.html?go=wms`)
  await sees(page, '1 单发货')
})

test("the device's copy stands in while the lists can't be reached, and a colleague's edit isn't overwritten", async () => {
  const [phone, desktop] = [await house.open(), await house.open({ size: 'desktop' })]
  await signIn(phone, 'manager')
  await signIn(desktop, 'admin')
  // Both open the same carrier before either saves, so the phone's form is out of date once the
  // desktop has saved.
  for (const page of [phone, desktop]) {
    await openLogistics(page)
    await tap(page, '编辑')
  }
  await type(desktop, '结算方式', '季结')
  await tap(desktop, '保存物流商')
  await sees(desktop, '已保存')
  await type(phone, '结算方式', '年结')
  await tap(phone, '保存物流商')
  // The later one to save is told which field has changed and to what, and what they typed stays
  // in the form.
  await sees(phone, '「结算方式」刚被其他人改为「季结」')
  expect(await phone.getByLabel('结算方式').inputValue()).toBe('年结')

  // The warehouse's home doesn't load carriers, so after this reload only the device has them.
  await phone.goto(`${house.address}local.html?go=wms`)
  await sees(phone, '2 单发货')
  // Cut off only after the home screen has loaded, so that it is the list of carriers that can't
  // be fetched.
  await phone.route('**/api/**', (route) => route.abort('connectionrefused'))
  await tap(phone, '物流管理')
  await sees(phone, '显示的是此前的数据')
  await sees(phone, '罗师傅')
})

test('the freight comparison follows the route and the weight', async () => {
  const page = await house.open()
  await signIn(page, 'staff')
  await page.goto(`${house.address}local.html?go=wms`)
  await tap(page, '物流查询比对')
  await sees(page, '省约 98%')
  await type(page, '到达地', '上海')
  await type(page, '重量（kg）', '12000kg')
  await tap(page, '比价')
  // Both filters apply to the same row: the one marked as cheapest has to be the railway, at the
  // price for this weight. The s flag lets the dot cross line breaks.
  await page
    .locator('.row', { hasText: '最便宜' })
    .filter({ hasText: /铁路.*¥4,080~4,488/s })
    .waitFor()
  await sees(page, '专线报价暂未采集')
})

test('batches are received and issued oldest first, with prices only for who may sees them', async () => {
  const [owner, worker] = [await house.open({ size: 'desktop' }), await house.open()]
  await signIn(owner, 'admin')
  await signIn(worker, 'staff')
  await worker.goto(`${house.address}local.html?fn=vInvBatch`)
  await tap(worker, '+ 入库')
  await type(worker, '物料 SKU', 'P-012')
  await type(worker, '数量', '6')
  await type(worker, '批次号（留空自动）', 'LOT-9')
  await tap(worker, '确认入库')
  await worker.locator('#content').getByText('LOT-9').first().waitFor()
  // Staff may receive goods but see neither prices nor the warning of low stock.
  expect(await worker.innerText('#content')).not.toMatch(/¥|低于安全库存/)

  await owner.goto(`${house.address}local.html?fn=vInvBatch`)
  await tap(owner, '出库')
  await type(owner, '物料 SKU', 'P-012')
  // One more than there is: 4 are left of older stock and 6 have just come in, which makes 10.
  await type(owner, '出库数量', '11')
  await tap(owner, '确认出库')
  await sees(owner, '批次库存不足')
  await type(owner, '出库数量', '5')
  await tap(owner, '确认出库')
  // The older 4 go first at 249.6, which is 998.40, then 1 of LOT-9 at 260. Together that is
  // 1,258.40, or 251.68 for each of the 5.
  await sees(owner, /成本 ¥1,258.40（均价 ¥251.68）[^]*扣 4 × ¥249.6[^]*LOT-9 扣 1 × ¥260/)
})
