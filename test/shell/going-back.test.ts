import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, openTab, press, signIn } from '../browser'

const house = await openHouse()

const title = (page: Page) => expect.poll(() => page.locator('#content h1').last().innerText())
const back = (page: Page) => page.evaluate(() => history.back())

test('five screens deep, a sheet, and all the way back with the system’s Back', async () => {
  const page = await house.open()
  await signIn(page, 'admin')
  const titles = [await page.innerText('#content h1')]
  const steps: [() => Promise<unknown>, string][] = [
    [() => openTab(page, '我的'), '.row:has-text("退出登录")'],
    [() => openTab(page, '消息'), 'h1:has-text("消息")'],
    [() => openTab(page, '通讯录'), '.people .row'],
    [() => page.locator('.people .row').last().click(), '.portrait'],
    [() => press(page, '编辑员工资料'), 'form'],
  ]
  for (const [go, sign] of steps) {
    await go()
    await page.waitForSelector(`#content ${sign}`)
    titles.push(await page.locator('#content h1').last().innerText())
  }
  expect(await page.evaluate(() => document.activeElement!.textContent)).toBe('编辑员工资料')
  await page.getByPlaceholder('11 位手机号').fill('12')
  await press(page, '保存修改')
  await page.waitForSelector('dialog[open]')

  await back(page)
  await page.waitForSelector('dialog', { state: 'detached' })
  expect(await page.getByPlaceholder('11 位手机号').inputValue()).toBe('12')
  for (const earlier of titles.toReversed().slice(1)) {
    await back(page)
    await title(page).toBe(earlier)
  }
  await back(page)
  await page.waitForURL('about:blank')
})

test('after returning by back links, one Back leaves the application', async () => {
  const page = await house.open()
  await signIn(page, 'admin')
  await openTab(page, '通讯录')
  await page.locator('.people .row').last().click()
  await page.waitForSelector('.portrait')
  await page.click('.back')
  await openTab(page, '工作台')
  await page.waitForSelector('.tiles')
  await back(page)
  await page.waitForURL('about:blank')
})
