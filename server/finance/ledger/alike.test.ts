/** Whoever can't read vouchers learns nothing of them, and the accountant finds what they have entered twice. */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { PURCHASES } from '../../purchasing/orders/orders'

/**
 * Two companies in one shared app each get a hand-typed voucher and then a business record of the
 * same amount, entered by someone with few rights. The answer to that person must simply succeed,
 * while the accountant's side finds the pair and settles it as the same or as different. `keep`
 * adds expected movements per account, debits positive and credits negative, and `expectAlike`
 * holds the books against them, so each decision shows in the balances.
 */
const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

async function opened(company: number, perms: string[]) {
  const books = await openBooks(app, company)
  await books.inside(async ({ sql }) => {
    await sql`insert into roles (company, id, name, note, perms) values (${company}, 77, '岗位', '', ${JSON.stringify(perms)})`
    // Without the right to see prices, on top of a role that holds only the permissions given.
    await sql`update members set role_id = 77, see_price = 0 where company = ${company} and user_id = 2`
  })
  const token = await app.signIn('manager', company)
  const call = (key: string, body: object): Promise<any> =>
    app.call(key, { token, body: { ...body, twins: {} } })
  // Undefined as soon as the health list has no entry for double bookings, which is how both tests
  // see that a pair is settled.
  const check = async () =>
    (await books.get('/fin/health')).items.find(({ name }: { name: string }) => name === '重复登记')
  return { ...books, call, check }
}

test('a storekeeper takes in goods whose debt the accountant has written down', async () => {
  const { post, get, voucher, call, check, inside, months, ...books } = await opened(820, ['wms.edit'])
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 43.17 }))
  const steel = await books.supplier('金桥钢材')
  // The amount is chosen to equal the later receipt: 100 sheets at 43.17 are 4317.
  await voucher('1403', '2202', 4317, '金桥钢材 材料（保密）')
  const order = {
    supplier_id: steel,
    expect_date: dayText(),
    wh: 'WH-02',
    items: [{ sku, qty: 100, price: 43.17 }],
  }
  const { id, waits } = await post('/pur/order/save', order)
  if (waits) await post('/pur/order/status', { id, status: 1 })
  const line = (await inside((change) => PURCHASES.all(change))).find(({ oid }) => oid === id)!
  const arrival = { iid: line.iid, total: 100, good: 100, why: '其他', wh: 'WH-02', loc: '' }
  expect(await call('POST /pur/receipt/create', arrival)).toMatchObject({ ok: true })
  // Both entries still count at this point: 4317 typed by hand and 4317 from the receipt make
  // 8634.
  books.keep(months[0], { 1403: 8634, 2202: -8634 })
  await books.expectAlike()

  expect(await check()).toMatchObject({ state: 'part', action: 'alikeVouchers' })
  const [pair] = await get('/fin/alike')
  // The array must have exactly two entries; the empty object accepts whatever the second one
  // holds.
  expect(pair).toMatchObject({
    amount: 4317,
    givesWay: true,
    entries: [{ summary: '金桥钢材 材料（保密）' }, {}],
  })
  await post('/fin/alike/decide', { id: pair.id, same: true })
  // Calling the two the same takes one of them out again, which leaves 4317 on each account.
  books.keep(months[0], { 1403: -4317, 2202: 4317 })
  await books.expectAlike()
  expect(await check()).toBeUndefined()
})

test('a salesperson enters a payment of the same amount as a loan, and reverses nothing', async () => {
  const { post, get, voucher, call, check, months, ...books } = await opened(821, ['crm.edit', 'erp.edit'])
  await voucher('1002', '2241', 5000, '收到股东借款（保密）')
  const party = await books.customer('北岸机械')
  const payment = { party, amount: 5000, way: '银行转账', at: '', note: '', confirmed: true }
  expect(await call('POST /sales/payment/save', payment)).toMatchObject({ ok: true })
  const [pair] = await get('/fin/alike')
  await post('/fin/alike/decide', { id: pair.id, same: false })
  expect(await check()).toBeUndefined()
  // Judged different, both stay: the bank account gets 5000 twice, against the loan and against
  // the customer's payment.
  books.keep(months[0], { 1002: 10_000, 2241: -5000, 2203: -5000 })
  await books.expectAlike()

  // Nor do they read what the accountant has typed on a bill.
  const bill = { id: 0, customer: '北岸机械', amount: '900', received: '700', order_no: '', invoice_no: '' }
  // The bill already has 700 as received, the same sum that the salesperson enters next for this
  // customer.
  await post('/ar/save', { ...bill, bill_date: dayText(), due_date: '' })
  expect(await call('POST /sales/payment/save', { ...payment, amount: 700 })).toMatchObject({ ok: true })
})
