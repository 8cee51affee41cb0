/** The month's goods: from the materials and the order to the delivery. */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { Route } from 'playwright-core'
import { expect } from 'vitest'
import { addPhotos } from '../../purchasing/steps'
import { accountant, folder, house, keeper, owner, seller, worker } from './factory'
import { agree, choose, fill, go, press, sees, shows, tap, tapInRow } from './hands'

const printedCode = join(folder, 'code.png')

export async function describeTheProduct() {
  const store = await go(keeper, 'WMS 仓储', '原料档案')
  for (const [name, unit, price, min] of [
    ['钢板', '张', 40, 20],
    ['喷塑粉', '袋', 50, 10],
  ] as const) {
    await tap(store, '新增原料')
    await fill(store, { 物料名称: name, 参考单价: price, 安全库存: min })
    await choose(store, '计量单位', unit)
    await tap(store, '保存原料档案')
    await agree(store, '原料档案已建立')
  }

  const books = await go(accountant, '费控中心', '成本核算', 'BOM 维护')
  await fill(books, { 一行一条物料: 'P001,铰链,P-00,0.01,4\nP001,铰链,P-01,0.002,0' })
  await press(books, '导入 BOM')
  await sees(books, '×0.01 损耗4%')

  const office = await go(owner, 'MES 生产', '工艺路线', '＋ 新增工艺路线')
  await fill(office, { 产品名称: '铰链', 基准数量: 50_000, 单位: '件' })
  await tap(office, '＋ 增加工序')
  await office.getByLabel('工序类型').selectOption({ index: 2 })
  await fill(office, { 工序名: '喷涂', 产出名称: '铰链', 产出数量: 50_000 })
  await fill(office, { 耗材清单: '原料,喷塑粉,100,袋', '单价/时薪': 0.12 })
  await tap(office, '保存工艺路线', '铰链', '🔳 工序二维码')
  const [download] = await Promise.all([office.waitForEvent('download'), tap(office, '下载图片')])
  await download.saveAs(printedCode)
}

export async function takeTheOrder() {
  const phone = await go(seller, 'ERP 业务', '客户档案', '＋ 新增客户')
  await fill(phone, { 客户名称: '北岸家具', 信用额度: 165_000 })
  await tap(phone, '保存客户')
  await agree(phone, '已新增客户：北岸家具')
  await go(seller, '业务全链路', '+ 新建销售订单')
  await fill(phone, {
    交货日: '2031-12-22',
    产品名称: '铰链',
    数量: 50_000,
    单位: '件',
    单价: 2.26,
    产品编码: 'P001',
  })
  await press(phone, '保存')
  await sees(phone, 'SO-3112-001', '113,000')
}

/** The steel has a long delivery time, so the buyer has ordered it before the plan is made. */
export async function planAndBuy() {
  await owner.send('POST /archive/add', {
    kind: 'supplier',
    name: '远山钢铁',
    contact: '',
    tel: '',
    addr: '',
    tag: '',
  })
  const phone = await go(keeper, '费控中心', '采购付款', '新建采购单')
  await fill(phone, { 物料名称: '钢板', 数量: 600, 单位: '张', 单价: 40 })
  await press(phone, '提交采购')
  await sees(phone, '采购 ¥24,000')

  await go(keeper, 'MES 生产', '物料库存', 'MRP', '从销售订单推算')
  await sees(phone, '毛需求 100 − 库存 0 + 安全 10 = 净需求 110')
  await press(phone, '一键生成采购单（1 项）')
  await sees(phone, '已生成采购单 PO-')
}

export async function receiveTheMaterials() {
  const phone = await go(keeper, '费控中心', '采购付款', '录入验收')
  await fill(phone, { 本次合格数: 600 })
  await addPhotos(phone)
  await phone.getByPlaceholder('请输入送货人姓名').fill('老马')
  await phone.getByPlaceholder('请输入复核人姓名').fill('方立')
  for (const pad of await phone.locator('dialog canvas').all()) await pad.click()
  await press(phone, '确认验收')
  await sees(phone, '验收单（1）')

  await go(keeper, 'WMS 仓储', '采购订单', '到货质检', '提交质检')
  await agree(phone, '合格 110 已入库')
}

export async function dispatchTheWork() {
  const office = await go(owner, 'ERP 业务')
  await office.getByRole('row', { name: '铰链' }).click()
  await tap(office, '📋 派工安排生产')
  await fill(office, { 单位: '件' })
  await tap(office, '确认派工')
  await agree(office, '计划：50,000')
  await go(owner, 'MES 生产', '工艺路线', '👷 工序派工', '＋ 新建派工单')
  await fill(office, { 派工数量: 50_000 })
  await office.locator('#content').getByText('何小川').click()
  await tap(office, '下发派工单')
  await sees(office, '派给：何小川')

  const store = await go(keeper, 'MES 生产', '生产工单管理')
  await tapInRow(store, '铰链', '领料')
  await choose(store, '领用物料', '钢板')
  await fill(store, { 领用数量: 520 })
  await tap(store, '确认领料')
  await agree(store, '库存剩余 80')
  await shows(await go(seller, '业务全链路', /^全链路/), { 在产工单: '1', 在途金额: '¥113,000' })
}

