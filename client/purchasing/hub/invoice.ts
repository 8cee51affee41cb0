/** The check of a supplier's invoice, which every payment order needs. The back end repeats it when the order is made. */
import { plainInvoiceNo } from '../../../api/approval/documents/invoices'
import { sum, yuan } from '../../../api/money'
import { invoiceLeft, purchaseInvoiceFault, withoutOverpaid } from '../../../api/purchasing/hub/faults'
import { INVOICE_TYPES } from '../../../api/purchasing/hub/choices'
import { openReceipts } from '../../../api/purchasing/hub/figures'
import type { OrderDetail } from '../../../api/purchasing/hub/hub'
import type { Payment, PurchaseInvoice } from '../../../api/purchasing/hub/records'
import { dayText } from '../../../api/times'
import { invoiceCheck } from '../../approval/documents/filing/invoice-check'
import { button, callout, sideBySide, dotted, toast } from '../../kit/page'
import { field, form } from '../../kit/form'
import { hint } from '../texts'
import { evidence, formSheet } from './forms-and-figures'

/** What was checked: the invoice as it passed, whatever was typed afterwards, what is to be paid by it, and for which deliveries. */
export interface Checked {
  invoice: PurchaseInvoice
  /**
   * The sum to pay this time, which can be less than the invoice's own `amt`: 400 now on an
   * invoice of 1000, for example.
   */
  amt: number
  /**
   * The numbers of the receipts chosen in the form.
   */
  grns: readonly string[]
}

/** `next` calls `paid` once the order has the payment. */
export function invoiceForm(
  file: OrderDetail,
  payments: readonly Payment[],
  next: (checked: Checked, paid: () => void) => unknown,
) {
  // Fixed when the form opens; the choices and sums below all come from this list.
  const open = openReceipts(file)
  // With receipts of 300 and 500 and only the second chosen, this gives 500. Numbers that are not
  // among the open receipts add nothing.
  const needFor = (grns: readonly string[]) =>
    sum(
      open.filter(({ no }) => grns.includes(no)),
      ({ amt }) => amt,
    )
  // `chosen` starts with all open receipts. It and `need` describe the same choice, so they have
  // to change together, as they do in the form's change handler.
  let chosen = open.map(({ no }) => no)
  let need = needFor(chosen)
  // One that was paid in part is likely to be paid on.
  const begun = payments.find(
    ({ invoice, moved }) => !moved && invoiceLeft(payments, invoice.no)[1] > 0,
  )?.invoice
  // Proposes no more than the begun invoice has left: with 800 needed and 500 left it is 500, with
  // 1000 left it stays 800.
  const pay = begun ? Math.min(need, invoiceLeft(payments, begun.no)[1]) : need
  // The functions given here read `entry`, which is declared further down. That works because they
  // run later, on a user's action; calling one before `entry` exists would throw.
  const check = invoiceCheck<PurchaseInvoice>({
    // Brings the draft into the form of an invoice: defaults for what is empty and the number in
    // its plain form. The payment and the receipts are not part of it.
    typed(): PurchaseInvoice {
      const { type = INVOICE_TYPES[0], code, no, date, amt = 0, img } = entry.draft
      return { type, code, no: plainInvoiceNo(no), date, amt, img }
    },
    // An empty payment field counts as the full `need`. The button for the next step falls back in
    // the same way, so the amount checked is the amount handed on.
    faultOf: (invoice, used) =>
      purchaseInvoiceFault(
        invoice,
        entry.draft.pay ?? need,
        used,
        withoutOverpaid(payments, file.overpaid),
        file.order.no,
      ),
    passes: (invoice) => passed(invoice, file.order.sup),
    read(no): string {
      entry.set({ no, date: dayText() })
      const { amt = 0, date } = entry.draft
      const source = '识别来源：发票照片 OCR ｜ 请核对无误后点击「发票验真」'
      return `✓ 已自动识别发票信息\n发票号码：${no}\n发票金额：${yuan(amt)}\n开票日期：${date}\n${source}`
    },
  })

  // A begun invoice fills in its own data, so that paying the rest needs little typing. The choice
  // of receipts appears only when more than one is open.
  const entry = form(
    {
      type: field.select('发票类型', INVOICE_TYPES, { value: begun?.type ?? INVOICE_TYPES[0], none: false }),
      code: field.text('发票代码', { value: begun?.code, hint: '12位（全电可空）', max: 100 }),
      no: field.text('发票号码', { value: begun?.no, hint: '8 或 20 位', required: true, max: 60 }),
      date: field.date('开票日期', { value: begun?.date ?? dayText(), required: true }),
      amt: field.amount('发票金额', { value: begun?.amt ?? need, required: true }),
      pay: field.amount('本次付款金额', { value: pay, above: 0 }),
      grns: field.many(
        '这张发票的到货',
        open.map(({ no, amt }) => [no, `${no} ${yuan(amt)}`] as const),
        { value: chosen, when: () => open.length > 1 },
      ),
      img: evidence('发票照片'),
    },
    ({ img, grns = [] }): void => {
      // Stands before the early return, so that the check hears of changed photos even when the
      // receipts stay the same.
      check.followPhotos(img)
      // The lists are compared by their text, as two arrays with the same content are not equal.
      // With fewer than two receipts the field is hidden and `chosen` keeps its first value.
      if (open.length < 2 || grns.join() === chosen.join()) return
      chosen = grns
      need = needFor(grns)
      // A new choice of receipts replaces both amounts, including any typed by hand. `need` must
      // be updated first.
      entry.set({ amt: need, pay: need })
    },
  )

  // The next step gets `entry.reset` without calling it. What was typed thus survives until the
  // payment is made, and is still there if the user turns back.
  formSheet(
    '发票登记与验真',
    () => [
      hint(dotted(file.order.no, file.order.sup, `本次应付 ${yuan(need)}`)),
      file.overpaid.map(({ po, invoice, amt }) =>
        callout(
          `${po} 多付 ${yuan(amt)}（发票 ${invoice}）。货是本单的，就填这张发票：已付的会冲抵，不用再付。`,
          'amber',
        ),
      ),
      entry.fields('grns', 'type', 'code', 'no'),
      sideBySide(entry.fields('date', 'amt', 'pay')),
      entry.fields('img'),
      check.view(),
    ],
    () => [
      button('🔍 发票验真', check.run),
      button(
        '下一步',
        () =>
          check.passed
            ? next({ invoice: check.passed, amt: entry.draft.pay ?? need, grns: chosen }, entry.reset)
            : toast('请先完成发票验真', false),
        'main',
      ),
    ],
  )
}

/**
 * Makes the text shown after a passed check, one fact per line. A missing seller becomes a dash,
 * and the last two lines are the same for each invoice.
 */
function passed({ no, type, date, amt }: PurchaseInvoice, seller: string) {
  return [
    `发票号码：${no}`,
    `发票类型：${type}`,
    `开票日期：${date}`,
    `发票金额：${yuan(amt)}`,
    `销售方：${seller || '—'}`,
    '与采购单、验收单金额匹配，可用于生成付款单',
    '已核对号码格式、开票日期、金额与是否重复使用，未连接税务查验平台',
  ].join('\n')
}
