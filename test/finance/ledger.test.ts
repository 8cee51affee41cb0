/** A newly registered company opens its books and keeps them for a month. */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { fill, openHouse, press, sees } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const boss = await newCompany(house)
const accountant = await boss.hire('方立', '中层')
await boss.send('POST /stock/perm/set', { user_id: accountant.id, see_price: 1 })

/**
 * Finds a row by its caption and amount together, so waiting for it checks the amount as well.
 */
const line = (page: Page, caption: string, amount: string) =>
  page.locator('tr', { hasText: caption }).filter({ hasText: amount }).first()

/**
 * Opens a panel from the hub, going back there first if another panel is open. `count` looks at
 * the page as it is now and does not wait.
 */
async function fromHub(page: Page, panel: RegExp) {
  if (await page.getByText('返回费控中心').count()) await press(page, '返回费控中心')
  await press(page, panel)
}

test('openings, an asset, an invoice and a voucher make statements that add up', async () => {
  const phone = await accountant.open()
  await press(phone, '费控中心')
  await fromHub(phone, /数据体检/)
  await sees(phone, '还没有导入期初余额')
  await press(phone, '📥 导入期初')
  // Columns may be split by tabs or commas, and a tabbed line may have a thousands separator.
  // 100,000 and 86,400 on the debit side equal 186,400 on the credit side; the unknown 9999 is
  // reported and left out, so three accounts are entered.
  await fill(phone, {
    科目余额表: '1002\t银行存款\t100,000\t\n1601,固定资产,86400,\n4001,实收资本,,186400\n9999,无,1,',
  })
  await press(phone, '覆盖导入')
  await sees(phone, '9999 无（没有这个科目代码）')
  await sees(phone, '已录 3 个科目，借贷平衡')
  await press(phone, '关闭')

  await fromHub(phone, /固定资产/)
  await press(phone, '+ 新增资产')
  await phone.getByLabel('资产类别').selectOption({ label: '工具器具（5 年）' })
  // The category fills in the years. This is awaited before 6 is typed, or a late default could
  // overwrite it.
  await expect.poll(() => phone.getByLabel('折旧年限（年）').inputValue()).toBe('5')
  // 86,400 less 4% is 82,944, and over 72 months that is 1,152 a month.
  await fill(phone, {
    资产名称: '空压机',
    '原值（元）': '86400',
    '折旧年限（年）': '6',
    '残值率（%）': '4',
  })
  await sees(phone, '每月折旧 ¥1,152 · 共 72 个月')
  await press(phone, '保存')
  await sees(phone, '已折旧 0%')
  // The same month is depreciated twice, and the second run must be refused.
  for (const outcome of ['已计提 1 项，合计 ¥1152.00', '已计提过折旧']) {
    await press(phone, '计提折旧')
    await press(phone, '确定')
    await sees(phone, outcome)
  }

  await fromHub(phone, /发票管理/)
  await press(phone, '+ 录入发票')
  // Three digits are neither 8 nor 20, so the form objects until the number is replaced below.
  await fill(phone, { 发票号码: '123', '金额（不含税）': '1000', 税额: '130' })
  await sees(phone, '✕ 发票号码应为 8 或 20 位数字')
  await fill(phone, { 发票号码: '26332000000012840001', 开票日期: '2024-01-05' })
  await sees(phone, '✓ 校验通过，可以保存')
  await press(phone, '保存')
  await sees(phone, '价税合计 ¥1,130')
  await press(phone, /^入账$/)
  // It names neither a seller nor a category.
  await phone.getByLabel('26332000000012840001').selectOption({ label: '费用 管理费用' })
  // 1,000 and 130 tax are offered for payment at once, which takes 1,130 from the bank.
  await expect.poll(() => phone.getByRole('dialog').last().innerText()).toMatch(/现在付款\s+¥1,130/)
  await press(phone, /^入账$/)
  await sees(phone, '已入账 1 张')

  const office = await boss.open('', { size: 'desktop' })
  await press(office, '费控中心')
  await fromHub(office, /财务报表/)
  // The loss is the invoice's 1,000 without its tax; brackets mark a negative amount.
  await line(office, '净利润', '(1,000.00)').waitFor()
  await press(office, '记账凭证')
  await press(office, '+ 新建凭证')
  const [first, second] = [1, 2].map((at) => office.getByRole('group', { name: `第 ${at} 行` }))
  await first!.getByLabel('科目').selectOption({ label: '1002 银行存款' })
  await first!.getByLabel('借方').fill('5000')
  // The second row gets an amount but no account, and 4,000 against 5,000. The missing account is
  // reported first and the imbalance once that is mended, so each refusal shows by itself.
  await second!.getByLabel('贷方').fill('4000')
  await sees(office, '不平 1000.00')
  await press(office, '保存凭证')
  await sees(office, '第 2 行有金额，请选科目')
  await second!.getByLabel('科目').selectOption({ label: '6001 主营业务收入' })
  await press(office, '保存凭证')
  await sees(office, '借贷不平：借 5000.00，贷 4000.00')
  await second!.getByLabel('贷方').fill('5000')
  await press(office, '保存凭证')
  // Depreciation, the invoice and this voucher make three; the refused attempts left none behind.
  await sees(office, '共 3 张凭证')

  await press(office, '科目余额表')
  await press(office, '银行存款')
  // 100,000 opening, less 1,130 for the invoice, plus 5,000 from this voucher.
  await sees(office, '余 103,870.00')
  await press(office, '关闭')
  await press(office, '现金流量表')
  await sees(office, '✓ 现金核对一致')
  await press(office, '资产负债表')
  await sees(office, '✔ 试算平衡')
  // 4,000 is the income of 5,000 less the expense of 1,000. Typing 1,234 over it leaves the sheet
  // 2,766 out of balance; the comma and the unit are accepted.
  await line(office, '未分配利润', '4,000.00').getByRole('button').first().click()
  await office.getByLabel('录入「未分配利润」本期金额（元）').fill('1,234 元')
  await press(office, '确定')
  await sees(office, '✖ 试算不平：差额 2,766.00 元')
})
