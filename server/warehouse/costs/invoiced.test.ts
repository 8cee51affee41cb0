/*
 * Checks that an invoice, and whatever is put right after it, leaves the same debts and stock
 * values as if all had been entered rightly at once. The first test calls `noteInvoice` directly
 * and watches what `openDeliveries` still lists. The others go through the app's own requests. Two
 * of them play one story twice, with and without a mistake, and compare how the books end, while
 * the last compares with fixed sums.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { PURCHASES } from '../../purchasing/orders/orders'
import { noteInvoice, openDeliveries } from './invoiced'
import { valueOf } from './values'

const app = await shareTestApp()
// Each later run goes back to real time before it opens its books, so this covers what the last
// one leaves behind.
afterAll(() => void vi.useRealTimers())

test('an invoice that names its delivery leaves the others open, also where it is dearer or for a part', async () => {
  const { post, inside, buy, supplier } = await openBooks(app, 8820)
  const { sku } = await post('/mat/save', material({ name: '木料', price: 20 }))
  const vid = await supplier('北林')
  for (const qty of [10, 20, 30]) await buy(vid, sku, qty, 20, 'WH-01')
  // In cents, read anew at each call. A delivery with nothing left to invoice drops out of this
  // list, as only those with `owed` other than 0 are found.
  const owed = () => inside(async (change) => (await openDeliveries(change)).map((each) => each.owed))
  expect(await owed()).toEqual([20_000, 40_000, 60_000])
  const [, second, third] = await inside(openDeliveries)
  const named = (doc: number, bought: number, cents: number) =>
    inside((change) => noteInvoice(change, { voucher: 7, docs: [doc], bought, cents }))
  // The delivery is owed 40,000, so 4,000 of the 44,000 finds no place. Had it been taken off as
  // well, `owed` would be -4,000 and the delivery would still be listed.
  const dearer = await named(second!.id, 44_000, 4000)
  expect(dearer).toEqual(new Map([[sku, new Map([[second!.id, 4000]])]]))
  await named(third!.id, 20_000, 0)
  // The second is gone, and the third keeps 60,000 - 20,000. The first was never named, though it
  // is the oldest.
  expect(await owed()).toEqual([20_000, 40_000])
})

/**
 * An invoice is for wood at ¥20 and steel at ¥30. One company has ordered the wood at ¥200, and corrects that after it, while others take
 * the wood back and enter it anew, or do so with the invoice.
 */
const WAYS = [
  'use price',
  'use price delete book',
  'use delete book price',
  'price undo enter',
  'undo price enter',
  'undo price enter delete book',
  'undo delete price enter book',
  'undo enter price',
]
/**
 * Raised before each run, so that none finds the papers of another in the database they share.
 */
let company = 8822
test.each(WAYS)('a price is put right after its invoice has told it: %s', async (way) => {
  const ends = []
  // The first round is the measure: its price is right from the start, and its `price` step does
  // nothing.
  for (const price of [20, 200]) {
    vi.useRealTimers()
    const books = await openBooks(app, ++company)
    const { post, get, inside, buy, months } = books
    const vid = await books.supplier('北林')
    const goods: string[] = []
    for (const [name, each] of [
      ['木料', price],
      ['钢板', 30],
    ] as const) {
      const { sku } = await post('/mat/save', material({ name, price: 20 }))
      goods.push(sku)
      await buy(vid, sku, 10, each, 'WH-01')
    }
    const [sku] = goods
    const { iid } = (await inside((change) => PURCHASES.all(change))).find((line) => line.sku === sku)!
    const docs = (await inside(openDeliveries)).map(({ id }) => id)
    // With tax that is 500: 10 at 20 and 10 at 30. Where the wood was ordered at 200, the two
    // deliveries come to 2,300 instead.
    const { vno } = await books.invoice('20000001', '北林', 442.48, 57.52, () => `goods ${docs.join(' ')}`)
    const steps: Record<string, () => Promise<unknown>> = {
      use: () => post('/wms/doc/book', { kind: '出库', sku, qty: 4, wh: 'WH-01', loc: '', rel: '', by: '' }),
      price: async () =>
        price !== 20 && post('/pur/order/price', { iid, was: { price }, now: { price: 20 } }),
      // No way that takes the wood back has used any before, so the paper found here is its
      // receipt.
      async undo() {
        const { list } = await get(`/wms/docs?sku=${sku}`)
        await post('/wms/doc/undo', { id: list[0].id })
      },
      enter: () =>
        post('/pur/receipt/create', { iid, total: 10, good: 10, why: '其他', wh: 'WH-01', loc: '' }),
      async delete() {
        const { list } = await get(`/fin/voucher/list?period=${months[0]}`)
        await post('/fin/voucher/del', { id: list.find((each: { vno: string }) => each.vno === vno).id })
      },
      // Takes the deliveries that are offered now, not `docs`: once the wood is entered anew, its
      // receipt is another paper.
      async book() {
        const [{ id, deliveries }] = (await get('/fin/invoice/to-book')).list
        const keys = deliveries.map(({ key }: { key: string }) => key)
        await post('/fin/invoice/to-voucher', { ids: [id], uses: { [id]: `goods ${keys.join(' ')}` } })
      },
    }
    for (const step of way.split(' ')) await steps[step]!()
    const { list } = await get(`/fin/trial?period=${months[0]}`)
    const worth = []
    // The steel counts, too, though nobody corrects it. Shared by the mistyped price, the wood
    // would bear 2,000 parts of 2,300 of the invoice and the steel 300; by the right one, 200 and
    // 300 of 500.
    for (const each of goods) worth.push((await inside((change) => valueOf(change, each))).cents)
    ends.push({ worth, trial: list.map(({ code, end }: { code: string; end: number }) => [code, end]) })
  }
  expect(ends[1]).toEqual(ends[0])
})

