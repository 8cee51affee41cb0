/** What the client costs a phone: bytes and time until its first two screens, and the redraw of a long list. */
import { resolve } from 'node:path'
import { chromium } from 'playwright-core'
import { createServer } from 'vite'
import { findChromium } from '../chromium.mjs'
import { median, slowDown } from './figures.mjs'

/** The address is a plain one, as on a factory's own network. */
const PHONE = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true, locale: 'zh-CN' }

export async function measurePages(port, times) {
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--host-resolver-rules=MAP factory.test 127.0.0.1', '--disable-background-networking'],
  })
  const address = `http://factory.test:${port}/factory/`
  try {
    return {
      card: await medianOf(times, () => firstAndAgain(browser, address, '#loginBtn')),
      workbench: await medianOf(times, () => firstAndAgain(browser, address, '.tiles', 'other')),
      redraw: await redraw(browser, port),
    }
  } finally {
    await browser.close()
  }
}

/** Opens the application as a device that has never seen it, until the selector is there, and then as the next morning. */
async function firstAndAgain(browser, address, selector, token) {
  const context = await browser.newContext(PHONE)
  // The page itself tells: asked from outside, it would first go on with what loads behind its screen.
  let tell
  await context.exposeFunction('tellShown', () => tell())
  await context.addInitScript((selector) => {
    requestAnimationFrame(function look() {
      if (document.querySelector(selector)?.checkVisibility()) window.tellShown()
      else requestAnimationFrame(look)
    })
  }, selector)
  // Whoever is signed in has answered the questions of the first opening.
  const known = { ly_token: token, ly_welcome_ok: '1', ly_privacy_ok: '1', ly_industry: 'print' }
  if (token) await context.addInitScript((known) => void Object.assign(localStorage, known), known)
  const first = await open()
  const { time: again } = await open()
  await context.close()
  return { ...first, again }

  async function open() {
    const page = await context.newPage()
    const shown = new Promise((done) => (tell = done))
    const devtools = await context.newCDPSession(page)
    await slowDown(devtools)
    const wanted = new Set()
    let bytes = 0
    let requests = 0
    devtools.on('Network.requestWillBeSent', () => requests++)
    devtools.on('Network.responseReceived', ({ requestId, response }) => {
      if (/\.(js|css)$/.test(response.url)) wanted.add(requestId)
    })
    devtools.on('Network.loadingFinished', ({ requestId, encodedDataLength }) => {
      if (wanted.has(requestId)) bytes += encodedDataLength
    })
    const since = performance.now()
    await page.goto(address, { waitUntil: 'commit' })
    await shown
    const result = { time: performance.now() - since, bytes, requests }
    // What loads behind the screen is in the cache by the next morning.
    await page.waitForLoadState('networkidle')
    await page.close()
    return result
  }
}

/** A list of the kit, drawn again and again in the page of a signed-in user, with all its layout. */
async function redraw(browser, port) {
  const client = await createServer({
    configFile: 'vite.config.ts',
    mode: 'production',
    logLevel: 'warn',
    server: { port: 0, hmr: false, fs: { allow: ['..'] }, proxy: { '/api': `http://127.0.0.1:${port}` } },
  })
  await client.listen()
  try {
    const page = await browser.newPage(PHONE)
    await page.addInitScript(() => localStorage.setItem('ly_token', 'other'))
    await page.goto(`http://localhost:${client.httpServer.address().port}/factory/local.html`)
    await page.waitForSelector('.tiles')
    const times = await page.evaluate(
      async (module) => {
        const { drawRows } = await import(module)
        return Array.from({ length: 100 }, (_, turn) => {
          const since = performance.now()
          drawRows(turn)
          if (document.querySelector('#content').offsetHeight < 10_000) throw new Error('no list')
          return performance.now() - since
        })
      },
      `/factory/@fs${resolve('scripts/bench/rows.ts')}`,
    )
    return median(times.slice(20))
  } finally {
    await client.close()
  }
}

async function medianOf(times, measure) {
  const results = []
  for (let i = 0; i < times; i++) results.push(await measure())
  return Object.fromEntries(
    Object.keys(results[0]).map((key) => [key, median(results.map((each) => each[key]))]),
  )
}
