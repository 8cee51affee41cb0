import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, openTab, signIn, signOut } from '../browser'

const house = await openHouse()

/** Answers the dialog that says this, by the button of that name. */
async function answer(page: Page, text: string, button = '知道了') {
  const box = page.locator(`dialog:has-text("${text}")`).last()
  const words = await box.innerText()
  await box.locator(`button:text-is("${button}")`).click()
  return words
}

async function enter(page: Page, password: string) {
  await page.fill('#u', 'wangwu')
  await page.fill('#p', password)
  await page.click('#loginBtn')
}

test('an administrator makes an account; its owner signs in elsewhere, loses the role, and sees it', async () => {
  const office = await house.open({ size: 'desktop' })
  await signIn(office, 'admin')
  await openTab(office, '我的')
  await office.click('.row:has-text("账号管理")')
  await office.click('text=＋ 新增账号 / 管理员')
  await office.getByLabel('登录账号').fill('wangwu')
  await office.getByLabel('姓名').fill('王五 <b>"老王"</b>')
  await office.getByLabel('角色').selectOption({ label: '管理层（管理员）' })
  await office.click('text=保存账号')
  const initial = /初始密码：(\S+)/.exec(await answer(office, '账号已创建'))![1]!

  // On a phone of their own, the way on leads through a password of their own.
  const phone = await house.open()
  await enter(phone, initial)
  await answer(phone, '首次登录', '修改密码')
  await phone.getByLabel('请输入原密码').fill('wrong-1234')
  await phone.getByLabel('请输入新密码').fill('mine-1234')
  await phone.getByLabel('请再次输入新密码').fill('mine-1234')
  await phone.click('button:text-is("修改密码")')
  await answer(phone, '修改失败：')
  // What was typed is still there.
  await phone.getByLabel('请输入原密码').fill(initial)
  await phone.click('button:text-is("修改密码")')
  await answer(phone, '密码已修改成功')
  await openTab(phone, '我的')
  await phone.click('.row:has-text("账号管理")')
  await phone.waitForSelector('#content:has-text("账号列表")')

  const own = office.locator('tr:has-text("wangwu")')
  await own.getByText('改角色').click()
  await answer(office, '当前：管理层', '员工')
  await own.getByText('员工', { exact: true }).waitFor()
  await openTab(phone, '我的')
  await phone.waitForSelector('.toast:has-text("你的角色已变更为员工")')
  await phone.locator('.row:has-text("账号管理")').waitFor({ state: 'detached' })

  // Without the back end, the phone knows them, until the back end has turned them away.
  await signOut(phone)
  await house.stop()
  await enter(phone, 'wrong-1234')
  await phone.waitForSelector('.toast:has-text("账号或密码错误")')
  await enter(phone, 'mine-1234')
  await phone.waitForSelector('#content .page')
  // What they enter now is theirs, as with the back end.
  expect(await phone.evaluate(() => JSON.parse(localStorage.getItem('ly_user')!).id)).toBeGreaterThan(0)
  await house.start()
  await own.getByText('禁用', { exact: true }).click()
  await answer(office, '已禁用账号')
  await phone.reload()
  await enter(phone, 'mine-1234')
  await phone.waitForSelector('.toast:has-text("已被停用")')
  await phone.waitForFunction(() => localStorage.getItem('ly_acc_v1') === '[]')
  await house.stop()
  await enter(phone, 'mine-1234')
  await phone.waitForSelector('.toast:has-text("连续失败")')
})
