/** One order with all that hangs on it. */
import { sum, yuan } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import { BUYING, ORDERING, REQUESTING } from '../../../api/purchasing/duties'
import { type Line, orderFigures, orderLines } from '../../../api/purchasing/hub/figures'
import type { OrderDetail } from '../../../api/purchasing/hub/hub'
import type {
  Figures,
  InboundNote,
  Order,
  Payment,
  Receipt,
  Shipment,
} from '../../../api/purchasing/hub/records'
import { HUB_ORDER_STATES, PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { daysBetween, dayText } from '../../../api/times'
import {
  html,
  actionBar,
  button,
  link,
  card,
  panel,
  facts,
  notes,
  toast,
  stack,
  spread,
} from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { fmt, tag, tinted, toned, countedRows, row, timeline } from '../../kit/records'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, show } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { correctPrice } from '../../warehouse/stock/goods-and-papers'
import { barred, below, hint } from '../texts'
import { defective, dueStep, stockedLines, toProof } from './cards'
import { receiptForm, shipmentForm } from './deliveries'
import { beginPayment } from './payments'
import { hubLock, signatures, thumbnails } from './forms-and-figures'
import { loadOrder } from './records'

/**
 * Everything on the page comes from one load of the order. A user without the price right gets
 * only the order number and the receiving button, and that branch returns before the order is
 * requested, so no amounts are fetched for them.
 */
export async function vPoDetail(no: string) {
  // Shared by the locked page and the action bar. It comes out falsy for a user without the
  // ordering duty, so both places can pass it on unchecked.
  const receive = (look?: 'main') => may(ORDERING) && button('📥 录入验收', () => receiptForm(no), look)
  if (!may('prices')) return hubLock(panel(facts(['采购单', no])), receive('main'))
  const [file] = await ready([], loadOrder(no))
  if (!file) return toast('单据不存在', false)
  const { order, receipts, payments } = file
  const figures = orderFigures(file)
  const { amount, payable, settled, isFull, transitAmt } = figures
  const lines = orderLines(file)
  const { placed } = HUB_ORDER_STATES[order.st]
  // Goods can arrive only while the order's state counts as placed and at least one line still
  // expects some. This gates both receiving and registering a shipment.
  const mayCome = placed && lines.some((line) => line.mayCome)
  // The figures are spread last, so they win over fields of the same name on the order. The result
  // picks which step's button gets the main look.
  const due = dueStep({ ...order, ...figures })
  // Built once but drawn in one of two places: inside the action bar as the main button when
  // payment is the step due, otherwise plain above the bar. The two conditions at the end of the
  // page exclude each other, so it never shows twice.
  const pay =
    placed && may(REQUESTING) && button('💳 生成付款单', () => beginPayment(no), due === 'pay' ? 'main' : '')
  const summary = facts(
    ['采购日期', order.date],
    ['采购人', order.by],
    ['采购金额', yuan(amount)],
    ['已验收金额', toned(yuan(payable), 'blue')],
    ['已付款', toned(yuan(settled), 'green')],
  )
  drawPage(
    { back: ['返回采购付款', () => show('vPurchase')], title: no, sub: order.sup },
    html`<div class="two">
      ${panel(summary)} ${card('供应商资料', supplierFacts(file))}
      ${card('采购合同', contractFacts(order, amount))} ${card('时间节点', history(file, figures))}
    </div>`,
    card('采购明细', stack(lines.map((line) => orderedLine(no, line)))),
    inTransit(lines, transitAmt),
    countedRows('验收单', receipts, receiptRow, '尚未验收'),
    countedRows('入库单', file.notes, noteRow, '尚未入库'),
    countedRows('付款单', payments, paymentRow, '尚未生成付款单'),
    card(
      '三单匹配规则',
      notes(
        '付款金额 = 验收合格数量 × 单价，未验收部分不付款',
        '验收合格数不能超过采购数量',
        '付款单必须关联采购单与验收单，全程可追溯',
        '验收后又退给供应商的，由仓库开「出库单」并注明「退货」和采购单号，货款自动扣减',
      ),
    ),
    due !== 'pay' && pay,
    actionBar(
      !isFull && may(BUYING) && button('不再到货', () => end(lines, no)),
      mayCome && receive(due === 'receive' ? 'main' : undefined),
      mayCome && due === 'send' && may(BUYING) && button('🚚 登记发货', () => shipmentForm(no), 'main'),
      due === 'pay' && pay,
      due === 'settle' && toProof('main'),
    ),
  )
}

/**
 * Closes an order for the goods that have not come. The lists built here are only for the question
 * put to the user; the request carries nothing but the order number.
 */
