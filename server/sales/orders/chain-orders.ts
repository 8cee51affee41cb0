/** The chain's sales orders: placed, sent to production, and delivered, each once. */
import { groupBy } from '../../../api/groups'
import { round, roundedYuan, sum } from '../../../api/money'
import { customerId, daysOfTerm, USUAL_TERM } from '../../../api/sales/customers/party-rules'
import {
  ByOrder,
  type ChainOrder,
  type ChainOrdersApi,
  type ChainWorkOrder,
  Delivery,
  type ListedOrder,
  NewOrder,
  type OrderLine,
  type OrderSummary,
  type WorkOrderSummary,
} from '../../../api/sales/orders/chain'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { deliveredWorth, materialFor, undeliveredOf, unmadeOf } from '../../../api/sales/orders/rules'
import { SO, SO_STATES, WO, WO_STATES } from '../../../api/sales/orders/states'
import { dayText, timeText } from '../../../api/times'
import { GOODS_STORE } from '../../../api/warehouse/rules'
import { inUnit } from '../../../api/warehouse/units'
import { checkedDay } from '../../base/days'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { audit } from '../../base/audit'
import { WORKORDERS } from '../../production/orders/records'
import { stopWorkFor } from '../../production/orders/team'
import { codesNamed, freeRowsOf, inStockUnit, stockRowOf } from '../../warehouse/stock'
import { warehouseOf } from '../../warehouse/warehouses'
import { customerNamed, CUSTOMERS, namesOfCustomers } from '../customers/parties'
import { PRODUCTS } from '../customers/records'
import { addShipment, heldIn, takeGoods } from './goods'
import { ORDERS } from './orders'
import { billsOf } from './product-bills'
import { overCredit, raiseReceivable } from './bills'
import {
  addToTotals,
  CHAIN,
  CHAIN_EDIT,
  CHAIN_ORDERS,
  CHAIN_WORK,
  customerOf,
  newestAndOpen,
} from './records'

/**
 * Runs a sales order from placing to its last bill. Saving prices the lines and checks the
 * customer's credit, planning writes work orders for what no open work covers, and delivering
 * first compares the order with the stock, then ships, ends unneeded work and bills what has left.
 * The steps share the stored order: `produced_qty` and `delivered_qty` of its lines and its
 * `billed` total say what is still to be made, sent and charged. Orders are written through
 * `storeOrder`, which also refreshes the row in `ORDERS`; a direct put would leave the two apart.
 */
