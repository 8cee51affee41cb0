/**
 * What a subsystem's measurements (`*.bench.ts`) stand on: the built system with one large company, and a browser in
 * which its owner is signed in.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { findCaller, hashOf } from '../../server/base/caller'
import { openDatabase } from '../../server/base/database'
import type { Acting } from '../../server/base/lists'
import { ensureDemo } from '../../server/demo'
import { tables } from '../../server/subsystems'
import { findChromium } from '../chromium.mjs'
import { load, median } from './figures.mjs'

export { milliseconds, row } from './figures.mjs'

export interface Bench {
  page: Page
  /** Opens a link such as "go=wms" in the page, until all is there that it loads by itself: nobody taps sooner. */
  visit(link: string): Promise<unknown>
  /** Milliseconds from a tap on the first button with that text until the page shows the selector and is painted. */
  tap(text: string, selector: string): Promise<number>
  /** One request as the large company's owner, or as another company's: its milliseconds and its reply. */
  ask(
    key: string,
    options?: { body?: unknown; token?: 'large' | 'other' },
  ): Promise<{ time: number; text: string }>
  /** The median milliseconds of five such requests. */
  time(...request: Parameters<Bench['ask']>): Promise<number>
  /** How often a second the request succeeds. `#` in the body becomes a number of its own, `*` one of 5,000, `%` one of 300. */
  rate(key: string, body?: unknown): Promise<string>
}

/** For an action that adds to a log: its form knows all that colleagues have entered, so it is never asked whether it is meant. */
export const SEEN_ALL = { seen: { newest: Number.MAX_SAFE_INTEGER } }

/** The company that is filled. */
export const FILLED = 9

/** `fill` gives the company its records, as its owner and in one change. */
export async function bench(
  fill: (change: Acting) => Promise<unknown>,
  measure: (bench: Bench) => Promise<void>,
) {
  await inFolder(async (folder) => {
    await prepare(folder, fill)
    await serving({ folder }, (port) => browsing(port, measure))
  })
}

/** What a measurement stores in the folder goes with its end. */
export async function inFolder(use: (folder: string) => Promise<void>) {
  const folder = mkdtempSync(join(tmpdir(), 'factory-bench-'))
  try {
    await use(folder)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Runs the built back end while `use` lasts: on the folder's SQLite, or on the PostgreSQL at `url`. */
export async function serving<T>({ folder = '', url = '' }, use: (port: number, pid: number) => Promise<T>) {
  const server = spawn(process.execPath, ['--max-semi-space-size=64', 'dist/server/main.js'], {
    env: { ...process.env, PORT: '0', DATA_DIR: folder, DATABASE_URL: url, DEMO_PASSWORD: 'bench' },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  try {
    const [, port] = /localhost:(\d+)/.exec(String(await once(server.stdout, 'data')))!
    return await use(Number(port), server.pid!)
  } finally {
    server.kill('SIGTERM')
    await once(server, 'exit')
  }
}

export async function browsing<T>(port: number, measure: (bench: Bench) => Promise<T>) {
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--disable-background-networking'],
  })
  try {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 }, locale: 'zh-CN' })
    const stored = {
      ly_token: 'large',
      ly_welcome_ok: '1',
      ly_privacy_ok: '1',
      ly_industry: 'general',
      ly_wiz_later: '1',
    }
    await page.addInitScript((stored) => void Object.assign(localStorage, stored), stored)
    return await measure({
      page,
      visit: (link) =>
        page.goto(`http://127.0.0.1:${port}/factory/local.html?${link}`, { waitUntil: 'networkidle' }),
      tap: (text, selector) => tap(page, text, selector),
      ask: (key, options) => ask(port, key, options),
      time: (key, options) => medianOfFive(async () => (await ask(port, key, options)).time),
      rate: (key, body) => rate(port, key, body),
    })
  } finally {
    await browser.close()
  }
}

export async function medianOfFive(measure: () => Promise<number>) {
  const times = []
  for (let run = 0; run < 5; run++) times.push(await measure())
  return median(times)
}

export async function prepare(folder: string, fill: (change: Acting) => Promise<unknown>) {
  const database = await openDatabase({ url: '', folder })
  await database.migrate(tables)
  await ensureDemo(database, 'bench')
  await database.change(async (change) => {
    for (const [token, company] of [
      ['other', 8],
      ['large', FILLED],
    ] as const) {
      await change.sql`insert into sessions (token, user_id, company, device_type, device_id, device_name, created_at, last_at)
        values (${hashOf(token)}, 1, ${company}, 'pc', 'bench', '', ${Date.now()}, ${Date.now()})`
    }
    await fill({ ...change, session: (await findCaller(change.sql, 'Bearer large'))! })
  })
  await database.close()
}

async function tap(page: Page, text: string, selector: string) {
  const button = page.locator('#content button', { hasText: text }).first()
  const drawn = button.evaluate(async (button: HTMLElement, selector) => {
    const before = document.querySelector('#content .page')
    const frame = () => new Promise(requestAnimationFrame)
    const since = performance.now()
    button.click()
    const isDrawn = () => !before?.isConnected && document.querySelector(`#content ${selector}`)
    while (!isDrawn()) {
      if (performance.now() - since > 30_000) throw new Error(`${selector} never showed`)
      await frame()
    }
    await new Promise((painted) => setTimeout(painted))
    return performance.now() - since
  }, selector)
  return drawn.catch((cause: Error) => {
    throw new Error(`after ${text}, ${page.url()}`, { cause })
  })
}

async function ask(port: number, key: string, { body, token = 'large' }: Parameters<Bench['ask']>[1] = {}) {
  const [method, path] = key.split(' ')
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const since = performance.now()
  const response = await fetch(`http://127.0.0.1:${port}/api${path}`, {
    method,
    headers,
    body: JSON.stringify(body),
  })
  const text = await response.text()
  if (!text.startsWith('{"ok":true')) throw new Error(`${key}: ${text}`)
  return { time: performance.now() - since, text }
}

async function rate(port: number, key: string, body: unknown) {
  const [method, path] = key.split(' ')
  const request = { token: 'large', method, path, body: JSON.stringify(body), seconds: 3 }
  return (await load(port, request)).toLocaleString('en')
}
