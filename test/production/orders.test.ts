/*
 * Checks how work orders, stock and the wall screen behave when several devices or windows act at
 * once, or when the network or the session fails. atProduction signs a page in and waits until the
 * production screen is up. Two of the tests then send competing forms that were opened on the same
 * state, and compare what each page says afterwards. The shared house comes with records that the
 * tests count on, such as WO-2205 being the next free number, while the planner's test starts with
 * an empty company.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { agree, openHouse, signIn, tap } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

const tapInRow = (page: Page, text: string | RegExp, name: string) =>
  page.getByRole('row', { name: text }).getByRole('button', { name, exact: true }).click()
const sees = (page: Page, text: string | RegExp) => page.locator('#content').getByText(text).first().waitFor()

async function answer(page: Page, question: string, text: string) {
  // The question serves twice: as the label of the field and as the text of the dialog that agree
  // confirms.
  await page.getByLabel(question).fill(text)
  await agree(page, question)
}

async function atProduction(role: 'admin' | 'manager' | 'staff', size: 'phone' | 'desktop' = 'phone') {
  const page = await house.open({ size })
  await signIn(page, role)
  await page.goto(`${house.address}local.html?go=mes`)
  await sees(page, 'MES 生产执行')
  return page
}

test('a work order runs from its dispatch to one receipt, on three devices, and its trace shows the steps', async () => {
  const office = await atProduction('admin', 'desktop')
  await office.goto(`${house.address}local.html?go=erp`)
  await office.getByRole('row', { name: '礼盒春联套装' }).click()
  await tap(office, '📋 派工安排生产')
  expect(await office.getByLabel('计划生产数量').inputValue()).toBe('15000')
  await office.getByLabel('计划生产数量').fill('5000')
  await tap(office, '确认派工')
  await agree(office, /WO-2205[^]*计划：5,000/)
  await tapInRow(office, 'WO-2205', '工序')
  await office.getByLabel('负责人').selectOption({ label: '李小满' })
  await tap(office, '＋ 添加工序')
  await agree(office, '第 1 道：印刷')
  await office.getByLabel('工序名称').selectOption({ label: '包装' })
  await tap(office, '＋ 添加工序')
  await agree(office, '第 2 道：包装')
  await tapInRow(office, '印刷', '开工')
  await agree(office, '工序已开工')
  // This report counts for the printing step alone. The total of the whole order starts at zero
  // below, where 3,000 makes 60% of 5,000.
  await tapInRow(office, '印刷', '报工')
  await answer(office, '本次完成数量（计划 5000，已完成 0）', '5000')
  await agree(office, /已达计划量[^]*下一道：包装/)

  const [first, second] = [await atProduction('staff'), await atProduction('manager')]
  await sees(first, '仅显示【后道车间】机台与工单（#03 / #04）')
  expect(await first.locator('#content').getByText('生产排程').count()).toBe(0)
  await tap(first, '生产工单管理')
  await tapInRow(first, 'WO-2205', '领料')
  await first.getByLabel('领用物料').selectOption({ label: '铜版纸 250g（原料仓 · 现 86 卷）' })
  await first.getByLabel('领用数量').fill('20')
  await sees(first, '现有 86 卷（安全线 40）')
  await tap(first, '确认领料')
  await agree(first, '库存剩余 66')

  await tap(second, '生产工单管理')
  // Both forms are open before either is sent, so the second device doesn't yet know of the 3,000
  // when it reports its 2,000.
  for (const page of [first, second]) await tapInRow(page, 'WO-2205', '报工')
  await first.getByLabel('本次完成数量').fill('3000')
  await first.context().setOffline(true)
  await tap(first, '提交报工')
  await agree(first, '网络错误')
  await first.context().setOffline(false)
  await first.getByText('累计 3,000 / 5,000（60%）').waitFor()
  await second.getByLabel('本次完成数量').fill('2000')
  await tap(second, '提交报工')
  const question = second.getByRole('dialog').filter({ hasText: '李小满 已报过 整单报工 3,000套' })
  // Answering that this is another quantity, not the same one again, adds 2,000 to 3,000 and
  // completes the order.
  await question.getByRole('button', { name: '另外' }).click()
  await agree(second, '工单已完工')
  // This message has been waiting on the first device since its report went through.
  await agree(first, '报工成功')

  // The same race for the receipt: the first books all 5,000, and the second is refused with 0
  // left. Its form keeps the place typed in but drops its quantity to what remains.
  for (const page of [first, second]) await tapInRow(page, 'WO-2205', '成品入库')
  await tap(first, '确认入库')
  await agree(first, '成品·礼盒春联套装 5000 套')
  await second.getByLabel('库位 / 堆位').fill('C-09')
  await tap(second, '确认入库')
  await agree(second, '该工单已入库')
  await sees(second, '5,000 套，余 0 套')
  expect(await second.getByLabel('库位 / 堆位').inputValue()).toBe('C-09')
  expect(await second.getByLabel('入库数量').inputValue()).toBe('0')
  const ways = first.getByRole('row', { name: /WO-2205.*已入库/ }).getByRole('button')
  // allInnerTexts() doesn't wait, so the row has to have reached its new state first.
  await ways.first().waitFor()
  expect(await ways.allInnerTexts()).toEqual(['工序'])

  await tap(office, '返回工单')
  await tapInRow(office, /WO-2205.*已入库/, '成本')
  await tap(office, '设置')
  await office.getByLabel('实际工时').fill('12')
  await tap(office, '保存')
  await agree(office, '工序成本 ¥1,260')
  await sees(office, '¥52,580（85%）')
  await tap(office, '返回工序')
  await tap(office, '返回工单')
  await tap(office, '质量追溯')
  // C-01 is the place that the first device left as it was. The refused receipt named C-09.
  for (const step of [
    '百家福连锁超市',
    '1.印刷(已完成 100%) → 2.包装(已完成 100%)',
    '铜版纸 250g 20卷',
    '铜版纸 250g 合格率 99%',
    /W-\d+ · 成品·礼盒春联套装 5,000套 · C-01/,
  ])
    await sees(office, step)
  await office.goto(`${house.address}local.html?go=mes`)
  await tap(office, '全链路追溯')
  await sees(office, '已完成 5,000')
  await office.getByLabel('选择工单').selectOption({ label: 'WO-2201 · 大红春联 28cm' })
  await sees(office, '领料 ✓ ｜ 报工 ✓')
  await office.getByLabel('选择工单').selectOption({ label: 'WO-2202 · 烫金福字 35cm' })
  for (const step of [/SP-\d+-002 ｜ .* \+1,300/, /ASM-\d+-001 ｜ 500/, '半成品 ✓ ｜ 组装 ✓'])
    await sees(office, step)
})

test('the wall screen goes on without a network, doesn’t grow, and gives the bars back', async () => {
  const page = await atProduction('manager', 'desktop')
  // The page starts anew, so that all its timers run by this clock.
  await page.clock.install()
  await page.goto(`${house.address}local.html?go=mes`)
  await tap(page, '生产工单管理')
  await tap(page, '全厂生产看板')
  await tap(page, '大屏模式')
  await page.locator('#side').waitFor({ state: 'hidden' })
  const elements = () => page.locator('#content *').count()
  const atFirst = await elements()
  // Ending on a restored network makes the final count comparable with the first, as the notice of
  // the lost connection is gone again. 06:00 means six minutes.
  for (const isOffline of [true, false, true, false]) {
    await (isOffline ? page.route('**/api/**', (route) => route.abort()) : page.unroute('**/api/**'))
    await page.clock.fastForward('06:00')
    await page.getByText('连接中断').waitFor({ state: isOffline ? 'visible' : 'detached' })
  }
  expect(await elements()).toBe(atFirst)

  await page.goBack()
  await page.locator('#side').waitFor()
  await sees(page, '全厂生产看板')
  // Recording starts only once the board has been left. If its timer survived, the minute below
  // would bring one of its requests.
  const asked: string[] = []
  page.on('request', (request) => asked.push(request.url()))
  await page.clock.fastForward('01:00')
  await tap(page, '产线管理')
  await tap(page, '排程甘特图')
  await sees(page, '排程明细')
  expect(asked.filter((url) => url.includes('/prod/wos?newest=12'))).toEqual([])

  // The board outlasts the time after which an idle session ends, but nobody gets past it afterwards.
  await tap(page, 'WO-220')
  await tap(page, '全厂生产看板')
  await tap(page, '大屏模式')
  await page.locator('#side').waitFor({ state: 'hidden' })
  // Passers-by touch it, which is nobody's work.
  for (let touches = 0; touches < 2; touches++) {
    // Two touches 20 minutes apart must not count as activity. The other window of the same
    // context then meets the login, although the board itself still runs.
    await page.clock.fastForward('20:00')
    await page.getByText('产线状态').click()
  }
  const otherWindow = await page.context().newPage()
  await otherWindow.goto(`${house.address}local.html`)
  await otherWindow.locator('#loginBtn').waitFor()
  await otherWindow.close()
  // Set up before the clock moves, or a quick answer could pass unnoticed.
  const answered = page.waitForResponse((response) => response.url().includes('/prod/wos') && response.ok())
  await page.clock.fastForward('24:00:00')
  await answered
  await sees(page, '产线状态')
  await tap(page, '退出大屏')
  await page.getByText('为保障安全已自动退出登录').waitFor()
})

test('a new company sees nothing invented, and its planner gets from a material to shipped goods', async () => {
  const page = await (await newCompany(house)).open('go=mes')
  await sees(page, '暂无在产工单')
  expect(await page.locator('#content').innerText()).not.toMatch(/MO-2411|318|达成率/)

  await tap(page, '物料库存')
  await tap(page, '＋ 新增物料')
  // The angle brackets have to come out as text, not as markup: the same name is chosen from a
  // list below.
  await page.getByLabel('物料名称').fill('牛皮纸 <120g>')
  await page.getByLabel('期初库存').fill('100.9')
  await page.getByRole('button', { name: '新增', exact: true }).click()
  await sees(page, '库存 100.9 令')
  await page.goBack()
  await tap(page, '生产排程')
  await tap(page, '＋ 新建工单')
  await page.getByLabel('产品名称').fill('纸袋坯')
  await page.getByLabel('数量').fill('80')
  await page.getByLabel('交期').fill('12-10')
  await page.getByLabel('关联物料').selectOption({ label: '牛皮纸 <120g>' })
  await page.getByLabel('产出类型').selectOption({ label: '半成品' })
  await page.getByRole('button', { name: '创建工单' }).click()
  await tap(page, '开始生产')
  await tap(page, '完成报工')
  await page.getByLabel('已完成数量（总 80）').fill('80')
  await page.getByRole('button', { name: '保存报工' }).click()
  await sees(page, '已结束')

  await page.goto(`${house.address}local.html?go=mes`)
  await tap(page, '半成品仓')
  await tap(page, '组装为成品')
  // 50 of the 80 are used up, which leaves 30 and makes 50 finished goods, all of them shipped at
  // the end.
  await answer(page, '消耗半成品数量（当前 80）', '50')
  await answer(page, '组装成品名称', '纸袋')
  await sees(page, '30 件')
  await tap(page, '返回')
  await tap(page, '成品库存')
  await tap(page, '出库')
  await answer(page, '出库数量（当前 50）', '50')
  await sees(page, '暂无成品')
})

test('two windows of one browser take from the same stock, which counts both', async () => {
  const first = await atProduction('manager', 'desktop')
  // A page of the same context shares the sign-in, so no second signIn is needed.
  const second = await first.context().newPage()
  await second.goto(`${house.address}local.html?go=mes`)
  const windows = [first, second] as const
  for (const page of windows) {
    await tap(page, '物料库存')
    await tap(page, '− 出库')
  }
  // Both sheets were opened while 120 lay there.
  for (const [page, qty] of [
    [first, '10'],
    [second, '20'],
  ] as const) {
    // A window that wrote back its own 120 less its own quantity would leave 110 or 100. Both
    // issues together have to give 90.
    await page.getByLabel('数量（当前 120 令）').fill(qty)
    await page.getByRole('button', { name: '确认出库' }).click()
  }
  // The first window shows it without a tap.
  for (const page of windows) {
    await sees(page, '库存 90 令')
    expect(await page.getByText('铜版纸 157g · 出库').count()).toBe(2)
  }
})
