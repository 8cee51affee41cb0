/** Figures across subsystems: the ERP's home, the sales desk, the chain's overview, and what was spent on an order. */
import { sum, toYuan } from '../../../api/money'
import { cusDue } from '../../../api/sales/customers/party-rules'
import type { ChainApi } from '../../../api/sales/orders/chain'
import type { DeskApi } from '../../../api/sales/orders/desk'
import type { OrdersApi } from '../../../api/sales/orders/orders'
import { progressOf, storedEarly } from '../../../api/production/orders/rules'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import { SHIPMENT_STATES, SO_STATES, WO_STATES } from '../../../api/sales/orders/states'
import { dayText, instantOf, thisMonth } from '../../../api/times'
import type { Figure } from '../../../api/workbench/workbench'
import { claimsFor } from '../../approval/documents/related'
import type { Endpoints } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { reckonedFrom } from '../../base/reports'
import type { Teller } from '../../base/subsystem'
import { balancesOf, onNormalSide } from '../../finance/ledger/balances'
import { dispatchedFor } from '../../production/orders/chained'
import { countRunning, openWork } from '../../production/orders/running'
import { orderedLines } from '../../purchasing/goods-to-come'
import { stockValue } from '../../warehouse/documents/ledger'
import { lowLevels } from '../../warehouse/stock/levels'
import { stockRows } from '../../warehouse/stock/rows'
import { CUSTOMERS } from '../customers/parties'
import { readyOrders } from './chain/goods-for'
import { listedOrder } from './chain/orders'
import { earnedBy, madeShare } from './chain/store'
import { withMade } from './dispatch'
import { stockedOrders } from './materials/demand'
import { countOrders, ORDERS } from './orders'
import { QUOTES } from './quotes'
import { owedInAll } from './receivables/owed'
import {
  CHAIN,
  CHAIN_ORDERS,
  CHAIN_WORK,
  chainOrderOf,
  ERP,
  isPaid,
  paid,
  PAYMENTS,
  shippedTo,
} from './records'

/**
 * Reads the customers' own records and not the bills, so what a buyer without a record owes isn't
 * in it.
 */
const owedByCustomers = async (reading: InCompany) => sum(await CUSTOMERS.all(reading), cusDue)

/**
 * A row without an amount counts as 0: amounts of 500, none and 200 give 700.
 */
const amountOf = (rows: readonly { amount?: number }[]) => sum(rows, ({ amount = 0 }) => amount)

export const overviews: Endpoints<
  OrdersApi & Pick<DeskApi, 'GET /sales/desk'> & Pick<ChainApi, 'GET /chain/overview'>
> = {
  'GET /sales/home': {
    right: ERP,
    // The month is taken once, so the orders and the payments can't fall into different months
    // when it changes between the two reads. Waiting quotes and unaudited orders count whatever
    // their month. `inTransit` is undefined for a session that may not see prices, because
    // `purchasing` then leaves `open_amount` out.
    async run(reading) {
      const month = thisMonth()
      return {
        ordered: amountOf(await ORDERS.all(reading, { during: month })),
        received: amountOf((await PAYMENTS.all(reading, { during: month })).filter(isPaid)),
        due: await owedByCustomers(reading),
        unaudited: await countOrders(reading, 'unaudited'),
        inTransit: (await purchasing(reading)).open_amount,
        waitingQuotes: (await QUOTES.open(reading)).length,
      }
    },
  },

  'GET /sales/desk': {
    right: ERP,
    async run(reading) {
      const during = thisMonth()
      const totalOf = (rows: { amount?: number }[]) => ({ count: rows.length, amount: amountOf(rows) })
      // No period is given here, nor for the count of payments, so only `ordered` and `paid` are
      // about this month. `payments` also counts those that `isPaid` would drop.
      const shipments = await shippedTo(reading)
      return {
        ordered: totalOf(await ORDERS.all(reading, { during })),
        paid: totalOf((await PAYMENTS.all(reading, { during })).filter(isPaid)),
        shipments: shipments.length,
        shipped: shipments.filter(({ st }) => SHIPMENT_STATES[st].gone).length,
        payments: await PAYMENTS.count(reading),
        due: await owedByCustomers(reading),
      }
    },
  },

  'GET /sales/expenses': {
    right: ERP,
    // The claim's values are keyed by the form's Chinese labels, so both names must stay as the
    // form has them. A missing type shows as a dash, and an amount that isn't a number becomes 0,
    // which keeps NaN out of the reply.
    async run(reading, { order = '' }) {
      return (await claimsFor(reading, order)).map(({ no, by, st, vals }) => ({
        no,
        by,
        st,
        kind: String(vals['报销类型'] || '—'),
        amount: Number(vals['报销金额']) || 0,
      }))
    },
  },

  'GET /sales/made': {
    right: ERP,
    // Adds to the chain order's items what production has made beyond the stored goods, and takes
    // the share made from the result. A work order for 1000 at 40 percent has made 400; with a
    // receipt of 150, of which 50 were stored early, 100 are deducted and 300 added. A negative
    // rest counts as 0, so it can't lower the items.
    async run(reading, query) {
      const row = await ORDERS.get(reading, query.order ?? '')
      const order = row && (await chainOrderOf(reading, row))
      const dispatched = row ? await dispatchedFor(reading, row.id) : []
      // A work order that is no longer open still counts if something was done on it, until
      // `inDone` is set.
      const isInHand = dispatched.some(
        ({ st, done, inDone }) => !inDone && (WORK_ORDER_STATES[st].open || done > 0),
      )
      // Without a chain order there are no items to reckon with, so the progress on the sales
      // order itself is the answer. An unknown order ends here too, with 0 and no work.
      if (!order) return { made: row?.pg ?? 0, work: isInHand ? 'production' : undefined }
      let { items } = order
      for (const order of dispatched) {
        const made = (order.qty * progressOf(order)) / 100
        const stored = (order.receipt?.qty ?? 0) - storedEarly(order)
        items = withMade(items, Math.max(0, made - stored), order.item)
      }
      // `order` is the chain order again; the loop above had its own variable of that name.
      const all = await CHAIN_WORK.all(reading, { of: order.id })
      const chained = all.filter(({ status }) => WO_STATES[status].open)
      const found = { stocked: await stockedOrders(reading), ready: await readyOrders(reading, [order]) }
      const listed = listedOrder(order, found, chained)
      const isBegun = chained.some(({ issued, status }) => issued || WO_STATES[status].begun)
      // The first that applies wins: production hides chain work, begun chain work hides idle
      // work, and undefined means that there is no work at all.
      const work = isInHand ? 'production' : isBegun ? 'chain' : chained.length ? 'idle' : undefined
      return { made: madeShare(items), work, listed }
    },
  },

  'GET /sales/order-choices': {
    right: 'member',
    // Membership is enough to read this, so a choice holds the order's number and customer but no
    // amount.
    run: async (reading) =>
      (await ORDERS.newestAndOpen(reading, 500)).toReversed().map(({ id, cus }) => `${id} · ${cus || '—'}`),
  },

  'GET /chain/overview': {
    right: CHAIN,
    // Days are compared as text, which works because they are written year first. Work due today
    // isn't late yet, and work whose end day gives no instant is left out.
    async run(reading) {
      const [today, month] = [dayText(), thisMonth()]
      const stock = await stockRows(reading)
      // The books alone know all that is owed: the warehouse's orders are paid by a voucher.
      const owed = onNormalSide('2202', (await balancesOf(reading, month)).get('2202')!.end)
      // Orders in every state are kept here, since the month's amount includes those that are no
      // longer open.
      const orders = await chained(reading)
      const open = orders.filter(({ status }) => SO_STATES[status].open)
      return {
        purchase: await purchasing(reading),
        stock: {
          sku_count: new Set(stock.map(({ sku }) => sku)).size,
          value: await stockValue(reading, stock),
          low_stock: (await lowLevels(reading)).length,
        },
        production: {
          open_wo: await countRunning(reading),
          late_wo: (await openWork(reading)).filter(({ pe }) => instantOf(pe) && pe < today).length,
        },
        sales: {
          open_orders: open.length,
          open_amount: amountOf(open),
          month_amount: amountOf(orders.filter(({ od }) => od.startsWith(month))),
        },
        finance: {
          ar_balance: (await owedInAll(reading)).all,
          ap_balance: reading.session.seesPrices ? toYuan(owed) : undefined,
        },
      }
    },
  },
}

