/**
 * One month of a factory that makes 50,000 hinges. Every figure below is reckoned by hand:
 *
 *   order    50,000 × 2.26 = 113,000, of which 13,000 are VAT; 80,000 are paid and 33,000 owed, 20 % of the credit
 *   steel    600 × 40 = 24,000 bought and paid; 50,000 × 0.01 × 1.04 = 520 used (20,800); 80 left (3,200)
 *   powder   110 × 50 = 5,500 bought, 3,000 paid and 2,500 owed; 50,000 × 0.002 = 100 used (5,000); 10 left (500)
 *   wages    gross 46,673 = net 37,619 + insurance and fund 8,168 + tax 886 (see `WAGES`)
 *   profit   100,000 − 25,800 − 46,673 = 27,527
 *   bank     100,000 + 80,000 − 24,000 − 3,000 − 37,619 = 115,381
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { accountant, keeper, on, owner, seller, worker } from './month/factory'
import * as goods from './month/goods'
import { agree, go, press, sees, shows, tap } from './month/hands'
import * as money from './month/money'

/** The salary and its 10 %, or 0.12 a piece; less 10.5 %, 7 %, and December's tax on a year of such months. */
const WAGES = {
  沈海棠: '¥14,355 -¥3,196 ¥11,159',
  方立: '¥9,570 -¥1,762 ¥7,808',
  顾明: '¥7,178 -¥1,284 ¥5,894',
  林岚: '¥9,570 -¥1,762 ¥7,808',
  何小川: '¥6,000 -¥1,050 ¥4,950',
}

// The steps share one company and each builds on what the earlier ones left, so none can be moved
// or run alone.
test(
  'one month of a factory ends with the same figures on every screen',
  { timeout: 1_200_000 },
  async () => {
    await money.takeOnThePeople()
    await on('2031-12-01', money.openTheBooks, goods.describeTheProduct, goods.takeTheOrder, goods.planAndBuy)
    await on(
      '2031-12-08',
      goods.receiveTheMaterials,
      money.payTheSuppliers,
      goods.dispatchTheWork,
      goods.workTheFirstShift,
    )
    await on('2031-12-15', goods.workThroughACrash, goods.finishAndInspect)
    await on('2031-12-22', goods.deliver, money.invoiceAndCollect, money.askForLeave)
    // The wages stand before the checks, because profit, bank and balance sheet all contain them.
    await on(
      '2031-12-31',
      money.payTheWages,
      stockEqualsItsDocuments,
      salesAgree,
      peopleAgree,
      booksAgree,
      cockpitAgrees,
    )
    await on('2032-01-02', booksCarryOver)
  },
)

/** Whatever moves goods leaves its document in the warehouse's log. */
async function stockEqualsItsDocuments() {
  const { list: log } = await owner.send('GET /wms/docs')
  const byDocuments: Record<string, number> = {}
  // Each kind other than 入库 counts as leaving. For the steel that gives 600 − 520 = 80, for the
  // hinges 50,000 − 50,000 = 0.
  for (const { mat, kind, qty } of log)
    byDocuments[mat] = (byDocuments[mat] ?? 0) + (kind === '入库' ? qty : -qty)
  const { list: stock } = await owner.send('GET /stock/list')
  expect(byDocuments).toEqual({ 钢板: 80, 喷塑粉: 10, 成品·铰链: 0 })
  // Both sides are sorted, as the stock list and the log may name the materials in different
  // orders.
  expect(stock.map(({ name, qty }) => [name, qty]).sort()).toEqual(Object.entries(byDocuments).sort())

  await shows(await go(keeper, 'WMS 仓储', '库存台账'), { 库存估值: '¥3,700' })
  await sees(await go(keeper, '费控中心', '采购付款', '供应商对账'), '已付 ¥24,000 ｜ 未付 ¥0')
}

async function salesAgree() {
  const phone = await go(seller, '业务全链路', /^全链路/)
  // The seller gets a lock in place of the purchases; the owner's page below shows them as 24,000
  // + 5,500 = 29,500.
  await shows(phone, { 本月销售: '¥113,000', 应收账款: '¥33,000', 本月采购: '🔒' })
  await shows(phone, { 在途采购单: '0', 在产工单: '0', 在途订单: '0' })
  const priced = await go(owner, '业务全链路', /^全链路/)
  await shows(priced, { 本月采购: '¥29,500', 库存金额: '¥3,700', 应付账款: '¥2,500' })
  // 本月订单额 is shown in units of 10,000, so 11.3 stands for the 113,000 of the order.
  await shows(await go(seller, 'ERP 业务'), { 本月订单额: '11.3', 本月回款: '¥80,000' })
  await tap(phone, '客户档案')
  await sees(phone, '应收 ¥33,000')
  await tap(phone, '北岸家具')
  await sees(phone, '回款记录（1）', '信用占用 20%')
  // The page that `go` returns isn't kept here, and the checks go on with `phone`. They rely on
  // `go` using the same page again for the same person.
  await go(seller, 'ERP 业务', '成品销售')
  await shows(phone, { 本月销售额: '11.3', 本月回款: '¥80,000', 应收未收: '¥33,000' })
  await tap(phone, '账龄分析')
  await phone.getByRole('row', { name: /北岸家具.*¥33,000.*¥33,000/ }).waitFor()
  await tap(phone, '返回成品销售', '季度对账')
  await phone.getByRole('row', { name: /北岸家具.*¥113,000.*¥80,000.*¥33,000/ }).waitFor()
  await tap(phone, '返回成品销售', '发票管理')
  await shows(phone, { 开票金额: '¥113,000' })
  await sees(await go(accountant, '费控中心', '应收账款', '客户信用'), /(已用|占用).*33,000/)
}

