/** What customers pay: a receipt that was entered by mistake is taken back as if it had never been there. */
import { expect, test } from 'vitest'
import type { Api, DataOf } from '../../../../api/contract'
import { dayText, lastDayOf, monthBefore, thisMonth } from '../../../../api/times'
import { findCaller } from '../../../base/caller'
import { OTHER_COMPANY, shareTestApp } from '../../../testing/app'
import { stockShelf } from '../../../testing/shelf'
import { CUSTOMERS } from '../../customers/parties'
import { PAYMENTS } from '../records'

/**
 * Enters bills, payments, refunds, orders and invoices through the app's endpoints, and checks
 * what customers then owe and what the ledger holds. `send` is for requests that must succeed,
 * `attempt` for those whose refusal is the point. The tests share one company and its books, so
 * ledger figures are compared with a snapshot taken earlier in the same test, and customers are
 * made anew. What the endpoints don't answer is read from the tables through `reading`.
 */
const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
const session = (await findCaller(app.database.sql, `Bearer ${token}`))!
const reading = { sql: app.database.sql, session }

/**
 * Gives back the reply also when the request is refused, so that a test can look at `msg`. The
 * cast lets any key through, with a query appended too.
 */
const attempt = (key: string, body?: unknown) => app.call(key as 'GET /so/list', { token, body })
/**
 * A refusal throws its message, so a step that only prepares something can't fail unnoticed.
 */
async function send<Key extends keyof Api>(key: Key, body?: unknown, query = '') {
  const reply = await attempt(key + query, body)
  if (!reply.ok) throw new Error(reply.msg)
  return reply.data as DataOf<Key>
}

let made = 0
/**
 * The counter gives each customer a name of its own, which matters because `bill` finds them by
 * name and `pay` by id. The huge credit keeps the limit out of the way, and `confirmed` answers
 * the question about paying more than is due.
 */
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
  // Payments come oldest first, each as its amount and what is still an advance of it.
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

/**
 * An account without a line in the trial balance counts as 0.
 */
const balance = async (code: string) => (await books()).list.find((each) => each.code === code)?.end ?? 0

// The last payment of each row is the one that is taken back. In the fourth row 700 leaves 800 of
// the 1500 open, so 900 settles that and 100 stays as an advance; in the last, 300 is an advance
// already when 200 comes on top.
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
  // Taken after the earlier payments and before the last one, so undoing must restore their share
  // of the bills too.
  const before = [await customer.standing(), await books()]
  const { no } = await customer.pay(payments.at(-1)!)
  await send('POST /sales/payment/undo', { no })
  expect([await customer.standing(), await books()]).toEqual(before)
  // The payment is gone from the table, so a second undo finds nothing to reverse and is refused.
  expect((await attempt('POST /sales/payment/undo', { no })).msg).toContain('已被撤销')
})

test('what a customer has paid too much goes back once, and a refund that never left is an advance again', async () => {
  const customer = await newCustomer()
  await customer.bill(400)
  // 400 settles the bill and 600 stays as an advance, which is the most that can go back.
  const { no } = await customer.pay(1000)
  const before = [await customer.standing(), await books()]
  const refund = { no, amount: 600, way: '银行转账' }
  expect((await attempt('POST /sales/payment/refund', { ...refund, amount: 601 })).msg).toContain('600')
  // Only a refund can have its amount put right this way, and this is a payment.
  expect((await attempt('POST /sales/payment/undo', { no, paidBack: 600 })).msg).toContain('不是退款')
  expect(await send('POST /sales/payment/refund', refund)).toBeNull()
  // A refund is a payment of its own with a negative amount. The first one keeps its 1000 and
  // loses its advance.
  const paid = [
    [1000, 0],
    [-600, 0],
  ]
  expect(await customer.standing()).toEqual({ back: 400, due: 0, payments: paid })
  expect((await attempt('POST /sales/payment/refund', refund)).msg).toContain('没有多出的款项')
  // While a refund refers to the payment, taking that back would leave money returned that never
  // came.
  expect((await attempt('POST /sales/payment/undo', { no })).msg).toContain('请先撤销退款')
  // The refund was entered last, so it ends the list.
  const refunded = (await PAYMENTS.all(reading, { of: customer.id })).at(-1)!
  await send('POST /sales/payment/undo', { no: refunded.no })
  expect([await customer.standing(), await books()]).toEqual(before)
})

