/** From the request for a payment to the proof that the money has gone out. */
import { invoiceVerdict } from '../../../api/approval/documents/invoices'
import { yuan } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import { cashOf, gateFault, proofFault } from '../../../api/purchasing/hub/faults'
import { PAY_WAYS, USUAL_BUDGET_ITEM } from '../../../api/purchasing/hub/choices'
import { openAmount, orderFigures } from '../../../api/purchasing/hub/figures'
import type { OrderDetail } from '../../../api/purchasing/hub/hub'
import type { Payment } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { dayText } from '../../../api/times'
import { html, button, callout, facts, notes, sideBySide, dotted, toast } from '../../kit/page'
import { isMeant, myConfirm } from '../../kit/dialogs'
import { toned } from '../../kit/records'
import { field, form } from '../../kit/form'
import { windowOf } from '../../shell/requests/mirrors'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { here, redraw } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { hint } from '../texts'
import { type Checked, invoiceForm } from './invoice'
import { evidence, formSheet, sendUnless, serialField } from './forms-and-figures'
import { loadOrder, refreshOrder, showHub } from './records'

/**
 * Loads the order afresh, so that the gate and the amounts don't rest on the page the user clicked
 * in. The path then runs through the invoice form, which hands its checked result to
 * `paymentForm`.
 */
export async function beginPayment(no: string) {
  const file = await loaded(loadOrder(no))
  if (!file) return undefined
  // This comes before the amounts are weighed, so an order that may not be paid at all gets its
  // own reason instead of the message about no open amount.
  const fault = gateFault(file)
  if (fault) return toast(fault, false)
  const { payable, paid } = orderFigures(file)
  // With 5000 accepted and 3000 paid there is something to request, and the invoice form opens.
  // With 5000 paid the user is told to enter a new receipt first.
  if (exceeds(payable, paid)) {
    const earlier = await loaded(windowOf('supplierPayments', { of: file.order.supId }))
    // The same `file` object goes to both forms. That matters because `refreshOrder` updates it in
    // place, and both then see the new figures.
    return earlier && invoiceForm(file, earlier.rows, (...passed) => paymentForm(file, ...passed))
  }
  const text = `该采购单已验收金额 ${yuan(payable)}，已付 ${yuan(paid)}。\n没有新的可付款额度。\n\n如需付款请先录入新的验收单。`
  return myConfirm('无可付金额', text)
}

async function paymentForm(file: OrderDetail, { invoice, amt, grns }: Checked, paid: () => void) {
  // Filling in the invoice takes time, so the order is read again before its figures are shown.
  // Only the budget items are taken from the result, as the refresh writes into `file`; if it
  // rejects, the form does not open.
  const [items] = await Promise.all([budgetItems(), refreshOrder(file)])
  const entry = form({
    planDate: field.date('计划付款日期', { value: dayText(7), required: true }),
    budgetItem: field.select('预算科目', items, { value: items[0], none: false }),
    memo: field.text('付款说明（可选）', { hint: '如：到货验收合格，按期付款', max: 200 }),
  })
  const save = () =>
    entry.submit(({ budgetItem = USUAL_BUDGET_ITEM, ...others }) => {
      // `seen.open` is worked out at the moment of the click from the figures the user has in
      // view, so the server can compare it with its own. After a refusal the order is refreshed
      // and the next attempt sends the new value, while `amt` stays what the invoice step fixed.
      const request = {
        ...others,
        budgetItem,
        po: file.order.no,
        seen: { open: openAmount(orderFigures(file)) },
        amt,
        grns: [...grns],
        invoice,
      }
      // The amount in the message is the one from the reply, which hides the outer `amt`. On
      // success the invoice step's `paid` callback runs first, then the hub opens on the payment
      // orders.
      return saved(apiPost('/pur/pay/request', request), {
        done: ({ amt, planDate }) => `付款单已生成 ${yuan(amt)}，计划 ${planDate} 付款`,
        next: () => (paid(), showHub('付款单')),
        refused: () => refreshOrder(file),
      })
    })

  // The default argument is evaluated at each call, so drawing the sheet again after a refusal
  // shows the refreshed figures.
  const summary = (figures = orderFigures(file)) =>
    facts(
      ['验收单', grns.join('、')],
      ['已验收金额', yuan(figures.payable)],
      ['已付', yuan(figures.paid)],
      ['本次付款', toned(yuan(amt), 'blue')],
    )
  const carried = `\n发票号码 ${invoice.no}\n发票金额 ${yuan(invoice.amt)}\n开票日期 ${invoice.date}`
  formSheet(
    '生成付款单',
    () => [
      hint(dotted(file.order.no, file.order.sup)),
      callout(html`<b>✓ 发票${invoiceVerdict(isDemoCompany())}</b>${carried}`, 'green'),
      summary(),
      sideBySide(entry.fields('planDate', 'budgetItem')),
      entry.fields('memo'),
      notes('付款金额 = 验收合格数量 × 单价，未验收部分不付款', '计划付款日到期未付，付款单列表标红提醒'),
    ],
    () => button('确认生成', save, 'main'),
  )
}

