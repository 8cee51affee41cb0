/*
 * Builds the program, starts the built server on a temporary data folder and drives it through a
 * real browser. The tests share this one server and its data, while each sign-in gets a browser
 * context of its own, so several people can be at work at once. One test changes the workbench on
 * a phone and follows the result on a colleague's desktop; the other compares what the
 * demonstration company and a real one show to the same phone numbers.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'

const folder = mkdtempSync(join(tmpdir(), 'factory-workbench-'))
const DEMO = '岚峪印刷演示工厂'
const REAL = '青禾包装有限公司'
let server: ChildProcess
let browser: Browser
let address = ''

beforeAll(async () => {
  // The cast keeps the type checker from looking for types of this script.
  const { build } = await import('../scripts/build.mjs' as string)
  await build()
  // With port 0 the system picks a free one, so the address is known only from what the server
  // prints.
  server = spawn(process.execPath, ['dist/server/main.js'], {
    env: { ...process.env, PORT: '0', DATA_DIR: folder, DEMO_PASSWORD: 'demo-pass' },
  })
  let terminal = ''
  server.stdout!.on('data', (text) => (terminal += text))
  // Takes everything from `http:` to the next white space. A path is appended to it directly
  // further down, so it has to end with a slash.
  address = await vi.waitUntil(() => /http:\S+/.exec(terminal)?.[0], { timeout: 20_000 })
  browser = await chromium.launch({ executablePath: process.env.CHROMIUM || '/usr/bin/chromium' })
})

// The question marks matter when the preparation has failed halfway: the folder is removed even if
// no browser or server was started.
afterAll(async () => {
  await browser?.close()
  server?.kill()
  rmSync(folder, { recursive: true, force: true })
})

async function enter(phone: string, company: string, width = 1280) {
  const context = await browser.newContext({ viewport: { width, height: 800 }, isMobile: width < 820 })
  const page = await context.newPage()
  page.setDefaultTimeout(10_000)
  await page.goto(address)
  await page.fill('#u', phone)
  await page.fill('#p', 'demo-pass')
  await page.click('#loginBtn')
  // One phone number can belong to both companies, as 13800000002 does, so the company is chosen
  // after the password.
  await page.getByRole('dialog').getByText(company).click()
  await page.locator('#content .tiles').first().waitFor()
  return page
}

test('an administrator sets the workbench up on the phone, and a colleague finds it so', async () => {
  const colleague = await enter('13800000002', REAL)
  const shown = colleague.locator('#content')
  await shown.getByText('通用制造业 · 专用').waitFor()
  // `count` does not wait, so the line before must first have seen the workbench drawn.
  expect(await shown.getByRole('button', { name: '编辑工作台' }).count()).toBe(0)

  const admin = await enter('13800000001', REAL, 390)
  await admin.getByRole('button', { name: '编辑工作台' }).click()
  const editor = admin.getByRole('dialog').last()
  await editor.getByRole('button', { name: '行业卡片' }).click()
  // The tags must come out as plain text: the colleague's button is later sought by this very
  // name, tags included.
  await editor.getByRole('textbox', { name: '名称' }).first().fill('夜班 <b>排程</b>')
  await editor.getByRole('button', { name: '保存' }).click()
  await admin.getByText('已保存 4 张').waitFor()
  await editor.getByRole('button', { name: '企业风采' }).click()
  await editor.getByRole('textbox').fill(`${address}icons/icon-512.png`)
  await editor.getByRole('button', { name: '添加' }).click()
  await editor.getByRole('textbox').fill('质量月')
  await editor.getByRole('button', { name: '确定' }).click()
  await admin.getByText('✅ 已添加').waitFor()
  await editor.getByRole('button', { name: '关闭' }).click()

  const workbenchTab = colleague.locator('#side nav').getByText('工作台')
  await workbenchTab.click()
  await shown.getByRole('button', { name: '夜班 <b>排程</b>' }).waitFor()
  await shown.getByRole('img', { name: '质量月' }).waitFor()

  await editor.getByRole('checkbox', { name: '显示客户管理' }).uncheck()
  // Two moves up bring this group to the top, where the colleague's first tile is expected to show
  // it.
  await editor.getByRole('button', { name: '上移ERP 业务' }).click()
  await editor.getByRole('button', { name: '上移ERP 业务' }).click()
  await editor.getByRole('button', { name: '保存布局' }).click()
  await admin.getByText('✅ 工作台已更新').waitFor()

  await workbenchTab.click()
  // The former tiles may still stand for a moment after the click, hence the polling.
  await expect.poll(() => shown.locator('.tile').first().innerText()).toContain('ERP 业务')
  expect(await shown.getByText('客户管理').count()).toBe(0)
  // What isn't built yet says so.
  await shown.locator('.tile').first().click()
  await shown.getByText('这项功能还在建设中').waitFor()
})

test('invented figures stay in the demonstration company', async () => {
  const worker = await enter('13800000003', DEMO, 390)
  await worker.getByText('MO-2411-88').waitFor()
  const manager = await enter('13800000002', DEMO)
  await manager.getByText('本周订单额（万元）').waitFor()

  const real = await enter('13800000002', REAL)
  await real.getByText('企业成员').waitFor()
  // The list must have exactly one figure, so any invented one beside it fails the test.
  expect(await real.locator('.kpi').allInnerTexts()).toEqual([expect.stringContaining('3人')])
  const realWorker = await enter('13800000003', REAL, 390)
  await realWorker.getByText('扫一扫').waitFor()
  expect(await realWorker.locator('.kpi, .row').count()).toBe(0)
})
