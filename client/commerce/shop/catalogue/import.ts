/** Fills a shop with the products of a pasted or chosen sheet. */
import { decodeText, isWorkbook, SAVE_AS_CSV } from '../../../kit/file-text'
import type { Imported } from '../../../../api/commerce/shop/catalogue'
import type { Reply } from '../../../../api/contract'
import { unreadText } from '../../../../api/csv'
import { groupBy } from '../../../../api/groups'
import { isQuestion } from '../../../../api/question'
import { html, actions, button, callout, type View, toast } from '../../../kit/page'
import { askWhich, say, sheet } from '../../../kit/dialogs'
import { chooseFiles } from '../../../kit/files'
import { field, form } from '../../../kit/form'
import { row, rows } from '../../../kit/records'
import { apiPost, settled } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { resultCard } from '../../merchant-orders'
import { openShopTab } from '../office'
import { readSheet, type Sheet } from './sheet-text'

const SAMPLE =
  '商品名,价格,原价,库存,分类,图片链接,描述\n招牌回锅肉,28,32,100,热销,https://example.com/a.jpg,川味'
/**
 * The note under the preview spells out this 8 in its text, so the two have to change together.
 */
const PREVIEWED = 8
/**
 * The first of each pair is what the second request sends as `stock`, so it has to stay within the
 * values that `send` accepts.
 */
const STOCKS = [
  ['held', '又卖掉了：保留现在的库存，只改其他内容'],
  ['sheet', '进了货：按表格改库存'],
] as const

/** Without an id, the products go to the current shop. */
export async function shImportOpen(site_id = 0): Promise<void> {
  const pasted = form({
    text: field.text('或直接粘贴（支持 Excel 复制的制表符分隔）', { lines: 6, hint: SAMPLE }),
  })
  let read: Sheet | undefined
  let preview: View

  // Sets `read` and `preview` together, from the textarea on the page. That is found through the
  // sheet's id, `shImport`, so the id given below has to match.
  function readText() {
    // The field's text has lost the blanks at its ends, of which a leading tab would be an empty first cell.
    read = readSheet(document.querySelector<HTMLTextAreaElement>('#shImport textarea')?.value ?? '')
    preview = read ? previewOf(read) : callout('至少需要表头行 + 1 行数据', 'red')
  }

  async function chooseFile() {
    const [file] = await chooseFiles({ accept: '.csv,.txt,text/csv' })
    if (!file) return
    const bytes = await file.arrayBuffer()
    // A workbook's bytes aren't plain text, so it is turned away before decoding, and what was in
    // the field stays.
    if (isWorkbook(bytes)) return say(SAVE_AS_CSV)
    pasted.set({ text: decodeText(bytes) })
    // Comes after `set`, as readText takes its text from the page and not from the file.
    readText()
  }

  async function importRead() {
    // What is imported is the text as it stands, not as it was previewed.
    readText()
    if (!read?.rows.length) return toast('请先粘贴或选择文件并预览', false)
    toast('导入中...')
    const { rows } = read
    // The first request goes without `stock`. If the back end answers with a question, the same
    // rows are sent again with the merchant's choice.
    const send = (stock?: 'held' | 'sheet') => apiPost('/shop/import/products', { site_id, rows, stock })
    let reply = await settled(send())
    if (reply.ok && isQuestion(reply.data)) {
      const stock = await askWhich(reply.data.question, STOCKS)
      // Without a choice there is no second request, and the sheet stays open with its text.
      if (!stock) return
      reply = await settled(send(stock))
    }
    // The reply is already here, and is wrapped in a promise because `saved` takes a request. The
    // sheet closes before the result is shown.
    return saved(Promise.resolve(reply as Reply<Imported>), {
      next: (done) => (box.close(), tell(done)),
    })
  }

  // The functions above use `box` before this line, which works because they run from the sheet's
  // buttons, after it has been assigned.
  const box = sheet(
    '📥 批量导入商品',
    () =>
      html`<div class="stacked">
        <p>
          从淘宝/拼多多/抖店后台导出商品表，直接粘贴或上传。自动识别表头（商品名/价格/库存/分类/图片）；<b>也可不写表头</b>，直接粘「名称
          价格 库存」
        </p>
        ${button('📄 点此选择 CSV / Excel(另存为 CSV) / TXT 文件', chooseFile)} ${pasted.fields()}
        ${actions(button('预览', readText), button('导入', importRead, 'main'))} ${preview}
      </div>`,
    { id: 'shImport' },
  )
}

function previewOf({ rows: all, hasHeader, unknown, unread }: Sheet) {
  const remark = !hasHeader
    ? '（无表头，已按列位自动识别：名称/价格/库存）'
    : unknown
      ? `（${unknown} 列未识别）`
      : ''
  // A name is repeated when its group has a second row. Of the names A, B, A, the groups hold two
  // and one, which leaves A, listed once.
  const repeated = [...groupBy(all, ({ name }) => name)].flatMap(([name, same]) => (same[1] ? name : []))
  // A leading currency sign is taken off the price before one is put in front, so both `¥28` and
  // `28` show as ¥28. A missing price shows as ¥0.
  return [
    callout(`识别到 ${all.length} 条商品${remark}`, all.length ? 'green' : 'amber'),
    repeated.length > 0 && callout(`出现多次，以最后一行为准：${repeated.join('、')}`, 'amber'),
    unread.length > 0 && callout(`不会导入：${unreadText(unread)}`, 'amber'),
    all.length > 0 &&
      rows(all.slice(0, PREVIEWED), ({ name, price, cat }) =>
        row({ title: name, end: `¥${price?.replace(/^[¥￥]/, '') || 0} · ${cat || '-'}` }),
      ),
    all.length > PREVIEWED && html`<p class="note">仅预览前 8 条，共 ${all.length} 条</p>`,
  ]
}

/**
 * The first three counts are shown even at 0, the other two only when there is something to tell.
 */
function tell({ created, updated, cat_new, skipped, unpriced }: Imported) {
  const lines = [`新增商品：${created} 条`, `更新商品：${updated} 条`, `新建分类：${cat_new} 个`]
  if (skipped) lines.push(`跳过：${skipped} 条（无商品名）`)
  if (unpriced) lines.push(`未上架：${unpriced} 条（没有价格，填写售价后再上架）`)
  resultCard('✅ 导入完成', lines, () => openShopTab('products'))
}
