/*
 * Builds up a factory through its own forms, from workshop and line to routing, dispatch and
 * report, and opens single tools directly by their links. stepCard and fill find their fields by
 * visible headings and labels, and answer deals with the dialog that holds a given text. In the
 * first test a planner and a foreman work in two sessions: what the planner saves decides what the
 * foreman can report, and that report must come back in the planner's totals.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, sees, signIn, tap } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

/**
 * Numbers follow the present order of the steps, so once a step is deleted the same number may
 * mean another card.
 */
const stepCard = (page: Page, number: number) =>
  page.locator('.card').filter({ has: page.getByRole('heading', { name: `工序 ${number}` }) })

async function fill(within: Page | Locator, values: Record<string, string>) {
  // Labels match by substring, and first() takes the earliest field where several fit.
  for (const [label, value] of Object.entries(values)) await within.getByLabel(label).first().fill(value)
}

/** Reads the dialog that holds the text, and taps one of its buttons. */
function answer(page: Page, text: string, name = '知道了') {
  return page.getByRole('dialog').filter({ hasText: text }).getByRole('button', { name }).click()
}

test('a new company gets from nothing to a routing, a dispatch and a foreman’s report', async () => {
  const owner = await newCompany(house)
  const foreman = await owner.hire('何小川', '中层')

  const planner = await owner.open('go=mes', { size: 'desktop' })
  await tap(planner, '车间产线配置')
  await tap(planner, '＋ 新增车间')
  await fill(planner, { 车间名称: '一车间' })
  await tap(planner, '保存')
  await tap(planner, '＋ 新增生产线')
  await fill(planner, { 产线名称: '装配线 <A>', 负责人: '何小川' })
  await tap(planner, '保存')
  await tap(planner, '配置工序')
  await fill(planner, { 新增工序: '下料' })
  await tap(planner, '＋ 加工序')
  await planner.getByLabel('速度', { exact: true }).fill('500')
  await tap(planner, '保存工序与速度')
  // 500 an hour for 8 hours.
  await sees(planner, '日产能 4,000 件（瓶颈工序×8h）')

  await tap(planner, '返回 MES 生产')
  await tap(planner, '工艺路线')
  await tap(planner, '＋ 新增工艺路线')
  await fill(planner, { 产品名称: '机箱' })
  for (const [at, name] of ['试切', '下料', '装配'].entries()) {
    await tap(planner, '＋ 增加工序')
    await fill(stepCard(planner, at + 1), { 工序名: name, 耗材清单: '钢板,12,张', '单价/时薪': '0.5' })
  }
  await stepCard(planner, 3).getByRole('button', { name: '产成品' }).click()
  await tap(planner, '保存工艺路线')
  await sees(planner, '第 3 道工序产出半成品/成品，请填写产出名称')
  await fill(stepCard(planner, 3), { 产出名称: '机箱', 产出数量: '9900' })
  await tap(planner, '保存工艺路线')
  // 9,900 shown as 99.0% means a routing base of 10,000.
  await sees(planner, '99.0%')

  await tap(planner, '机箱')
  await tap(planner, '编辑工艺')
  // Without the trial cut, 下料 becomes step 1 and 装配 step 2, which the dispatch below relies on.
  await stepCard(planner, 1).getByRole('button', { name: '删除' }).click()
  await tap(planner, '保存工艺路线')
  await sees(planner, 'RT-01 · 2 道工序')

  await tap(planner, '返回 MES 生产')
  await tap(planner, '生产线派工')
  await tap(planner, '＋ 新建派工单')
  await fill(planner, { 派工数量: '1000' })
  // The tap takes 装配 out of the dispatch, as the confirmation lists 下料 alone. The foreman is a
  // member without being chosen here, having been entered as head of the line.
  await tap(planner, '2. 装配')
  await tap(planner, '确认派工')
  await answer(planner, '工序：下料\n人员 1 人：何小川')

  const phone = await foreman.open('go=mes')
  await tap(phone, '生产线派工')
  // The screen before has a chip of the line's name.
  await sees(phone, '＋ 新建派工单')
  await tap(phone, '装配线 <A>')
  await tap(phone, '📋 工序报工')
  await fill(phone, { 本次完成数量: '600' })
  // The report arrives but its answer is lost. Sent again, it counts once.
  await phone.route('**/line/dispatch/report', (route) => route.fetch().then(() => route.abort()), {
    times: 1,
  })
  await tap(phone, '提交报工')
  await sees(phone, '网络错误')
  // The form still holds the 600, which at 0.5 pays ¥300. Counted twice, it would show as 1,200
  // and as two entries in the planner's totals.
  await tap(phone, '提交报工')
  await sees(phone, '报工 下料 +600 ｜ 工资 ¥300（计件）')

  await tap(planner, '返回生产线')
  await sees(planner, '机箱 ｜ 600/1,000')
  await tap(planner, '返回 MES 生产')
  await tap(planner, '报工汇总')
  await planner.getByRole('row', { name: '何小川 1 笔 ¥300' }).waitFor()
})