async function end(lines: Line[], no: string) {
  const missing = lines.filter(({ toReceive }) => toReceive)
  const list = missing.map(({ name, toReceive, unit }) => `${name} ${fmt(toReceive)} ${unit}`).join('\n')
  const meaning = '物料计划将不再等待这部分，已验收的照常付款。之后需要请另下采购单'
  // Lines with nothing on the road yield an empty array, which flatMap drops, so no blank names
  // reach the joined sentence.
  const onRoad = lines.flatMap(({ name, inTransit, unit }) =>
    inTransit ? `${name} ${fmt(inTransit)} ${unit}` : [],
  )
  // Goods already shipped may still be received after the order is ended, and the user is told so
  // only if there are some.
  const still = onRoad.length ? `\n已发货在途的 ${onRoad.join('、')}，到货后仍可在采购单中录入验收` : ''
  if (await ask(`${no} 还有未到的货，确认不再到货？\n${list}\n${meaning}${still}`))
    await saved(apiPost('/pur/po/end', { no }), { done: '已登记不再到货' })
}

/**
 * An order may have no supplier record. The name then falls back to the one written on the order
 * and the other facts stay undefined.
 */
function supplierFacts({ order, supplier }: OrderDetail) {
  const { name = order.sup, contact, tel, addr, cat, tax } = supplier ?? {}
  // Dialling needs a bare number, so everything except digits and the plus sign is stripped:
  // "021-555 0100" becomes "0215550100". The facts below still show it as it was entered.
  const dial = tel && html`<a class="link" href="tel:${tel.replace(/[^\d+]/g, '')}">📞 拨打</a>`
  return stack(
    spread(html`<b>${name}</b>`, dial),
    facts(['联系人', contact], ['联系电话', tel], ['地址', addr], ['供应品类', cat], ['税号', tax]),
  )
}

/**
 * The contract price is held against the sum of the order's lines. Taking the absolute difference
 * makes a contract of 1000 against lines of 980 warn just as 980 against 1000 does.
 */
function contractFacts({ contract: { no, signDate, price, payTerm, terms } }: Order, amount: number) {
  return stack(
    spread(html`<b>${no}</b>`, tag('已签订', 'green')),
    facts(['签订日期', signDate], ['合同金额', yuan(price)], ['付款方式', payTerm]),
    hint(`合同条款：${terms || '—'}`),
    exceeds(Math.abs(price - amount), 0)
      ? tinted(`⚠ 合同金额 ${yuan(price)} 与采购明细合计 ${yuan(amount)} 不一致`, 'amber')
      : tinted('✓ 合同金额与采购明细一致', 'green'),
  )
}

/**
 * Derived from the parameter of `timeline`, so the step builders below fail to compile if that
 * function changes what it accepts.
 */
type Step = Parameters<typeof timeline>[0][number]

/** The steps stand by their kind, not by their date. */
function history({ order, receipts, notes, payments }: OrderDetail, { isFull, payable }: Figures) {
  const { over } = HUB_ORDER_STATES[order.st]
  const { createdAt, by, expectDate, shipments } = order
  // Days past the expected date as of today, forced to 0 once the order is full or over, since
  // nothing more is awaited. Expected on the 1st and still open on the 4th, it is 3 days overdue
  // and turns red.
  const overdue = isFull || over ? 0 : daysBetween(expectDate, dayText())
  // Placeholders stand in for steps yet to come. The one for receiving goes once there is a
  // receipt or the order is over; the one for payment stays on a finished order as long as
  // something is payable and no payment exists.
  return timeline([
    { title: '下单时间', text: barred(createdAt, by), colour: 'blue' },
    overdue > 0
      ? { title: '预计到货', text: tinted(`${expectDate} ⚠ 已逾期 ${overdue} 天`, 'red'), colour: 'red' }
      : { title: '预计到货', text: expectDate, colour: 'blue' },
    ...(receipts.length || over ? receipts.map(receiptStep) : [{ title: '待收货' }]),
    ...shipments.map(shipmentStep),
    ...(order.ended ? [{ title: order.st, text: barred(order.ended.date, order.ended.by) }] : []),
    ...notes.map(({ no, date, wh, bin, lines }): Step => {
      return {
        title: `入库 ${no}`,
        text: barred(date, `${wh} / ${bin}`, `入库 ${total(lines)}`),
        colour: 'green',
      }
    }),
    ...(payments.length || (over && !payable) ? payments.map(paymentStep) : [{ title: '待付款' }]),
  ])
}

/**
 * Adds bare quantities without regard to the lines' units: 3 of one and 20 of another show as 23.
 * Used for warehouse notes and shipments.
 */
const total = (lines: { qty: number }[]) => fmt(sum(lines, ({ qty }) => qty))

