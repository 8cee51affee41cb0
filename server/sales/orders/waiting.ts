/** What waits on the to-do board for whoever sells, plans the work, or collects the money. */
import { toYuan } from '../../../api/money'
import { DISPATCHING } from '../../../api/production/duties'
import { COLLECTING, MAKING, SELLING } from '../../../api/sales/orders/duties'
import { isDispatched, unmadeOf } from '../../../api/sales/orders/rules'
import { ORDER_STATES, SO } from '../../../api/sales/orders/states'
import { dayText, shortDay } from '../../../api/times'
import { mayUse } from '../../base/caller'
import type { InCompany } from '../../base/lists'
import { counted, firstOf, type Waiting } from '../../base/subsystem'
import { afterWork } from '../../production/orders/undispatched'
import type { Bill } from './receivables/bill-rows'
import { customersOf } from '../customers/parties'
import { unbilledOf } from './chain/deliver-order'
import { readyOrders } from './chain/goods-for'
import { unplanned } from './chain/making'
import { ORDERS } from './orders'
import { CHAIN_ORDERS, CHAIN_WORK } from './records'

/** Either the workshop dispatches an order, or whoever sells hands it to production in the chain. */
export const unplannedOrders: Waiting<'order'> = {
  type: 'order',
  icon: '🗓',
  name: '待安排生产',
  title: '还没有生产工单，或要补做的订单',
  sub: '有订单等待安排生产',
  right: MAKING,
  // Whoever may dispatch gets the workshop's list, even if they may sell as well. The other list
  // is for those who may sell but not dispatch, and it shows chain orders alone.
  async find(reading, most) {
    const { session } = reading
    if (mayUse(session, DISPATCHING)) {
      const lacking = new Map((await ordersThatLack(reading)).map((order) => [order.order_no, order]))
      // The two stores meet by number here: `id` in this one is `order_no` in the chain. An order
      // counts once even if it is both undispatched and lacking something.
      const waiting = (await ORDERS.open(reading)).filter(
        ({ id, st }) => ORDER_STATES[st].undispatched || lacking.has(id),
      )
      return firstOf(waiting, most, ({ id, cus, del }) => {
        const order = lacking.get(id)
        // Set for an order that lacks goods but was never dispatched to the workshop. It stays
        // undefined for the rest, also for those that are merely undispatched.
        const chained = order && !isDispatched(order) ? true : undefined
        return { no: id, customer: cus, due: shortDay(del), chained }
      })
    }
    if (!mayUse(session, SELLING)) return { count: 0, items: [] }
    const taken = (await CHAIN_ORDERS.open(reading)).filter(({ status }) => status === SO.taken)
    // Lacking orders that were dispatched are left out, as they stand in the workshop's list.
    // Since `taken` and `lacking` come from different states, no order is listed twice.
    const lacking = (await ordersThatLack(reading)).filter((order) => !isDispatched(order))
    return firstOf([...taken, ...lacking], most, row)
  },
}

/**
 * Orders in production of which something is missing that no work order makes any more: it was spoilt, lost or sold. It is made again
 * after the others.
 */
async function ordersThatLack(reading: InCompany) {
  const begun = (await CHAIN_ORDERS.open(reading)).filter(({ status }) => status === SO.making)
  const running = new Set((await CHAIN_WORK.open(reading)).map(({ order_id }) => order_id))
  const found = []
  for (const order of begun) {
    // While a chain work order of this order is open, nothing counts as missing yet. Dispatched
    // orders don't use this result: their lines are worked out from what remains after their work.
    const idle = running.has(order.id) ? [] : unplanned(order, [])
    const lines = isDispatched(order) ? (await afterWork(reading, order)).map(unmadeOf) : idle
    // One line with something left to make is enough, and a line that yields 0 or undefined
    // doesn't count.
    if (lines.some(Boolean)) found.push(order)
  }
  return found
}

export const ordersToShip: Waiting<'ship'> = {
  type: 'ship',
  icon: '🚚',
  name: '待发货结算',
  title: '成品已入库，或已出库还没有生成应收账款的订单',
  sub: '有订单可以发货或结算',
  right: SELLING,
  // An order shows up for either reason: goods are ready for it, or something that left is still
  // without a bill. One that fits both is still a single entry.
  async find(reading, most) {
    const orders = await CHAIN_ORDERS.open(reading)
    const ready = await readyOrders(reading, orders)
    return firstOf(
      orders.filter((order) => ready.has(order.id) || unbilledOf(order)),
      most,
      row,
    )
  },
}

const row = ({ order_no, customer_name, dd }: { order_no: string; customer_name: string; dd: string }) => ({
  no: order_no,
  customer: customer_name,
  due: shortDay(dd),
})

export const overdueBills: Waiting<'overdue'> = {
  type: 'overdue',
  icon: '⏰',
  name: '应收逾期',
  title: '客户到期未付的货款',
  sub: '有应收账款已逾期',
  right: COLLECTING,
  // Dates are compared as text, so a bill without a due date ('') has to be shut out explicitly,
  // or it would sort before today and count as overdue. A bill due today is not overdue yet. The
  // inner conditions must stay the same as the outer ones, or the count would disagree with the
  // rows, of which at most `most` are read, the longest overdue first.
  async find(reading, most) {
    const { sql, session } = reading
    const { company } = session
    const today = dayText()
    // An index alone counts them, however many they are.
    const bills = await sql<Bill & { count: number }>`select *, (select count(*) from receivables
          where company = ${company} and due_date > '' and due_date < ${today} and received < amount) as count
      from receivables where company = ${company} and due_date > '' and due_date < ${today} and received < amount
      order by due_date limit ${most}`
    // The customer's present name wins over the one typed on the bill, which serves when the party
    // isn't found.
    const names = new Map((await customersOf(reading, bills)).map(({ id, name }) => [id, name]))
    return counted(bills, ({ id, party, customer: typed, order_no, amount, received, due_date }) => {
      const customer = names.get(party) ?? typed
      return { id, party, no: order_no, customer, amt: toYuan(amount - received), due: shortDay(due_date) }
    })
  },
}
