/** A shipment out of a finished-goods warehouse. */
import type { DataOf } from '../../../../api/contract'
import { BOOKKEEPING } from '../../../../api/finance/duties'
import { groupBy } from '../../../../api/groups'
import { round } from '../../../../api/money'
import type { Question } from '../../../../api/question'
import type { CustomerName, CustomerOrder } from '../../../../api/sales/orders/desk'
import { type Offer, offersFrom } from '../../../../api/sales/orders/goods'
import { ORDER_STATES, SHIPMENT_STATES, type ShipmentState } from '../../../../api/sales/orders/states'
import { seenOf } from '../../../kit/edits'
import { type Draft, field, type Form, form, type Values } from '../../../kit/form'
import { fmt } from '../../../kit/records'
import { callout, panel, notes } from '../../../kit/page'
import { inTrade } from '../../../shell/words/industry-words'
import { newestIn } from '../../../shell/requests/mirrors'
import { ready, savedAfterAsking } from '../../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import { drawPage, show, backTo } from '../../../shell/routing/routing'
import {
  goodsStores,
  goodsInStock,
  keyOf,
  stockByKey,
  stockChoices,
  WAREHOUSES,
  whOf,
  WSTOCK,
} from '../../../warehouse/stock/records'
import { billSent } from '../chain/delivery'
import { billFor } from '../receivables'
import { may } from '../../../shell/session/user'
import { askWhich, say } from '../../../kit/dialogs'
import { bringIntoSight } from '../../../shell/routing/in-sight'
import { loadCustomerNames, loadOrdersOf, customerField, offerOrdersOf } from '../customer-choice'

/**
 * What the form has to remember between edits. vShipNew fills it, the choices of orders and
 * locations read from it, and followChoices and followQuantity compare each draft with it and then
 * update it. It is one object changed in place, so the fields see new orders and choices without
 * being built again.
 */
interface Shipping {
  customers: CustomerName[]
  /** Those of the chosen customer. */
  orders: CustomerOrder[]
  /** What the lists of orders and of locations were last filled for. */
  chosen: { party?: string; goods?: string; whId?: string }
  /** What was last written by itself into "发货数量（展示）". */
  shownQuantity: string
  /** What one of the wanted goods is worth, and what was last written by itself into "金额（元）". */
  each?: number
  /**
   * Undefined while there is no quantity or no worth for one piece, which matches an empty amount
   * field.
   */
  shownAmount?: number
}
/**
 * Derived from the function that builds the fields, so drafts and values change along with them.
 */
type ShipmentFields = ReturnType<typeof shipmentFields>

/**
 * Opens empty or with an offer, that is goods, quantity and amount still wanted for an order. The
 * form then keeps its fields in step through followChoices, saving goes through ship, and leadOn
 * asks what comes next, which may open this page again for another batch.
 */
export async function vShipNew(wanted?: Offer): Promise<unknown> {
  // Stock and warehouses must be there before the form is built, since goodsInStock, goodsStores
  // and stockByKey hand out their rows without waiting.
  const [customers, orders, newest] = await ready(
    [WSTOCK, WAREHOUSES],
    loadCustomerNames(),
    loadOrdersOf(wanted?.party),
    newestIn('shipments'),
  )
  // The shipment needs a customer from the list, so an offer for any other is turned away before a
  // form appears, and the user is led back to the order.
  if (wanted && !customers.some(({ id }) => id === wanted.party)) {
    await say(`订单 ${wanted.order} 没有客户档案，不能从库存发货。\n请将它结单，再为客户重新下单`)
    return bringIntoSight(show('vChain', 'so'), wanted.order)
  }
  // Goods and warehouse must both match. If that stock is gone, no goods are chosen, while order,
  // quantity and amount of the offer remain.
  const row = goodsInStock().find(({ sku, wh }) => sku === wanted?.sku && wh === wanted.wh)
  const chosen = {
    party: wanted?.party || customers[0]?.id,
    goods: row && keyOf(row),
    whId: row?.wh ?? goodsStores()[0]?.id,
  }
  // Must be written just as followQuantity writes it, for example "800 件", or it would be taken
  // for something the user has typed.
  const shownQuantity = wanted && row ? `${wanted.qty} ${row.unit}` : ''
  // An offer of 300 pieces for 9000 gives 30 for each, so reducing the quantity to 100 later
  // proposes 3000.
  const worth = wanted && row && { each: wanted.amount / wanted.qty, shownAmount: wanted.amount }
  const shipping: Shipping = { customers, orders, chosen, shownQuantity, ...worth }
  // The callback refers to `entry` itself, so the type has to be written out, and the callback may
  // run only after form has returned.
  const entry: Form<ShipmentFields> = form(shipmentFields(shipping, wanted), (draft) =>
    followChoices(shipping, entry, draft),
  )
  // shipping.orders is read at each call, so the hint follows the orders of a newly chosen
  // customer.
  const view = entry.view('确认发货并出库', (values) => ship(shipping, newest, values, wanted), {
    live: (draft) => [stockHint(draft), besideHint(shipping.orders, draft)],
  })
  drawPage(
    { back: backTo('返回销售管理', 'vSales'), title: '📦 新建发货单', sub: '选仓出库 · 发货即扣减库存' },
    panel(view),
    notes(
      `销售只能从成品仓出货（${goodsStores()
        .map(({ name }) => name)
        .join(' / ')}）`,
      '发货即从所选仓库扣减库存，库存不足不允许发货',
      '出库记录进入仓储台账，可按仓库查询',
    ),
  )
}

