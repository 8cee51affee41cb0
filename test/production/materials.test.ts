/*
 * Drives the production and stock pages through browser sessions and checks that materials and
 * semi-finished goods are booked once and in the right amounts. Most steps go by the words a user
 * reads, so the Chinese texts are part of the expectations. Stock that one test books in the
 * shared house stays booked for the next. The test with a company of its own first creates its
 * records through owner.send. atProduction leaves a page on the production screen, from which
 * toLineSide goes on.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { agree, openHouse, sees, signIn, tap } from '../browser'
import { newCompany } from '../company'
import { material } from '../../server/testing/materials'

const house = await openHouse()

async function atProduction(role: 'admin' | 'manager' | 'staff', industry = 'print') {
  const page = await house.open()
  await signIn(page, role)
  // An init script runs before the page's own scripts at each later navigation, so the app finds
  // the industry already set when goto loads it.
  await page.addInitScript((industry) => localStorage.setItem('ly_industry', industry), industry)
  await page.goto(`${house.address}local.html?go=mes`)
  return page
}

async function toLineSide(page: Page) {
  await tap(page, '生产工单管理')
  await tap(page, '线边仓作业')
}

test('a stale device tries to consume 100 of the 75 that remain, is refused, and keeps its form', async () => {
  const [first, stale] = [await atProduction('staff'), await atProduction('manager')]
  await toLineSide(first)
  await tap(first, '录入半成品产出')
  await sees(first, '本工序 印刷 产出 半成品·春联坯（已印未裁） · 标准 9,800 副 · 良率 98%')
  await first.getByLabel('半成品', { exact: true }).selectOption({ label: '＋ 其他半成品（手工填写）' })
  await first.getByLabel('产出数量').fill('175')
  await tap(first, '确认录入')
  await sees(first, '请选择有效半成品')
  await first.getByLabel('半成品名称').fill('半成品·挂轴')
  await tap(first, '确认录入')
  await agree(first, '线边仓现有 175 件')

  // The second device opens its form while all 175 are still there, and the loop fills both forms
  // before either is sent. Each then foresees 175 − 100 = 75 left.
  await toLineSide(stale)
  for (const page of [first, stale]) {
    await tap(page, '🔧 成品组装入库')
    await page.getByLabel('半成品', { exact: true }).selectOption({ label: '半成品·挂轴（现有 175 件）' })
    await page.getByLabel('消耗数量').fill('100')
    await page.getByLabel('产出数量').fill('50')
    await sees(page, '消耗后剩余 75 件')
  }
  await tap(first, '确认组装并入库')
  await agree(first, /半成品·挂轴 −100 件[^]*\+50 → 成品仓/)
  await tap(stale, '确认组装并入库')
  await sees(stale, '半成品不足：现有 75 件')
  await sees(stale, '⚠ 消耗数量超过半成品库存')

  // Only the consumption is typed anew. The output of 50 isn't, since the refusal must leave the
  // rest of the form as it was.
  await stale.getByLabel('消耗数量').fill('75')
  await stale.context().setOffline(true)
  await tap(stale, '确认组装并入库')
  await sees(stale, '网络错误')
  // It goes out by itself. What a colleague has assembled meanwhile is their own.
  await stale.context().setOffline(false)
  await agree(stale, '组装完成并入库')
  await tap(stale, '半成品线边库台账')
  await sees(stale, '出入库流水（6）')
  // Stock ends at 175 − 100 − 75 = 0. The comparison covers the whole list, so a retry booked
  // twice or a trace of the refused attempt would add a row and fail.
  expect(await stale.getByRole('row', { name: '挂轴' }).allInnerTexts()).toEqual(
    ['0 件', '+175 件', '-75 件', '-100 件'].map((text) => expect.stringContaining(text)),
  )
})

test('a device in the words of another industry picks, weighs and assembles the same goods', async () => {
  const page = await atProduction('admin', 'electron')
  await tap(page, '耗材领用')
  await page.getByRole('row', { name: '贴片箔 金色' }).getByRole('button').click()
  await sees(page, '已领用：贴片箔 金色 8卷')
  await sees(page, '✓ 线边仓耗材均可支撑 8 小时以上')
  await tap(page, '返回 MES 生产')

  await tap(page, '用料核对')
  await page.getByLabel('耗材').selectOption({ label: '红色专用锡膏（20 kg/桶）' })
  await page.getByLabel('实称用量').fill('20')
  await tap(page, '保存核对')
  // 20 weighed against 19.2 by the standard is 0.8 of a drum more, which at 20 kg a drum makes +16
  // kg.
  await agree(page, /标准 19.2桶 → 实称 20桶[^]*折重 \+16 kg/)
  await tap(page, '返回 MES 生产')

  await tap(page, '生产工单管理')
  await page.getByRole('row', { name: 'WO-2201' }).getByRole('button', { name: '领料', exact: true }).click()
  await tap(page, '按 BOM 自动带出需料')
  await tap(page, '一键领料（4 项）')
  await agree(page, '按 BOM 领料 4 项？')
  await agree(page, /红色专用锡膏 10.5桶[^]*工单状态：生产中/)

  await tap(page, '线边仓作业')
  await tap(page, '⚙️ 组装工艺')
  await tap(page, '大红PCBA主板')
  await tap(page, '＋ 添加工序')
  await page.getByLabel('工序名').nth(3).fill('贴标')
  // Name and quantity per set share one field, here parted by a full-width comma. Index 3 is the
  // step just added, the fourth.
  await page.getByLabel('需要半成品').nth(3).fill('OPP 包装袋，0.5')
  // Deleting the third step moves the new one up from fourth to third, hence 3.贴标 after saving.
  await page.getByRole('button', { name: '删除' }).nth(2).click()
  await tap(page, '保存组装工艺')
  await sees(page, '3.贴标')
  await tap(page, '返回线边仓作业')
  await tap(page, '成品组装线')
  await page.getByLabel('组装数量').fill('200')
  await tap(page, '确认组装并入库')
  // 200 sets take 200 blanks and 300 bags. That is 1.5 bags each, of which the added step accounts
  // for 0.5. The finished stock is matched loosely, at any full hundred from 3,000 to 3,900.
  await agree(page, /PCBA主板坯（已贴片） −200 副[^]*OPP 包装袋 −300 个[^]*成品仓现有 3,?\d00 副/)
})

test('a new company rolls up the cost of its own semi-finished good, which a worker does not see', async () => {
  const owner = await newCompany(house)
  const worker = await owner.hire('何小川', '员工')
  await owner.send('POST /mat/save', material({ name: '钢板', unit: '张', price: 50 }))
  const output = {
    outKind: 'semi',
    outName: '半成品·机壳',
    outSku: '',
    outQty: 100,
    outUnit: '件',
    yield: 100,
  } as const
  const work = {
    mode: '计件',
    rate: 0.5,
    stdH: 0,
    speed: 0,
    speedUnit: '件/小时',
    workMode: '人工',
    maxWorkers: 1,
  } as const
  // With basis batch the 10 sheets go to the whole batch of 100 pieces: 10 × 50 / 100 = 5 a piece.
  // The piece rate of 0.5 on top gives the 5.5 that the cost page works out below.
  const steel = { sku: '', kind: '原料', name: '钢板', qty: 10, unit: '张', basis: 'batch' } as const
  const steps = [{ name: '冲压', ...output, ...work, ins: [steel] }]
  const { code: rt } = await owner.send('POST /route/save', { prod: '机箱', base: 100, unit: '件', steps })

  const floor = await worker.open('go=mes')
  await tap(floor, '耗材领用')
  await sees(floor, '当前无在产工序耗材')
  await tap(floor, '返回 MES 生产')
  await toLineSide(floor)
  await tap(floor, '录入半成品产出')
  await floor.getByLabel('半成品名称').fill('半成品·机壳')
  await floor.getByLabel('产出数量').fill('40')
  await tap(floor, '确认录入')
  await agree(floor, /SP-\d{4}-001/)
  // count() doesn't wait, so it comes after the message about the booked output, when the page is
  // up.
  expect(await floor.getByRole('button', { name: '成本' }).count()).toBe(0)

  const desk = await owner.open('go=mes', { size: 'desktop' })
  await toLineSide(desk)
  await tap(desk, '半成品成本结转')
  await sees(desk, '差 +5.5000')
  await tap(desk, '采用自动推算值')
  await sees(desk, '手工价 ¥5.500')
  await tap(desk, '返回线边仓作业')
  await tap(desk, '成品组装线')
  await sees(desk, '暂无可组装的成品')

  // What its line will need can't be told before its step has a speed.
  const hand = { id: `u${worker.id}`, name: '何小川' }
  const press = { name: '冲压线', machines: ['冲床'], leader: hand, cap: 100, type: '', team: '' }
  const { id } = await owner.send('POST /line/new', press)
  await owner.send('POST /line/step/add', { id, name: '冲压' })
  const job = { lineId: id, rt, qty: 100, steps: [1], members: [hand], by: '', note: '' }
  await owner.send('POST /line/dispatch', { ...job, shift: '白班', seen: { newest: 0 } })
  const alert = await owner.open('go=mes')
  await tap(alert, '缺料预警')
  await sees(alert, '暂无用料需求')
  await tap(alert, '配置工序')
  await sees(alert, '冲压线 · 工序与速度')
})

test('a supervisor records downtime over midnight, a weight, assembly work and a scrapped batch', async () => {
  const page = await atProduction('manager')
  await tap(page, '全屏')
  await page.getByLabel('选择产线').selectOption({ index: 2 })
  await sees(page, '当前：空闲')
  await tap(page, '全部开机')
  await tap(page, '设备运转中')
  await page.getByLabel('开始').fill('23:30')
  // The end lies earlier on the clock than the start. The 50 minutes run past midnight, and the
  // form has to accept them.
  await page.getByLabel('结束').fill('00:20')
  await tap(page, '保存停机记录')
  await sees(page, '停机记录（1）')
  await tap(page, '返回产线模拟图')
  await sees(page, '开机率 50%')
  expect(await page.getByRole('button', { name: '消耗核算' }).count()).toBe(0)
  await tap(page, '用料重量')
  await tap(page, '维护物料重量规格')
  const wash = page.locator('.card', { hasText: '洗车水' })
  await wash.getByLabel('重量 kg').fill('18')
  await wash.getByRole('button').click()
  await wash.getByText('当前：18 kg/桶').waitFor()

  await page.goto(`${house.address}local.html?go=mes`)
  await toLineSide(page)
  await tap(page, '组装报工')
  await page.getByLabel('组装数量').fill('1200')
  await page.getByLabel('实际工时').fill('2')
  await page.getByLabel('单价 / 时薪').fill('0.3')
  // 1,200 pieces at 0.3 make ¥360, which is ¥40 over the ¥320 allowed. The 2 hours don't enter
  // into this sum.
  await sees(page, '定额人工 ¥320.00 超 ¥40.00')
  await tap(page, '提交组装报工')
  await sees(page, '报工记录（3）')

  await page.goto(`${house.address}local.html?go=wms`)
  await tap(page, '原料档案')
  await tap(page, '保质期预警')
  await page.getByRole('row', { name: 'LT-2405' }).getByRole('button').click()
  await page.getByLabel('处置方式').selectOption({ label: '报废处理' })
  await tap(page, '确认处置')
  await agree(page, '执行「报废」？')
  await agree(page, '库存已扣减')
  await page.getByRole('row', { name: /LT-2405.*0 桶.*已处置/ }).waitFor()
})

test('a raw material that the running jobs lack leads to the purchase orders', async () => {
  const page = await atProduction('admin')
  // All the paper is gone, however much the other roads have left of it.
  const api = (path: string) => new URL(`/api${path}`, house.address).href
  const headers = { authorization: `Bearer ${await page.evaluate(() => localStorage.getItem('ly_token'))}` }
  const { data } = await (await page.request.get(api('/lists?stock='), { headers })).json()
  // Each entry is a pair of key and row. The row may be missing, which the filter below allows for
  // with row?.sku.
  const rows: { sku: string; wh: string; qty: number }[] = data.stock.rows.map(
    ([, row]: [number, any]) => row,
  )
  // Stock is held per warehouse, so each one with paper left gets its own issue for its full
  // quantity. Those at zero are passed over.
  for (const { wh, qty } of rows.filter((row) => row?.sku === 'P-003' && row.qty)) {
    const out = { kind: '出库', sku: 'P-003', wh, qty, loc: '', rel: '', by: '' }
    const data = { ...out, seen: { newest: Number.MAX_SAFE_INTEGER } }
    await page.request.post(api('/wms/doc/book'), { headers, data })
  }
  await tap(page, '缺料预警')
  await tap(page, '生成原料采购申请')
  await page
    .getByRole('dialog')
    .filter({ hasText: '大红联纸 128g' })
    .getByRole('button', { name: '去采购' })
    .click()
  await page.locator('.pur-tabs .on', { hasText: '采购单' }).waitFor()
})