function receiptStep({ no, date, by, lines, expectDate }: Receipt): Step {
  // Measured against the expected date kept on the receipt itself, up to the day of receipt, so it
  // does not grow with time as the overdue count in `history` does. Expected on the 10th and
  // received on the 12th gives 2; early or punctual goods get no remark.
  const late = daysBetween(expectDate, date)
  // Only accepted pieces are counted; rejected ones appear in the receipt's row further down the
  // page.
  const text = barred(date, by, `合格 ${fmt(sum(lines, ({ ok }) => ok))}`)
  const lateness = late > 0 && tinted(`（晚于预计 ${late} 天）`, 'amber')
  return { title: `收货验收 ${no}`, text: [text, lateness], colour: 'green' }
}

/**
 * A tracking number of "—" means there is none, so it has to be compared with that sign rather
 * than tested for being empty. A missing arrival estimate is left out too.
 */
function shipmentStep({ no, date, carrier, tracking, items, eta }: Shipment): Step {
  const text = barred(
    date,
    carrier,
    tracking !== '—' && `运单 ${tracking}`,
    `发 ${total(items)}`,
    eta && `预计到达 ${eta}`,
  )
  return { title: `供应商发货 ${no}`, text, colour: 'pur' }
}

/**
 * The first line gives the payment order's own amount and the second the invoice's, as the two can
 * differ. The demo company's invoices are labelled as verified, while other companies' are
 * labelled as checked for duplicates.
 */
function paymentStep({ no, planDate, amt, st, paidDate, invoice, proof }: Payment): Step {
  return {
    title: `付款 ${no}`,
    text: [
      `${barred(`计划 ${planDate}`, yuan(amt), st)}${paidDate ? `（实付 ${paidDate}）` : ''}`,
      below(`发票 ${invoice.no} ${yuan(invoice.amt)} ✓${isDemoCompany() ? '验真' : '已查重'}`),
      thumbnails(proof),
    ],
    colour: PAYMENT_STATES[st].paid ? 'green' : 'blue',
  }
}

/**
 * Three looks for the accepted quantity: green with a tick when nothing ordered is lacking, amber
 * while more is to be received, plain when it fell short but no more is expected. With 100 ordered
 * and 60 accepted, the line is amber while `toReceive` is 40 and plain once it is 0.
 */
function orderedLine(no: string, { name, price, unit, qty, received, toReceive, back }: Line) {
  const accepted = `已验收 ${fmt(received)} ${unit}${back ? `，已退回 ${fmt(back)} ${unit}` : ''}`
  const isWhole = !exceeds(qty, received)
  const each = `${yuan(price)}/${unit}`
  // The line is identified to the server by order number and goods name, for it has no id of its
  // own here. The corrected values come from the price dialog.
  const correct = () => correctPrice(price, (edit) => apiPost('/pur/po/price', { no, name, ...edit }))
  return html`<div>
    ${spread(html`<b>${name}</b>`, may(BUYING) ? link(each, correct) : each)}
    ${spread(`订购 ${fmt(qty)} ${unit}`, isWhole ? tinted(`${accepted} ✓`, 'green') : toReceive ? tinted(accepted, 'amber') : accepted)}
  </div>`
}

/**
 * Returns false when nothing is on the road, which leaves the card off the page. The value is
 * passed in because it is a figure of the whole order, not summed from these rows.
 */
function inTransit(lines: Line[], value: number) {
  const underway = lines.filter((line) => line.inTransit > 0)
  if (!underway.length) return false
  return card(
    `在途货物（${underway.length} 项）`,
    stack(
      hint('🚚 供应商已发货，尚未到货验收'),
      underway.map(({ name, inTransit, unit, shipped, received }) =>
        spread(
          name,
          barred(`在途 ${fmt(inTransit)} ${unit}`, `已发 ${fmt(shipped)}`, `已收 ${fmt(received)}`),
        ),
      ),
      spread('在途金额', toned(yuan(value), 'pur')),
    ),
  )
}

/**
 * Delivery photos come before receipt photos in one strip. The receipt is passed on whole because
 * `signatures` needs more than the fields taken out here.
 */
function receiptRow(receipt: Receipt) {
  const { no, date, by, lines, photos } = receipt
  return row({
    title: no,
    text: [
      barred(date, by),
      ...lines.map(({ name, ok, bad }) => spread(name, [`合格 ${fmt(ok)}`, defective(bad)])),
      thumbnails([...photos.delivery, ...photos.receipt]),
      signatures(receipt),
    ],
  })
}

function noteRow(note: InboundNote) {
  return row({
    title: note.no,
    end: `${note.wh} / ${note.bin}`,
    text: [barred(note.date, note.by, `关联 ${note.grn}`), ...stockedLines(note)],
    // Of the three record lists on this page, only the warehouse notes lead on to a page of their
    // own.
    open: () => show('vInbDetail', note.no),
  })
}

function paymentRow({ no, amt, date, by, st }: Payment) {
  return row({ title: no, end: toned(yuan(amt), 'green'), text: barred(date, by, st) })
}
