/*
 * Takes cloud backups through a full round on real pages: the phone saves its local data, a
 * colleague finds nothing, and the desktop restores the backup and then deletes it. One server
 * serves the whole file, while each person gets a device with its own storage. After the test the
 * list of page faults must be empty.
 */
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type House, openHouse, openTab, signIn } from './browser'

let house: House
beforeAll(async () => void (house = await openHouse()))
afterEach(() => expect(house.faults()).toEqual([]))
afterAll(() => house.close())

async function openBackups(page: Page) {
  await openTab(page, '我的')
  await page.click('.row:has-text("云端备份")')
  await page.waitForSelector('h1:has-text("云端备份")')
}

const stored = (page: Page, key: string) => page.evaluate((key) => localStorage.getItem(key), key)

test('a backup made on the phone comes back on the desktop, where the user stays signed in; a colleague sees none', async () => {
  const [phone, desktop, other] = [
    await house.open(),
    await house.open({ size: 'desktop' }),
    await house.open(),
  ]
  // Quotes, angle brackets and Chinese text have to survive the trip, since the desktop's value is
  // compared with this very string.
  const customers = '[{"n":"海纳 \\"纸业\\" <集团>"}]'
  await signIn(phone, 'admin')
  await phone.evaluate((text) => {
    localStorage.setItem('ly_cust_v1@8', text)
    localStorage.setItem('ly_cust_v1@9', 'another company’s')
  }, customers)
  await openBackups(phone)
  await phone.click('text=还没有备份')
  await phone.click('button:has-text("立即备份到云端")')
  await phone.waitForSelector('.row:has-text("手动备份")')

  await signIn(other, 'staff')
  await openBackups(other)
  await other.waitForSelector('text=还没有备份')

  await signIn(desktop, 'admin')
  const token = await stored(desktop, 'ly_token')
  await openBackups(desktop)
  await desktop.click('button:has-text("恢复")')
  // Agreeing reloads the page. The wait for the load starts together with the tap, as an event
  // that fires before anyone waits for it is lost.
  await Promise.all([desktop.waitForEvent('load'), desktop.click('dialog .btn.main')])
  await desktop.waitForSelector('.tiles')
  expect(await stored(desktop, 'ly_cust_v1@8')).toBe(customers)
  // The phone had this key too, but it belongs to another company number, so it must not travel
  // along.
  expect(await stored(desktop, 'ly_cust_v1@9')).toBe(null)
  expect(await stored(desktop, 'ly_token')).toBe(token)

  await openBackups(desktop)
  await desktop.click('button:has-text("删除")')
  await desktop.click('dialog .btn.main')
  await desktop.waitForSelector('text=还没有备份')
})
