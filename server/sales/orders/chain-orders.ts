/** The chain's sales orders: placed, sent to production, and delivered, each once. */
import { round, roundedYuan, sum } from '../../../api/money'
import { cusDue, customerId, daysOfTerm, USUAL_TERM } from '../../../api/sales/customers/party-rules'
import {
  ByOrder,
  type ChainOrder,
  type ChainOrdersApi,
  type ChainWorkOrder,
  NewOrder,
  type OrderLine,
  type OrderSummary,
  type WorkOrderSummary,
} from '../../../api/sales/orders/chain'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { creditCheck, needOf } from '../../../api/sales/orders/rules'
import { SO, SO_STATES, WO } from '../../../api/sales/orders/states'
import { dayText, timeText } from '../../../api/times'
import { GOODS_STORE } from '../../../api/warehouse/rules'
import { inUnit } from '../../../api/warehouse/units'
import { checkedDay } from '../../base/days'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { audit } from '../../messaging/notices'
import { WORKORDERS } from '../../production/orders/records'
import { inStockUnit, wStockOf } from '../../warehouse/stock'
import { warehouseOf } from '../../warehouse/warehouses'
import { customerNamed, CUSTOMERS } from '../customers/parties'
import { takeGoods } from './goods'
import { ORDERS } from './orders'
import { billsOf } from './product-bills'
import { raiseReceivable } from './receivables'
import { addToTotals, CHAIN, CHAIN_EDIT, CHAIN_ORDERS, CHAIN_WORK, customerOf, SHIPMENTS } from './records'
import { addShipment } from './shipments'

const USUAL_UNIT = '本'

export const chainOrders: Endpoints<ChainOrdersApi> = {
  'GET /so/list': {
    right: CHAIN,
    run: async (at) => ({ list: (await CHAIN_ORDERS.all(at)).toReversed().map(orderSummary) }),
  },

  'GET /so/detail': {
    right: CHAIN,
    async run(at) {
      const order = await orderOf(at, Number(at.query.id))
      const wos = order.dispatched
        ? await dispatchedWork(at, order)
        : (await CHAIN_WORK.all(at, { of: order.id })).map(workSummary)
      return { order: orderSummary(order), items: order.items, wos }
    },
  },

  'POST /so/save': {
    right: CHAIN_EDIT,
    body: NewOrder,
    async run(change) {
      const { body } = change
      const items: OrderLine[] = []
      for (const { price, ...line } of body.items) {
        const qty = round(line.qty, 4)
        const amount = round(qty * price) || refuse('请填写数量和单价')
        const [product_code, product_name] = [line.product_code.trim(), line.product_name.trim()]
        const unit = line.unit.trim() || (await wStockOf(change, product_code))?.unit || USUAL_UNIT
        const made = { produced_qty: 0, delivered_qty: 0 }
        items.push({ product_code, product_name, unit, qty, price, amount, ...made })
      }
      const amount = sum(items, (line) => line.amount)
      if (amount > 1e9) refuse('订单金额不能大于 10 亿')
      const customer = body.customer_id
        ? await customerOf(change, customerId(body.customer_id))
        : await customerNamed(change, body.customer_name)
      const overLimit = customer && creditCheck(customer, cusDue(customer), amount)
      if (overLimit) refuse(overLimit)

      const id = await CHAIN_ORDERS.newKey(change, Number)
      const order = {
        id,
        order_no: monthly('SO')(id),
        party: customer?.id ?? '',
        customer_name: customer?.n ?? body.customer_name.trim(),
        od: checkedDay(body.order_date, '下单日') || dayText(),
        dd: checkedDay(body.deliver_date, '交货日'),
        amount,
        status: SO.taken,
        items,
      }
      await storeOrder(change, order)
      await addToTotals(change, order.party, { amt: amount, cnt: 1 })
      await audit(change, '新建销售订单', `${order.order_no} ${order.customer_name} ${roundedYuan(amount)}`)
      return { id, order_no: order.order_no }
    },
  },

  'POST /so/to-wo': {
    right: CHAIN_EDIT,
    body: ByOrder,
    async run(change) {
      const order = await orderOf(change, change.body.order_id)
      if (order.dispatched) refuse('该订单已派工，请在「生产工单」里跟进')
      if (order.status !== SO.taken) refuse('该订单已生成过工单')
      await makeWorkOrders(change, order)
      await audit(change, '订单转生产', order.order_no)
      return { created: order.items.length }
    },
  },

  'POST /so/deliver': {
    right: CHAIN_EDIT,
    body: ByOrder,
    async run(change) {
      const order = await orderOf(change, change.body.order_id)
      const { order_no, party, amount, items } = order
      const { name: state, ready } = SO_STATES[order.status]
      if (!ready) refuse(`该订单状态为「${state}」，不可发货`)
      const customer = await CUSTOMERS.get(change, party)
      const cus = customer?.n ?? order.customer_name
      const goods = await unshipped(change, order)
      await takeGoods(change, goods, GOODS_STORE, `销售发货 ${order_no} · ${cus}`)
      const { id: whId, name: wh } = await warehouseOf(change, GOODS_STORE)
      for (const { sku, name, unit, qty, amount } of goods) {
        await addShipment(change, {
          party,
          cus,
          order: order_no,
          item: name,
          qty: `${qty} ${unit}`,
          qtyN: qty,
          unit,
          sku,
          whId,
          wh,
          amount,
          st: '已发货',
          carrier: '—',
        })
      }
      const due_date = dayText(Math.min(daysOfTerm(customer?.term ?? USUAL_TERM), 3650))
      await raiseReceivable(change, { party, customer: cus, order_no, due_date }, amount)
      await storeOrder(change, {
        ...order,
        status: SO.sent,
        items: items.map((line) => ({ ...line, delivered_qty: line.qty })),
      })
      await audit(change, '订单发货', `${order_no} ${cus} ${roundedYuan(amount)}`)
      return { amount }
    },
  },
}

