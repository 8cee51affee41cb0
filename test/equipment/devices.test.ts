/*
 * Follows equipment from both ends: a fault reported by scanning a label and repaired with spare
 * parts, and a device that a new company enters, seals and checks. The manager's page downloads
 * the label into a temporary folder, and the worker's page reads that very file as its scan.
 * `download` returns the saved path, which serves both that step and the reading of an exported
 * register. The folder is removed once the tests have run.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, expect, test } from 'vitest'
import { agree, openHouse, sees, signIn, tap } from '../browser'
import { newCompany } from '../company'

const folder = mkdtempSync(join(tmpdir(), 'factory-labels-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const house = await openHouse({
  flags: ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream'],
})

/**
 * The button is looked up inside the row that holds `line`, since several rows may carry the same
 * button. `exact` keeps a longer label that contains `name` from matching.
 */
const tapInLine = (page: Page, line: string, name: string) =>
  page.locator('tr', { hasText: line }).getByRole('button', { name, exact: true }).first().click()

async function download(page: Page, button: string) {
  // The download is awaited from before the tap, or a quick one could be missed.
  const [file] = await Promise.all([page.waitForEvent('download'), tap(page, button)])
  const path = join(folder, file.suggestedFilename())
  await file.saveAs(path)
  return path
}

async function goTo(page: Page, link: string) {
  await page.goto(`${house.address}local.html?${link}`)
}

test('a worker scans a label and reports a fault, and the manager has it repaired with spare parts', async () => {
  const manager = await house.open({ size: 'desktop' })
  await signIn(manager, 'manager')
  await goTo(manager, 'fn=vEquipHome')
  await tap(manager, '设备二维码')
  const label = await download(manager, '⬇ 下载')

  const worker = await house.open()
  await signIn(worker, 'staff')
  await worker.click('#scanBtn')
  // The promise is created before the click and awaited after it, so the event cannot slip by in
  // between.
  const chooser = worker.waitForEvent('filechooser')
  await worker.getByRole('button', { name: '从相册选择二维码' }).click()
  await (await chooser).setFiles(label)
  await worker.getByLabel('故障描述').fill('主电机异响')
  await tap(worker, '提交报修')
  // `[^]` matches line breaks too, so the order's number and the line's new state may stand in
  // different paragraphs.
  await agree(worker, /FX-2208[^]*产线 L-01 已转停机维护/)
  await sees(worker, '故障报修单')
  // `count` does not wait. The line before makes sure that the order is shown, so 0 means that the
  // worker has no such button.
  expect(await worker.getByRole('button', { name: '指派' }).count()).toBe(0)

  await goTo(manager, 'go=device')
  await tap(manager, '返回产线')
  await manager.locator('.row', { hasText: 'L-01' }).getByText('停机维护').first().waitFor()
  await tap(manager, '设备点检与故障（7 台）')
  await manager.locator('tr', { hasText: 'EQ-01' }).getByText('故障').waitFor()

  // Used twice on the same order. `index: 2` takes the third option of the list, so both calls ask
  // for the same part.
  async function assign(qty: number) {
    await tapInLine(manager, 'FX-2208', '指派')
    await manager.getByLabel('领用备件').selectOption({ index: 2 })
    await manager.getByLabel('备件数量').fill(String(qty))
    await tap(manager, '确认指派')
  }
  // Two parts cost ¥2,900, or ¥1,450 each, and leave 4 of 6.
  await assign(2)
  await agree(manager, /×2（¥2,900）\s*剩余库存 4/)
  // Five exceed the 4 that are left, so this is refused and the first assignment stands for the
  // repair below.
  await assign(5)
  await agree(manager, /备件库存不足[^]*仅剩 4 套/)
  await tap(manager, '返回设备')
  await tapInLine(manager, 'FX-2208', '修复')
  await agree(manager, '确认 FX-2208 已修复？')
  await agree(manager, '已标记修复')

  await goTo(worker, 'go=chat')
  await sees(worker, '设备已修复')
})

test('a new company enters a device, checks it and seals it, and is shown nothing invented', async () => {
  const owner = await newCompany(house)
  const page = await owner.open('fn=vEquipHome')
  await sees(page, '设备状态正常，无异常')
  await tap(page, '＋ 新增设备')
  await page.getByLabel('设备名称').fill('一号机')
  await page.getByLabel('设备价值').fill('120')
  await tap(page, '确认新增')
  // Numbering starts at EQ-01 for the new company, although the manager's company above has an
  // EQ-01 as well.
  await agree(page, '已新增设备 EQ-01')
  expect(readFileSync(await download(page, '导出台账'), 'utf8')).toContain('"一号机"')

  await tap(page, '一号机')
  await sees(page, '120.0 万元')
  await sees(page, '系统不采集设备的运行时长和稼动率')
  await tap(page, '封存')
  await agree(page, '确认封存 一号机')
  // No reason is typed; the one that shows up afterwards is what the dialog already offered.
  await agree(page, '封存原因')
  await agree(page, '一号机 已封存')
  await sees(page, '订单不足，临时封存')
  await tap(page, '🔍 点检')
  await page.getByRole('radiogroup', { name: '电气线路' }).getByText('异常').click()
  await tap(page, '提交点检')
  await agree(page, /1 项不合格[^]*设备状态：停用$|设备状态：停用/)
  await sees(page, '点检异常 1 项')
})