test.each([60, 700])(
  'a refund of ¥600 that was typed as ¥%i is put right also after the next bill has used the rest',
  async (typed) => {
    const ends = []
    // The first round enters 600 at once and is the measure; the second types a wrong amount and
    // corrects it. Both must end with 700 due: bills of 1200 less 1100 paid, plus 600 returned.
    for (const amount of [600, typed]) {
      const before = await books()
      const customer = await newCustomer()
      await customer.bill(400)
      const { no } = await customer.pay(1100)
      await send('POST /sales/payment/refund', { no, amount, way: '银行转账' })
      // With 60 typed, this bill uses up the remaining 640. Taking the refund back then frees only
      // 60, yet 600 must be accepted, because `freeOn` adds what bills of that day or later have
      // taken.
      await customer.bill(800)
      const refund = (await PAYMENTS.all(reading, { of: customer.id })).at(-1)!
      if (amount !== 600) await send('POST /sales/payment/undo', { no: refund.no, paidBack: 600 })
      const { list } = await books()
      // Both rounds book into the same ledger, so each is measured by what it moved. Accounts that
      // didn't move are dropped, as they say nothing about the round.
      const moved = list.map(({ code, end }) => {
        return [code, end - (before.list.find((each) => each.code === code)?.end ?? 0)]
      })
      ends.push([await customer.standing(), moved.filter(([, cents]) => cents)])
    }
    expect(ends[1]).toEqual(ends[0])
  },
)

test('an advance that a later bill has used is taken back too, and what the books no longer hold stays out', async () => {
  const customer = await newCustomer()
  await customer.bill(3000)
  const before = await books()
  const ahead = async () => (await send('GET /ar/list')).advance
  // The list's advance covers other customers too, so only the difference is checked.
  const others = await ahead()
  const { no } = await customer.pay(30_000)
  await customer.bill(10_000)
  // Of 30000, the first bill takes 3000 and the later one 10000, which leaves 17000.
  expect(await ahead()).toBe(others + 17_000)
  expect(await customer.standing()).toEqual({ back: 30_000, due: 0, payments: [[30_000, 17_000]] })
  await send('POST /sales/payment/undo', { no })
  expect(await customer.standing()).toEqual({ back: 0, due: 13_000, payments: [] })
  // The books match although the bill of 10000 is still open, as a bill typed into the list is not
  // booked.
  expect(await books()).toEqual(before)

  const deleted = await customer.pay(13_000)
  const { list } = await send('GET /fin/voucher/list', undefined, `?period=${thisMonth()}`)
  // The voucher's summary carries the payment's number, which is how it is found.
  const { id } = list.find(({ summary }) => summary.includes(deleted.no))!
  await send('POST /fin/voucher/del', { id })
  await send('POST /sales/payment/undo', { no: deleted.no })
  // The bills are open again, while the ledger stays as it was: a voucher that was deleted must
  // not be reversed on top.
  expect([await customer.standing(), await books()]).toMatchObject([{ due: 13_000 }, before])
})

test('a receipt leaves the books on its own day, also when its voucher was deleted and a bill has used its advance', async () => {
  const customer = await newCustomer()
  // The last day of the month before, so that the payment and the bills of today lie in different
  // periods.
  const day = lastDayOf(monthBefore(thisMonth()))
  const bank = async () => (await send('GET /fin/report', undefined, `?period=${day.slice(0, 7)}`)).cash_bs
  const payment = { party: customer.id, way: '银行转账', at: day, note: '', confirmed: true }
  const { no } = (await send('POST /sales/payment/save', { ...payment, amount: 1000 })) as { no: string }
  await customer.bill(400)
  // Read after the bill has used 400 of the advance, so the undo has to reverse that step as well
  // as the receipt.
  const [before, owed] = [await bank(), await balance('1122')]
  await send('POST /sales/payment/undo', { no })
  // The whole 1000 leaves the bank in the month it was entered for, but only the 400 that had
  // settled a bill is owed again.
  expect([await bank(), await balance('1122')]).toEqual([before - 1000, owed + 400])

  const second = (await send('POST /sales/payment/save', { ...payment, amount: 700 })) as { no: string }
  await customer.bill(500)
  const { list } = await send('GET /fin/voucher/list', undefined, `?period=${day.slice(0, 7)}`)
  await send('POST /fin/voucher/del', { id: list.find(({ summary }) => summary.includes(second.no))!.id })
  await send('POST /sales/payment/undo', { no: second.no })
  // 400 and 500 are both open, as the second receipt is gone from the bills even though its
  // voucher had been deleted first.
  expect(await customer.standing()).toMatchObject({ due: 900 })
  // Nothing of the receipt is left: the 400 that it had settled count as before it, the 500 were typed and never booked.
  expect(await balance('1122')).toBe(owed + 400)
})