/**
 * Orders and locations are given as functions, because their choices change with the customer, the
 * goods and the warehouse. Goods and warehouses are listed once, when the form is built.
 */
const shipmentFields = (shipping: Shipping, wanted?: Offer) => ({
  party: customerField(shipping.customers, shipping.chosen.party),
  order: field.select(
    '关联订单',
    () => shipping.orders.map(({ id, prod, st }) => [id, `${id} · ${prod}（${st}）`] as const),
    { none: '不关联订单', value: wanted?.order },
  ),
  goods: field.select('发货物料', stockChoices(goodsInStock()), {
    value: shipping.chosen.goods,
    required: '请选择发货物料',
    none: '— 选择成品/物料 —',
  }),
  whId: field.select('发货仓库', goodsStores(), { value: shipping.chosen.whId, required: true }),
  loc: field.select('出库仓位', () => locationsOf(shipping.chosen), {
    value: locationsOf(shipping.chosen)[0]?.[0],
    // Tells a location not yet chosen from a warehouse that holds nothing to choose from.
    none: () => (heldIn(shipping.chosen.whId).length ? '请选择' : '该仓无库存'),
  }),
  qtyN: field.number('出库数量', { value: wanted?.qty, required: '请填写出库数量', above: 0 }),
  qty: field.text('发货数量（展示）', {
    value: shipping.shownQuantity,
    hint: inTrade('如 8 万副', '如 800 件'),
    required: '请填写发货数量',
    max: 40,
  }),
  amount: field.amount('金额（元）', { value: wanted?.amount, min: 0 }),
  carrier: field.text('物流单号', { hint: '如 顺达物流 SD88201', max: 100 }),
  st: field.select('状态', Object.keys(SHIPMENT_STATES) as ShipmentState[], {
    value: '已发货',
    required: true,
  }),
})

const heldIn = (id = '') => goodsInStock().filter(({ wh }) => wh === id)

/** Where the chosen goods lie; before any are chosen, each location once, as many goods may lie in one. */
function locationsOf({ goods, whId }: Shipping['chosen']) {
  // Goods are compared by sku and not by their key, so the chosen goods are also found in a
  // warehouse other than the one they were picked from.
  const sku = stockByKey(goods)?.sku
  const held = heldIn(whId).filter((row) => !sku || row.sku === sku)
  // A location with a single row shows its name, quantity and unit; one with three rows shows "3
  // 种", as their quantities may not share a unit.
  return Array.from(
    groupBy(held, ({ loc }) => loc),
    ([loc, [first, ...others]]) => {
      const { name, qty, unit } = first!
      return [
        loc,
        `${loc}（${others.length ? `${others.length + 1} 种` : `${name} ${qty} ${unit}`}）`,
      ] as const
    },
  )
}