async function scanTheStep() {
  const phone = await go(worker, '扫一扫')
  const chooser = phone.waitForEvent('filechooser')
  await phone.getByRole('button', { name: '从相册选择二维码' }).click()
  await (await chooser).setFiles(printedCode)
  await sees(phone, '✓ 已识别工序码')
  return phone
}

async function checkIn() {
  const phone = await scanTheStep()
  await tap(phone, '▶ 上工打卡', '确认检查')
  await sees(phone, '在岗状态 1/1')
  return phone
}

async function endTheShift(made: number) {
  const phone = await scanTheStep()
  await tap(phone, '📤 下工上报')
  await fill(phone, { 产出数量: made })
  await tap(phone, '提交下工上报')
  await agree(phone, '下工')
}

/** The first 20,000, with 40 bags of powder that the storekeeper hands out. */
export async function workTheFirstShift() {
  const phone = await checkIn()
  await tap(phone, '📦 扫码领料')
  await fill(phone, { '喷塑粉 本次领用': 40 })
  await tap(phone, '提交领料单')
  await sees(phone, '待发料')

  const store = await go(keeper, 'WMS 仓储', '📦 领料单（1 单待发料）', '确认发料并扣库存')
  await sees(store, '✓ 没有待发料的领料单')

  await tap(phone, '返回扫码页')
  await fill(phone, { 完成数量: 20_000, '喷塑粉 实领': 0 })
  await tap(phone, '提交报工并领料')
  await agree(phone, '工资 ¥2,400')
  await endTheShift(20_000)
}

/**
 * The other 30,000: one report of 10,000 on the screen and forty of 500 beside it, each with its powder, its wage and
 * its voucher. The back end is killed among them.
 */
export async function workThroughACrash() {
  const phone = await checkIn()
  const keys = Array.from({ length: 40 }, () => randomUUID())
  const acknowledged = new Set<string>()
  let small: object

  async function report(key: string) {
    const response = await fetch(new URL('/api/floor/quick-report', house.address), {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        authorization: `Bearer ${worker.token}`,
        'idempotency-key': key,
      },
      body: JSON.stringify(small),
    })
    if ((await response.json()).ok) acknowledged.add(key)
  }

  const reached = new Promise<Route>((resolve) => {
    void phone.route('**/quick-report', resolve, { times: 1 })
  })
  await fill(phone, { 完成数量: 10_000 })
  await tap(phone, '提交报工并领料')
  const onScreen = await reached
  const shown = onScreen.request().postDataJSON()
  // Each means another 500, whatever was reported meanwhile.
  const seen = { newest: Number.MAX_SAFE_INTEGER }
  small = { ...shown, qty: 500, inputs: [{ ...shown.inputs[0], qty: 1 }], seen }
  // The back end books the screen's report, but the answer never arrives.
  await onScreen.fetch()
  await onScreen.abort()
  await sees(phone, '网络错误')

  // Eight senders keep the back end busy. It dies with the tenth answer, while the other seven wait for theirs.
  const unsent = [...keys]
  let killed: Promise<void> | undefined
  async function keepSending() {
    while (!killed) {
      await report(unsent.shift()!).catch((error) => killed ?? Promise.reject(error))
      if (acknowledged.size >= 10) killed ??= house.stop('SIGKILL')
    }
  }
  await Promise.all(Array.from({ length: 8 }, keepSending))
  await killed
  await house.start()

  // Every acknowledged report is there, and each report that is there is whole.
  const { all, steps } = await owner.send('GET /proc/summary')
  const kept = all.reports - 2
  expect(kept).toBeGreaterThanOrEqual(acknowledged.size)
  expect(kept).toBeLessThanOrEqual(keys.length - unsent.length)
  expect(steps).toMatchObject([{ done: [{ qty: 30_000 + kept * 500 }], wage: 3600 + kept * 60 }])
  const { list: stock } = await owner.send('GET /stock/list')
  expect(stock.find(({ name }) => name === '喷塑粉')!.qty).toBe(50 - kept)

  // Everything is sent again, also what was acknowledged.
  await Promise.all(keys.map(report))
  expect(acknowledged.size).toBe(40)
  // The screen's report goes out again by itself.
  await agree(phone, '工资 ¥1,200')
  await endTheShift(30_000)
}

export async function finishAndInspect() {
  // The worker's reports have finished the work order.
  const store = await go(keeper, 'MES 生产', '生产工单管理')
  await tapInRow(store, '铰链', '成品入库')
  await tap(store, '确认入库')
  await agree(store, '成品·铰链 50000 件')

  // What the keeper has said of their quality is the inspection.
  const phone = await go(seller, 'MES 生产', '生产质检', '待检 0')
  await shows(phone, { 待检: '0', 已合格: '3' })
}

export async function deliver() {
  const phone = await go(seller, '业务全链路', /^发货$/)
  await press(phone, '确认发货')
  await sees(phone, '已发货 ¥113,000，应收已生成')
  await press(phone, '知道了')
  await go(seller, 'ERP 业务', '成品销售', '发票管理', '新增开票')
  await fill(phone, { 不含税金额: 100_000 })
  await tap(phone, '保存开票申请')
  await agree(phone, '价税合计 ¥113,000')
}
