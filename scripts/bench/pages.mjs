/** What the client costs a phone: bytes and time until its first two screens, and the redraw of a long list. */
import { chromium } from 'playwright-core'
import { findChromium } from '../chromium.mjs'

/** An ordinary phone on an ordinary line. The address is a plain one, as on a factory's own network. */
const PHONE = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true, locale: 'zh-CN' }
const LINE = {
  offline: false,
  latency: 150,
  downloadThroughput: 1_600_000 / 8,
  uploadThroughput: 750_000 / 8,
}
const SLOWER = 4

export async function measurePages(port, times) {
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--host-resolver-rules=MAP factory.test 127.0.0.1', '--disable-background-networking'],
  })
  const address = `http://factory.test:${port}/factory/`
  try {
    return {
      card: await median(times, () => open(browser, address, 'html:has(#clock:not(:empty)) #loginBtn')),
      workbench: await median(times, () => open(browser, address, '.tiles', 'read')),
      redraw: await redraw(browser, address),
    }
  } finally {
    await browser.close()
  }
}

/** Opens the application as a device that has never seen it, until the selector is there. */
async function open(browser, address, selector, token) {
  const context = await browser.newContext(PHONE)
  const page = await context.newPage()
  if (token) await context.addInitScript((token) => localStorage.setItem('ly_token', token), token)
  const devtools = await context.newCDPSession(page)
  await devtools.send('Network.enable')
  await devtools.send('Network.emulateNetworkConditions', LINE)
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: SLOWER })
  const wanted = new Set()
  let bytes = 0
  devtools.on('Network.responseReceived', ({ requestId, type }) => {
    if (type === 'Script' || type === 'Stylesheet') wanted.add(requestId)
  })
  devtools.on('Network.loadingFinished', ({ requestId, encodedDataLength }) => {
    if (wanted.has(requestId)) bytes += encodedDataLength
  })
  const since = performance.now()
  await page.goto(address, { waitUntil: 'commit' })
  await page.waitForSelector(selector)
  const result = { time: performance.now() - since, bytes }
  await context.close()
  return result
}

/** The address book of a company of 2,000, searched so that each redraw shows another 1,000 rows in its place. */
async function redraw(browser, address) {
  const context = await browser.newContext(PHONE)
  await context.addInitScript(() => localStorage.setItem('ly_token', 'write'))
  const page = await context.newPage()
  await page.goto(address)
  await page.click('#bottom button:has-text("通讯录")')
  await page.waitForFunction(() => document.querySelectorAll('.row').length >= 2000)
  const times = await page.evaluate(() => {
    const input = document.querySelector('#content input')
    return Array.from({ length: 60 }, (_, i) => {
      const since = performance.now()
      input.value = i % 2 ? '甲班' : '乙班'
      input.dispatchEvent(new Event('input', { bubbles: true }))
      if (document.querySelector('#content').offsetHeight < 1000) throw new Error('no list')
      return [performance.now() - since, document.querySelectorAll('.row').length]
    })
  })
  if (times.at(-1)[1] !== 1000) throw new Error(`drew ${times.at(-1)[1]} rows`)
  return middle(times.slice(10).map(([time]) => time))
}

async function median(times, measure) {
  const results = []
  for (let i = 0; i < times; i++) results.push(await measure())
  return { time: middle(results.map(({ time }) => time)), bytes: middle(results.map(({ bytes }) => bytes)) }
}

function middle(values) {
  return values.toSorted((a, b) => a - b)[values.length >> 1]
}