export const chainOrders: Endpoints<ChainOrdersApi> = {
  'GET /so/list': {
    right: CHAIN,
    async run(reading) {
      const { rows, more } = await newestAndOpen(reading, CHAIN_ORDERS, reading.query.newest)
      const work = groupBy(await CHAIN_WORK.open(reading), ({ order_id }) => order_id)
      const names = await namesOfCustomers(reading)
      const list = rows.map((order) => {
        const listed = listedOrder(order, work.get(order.id))
        const own = names.get(order.party)
        // An order keeps the name of its day; only a namesake needs telling apart.
        return own?.startsWith(`${order.customer_name}（`) ? { ...listed, customer_name: own } : listed
      })
      return { list, more }
    },
  },

  'GET /so/detail': {
    right: CHAIN,
    async run(reading) {
      const order = await orderOf(reading, Number(reading.query.id))
      const wos = order.dispatched
        ? await dispatchedWork(reading, order)
        : (await CHAIN_WORK.all(reading, { of: order.id })).map(workSummary)
      return { order: orderSummary(order), items: order.items, wos }
    },
  },

  'POST /so/save': {
    right: CHAIN_EDIT,
    body: NewOrder,
    stands: (change) =>
      CHAIN_ORDERS.sameSince(change, ({ order_no, party, customer_name, items }) => {
        const { customer_id, customer_name: typed, items: asked } = change.body
        const isTheirs = customer_id ? party === customerId(customer_id) : customer_name === typed.trim()
        const isAlike = items.every(
          ({ qty, price }, at) => qty === asked[at]?.qty && price === asked[at].price,
        )
        return isTheirs && isAlike && `${customer_name} 刚下了相同的订单 ${order_no}`
      }),
    async run(change) {
      const { body } = change
      const bills = await billsOf(change)
      const customer = body.customer_id
        ? await customerOf(change, customerId(body.customer_id))
        : await customerNamed(change, body.customer_name)
      const agreed = customer ? await PRODUCTS.all(change, { of: customer.id }) : []
      const items: OrderLine[] = []
      for (const { price, ...line } of body.items) {
        const qty = round(line.qty, 4)
        // 0 is falsy, so a line whose rounded amount comes to nothing, for want of a quantity or a
        // price, is refused here.
        const amount = round(qty * price) || refuse('请填写数量和单价')
        const product_code = line.product_code.trim()
        const stocked = await stockRowOf(change, product_code)
        const named = line.product_name.trim() || stocked?.name || bills.get(product_code)?.[0]?.product_name
        const product_name = named ?? ''
        const agreedUnit = agreed.find(({ name }) => name.trim() === product_name)?.unit
        // The search by name runs only where neither the stock row nor the customer's product
        // gives a unit. A typed unit still wins over what is found.
        const known = stocked?.unit || agreedUnit || (await unitNamed(change, product_name))
        const unit = line.unit.trim() || known || refuse('请填写单位（如 件、张、箱）')
        const made = { produced_qty: 0, delivered_qty: 0 }
        items.push({ product_code, product_name, unit, qty, price, amount, ...made })
      }
      const amount = sum(items, (line) => line.amount)
      if (amount > 1e9) refuse('订单金额不能大于 10 亿')
      const overLimit = customer && (await overCredit(change, customer, amount))
      // `overLimit` is the text to ask with. Returning here, before a key is drawn or the order is
      // stored, keeps nothing of it; the same request with `confirmed` set goes through and is
      // marked in the audit entry.
      if (overLimit && !body.confirmed)
        return { id: 0, order_no: '', question: `${overLimit}\n\n是否继续（记为超额下单）？` }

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
      const told = `${order.order_no} ${order.customer_name} ${roundedYuan(amount)}`
      await audit(change, '新建销售订单', `${told}${overLimit ? '（超额下单）' : ''}`)
      return { id, order_no: order.order_no }
    },
  },

  'POST /so/to-wo': {
    right: CHAIN_EDIT,
    body: ByOrder,
    async run(change) {
      const order = await orderOf(change, change.body.order_id)
      if (order.dispatched) refuse('该订单已派工，请在「生产工单」里跟进')
      const wanted = unplanned(order, await CHAIN_WORK.all(change, { of: order.id }))
      if (!SO_STATES[order.status].unmade || !wanted.some(Boolean)) refuse('该订单已生成过工单')
      await makeWorkOrders(change, order, wanted)
      await audit(change, '订单转生产', order.order_no)
      return { created: wanted.filter(Boolean).length }
    },
  },

  'POST /so/deliver': {
    right: CHAIN_EDIT,
    body: Delivery,
    async run(change) {
      const { order_id, close } = change.body
      const stored = await orderOf(change, order_id)
      const { name: state, open } = SO_STATES[stored.status]
      if (!open) refuse(`该订单状态为「${state}」，不可发货`)
      const order = await asInStock(change, stored)
      const { order_no, party } = order
      // If 20 were unmade in the stored order and the stock check makes that 50, `again` is 30. A
      // difference of 0 becomes undefined, which the tests below and the answer take as nothing to
      // remake.
      const again = round(sum(order.items, unmadeOf) - sum(stored.items, unmadeOf), 4) || undefined
      // Nothing can leave, but goods made for the order are gone. The lowered quantities are
      // stored before returning, since otherwise they would be lost with this request and the
      // lines would still count as made.
      if (again && !isReady(order) && !close) {
        await storeOrder(change, order)
        return { amount: 0, again }
      }
      if (!isReady(order) && !close) refuse(`该订单状态为「${state}」，还没有可发的货`)
      const customer = await CUSTOMERS.get(change, party)
      const cus = customer?.n ?? order.customer_name
      // This takes the lines as they are before the delivery. With those of `sent`, nothing would
      // count as undelivered any more.
      await sendGoods(change, order, cus)

      const sent = order.items.map((line) => ({
        ...line,
        delivered_qty: round(line.delivered_qty + undeliveredOf(line), 4),
      }))
      const isWhole = !sent.some(unmadeOf)
      // Closing cuts each line down to the worth of what was delivered, so the order no longer
      // expects money for the rest.
      const items = close ? sent.map((line) => ({ ...line, amount: deliveredWorth(line) })) : sent
      const worth = sum(items, deliveredWorth)
      // Only what hasn't been billed yet is charged: goods worth 500 so far with 300 billed before
      // give 200.
      const amount = round(worth - (order.billed ?? 0))
      // Before the bill, whose cost is what the order bears by then.
      if (close || isWhole) await closeWork(change, order, isWhole)
      if (amount) {
        const due_date = dayText(Math.min(daysOfTerm(customer?.term ?? USUAL_TERM), 3650))
        // The last argument is this bill's part of all that was left to bill: with lines worth
        // 1000, 300 billed before and 200 now, it is 200 / 700. On closing, the lines are worth
        // just what has left, so the part is 1.
        const rest = round(sum(items, (line) => line.amount) - (order.billed ?? 0))
        await raiseReceivable(change, { party, customer: cus, order_no, due_date }, amount, amount / rest)
      }
      const after = { ...order, items, billed: worth }
      // Placing the order added its full amount to the customer's totals. If 500 of 1000 has left,
      // this adds -500, and the order's own amount becomes 500. The count of orders stays.
      if (close && !isWhole) {
        await addToTotals(change, party, { amt: round(worth - order.amount) })
        after.amount = worth
      }
      // A whole delivery ends as sent, and so does a short one that is closed with something
      // delivered. Closed with nothing delivered, the order ends as `SO.closed`. A partial
      // delivery without closing keeps the status that `asInStock` left.
      const status = isWhole || (close && worth) ? SO.sent : close ? SO.closed : order.status
      await storeOrder(change, { ...after, status })
      const told = `${order_no} ${cus} ${roundedYuan(amount)}`
      await audit(change, '订单发货', `${told}${isWhole ? '' : close ? '（结单）' : '（部分）'}`)
      return { amount, again: close ? undefined : again }
    },
  },
}

