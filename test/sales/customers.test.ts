/** A newly registered company wins a customer and signs a contract, each person on a device of their own. */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { fill, openHouse, openTab, press, sees } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
/**
 * The tests below share this company and build on each other: the one without a network looks for
 * the customer that the first one makes, and the counts hold just while nothing else has been
 * added.
 */
const boss = await newCompany(house)
const leader = await boss.hire('方立', '中层')
const [seller, helper, third] = [
  await boss.hire('许诺', '员工'),
  await boss.hire('何川', '员工'),
  await boss.hire('路远', '员工'),
]

/**
 * The label matches as part of the text, so it must fit one tile alone: Playwright refuses to read
 * from a locator that matches two.
 */
const figure = (page: Page, label: string) =>
  page.locator('.kpi', { hasText: label }).locator('strong').innerText()

/**
 * Closes the notice as well, so that it doesn't cover what is pressed next.
 */
async function confirmed(page: Page, text: string) {
  await sees(page, text)
  await press(page, '知道了')
}

test('a lead becomes a customer whom only its team sees', async () => {
  const office = await boss.open('', { size: 'desktop' })
  await press(office, '客户管理')
  await sees(office, '还没有客户，点「+ 新增」建档案')
  await press(office, '线索')
  await press(office, '+ 新增线索')
  await fill(office, { 线索名称: '北岸茶业', 联系人: '顾青', 电话: '139 1111 2222' })
  await press(office, '保存')
  await press(office, '转为客户')
  await press(office, '确定')
  await sees(office, '已转化')
  await office.locator('.tab', { hasText: '客户' }).click()
  await office.locator('.row', { hasText: '商机额' }).click()

  await press(office, '+ 产品')
  await fill(office, { 品名: '茶盒', 规格: '二两装', 协议单价: '3' })
  await press(office, '保存')
  // Anchored, because a plain string could also match a longer label that contains this character.
  await press(office, /^改$/)
  await fill(office, { 协议单价: '3.5' })
  await press(office, '保存')
  await sees(office, '¥3.5')
  // The second save changed the price alone; the specification entered before must still be there.
  expect(await office.locator('#cdMask').innerText()).toContain('二两装')

  await press(office, '编辑')
  // These two names decide who can open the customer from here on: one is in charge, the other
  // helps.
  await fill(office, { 信用额度: '20000', 负责人: '许诺', '协同人（逗号分隔）': '何川' })
  await press(office, '保存')
  // Waits until the save has closed the sheet, so that the next press reaches the page behind it.
  await office.locator('dialog').waitFor({ state: 'detached' })
  await press(office, '信用')
  await sees(office, '额度 ¥20,000')
  await office.close()

  const phone = await seller.open('fn=vEntityAdmin')
  await press(phone, '北岸茶业')
  await press(phone, '＋ 添加拜访')
  await fill(phone, { 拜访内容: '看了样盒，下周定稿' })
  await press(phone, '保存拜访记录')
  await confirmed(phone, '拜访记录已保存')
  await press(phone, '＋ 发起审批')
  await sees(phone, '✅ 已关联：北岸茶业')
  await phone.close()

  const other = await helper.open('fn=vEntityAdmin')
  // dayText() begins with the four-digit year; slice(5) drops it and the separator, which leaves
  // month and day.
  await sees(other, `最近拜访 ${dayText().slice(5)}`)
  await press(other, '北岸茶业')
  await sees(other, '看了样盒，下周定稿')
  // A helper sees the credit limit but isn't offered to assign the customer to others.
  expect([await figure(other, '信用额度'), await other.getByText('🔀 分配').count()]).toEqual(['¥20,000', 0])

  const outside = await third.open('fn=vEntityAdmin')
  // The one customer is counted but not named, so an outsider learns that it exists and no more.
  await sees(outside, '当前账号仅可查看有权限的 0 / 1 条档案')
  expect(await outside.locator('#content').innerText()).not.toContain('北岸')
  // Asks the server directly, since a page could merely hide what it was sent. toEqual lets no
  // further field with a value through. The cast is there because the typed path has no query.
  expect(await third.send('GET /archive/detail?id=C-001' as 'GET /archive/detail')).toEqual({
    lockedBy: '许诺',
  })
  await outside.close()

  // The collaborator's page is still open when a manager takes them off the team.
  const managing = await leader.open('fn=vEntityAdmin')
  await press(managing, '北岸茶业')
  await press(managing, '🔀 分配')
  // The helper is already ticked, so this click takes them off.
  await managing.getByRole('group', { name: '协同人（可多选）' }).getByText('何川').click()
  await press(managing, '保存分配')
  await confirmed(managing, '已分配：负责人 许诺')
  // The open page still has its edit button, and pressing it must now be answered with a refusal.
  await press(other, '✏️ 编辑')
  await sees(other, '该档案由 许诺 负责')
  await Promise.all([managing.close(), other.close()])
})

