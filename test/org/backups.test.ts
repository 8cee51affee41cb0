/*
 * Carries a user's locally stored customers to another browser in two ways: by a backup in the
 * cloud, and by an exported file under a pass phrase. Both tests sign in as the same administrator
 * in fresh pages, write the customers straight into `localStorage` and compare the stored text
 * after the restore, which reloads the page.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, openTab, PASSWORD, signIn } from '../browser'

const house = await openHouse()

async function open(page: Page, screen: '云端备份' | '安全中心') {
  await openTab(page, '我的')
  await page.click(`.row:has-text("${screen}")`)
  await page.waitForSelector(`h1:has-text("${screen}")`)
}

/** Answers the question that is open, with a text where it asks for one. */
async function answer(page: Page, text?: string) {
  if (text) await page.fill('#answer', text)
  await page.click('dialog .btn.main')
}

/**
 * Quotes, angle brackets and Chinese characters must all come back unchanged, as the stored
 * strings are compared whole.
 */
const CUSTOMERS = '[{"n":"海纳 \\"纸业\\" <集团>"}]'
const enterCustomers = (page: Page) =>
  page.evaluate((text) => localStorage.setItem('ly_cust_v2@8', text), CUSTOMERS)

const stored = (page: Page, key: string) => page.evaluate((key) => localStorage.getItem(key), key)

test('a backup made on the phone comes back on the desktop, where the user stays signed in; a colleague sees none', async () => {
  const [phone, desktop, other] = [
    await house.open(),
    await house.open({ size: 'desktop' }),
    await house.open(),
  ]
  await signIn(phone, 'admin')
  await enterCustomers(phone)
  await phone.evaluate(() => {
    for (const key of ['ly_cust_v2@9', 'ly_favs@8.3']) localStorage.setItem(key, 'not the user’s')
  })
  await open(phone, '云端备份')
  await phone.click('text=还没有备份')
  await phone.click('button:has-text("立即备份到云端")')
  await phone.waitForSelector('.row:has-text("手动备份")')

  await signIn(other, 'staff')
  await open(other, '云端备份')
  await other.waitForSelector('text=还没有备份')

  await signIn(desktop, 'admin')
  // Kept to show that the restore leaves the desktop's own session alone and doesn't bring in the
  // phone's.
  const token = await stored(desktop, 'ly_token')
  await open(desktop, '云端备份')
  await desktop.click('button:has-text("恢复")')
  // The wait for the reload is registered before the confirmation that causes it.
  await Promise.all([desktop.waitForEvent('load'), answer(desktop)])
  await desktop.waitForSelector('.tiles')
  expect(await stored(desktop, 'ly_cust_v2@8')).toBe(CUSTOMERS)
  expect([await stored(desktop, 'ly_cust_v2@9'), await stored(desktop, 'ly_favs@8.3')]).toEqual([null, null])
  expect(await stored(desktop, 'ly_token')).toBe(token)

  await open(desktop, '云端备份')
  await desktop.click('button:has-text("删除")')
  await answer(desktop)
  await desktop.waitForSelector('text=还没有备份')
})

test('a file under a pass phrase takes what the vault protects to another browser', async () => {
  const [phone, desktop] = [await house.open(), await house.open({ size: 'desktop' })]
  await signIn(phone, 'admin')
  await enterCustomers(phone)
  await open(phone, '安全中心')
  await phone.click('button:has-text("开启保险箱")')
  await answer(phone, PASSWORD)
  await phone.waitForSelector('dialog:has-text("✅ 保险箱已开启")')
  await answer(phone)
  // With the vault open for use, the entry is stored encrypted. The desktop has no vault, and
  // there the import must yield plain text again.
  expect(await stored(phone, 'ly_cust_v2@8')).toMatch(/^ENC1:/)
  await phone.click('button:has-text("导出加密备份")')
  const [file] = await Promise.all([phone.waitForEvent('download'), answer(phone, '海纳百川')])

  await signIn(desktop, 'admin')
  await open(desktop, '安全中心')
  const [chooser] = await Promise.all([
    desktop.waitForEvent('filechooser'),
    desktop.click('button:has-text("导入备份")'),
  ])
  await chooser.setFiles(await file.path())
  await answer(desktop, '海纳百川')
  // Names its dialog, unlike `answer`, which would press the main button of whichever dialog is
  // found first, perhaps still the one for the pass phrase.
  await desktop.click('dialog:has-text("确定恢复") .btn.main')
  await desktop.waitForSelector('dialog:has-text("恢复完成")')
  await Promise.all([desktop.waitForEvent('load'), answer(desktop)])
  await desktop.waitForSelector('.tiles')
  expect(await stored(desktop, 'ly_cust_v2@8')).toBe(CUSTOMERS)
})
