/** The system as its users have it: the built server on a port and a data folder of its own, and browsers. */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, afterEach, expect } from 'vitest'
import { instantOf } from '../api/times'
import { findChromium } from '../scripts/chromium.mjs'
import { freePort } from '../server/testing/ports'
import { shiftClock } from './clock.mjs'

export const PASSWORD = 'demo-pass-1'
export const PHONES = { admin: '13800000001', manager: '13800000002', staff: '13800000003' }
/** The demonstration company, and the other company of the same people. */
export const COMPANY = '岚峪印刷演示工厂'
export const OTHER_COMPANY = '青禾包装有限公司'

const SIZES = {
  phone: {
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
    userAgent:
      'Mozilla/5.0 (Linux; Android 14; Pixel 8) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/126.0.0.0 Mobile Safari/537.36',
  },
  desktop: { viewport: { width: 1280, height: 800 } },
}

export interface Looks {
  size?: keyof typeof SIZES
  theme?: 'light' | 'dark'
  /** A device that nobody has used yet: welcome, consent and the choice of an industry come first. */
  isNew?: boolean
  /** Nobody has put the costing wizard off on this device. */
  setsUpCosting?: boolean
  /** The industry in whose words the device speaks; printing without it. */
  industry?: string
  /** The test moves this device's time by `page.clock`, which can't stop a timer that began before it was installed. */
  ownClock?: boolean
}

export interface House {
  /** Where the application is served. */
  address: string
  /** A new device with its own storage, with the splash page gone: at the sign-in card. */
  open(looks?: Looks): Promise<Page>
  /** Stops the server; `start` brings it back with its data. */
  stop(signal?: NodeJS.Signals): Promise<void>
  start(): Promise<void>
  /** Sets the time of the back end, and of the devices that are opened from now on. */
  setClock(time: string): void
  /** What the server has printed: without a gateway, SMS codes appear there. */
  printed(): string
  /** Errors of scripts and breaches of the content security policy so far, for a test that means to cause some. */
  faults(): string[]
}

/**
 * One for all tests of a file. Each of them also fails by any fault on its pages. With a `clock`, such as
 * "2031-12-17 10:00", the back end and the devices begin at that time of the company in place of the test's.
 */
