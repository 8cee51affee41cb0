/*
 * Checks what the workbench shows to different roles and companies. In the first test an
 * administrator edits it on a phone while a colleague's page stays open, and the colleague must
 * then see each change. The second compares the demonstration company, which `enter` opens when no
 * company is given, with another one that must show no invented figures.
 */
import { expect, test } from 'vitest'
import { openHouse, openTab, OTHER_COMPANY, signIn } from '../browser'

const house = await openHouse()

async function enter(role: Parameters<typeof signIn>[1], size: 'phone' | 'desktop', company?: string) {
  const page = await house.open({ size })
  await signIn(page, role, company)
  return page
}

test('an administrator sets the workbench up on the phone, and a colleague finds it so', async () => {
  const colleague = await enter('manager', 'desktop', OTHER_COMPANY)
  const shown = colleague.locator('#content')
  await shown.getByText('通用制造业 · 专用').waitFor()
  // `count` doesn't wait, so the text above has to appear first; otherwise a page still loading
  // would pass as one without the button.
  expect(await shown.getByRole('button', { name: '编辑工作台' }).count()).toBe(0)

  const admin = await enter('admin', 'phone', OTHER_COMPANY)
  await admin.getByRole('button', { name: '编辑工作台' }).click()
  const editor = admin.getByRole('dialog').last()
  await editor.getByRole('button', { name: '行业卡片' }).click()
  // The tags in the name must reach the colleague as typed, since the button is later looked for
  // by this very text.
  await editor.getByRole('textbox', { name: '名称' }).first().fill('夜班 <b>排程</b>')
  await editor.getByRole('button', { name: '保存' }).click()
  await admin.getByText('已保存 8 张').waitFor()
  await editor.getByRole('button', { name: '企业风采' }).click()
  await editor.getByRole('textbox').fill(`${house.address}icons/icon-512.png`)
  await editor.getByRole('button', { name: '添加' }).click()
  await editor.getByRole('textbox').fill('质量月')
  await editor.getByRole('button', { name: '确定' }).click()
  await admin.getByText('✅ 已添加').waitFor()
  await editor.getByRole('button', { name: '关闭' }).click()

  // The page stood open; its user comes back to it.
  await colleague.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await shown.getByRole('button', { name: '夜班 <b>排程</b>' }).waitFor()
  await shown.getByRole('img', { name: '质量月' }).waitFor()

  await editor.getByRole('checkbox', { name: '显示客户管理' }).uncheck()
  // Two taps bring this entry from third place to first. After the first tap its button is the
  // second of its kind, which is what the wait below checks.
  const up = editor.getByRole('button', { name: '上移ERP 业务' })
  await up.click()
  // The entry has moved away from under the pointer before the next tap.
  await editor.getByRole('button', { name: /^上移/ }).nth(1).and(up).waitFor()
  await up.click()
  await editor.getByRole('button', { name: '保存布局' }).click()
  await admin.getByText('✅ 工作台已更新').waitFor()

  await openTab(colleague, '工作台')
  // The old layout may still be showing just after the tab opens, so the first tile is polled.
  // Once it has changed, the hidden entry can be counted without waiting.
  await expect.poll(() => shown.locator('.tile').first().innerText()).toContain('ERP 业务')
  expect(await shown.getByText('客户管理').count()).toBe(0)
  await shown.locator('.tile').first().click()
  await shown.getByRole('heading', { level: 1, name: 'ERP' }).waitFor()
})

test('invented figures stay in the demonstration company', async () => {
  const worker = await enter('staff', 'phone')
  await worker.getByText('MO-2411-88').waitFor()
  const manager = await enter('manager', 'desktop')
  await manager.getByText('本周订单额（万元）').waitFor()

  const real = await enter('manager', 'desktop', OTHER_COMPANY)
  await real.getByText('企业成员').waitFor()
  // The whole list is compared, so a second figure beside the 3 members would fail as well.
  expect(await real.locator('.kpi').allInnerTexts()).toEqual([expect.stringContaining('3人')])
  const realWorker = await enter('staff', 'phone', OTHER_COMPANY)
  await realWorker.getByText('今天没有分配给你的工序').waitFor()
  // Leaves out whatever mentions 今日排班. Of the remaining figures and rows exactly one may be there,
  // so an invented work order beside it would make two.
  const shown = realWorker.locator('.kpi, .row').filter({ hasNotText: '今日排班' })
  expect(await shown.count()).toBe(1)
})