/** Another customer brings its own orders, other goods their warehouse, and another warehouse its locations. */
function followChoices(shipping: Shipping, entry: Form<ShipmentFields>, draft: Draft<ShipmentFields>) {
  const { party, order, goods, whId } = draft
  // Kept aside, because shipping.chosen is replaced below while the comparisons still need the
  // former choice.
  const before = shipping.chosen
  // The worth of one piece came from the offer and doesn't hold for other goods. It has to go
  // before followQuantity runs, which then also clears an amount that it had proposed itself.
  if (goods !== before.goods) shipping.each = undefined
  followQuantity(shipping, entry, draft)
  // Set when other goods have just been chosen; undefined when they are unchanged or the choice
  // was cleared.
  const picked = goods === before.goods ? undefined : stockByKey(goods)
  // Stored before any entry.set below, so the locations are listed for the new warehouse and a
  // nested call finds these choices already handled. Newly picked goods decide the warehouse, even
  // over the one in the draft.
  shipping.chosen = { party, goods, whId: picked?.wh ?? whId }
  if (party !== before.party)
    void offerOrdersOf(party, (orders) => {
      // Must come before the order is set, since the choices of that field are built from it.
      shipping.orders = orders
      // After a reload, the order that was chosen stands there already.
      const stays = orders.find(({ id }) => id === entry.draft.order)
      // Otherwise the first open order with the goods chosen by now is taken, which may be other
      // goods than when the request began. Without one the shipment stays without an order.
      entry.set({ order: stays?.id ?? awaiting(orders, shipping.chosen.goods)[0] })
    })
  else if (picked) {
    // An order that has the new goods is kept; if not, the first open one that has them replaces
    // it, or none does.
    const own = has(shipping.orders, order, goods) ? order : awaiting(shipping.orders, goods)[0]
    entry.set({ whId: picked.wh, loc: picked.loc, order: own })
  } else if (whId !== before.whId) entry.set({ loc: heldIn(whId)[0]?.loc })
}

/**
 * The quantity to be shown is the one that leaves the store, and the amount is for that, unless somebody enters them
 * otherwise.
 */
function followQuantity(
  shipping: Shipping,
  entry: Form<ShipmentFields>,
  { goods, qtyN, qty = '', amount }: Draft<ShipmentFields>,
) {
  // 800 of goods counted in 件 give "800 件". Without chosen goods the number stands alone, and
  // without a quantity the text is blank.
  const quantity = qtyN ? `${qtyN} ${stockByKey(goods)?.unit ?? ''}`.trim() : ''
  // The text is replaced while it is still the one written here. After "800 件" a quantity of 500
  // gives "500 件", but a typed "5 箱" stays.
  if (quantity !== shipping.shownQuantity && qty === shipping.shownQuantity) entry.set({ qty: quantity })
  // Remembered even if the user's own text was kept, so the next comparison is with the latest
  // proposal.
  shipping.shownQuantity = quantity
  // Without a worth for one piece, or without a quantity, nothing is proposed, and an amount
  // entered by hand is left alone.
  const worth = shipping.each && qtyN ? round(qtyN * shipping.each) : undefined
  if (worth !== shipping.shownAmount && amount === shipping.shownAmount) entry.set({ amount: worth })
  shipping.shownAmount = worth
}

/** Whether the order has these goods. Others may travel with them, but are billed by themselves. */
function has(orders: CustomerOrder[], order?: string, key?: string) {
  // Both the goods and the order must be found; otherwise the answer is no, also when no order is
  // chosen.
  const row = stockByKey(key)
  const known = orders.find(({ id }) => id === order)
  if (!row || !known) return false
  // An order that doesn't say which goods it has is taken to have these. An empty list is
  // different: it has none.
  const { goods = [row.sku] } = known
  // The list of an order may name goods by sku or by name, and either counts.
  return goods.includes(row.sku) || goods.includes(row.name)
}

/**
 * The orders for these goods that aren't settled yet, newest first. Goods that are sent for a settled one aren't
 * billed.
 */
const awaiting = (orders: CustomerOrder[], key?: string) =>
  orders.filter(({ id, st }) => ORDER_STATES[st].open && has(orders, id, key)).map(({ id }) => id)

function ship(
  shipping: Shipping,
  newest: { newest: number },
  { goods, order = '', loc = '', amount = 0, ...values }: Values<ShipmentFields>,
  wanted?: Offer,
) {
  // The server gets the sku and not the key of the stock row. An amount left empty is sent as 0.
  const shipment = { ...values, order, loc, amount, sku: stockByKey(goods)?.sku ?? '' }
  return savedAfterAsking(
    (confirmed) =>
      apiPost('/sales/shipment/save', { ...shipment, seen: seenOf(newest, 'newest'), confirmed }),
    {
      done: ({ name, unit, wh, left }) =>
        `已发货：${name} ${values.qtyN} ${unit} 从 ${wh}/${loc} 出库，剩余 ${left}`,
      // An amount of 0 is passed on as undefined, so a receivable isn't begun with 0. The offer is
      // passed on while the order is still the one it was made for; after a switch to another
      // order, a further batch would belong to the wrong one.
      next: (sent) =>
        leadOn({
          ...sent,
          customer: shipping.customers.find(({ id }) => id === values.party)?.name,
          amount: amount || undefined,
          order,
          wanted: order === wanted?.order ? wanted : undefined,
        }),
    },
  )
}

