/*
 * Checks what invoices leave open of the deliveries, and what a tax booked by hand takes off the
 * worth of goods. Both tests buy goods in books of their own, let the invoice or voucher come, and
 * read the result back through `inside`. Money is in cents where deliveries are read, and in yuan
 * where the worth is.
 */
import { expect, test } from 'vitest'
import { shareTestApp } from '../testing/app'
import { openBooks } from '../testing/hand-kept'
import { material } from '../testing/materials'
import { noteInvoice, openDeliveries } from './invoiced'
import { valueOf } from './values'

const app = await shareTestApp()

test('an invoice that names its delivery leaves the others open, also where it is dearer or for a part', async () => {
  const { post, inside, buy, supplier } = await openBooks(app, 8820)
  const { sku } = await post('/mat/save', material({ name: '木料', price: 20 }))
  const vid = await supplier('北林')
  for (const qty of [10, 20, 30]) await buy(vid, sku, qty, 20, 'WH-01')
  const owed = () => inside(async (change) => (await openDeliveries(change)).map((each) => each.owed))
  expect(await owed()).toEqual([20_000, 40_000, 60_000])
  const [, second, third] = await inside(openDeliveries)
  const named = (doc: number, bought: number, cents: number) =>
    inside((change) => noteInvoice(change, { voucher: 7, docs: [doc], bought, cents }))
  // ¥440 is billed for a delivery of ¥400: the 4000 cents above it go to that delivery, which is
  // closed all the same.
  const dearer = await named(second!.id, 44_000, 4000)
  expect(dearer).toEqual({ corrections: new Map([[sku, new Map([[second!.id, 4000]])]]), rest: 0 })
  await named(third!.id, 20_000, 0)
  expect(await owed()).toEqual([20_000, 40_000])
})

test('a tax that is booked by hand is that of the deliveries whose rate it has', async () => {
  const { post, inside, buy, supplier, voucher } = await openBooks(app, 8821)
  const vid = await supplier('北林')
  const skus: string[] = []
  for (const name of ['钢板', '木料']) {
    const { sku } = await post('/mat/save', material({ name, price: 109 }))
    await buy(vid, sku, 10, 109, 'WH-01')
    skus.push(sku)
  }
  await buy(vid, skus[0]!, 10, 113, 'WH-01')
  const worth = () =>
    Promise.all(skus.map((sku) => inside(async (change) => (await valueOf(change, sku)).cents / 100)))
  // At 9% a delivery of ¥1,090 holds ¥90 of tax, so 180 fits the two of that rate and passes over
  // the one at 13%: 1090 + 1130 - 90 = 2130.
  await voucher('2221', '1403', 180, '进项税额 北林')
  expect(await worth()).toEqual([2130, 1000])
  await voucher('2221', '1403', 130, '进项税额 北林')
  expect(await worth()).toEqual([2000, 1000])
})
