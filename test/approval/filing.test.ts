/*
 * Follows documents from the form through filing to their trace, its export and the dashboard.
 * `launcher` opens the screen for new documents, the fill helpers complete a form without sending
 * it, and `submit` sends it and returns the message that answers. The first test works in another
 * company than the later two, which use the default one. All share one house, and within a test
 * each step builds on what the previous ones filed.
 */
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { docxOf, pdfFile, workbookOf } from '../../client/testing/office-files'
import { COMPANY, openHouse, OTHER_COMPANY, type PHONES, signIn } from '../browser'

const house = await openHouse()

/**
 * The path is relative to the working directory, so the tests must be run from the project root.
 */
const PHOTO = readFileSync('client/public/icons/icon-192.png')

async function launcher(role: keyof typeof PHONES, company = COMPANY) {
  const page = await house.open()
  await signIn(page, role, company)
  await page.goto(`${house.address}local.html?fn=vNewDoc`)
  return page
}

/**
 * Waiting for the chooser starts together with the click, since an event fired before anyone
 * listens would be missed.
 */
async function choose(page: Page, opener: string, files: Record<string, Uint8Array>) {
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.click(opener)])
  await chooser.setFiles(
    Object.entries(files).map(([name, bytes]) => ({ name, mimeType: '', buffer: Buffer.from(bytes) })),
  )
}

/** The text of the message that is shown next, which is then closed. */
async function readMessage(page: Page) {
  const text = await page.innerText('dialog:has(.box-body) .box-body')
  await page.click('dialog:has(.box-body) .actions button:last-child')
  return text
}

/**
 * The comma waits for the click and then yields the promise of the message text. An earlier
 * message must be closed by now, or it would be read in place of the answer.
 */
const submit = async (page: Page) => (await page.click('.bar-below .main'), readMessage(page))

/**
 * Starts from the launcher's tiles. `page.click` takes the first match, so where several rows fit,
 * the topmost is opened.
 */
async function openOwnTrace(page: Page, type: string) {
  await page.click(`.tile:has-text("${type}")`)
  await page.click('.chip:text-is("历史记录")')
  await page.click(`.row:has-text("提交的${type}")`)
}

async function fillClaim(page: Page, amount: string) {
  await page.click('.tile:has-text("费用报销")')
  await page.getByLabel('第 1 行费用项目').fill('机票')
  await page.getByLabel('第 1 行金额').fill(amount)
  await page.getByLabel('费用科目').selectOption('差旅招待')
}

/**
 * The number is typed with a space: the box keeps it as typed, while the trace shows 12345678. The
 * thumbnail is awaited so that verification starts with the photo in place.
 */
async function verifyInvoice(page: Page) {
  await page.getByLabel('发票号码').fill('1234 5678')
  await page.getByLabel('发票金额').fill('12000')
  await choose(page, '.photo.add', { '发票.png': PHOTO })
  await page.waitForSelector('.photo img')
  await page.click('text=🔍 发票验真')
  await page.waitForSelector('.callout:has-text("已查重，未经税局查验")')
}

test('two people claim one invoice in a real company, and the second is refused and loses nothing', async () => {
  const [first, second] = [await launcher('staff', OTHER_COMPANY), await launcher('manager', OTHER_COMPANY)]
  await fillClaim(first, '12000')
  expect(await submit(first)).toContain('缺少发票')
  await verifyInvoice(first)
  expect(await first.getByLabel('发票号码').inputValue()).toBe('1234 5678')
  // A verified invoice is not enough for 12000, which is over the limit. The attached file added
  // next lets the same form through.
  expect(await submit(first)).toContain('超限额报销必须上传发票/凭证')
  await choose(first, 'text=📎 选择文件', { '行程单.pdf': pdfFile() })
  await fillClaim(second, '80')
  // The second person verifies the same invoice before the first has filed, so the clash can come
  // to light only on submitting.
  await verifyInvoice(second)

  const filed = await submit(first)
  expect(filed).toMatch(/单据已提交.*类型：费用报销.*本次 ¥12,000 超限/s)
  // Taken from the message so that the refusal can be checked to name exactly the document that
  // used the invoice.
  const no = /C-\d+/.exec(filed)![0]
  expect(await submit(second)).toContain(`该发票号已用于 ${no}`)
  // The refused form is still filled in, so only the no-invoice part is added, for the same 80 as
  // the claim.
  await second.click('text=本单无发票')
  await second.getByLabel('无票金额').fill('80')
  await second.getByLabel('情况说明').fill('发票已被同事报销')
  expect(await submit(second)).toMatch(/（总经理特批）.*无票报销 ¥80/s)

  await openOwnTrace(first, '费用报销')
  await first.waitForSelector('text=✓ 发票 12345678 ｜ ¥12,000')
})

