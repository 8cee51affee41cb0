/** A newly registered company is led through the wizard, costs a product on trial, and reports a segment. */
import { expect, test } from 'vitest'
import { openHouse, press, sees } from '../browser'
import { newCompany } from '../company'
import { entrust } from '../purchasing/steps'
import { material } from '../../server/testing/materials'

const house = await openHouse()
const boss = await newCompany(house)

test('the wizard leaves a store, a linked screen and who only looks at finance alone', async () => {
  const looker = await boss.hire('顾明', '中层')
  await entrust(boss, looker, '只看', ['fin.view'])
  const store = await newCompany(house, '林芳', 'shop')
  // Each row is who opens the page, the link, and a text that must appear where the wizard would
  // otherwise stand.
  for (const [person, link, title] of [
    [store, '', '门店工作台'],
    [boss, 'go=cost', '预算 · 报销 · 费用分析'],
    [looker, '', '费控中心'],
  ] as const) {
    // The next test opens its page with the same option and does meet the wizard, so its absence
    // here says something about the person or the link.
    const page = await person.open(link, { setsUpCosting: true })
    // Recognises the request for the costing settings by the end of its address.
    const isAsked = (request: { url(): string }) => request.url().endsWith('/cost/config')
    // Who only looks isn't asked whether costing is set up.
    const asked = person === looker ? undefined : page.waitForEvent('requestfinished', isAsked)
    // The page is loaded again because the request of the first load may have gone by before the
    // wait was set up.
    await page.goto(`${house.address}local.html?${link}`)
    await asked
    // `count` below does not wait, so a wizard that opens late would be missed unless the page has
    // settled first.
    await page.waitForLoadState('networkidle')
    await sees(page, title)
    expect(await page.getByText('第 1 / 6 步').count(), title).toBe(0)
    await page.close()
  }
})

test('from the wizard to a segment that waits for its inspection', async () => {
  const page = await boss.open('', { setsUpCosting: true })
  await sees(page, '第 1 / 6 步')
  await page.getByRole('radio', { name: /印刷包装/ }).click()
  // Stops at step 5, where the line's name is asked for; the sixth step is reached after that name
  // is accepted.
  for (const step of [2, 3, 4, 5]) {
    await press(page, '下一步')
    await sees(page, `第 ${step} / 6 步`)
  }
  // A name of one space counts as empty and holds the wizard at this step.
  await page.getByLabel('产线名称').fill(' ')
  await press(page, '下一步')
  await sees(page, '产线名称必填')
  await page.getByLabel('产线名称').fill('一号线')
  await press(page, '下一步')
  await press(page, '删除糊盒')
  await sees(page, '共 9 道工序 · 4 段')
  // The first attempt is cut off and the second goes through, so the wizard has to keep its
  // entries after a network error.
  await page.route('**/cost/wizard/done', (route) => route.abort(), { times: 1 })
  await press(page, '完成并创建')
  await sees(page, '网络错误')
  await press(page, '完成并创建')
  await sees(page, '初始化完成 · 已建 9 道工序')
  await page.waitForSelector('.tiles')

  const { sku } = await boss.send('POST /mat/save', material({ name: '铜版纸', cat: '纸张', unit: '令' }))
  await page.goto(`${house.address}local.html?fn=vCostSheet`)
  await press(page, 'BOM 维护')
  // The second line names an unknown material and gives no number as its quantity. The good line
  // is imported and the bad one stays in the box to be corrected.
  await page.getByLabel('一行一条物料').fill(`P1,画册,${sku},0.5,4\nP1,画册,M9,很多`)
  await press(page, '导入 BOM')
  await sees(page, '铜版纸 ×0.5 损耗4%')
  expect(await page.getByLabel('一行一条物料').inputValue()).toBe('P1,画册,M9,很多')
  await press(page, '关闭')
  await press(page, '试算产品成本')
  await press(page, '开始试算')
  // 100 pieces × 0.5 make 50 reams, and 4% loss makes 52.
  await sees(page, '铜版纸 ×52令')
  await press(page, '保存成本单')
  await sees(page, 'P1 · 数量 100')

  await press(page, /成本核算配置/)
  await page.getByLabel('电价').fill('1.2')
  // Differs from what the trade recommends, so the saved settings must carry the notice awaited
  // below.
  await page.getByRole('radio', { name: /按产量分摊/ }).click()
  await press(page, '保存配置')
  await sees(page, '⚠ 已自定义（行业推荐：按机时分摊）')

  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const customer = await boss.send('POST /bizdata/customer/save', { ...blank, n: '北岸茶业', credit: 1e6 })
  // 3000 pieces at 9 come to 27,000, well within the customer's credit of a million.
  const { id: order_id } = await boss.send('POST /so/save', {
    customer_id: Number(customer.id.slice(2)),
    customer_name: '',
    order_date: '',
    deliver_date: '',
    items: [{ product_code: 'P1', product_name: '画册', unit: '本', qty: 3000, price: 9 }],
    seen: { newest: 0 },
  })
  await boss.send('POST /so/to-wo', { order_id })
  await press(page, '返回成本核算')
  await press(page, /工单成本核算/)
  await press(page, '全部重算')
  await sees(page, '已核算 1 个工单')
  await press(page, /^MO-/)
  await sees(page, '总成本 / 单位成本')
  await press(page, '查看工序流转（5 道纯消耗）')
  await press(page, '段末报工（开料）')
  await press(page, '提交报工')
  await sees(page, '段1 报工完成 · 耗电 5kWh · 段成本 ¥34')
  await sees(page, '去质检（3000）')

  await press(page, '去质检')
  await press(page, /^QC-.*段1 备料/)
  await press(page, '提交检验结果')
  await sees(page, '检验完成：合格')
  // Back to the work order, where the passed inspection must have released the 3000 for the next
  // segment.
  await page.goBack()
  await sees(page, '已放行 3000 本')
  await press(page, '段末报工（烘干定型）')
  // Hours and metres are tied both ways. 2.5 hours give 13,500 m, or 5,400 m an hour, and 13,500 ÷
  // 0.338 rounds down to 39,940 pieces.
  await page.getByLabel('开机时长').fill('2.5')
  await sees(page, '走料 13500 m ÷ 0.338 m/本 ≈ 39940 本')
  // Typing the metres works the hours out in return: 1000 ÷ 5,400 is 0.19 hours, and 1000 ÷ 0.338
  // rounds down to 2,958 pieces.
  await page.getByLabel('走料米数').fill('1000')
  await sees(page, '≈ 2958 本 · 用时 0.19 h')
  await page.getByLabel('合格件数').fill('2950')
  await press(page, '提交报工')
  await sees(page, '段2 报工完成 · 1000m · 耗电 13.11kWh')
  await sees(page, '去质检（2950）')
})