export async function orderOf(at: InCompany, id: number) {
  return (await CHAIN_ORDERS.get(at, id)) ?? refuse('订单不存在')
}

/** One work order for each line, with what the product's bill needs for it. */
export async function makeWorkOrders(change: InCompany, order: ChainOrder) {
  const bills = await billsOf(change)
  for (const [item, line] of order.items.entries()) {
    const bill = bills.get(line.product_code) ?? []
    const id = await CHAIN_WORK.newKey(change, Number)
    await CHAIN_WORK.put(change, {
      id,
      wo_no: monthly('MO')(id),
      order_id: order.id,
      item,
      product_name: productOf(line) || bill[0]?.product_name || '—',
      customer_name: order.customer_name,
      ps: dayText(),
      pe: order.dd,
      line_name: '',
      qty: line.qty,
      done_qty: 0,
      status: WO.waiting,
      issued: false,
      mats: bill.map((each) => ({
        sku: each.sku,
        mat_name: each.mat_name,
        need_qty: needOf(each, line.qty),
        issued_qty: 0,
      })),
      reports: [],
      demo: order.demo,
    })
  }
  await storeOrder(change, { ...order, status: SO.making })
}

const productOf = ({ product_name, product_code }: OrderLine) => product_name || product_code

/** How the stock knows a line's product. One without a code is kept under its order's number. */
export function goodsOf({ order_no, items, dispatched }: ChainOrder, item: number) {
  const line = items[item]!
  const sku = dispatched?.sku ?? (line.product_code || `${order_no}-${item + 1}`)
  const unit = dispatched && !inUnit(1, dispatched.unit, line.unit) ? dispatched.unit : line.unit
  return { sku, name: productOf(line) || sku, unit }
}

