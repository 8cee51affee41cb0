import axe from 'axe-core'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, openTab, signIn } from '../browser'

const house = await openHouse()

/** The watermark is faint, and the page doesn't zoom, on purpose. */
async function faultsOf(page: Page) {
  await page.waitForSelector('.spinner', { state: 'detached' })
  await page.evaluate(axe.source)
  const { violations } = await page.evaluate<axe.AxeResults>(
    `axe.run({ exclude: ['#__wm'] }, { preload: false, rules: { 'meta-viewport': { enabled: false }, 'meta-viewport-large': { enabled: false } } })`,
  )
  return violations.flatMap(({ id, nodes }) =>
    nodes.map((node) => `${id} ${node.html} ${node.any[0]?.message}`),
  )
}

test.each([
  ['phone', 'light'],
  ['phone', 'dark'],
  ['desktop', 'light'],
  ['desktop', 'dark'],
] as const)('the tabs and a chat are accessible: %s, %s', async (size, theme) => {
  const page = await house.open({ size, theme })
  await signIn(page, 'admin')
  const faults = await faultsOf(page)
  const tabs = {
    待办: '[aria-label="发起审批"]',
    通讯录: '.people',
    我的: '.row:has-text("退出登录")',
    消息: 'text=印刷车间群',
  }
  for (const [tab, sign] of Object.entries(tabs)) {
    await openTab(page, tab)
    await page.waitForSelector(sign)
    faults.push(...(await faultsOf(page)))
  }
  await page.click('text=印刷车间群')
  await page.waitForSelector('.bubble')
  faults.push(...(await faultsOf(page)))
  expect([...new Set(faults)]).toEqual([])

  await page.locator('.bubble').last().press('Enter')
  await page.waitForSelector('dialog .menu-item')
})