test('a step’s report names what it took and what was short, and a board takes a report', async () => {
  const page = await house.open()
  await signIn(page, 'manager')
  await page.goto(`${house.address}local.html?go=mes`)
  await tap(page, '工艺路线')
  await tap(page, '大红春联 28cm')
  await tap(page, '按工序报工')
  await page.getByLabel('工序').selectOption({ label: '3. 烫金（计件）' })
  await fill(page, { 完成数量: '50000' })
  // 50,000 × 97% = 48,500.
  await sees(page, '良率 97% → 产出 48,500 副')
  // Each step has work orders of its own.
  await page
    .getByLabel('关联工单')
    .locator('option', { hasText: /已报 [1-9]/ })
    .waitFor({ state: 'attached' })
  // Options of a closed select aren't visible, hence the wait for attached above.
  await tap(page, '提交报工')
  await answer(page, '是同一批吗', '另外')
  // 15 rolls are needed and 8 are there. What is there gets taken, the other 7 are named as short,
  // and the step's report still stands.
  await answer(page, '已扣线边仓：烫金箔 金色 8卷\n线边仓不足，未扣：烫金箔 金色 7卷')
  await sees(page, '工序报工记录（4）')

  await page.goto(`${house.address}local.html?fn=vGoldReport`)
  await tap(page, '报工')
  await fill(page, { 良品数: '95', 不良数: '5' })
  await answer(page, 'WO-2202', '提交报工')
  await sees(page, '温度180℃ · 压力0.4MPa')
  await sees(page, '50,095')
})

test('the tree, the library and the calculators open cold by their links', async () => {
  const owner = await newCompany(house)
  const page = await owner.open('fn=vFactories')
  for (const word of ['工厂', '车间', '产线']) {
    await tap(page, `＋ 添加${word}`)
    await fill(page, { [`${word}名称`]: `甲${word}` })
    await answer(page, `添加${word}`, '保存')
  }
  await tap(page, '甲产线')
  await tap(page, '套行业')
  await answer(page, '选行业', '通用制造业')
  await tap(page, '编辑')
  // 2 units at ¥5 give the ¥10 a piece below.
  await fill(page, { 投入数量: '2', 材料单价: '5' })
  await answer(page, '编辑工序', '保存')
  await sees(page, '单件总成本 ¥10')

  await page.goto(`${house.address}local.html?fn=vIndRouting`)
  await tap(page, '＋ 添加工序')
  await page.getByLabel('计薪方式').selectOption({ label: '计时' })
  await fill(page, { 工序名称: '巡检' })
  await answer(page, '添加工序', '保存')
  await sees(page, '计时 · 未设工价')
  await tap(page, '批量设工价')
  await fill(page, { '巡检/件': '25' })
  await answer(page, '批量设置工价', '保存全部')
  await sees(page, '计时 · ¥25/件')

  await page.goto(`${house.address}local.html?go=plate`)
  // Zero is a real value here. It has to survive saving and reloading instead of falling back to a
  // default.
  await fill(page, { '加放%': '0' })
  await tap(page, '计算拼版')
  await tap(page, '保存方案')
  await answer(page, '方案名称', '确定')
  await answer(page, '已保存')
  await page.goto(`${house.address}local.html?go=plate`)
  await tap(page, '拼版方案')
  await sees(page, '总用纸：180 张')
  expect(await page.getByLabel('加放%').inputValue()).toBe('0')

  await page.goto(`${house.address}local.html`)
  await tap(page, '首件确认')
  await answer(page, '首件确认', '开始计算')
  await sees(page, '✅ 合格')

  // On a slow network the sheet still rises over the workbench.
  await page.route('**/sheets-*.js', (route) =>
    page.waitForSelector('#content [role="status"]').then(() => route.continue()),
  )
  await page.goto(`${house.address}local.html?fn=vScrap`)
  await answer(page, '水口料核算', '开始计算')
  await sees(page, '¥0.2791')
  // The page under the sheet has to be drawn as well, although the link names the sheet alone.
  await page.waitForSelector('#content .page')
})
