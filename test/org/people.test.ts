/*
 * Drives the organisation screens through real browser pages that share one house. The first test
 * carries an invitation code from an administrator's page to a newcomer's, then changes that
 * person's role and status on one page and waits for the effect on the other. The second renames,
 * moves and staffs a department as one account and reads the result as another. The third shows
 * departments under another industry's words and checks that the request still carries the stored
 * name.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, openTab, press, signIn } from '../browser'

const house = await openHouse()

/**
 * Waits for a dialog with this text before pressing, so the steps that follow know the answer has
 * been shown. The press gets the page and the button's text, not the dialog it waited for.
 */
const read = async (page: Page, text: string) => {
  await page.locator('dialog', { hasText: text }).waitFor()
  await press(page, '知道了')
}

test('someone joins by code, is given a role and loses it again, and the other screen follows', async () => {
  const admin = await house.open({ size: 'desktop' })
  await signIn(admin, 'admin')
  await openTab(admin, '通讯录')
  await press(admin, '邀请')
  await press(admin, '生成邀请二维码')
  // textContent waits for the element, so the code is read once the invitation has been drawn.
  const code = (await admin.textContent('.invitation b'))!

  const newcomer = await house.open()
  await press(newcomer, '有邀请码')
  await newcomer.fill('dialog input', code)
  await press(newcomer, '确定')
  // The name holds quotes and a tag. Were a screen to take it as markup, the tag would vanish from
  // the text and the later lookups by this same string would find no row.
  await newcomer.getByLabel('你的姓名').fill('钱 "小" <b>')
  await newcomer.getByLabel('手机号（用于登录）').fill('13900000077')
  await newcomer.getByLabel('设置登录密码').fill('secret-7')
  await press(newcomer, '确认加入')
  await read(newcomer, '申请已提交')

  await press(admin, '返回')
  // The administrator's page was open before the application was sent. Waiting for the count to
  // reach 1 keeps the next press from opening a list that is still empty.
  await admin.locator('button:has-text("待审核") .count', { hasText: '1' }).waitFor()
  await press(admin, '待审核')
  await admin.getByLabel('职务').fill('业务员')
  await press(admin, '✓ 通过')
  await read(admin, '已通过')
  await admin.getByText('暂无待审核申请').waitFor()

  await newcomer.fill('#u', '13900000077')
  await newcomer.fill('#p', 'secret-7')
  await newcomer.click('#loginBtn')
  await newcomer.locator('.tile', { hasText: '工资条' }).waitFor()

  // Begins at the contacts tab, because a call ends on the person's own page and the next one has
  // to find the row in the list again.
  const giveRole = async (role: string) => {
    await openTab(admin, '通讯录')
    await admin.locator('.row', { hasText: '钱 "小" <b>' }).click()
    await press(admin, '编辑员工资料')
    await admin.getByLabel('角色').selectOption(role)
    await press(admin, '保存修改')
    await read(admin, '员工资料已更新')
  }
  await giveRole('中层')
  // The newcomer's page has not been signed in again since the change. Opening a tab is enough to
  // bring the notice, and the workbench then gains the tile that goes with the role.
  await openTab(newcomer, '通讯录')
  await newcomer.locator('.toast', { hasText: '你的角色已变更为中层' }).waitFor()
  await openTab(newcomer, '工作台')
  await newcomer.locator('.tile', { hasText: '客户管理' }).waitFor()
  await openTab(newcomer, '通讯录')
  await press(newcomer, '邀请')
  await press(newcomer, '生成邀请二维码')
  await newcomer.waitForSelector('.invitation b')

  // The role goes while its screen is open: the next request is refused, and the page becomes that of an employee.
  await giveRole('员工')
  await press(newcomer, '生成邀请二维码')
  await read(newcomer, '没有权限')
  await openTab(newcomer, '工作台')
  await newcomer.locator('.tile', { hasText: '工资条' }).waitFor()

  // The last save left the administrator on the person's page, so this returns to the list first.
  await admin.locator('.back').click()
  await admin.locator('.row', { hasText: '钱 "小" <b>' }).click()
  await press(admin, '编辑员工资料')
  await admin.getByLabel('状态').selectOption('停用')
  await press(admin, '保存修改')
  await read(admin, '员工资料已更新')
  await openTab(newcomer, '通讯录')
  // Disabling the account ends the session that is already open: the newcomer meets this dialog on
  // changing tabs, without having signed out.
  await newcomer.locator('dialog', { hasText: '登录已失效' }).waitFor()
})

