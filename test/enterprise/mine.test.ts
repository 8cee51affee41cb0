/*
 * Runs three scenarios in browser pages against the one house that `openHouse` starts. The first
 * carries a changed name, face and logo between two signed-in pages, the second checks where the
 * administrators' addresses lead with and without the right session, and the third hands a company
 * to another member. Much of the administration page sits in an iframe, so those steps go through
 * a frame locator. `choose` supplies a picture of known size and `width` reads the size that is
 * then shown.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, openTab, signIn } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

/** A picture of one colour, as a file that someone chooses. */
async function choose(page: Page, act: () => Promise<void>) {
  const png = await page.evaluate(() => {
    const canvas = document.createElement('canvas')
    canvas.width = 600
    canvas.height = 300
    canvas.getContext('2d')!.fillRect(0, 0, 600, 300)
    // A data URL is a header, a comma and the base64 text; the part after the comma is what
    // `Buffer.from` decodes below.
    return canvas.toDataURL('image/png').split(',')[1]!
  })
  // The wait is registered before `act` clicks, because an event that fires first would be missed.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), act()])
  await chooser.setFiles({ name: '照片.png', mimeType: 'image/png', buffer: Buffer.from(png, 'base64') })
}

/** The natural width of a picture that has loaded. */
const width = (page: Page, place: string) =>
  page.waitForFunction((place) => document.querySelector<HTMLImageElement>(place)?.naturalWidth, place)

test('a new name, picture and logo show in the bars of another browser when its user comes back', async () => {
  const phone = await house.open()
  const office = await house.open({ size: 'desktop', theme: 'dark' })
  await signIn(phone, 'admin')
  await signIn(office, 'admin')

  await openTab(phone, '我的')
  await phone.click('text=编辑资料')
  await choose(phone, () => phone.click('.face-button.large'))
  await phone.waitForSelector('text=头像已选择，点保存生效')
  await phone.getByLabel('昵称').fill('陈国梁（总经理）')
  await phone.click('text=保存')
  await phone.waitForSelector('text=容易与同事「陈国梁」混淆')
  // What was chosen is still there for another try.
  await phone.getByLabel('昵称').fill('岚总 <b>')
  await phone.click('text=保存')
  // The name holds markup on purpose: if the page took it as HTML, `<b>` would become an element
  // and the text would not match.
  await phone.waitForSelector('#meHead h1:has-text("岚总 <b>")')
  // The chosen picture was 600 by 300, so a width of 200 shows that a reduced one is displayed.
  expect(await (await width(phone, '#ava img')).jsonValue()).toBe(200)

  // The office page is not reloaded; the focus event stands for its user coming back to the
  // window.
  await office.evaluate(() => dispatchEvent(new Event('focus')))
  await office.waitForSelector('#side footer:has-text("岚总 <b>")')
  await width(office, '#side footer img')

  await office.click('#side :text("管理后台")')
  await office.waitForURL('**/admin.html')
  await office.click('nav :text("企业设置")')
  const settings = office.frameLocator('iframe')
  // The click lands inside the iframe, but the `filechooser` event is raised on the page that
  // holds it, so `choose` gets `office`.
  await choose(office, () => settings.locator('#coLogoBox').click())
  await settings.locator('#coLogoBox img').waitFor()
  await phone.evaluate(() => dispatchEvent(new Event('focus')))
  expect(await (await width(phone, '.top .logo img')).jsonValue()).toBe(256)
})

test('the administrators’ pages are for administrators, and end with the session', async () => {
  const page = await house.open({ size: 'desktop' })
  const pages = ['admin.html', 'audit.html']
  // Nobody has signed in on this page yet, so both addresses must end at `#u`.
  for (const name of pages) {
    await page.goto(house.address + name)
    await page.waitForSelector('#u')
  }
  await signIn(page, 'manager')
  // The same addresses lead a signed-in manager to the tiles instead.
  for (const name of pages) {
    await page.goto(house.address + name)
    await page.waitForSelector('.tiles')
  }
  await page.click('#side :text("管理后台")')
  await page.waitForSelector('h1:has-text("组织架构管理")')

  const office = await house.open({ size: 'desktop' })
  await signIn(office, 'admin')
  await openTab(office, '我的')
  await office.click('text=操作日志（安全审计）')
  await office.frameLocator('iframe').locator('text=全部操作记录').waitFor()
  // A page from the same context shares the session with `office`, so signing out here must send
  // the untouched `office` page to `#u`.
  const window = await office.context().newPage()
  await window.goto(house.address + 'local.html')
  await openTab(window, '我的')
  await window.click('text=退出登录')
  await window.click('dialog button:text-is("确定")')
  await office.waitForSelector('#u')
})

test('who hands the company over is still at the roles of the administrators’ page', async () => {
  const owner = await newCompany(house)
  await owner.hire('孙立', '中层')
  const page = await owner.open()
  await page.goto(`${house.address}admin.html#vPerm`)
  const roles = page.frameLocator('iframe')
  // Two members: the owner and the one person hired above.
  await roles.getByText('成员（2）').click()
  await roles.getByRole('button', { name: '移交主管理员' }).click()
  await roles.getByRole('dialog').getByRole('button', { name: '孙立' }).click()
  // Two dialogs follow each other, the question and then the notice. Filtering by text keeps the
  // second round from clicking in the first dialog.
  for (const text of ['确认把主管理员移交给 孙立', '已移交']) {
    const dialog = roles.getByRole('dialog').filter({ hasText: text })
    await dialog
      .getByRole('button', { name: /^(知道了|确定|确认)$/ })
      .last()
      .click()
  }
  await roles.getByText('当前角色：未分配').waitFor()
})