/** What was requested, where corrected receipts have lowered it and nobody has paid yet. */
export const correctedNote = ({ asked, amt, st }: Payment) =>
  !!(asked && !PAYMENT_STATES[st].paid) &&
  callout(`申请付款 ${yuan(asked)}，验收更正后应付 ${yuan(amt)}`, 'amber')

/**
 * Used here and by the offset form for prepayments. The number is encoded so that no character in
 * it can break the query.
 */
export const loadPayment = (no: string) => apiGet(`/pur/pay?no=${encodeURIComponent(no)}`)

export async function proofForm(no: string) {
  const payment = await loaded(loadPayment(no))
  if (!payment) return
  // Somebody may have confirmed the payment since the page was drawn. The page is redrawn first,
  // so that it already shows the new state behind the message.
  if (PAYMENT_STATES[payment.st].paid) {
    await redraw()
    const text = `该付款单已于 ${payment.paidDate} 完成付款 ${yuan(payment.amt)}。\n如需补传凭证请联系财务在后台处理。`
    return myConfirm('已完成付款', text)
  }
  // A function rather than a value, because `refresh` changes the payment under the open form. A
  // payment of 1000 with 300 offset leaves 700, and the floor keeps the suggested cash from going
  // negative.
  const cashLeft = () => Math.max(0, cashOf(payment))
  const entry = form({
    cash: field.amount('实付金额', { value: cashLeft() }),
    date: field.date('付款日期', { value: dayText(), required: true }),
    way: field.select('付款方式', PAY_WAYS, { value: '银行转账', none: false }),
    serial: serialField(),
    isFinal: field.toggle('少付的部分不再付款（以发票为准）', { value: isLower(payment) }),
    proof: evidence('付款成功截图 / 打款凭证'),
  })

  const refresh = async () => {
    // Has to be read before the payment is overwritten. The cash field is reset only if the amount
    // due has really changed; otherwise what the user typed is kept.
    const before = cashLeft()
    // Overwrites the existing object instead of replacing it, since the form, the sheet and `save`
    // all hold on to `payment`.
    Object.assign(payment, (await here(loadPayment(no))).data)
    if (cashLeft() !== before) entry.set({ cash: cashLeft() })
  }
  const save = async () => {
    const { cash = 0, way = '银行转账', ...others } = entry.draft
    // `seen` tells the server which offset and amount the user was looking at when confirming the
    // cash.
    const proof = { ...others, no, seen: { offset: payment.offset, amt: payment.amt }, cash, way }
    const far = `实付 ${yuan(cash)}，应付只有 ${yuan(cashLeft())}\n金额对吗？`
    const fault = proofFault(payment, proof)
    // The question about an unexpected amount comes only when the entry has no fault, so nobody
    // confirms a sum that would be turned down anyway. Answering no leaves the form open and sends
    // nothing.
    if (!fault && !(await isMeant(cash, cashLeft(), far))) return undefined
    return sendUnless(fault, entry, () =>
      saved(apiPost('/pur/pay/confirm', proof), {
        done: `已确认付款 ${yuan(cash)}，凭证已归档`,
        next: () => showHub('付款单'),
        refused: refresh,
      }),
    )
  }

  formSheet(
    '上传打款凭证',
    () => [
      hint(`${no} · 关联 ${payment.po}`),
      facts(
        ['应付金额', yuan(payment.amt)],
        ['计划付款日', payment.planDate],
        ['预算科目', payment.budgetItem],
      ),
      correctedNote(payment),
      !!payment.left && callout(`发票比到货少 ${yuan(payment.left)}`, 'amber'),
      !!payment.offset && callout(`预付款冲抵 ${yuan(payment.offset)} ｜ 实付 ${yuan(cashLeft())}`),
      sideBySide(entry.fields('cash', 'date')),
      entry.fields('way', 'serial', 'isFinal', 'proof'),
      notes('凭证为财务付款依据，必传（1-3 张）', '上传后付款单标记为已付款；有误的，月末结账前可撤回'),
    ],
    () => button('确认已付款', save, 'main'),
  )
}

/** Its invoice is a little lower than its goods: that is their price, while the rest of a larger part is paid later. */
const isLower = ({ amt, left = 0, invoice }: Payment) => left > 0 && left < amt / 5 && invoice.amt === amt

/**
 * The budget subjects that a payment order may name: the items for which the company has a budget, or else the usual one.
 * The subject is only noted on the payment order: nothing is charged to a budget.
 */
async function budgetItems(): Promise<string[]> {
  // `settled` gives a reply to inspect instead of throwing, so a failed request does not stop the
  // payment form. The result always has at least one item, which the form relies on when it
  // preselects the first.
  const reply = await settled(apiGet('/expense/choices'))
  return reply.ok && reply.data.budgeted.length ? reply.data.budgeted : [USUAL_BUDGET_ITEM]
}
