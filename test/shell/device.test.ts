/** What a device does for its users: it leads them in once, and lets them back in by fingerprint. */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, openTab, PASSWORD, PHONES, signIn } from '../browser'

const house = await openHouse()

test('a new device is led through welcome, consent and industry, once', async () => {
  const page = await house.open({ isNew: true })
  await page.click('text=开始使用')
  await page.waitForSelector('#privWrap')
  // The consent stays open, also for who presses the escape key, refuses or starts again.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.click('#privNo')
  await page.click('text=知道了')
  await page.reload()
  await page.click('#privYes')
  await page.click('#indList .row:has-text("电子组装")')
  await page.waitForFunction(() => !document.querySelector('dialog'))
  await page.reload({ waitUntil: 'networkidle' })
  expect(await page.locator('dialog').count()).toBe(0)
  await signIn(page, 'staff')
  await openTab(page, '我的')
  await page.waitForSelector('#indTag:has-text("电子组装")')
})

/** Gives the page's device a fingerprint sensor, and switches unlocking on. */
async function enrol(page: Page) {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('WebAuthn.enable')
  const { authenticatorId } = await devtools.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      transport: 'internal',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
    },
  })
  await signIn(page, 'admin')
  await openTab(page, '我的')
  await page.click('text=安全中心')
  await page.click('text=开启生物识别')
  await page.click('text=知道了')
  await page.waitForSelector('.guard-state:has-text("指纹"):has-text("已开启")')
  return {
    recognises: (isUserVerified: boolean) =>
      devtools.send('WebAuthn.setUserVerified', { authenticatorId, isUserVerified }),
  }
}

/** While the back end doesn't answer, the page can't sign in by itself, and the card offers the fingerprint. */
async function reopenOffline(page: Page) {
  await page.context().route('**/api/**', (route) => route.abort())
  await page.reload()
  await page.waitForSelector('#bioBtn')
}

test('a fingerprint lets the last user back in, without a network too, and nobody else', async () => {
  const page = await house.open()
  const sensor = await enrol(page)
  await reopenOffline(page)
  await sensor.recognises(false)
  await page.click('#bioBtn')
  await page.waitForSelector('text=生物识别未通过')
  expect(await page.inputValue('#u')).toBe(PHONES.admin)

  await sensor.recognises(true)
  await page.click('#bioBtn')
  await page.waitForSelector('.tiles')

  await page.reload()
  await page.waitForSelector('#bioBtn')
  await page.context().unroute('**/api/**')
  await page.click('#bioBtn')
  await page.waitForSelector('.tiles')
})

test('a fingerprint opens no session that has ended, and no account that was disabled', async () => {
  const page = await house.open()
  await enrol(page)
  await reopenOffline(page)
  // The account moves to another phone, which ends the session on this one.
  await signIn(await house.open(), 'admin')
  await page.context().unroute('**/api/**')

  async function unlock(answer: string | RegExp) {
    await page.click('#bioBtn')
    await page.locator('dialog', { hasText: answer }).waitFor()
    await page.click('text=知道了')
  }
  // The page goes on asking by itself, and may have learned already that the session has ended.
  await unlock(/登录(已过期|凭证已失效)，请用密码重新登录/)
  await page.evaluate(() => localStorage.removeItem('ly_token'))
  await unlock('登录凭证已失效，请用密码重新登录')

  // Without a network the password opens an account of the device alone, and then the fingerprint does.
  await signIn(page, 'admin')
  await page.waitForFunction(() => localStorage.getItem('ly_acc_v1')?.includes('hash'))
  await page.context().route('**/api/**', (route) => route.abort())
  await page.evaluate(() => localStorage.removeItem('ly_token'))
  await page.reload()
  await page.fill('#p', PASSWORD)
  await page.click('#loginBtn')
  await page.waitForSelector('.tiles')
  await page.reload()
  await page.click('#bioBtn')
  await page.waitForSelector('.tiles')
  await page.evaluate(() => (localStorage.ly_acc_v1 = '[]'))
  await page.reload()
  await unlock('该账号已停用或删除')
})

test('a user signs another device out', async () => {
  const desktop = await house.open({ size: 'desktop' })
  await signIn(desktop, 'manager')
  const phone = await house.open()
  await signIn(phone, 'manager')
  await openTab(phone, '我的')
  await phone.click('text=登录设备')
  await phone.waitForSelector('.row:has-text("Pixel 8"):has-text("本机")')
  await phone.click('.row:has-text("电脑") >> text=下线')
  await phone.click('dialog >> text=确定 >> nth=-1')
  await phone.waitForSelector('text=已下线')
  await desktop.reload()
  await desktop.waitForSelector('#login:visible')
})

test('whoever leaves the device alone is signed out before they are told', async () => {
  const page = await house.open({ ownClock: true })
  await signIn(page, 'staff')
  await page.clock.fastForward('29:00')
  expect(await page.evaluate(() => Boolean(localStorage.ly_token))).toBe(true)
  await page.clock.fastForward('02:00')
  await page.waitForSelector('dialog:has-text("已超过 30 分钟无操作")')
  await page.reload()
  await page.waitForSelector('#login:visible')
})
