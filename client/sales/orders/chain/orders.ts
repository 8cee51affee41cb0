/** The chain's sales orders. */
import { round, yuan } from '../../../../api/money'
import type { Fitting, ListedOrder } from '../../../../api/sales/orders/chain'
import { heldBackText, mayLeave, offersFrom, partOfLine } from '../../../../api/sales/orders/goods'
import { SO, SO_STATES, WO_STATES } from '../../../../api/sales/orders/states'
import { amountsText } from '../../../kit/amounts'
import { html, adding, button, card, empty, note, dotted, toast, twoLines } from '../../../kit/page'
import { ymd } from '../../../kit/dates'
import { ask, askText, askWhich, sheet } from '../../../kit/dialogs'
import { dueDay } from '../../../kit/due-day'
import { fmt, tinted, row, rows } from '../../../kit/records'
import { seenOf } from '../../../kit/edits'
import { field, form } from '../../../kit/form'
import { inTrade } from '../../../shell/words/industry-words'
import { begunBy, may } from '../../../shell/session/user'
import { newestIn } from '../../../shell/requests/mirrors'
import { loaded, saved, savedAfterAsking } from '../../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import { show, to } from '../../../shell/routing/routing'
import { loadDirectory } from '../../customers/records'
import { billSent, closeOrder, deliverOrder, fromStore } from './delivery'
import { nextOf } from '../tables'

const INCOMPLETE = '请填写数量和单价'
const TO_PRODUCTION =
  '按订单明细生成生产工单？会自动展开 BOM 用料。\n\n' +
  '生成后在这里领料、完工。车间要按工序派工、扫码报工的，请由管理层在 ERP 的订单详情里点「派工安排生产」。'
/** Chosen in place of a customer, for what the company makes for its own stores. */
const OWN = -1
const NO_CUSTOMER = '还没有客户档案：这张订单和它的应收款不会记在任何客户名下。'

const showWork = () => show('vChain', 'wo')

export const orderTab = (orders: ListedOrder[]) => [
  may('chain.edit') && adding('+ 新建销售订单', newOrder),
  rows(orders, orderRow, empty('还没有销售订单', begunBy('chain.edit'))),
]

/**
 * What the order holds decides which buttons it gets. Two of them read 发货 and exclude each other
 * by `ready`: goods of its own go to `deliverOrder`, while an open order that still lacks some,
 * and isn't for the company itself, is served by `shipFromStock`.
 */
function orderRow(order: ListedOrder) {
  const { id, customer_name, order_no, dd, item_count, amount, status, sent } = order
  const { name, tone, open } = SO_STATES[status]
  const { makeable, making, ready, unbilled, missing, back, dispatched } = order
  const sells = may('chain.edit')
  // `nextOf` names the step that is due, and the button for that step alone gets the main look.
  const lookOf = (step: ReturnType<typeof nextOf>) => (nextOf(order) === step ? 'small main' : 'small')
  return row({
    key: order_no,
    title: customer_name || '—',
    text: [html`${order_no} · 交期 ${dueDay(dd, !!open)} · ${item_count} 项`, ...(sent ? [sent] : [])],
    end: twoLines(html`<b>${yuan(amount)}</b>`, tinted(name, tone)),
    buttons: [
      button('详情', () => showOrder(id), 'small'),
      makeable && sells && button('转生产', () => makeWorkOrders(order), lookOf('make')),
      (making || !makeable) &&
        status === SO.making &&
        button('去生产', dispatched ? to('vWorkOrders') : showWork, lookOf('work')),
      ready && sells && button('发货', () => deliverOrder(order), 'small main'),
      !ready && unbilled && sells && button('结算', () => billSent(id), 'small main'),
      !!open &&
        !ready &&
        !order.own &&
        missing.length > 0 &&
        may('erp.edit') &&
        button('发货', () => shipFromStock(order), unbilled ? 'small' : lookOf('send')),
      !!open && sells && button('结单', () => closeOrder(order), 'small'),
      back.length > 0 && sells && button('补发', () => replaceGoods(order), 'small'),
    ],
  })
}

/** The customer has sent goods back, and wants others for them. */
async function replaceGoods({ id, back }: ListedOrder) {
  const question = `客户退回的 ${amountsText(back)} 要补发？\n订单会重新打开，补发的货不再收款。\n退款的不用补发，请财务在「应收账款」调低应收。`
  if (await ask(question, '补发'))
    await saved(apiPost('/so/replace', { order_id: id }), { done: '订单已重新打开，请安排补发' })
}

/**
 * The directory and the newest order are loaded side by side, and without either of them no form
 * opens.
 */
