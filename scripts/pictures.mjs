/** Makes the README's pictures anew, from a demonstration company that nobody has touched. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { shiftClock } from '../test/clock.mjs'
import { build, install } from './build.mjs'
import { findChromium, needChromium } from './chromium.mjs'

const PASSWORD = 'pictures-1'
const PHONES = { admin: '13800000001', manager: '13800000002', staff: '13800000003' }
const SIZES = {
  desktop: { viewport: { width: 1280, height: 800 } },
  phone: { viewport: { width: 390, height: 844 }, deviceScaleFactor: 1.25, hasTouch: true, isMobile: true },
}

/** `link` opens a screen other than the workbench; the page is scrolled to the card that holds the text `from`. */
const PICTURES = [
  { name: 'workbench', role: 'admin', size: 'desktop', theme: 'light', from: '常用自助' },
  {
    name: 'cockpit',
    role: 'admin',
    size: 'desktop',
    theme: 'dark',
    link: 'fn=vExecDash',
    from: '全局经营分析',
  },
  { name: 'worker', role: 'staff', size: 'phone', theme: 'light' },
  { name: 'production', role: 'manager', size: 'phone', theme: 'dark', link: 'go=mes', from: '产线模拟图' },
  { name: 'warehouse', role: 'manager', size: 'phone', theme: 'light', link: 'go=wms' },
  { name: 'approvals', role: 'admin', size: 'phone', theme: 'dark', link: 'fn=vApprovalCenter' },
]

/** The back end and the devices all live at 10:20 of the next Wednesday in China, whenever this runs. */
const moment = new Date()
moment.setUTCDate(moment.getUTCDate() + ((10 - moment.getUTCDay()) % 7))
const lead = moment.setUTCHours(2, 20, 0, 0) - Date.now()

install()
needChromium()
await build()
const { chromium } = await import('playwright-core')

const browser = await chromium.launch({ executablePath: findChromium() })
const folder = mkdtempSync(join(tmpdir(), 'factory-pictures-'))
const leadFile = join(folder, 'lead')
writeFileSync(leadFile, String(lead))
const server = spawn(process.execPath, ['--import=./test/clock.mjs', 'dist/server/main.js'], {
  env: {
    ...process.env,
    CLOCK_LEAD_FILE: leadFile,
    PORT: '0',
    DATA_DIR: folder,
    DATABASE_URL: '',
    DEMO_PASSWORD: PASSWORD,
  },
  stdio: ['ignore', 'pipe', 'inherit'],
})
const ended = once(server, 'exit')
try {
  const [greeting] = await Promise.race([once(server.stdout, 'data'), ended])
  const address = /http:\S+/.exec(greeting)?.[0]
  if (!address) throw new Error('The back end did not start.')
  mkdirSync('docs/pictures', { recursive: true })
  for (const picture of PICTURES) {
    const file = `docs/pictures/${picture.name}.webp`
    const bytes = await take(address, picture)
    writeFileSync(file, bytes)
    console.log(`${file}  ${Math.round(bytes.length / 1000)} kB`)
  }
} finally {
  await browser.close()
  server.kill('SIGTERM')
  await ended
  rmSync(folder, { recursive: true, force: true })
}

async function take(address, { role, size, theme, link, from }) {
  const device = await browser.newContext({
    ...SIZES[size],
    locale: 'zh-CN',
    timezoneId: 'Asia/Shanghai',
    reducedMotion: 'reduce',
  })
  // The device is past the welcome, the consent and the choice of an industry.
  const known = { ly_welcome_ok: '1', ly_privacy_ok: '1', ly_industry: 'print', themeMode: theme }
  await device.addInitScript((known) => void Object.assign(localStorage, known), known)
  await device.addInitScript(`(${shiftClock})(() => ${lead})`)
  const page = await device.newPage()
  await page.goto(`${address}local.html`)
  await page.fill('#u', PHONES[role])
  await page.fill('#p', PASSWORD)
  await page.click('#loginBtn')
  await page.click('#pickOv .row:has-text("演示工厂")')
  await page.waitForSelector('.tiles')
  await page.goto(`${address}local.html${link ? `?${link}` : ''}`, { waitUntil: 'networkidle' })
  if (from) await page.locator('.card', { hasText: from }).first().evaluate(bringToTop)
  await page.mouse.move(0, 0)

  // Chromium itself writes WebP, which is a fraction of a PNG.
  const { viewport, deviceScaleFactor: scale = 1 } = SIZES[size]
  const tools = await device.newCDPSession(page)
  const clip = { x: 0, y: await page.evaluate(() => scrollY), ...viewport, scale }
  const { data } = await tools.send('Page.captureScreenshot', { format: 'webp', quality: 85, clip })
  await device.close()
  return Buffer.from(data, 'base64')
}

/** Runs in the page. The card comes to stand just below the top bar. */
function bringToTop(card) {
  card.style.scrollMarginTop = '66px'
  card.scrollIntoView()
}
