/*
 * Takes production from a route set up in the office to a worker's reported shift, using QR codes
 * that are really exported, drawn and scanned. The browser's camera plays a file, and the first
 * test puts a downloaded card into it for the phones to read. Other programs check the PDF and
 * read its codes independently of the page. The remaining tests cover batch export, photos in
 * place of a camera, the kinds of codes, and reports that a manager decides on.
 */
import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { renderSVG } from 'uqr'
import { afterAll, expect, test } from 'vitest'
import { openHouse, openTab, press, sees, signIn, tap } from '../browser'
import { newCompany } from '../company'
import { material } from '../../server/testing/materials'

/**
 * Downloads, drawn pages, photos and the camera's film lie in this one folder, so a single removal
 * at the end clears them.
 */
const folder = mkdtempSync(join(tmpdir(), 'factory-codes-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/** What every camera shows: a film of one JPEG picture. The browser reads it whenever a camera is opened. */
const film = join(folder, 'camera.mjpeg')
/**
 * The film need not exist when the browser starts; the first test writes it before a camera is
 * opened. The first flag accepts the camera prompt, the second replaces the real device and the
 * third names the file it plays.
 */
const house = await openHouse({
  flags: [
    '--use-fake-ui-for-media-stream',
    '--use-fake-device-for-media-stream',
    `--use-file-for-fake-video-capture=${film}`,
  ],
})

/**
 * Throws when the program cannot be found or exits with an error, so a failure ends the test. The
 * arguments go without a shell, so brackets or Chinese characters in file names need no quoting.
 */
const run = (program: string, ...options: string[]) =>
  execFileSync(program, options, { encoding: 'utf8', stdio: 'pipe' })
/**
 * Gives one entry per code found. zbarimg exits with an error when it finds none, so a picture
 * without a code throws and does not yield an empty list.
 */
const codesIn = (...pictures: string[]) =>
  run('zbarimg', '--quiet', '--raw', ...pictures)
    .trim()
    .split('\n')

/** Reads the dialog that holds the text, and closes it. */
async function agree(page: Page, text: string | RegExp) {
  // The pattern is anchored, so 确认检查 does not pass for 确认.
  await page
    .getByRole('dialog')
    .filter({ hasText: text })
    .getByRole('button', { name: /^(确认|知道了|关闭)$/ })
    .click()
}

/**
 * The suggested name is kept because the batch test checks the counts written in it.
 */
async function download(page: Page, button: string) {
  const [file] = await Promise.all([page.waitForEvent('download'), tap(page, button)])
  const path = join(folder, file.suggestedFilename())
  await file.saveAs(path)
  return path
}

/**
 * The chooser is listened for before the click that opens it; waiting afterwards could miss the
 * event.
 */
async function choosePhoto(page: Page, photo: string) {
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: '从相册选择二维码' }).click()
  await (await chooser).setFiles(photo)
}

/** Checks the document, and draws its pages as pictures. */
function pagesOf(pdf: string) {
  expect(run('qpdf', '--check', pdf)).toContain('No syntax or stream encoding errors')
  // A folder of its own for each call keeps the pages of two documents apart. pdftoppm numbers its
  // files with equal width, so sorting by name gives page order.
  const pages = mkdtempSync(join(folder, 'pages-'))
  run('pdftoppm', '-jpeg', '-scale-to-x', '600', '-scale-to-y', '848', pdf, join(pages, 'page'))
  return readdirSync(pages)
    .sort()
    .map((name) => join(pages, name))
}

