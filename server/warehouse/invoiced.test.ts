import { expect, test } from 'vitest'
import { shareTestApp } from '../testing/app'
import { openBooks } from '../testing/hand-kept'
import { material } from '../testing/materials'
import { noteInvoice, openDeliveries } from './invoiced'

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
  const dearer = await named(second!.id, 44_000, 4000)
  expect(dearer).toEqual({ corrections: new Map([[sku, new Map([[second!.id, 4000]])]]), rest: 0 })
  await named(third!.id, 20_000, 0)
  expect(await owed()).toEqual([20_000, 40_000])
})
