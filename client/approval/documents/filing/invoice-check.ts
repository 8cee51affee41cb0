/** The check of an invoice in a claim or in a purchase, and what the demonstration company reads off its photos. */
import { type InvoiceFault, invoiceVerdict } from '../../../../api/approval/documents/invoices'
import { html, callout, type View } from '../../../kit/page'
import { pause } from '../../../kit/pause'
import { apiGet, settled } from '../../../shell/requests/rest'
import { isDemoCompany } from '../../../shell/storage/lists'

interface InvoiceForm<Invoice> {
  /** The invoice as it is typed now. */
  typed(): Invoice
  /** The first rule that it breaks. `used` is the document that has used its number, or null while it is free. */
  faultOf(invoice: Invoice, used: string | null): InvoiceFault | undefined
  /** What is said of an invoice that has passed. */
  passes(invoice: Invoice): View
  /** Fills in an invoice of this number, and answers what to say of it. */
  read(no: string): string
}

export function invoiceCheck<Invoice extends { no: string }>(form: InvoiceForm<Invoice>) {
  let passed: Invoice | undefined
  let result: View
  let photoCount = 0
  /** Counts the checks and readings. One that a newer one has overtaken changes nothing. */
  let runs = 0

  function tell(view: View) {
    result = view
  }

  /** Takes back a passed check. The answer tells later whether this run is still the latest. */
  function begin(meanwhile?: View) {
    const mine = ++runs
    passed = undefined
    tell(meanwhile)
    return () => mine === runs
  }

  /** Nothing reads invoices. The demonstration company shows how that would look, with an invented number. */
  async function readPhoto() {
    const isLatest = begin(callout('⏳ 正在识别发票信息（OCR）…'))
    await pause(900)
    if (isLatest()) tell(callout(`${form.read(inventedNumber())}\n（演示企业：识别结果为模拟数据）`))
  }

  return {
    /** Another photo asks for another check. */
    followPhotos({ length }: readonly unknown[]) {
      if (length === photoCount) return
      const isAdded = length > photoCount
      photoCount = length
      if (isAdded && isDemoCompany()) void readPhoto()
      else begin()
    },

    async run() {
      const invoice = form.typed()
      const isDemo = isDemoCompany()
      const isLatest = begin(
        callout(isDemo ? '⏳ 正在连接国家税务总局全国增值税发票查验平台…' : '⏳ 正在核对发票…'),
      )
      if (isDemo) await pause(700)
      const register = await settled(apiGet(`/approval/invoice?no=${encodeURIComponent(invoice.no)}`))
      if (!isLatest()) return
      const unanswered = register.ok ? undefined : { title: '验真未完成', detail: register.msg || '网络错误' }
      const fault = form.faultOf(invoice, register.data?.used ?? null) ?? unanswered
      if (fault) return tell(callout(html`<b>✕ ${fault.title}</b>${`\n${fault.detail}`}`, 'red'))
      passed = invoice
      tell(callout([html`<b>✓ ${invoiceVerdict(isDemo)}</b>`, '\n', form.passes(invoice)], 'green'))
    },

    /** The invoice as it passed, whatever was typed afterwards. */
    get passed() {
      return passed
    },
    view: () => html`<div role="status" ?hidden=${!result}>${result}</div>`,
  }
}

function inventedNumber() {
  const group = () => 1000 + Math.floor(Math.random() * 9000)
  return `2533 7000 ${group()} ${group()} ${group()}`
}