/** The unit in which the stock keeps whatever is called so; nothing where several of that name differ. */
async function unitNamed(reading: InCompany, name: string) {
  // With no match the set is empty and the unit undefined. Rows that agree collapse to a single
  // unit, and with 张 and 箱 both present `others` isn't empty, so neither is picked.
  const [unit, ...others] = new Set((await codesNamed(reading, name)).map((row) => row.unit))
  return others.length ? undefined : unit
}

/** The order with what the stock still holds for it. Goods that have left for another order are to be made again. */
async function asInStock(reading: InCompany, order: ChainOrder): Promise<ChainOrder> {
  const items: OrderLine[] = []
  // What the lines so far leave of each code.
  const left = new Map<string, number>()
  for (const [item, line] of order.items.entries()) {
    const { sku, unit } = goodsOf(order, item)
    const rows = await freeRowsOf(reading, sku)
    // Lines of the same code share one stock. With 100 held and two lines waiting for 60 each, the
    // first leaves 40, so the second finds 40 and counts only those as made, on top of what it has
    // delivered.
    const [wanted, held] = [undeliveredOf(line), left.get(sku) ?? heldIn(rows)]
    const needed = await inStockUnit(reading, { qty: wanted, unit }, rows[0] ?? {})
    left.set(sku, Math.max(0, round(held - needed, 6)))
    // `held` and `needed` are in the stock's unit, so their ratio carries a shortage over to the
    // line's unit: 2 箱 that need 100 张, with 50 held, give 1 箱. Where nothing is wanted the ratio
    // has no meaning, but it is used only when `held < needed`.
    const there = line.delivered_qty + wanted * (held / needed)
    items.push(held < needed ? { ...line, produced_qty: round(there, 4) } : line)
  }
  const isOpen = order.status === SO.made && items.some(unmadeOf)
  return { ...order, items, status: isOpen ? SO.making : order.status }
}