async function newOrder() {
  const [listed, newest] = await Promise.all([
    loaded(loadDirectory('customer')),
    loaded(newestIn('chainOrders')),
  ])
  if (!listed || !newest) return
  // The first two characters of the id are dropped and the rest is read as a number, so "XX17"
  // gives 17. An entry without a label goes by its name.
  const customers = listed.map(({ id, name, label = name }) => [Number(id.slice(2)), label] as const)
  // With no customers the only entry has the value 0. It is falsy, and the saving below takes that
  // as nobody chosen yet.
  let choices = customers.length ? customers : [[0, '（先到客户管理建客户）'] as const]
  const entry = form({
    customer_id: field.select('客户', () => [...choices, [OWN, '本公司自用（做好入库备用）'] as const], {
      value: choices[0]![0],
      required: true,
    }),
    order_date: field.date('下单日', { value: ymd(), required: true }),
    deliver_date: field.date('交货日'),
    product_name: field.text('产品名称', { max: 100 }),
    qty: field.number('数量', { required: INCOMPLETE, above: 0 }),
    unit: field.text('单位（新产品必填）', {
      hint: inTrade('如 本、张、盒', '如 件、套、箱'),
      note: '做过、有库存或客户约定过的产品可不填',
      max: 20,
    }),
    price: field.number('单价', {
      required: INCOMPLETE,
      above: 0,
      // The return type has to be written out: the function refers to `entry` inside its own
      // initializer, and the compiler could not infer the type otherwise.
      when: (): boolean => entry.draft.customer_id !== OWN,
    }),
    product_code: field.text('产品编码（可选）', { note: '产品编码填 P001 可自动展开 BOM 用料', max: 40 }),
  })
  entry.sheet(
    '新建销售订单',
    '保存',
    async ({ customer_id: chosen, order_date, deliver_date, price = 0, ...line }) => {
      const own = chosen === OWN
      // OWN is -1 and therefore truthy, so an order for the company's own stores doesn't ask for a
      // first customer.
      const first = chosen ? undefined : await firstCustomer()
      // Undefined means that the user gave up or the customer wasn't made, and nothing is saved.
      // Going on without a customer gives [0, ''] instead, which is truthy and passes.
      if (!chosen && !first) return undefined
      if (first?.[0]) {
        // The new customer is put into the form before the order is saved. If that saving fails,
        // the next try finds them chosen and doesn't create them a second time. The choices come
        // first, so that the value set has an entry.
        choices = [first]
        entry.set({ customer_id: first[0] })
      }
      // A chosen 17 stays 17, OWN becomes 0 with `own` set beside it, and 0 gives way to the first
      // customer's id, which is 0 again for nobody.
      const customer_id = own ? 0 : chosen || first![0]
      const items = [{ ...line, price }]
      const order = { customer_id, customer_name: '', own, order_date, deliver_date, items }
      // `newest` was loaded when the form opened, so `seen` tells what was known then and not at
      // the moment of saving.
      return savedAfterAsking(
        (confirmed) => apiPost('/so/save', { ...order, seen: seenOf(newest, 'newest'), confirmed }),
        { done: '已创建' },
      )
    },
  )
}

/** Whom the first order is for, so that nobody leaves its form to enter them; 0 for nobody, and nothing to go on typing. */
async function firstCustomer(): Promise<readonly [id: number, name: string] | undefined> {
  const nobody = [0, ''] as const
  if (!may('crm.edit'))
    return (await ask(`${NO_CUSTOMER}\n建议先到「客户管理」建客户。仍要保存？`)) ? nobody : undefined
  const isNew = await askWhich(NO_CUSTOMER, [
    [true, '现在建客户'],
    [false, '不记客户，仍要保存'],
  ])
  // False is the answer to save without a customer. Anything else falsy is a question closed
  // without an answer, and that gives up the order.
  if (!isNew) return isNew === false ? nobody : undefined
  const name = (await askText('客户名称'))?.trim()
  // A blank name is falsy after trimming, so no request is made and the function ends with
  // undefined.
  const made = name && (await loaded(apiPost('/crm/customer/save', { name })))
  return made ? [made.id, name] : undefined
}

/**
 * Shows one order with its lines and work orders. Each line is recalculated for display, because
 * goods sent as replacements and orders closed early make its quantity differ from what is
 * charged.
 */
