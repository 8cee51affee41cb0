/*
 * Opens sample files in the real viewer and polls the text of its body, because content arrives
 * only after the call has returned. Samples are built in memory; damaged, oversized or misdeclared
 * ones must end in a message instead of content. Converted markup is also put through the cleaning
 * step on its own.
 */
import { zipSync } from 'fflate'
import { afterEach, expect, test } from 'vitest'
import { docxOf, pptxOf, workbookOf } from '../../testing/office-files'
import { cleaned } from './office'
import { previewFile, previewUrl } from './viewer'

const blobOf = (content: Uint8Array | string) => new Blob([content as BlobPart])
const body = () => document.querySelector('.preview-body')
const shown = () => expect.poll(() => body()?.textContent)

// The first preview body in the document is the one read, so a viewer left over from an earlier
// case could answer for the next.
afterEach(() => document.querySelectorAll('dialog').forEach((each) => each.close()))

/** An archive whose directory says that it unpacks to 200 MB. */
function bomb() {
  const bytes = zipSync({ 'word/document.xml': [new Uint8Array(1000), { level: 0 }] })
  const view = new DataView(bytes.buffer)
  // Without an archive comment the closing record is 22 bytes long, and the number 6 bytes before
  // its end is where the directory starts. An entry's unpacked size stands 24 bytes into it,
  // little-endian. Only this declared size changes; the content stays 1000 bytes.
  view.setUint32(view.getUint32(bytes.length - 6, true) + 24, 200 * 2 ** 20, true)
  return bytes
}

/** An archive that unpacks to a thousand times what its directory says. */
function liar() {
  // 104,857,600 equal bytes pack very small, and against the declared 100,000 they are about 1049
  // times as many.
  const bytes = zipSync({ 'word/document.xml': new Uint8Array(100 * 2 ** 20).fill(32) })
  const view = new DataView(bytes.buffer)
  view.setUint32(view.getUint32(bytes.length - 6, true) + 24, 100_000, true)
  return bytes
}

/**
 * 600 rows exceed the 500 that the sheet worker shows, so the notice must follow row 500 directly.
 */
const LONG = Array.from({ length: 600 }, (_, at) => [`行${at + 1}`])

test.each<[string, Uint8Array | string, RegExp]>([
  ['合同.DOCX', docxOf('甲方 &lt;b&gt;'), /甲方 <b>/],
  [
    '报价.xlsx',
    workbookOf({ 纸张: [['<i>铜版纸']], 空表: [], 油墨: [[35]] }),
    /纸张\s*<i>铜版纸.*空表.*油墨\s*35/s,
  ],
  ['旧表.xls', workbookOf({ 一月: [['工资']] }, 'xls'), /一月\s*工资/],
  ['长表.xlsx', workbookOf({ 流水: LONG }), /行500\s*表格较大/],
  ['号码.csv', '发票,25337000123456789012', /发票25337000123456789012/],
  ['国标.csv', new Uint8Array([0xb7, 0xa2, 0xc6, 0xb1, 0x2c, 0x31]), /发票1/],
  [
    '汇报.pptx',
    pptxOf({ '010': '末页', 1: 'A &amp; B', 2: ' ' }),
    /1\s*A & B.*2\s*（无文本内容）.*3\s*末页/s,
  ],
  ['损坏.docx', 'no archive', /解析失败，请下载查看/],
  ['损坏.xlsx', workbookOf({ 表: [[1]] }).slice(0, 900), /解析失败，请下载查看/],
  ['损坏.pdf', 'no pages', /解析失败，请下载查看/],
  ['损坏.png', 'no picture', /解析失败，请下载查看/],
  ['炸弹.docx', bomb(), /文件过大，请下载查看/],
  ['谎报.docx', liar(), /解析失败，请下载查看/],
  ['巨大.csv', new Uint8Array(13 * 2 ** 20), /文件过大，请下载查看/],
  ['发票.ofd', '', /2 KB · OFD 版式文档/],
])('the viewer of %s', async (name, content, expected) => {
  // The size given is 2048 for every sample and only feeds the "2 KB" line, so 巨大.csv has to be
  // refused by its real 13 MB.
  previewFile({ name, source: blobOf(content), size: 2048 }, () => {})
  await shown().toMatch(expected)
})

test('nothing in converted markup runs or loads from elsewhere', () => {
  const place = document.createElement('div')
  place.append(
    ...cleaned(`<p onclick="x()" style="color:red" id="content">文</p><script>x()</script><iframe src="/"></iframe>
      <a href="javascript:x()">一</a><a href="lanyu://install">二</a><a href="https://example.com/">三</a>
      <img src="https://example.com/spy.png"><img src="data:image/png;base64,AA" onerror="x()"><form><input></form>`),
  )
  expect(place.innerHTML).not.toMatch(/x\(\)|style|id=|iframe|lanyu|spy|form|input/)
  // Only elements that still carry an address count: the https link and the data: picture.
  expect([...place.querySelectorAll('[href], [src]')].map(({ localName }) => localName)).toEqual(['a', 'img'])
})

test('an attachment at an address replaces the one before it, and says why it can’t be shown', async () => {
  const address = (content: Uint8Array | string) => URL.createObjectURL(blobOf(content))
  previewUrl(address(workbookOf({ 先: [[1]] })), '先.xlsx')
  // Follows without waiting, so the workbook may still be loading when it is replaced.
  previewUrl(address(docxOf('后来的')), '后.docx')
  await shown().toMatch(/后来的/)
  expect(document.querySelectorAll('dialog')).toHaveLength(1)

  // Slides are turned away here by their ending, before any content is loaded, although
  // previewFile does show them.
  previewUrl(address(''), '汇报.pptx')
  await shown().toMatch(/该格式（.pptx）暂不支持在线预览/)
  previewUrl(address('no archive'), '坏.docx')
  await shown().toMatch(/预览失败：文件已损坏/)
  previewUrl('javascript:x()', '坏.pdf')
  // The refused address opens no viewer; the message is looked for in the last dialog, as the
  // previous viewer may still stand.
  expect(document.querySelector('dialog:last-of-type')?.textContent).toContain('附件尚未同步到本地')
})