test('a draft outlives the page, and attachments are filed, previewed and downloaded', async () => {
  const page = await launcher('staff')
  await page.click('.tile:has-text("来往传阅")')
  expect(await submit(page)).toContain('请填写必填项：来文单位')
  await page.getByLabel('来文单位').fill('区安监局')
  await page.getByLabel('文件标题').fill('年终检查')
  await page.click('text=存草稿')
  await page.goto(`${house.address}local.html?fn=vNewDoc`)
  await page.click('.tile:has-text("来往传阅")')
  expect(await page.getByLabel('来文单位').inputValue()).toBe('区安监局')

  await choose(page, 'text=📎 选择文件', { '名单.xlsx': workbookOf({ 名单: [['甲']] }) })
  expect(await readMessage(page)).toContain('格式不支持：名单.xlsx')
  // The file name holds Chinese punctuation and quotation marks, which upload and trace have to
  // carry through.
  const files = { '通知、"正文".docx': docxOf('请于周五前自查'), '附表.pdf': pdfFile() }
  await choose(page, 'text=📎 选择文件', files)
  // Files fail to upload while offline, yet the form keeps them: the next submit succeeds without
  // choosing them again.
  await page.context().setOffline(true)
  expect(await submit(page)).toContain('上传失败')
  await page.context().setOffline(false)
  expect(await submit(page)).toContain('单据已提交')
  await page.click('.tile:has-text("来往传阅")')
  // Filing uses up the draft, so the form opens empty.
  expect(await page.getByLabel('来文单位').inputValue()).toBe('')
  await page.click('.back')

  await openOwnTrace(page, '来往传阅')
  await page.click('.row:has-text("正文") button:text-is("预览")')
  await page.waitForSelector('.preview :text("请于周五前自查")')
  await page.click('.preview [aria-label="关闭"]')
  await page.click('.row:has-text("附表") button:text-is("预览")')
  // The page's two Chinese characters are painted only if the character map could be fetched.
  const hasInk = (canvas: HTMLCanvasElement) => {
    // Scaling to 100 by 100 gives a fixed number of pixels to search, whatever the size of the
    // page.
    const copy = new OffscreenCanvas(100, 100).getContext('2d')!
    copy.drawImage(canvas, 0, 0, 100, 100)
    const { data } = copy.getImageData(0, 0, 100, 100)
    // The first byte is the red of the top left pixel, 255 on white paper. An unpainted canvas is
    // all zeros and fails here, though its values are below 99. Dark ink on white passes both
    // checks.
    return data[0] === 255 && data.some((value) => value < 99)
  }
  // Pages are painted some time after the preview opens, hence the polling. `hasInk` runs in the
  // browser and must not use anything from outside itself.
  await expect.poll(() => page.locator('.pdf-pages canvas').evaluate(hasInk)).toBe(true)
  const [download] = await Promise.all([page.waitForEvent('download'), page.click('text=⬇ 下载文件')])
  expect(new Uint8Array(readFileSync(await download.path()))).toEqual(pdfFile())
})

test('the trace is exported and printed, and the dashboard counts its document', async () => {
  const page = await launcher('staff')
  await openOwnTrace(page, '费用报销')
  const [csv] = await Promise.all([page.waitForEvent('download'), page.click('text=📊 导出 Excel')])
  // Expects a byte order mark, a header and exactly one data row. The 16 characters are a date and
  // time to the minute: 10 for the date, a space and 5 for the time.
  expect(readFileSync(await csv.path(), 'utf8')).toMatch(
    /^\uFEFF"序号",.*@提醒"\r\n"1","主管审核","陈国梁","通过","情况属实","[-\d :]{16}","2",""$/,
  )
  await readMessage(page)
  // Replaces printing before the button is pressed, so no print dialog opens. `void` keeps the
  // function from being returned out of the page.
  await page.evaluate(() => void (window.print = () => {}))
  await page.click('text=🖨 导出 PDF / 打印')
  expect(await page.textContent('.certificate')).toMatch(
    /全程留痕.*提交\s*李小满.*审批通过\s*陈国梁.*总经理特批.*防伪码：[\dA-F]{8}\s/s,
  )

  const boss = await launcher('admin')
  await boss.click('.appr-tabs :text("效率诊断")')
  // The approver in the exported row must also be credited with one document here.
  await boss.waitForSelector('.row:has-text("陈国梁"):has-text("处理 1 单")')
  await boss.click('.chip:text-is("个人")')
  await boss.waitForSelector('text=暂无部门数据')
})