async function showOrder(id: number) {
  const detail = await loaded(apiGet(`/so/detail?id=${id}`))
  if (!detail) return
  const { order, items, wos, goods } = detail
  const lines = rows(items, (line) => {
    const { product_name, product_code, delivered_qty, unit, amount, qty, price } = line
    // Leaves out what is only begun. Rounding to six places removes the traces of binary
    // fractions, as in 0.1 + 0.2.
    const done = round(line.produced_qty - (line.begun_qty ?? 0), 6)
    const { replaced = 0 } = line
    const unstored = partOfLine(
      goods.filter(({ heldBack }) => heldBack === '待入库'),
      items.indexOf(line),
    )
    // Replacements raise the quantity but are not charged again: of 110 with 10 replaced, 100 are
    // paid.
    const paid = round(qty - replaced, 6)
    // Closed short, a line is worth what was delivered.
    const charged = amount === round(paid * price) ? paid : delivered_qty
    return row({
      title: product_name || '—',
      text: dotted(
        product_code,
        `产 ${fmt(done)} / 发 ${fmt(delivered_qty)} ${unit}`,
        unstored && `已完工未入库 ${fmt(unstored)}`,
        replaced && `其中补发 ${fmt(replaced)}`,
      ),
      end: twoLines(html`<b>${yuan(amount)}</b>`, `${fmt(charged)} ${unit} × ${yuan(price)}`),
    })
  })
  const work = rows(wos, ({ wo_no, status, ps, pe, done_qty, qty, unit }) =>
    row({
      title: wo_no,
      text: `${WO_STATES[status].name} · ${ps}~${pe}`,
      end: `${fmt(done_qty)} / ${fmt(qty)} ${unit}`,
    }),
  )
  const isSent = items.some(({ delivered_qty }) => delivered_qty)
  sheet(order.customer_name || '—', (box) => [
    note(`${order.order_no} · ${SO_STATES[order.status].name}`),
    card('产品明细', lines),
    note(heldBackText(goods.filter(({ of }) => of === order.order_no))),
    wos.length > 0 && card('关联工单', work),
    isSent && [
      note(
        '发货登记有误的，由仓库在「出入库管理」撤回：货回到库存，应收和成本一并冲回。早期版本登记的发货没有「撤回」，请按退货开「入库单」，再调低应收。',
      ),
      may('wms.edit') && button('去撤回发货', () => (box.close(), show('vWInOut')), 'small'),
    ],
  ])
}

/** What is in stock already can be sent at once. */
async function isToBeMade(order: ListedOrder) {
  const { data } = await settled(apiGet(`/so/detail?id=${order.id}`))
  // Without the detail nothing can be said about the stock, but the user may still go on with the
  // plain question.
  if (!data) return ask(TO_PRODUCTION)
  const there = offersFrom(data).filter(({ of }) => !of)
  const lying = [...there.map(({ text }) => text), heldBackText(data.goods)].filter(Boolean).join('\n')
  const question = `${lying}\n\n${TO_PRODUCTION}`.trim()
  // A plain yes or no is enough if the user may not ship, or if there are no goods free of other
  // orders, neither on offer nor in another store.
  if (!may('erp.edit') || (!there.length && !data.goods.some(isElsewhere))) return ask(question)
  const way = await askWhich(question, [
    ['ship', '先从库存发货'],
    ['make', '生成生产工单'],
  ])
  if (way === 'ship') await shipFromStock(order)
  return way === 'make'
}

/** Nothing was made for the order yet, but its goods may lie in a store. */
async function shipFromStock(order: ListedOrder, wh = ''): Promise<unknown> {
  const detail = await loaded(apiGet(`/so/detail?id=${order.id}&wh=${wh}`))
  if (!detail) return
  const { goods } = detail
  // They have come in since the page was drawn.
  if (goods.some((lot) => lot.of === order.order_no && mayLeave(lot))) return deliverOrder(order)
  // Only the first offer counts, so the order that `offersFrom` gives them decides which goods go.
  const [offer] = offersFrom(detail)
  // Before another order's goods leave, those of another store do.
  if ((!offer || offer.of) && !wh && goods.some(isElsewhere))
    return fromStore(goods, (chosen) => shipFromStock(order, chosen))
  if (!offer) return toast(heldBackText(goods) || '成品仓里还没有这张订单的货，请先生产', false)
  // These goods were made for another order, which will need new ones, so the user has to agree
  // first.
  if (offer.of && !(await ask(`${offer.text}。\n先发给这张订单？那边会重新安排生产。`))) return undefined
  return show('vShipNew', offer)
}

/**
 * Goods in another store that belong to no order.
 */
const isElsewhere = ({ heldBack, of }: Fitting) => heldBack === '别仓' && !of

/**
 * The one place that asks for work orders. It goes on only if `isToBeMade` says so, and then opens
 * the tab where they are listed.
 */
async function makeWorkOrders(order: ListedOrder) {
  if (await isToBeMade(order))
    await saved(apiPost('/so/to-wo', { order_id: order.id }), {
      done: ({ created }) => `已生成 ${created} 个工单`,
      next: showWork,
    })
}