/**
 * The amount is reckoned by `earnedBy` when the row is derived, so the overview sums it without
 * opening the orders again.
 */
const chained = CHAIN_ORDERS.derived((order) => {
  const { status, od } = order
  return { status, amount: earnedBy(order), od }
})

/**
 * Without the price right only the number of open orders is returned, and the callers' amounts
 * stay undefined. A line of 100 at 2 yuan with 30 still to come adds 60 to the open amount, and
 * 200 to the month's if it was ordered this month.
 */
async function purchasing(reading: Acting) {
  const month = thisMonth()
  const placed = (await orderedLines(reading, month)).filter((line) => line.placed)
  const open = placed.filter(({ toCome }) => toCome)
  // Several open lines of one purchase order count as one order.
  const open_orders = new Set(open.map(({ no }) => no)).size
  if (!reading.session.seesPrices) return { open_orders }
  return {
    open_orders,
    open_amount: sum(open, ({ toCome, price }) => toCome * price),
    month_amount: sum(placed, ({ at, qty, price }) => (at.startsWith(month) ? qty * price : 0)),
  }
}

/** All that customers have paid, and the orders that aren't finished. */
export async function salesTotals(reading: InCompany) {
  const payments = await paid(reading)
  const open = await ORDERS.open(reading)
  return {
    received: amountOf(payments),
    payments: payments.length,
    inHand: amountOf(open),
    open: open.length,
  }
}

/**
 * `orders` is the name under which `ORDERS` is declared, the one list that is read here.
 */
const latelyOrdered = reckonedFrom(['orders'], async (reading) => {
  // The offset is in days: 0 is today and -1 yesterday. `during` takes a single day as well as a
  // month.
  const ofDay = async (days: number) => (await ORDERS.all(reading, { during: dayText(days) })).length
  return { today: await ofDay(0), yesterday: await ofDay(-1) }
})

export const ordersOfToday: Teller<Figure> = {
  right: ERP,
  // No figure is told when both days are empty, but a day without orders after a busy one is. The
  // sign is written apart from the number: 3 today after 5 yesterday gives −2, and equal days give
  // +0.
  async tell(reading) {
    const { today, yesterday } = await latelyOrdered(reading)
    if (!today && !yesterday) return undefined
    const note = `较昨日 ${today < yesterday ? '−' : '+'}${Math.abs(today - yesterday)}`
    return { label: '今日订单', value: today, unit: '单', note }
  },
}

export const ordersToDispatch: Teller<Figure> = {
  right: ERP,
  // Zero tells nothing, so the warning appears only while an open order waits to be dispatched.
  async tell(reading) {
    const value = await countOrders(reading, 'undispatched')
    return value ? { label: '待派工单', value, unit: '单', note: '待排产的订单', warns: true } : undefined
  },
}