async function peopleAgree() {
  const books = await go(accountant, '费控中心', '工资发放')
  for (const [name, amounts] of Object.entries(WAGES))
    await shows(books, { [name]: `总经办 2031年12月 ${amounts}` })
  // Paid by the piece: 50,000 × 0.12 = 6,000, spread over 42 reports.
  await shows(await go(owner, 'MES 生产', '报工汇总'), { 何小川: '42 笔 ¥6,000' })
  await sees(await go(owner, 'MES 生产', '工艺路线', '👷 工序派工'), '已报工 50,000件')
  // The month has 23 working days, of which 2 were leave.
  await shows(await go(worker, '考勤打卡'), { 出勤: '21', 请假: '2' })
}

async function booksAgree() {
  const books = await go(accountant, '费控中心', '财务报表', '利润表')
  await shows(books, {
    主营业务收入: '100,000.00',
    主营业务成本: '25,800.00',
    管理费用: '46,673.00',
    净利润: '27,527.00',
  })
  await tap(books, '资产负债表')
  await shows(books, BALANCE_SHEET)
  await sees(books, '✔ 试算平衡')
  await tap(books, '现金流量表')
  await shows(books, {
    提供劳务收到的现金: '80,000.00',
    接受劳务支付的现金: '27,000.00',
    支付给职工的现金: '37,619.00',
  })
  await sees(books, '✓ 现金核对一致')
  await tap(books, '科目余额表')
  // Opening, debit, credit and end. What the steel has become comes into the store at its cost, and leaves it again.
  await shows(books, { 原材料: '— 55,300.00 51,600.00 3,700.00', 生产成本: '— 25,800.00 25,800.00 —' })
  await sees(books, '✔ 借贷合计相等')

  // The work order bears its steel, its wages and all the powder that its reports have used.
  await go(accountant, '费控中心', '成本核算', '工单成本核算', '全部重算', /^WO-/)
  // 20,800 steel + 5,000 powder + 6,000 piece wages = 31,800, and divided by 50,000 that is 0.636.
  // The profit statement's cost is 6,000 lower, because there all wages are in 管理费用.
  await sees(books, '¥31,800 / ¥0.636每件')
  await press(books, '关闭')
}

/**
 * Both sides come to 152,081: 115,381 + 33,000 + 3,700 against 2,500 + 13,886 + 8,168 + 100,000 +
 * 27,527. The taxes are 13,000 VAT and 886 on wages. It is compared twice, at the end of December
 * and again in January.
 */
const BALANCE_SHEET = {
  货币资金: '115,381.00',
  应收账款: '33,000.00',
  存货: '3,700.00',
  资产总计: '152,081.00',
  应付账款: '2,500.00',
  应交税费: '13,886.00',
  其他应付款: '8,168.00',
  实收资本: '100,000.00',
  未分配利润: '27,527.00',
}

async function cockpitAgrees() {
  const office = await go(owner, '驾驶舱')
  await shows(office, { 累计回款: '¥80,000', 在手订单额: '¥0', 工单完成率: '100', 质检合格率: '100' })
  await shows(office, { 库存总值: '¥3,700', 成品库存: '0', 活跃员工: '5', 本月请假: '2' })

  await go(owner, '报表中心')
  async function exported(report: string) {
    const button = office.locator('.row', { hasText: report }).getByRole('button', { name: '导出 CSV' })
    // The wait for the download starts before the click, or a quick file could be missed.
    const [file] = await Promise.all([office.waitForEvent('download'), button.click()])
    await agree(office, '已导出')
    // Quotes are dropped so that a row can be compared as plain text, whichever fields were
    // quoted.
    return readFileSync(await file.path(), 'utf8').replaceAll('"', '')
  }
  expect(await exported('生产订单进度表')).toContain(
    'SO-3112-001,北岸家具,铰链,50000 件,2031-12-22,已完成,113000',
  )
  const attendance = await exported('考勤出勤统计')
  // 21 days present and 2 on leave make up the 23 that 顾明, who took no leave, has in the row
  // checked next.
  expect(attendance).toContain('何小川,总经办,21,0,2,0,0')
  expect(attendance).toContain('顾明,总经办,23,0,0,0,0')
}

async function booksCarryOver() {
  const books = await go(accountant, '费控中心', '财务报表', '资产负债表')
  await sees(books, '2032-01 期末', '✔ 试算平衡')
  await shows(books, BALANCE_SHEET)
  await tap(books, '利润表')
  // The balances carry over into the new year, but the profit starts again from nothing, as
  // January has no entries yet.
  await shows(books, { 净利润: '—' })
}