/** What is left to send of each line. The sales desk may have shipped a part of the order already. */
async function unshipped(at: InCompany, order: ChainOrder) {
  const units = new Map(order.items.map((_, item) => [goodsOf(order, item).sku, goodsOf(order, item)]))
  const sent = new Map<string, number>()
  for (const { sku = '', qtyN: qty = 0, unit } of await SHIPMENTS.all(at, { of: order.order_no }))
    sent.set(sku, (sent.get(sku) ?? 0) + (await inStockUnit(at, { qty, unit }, units.get(sku) ?? {})))
  return order.items.flatMap((line, item) => {
    const goods = goodsOf(order, item)
    const gone = Math.min(sent.get(goods.sku) ?? 0, line.qty)
    sent.set(goods.sku, (sent.get(goods.sku) ?? 0) - gone)
    const qty = round(line.qty - gone, 4)
    return qty ? { ...goods, qty, amount: round(qty * line.price) } : []
  })
}

/** Production's work orders of an order, in the chain's terms. They have no number in the chain, so their id is 0. */
async function dispatchedWork(at: InCompany, { order_no }: ChainOrder) {
  const own = (await WORKORDERS.all(at)).filter(({ order }) => order === order_no)
  return own.map(({ no, prod, cus = '', plan, due, qty, done, st }): WorkOrderSummary => ({
    id: 0,
    wo_no: no,
    product_name: prod,
    customer_name: cus,
    ps: plan,
    pe: due,
    line_name: '',
    qty,
    done_qty: done,
    status: ({ 待开工: WO.waiting, 生产中: WO.making, 已完工: WO.made } as const)[st],
  }))
}

/** The order with these lines. It is finished once every line has been made in full. */
export function withProduced(order: ChainOrder, items: OrderLine[]): ChainOrder {
  const status = items.every((line) => line.produced_qty >= line.qty) ? SO.made : SO.making
  return { ...order, items, status: SO_STATES[order.status].unmade ? status : order.status }
}

/** The order's timeline. An order of status 0 has done the first step, one of status 1 the second, and so on. */
const STEPS = ['接单', '排产', '生产', '发货']

/** Stores the order, and keeps its row in `ORDERS` in step. The demonstration's `ORDERS` has rows of its own. */
export async function storeOrder(change: InCompany, order: ChainOrder) {
  await CHAIN_ORDERS.put(change, order)
  if (order.demo) return
  const { order_no: id, status, items } = order
  const before = await ORDERS.get(change, id)
  const ordered = sum(items, ({ qty }) => qty)
  const made = sum(items, ({ qty, produced_qty }) => Math.min(qty, produced_qty))
  const now = timeText().slice(0, 16)
  const taken = now.startsWith(order.od) ? now : order.od
  const tl: SalesOrder['tl'] = STEPS.map((step, at) => {
    if (at > status) return at === status + 1 ? [step, '进行中', 'cur'] : [step, '', '']
    return before?.tl[at]?.[2] === 'done' ? before.tl[at] : [step, at ? now : taken, 'done']
  })
  await ORDERS.put(change, {
    id,
    cus: order.customer_name,
    party: order.party || undefined,
    prod: items.map(productOf).join('、') || '—',
    qty: `${ordered} ${items[0]!.unit}`,
    size: '',
    paper: '',
    proc: '',
    note: '',
    amount: order.amount,
    del: order.dd,
    st: SO_STATES[status].st,
    pg: Math.floor(round((made / ordered) * 100)),
    tl,
  })
}

export function orderSummary(order: ChainOrder): OrderSummary {
  const { id, order_no, party, customer_name, od, dd, amount, status, items, demo } = order
  return { id, order_no, party, customer_name, od, dd, amount, status, item_count: items.length, demo }
}

export function workSummary(work: ChainWorkOrder): WorkOrderSummary {
  const { id, wo_no, product_name, customer_name, ps, pe, line_name, qty, done_qty, status, demo } = work
  return { id, wo_no, product_name, customer_name, ps, pe, line_name, qty, done_qty, status, demo }
}
