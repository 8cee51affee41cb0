/** What a device does for its users: it leads them in once, and lets them back in by fingerprint. */
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { buildApp } from '../server/app'
import { COMPANY, openTestApp, PASSWORD, PHONES, type TestApp } from '../server/testing/app'

let at: TestApp
let app: ReturnType<typeof buildApp>
let browser: Browser
let context: BrowserContext
let page: Page
/**
 * Stands for the finger on the sensor: whether the next check recognises the user.
 */
let sensor: { recognises(user: boolean): Promise<unknown> }

beforeAll(async () => {
  // The pages have to be built before the app that serves them from dist/client. The cast keeps
  // TypeScript from resolving the script's types.
  const { build } = await import('../scripts/build.mjs' as string)
  await build()
  at = await openTestApp()
  app = buildApp(at.database, { pages: 'dist/client' })
  // Port 0 lets the system pick a free one, which is read back from the server before each test.
  await app.listen({ port: 0 })
  browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
}, 120_000)
afterAll(async () => {
  // If the setup fails halfway, some of these were never assigned, and the others must still be
  // closed.
  await browser?.close()
  await app?.close()
  await at?.close()
})

beforeEach(async () => {
  context = await browser.newContext()
  // This runs on every load of the context's pages, so reloads skip the first-use screens too.
  await context.addInitScript(() =>
    Object.assign(localStorage, { ly_welcome_ok: '1', ly_privacy_ok: '1', ly_industry: 'print' }),
  )
  page = await context.newPage()
  // The virtual authenticator is attached to this page through the DevTools session, so
  // fingerprint checks need no hardware and no prompt.
  const devtools = await context.newCDPSession(page)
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
  sensor = {
    recognises: (isUserVerified) =>
      devtools.send('WebAuthn.setUserVerified', { authenticatorId, isUserVerified }),
  }
  const { port } = app.server.address() as { port: number }
  await page.goto(`http://localhost:${port}/factory/local.html`)
})
afterEach(() => context.close())

/**
 * Signs in with the password, enters the first company and switches the fingerprint on. Both tests
 * that call it need the login this leaves on the device.
 */
async function enrol() {
  await page.fill('#u', PHONES.admin)
  await page.fill('#p', PASSWORD)
  await page.click('#loginBtn')
  await page.click(`#pickOv .row >> nth=0`)
  await page.click('#ava')
  await page.click('.row:has-text("指纹")')
  await page.click('text=知道了')
  await page.waitForSelector('.row:has-text("指纹"):has-text("已开启")')
}
const says = (text: string) => page.waitForSelector(`dialog:has-text("${text}")`)

test('lets the last user back in, without a network too, and nobody whom the device doesn’t recognise', async () => {
  await enrol()
  // The page can't sign in by itself while the back end doesn't answer.
  await context.route('**/api/**', (route) => route.abort())
  await page.reload()
  await sensor.recognises(false)
  await page.click('#bioBtn')
  await page.waitForSelector('text=生物识别未通过')
  expect(await page.inputValue('#u')).toBe(PHONES.admin)

  await sensor.recognises(true)
  // The back end is still cut off here, so the device lets the user in from what it has stored.
  await page.click('#bioBtn')
  await page.waitForSelector('.tiles')

  await page.reload()
  // Lifted only after the reload, or the page could sign in by itself before the button is tapped.
  await context.unroute('**/api/**')
  await page.click('#bioBtn')
  await page.waitForSelector('.tiles')
  expect(await page.evaluate(() => JSON.parse(localStorage.ly_company).id)).toBe(COMPANY)
})

test('a session that has ended, and an account that was disabled, stay out', async () => {
  await enrol()
  await context.route('**/api/**', (route) => route.abort())
  await page.reload()
  await page.waitForSelector('#bioBtn')
  await context.unroute('**/api/**')
  // The device keeps its token, but the server no longer knows it. Below, the token itself is
  // removed, which leads to a different message.
  await at.database.change(({ sql }) => sql`delete from sessions`)
  await page.click('#bioBtn')
  await says('登录已过期，请用密码重新登录')
  await page.click('text=知道了')

  await page.evaluate(() => localStorage.removeItem('ly_token'))
  await page.click('#bioBtn')
  await says('登录凭证已失效，请用密码重新登录')
  await page.click('text=知道了')

  // Writes a last login and an account list that exist on this device alone, so the answer rests
  // on the status stored here. The remembered company is removed first.
  const register = (st: string) =>
    page.evaluate((st) => {
      localStorage.removeItem('ly_company')
      localStorage.ly_last_login = JSON.stringify({
        name: '小周',
        role: 'staff',
        ac: { u: 'zhou', r: '员工' },
      })
      localStorage.ly_acc_v1 = JSON.stringify([{ u: 'zhou', st }])
    }, st)
  await register('禁用')
  await page.click('#bioBtn')
  await says('该账号已停用或删除')
  await page.click('text=知道了')
  await register('启用')
  await page.click('#bioBtn')
  await page.waitForSelector('.tiles')
})

test('a new device is led through welcome, consent and industry, once', async () => {
  // A page opened from the browser gets a context of its own, without the prepared storage.
  const fresh = await browser.newPage()
  await fresh.goto(page.url())
  await fresh.click('text=开始使用')
  await fresh.click('#privNo')
  await fresh.click('text=知道了')
  // The consent stays open, also for who starts again.
  await fresh.reload()
  await fresh.click('#privYes')
  await fresh.click('#indList .row:has-text("电子组装")')
  await fresh.waitForFunction(() => !document.querySelector('dialog'))
  // Waiting for a quiet network gives a late dialog time to appear, since the count is taken at
  // once.
  await fresh.reload({ waitUntil: 'networkidle' })
  expect(await fresh.locator('dialog').count()).toBe(0)
  expect(await fresh.evaluate(() => localStorage.ly_industry)).toBe('electron')
  await fresh.close()
})