test('a department gets a new name, a head and a person, and a colleague sees it', async () => {
  const [one, other] = [await house.open({ size: 'desktop' }), await house.open()]
  await signIn(one, 'admin')
  await signIn(other, 'manager')
  // Loads a screen directly through the address. The document is loaded anew, so the session from
  // signIn has to outlast it.
  const open = (page: Page, screen: string) => page.goto(`${house.address}local.html?fn=${screen}`)
  await open(one, 'vOrgMgr')
  const dept = (page: Page, name: string) => page.locator('.dept', { hasText: name })
  await dept(one, '└ 印刷车间').getByRole('button', { name: '改名' }).first().click()
  await one.fill('dialog input', '印刷一车间')
  await press(one, '确定')
  await dept(one, '└ 印刷一车间').getByRole('button', { name: '⬆ 上级' }).click()
  const parents = one.getByRole('dialog').filter({ hasText: '上级部门' })
  // A department is not offered as its own parent, which would close the tree into a loop.
  expect(await parents.getByRole('button', { name: '印刷一车间' }).count()).toBe(0)
  // Without exact, the name would match as a substring and could fit longer names too.
  await parents.getByRole('button', { name: '总经办', exact: true }).click()
  await dept(one, '└ 印刷一车间').getByText('上级：总经办').waitFor()
  await one.getByLabel('选择员工').selectOption({ label: '郑文静（当前：财务部 · 会计）' })
  await one.getByLabel('调入部门').selectOption('印刷一车间')
  await one.getByLabel('调入岗位').fill('统计')
  await press(one, '确认调整')
  await read(one, '郑文静 已调整至 印刷一车间 · 统计')
  await dept(one, '└ 印刷一车间').getByRole('button', { name: '设置主管' }).click()
  await one.locator('.chip', { hasText: '郑文静' }).click()
  await press(one, '保存主管')
  await read(one, '副主管：郑文静')

  await open(other, 'vOrg')
  const card = dept(other, '└ 印刷一车间')
  await card.getByText('主管：周建军、郑文静').waitFor()
  await card.click()
  await other.locator('.row', { hasText: '郑文静' }).waitFor()
  // count() looks once and does not wait, so the moved person's row is awaited before counting.
  expect(await other.locator('.row').count()).toBe(2)
})

test('another industry’s device shows the demonstration’s departments in its words, and saves their own names', async () => {
  const page = await house.open()
  await signIn(page, 'admin')
  // An init script runs ahead of the page's own scripts on a load, so the industry is in place
  // when the reload starts the application. The document already open is not affected.
  await page.addInitScript(() => localStorage.setItem('ly_industry', 'electron'))
  await page.reload()
  await openTab(page, '通讯录')
  await page.getByText('组装车间').first().waitFor()
  // Comes after the wait for a translated name; on a page not yet drawn this check would pass
  // without proving anything.
  expect(await page.innerText('#content')).not.toMatch(/后道车间|机长|装订工/)

  await page.goto(`${house.address}local.html?fn=vInvitePage`)
  await page.getByLabel('加入后归属部门').selectOption({ label: '组装车间' })
  // The wait starts before the click and is awaited after it. Awaited here, it would hold the test
  // up before the request could be sent.
  const sent = page.waitForRequest('**/company/invite/create')
  await page.getByRole('button', { name: '生成邀请二维码' }).click()
  // The option chosen reads 组装车间, yet the request must say 后道车间: the industry's words are for
  // display, and the stored name stays as it was.
  expect((await sent).postDataJSON()).toMatchObject({ deptName: '后道车间' })
})
