/** What waits for somebody in the demonstration company: two orders of the chain, and a quote. */
import { DEMO_COMPANY, DEMO_CUSTOMERS, DEMO_PEOPLE } from '../../../api/demo'
import { round } from '../../../api/money'
import { customerId } from '../../../api/sales/customers/party-rules'
import { SO } from '../../../api/sales/orders/states'
import { dayText } from '../../../api/times'
import type { Caller } from '../../base/caller'
import type { Change } from '../../base/database'
import { monthly } from '../../base/numbers'
import { departmentId } from '../../org/department-ids'
import { makeWorkOrders } from './chain-making'
import { storeOrder } from './chain-store'
import { submitQuote } from './quotes'
import { CHAIN_ORDERS } from './records'

/** The first is in production and waits for its materials; the second has just been placed. */
export async function demoChain({ sql }: Change) {
  const change = { sql, session: { company: DEMO_COMPANY } }
  for (const [customer, qty, price, age] of [
    [1, 2000, 12.5, 3],
    [2, 6000, 11.8, 0],
  ] as const) {
    const id = await CHAIN_ORDERS.newKey(change, Number)
    const amount = round(qty * price)
    const product = { product_code: 'P001', product_name: '精装画册', unit: '本' }
    const order = {
      id,
      order_no: monthly('SO')(id),
      party: customerId(customer + 1),
      customer_name: DEMO_CUSTOMERS[customer],
      od: dayText(-age),
      dd: dayText(15 - age),
      amount,
      status: SO.taken,
      items: [{ ...product, qty, price, amount, produced_qty: 0, delivered_qty: 0 }],
      demo: true as const,
    }
    await (age ? makeWorkOrders : storeOrder)(change, order)
  }
}

/** The sales manager's quote waits for the owner. */
export async function demoWaitingQuote({ sql }: Change) {
  const { id: user, name, dept } = DEMO_PEOPLE[1]!
  const deptId = await departmentId(sql, DEMO_COMPANY, dept)
  const change = { sql, session: { company: DEMO_COMPANY, user, name, dept, deptId } as Caller }
  await submitQuote(change, {
    no: monthly('Q')(3),
    cus: DEMO_CUSTOMERS[0],
    prod: '大红春联 28cm×100cm',
    cost: 158_000,
    sug: 213_300,
    real: 205_000,
    demo: ['cus', 'prod'],
  })
}