test('a new company gets from nothing to printed codes, a scanned check-in and a reported shift', async () => {
  const owner = await newCompany(house)
  const [first, second] = [await owner.hire('何小川', '员工'), await owner.hire('顾小满', '员工')]
  const { sku } = await owner.send(
    'POST /mat/save',
    material({ name: '色母', unit: 'kg', price: 12, loc: 'A-01' }),
  )
  // Books in 40 kg before any work, so the store can issue the 26 kg that the step asks for.
  await owner.send('POST /wms/doc/book', {
    kind: '入库',
    sku,
    qty: 40,
    wh: 'WH-01',
    loc: 'A-01',
    rel: '',
    by: '',
  })

  const office = await owner.open('go=mes', { size: 'desktop' })
  await tap(office, '工艺路线')
  await tap(office, '＋ 新增工艺路线')
  await office.getByLabel('产品名称').fill('外壳 <A>')
  await tap(office, '＋ 增加工序')
  await office.getByLabel('工序名').fill('注塑')
  await office.getByLabel('工序类型').selectOption({ index: 1 })
  await office.getByLabel('产出名称').fill('半成品·外壳')
  await office.getByLabel('产出数量').fill('10000')
  // The list is for the 10,000 pieces entered above: 26 kg for these, hence 13 kg for the 5,000
  // reported later.
  await office.getByLabel('耗材清单').fill('原料,色母,26,kg')
  await office.getByLabel('电机功率').fill('22')
  await office.getByLabel('单价/时薪').fill('0.02')
  await tap(office, '保存工艺路线')
  await tap(office, '👷 工序派工')
  await tap(office, '＋ 新建派工单')
  await office.getByLabel('派工数量').fill('6000')
  await office.getByText('何小川').click()
  await tap(office, '下发派工单')
  await sees(office, '派给：何小川')
  await tap(office, '返回工艺路线')
  await tap(office, '外壳 <A>')
  await tap(office, '🔳 工序二维码')
  const [card] = pagesOf(await download(office, '导出 PDF'))
  // Another program reads the code from the drawn page, and it must be the one on the screen.
  // Copying that picture onto the film then puts it before the phones' cameras, so this has to
  // come before they start to scan.
  const [code] = codesIn(card!)
  expect(code).toBe(await office.locator('.coded code').innerText())
  copyFileSync(card!, film)

  // Both workers stand before the start check, and the step has one place.
  const phones = [await first.open(), await second.open()] as const
  const [phone, other] = phones
  await sees(phone, '外壳 <A> · 注塑')
  // Joins the addresses the phone's page has loaded so far. The decoder is fetched when it is
  // needed, so no trace of it may be there before the first scan.
  const fetched = () =>
    phone.evaluate(() =>
      performance
        .getEntriesByType('resource')
        .map(({ name }) => name)
        .join(),
    )
  expect(await fetched()).not.toMatch(/decoder|wasm/)
  for (const each of phones) {
    await tap(each, '扫一扫')
    await sees(each, `✓ 已识别工序码 ${code}`)
    await tap(each, '▶ 上工打卡')
    await sees(each, '✓ 环境与物料检查通过，可以开工')
  }
  // The item starts out ticked, so this tap clears it and the confirmation must be refused. The
  // same tap two steps later sets it again.
  await tap(phone, '消防器材就位')
  await tap(phone, '确认检查')
  await sees(phone, '环境检查未全部通过，不能开工')
  await tap(phone, '消防器材就位')
  await tap(phone, '确认检查')
  await sees(phone, '在岗状态 1/1 · 已满员')
  // This phone passed the earlier check while the place was free, so the refusal has to come at
  // confirmation. Joining as a helper is still possible and leaves the count at 1/1.
  await tap(other, '确认检查')
  await sees(other, '本工序专职已满（1/1）：何小川')
  await tap(other, '兼管（加料')
  await tap(other, '确认检查')
  await sees(other, '在岗状态 1/1 · 兼管 1 人 · 已满员')

  await tap(phone, '📦 扫码领料')
  await tap(phone, '提交领料单')
  await sees(phone, '待发料')
  await office.goto(`${house.address}local.html?go=wms`)
  await tap(office, '📦 领料单（1 单待发料）')
  await tap(office, '确认发料并扣库存')
  await sees(office, '✓ 没有待发料的领料单')

  // The back end takes the report, but its answer is lost. The form keeps it, and sending it again counts once.
  await tap(phone, '返回扫码页')
  // What is left in stock: 40 kg booked in less 26 kg issued.
  await phone.getByRole('cell', { name: '14kg' }).waitFor()
  await phone.getByLabel('完成数量').fill('5000')
  // The store has issued 26 kg already, of which these pieces need 13.
  expect(await phone.getByLabel('色母 实领').inputValue()).toBe('0')
  await sees(phone, '已发料 13')
  // route.fetch() does send the request on, and abort() then drops the answer. times: 1 ends the
  // handler after one use, so the second tap goes through as usual.
  await phone.route('**/quick-report', (route) => route.fetch().then(() => route.abort()), { times: 1 })
  await tap(phone, '提交报工并领料')
  await sees(phone, '网络错误')
  await tap(phone, '提交报工并领料')
  // 5,000 pieces at 0.02 each make ¥100. The summary below must show one report, although two were
  // sent.
  await agree(phone, '工资 ¥100')
  expect(await owner.send('GET /proc/summary')).toMatchObject({ all: { reports: 1, wage: 100 } })

  await tap(phone, '🔍 扫码报工')
  await sees(phone, '已报 5,000 / 6,000')
  await tap(phone, '📤 下工上报')
  await phone.getByLabel('产出数量').fill('5000')
  await phone.getByLabel('电 用量').fill('100')
  // 100 units of electricity come to ¥82, or 0.82 a unit; the test enters no price itself.
  await sees(phone, '能耗合计 ¥82')
  await tap(phone, '提交下工上报')
  await agree(phone, '合计 ¥82')
  // Leaving frees the full place, so it reads 0/1. The helper is still at work and therefore turns
  // up in the reminder further down.
  await sees(phone, '在岗状态 0/1 · 兼管 1 人')

  await tap(other, '工序作业台账')
  await sees(other, '产出 5,000')
  await tap(other, '能耗看板')
  await other.getByRole('row', { name: /何小川.*¥82\.00/ }).waitFor()
  await tap(other, '返回作业台账')
  await tap(other, '在岗超时提醒')
  await sees(other, '注塑 · 顾小满 [兼管]')
  // The house goes on to serve the next tests, so these pages are closed here.
  for (const each of [office, ...phones]) await each.context().close()
})