test('a contract is checked, passes legal and the leader, and is renewed', async () => {
  await boss.send('POST /archive/add', {
    kind: 'customer',
    name: '南山书局',
    contact: '',
    tel: '',
    addr: '',
    tag: '',
  })
  const office = await boss.open('fn=vCtrReviewList', { size: 'desktop' })
  await press(office, '流程配置')
  await office.getByLabel('启用法务审核').check()
  await office.getByLabel('法务审核人').selectOption({ label: '路远（总经办）' })
  await office.getByLabel('领导审核级数').selectOption({ label: '1 级' })
  // One level is chosen but nobody is named for it, so the first save is turned down.
  await press(office, '保存配置')
  await sees(office, '请为每一级指定审批人')
  await office.getByLabel('第 1 级审批人').selectOption({ label: '方立（总经办）' })
  await press(office, '保存配置')
  await sees(office, '流程已保存')
  await press(office, '返回 审查记录')
  await press(office, '新建合同审查')
  // Starts listening before the press; the event could otherwise pass before anyone waits for it.
  const choosing = office.waitForEvent('filechooser')
  await press(office, '点击选择文件')
  // The 35.5% in this text is the figure that the check has to report below.
  const buffer = Buffer.from(`供货合同 甲方 乙方 违约金 35.5% ${'正文'.repeat(25)}`)
  await (await choosing).setFiles({ name: '南山-终版.txt', mimeType: 'text/plain', buffer })
  await sees(office, '已选择：南山-终版.txt')
  await press(office, '开始审查')
  await sees(office, '违约金比例 35.5%')
  await press(office, '确认无风险')
  await press(office, '确定')
  await sees(office, '待路远审核')

  // The order of the pairs matters: legal comes first, and the leader has nothing to approve until
  // that is done. After the first approval the contract waits for 方立, after the second it is
  // complete.
  for (const [approver, after] of [
    [third, '当前节点审批人：方立'],
    [leader, '当前状态：已完成'],
  ] as const) {
    const device = await approver.open()
    await openTab(device, '待办')
    // Anchored with its count, so each approver must have exactly one contract waiting.
    await press(device, /^合同审核 1$/)
    await press(device, '处理')
    await fill(device, { 审核意见: '可以签' })
    await press(device, /^通过$/)
    await sees(device, after)
    await device.close()
  }

  await press(office, '返回 合同管理')
  await press(office, /^＋ 新建$/)
  await press(office, '南山书局')
  // Ten days ahead falls within the 30 days that the reminder looks at.
  await fill(office, { 合同名称: '年度供货', '合同金额（元）': '120000', 到期日期: dayText(10) })
  await press(office, '保存合同')
  const no = `XS-${dayText().slice(0, 4)}-001`
  await confirmed(office, `合同已添加：${no}`)
  await press(office, no)
  await press(office, '＋ 添加节点')
  await fill(office, { 节点名称: '首批交付', 日期: dayText() })
  await press(office, '保存')
  await sees(office, '今天到期')
  const ledger = await leader.open()
  // Pressed before the renewal, because the workbench drops the reminder after it.
  await press(ledger, '1 份合同 30 天内到期')
  await press(office, '续签')
  await press(office, '确定')
  await confirmed(office, `已生成续签合同：${no}-R`)
  await sees(office, '年度供货（续签）')
  await office.close()

  // The workbench reminds of it no more; the ledger counts by the dates alone.
  await press(ledger, '即将到期')
  await sees(ledger, '已续签')
  await sees(ledger, '剩余 10 天')
  // The renewal repeats the amount, so 2 × 120,000 makes 24万. It ends later, which leaves one
  // contract due within 30 days: the old one.
  expect([await figure(ledger, '30 天内到期'), await figure(ledger, '销售合同额')]).toEqual(['1', '24万'])
  expect(await ledger.locator('#content .row').allInnerTexts()).toEqual([expect.stringContaining('已续签')])
  const hub = await leader.open('fn=vContractsHub')
  await sees(hub, '履约节点 0/1 · 下一节点 首批交付')
  await sees(hub, '销售合同（2） · 合计 ¥240,000')
  expect(await figure(hub, '30天内到期')).toBe('1份')
})

