/** A newly registered company sells 800 books: from the order over its materials to the money. */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { REASONS } from '../../api/purchasing/orders/rules'
import { agree, openHouse, press, sees } from '../browser'
import { newCompany } from '../company'
import { material } from '../../server/testing/materials'

const house = await openHouse()
const boss = await newCompany(house)
const leader = await boss.hire('方立', '中层')

const tab = (page: Page, name: string) => page.locator('.tab', { hasText: name }).click()
/**
 * A full page load, so figures seen after it are fetched again.
 */
const visit = (page: Page, link: string) => page.goto(`${house.address}local.html?${link}`)
const figure = (page: Page, label: string) =>
  page.locator('.kpi', { hasText: label }).locator('strong').first().innerText()

/**
 * getByLabel also matches parts of a label, so a short one can hit several fields; first() takes
 * the topmost.
 */
async function fill(page: Page, values: Record<string, string>) {
  for (const [label, value] of Object.entries(values)) await page.getByLabel(label).first().fill(value)
}

test('an order makes its purchase, its goods and one receivable, and every screen shows the same credit', async () => {
  // The minimum of 40 is the safety stock that the material plan adds further down.
  const { sku } = await boss.send(
    'POST /mat/save',
    material({ name: '铜版纸', cat: '纸张', unit: '令', min: 40 }),
  )
  await boss.send('POST /cost/bom/save', {
    product_code: 'P001',
    product_name: '画册',
    sku,
    mat_name: '',
    qty: 0.5,
    loss_pct: 4,
  })
  const office = await boss.open('go=erp', { size: 'desktop' })
  await press(office, '客户档案')
  await press(office, '＋ 新增客户')
  await fill(office, { 客户名称: '北岸茶业', 信用额度: '10000' })
  await press(office, '保存客户')
  await agree(office, '已新增客户：北岸茶业')

  // Receives the purchase in the last row of the list, in full. Call it right after a purchase is
  // made: seen says that nothing of it has arrived yet.
  async function arrives(qty: number) {
    const { rows } = (await boss.send('GET /lists?purchases=' as 'GET /lists')).purchases as {
      rows: [number, any][]
    }
    const { iid } = rows.at(-1)![1]
    await boss.send('POST /pur/receipt/create', {
      iid,
      total: qty,
      good: qty,
      why: REASONS[0],
      wh: 'WH-01',
      loc: '',
      seen: { got: 0 },
    })
  }
  await boss.send('POST /pur/order/save', {
    supplier_id: '',
    expect_date: '',
    wh: 'WH-01',
    items: [{ sku, qty: 130, price: 10 }],
    seen: { newest: 0 },
  })
  await arrives(130)

  const phone = await leader.open()
  await press(phone, '业务全链路')
  await press(phone, '+ 新建销售订单')
  await fill(phone, { 产品名称: '画册', 数量: '800', 单位: '本', 单价: '6.25', 产品编码: 'P001' })
  await press(phone, '保存')
  await press(phone, '转生产')
  await agree(phone, '会自动展开 BOM 用料')
  // 130 are in stock and 416 are needed, so the page warns of the shortage. Cancelling takes
  // nothing out.
  await press(phone, '领料')
  await sees(phone, '缺的到货后再领')
  await press(phone, '取消')

  await visit(office, 'fn=vMRP')
  await press(office, '从销售订单推算')
  // 800 × 0.5 with 4% loss is 416. Less the 130 in stock and plus the 40 to keep, 326 must be
  // bought.
  await sees(office, '毛需求 416 − 库存 130 + 安全 40 = 净需求 326')
  await press(office, '一键生成采购单（1 项）')
  await sees(office, '已生成采购单 PO-')
  // 130 + 326 = 456 covers the 416 and leaves the 40.
  await arrives(326)

  await press(phone, '领料')
  await sees(phone, '已领料 1 项')
  await press(phone, /^完工$/)
  await fill(phone, { 完工数量: '800' })
  await agree(phone, '完工数量')
  await sees(phone, '800/800')
  await tab(phone, '销售订单')
  await press(phone, /^发货$/)
  await press(phone, '确认发货')
  // 800 × 6.25 = 5,000. Delivery creates the receivable, and the accounts must show a single one.
  await sees(phone, '已发货 ¥5,000，应收已生成')
  await press(phone, '知道了')

  await visit(office, 'fn=vAR')
  await sees(office, '1 笔')
  expect(await figure(office, '应收余额')).toBe('¥5,000')
  await press(office, '收款')
  await fill(office, { 收款金额: '2000' })
  await agree(office, '收款金额')
  // Polled, because the tile can still show the old balance right after the payment.
  await expect.poll(() => figure(office, '应收余额')).toBe('¥3,000')
  await press(office, '客户信用')
  await sees(office, /已用.*3,000|占用.*3,000/)

  await tab(phone, '全链路')
  await phone.locator('.facts div', { hasText: '应收账款' }).getByText('3,000').waitFor()
  await visit(phone, 'go=erp')
  await press(phone, '客户档案')
  await sees(phone, '应收 ¥3,000')
  await press(phone, '北岸茶业')
  await sees(phone, '回款记录（1）')
  // 3,000 of the limit of 10,000 is 30%, the same balance as on the credit screen.
  await sees(phone, '信用占用 30%')
  await press(phone, '登记回款')
  await fill(phone, { 回款金额: '3500' })
  await press(phone, '确认登记')
  // 3,500 is more than the 3,000 owed. Cancelling must book nothing, which the two reports below
  // confirm.
  await phone
    .getByRole('dialog')
    .filter({ hasText: '大于应收 ¥3,000' })
    .getByRole('button', { name: '取消' })
    .click()
  await visit(phone, 'go=erp')
  await press(phone, '成品销售')
  await press(phone, '账龄分析')
  await phone.getByRole('row', { name: /北岸茶业.*¥3,000.*¥3,000/ }).waitFor()
  await press(phone, '返回成品销售')
  await press(phone, '季度对账')
  // 2,000 of 5,000 has been paid, hence the 40%.
  await phone.getByRole('row', { name: /北岸茶业.*¥5,000.*¥2,000.*¥3,000.*40%.*正常/ }).waitFor()

  await press(phone, '返回成品销售')
  await press(phone, '发票管理')
  await press(phone, '新增开票')
  await fill(phone, { 不含税金额: '1000' })
  await press(phone, '保存开票申请')
  // 1,000 plus 13% tax.
  await agree(phone, '价税合计 ¥1,130')
  await phone.getByRole('row', { name: /SO-\d+-001.*待开票/ }).waitFor()
})

test('a quote is estimated without a network, and its approver sees the loss', async () => {
  const phone = await leader.open('go=erp')
  await press(phone, '智能报价')
  await sees(phone, '按实际报价执行')
  // Blocks the calculation alone and before any number is typed; submitting the quote still
  // reaches the server.
  await phone.route('**/api/quote/calc', (request) => request.abort())
  await fill(phone, { '数量（份）': '1000', 纸价: '0', 实际报价: '100' })
  await sees(phone, '离线估算')
  // The quoted 100 divided by 1,000 copies.
  await sees(phone, '¥0.1000 / 份')
  await press(phone, '确认报价')
  await agree(phone, '报价已提交审批')

  const office = await boss.open('go=quotelist', { size: 'desktop' })
  // (100 − 120) / 100 = −20%: the margin is measured against the price, not the cost.
  await sees(office, '成本 ¥120 · 毛利 -20.0%')
  await press(office, /^通过$/)
  await agree(office, '报价单 Q-1001 已通过')
})