test('the batch has its cards in the order of ticking, and the scanner reads photos where there is no camera', async () => {
  const page = await house.open()
  // navigator inherits mediaDevices, so it is deleted from the prototype, and before the page's
  // own scripts run. The cast makes the property optional, which TypeScript demands for delete.
  await page.addInitScript(() => delete (Navigator.prototype as { mediaDevices?: unknown }).mediaDevices)
  await signIn(page, 'manager')
  await page.goto(`${house.address}local.html?go=mes`)
  await tap(page, '工艺路线')
  await tap(page, '批量导出工序二维码')
  // The button's name carries the number ticked. With 0 it can still be tapped and has to explain
  // itself.
  await tap(page, '导出 PDF（0 条工艺')
  await sees(page, '请先勾选工艺')
  // Ticked in this order, the first route gives 3 cards and the second 5, which makes the 8 pages.
  // The codes read from them must come in the same order.
  await tap(page, '烫金福字')
  await tap(page, '大红春联')
  const pdf = await download(page, '导出 PDF（2 条工艺 · 8 页）')
  expect(pdf).toContain('工序二维码-批量-2条工艺-8页.pdf')
  const cards = pagesOf(pdf)
  const couplets = [1, 2, 3, 4, 5].map((seq) => `RTS-RT-CL28-${seq}`)
  expect(codesIn(...cards)).toEqual(['RTS-RT-FZ35-1', 'RTS-RT-FZ35-2', 'RTS-RT-FZ35-3', ...couplets])

  await tap(page, '返回工艺路线')
  await tap(page, '大红春联')
  await tap(page, '🔳 工序二维码')
  expect(codesIn(await download(page, '下载图片'))).toEqual([couplets[0]])
  // All five codes are in one picture here, and the reader need not return them by position, so
  // they are sorted before comparing.
  expect(codesIn(await download(page, '下载全部')).sort()).toEqual(couplets)

  // Makes a photo from the second card, hence the code ending in 35-2. Heavy blur leaves nothing
  // to read, while swapped light and dark must still be recognised.
  const filtered = (filter: string) => {
    const photo = join(folder, `${filter}.png`)
    run('ffmpeg', '-i', cards[1]!, '-vf', filter, photo)
    return photo
  }
  await page.click('#scanBtn')
  await sees(page, '当前环境无法直接调用摄像头')
  // A PDF is not a picture, and its message must differ from the one for a picture without a code.
  await choosePhoto(page, pdf)
  await agree(page, '图片读取失败')
  await choosePhoto(page, filtered('boxblur=40'))
  await agree(page, '未识别到二维码')
  await choosePhoto(page, filtered('negate'))
  await sees(page, '✓ 已识别工序码 RTS-RT-FZ35-2')
  await page.context().close()
})