/**
 * The reply may also be a question that needs confirming first. It is excluded here, as leadOn
 * runs once the shipment is saved.
 */
type Shipped = Exclude<DataOf<'POST /sales/shipment/save'>, Question>
interface Sent extends Pick<Shipped, 'no' | 'at' | 'order_id' | 'billers' | 'beyond'> {
  customer?: string
  amount?: number
  order: string
  /** Why the form was opened. */
  wanted?: Offer
}

/** The goods have left, and nobody has billed them yet. */
async function leadOn({ no, at, customer, amount, order, order_id, billers = [], beyond, wanted }: Sent) {
  // Asked after saving, so the offers take this shipment into account. Without an offer there is
  // nothing to look up, and both conditions below are false.
  const detail = wanted && (await settled(apiGet(`/so/detail?id=${wanted.id}`))).data
  const next = detail && offersFrom(detail).find(({ of }) => !of)
  // Another warehouse is suggested when no further batch can be offered directly but some goods
  // are held back there.
  const isElsewhere = !next && detail?.goods.some(({ heldBack }) => heldBack === '别仓')
  // A shipment that counts for an order is billed by settling that order; any other has to be
  // entered as a receivable by hand. The same distinction decides below between "bill" and "owed",
  // so the two never appear together.
  const place = order_id ? '在「业务全链路」结算' : '在「应收账款」登记'
  const others = billers.length ? `由 ${billers.join('、')} ${place}。` : ''
  // Each pair is an answer and its text, listed if it applies and the user has the right to it.
  // The last one has no condition, so there is at least one way on.
  const ways = [
    ...(next ? [['more', `${next.text}，再发一批`] as const] : []),
    ...(isElsewhere ? [['else', '还差的在别的仓库，去选仓发货'] as const] : []),
    ...(order_id && may('chain.edit') ? [['bill', `结算订单 ${order}，生成应收账款`] as const] : []),
    ...(!order_id && may(BOOKKEEPING) ? [['owed', '登记这笔应收账款'] as const] : []),
    ...(may('wms.edit') ? [['note', '叫车送货，打印发货单'] as const] : []),
    ['', '回到销售管理'] as const,
  ]
  const more = beyond ? `比订单多发 ${fmt(beyond)}，订单不含这部分，请另行登记应收。` : ''
  const way = await askWhich(
    `${more}${order_id ? '已出库，还没有生成应收账款。' : '已出库，不会自动生成应收账款。'}${others}接下来：`,
    ways,
  )
  // This answer is listed only when `next` exists, just as "bill" needs an order_id, so neither
  // can be missing here.
  if (way === 'more') return show('vShipNew', next!)
  if (way === 'else') return bringIntoSight(show('vChain', 'so'), order)
  if (way === 'bill') return billSent(order_id!, () => bringIntoSight(show('vChain', 'so'), order))
  if (way === 'owed') return billFor({ customer, amount, order_no: no, bill_date: at })
  // A delivery begins with the number of this shipment. Any remaining answer leads to the sales
  // page.
  return way === 'note' ? show('vLogiOrderNew', undefined, no) : show('vSales')
}

function stockHint({ goods, whId, qtyN }: { goods?: string; whId?: string; qtyN?: number }) {
  const sku = stockByKey(goods)?.sku
  if (!sku) return callout('选择物料后显示可用库存', 'gray')
  // Looked up in the warehouse now selected, which may differ from the one the goods were picked
  // from.
  const row = heldIn(whId).find((each) => each.sku === sku)
  if (!row) return callout('该仓无此物料库存', 'amber')
  // Rounding to six places removes the residue of binary fractions: 0.3 - 0.1 gives
  // 0.19999999999999998 and would be shown like that. An empty quantity counts as 0.
  const left = round(row.qty - (qtyN ?? 0), 6)
  const after = qtyN ? ` ｜ 出库后剩余 ${left} ${row.unit}` : ''
  // Red begins below 0, so a shipment that empties the stock exactly stays blue.
  return callout(
    `${row.name}：${whOf(row.wh).name} 库位 ${row.loc} 现有 ${row.qty} ${row.unit}${after}`,
    left < 0 ? 'red' : 'blue',
  )
}

function besideHint(orders: CustomerOrder[], { order, goods }: { order?: string; goods?: string }) {
  const row = stockByKey(goods)
  // No hint without an order, without goods, or when they belong together. Otherwise the user is
  // told that the goods need a receivable of their own, but the form can still be sent.
  if (!order || !row || has(orders, order, goods)) return false
  return callout(`订单 ${order} 没有「${row.name}」，这批货不计入该订单，请另行登记应收`, 'amber')
}
