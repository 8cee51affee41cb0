/** What customers pay: a receipt that was entered by mistake is taken back as if it had never been there. */
import { expect, test } from 'vitest'
import type { Api, DataOf } from '../../../api/contract'
import { dayText, thisMonth } from '../../../api/times'
import { findCaller } from '../../base/caller'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { CUSTOMERS } from '../customers/parties'
import { PAYMENTS } from './records'

const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
/**
 * The session lets the tests read the lists directly, beside the calls that go through the API.
 */
const session = (await findCaller(app.database.sql, `Bearer ${token}`))!
const reading = { sql: app.database.sql, session }

/**
 * Returns refusals instead of throwing, so a test can look at the message. The cast is needed
 * because a key may carry a query.
 */
const attempt = (key: string, body?: unknown) => app.call(key as 'GET /so/list', { token, body })
/**
 * Throws on a refusal, so a failed preparation stops the test at once.
 */
async function send<Key extends keyof Api>(key: Key, body?: unknown, query = '') {
  const reply = await attempt(key + query, body)
  if (!reply.ok) throw new Error(reply.msg)
  return reply.data as DataOf<Key>
}

/**
 * Bills name their customer by text, and the tests share one app. The counter keeps the names
 * apart, so no bill lands on another test's customer.
 */
let made = 0
async function newCustomer() {
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id, n } = await send('POST /bizdata/customer/save', { ...blank, n: `宏达${++made}`, credit: 1e9 })
  const bill = async (amount: number) => {
    const rest = { received: '', order_no: '', invoice_no: '', bill_date: dayText(), due_date: '' }
    return (await send('POST /ar/save', { id: 0, customer: n, amount: String(amount), ...rest })).id
  }
  const pay = async (amount: number) => {
    const payment = { party: id, amount, way: '银行转账', at: '', note: '', confirmed: true }
    return (await send('POST /sales/payment/save', payment)) as { no: string; due: number }
  }
  // Read from the records themselves. Each payment is a pair of its amount and the part still left
  // as an advance.
  async function standing() {
    const { back, realDue } = (await CUSTOMERS.get(reading, id))!
    const payments = await PAYMENTS.all(reading, { of: id })
    return { back, due: realDue, payments: payments.map(({ amount, advance }) => [amount, advance]) }
  }
  return { id, n, bill, pay, standing }
}

/** The balances, and the cash flow of the month. */
async function books() {
  const { cf } = await send('GET /fin/report', undefined, `?period=${thisMonth()}`)
  const { list } = await send('GET /fin/trial', undefined, `?period=${thisMonth()}`)
  return { cf, list }
}

// Each row has the bills, then the payments, of which the last is taken back. After another
// payment, 700 of 1500 is paid, so 900 covers the remaining 800 and leaves 100 as an advance. In
// the last row the earlier advance of 300 must survive.
test.each([
  ['a mistyped amount', [3000], [30_000]],
  ['a part of a bill', [1000], [400]],
  ['over two bills', [400, 600], [1000]],
  ['after another payment', [1000, 500], [700, 900]],
  ['beside an advance', [1000], [1000, 300, 200]],
])('a receipt that is taken back leaves no trace: %s', async (_, bills, payments) => {
  const customer = await newCustomer()
  for (const amount of bills) await customer.bill(amount)
  for (const amount of payments.slice(0, -1)) await customer.pay(amount)
  // Taken after the earlier payments, so they belong to the state that must come back.
  const before = [await customer.standing(), await books()]
  const { no } = await customer.pay(payments.at(-1)!)
  await send('POST /sales/payment/undo', { no })
  expect([await customer.standing(), await books()]).toEqual(before)
  // A second undo must be refused, or the receipt would be deducted twice.
  expect((await attempt('POST /sales/payment/undo', { no })).msg).toContain('已被撤销')
})

test('an advance that a later bill has used is taken back too, and what the books no longer hold stays out', async () => {
  const customer = await newCustomer()
  await customer.bill(3000)
  const before = await books()
  const { no } = await customer.pay(30_000)
  await customer.bill(10_000)
  // Of the 30,000, 3000 go to the first bill and 10,000 to the second, which leaves 17,000. Once
  // the payment is gone, both bills are due again: 13,000.
  expect(await customer.standing()).toEqual({ back: 30_000, due: 0, payments: [[30_000, 17_000]] })
  await send('POST /sales/payment/undo', { no })
  expect(await customer.standing()).toEqual({ back: 0, due: 13_000, payments: [] })
  // A bill entered by hand posts no voucher, so the second bill doesn't disturb this comparison.
  expect(await books()).toEqual(before)

  const deleted = await customer.pay(13_000)
  const { list } = await send('GET /fin/voucher/list', undefined, `?period=${thisMonth()}`)
  // The voucher is found by the receipt's number, which `bookPayment` writes into the summary.
  const { id } = list.find(({ summary }) => summary.includes(deleted.no))!
  await send('POST /fin/voucher/del', { id })
  // The voucher is already deleted, so the undo may only restore the customer's side. Reversing
  // the books as well would leave them below `before`.
  await send('POST /sales/payment/undo', { no: deleted.no })
  expect([await customer.standing(), await books()]).toMatchObject([{ due: 13_000 }, before])
})

test('the receivable whose received amount is too high names the receipt to take back, also without a customer', async () => {
  // This name belongs to no customer record, so the receipt can be reached only through the bill.
  const bill = { id: 0, customer: '路过的客人', amount: '3000', received: '', order_no: '' }
  const blank = { invoice_no: '', bill_date: '', due_date: '' }
  const { id } = await send('POST /ar/save', { ...bill, ...blank })
  await send('POST /ar/receive', { id, amount: '3000' })
  const [receipt] = await send('GET /ar/receipts', undefined, `?id=${id}`)
  // An edit sends the old and the new value of just the fields that changed.
  const less = { id, was: { received: 3000 }, now: { received: 300 } }
  expect((await attempt('POST /ar/save', less)).msg).toContain(`撤销 ${receipt!.no}`)
  await send('POST /sales/payment/undo', { no: receipt!.no })
  expect((await send('GET /ar/list')).list.find((each) => each.id === id)).toMatchObject({ bal: 3000 })
})