/** Takes what is there for the order out of the stock, with a shipment for each line. */
async function sendGoods(change: Acting, order: ChainOrder, cus: string) {
  const { order_no, party, items } = order
  const goods = items.flatMap((line, item) => {
    const qty = undeliveredOf(line)
    return qty ? { ...goodsOf(order, item), qty, amount: round(qty * line.price) } : []
  })
  // All lines leave the stock in one call before the first shipment is written, so if it throws,
  // no shipment has been added.
  await takeGoods(change, goods, GOODS_STORE, { as: 'sale', rel: `销售发货 ${order_no} · ${cus}` })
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
}

/**
 * Ends the work orders that nobody needs any more: the order is closed short, or the stock has served it whole. One that
 * has taken its materials has to be finished, in the first case before the order is closed.
 */
async function closeWork(change: Acting, { id, order_no }: ChainOrder, isWhole: boolean) {
  await stopWorkFor(change, order_no, { idle: isWhole })
  for (const work of await CHAIN_WORK.all(change, { of: id })) {
    if (!WO_STATES[work.status].open || (work.issued && isWhole)) continue
    if (work.issued) refuse(`工单 ${work.wo_no} 已领料，请先完工（报废的计入不良）再结单`)
    await CHAIN_WORK.put(change, { ...work, status: WO.closed })
  }
}

export async function orderOf(reading: InCompany, id: number) {
  return (await CHAIN_ORDERS.get(reading, id)) ?? refuse('订单不存在')
}

/** Goods of the order can be delivered, or have left and are to be billed. */
const isReady = ({ items, billed = 0 }: ChainOrder) =>
  items.some(undeliveredOf) || sum(items, deliveredWorth) > billed

/** How much of each line no work order is under way for. */
function unplanned({ items }: ChainOrder, work: readonly ChainWorkOrder[]) {
  // The result has one number for each line, in the same order. Open work can have more left than
  // the line lacks, say 80 against 60, and the floor at 0 keeps that from becoming -20.
  return items.map((line, item) => {
    const open = work.filter((each) => each.item === item && WO_STATES[each.status].open)
    return Math.max(0, round(unmadeOf(line) - sum(open, leftOf), 4))
  })
}

/** What a work order has still to make. What it has spoilt isn't made again. */
export const leftOf = ({ qty, done_qty, reports }: ChainWorkOrder) =>
  Math.max(0, round(qty - done_qty - sum(reports, ({ bad_qty }) => bad_qty), 4))