test('the scanner tells codes apart, and never leaves the camera on', async () => {
  const page = await house.open()
  await signIn(page, 'staff')
  // Replaces the camera with streams from blank canvases and keeps them all. cameras() gives the
  // distinct states of their tracks, so ['ended'] means that whatever was opened has been stopped.
  // The comma expression stores a new stream and then returns it.
  await page.evaluate(() => {
    const streams: MediaStream[] = []
    const blank = () => document.createElement('canvas').captureStream()
    navigator.mediaDevices.getUserMedia = async () => (streams.push(blank()), streams.at(-1)!)
    const tracks = () => streams.flatMap((stream) => stream.getTracks())
    Object.assign(window, { cameras: () => [...new Set(tracks().map(({ readyState }) => readyState))] })
  })

  // An empty body is not valid WebAssembly, so the decoder cannot load. The same page scans again
  // once the route is gone, so one failure must not last.
  await page.context().route('**/*.wasm', (route) => route.fulfill({ body: '' }))
  await page.click('#scanBtn')
  await agree(page, '扫码组件加载失败，请重启应用')
  await page.context().unroute('**/*.wasm')
  house.faults()

  // Different texts must lead to different answers. The first, with its spaces and Chinese host,
  // counts as plain content, while the https one is announced as an address. A route code without
  // a step number is invalid; one with step 9 is well formed, but this route has steps 1 to 5.
  for (const [text, answer] of [
    [' HTTP://例子.test ', '二维码内容如下'],
    ['https://example.test/?a=<b>', '该二维码包含一个网址'],
    ['RTS-没有序号', '二维码无效'],
    ['RTS-RT-CL28-9', '工序不存在'],
    ['RTS-DEV-7', '设备报修'],
  ] as const) {
    const photo = join(folder, 'code.svg')
    // Width and height give the picture a definite size when it is drawn for reading.
    writeFileSync(photo, renderSVG(text, { border: 4 }).replace('<svg', '<svg width="400" height="400"'))
    await page.click('#scanBtn')
    await choosePhoto(page, photo)
    await sees(page, answer)
    // isVisible() does not wait, which is enough here because the answer has been awaited. The box
    // must show the text trimmed, with <b> as characters and not as markup.
    if (await page.isVisible('#scanConfirm')) {
      expect(await page.innerText('#scanConfirm dd')).toBe(text.trim())
      await page.click('#scanConfirm button')
    }
  }
  expect(await page.evaluate('cameras()')).toEqual(['ended'])

  await page.click('#scanBtn')
  await expect.poll(() => page.evaluate('cameras()')).toContain('live')
  // Sends by hand the event a browser fires when a page is left, so the page stays and its tracks
  // can be looked at. They are read without polling, so the handler has to stop them right away.
  await page.evaluate(() => dispatchEvent(new Event('pagehide')))
  expect(await page.evaluate('cameras()')).toEqual(['ended'])
  await page.context().close()
})

test('a worker’s report and request reach the manager, who decides on them', async () => {
  const [worker, manager] = [await house.open(), await house.open({ size: 'desktop' })]
  await signIn(worker, 'staff')
  await tap(worker, '今日待报工')
  const quantity = worker.getByPlaceholder('本次完成').first()
  await quantity.fill('600')
  // The request is dropped before it reaches the server, unlike the report in the first test,
  // whose answer alone was lost. The quantity must stay in the form, since the second tap sends it
  // without filling it in again; it is emptied on success.
  await worker.route('**/prodreport/save', (route) => route.abort(), { times: 1 })
  await tap(worker, '提交')
  await sees(worker, '网络错误')
  await tap(worker, '提交')
  await sees(worker, '待确认')
  expect(await quantity.inputValue()).toBe('')

  await tap(worker, '📦 领料')
  // An option in a closed list is not visible, so the wait is for its presence in the document and
  // not for the default, visibility.
  await worker.locator('option[value="红色专用油墨"]').first().waitFor({ state: 'attached' })
  await worker.getByLabel('物料名称').fill('红色专用油墨')
  await worker.getByLabel('数量').fill('3')
  await tap(worker, '提交领料申请')
  await press(worker, '另外的用途')
  await sees(worker, '📦 领料 · 红色专用油墨 3 桶')
  await sees(worker, '🔒 金额隐藏')

  await signIn(manager, 'manager')
  await openTab(manager, '待办')
  await tap(manager, /^报工确认 1$/)
  await tap(manager, '处理')
  // Anchored because a plain 确认 would also fit the tab 报工确认 1. Spaces around the word are allowed.
  await tap(manager, /^\s*确认\s*$/)
  await sees(manager, '没有待确认的报工')
  await tap(manager, '📦 领料')
  await tap(manager, /^\s*处理\s*$/)
  await sees(manager, '没有待处理')
  // Opens the worker's list again, which must now show the manager's decision.
  await tap(worker, '生产报工')
  await sees(worker, '已确认')
})