test('what was used since bears the price of an invoice once, where its goods are taken back and entered anew', async () => {
  const ends = []
  for (const isWrong of [false, true]) {
    vi.useRealTimers()
    const { post, postAnew, inside, buy, supplier, invoice } = await openBooks(app, ++company)
    const vid = await supplier('北林')
    const { sku } = await post('/mat/save', material({ name: '木料', price: 20 }))
    await buy(vid, sku, 100, 10, 'WH-01')
    await buy(vid, sku, isWrong ? 60 : 50, 20, 'WH-01')
    const [, { id }] = (await inside(openDeliveries)) as [unknown, { id: number }]
    // Tax included it tells 1,500 for 50 pieces ordered at 1,000. Without tax, 150 pieces then
    // cost 1,000 + 1,327.43, so the 30 used below bear 465.49. With 60 typed, they bear only
    // 436.39 at first.
    await invoice('30000001', '北林', 1327.43, 172.57, () => `goods ${id}`)
    await post('/wms/doc/book', { kind: '出库', sku, qty: 30, wh: 'WH-01', loc: '', rel: '', by: '' })
    if (isWrong) {
      await post('/wms/doc/undo', { id })
      await buy(vid, sku, 50, 20, 'WH-01', postAnew)
    }
    ends.push(await inside((change) => valueOf(change, sku)))
  }
  expect(ends[1]).toEqual(ends[0])
})

test.each([6, 4, 50])('a return of 5 that was typed as %s is put right after its invoice', async (typed) => {
  vi.useRealTimers()
  const { post, postAnew, get, inside, buy, supplier, invoice, months } = await openBooks(app, ++company)
  const { sku } = await post('/mat/save', material({ name: '木料', price: 10 }))
  await buy(await supplier('北林'), sku, 100, 10, 'WH-01')
  const { no: order } = (await inside((change) => PURCHASES.all(change)))[0]!
  const back = { kind: '出库', sku, wh: 'WH-01', loc: '', rel: '退货', by: '', order }
  await post('/wms/doc/book', { ...back, qty: typed })
  const docs = (await inside(openDeliveries)).map(({ id }) => id)
  // The 950 is for 100 less 5 at 10. The papers say 940, 960 or 500 by then, so the invoice never
  // agrees with what was typed.
  await invoice('40000001', '北林', 840.71, 109.29, () => `goods ${docs.join(' ')}`, 'owed')
  // The older paper is the delivery, so the second is the return, which is open as well because
  // its `owed` is below 0.
  await post('/wms/doc/undo', { id: docs[1] })
  await postAnew('/wms/doc/book', { ...back, qty: 5 })
  const { list } = await get(`/fin/trial?period=${months[0]}`)
  const owed = list.find(({ code }: { code: string }) => code === '2202').end
  // The supplier is owed the 950 with tax, while the stock holds the 95 pieces at 840.71 without
  // it.
  expect([owed, await inside((change) => valueOf(change, sku))]).toMatchObject([
    950,
    { qty: 95, cents: 84_071 },
  ])
})