/** A work order for so much of each line, with what the product's bill needs for it. */
export async function makeWorkOrders(
  change: InCompany,
  order: ChainOrder,
  wanted: readonly number[] = order.items.map(({ qty }) => qty),
) {
  // Without `wanted`, the full quantity of each line is ordered, whatever has been produced
  // already. A caller with earlier work to deduct passes the result of `unplanned`.
  const bills = await billsOf(change)
  for (const [item, line] of order.items.entries()) {
    const qty = wanted[item]
    if (!qty) continue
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
      qty,
      done_qty: 0,
      status: WO.waiting,
      issued: false,
      mats: bill.map((each) => ({
        sku: each.sku,
        mat_name: each.mat_name,
        need_qty: materialFor(each, qty),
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
  // `item` must be the index of an existing line. The code is the dispatched one, else the line's
  // own, else the order number with the line's place counted from 1, so the first line of order X
  // is kept as X-1. Another way of building it elsewhere would look for the goods under a code
  // they don't have.
  const line = items[item]!
  const sku = dispatched?.sku ?? (line.product_code || `${order_no}-${item + 1}`)
  // The dispatched unit is used only where `inUnit` gives no conversion between it and the line's
  // unit.
  const unit = dispatched && !inUnit(1, dispatched.unit, line.unit) ? dispatched.unit : line.unit
  return { sku, name: productOf(line) || sku, unit }
}

/** Production's work orders of an order, in the chain's terms. They have no number in the chain, so their id is 0. */
async function dispatchedWork(reading: InCompany, { order_no }: ChainOrder) {
  const own = (await WORKORDERS.all(reading)).filter(({ order }) => order === order_no)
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

/** The order with these lines. It waits only for its delivery once nothing of them is left to be made. */
export function withProduced(order: ChainOrder, items: OrderLine[]): ChainOrder {
  // Only a state that counts as unmade can turn into `SO.made`; any other is kept, even when all
  // lines are made.
  const isMade = SO_STATES[order.status].unmade && !items.some(unmadeOf)
  return { ...order, items, status: isMade ? SO.made : order.status }
}

/** The order's timeline. `SO_STATES` says how far it is. */
const STEPS = ['接单', '排产', '生产', '发货']

/** Stores the order, and keeps its row in `ORDERS` in step. */
export async function storeOrder(change: InCompany, order: ChainOrder) {
  await CHAIN_ORDERS.put(change, order)
  const { order_no: id, status, items } = order
  const { st, step: reached } = SO_STATES[status]
  const before = await ORDERS.get(change, id)
  const ordered = sum(items, ({ qty }) => qty)
  // Capping each line at its quantity keeps a surplus on one from hiding a shortage on another:
  // 120 made of 100 and 20 of 50 count as 120 of 150, so 30 are unmade and progress is 80.
  const made = sum(items, ({ qty, produced_qty }) => Math.min(qty, produced_qty))
  const now = timeText().slice(0, 16)
  // An order dated today shows the time to the minute; one with another date shows only its day.
  const taken = now.startsWith(order.od) ? now : order.od
  // A step already done keeps its first time, so storing the order again doesn't move it. With
  // `reached` at 1, steps 0 and 1 are done, 2 is current and 3 is blank. A state without a step,
  // where `reached` is undefined, keeps what was done and blanks the rest.
  const tl: SalesOrder['tl'] = STEPS.map((step, at) => {
    if (reached === undefined) return before?.tl[at]?.[2] === 'done' ? before.tl[at] : [step, '', '']
    if (at > reached) return at === reached + 1 ? [step, '进行中', 'cur'] : [step, '', '']
    return before?.tl[at]?.[2] === 'done' ? before.tl[at] : [step, at ? now : taken, 'done']
  })
  const units = [...groupBy(items, ({ unit }) => unit)]
  const amounts = units.map(([unit, own]) => ({ qty: sum(own, ({ qty }) => qty), unit }))
  // The order number is the key, so this replaces the earlier row. Progress is rounded before the
  // floor, as 57 of 100 comes to just under 57 in floating point and would show as 56.
  await ORDERS.put(change, {
    id,
    cus: order.customer_name,
    party: order.party || undefined,
    prod: items.map(productOf).join('、') || '—',
    qty: amounts.map(({ qty, unit }) => `${qty} ${unit}`).join('、'),
    ordered: amounts,
    sold: items.map((line) => ({ prod: productOf(line) || '—', amount: line.amount })),
    size: '',
    paper: '',
    proc: '',
    note: '',
    amount: order.amount,
    del: order.dd,
    st,
    pg: status === SO.sent ? 100 : Math.floor(round((made / ordered) * 100)),
    unmade: round(ordered - made, 4),
    tl,
    demo: order.demo,
  })
}

export function orderSummary(order: ChainOrder): OrderSummary {
  const { id, order_no, party, customer_name, od, dd, amount, status, items, demo } = order
  return { id, order_no, party, customer_name, od, dd, amount, status, item_count: items.length, demo }
}

function listedOrder(order: ChainOrder, work: readonly ChainWorkOrder[] = []): ListedOrder {
  // `work` is empty for an order without open work orders, and then all that is unmade counts as
  // unplanned. Dispatched orders are never makeable, in line with the refusal in `POST /so/to-wo`.
  const { open, unmade } = SO_STATES[order.status]
  return {
    ...orderSummary(order),
    makeable: Boolean(unmade && !order.dispatched && unplanned(order, work).some(Boolean)),
    ready: Boolean(open) && isReady(order),
    missing: sum(order.items, unmadeOf),
  }
}

export function workSummary(work: ChainWorkOrder): WorkOrderSummary {
  const { id, wo_no, product_name, customer_name, ps, pe, line_name, qty, done_qty, status, demo } = work
  // Work without materials has nothing to issue and so doesn't count as unissued.
  const unissued = !work.issued && work.mats.length > 0
  return { id, wo_no, product_name, customer_name, ps, pe, line_name, qty, done_qty, status, unissued, demo }
}
