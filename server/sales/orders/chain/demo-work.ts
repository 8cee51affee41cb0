/** What waits for somebody in the demonstration company: two orders of the chain, and a quote. Earlier ones are decided. */
import { act } from '../../../../api/approval/documents/engine'
import { stateOf } from '../../../../api/approval/documents/record'
import { DEMO_COMPANY, DEMO_CUSTOMERS, DEMO_PEOPLE, DEMO_STAFF } from '../../../../api/demo'
import { round } from '../../../../api/money'
import { customerId } from '../../../../api/sales/customers/party-rules'
import { SO } from '../../../../api/sales/orders/states'
import { DAY, dayText, timeText } from '../../../../api/times'
import { keep } from '../../../approval/documents/door'
import { findDocument } from '../../../approval/documents/store'
import type { Caller } from '../../../base/caller'
import type { Change } from '../../../base/database'
import { monthly } from '../../../base/numbers'
import { departmentId } from '../../../org/department-ids'
import { makeWorkOrders } from './making'
import { storeOrder } from './store'
import { fileQuote, QUOTES, submitQuote } from '../quotes'
import { CHAIN_ORDERS } from '../records'

/** The first is in production and waits for its materials; the second has just been placed. */
export async function demoChain({ sql }: Change) {
  // The session names a company and no user, unlike the quotes below, which are filed in
  // somebody's name.
  const change = { sql, session: { company: DEMO_COMPANY } }
  // Each row holds an index into the customers, a quantity, a price and an age in days. The age
  // sets the dates and also decides how the order is stored.
  for (const [customer, qty, price, age] of [
    [1, 2000, 12.5, 3],
    [2, 6000, 11.8, 0],
  ] as const) {
    const id = await CHAIN_ORDERS.newKey(change, Number)
    // This gives 25,000 for the first order and 70,800 for the second. The single line carries the
    // same amount, so the order and its line agree.
    const amount = round(qty * price)
    const product = { product_code: 'P001', product_name: '精装画册', unit: '本' }
    // Party ids run one ahead of the index, so customer 1 gets the id made from 2. At an age of 3
    // the order was placed three days ago and is due in 12 days; at 0 it is placed today and due
    // in 15.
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
    }
    // An age of 0 counts as false, so today's order is just stored, while the older one goes
    // through the making of work orders.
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
  })
}

/** The owner has decided the other quotes, so they have documents, too. */
export async function demoDecidedQuotes({ sql }: Change) {
  const [owner] = DEMO_PEOPLE
  const [name, dept] = [DEMO_STAFF.sales, '销售部']
  const deptId = await departmentId(sql, DEMO_COMPANY, dept)
  const session = { company: DEMO_COMPANY, user: 0, name, dept, deptId } as Caller
  const change = { sql, session }
  for (const quote of await QUOTES.all(change)) {
    // Quotes that still wait are left to the owner, and those with a document are passed over, so
    // a second run files nothing twice.
    if (stateOf(quote.st).waits || (await findDocument(change, quote.no))) continue
    // Filed three days ago and decided two days ago, so that the decision follows the filing.
    const filed = await fileQuote(change, quote, timeText(Date.now() - 3 * DAY))
    const ok = stateOf(quote.st).passed === true
    const decided = act(filed, owner!, { do: 'decide', seen: 0, ok, op: '' }, timeText(Date.now() - 2 * DAY))
    // A string in place of a document means that the step was not taken, and nothing is kept then.
    if (typeof decided !== 'string') await keep(change, decided, '待审批')
  }
}
