/** The cards of the hub's tabs. */
import { invoiceVerdict } from '../../../api/approval/documents/invoices'
import { yuan } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import { BUYING, PAYING, REQUESTING } from '../../../api/purchasing/duties'
import { cashOf } from '../../../api/purchasing/hub/faults'
import { balanceOf, offsetState } from '../../../api/purchasing/hub/figures'
import type {
  Figures,
  InboundNote,
  Order,
  Payment,
  Prepayment,
  Receipt,
} from '../../../api/purchasing/hub/records'
import { HUB_ORDER_STATES, PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { daysBetween, dayText } from '../../../api/times'
import type { Colour } from '../../kit/colours'
import { button, dotted, spread } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { fmt, tag, tinted, row } from '../../kit/records'
import { may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { isDemoCompany } from '../../shell/storage/lists'
import { barred } from '../texts'
import { receiptForm, shipmentForm } from './deliveries'
import { beginPayment, correctedNote, proofForm } from './payments'
import { signatures, thumbnails } from './forms-and-figures'
import { offsetForm, refundForm, takeBackPrepayment } from './prepayments'
import { prepaidOf, showHub } from './records'

/**
 * Draws an order with its progress and its buttons. dueStep picks the one step that is next, and
 * that button alone is drawn as the main one; the others stay within reach but small.
 */
export function orderCard(order: Order & Figures) {
  const { no, sup, createdAt, by, st, items, amount, payable, settled, isFull } = order
  const due = dueStep(order)
  // `placed` decides whether there are buttons at all, and `over` hides the whereabouts of the
  // goods. With `says` at 'state', the order's own state is added as a second tag when the label
  // tells of something else, such as the payment.
  const { over, placed, says } = HUB_ORDER_STATES[st]
  const [label, colour] = reached(order)
  return row({
    title: dotted(no, sup),
    mark: tag(label, colour),
    edge: colour,
    text: [
      barred(`下单 ${createdAt}`, by, `${items.length} 项物料`),
      deliveryLine(order),
      ...(says === 'state' && label !== st ? [tag(st, HUB_ORDER_STATES[st].tone)] : []),
      ...(over ? [] : [whereabouts(order)]),
      barred(`采购 ${yuan(amount)}`, `已验收 ${yuan(payable)}`, `已付 ${yuan(settled)}`),
    ],
    open: () => show('vPoDetail', no),
    buttons: placed && [
      !over &&
        !isFull &&
        may(BUYING) && [
          button('🚚 登记发货', () => shipmentForm(no), due === 'send' ? 'small main' : 'small'),
          button('📥 录入验收', () => receiptForm(no), due === 'receive' ? 'small main' : 'small'),
        ],
      may(REQUESTING) &&
        button('💳 生成付款单', () => beginPayment(no), due === 'pay' ? 'small main' : 'small'),
      due === 'settle' && toProof('small main'),
    ],
  })
}

/** How far the payment is once payment orders cover all that was accepted, and until then, how far the goods are. */
function reached({ st, payable, paid, settled, isFull }: Order & Figures): [string, Colour] {
  // `paid` is what payment orders cover, `settled` what has really been paid. With 1000 accepted
  // and covered but 600 settled, the order waits for payment; at 1000 settled it is paid. The test
  // for more than 0 keeps an order with nothing accepted, where both are 0, from counting as
  // covered.
  if (paid > 0 && !exceeds(payable, paid))
    return exceeds(payable, settled) ? ['待付款', 'amber'] : ['已付款', 'green']
  // A state that does not speak for itself is replaced by how far acceptance has come. Both
  // replacements must be keys of HUB_ORDER_STATES, since the tone is read from there.
  const state = HUB_ORDER_STATES[st].says === 'state' ? st : isFull ? '已验收' : '部分验收'
  return [state, HUB_ORDER_STATES[state].tone]
}

/** Goods that should be here today come before the payment of those that were accepted, and that before later goods. */
export function dueStep({ payable, paid, settled, isFull, transitQty, expectDate }: Order & Figures) {
  // The dates are compared as text, which works only while both are written alike with the year
  // first. The day itself counts as late.
  const isLate = expectDate <= dayText()
  if (isLate && transitQty > 0 && may(BUYING)) return 'receive'
  if (exceeds(payable, paid) && may(REQUESTING)) return 'pay'
  // Once everything has been accepted there is nothing left to send or receive. What remains is to
  // settle the payment orders, for those who may pay.
  if (isFull) return exceeds(paid, settled) && may(PAYING) ? 'settle' : undefined
  // Goods past their date lead to 'receive' even when none are noted as on their way. An order
  // expected yesterday with nothing in transit gives 'receive', and one expected tomorrow gives
  // 'send'.
  return isLate || transitQty > 0 ? 'receive' : 'send'
}

/** Leads to the payment orders that wait for their money. */
export const toProof = (look: 'main' | 'small main') =>
  button('📎 上传打款凭证', () => showHub('付款单'), look)

function deliveryLine({ date, expectDate, isFull, st }: Order & Figures) {
  const dates = `下单 ${date} ｜ 预计到货 ${expectDate}`
  // With the goods complete or the order closed, counting days has no more use, so the bare dates
  // are shown.
  if (isFull || HUB_ORDER_STATES[st].over) return dates
  // Counts from today to the expected day: -3 is shown as three days overdue, 0 as arriving today,
  // 2 as two days to go.
  const days = daysBetween(dayText(), expectDate)
  if (days < 0) return tinted(`${dates}（逾期 ${-days} 天） ⚠`, 'red')
  return tinted(`${dates}（${days ? `还有 ${days} 天` : '今天到货'}）`, 'blue')
}

function whereabouts({ items, transitQty, transitAmt, unshipped }: Order & Figures) {
  // A sum over different units means nothing with a unit behind it, so the unit is written only
  // when the items share a single one.
  const units = new Set(items.map(({ unit }) => unit))
  const textOf = (qty: number) => (units.size === 1 ? `${fmt(qty)} ${[...units][0]}` : fmt(qty))
  // Goods on their way are named before those still to be sent; an order with both shows just the
  // first.
  if (transitQty > 0) return tag(`🚚 在途 ${textOf(transitQty)} ｜ ${yuan(transitAmt)}`, 'pur')
  return unshipped > 0 ? tag(`📦 待发货 ${textOf(unshipped)}`, 'amber') : tag('✓ 已全部到货', 'green')
}

export function receiptCard(receipt: Receipt) {
  const { no, po, date, by, expectDate, lines, photos } = receipt
  // Days from the expected to the actual arrival. Expected on the 5th and received on the 8th
  // gives 3, a late delivery; 0 or less counts as on time.
  const late = daysBetween(expectDate, date)
  return row({
    title: no,
    mark: tag('已验收', 'green'),
    text: [
      barred(`关联 ${po}`, `收货时间 ${date}`, `验收人 ${by}`),
      late > 0
        ? tinted(`⚠ 晚于预计到货 ${expectDate} 共 ${late} 天`, 'amber')
        : tinted(`✓ 按期到货（预计 ${expectDate}）`, 'green'),
      ...lines.map(({ name, qty, ok, bad }) =>
        spread(name, [`收 ${fmt(qty)} ｜ 合格 ${fmt(ok)}`, defective(bad)]),
      ),
      thumbnails([...photos.delivery, ...photos.receipt]),
      `送货单 ${photos.delivery.length} 张 ｜ 收货照片 ${photos.receipt.length} 张`,
      signatures(receipt),
    ],
  })
}

/**
 * Gives false for none. The double negation matters, as a bare 0 could otherwise be drawn as a
 * figure.
 */
export const defective = (bad: number) => !!bad && tinted(` ｜ 不良 ${fmt(bad)}`, 'red')

/**
 * Kept apart from noteCard so that the same lines can be drawn elsewhere.
 */
export function stockedLines({ lines }: InboundNote) {
  return lines.map(({ name, qty, unit }) => spread(name, `入库 ${fmt(qty)} ${unit}`))
}

export function noteCard(note: InboundNote) {
  const { no, po, grn, date, by, wh, bin, whId } = note
  return row({
    title: no,
    mark: tag('已入库', 'green'),
    text: [
      barred(`采购单 ${po}`, `验收单 ${grn}`, date, `经办 ${by}`),
      spread(tag(`📦 ${wh} / ${bin} 仓位`, 'blue'), `仓库编号 ${whId}`),
      ...stockedLines(note),
    ],
    open: () => show('vInbDetail', no),
  })
}

/**
 * Asks first, since the payment order is then no longer paid and its invoice becomes free for
 * another request. Only the number is sent.
 */
async function withdraw({ no, amt, invoice }: Payment) {
  if (await ask(`撤回付款单 ${no}（${yuan(amt)}）？\n撤回后不再付款，发票 ${invoice.no} 可重新申请`))
    await saved(apiPost('/pur/pay/withdraw', { no }), { done: '付款单已撤回' })
}

/**
 * Undoes a confirmed payment, whereas withdraw takes back an order that is still unpaid. The
 * question names the amount that will be open again: `due` where the payment has one, otherwise
 * `amt`.
 */
async function takeBackPaid({ no, sup, amt, due = amt }: Payment) {
  const text = `撤回 ${no} 的付款？\n用于确认有误、没有为它付款给 ${sup}：付款单恢复待付款 ${yuan(due)}，凭证同时冲回`
  if (await ask(text)) await saved(apiPost('/pur/pay/confirm/undo', { no }), { done: '付款已撤回' })
}

export function paymentCard(payment: Payment) {
  const { no, po, supId, amt, st, grns, invoice, planDate, budgetItem, date, by, memo, offset, proof } =
    payment
  const isPaid = PAYMENT_STATES[st].paid
  // Negative once the planned day has passed, but a paid order is never called late. Unpaid and
  // planned two days ago, it is red and two days overdue; planned for today, it is amber with 0
  // days left.
  const days = daysBetween(dayText(), planDate)
  const isLate = !isPaid && days < 0
  const colour = isPaid ? 'green' : isLate ? 'red' : 'amber'
  const left = isPaid ? '（已完成）' : isLate ? ` ｜ ⚠ 逾期 ${-days} 天` : ` ｜ 剩 ${days} 天`
  const plan = `计划付款 ${planDate}${left} ｜ 科目 ${budgetItem}`
  // Drawn only together with the proof, as they describe the payment that it shows.
  const { paidDate, paidWay, paidBy, serial } = payment
  // The buttons depend on the state. A paid order can only have its payment taken back, and only
  // if it is booked. An unpaid one offers offsetting and proof to those who pay, and withdrawal to
  // those who request.
  return row({
    key: no,
    title: `${no} · ${yuan(amt)}`,
    mark: tag(isLate ? '已逾期' : st, colour),
    edge: colour,
    text: [
      `关联 ${po} ｜ 依据 ${grns.join('、')}`,
      tinted(barred(`✓ 发票 ${invoice.no}`, yuan(invoice.amt), invoiceVerdict(isDemoCompany())), 'green'),
      isLate ? tinted(plan, 'red') : plan,
      barred(`制单 ${date}`, by, memo),
      correctedNote(payment),
      ...(offset ? [tag(`预付款冲抵 ${yuan(offset)} ｜ 实付 ${yuan(cashOf(payment))}`, 'blue')] : []),
      ...(proof
        ? [
            barred(`付款 ${paidDate}`, paidWay, `经办 ${paidBy}`, serial && `流水 ${serial}`),
            thumbnails(proof),
            `打款凭证 ${proof.length} 张`,
          ]
        : []),
    ],
    buttons: isPaid
      ? payment.booked && may(PAYING) && button('撤回付款', () => takeBackPaid(payment), 'small')
      : [
          may(PAYING) && [
            button(`💳 预付款冲抵（可用 ${yuan(prepaidOf(supId).balance)}）`, () => offsetForm(no), 'small'),
            button('📎 上传打款凭证', () => proofForm(no), 'small main'),
          ],
          may(REQUESTING) && button('撤回', () => withdraw(payment), 'small'),
        ],
  })
}

export function prepaymentCard(prepayment: Prepayment) {
  const { no, sup, po, date, way, amt, used, memo, serial, proof, paidAt } = prepayment
  const balance = balanceOf(prepayment)
  // Blue while something is left to offset or refund, grey once it is used up.
  const colour = exceeds(balance, 0) ? 'blue' : 'gray'
  // A refund needs a balance. Taking back is offered when there are refunds, or when the
  // prepayment has been paid and nothing of it has been offset yet.
  return row({
    title: no,
    mark: tag(offsetState(prepayment), colour),
    edge: colour,
    text: [
      barred(sup, po, date, way),
      spread(`预付 ${yuan(amt)}`, `已冲抵 ${yuan(used)}`, tinted(`余额 ${yuan(balance)}`, colour)),
      memo && `说明：${memo}`,
      serial && `流水号 ${serial}`,
      proof.length > 0 && tinted(barred(`✓ 打款凭证 ${proof.length} 张`, paidAt), 'green'),
      thumbnails(proof),
    ],
    buttons: [
      exceeds(balance, 0) && may(PAYING) && button('供应商退款', () => refundForm(prepayment), 'small'),
      (prepayment.refunds || (!used && paidAt)) &&
        may(PAYING) &&
        button('撤回', () => takeBackPrepayment(prepayment), 'small'),
    ],
  })
}