test('the receivable whose received amount is too high names the receipt to take back, also without a customer', async () => {
  const bill = { id: 0, customer: '路过的客人', amount: '3000', received: '', order_no: '' }
  const blank = { invoice_no: '', bill_date: '', due_date: '' }
  const { id } = await send('POST /ar/save', { ...bill, ...blank })
  await send('POST /ar/receive', { id, amount: '3000' })
  const [receipt] = await send('GET /ar/receipts', undefined, `?id=${id}`)
  // Lowering the received amount by hand would contradict the receipt that stands behind it, so
  // the refusal has to name that receipt.
  const less = { id, was: { received: 3000 }, now: { received: 300 } }
  expect((await attempt('POST /ar/save', less)).msg).toContain(`撤销 ${receipt!.no}`)
  await send('POST /sales/payment/undo', { no: receipt!.no })
  expect((await send('GET /ar/list')).list.find((each) => each.id === id)).toMatchObject({ bal: 3000 })
})

test('what was billed and paid under a name alone belongs to the customer who gets a record of that name', async () => {
  const texts = { order_no: '', invoice_no: '', bill_date: dayText(-90), due_date: dayText(-60) }
  const name = '宏达（苏州）五金'
  const { id } = await send('POST /ar/save', {
    id: 0,
    customer: name,
    amount: '30000',
    received: '',
    ...texts,
  })
  await send('POST /ar/receive', { id, amount: '1000' })
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 35_000 }
  // The record's name differs from the bill's in the width of its brackets and in a space, and
  // must still be taken for the same customer.
  const { id: party } = await send('POST /bizdata/customer/save', { ...blank, n: '宏达(苏州) 五金' })
  expect(await CUSTOMERS.get(reading, party)).toMatchObject({ realDue: 29_000, back: 1000 })
  // Exactly what is due, so it goes through without `confirmed`.
  const payment = { party, amount: 29_000, way: '现金', at: '', note: '' }
  expect(await send('POST /sales/payment/save', payment)).toMatchObject({ due: 0 })
  // The 1000 that was paid before the record existed now counts among this customer's payments.
  expect(await PAYMENTS.all(reading, { of: party })).toMatchObject([{ amount: 1000 }, { advance: 0 }])

  // Later bills find the customer, however the list writes the name.
  await send('POST /ar/save', { id: 0, customer: '宏达（苏州）五金 ', amount: '50', received: '', ...texts })
  expect((await CUSTOMERS.get(reading, party))!.realDue).toBe(50)
})