export async function openHouse({
  flags = [] as string[],
  settings = {} as NodeJS.ProcessEnv,
  clock = '',
} = {}): Promise<House> {
  const folder = mkdtempSync(join(tmpdir(), 'factory-road-'))
  const port = await freePort()
  const address = `http://localhost:${port}/factory/`
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--disable-background-networking', '--disable-component-update', '--disable-sync', ...flags],
  })
  const faults: string[] = []
  let server: ChildProcess
  let printed = ''
  const leadFile = join(folder, 'clock-lead')
  let lead: number

  function setTime(time: number) {
    lead = time - machineTime()
    // The back end must never read half a file.
    writeFileSync(`${leadFile}.new`, String(lead))
    renameSync(`${leadFile}.new`, leadFile)
  }

  async function start() {
    server = spawn(process.execPath, ['dist/server/main.js'], {
      env: {
        ...process.env,
        PORT: String(port),
        DATA_DIR: folder,
        DEMO_PASSWORD: PASSWORD,
        DATABASE_URL: '',
        NODE_OPTIONS: `--import=${new URL('clock.mjs', import.meta.url)}`,
        CLOCK_LEAD_FILE: leadFile,
        ...settings,
      },
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    server.stdout!.on('data', (text) => (printed += text))
    await Promise.race([
      once(server.stdout!, 'data'),
      once(server, 'exit').then(() => Promise.reject(new Error('the server did not start'))),
    ])
  }

  async function stop(signal: NodeJS.Signals = 'SIGTERM') {
    if (server.exitCode !== null || server.signalCode !== null) return
    server.kill(signal)
    await once(server, 'exit')
  }

  setTime(clock ? instantOf(clock) : Date.now())
  await start()
  afterEach(() => expect(faults.splice(0)).toEqual([]))
  afterAll(async () => {
    await browser.close()
    await stop()
    rmSync(folder, { recursive: true, force: true })
  })
  return {
    address,
    start,
    stop,
    setClock: (time) => setTime(instantOf(time)),
    open: (looks = {}) => openDevice(browser, address, faults, lead, looks),
    printed: () => printed,
    faults: () => faults.splice(0),
  }
}

async function openDevice(
  browser: Browser,
  address: string,
  faults: string[],
  lead: number,
  {
    size = 'phone',
    theme = 'light',
    isNew = false,
    setsUpCosting = false,
    industry = 'print',
    ownClock = false,
  }: Looks,
) {
  // Devices stand where the company does. In the machine's zone, their day could differ from the back end's.
  const context = await browser.newContext({ ...SIZES[size], locale: 'zh-CN', timezoneId: 'Asia/Shanghai' })
  // The page's clock adds what has passed since this line: from the test's time, which has the lead too, to the machine's.
  if (ownClock) await context.clock.install({ time: machineTime() + lead + (Date.now() - machineTime()) })
  else await context.addInitScript(`(${shiftClock})(() => ${lead})`)
  const known = isNew ? {} : { ly_welcome_ok: '1', ly_privacy_ok: '1', ly_industry: industry }
  // A new company's managers are led into the costing wizard a moment after they sign in, whatever they are doing.
  if (!setsUpCosting) Object.assign(known, { ly_wiz_later: '1' })
  await context.addInitScript(
    (known) => void (location.protocol.startsWith('http') && Object.assign(localStorage, known)),
    known,
  )
  await context.addInitScript((theme) => {
    if (!location.protocol.startsWith('http')) return
    if (!localStorage.getItem('themeMode')) localStorage.setItem('themeMode', theme)
    addEventListener('securitypolicyviolation', (event) =>
      console.error(`policy: ${event.violatedDirective} ${event.blockedURI} ${event.sample}`),
    )
  }, theme)
  context.on('weberror', (error) => faults.push(String(error.error().stack)))
  context.on('console', (message) => {
    // What the back end refuses, or doesn't answer, is the screen's to tell; the browser notes it too.
    const told =
      /\/api\/|version\.json/.test(message.location().url) ||
      /net::ERR_(CONNECTION|INTERNET_DISCONNECTED)|\/ws\/call/.test(message.text())
    if (message.type() === 'error' && !told) faults.push(message.text())
  })
  context.on('page', waitForScreens)
  const page = await context.newPage()
  // Longer than a busy machine needs: only what hangs runs into it.
  page.setDefaultTimeout(180_000)
  await page.goto(address)
  await page.waitForURL('**/local.html')
  return page
}

/** What browsers and back ends take for the time, unless they are told another one as the tests are. */
const machineTime = () => Math.round(performance.timeOrigin + performance.now())

/**
 * While a screen loads, the one before it can still be tapped. A person waits for what they asked for; so does each tap
 * of a test, unless a sheet is open.
 */
function waitForScreens(page: Page) {
  const loading = page.locator('body:not(:has(dialog[open])) #content[aria-busy="true"]')
  // The page may be closed at once.
  page.addLocatorHandler(loading, async () => {}).catch(() => {})
}

export async function signIn(page: Page, role: keyof typeof PHONES, company = COMPANY) {
  await page.fill('#u', PHONES[role])
  await page.fill('#p', PASSWORD)
  await page.click('#loginBtn')
  await page.click(`#pickOv .row:has-text("${company}")`)
  await page.waitForSelector('.tiles')
}

export async function signOut(page: Page) {
  await openTab(page, '我的')
  await page.click('.row:has-text("退出登录")')
  await page.click('dialog button:text-is("确定")')
  await page.waitForSelector('#u')
}

/** Opens a tab by its name, in whichever bar the page's width has. */
export async function openTab(page: Page, name: string) {
  await page.click(`:is(#side, #bottom) button:has-text("${name}"):visible`)
}

/** Taps the first button of that name on the screen itself. */
export const tap = (page: Page, name: string | RegExp) =>
  page.locator('#content').getByRole('button', { name }).first().click()

/** Taps the last button of that name anywhere: that of the topmost sheet, where one is open. */
export const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).last().click()

/** Waits for a sheet with a button of that name, and taps it. */
export const tapInSheet = (page: Page, name: string) =>
  page.getByRole('dialog').getByRole('button', { name }).click()

export const sees = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor()

/** Reads the dialog that holds the text, and agrees to it. */
export const agree = (page: Page, text: string | RegExp) =>
  page
    .getByRole('dialog')
    .filter({ hasText: text })
    .getByRole('button', { name: /知道了|确定|确认|好的/ })
    .click()

/** Fills the fields of these very labels. */
export async function fill(page: Page, values: Record<string, string>) {
  for (const [label, value] of Object.entries(values))
    await page.getByLabel(label, { exact: true }).fill(value)
}