test('the register on the device outlives the page', async () => {
  const page = await boss.open('fn=vContractHome')
  // Empty although the company has two contracts by now: this register is kept apart from the
  // company's.
  await sees(page, '暂无合同')
  await press(page, '＋ 新增合同')
  await fill(page, { 合同名称: '厂房租赁', '金额(元)': '12.9' })
  await press(page, /^新增$/)
  await press(page, '✔ 完成')
  // Loads the page anew, so what shows next can't come from the old page's memory.
  await page.goto(`${house.address}local.html?fn=vContractHome`)
  await sees(page, '↺ 重开')
  expect(await figure(page, '合同总额')).toBe('¥12.90')
})

test('a supplier is added with a picture and a product, and offered in a purchase form', async () => {
  const page = await leader.open('fn=vEntityAdmin')
  await press(page, '供应商 ›')
  await press(page, '＋ 新增供应商')
  await page.getByLabel('供应商名称').fill('竹海纸业')
  await page.getByLabel('联系人姓名').fill('江帆')
  await page.getByLabel('供应类别').fill('纸张')
  await press(page, '保存')
  await press(page, '竹海纸业')
  const choosing = page.waitForEvent('filechooser')
  await press(page, '点击更换头像')
  // A screenshot serves as a real picture of some size. The 160 pixels expected below show that it
  // was scaled.
  await (await choosing).setFiles({ name: 'a.png', mimeType: 'image/png', buffer: await page.screenshot() })
  await confirmed(page, '头像已更新')
  const picture = page.locator('.face-button img')
  // naturalHeight is 0 until the picture has loaded, hence the polling.
  await expect.poll(() => picture.evaluate((img: HTMLImageElement) => img.naturalHeight)).toBe(160)

  await press(page, '＋ 添加产品')
  await fill(page, { 产品名称: '竹浆纸', '采购单价（元）': '0', 交期: '3 天' })
  await press(page, '保存产品')
  await confirmed(page, '单价需大于 0')
  // The refused form keeps its other fields: the name and the 3 days aren't typed again, and both
  // are seen later.
  await fill(page, { '采购单价（元）': '6800' })
  await press(page, '保存产品')
  await confirmed(page, '产品已添加：竹浆纸')
  await press(page, '✏️ 编辑')
  await fill(page, { 税号: '91330000', 负责人: '方立' })
  await press(page, '保存修改')
  await confirmed(page, '已保存')
  await sees(page, '91330000')
  await sees(page, '3 天')
  await page.close()

  // This employee couldn't open the customer above, yet may pick a supplier that is in someone
  // else's charge.
  const worker = await third.open('fn=vEntityAdmin')
  await press(worker, '发起审批')
  await press(worker, '原材料采购')
  await press(worker, /供应商/)
  await press(worker, '竹海纸业')
  await sees(worker, '✅ 已关联：竹海纸业')
})

test('an opportunity is won, and shows in the funnel', async () => {
  const page = await leader.open('go=crm')
  await page.locator('.tab', { hasText: '商机' }).click()
  await press(page, '+ 新建商机')
  await fill(page, { 商机名称: '年度画册', 金额: '8000' })
  await press(page, '保存')
  await press(page, '→赢单')
  await sees(page, '赢单 (1)')
  await press(page, '漏斗')
  await sees(page, '赢单率 100%（1胜/0负）')
  expect(await figure(page, '本月赢单')).toBe('¥8,000')
})

test('without a network the lists stay, and nothing typed is lost', async () => {
  const page = await leader.open('go=crm')
  await sees(page, '北岸茶业')
  // Cuts off the API alone, after the list has loaded, so there is something to keep showing.
  await page.route('**/api/**', (route) => route.abort())
  await press(page, '搜索')
  await sees(page, '网络错误，显示的是此前的数据')
  await sees(page, '北岸茶业')
  await page.unroute('**/api/**')

  await page.goto(`${house.address}local.html?fn=vEntityAdmin`)
  await press(page, '＋ 新增客户')
  await page.route('**/api/**', (route) => route.abort())
  await page.getByLabel('客户名称').fill('西岭文具')
  await press(page, '保存')
  await sees(page, '网络错误')
  await page.unroute('**/api/**')
  // Pressed without filling in the name again: the row can appear only if the failed save left it
  // in place.
  await press(page, '保存')
  await page.locator('.row', { hasText: '西岭文具' }).waitFor()
})
