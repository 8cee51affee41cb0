/** The check of a supplier's invoice, which every payment order needs. The back end repeats it when the order is made. */
import { html } from 'lit-html'
import { invoiceVerdict, plainInvoiceNo } from '../../../api/approval/documents/invoices'
import { yuan } from '../../../api/money'
import { purchaseInvoiceFault } from '../../../api/purchasing/hub/checks'
import { INVOICE_TYPES } from '../../../api/purchasing/hub/choices'
import { openAmount, poFigures } from '../../../api/purchasing/hub/figures'
import type { OrderFile, PurchaseInvoice } from '../../../api/purchasing/hub/records'
import { dayText } from '../../../api/times'
import { invoiceCheck } from '../../approval/documents/filing/invoice-check'
import { button } from '../../kit/buttons'
import { field, form } from '../../kit/form'
import { callout } from '../../kit/page'
import { pause } from '../../kit/pause'
import { dotted } from '../../kit/texts'
import { toast } from '../../kit/toast'
import { apiGet, settled } from '../../shell/rest'
import { isDemoCo } from '../../shell/storage/lists'
import { hint } from '../pieces'
import { evidence, formSheet, sideBySide } from './pieces'

/** `next` gets the invoice as it passed, whatever was typed afterwards. */
export function invoiceForm(file: OrderFile, next: (invoice: PurchaseInvoice) => unknown) {
  const need = openAmount(poFigures(file))
  const check = invoiceCheck<PurchaseInvoice>(() => box.redraw())
  let photoCount = 0

  const entry = form(
    {
      type: field.select('发票类型', INVOICE_TYPES, { value: INVOICE_TYPES[0], none: false }),
      code: field.text('发票代码', { hint: '12位（全电可空）', max: 100 }),
      no: field.text('发票号码', { hint: '8 或 20 位', required: true, max: 60 }),
      date: field.date('开票日期', { value: dayText(), required: true }),
      amt: field.number('发票金额', { value: need, required: true }),
      img: evidence('发票照片'),
    },
    ({ img }) => {
      if (img.length === photoCount) return
      const isAdded = img.length > photoCount
      photoCount = img.length
      if (isAdded && isDemoCo()) void ocrFill()
      else check.begin()
    },
  )

  /** Nothing reads invoices. The demonstration company shows how that would look, with an invented number. */
  async function ocrFill() {
    const isLatest = check.begin(callout('⏳ 正在识别发票信息（OCR）…'))
    await pause(900)
    if (!isLatest()) return
    const group = () => 1000 + Math.floor(Math.random() * 9000)
    entry.set({ no: `2533 7000 ${group()} ${group()} ${group()}`, date: dayText() })
    const { no, amt = 0, date } = entry.draft
    const source = '识别来源：发票照片 OCR ｜ 请核对无误后点击「发票验真」\n（演示企业：识别结果为模拟数据）'
    check.tell(
      callout(`✓ 已自动识别发票信息\n发票号码：${no}\n发票金额：${yuan(amt)}\n开票日期：${date}\n${source}`),
    )
  }

  async function invVerifyOne() {
    const { type = INVOICE_TYPES[0], no, amt = 0, ...others } = entry.draft
    const invoice = { ...others, type, no: plainInvoiceNo(no), amt }
    const isDemo = isDemoCo()
    const isLatest = check.begin(
      callout(isDemo ? '⏳ 正在连接国家税务总局全国增值税发票查验平台…' : '⏳ 正在核对发票…'),
    )
    if (isDemo) await pause(700)
    const register = await settled(apiGet(`/approval/invoice?no=${encodeURIComponent(invoice.no)}`))
    if (!isLatest()) return
    const unanswered = register.ok ? undefined : { title: '验真未完成', detail: register.msg || '网络错误' }
    const fault = purchaseInvoiceFault(invoice, need, register.data?.used) ?? unanswered
    if (fault) return check.fail(fault)
    check.pass(invoice, passed(invoice, file.order.sup))
  }

  const box = formSheet(
    '发票登记与验真',
    () => [
      hint(dotted(file.order.no, file.order.sup, `本次应付 ${yuan(need)}`)),
      entry.fields('type', 'code', 'no'),
      sideBySide(entry.fields('date', 'amt')),
      entry.fields('img'),
      check.view(),
    ],
    () => [
      button('🔍 发票验真', invVerifyOne),
      button('下一步', () => (check.passed ? next(check.passed) : toast('请先完成发票验真', false)), 'main'),
    ],
  )
}

function passed({ no, type, date, amt }: PurchaseInvoice, seller: string) {
  const lines = [
    `发票号码：${no}`,
    `发票类型：${type}`,
    `开票日期：${date}`,
    `发票金额：${yuan(amt)}`,
    `销售方：${seller || '—'}`,
    '与采购单、验收单金额匹配，可用于生成付款单',
    '已核对号码格式、开票日期、金额与是否重复使用，未连接税务查验平台',
  ]
  return callout(html`<b>✓ ${invoiceVerdict(isDemoCo())}</b>${`\n${lines.join('\n')}`}`, 'green')
}