test('the limit holds across orders that nobody has billed yet, 0 lifts it, and a paused customer is told of', async () => {
  const blank = { type: '', contact: '王', ph: '139', addr: '', term: '', note: '', credit: 10_000 }
  const { id } = await send('POST /bizdata/customer/save', { ...blank, n: '北岸五金' })
  const line = { product_code: '', product_name: '支架', unit: '件', qty: 900, price: 10 }
  const texts = { customer_name: '', order_date: '', deliver_date: '' }
  // The order wants the bare number, so the two characters before it in the customer's id are cut
  // off.
  const order = { customer_id: Number(id.slice(2)), ...texts, items: [line] }
  const { order_no } = await send('POST /so/save', order)
  // Who types its bill before the delivery doesn't make it count twice.
  const bill = { id: 0, customer: '北岸五金', amount: '9000', received: '', order_no }
  await send('POST /ar/save', { ...bill, invoice_no: '', bill_date: '', due_date: '' })
  // Two orders of 900 × 10 make 18000, which passes the limit of 10000. Had the typed bill counted
  // beside its order, the question would name 27000.
  expect(await send('POST /so/save', order)).toHaveProperty('question', expect.stringContaining('18,000'))
  const goods = { sku: `${order_no}-1`, whId: 'WH-02', loc: '', qtyN: 900, qty: '900 件' }
  const fresh = { name: '支架', unit: '件', cat: '成品' }
  // The goods have to be on the shelf before the shipment can take them.
  await app.database.change(({ sql }) =>
    stockShelf({ sql, session }, [{ sku: goods.sku, wh: goods.whId, qty: 900, fresh }]),
  )
  const shipment = { ...goods, party: id, order: order_no, amount: 9000, carrier: '', st: '已发货' }
  expect(await send('POST /sales/shipment/save', shipment)).toMatchObject({ left: 0 })
  const was = { credit: 10_000, ph: '139' }
  await send('POST /bizdata/customer/save', { id, was, now: { credit: 0, ph: '' } })
  // A correction touches only the fields it names: the phone is emptied, the contact stays.
  expect(await CUSTOMERS.get(reading, id)).toMatchObject({ credit: 0, phone: '', contact: '王' })
  expect(await send('POST /so/save', order)).not.toHaveProperty('question')

  // Whoever sells to a customer that was given up is told so.
  await send('POST /bizdata/customer/save', { id, was: { st: '合作中' }, now: { st: '暂停' } })
  const question = '客户「北岸五金」已暂停合作\n\n是否继续？'
  expect(await send('POST /so/save', order)).toMatchObject({ question })
  // The question doesn't forbid the sale. Once confirmed, the order is saved and its detail goes
  // on showing the warning.
  const { id: meant } = await send('POST /so/save', { ...order, confirmed: true })
  expect(await send('GET /so/detail', undefined, `?id=${meant}`)).toMatchObject({
    stopped: '客户「北岸五金」已暂停合作',
  })
})

test('an invoice is proposed for what is left of its order, and asks before it passes that', async () => {
  const customer = await newCustomer()
  const line = { product_code: '', product_name: '支架', unit: '件', qty: 113, price: 10 }
  const texts = { customer_name: '', order_date: '', deliver_date: '' }
  const order = { customer_id: Number(customer.id.slice(2)), ...texts, items: [line] }
  const { order_no } = await send('POST /so/save', order)
  const left = async () =>
    (await send('GET /sales/customer-orders', undefined, `?id=${customer.id}`))[0]!.uninvoiced
  expect(await left()).toBe(1130)
  const request = { party: customer.id, order: order_no, taxRate: 13, title: '' }
  // `amt` is without tax: 1130 and 13% come to 1276.90, more than the order's 1130. In the next
  // request 1000 and 130 meet it exactly, so nothing is asked.
  expect(await send('POST /sales/invoice/save', { ...request, amt: 1130 })).toHaveProperty('question')
  expect(await send('POST /sales/invoice/save', { ...request, amt: 1000 })).toMatchObject({ total: 1130 })
  expect(await left()).toBe(0)

  // The stock knows in what the goods are counted. Of 0.57 yuan, half a fen can't be invoiced.
  const fresh = { name: '垫片', unit: '盒', cat: '成品' }
  await app.database.change(({ sql }) =>
    stockShelf({ sql, session }, [{ sku: 'F', wh: 'WH-02', qty: 1, fresh }]),
  )
  const washers = { ...line, product_name: '垫片', unit: '', qty: 57, price: 0.01 }
  const { id, order_no: small } = await send('POST /so/save', { ...order, items: [washers] })
  expect((await send('GET /so/detail', undefined, `?id=${id}`)).items).toMatchObject([{ unit: '盒' }])
  // 0.50 and 13% are 0.565, half a fen short of 57 × 0.01, and that must not stay open as a
  // remainder.
  await send('POST /sales/invoice/save', { ...request, order: small, amt: 0.5 })
  expect(await left()).toBe(0)
})

test('a bill lists what it was paid with, and not what another one was', async () => {
  const customer = await newCustomer()
  const [first, second] = [await customer.bill(300), await customer.bill(200)]
  await send('POST /ar/receive', { id: first, amount: '300' })
  const listed = async (id: number) =>
    (await send('GET /ar/receipts', undefined, `?id=${id}`)).map(({ amount }) => amount)
  expect([await listed(first), await listed(second)]).toEqual([[300], []])
  // The first bill is already settled, so the 150 goes to the second, and neither list may show
  // the other's payment.
  await customer.pay(150)
  expect([await listed(first), await listed(second)]).toEqual([[300], [150]])
})
