/** A mistyped quantity is put right where it stands, and everything is as if it had been typed so at once. */
import { afterAll, expect, test, vi } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { on, openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { valueOf } from '../costs/values'

const app = await shareTestApp()
// openStore resets the clock only when the next store opens, so what the last one set is undone
// here.
afterAll(() => void vi.useRealTimers())

/** An order of goods at that price, of which so many are entered as arrived, and later put right. */
async function openStore(company: number) {
  // A store opened earlier may have set another date with `on`, so each starts from the real clock
  // again.
  vi.useRealTimers()
  const books = await openBooks(app, company)
  const { post, get } = books
  const vendor = await books.supplier('立方元件')
  const { sku } = await post('/mat/save', material({ name: '端子', price: 10 }))
  // Saving an order doesn't tell the key of its line, so that is looked up before anything can
  // arrive. What comes back are two functions bound to this one order.
  async function order(qty: number, price: number) {
    const items = [{ sku, qty, price }]
    const { id } = await post('/pur/order/save', { supplier_id: vendor, expect_date: '', wh: 'WH-01', items })
    // Read anew at each call, so `got` is what the order says after a correction and not what it
    // said at first.
    const line = async () => (await get(`/lists/window?list=purchases&of=${id}`)).rows[0]
    const { iid } = await line()
    // All that arrive are good, so `total` and `good` are one number and nothing is rejected on
    // the way.
    const arrive = (total: number) =>
      post('/pur/receipt/create', { iid, total, good: total, why: '—', wh: 'WH-01', loc: '' })
    return { line, arrive }
  }
  /** 0 takes it back. */
  const right = async (was: number, qty: number) => {
    // A paper is found by its quantity alone, and the first that can be undone is taken. Within
    // one store, the quantity to be put right must therefore belong to no other such paper.
    const { list } = await get(`/wms/docs?sku=${sku}`)
    return post('/wms/doc/undo', {
      id: list.find((each: any) => each.qty === was && each.undoable).id,
      qty: qty || undefined,
    })
  }
  // With '入库' as its kind this brings goods in instead, by hand and without an order.
  const use = (qty: number, kind = '出库') =>
    post('/wms/doc/book', { kind, sku, qty, wh: 'WH-01', loc: '', rel: '', by: '' })
  const trial = async () => {
    const { list } = await get(`/fin/trial?period=${books.months[0]}`)
    return Object.fromEntries(list.map(({ code, end }: any) => [code, end]))
  }
  // This throws where the goods have no row in the list, so ask only once some have arrived.
  const held = async () => (await get('/stock/list')).list.find((row: any) => row.sku === sku).qty
  return { ...books, sku, order, right, use, trial, held }
}

test('1,000 typed for 900, of which 800 are used: 900 are owed, and no others are awaited', async () => {
  const { order, right, use, trial, held } = await openStore(8961)
  const { line, arrive } = await order(1000, 0.32)
  await arrive(1000)
  await use(800)
  // 800 of the 1,000 are gone. Making it 700 would take 300 out of the store, where only 200 are
  // left, so it is refused and the 1,000 still stand for the next step.
  await expect(right(1000, 700)).rejects.toThrow('只剩 200')
  await right(1000, 900)
  // 900 − 800 = 100 are left, and 900 × 0.32 = 288 are owed.
  expect([await held(), (await trial())['2202'], (await line()).got]).toEqual([100, 288, 900])
  // It may be put right again, also upwards.
  await right(900, 950)
  // 50 more than before: 950 − 800 = 150 are left, and 950 × 0.32 = 304 are owed.
  expect([await held(), (await trial())['2202'], (await line()).got]).toEqual([150, 304, 950])
})

test('whoever has used the goods bears what they cost by the right quantity', async () => {
  const costs = []
  // 100 is right and serves as the yardstick; 120 is too many and 80 too few. Each run has a
  // company of its own, numbered by what was typed, so none sees the stock of another.
  for (const typed of [100, 120, 80]) {
    const { sku, order, right, post, get, customer, held } = await openStore(8962 + typed)
    await (await order(100, 10)).arrive(100)
    await (await order(120, 30)).arrive(typed)
    const items = [{ product_code: 'G', product_name: '钢化玻璃', unit: '件', qty: 90, price: 75 }]
    const customer_id = Number((await customer('甲客')).slice(2))
    const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
    const { order_no } = await post('/so/save', { ...head, items, confirmed: true })
    const plan = { order: order_no, rt: '', qty: 90, unit: '件', machine: '', team: '', plan: '', due: '' }
    const { no } = await post('/prod/wo/save', plan)
    await post('/prod/wo/pick', { no, sku, wh: 'WH-01', qty: 100, by: '' })
    // By now the work order has its 100 pieces at a price that rests on the wrong quantity, so the
    // correction has to reach a cost that is already booked.
    if (typed !== 100) await right(typed, 100)
    costs.push([(await get(`/prod/wo/cost?no=${no}`)).cost, await held()])
  }
  // By the right quantity, 200 pieces cost 100 × 10 + 100 × 30 = 4,000, or 20 each on average, so
  // the 100 that were picked cost 2,000 and 100 are left. An average left at 120 would be 4,600 /
  // 220, about 20.91.
  expect(costs).toEqual([
    [2000, 100],
    [2000, 100],
    [2000, 100],
  ])
})

test('an invoice that has told the true price of the goods that came is for these alone', async () => {
  const ends = []
  for (const typed of [100, 120, 80]) {
    const { sku, order, right, use, trial, inside, invoice, ...books } = await openStore(8964 + typed)
    await (await order(50, 11.3)).arrive(50)
    await (await order(120, 11.3)).arrive(typed)
    const both = (proposed: string[]) => proposed.find((key) => key.startsWith('goods'))!
    // 1,500 and 195 make 1,695, which is 150 × 11.3: the invoice counts both deliveries at their
    // right quantities, though the second may still stand at 120 or 80.
    await invoice('20000001', '立方元件', 1500, 195, both, 'owed')
    await use(60)
    // Only after the invoice and the use, so both what is owed and what the 60 cost must be worked
    // out again.
    if (typed !== 100) await right(typed, 100)
    const { cents } = await inside((change) => valueOf(change, sku))
    const { causes } = await books.get('/fin/stock/gap')
    ends.push([(await trial())['2202'], cents, causes])
  }
  // 150 − 60 = 90 pieces at 1,500 / 150 = 10 each are 900, here in cents. The causes have no fixed
  // value; they need only be the same in all three runs.
  expect(ends[0]!.slice(0, 2)).toEqual([1695, 90_000])
  expect(ends[1]).toEqual(ends[0])
  expect(ends[2]).toEqual(ends[0])
})

test('the same where the delivery is taken back whole and entered anew', async () => {
  const ends = []
  for (const typed of [100, 120, 80]) {
    const { sku, order, right, trial, inside, invoice, get } = await openStore(9500 + typed)
    const { arrive, line } = await order(120, 11.3)
    await arrive(typed)
    const asOne = (proposed: string[]) => proposed.find((key) => key.startsWith('goods'))!
    await invoice('20000001', '立方元件', 1000, 130, asOne, 'owed')
    if (typed !== 100) {
      // The invoice is there already when its delivery is taken back, and has to end up with the
      // one that is entered next on the same order line.
      await right(typed, 0)
      await arrive(100)
    }
    const { cents } = await inside((change) => valueOf(change, sku))
    const { causes } = await get('/fin/stock/gap')
    ends.push([(await trial())['2202'], cents, causes, (await line()).got])
  }
  // 100 × 11.3 = 1,130 are owed, and the 100 pieces are worth the 1,000 of the invoice without its
  // 130, in cents.
  expect(ends[0]!.slice(0, 2)).toEqual([1130, 100_000])
  expect(ends[1]).toEqual(ends[0])
  expect(ends[2]).toEqual(ends[0])
})

test('what had left and is entered anew costs what it did then, and what left since costs as much as without the mistake', async () => {
  const ends = []
  // 40 is what really left. The other run types 50, and replaces that paper only after dearer
  // goods have come and some more have left.
  for (const typed of [40, 50]) {
    const { sku, order, right, use, trial, inside, postAnew, get } = await openStore(9700 + typed)
    await (await order(100, 10)).arrive(100)
    await use(typed)
    await (await order(100, 30)).arrive(100)
    await use(10)
    if (typed !== 40) {
      // Between the first use and now, 100 pieces at 30 have come. The 40 left when all cost 10,
      // so they must cost 400 again and not a share of the later average. The 10 that left since
      // then cost 225 by 3,600 / 160 each, where the mistake would have made it 3,500 / 150.
      await right(typed, 0)
      await postAnew('/wms/doc/book', { kind: '出库', sku, qty: 40, wh: 'WH-01', loc: '', rel: '', by: '' })
    }
    const { cents } = await inside((change) => valueOf(change, sku))
    const { causes } = await get('/fin/stock/gap')
    ends.push([await trial(), cents, causes])
  }
  // The whole trial balance is compared, so a difference that was merely moved to another account
  // fails too.
  expect(ends[1]).toEqual(ends[0])
})

test('what is entered anew and came only later costs what it did', async () => {
  const { sku, order, right, use, inside, postAnew, post, buy, supplier } = await openStore(9790)
  await (await order(100, 10)).arrive(100)
  await use(40)
  // The other material has no price of its own and arrives after the use that is taken back below.
  // At the time of that paper there was none of it, so its cost can't be found there.
  const { sku: other } = await post('/mat/save', material({ name: '导轨', price: 0 }))
  await buy(await supplier('导轨厂'), other, 50, 30, 'WH-01')
  await (await order(100, 20)).arrive(100)
  await right(40, 0)
  await postAnew('/wms/doc/book', {
    kind: '出库',
    sku: other,
    qty: 20,
    wh: 'WH-01',
    loc: '',
    rel: '',
    by: '',
  })
  // 50 − 20 = 30 are left at 30 each, so the 20 went out at what they had cost.
  expect(await inside((change) => valueOf(change, other))).toMatchObject({ qty: 30, cents: 90_000 })
  // The 40 are back at their old 10: 100 × 10 + 100 × 20 = 3,000 for 200 pieces.
  expect(await inside((change) => valueOf(change, sku))).toMatchObject({ qty: 200, cents: 300_000 })
})

test('goods that were counted since stay as many, and what the count had missed follows', async () => {
  const ends = []
  for (const typed of [100, 500, 90]) {
    const { sku, order, right, use, trial, inside, post, get, held } = await openStore(9900 + typed)
    await (await order(500, 10)).arrive(typed)
    await use(60)
    // After the use, the books say 40, 440 or 30, while 35 are there. The count thus books 5 or
    // 405 missing, or 5 too many.
    const lines = [{ sku, sys: await held(), real: 35 }]
    const { count } = await post('/wms/count/submit', { wh: 'WH-01', by: '', lines })
    await post('/wms/count/approve', { no: count.no })
    await (await order(100, 30)).arrive(100)
    await use(5)
    // The count has settled how many there are, so this must leave the quantity alone and change
    // the count's difference instead: 5 missing in each run.
    if (typed !== 100) await right(typed, 100)
    const { cents } = await inside((change) => valueOf(change, sku))
    const { causes } = await get('/fin/stock/gap')
    ends.push([await held(), await trial(), cents, causes])
  }
  expect(ends[1]).toEqual(ends[0])
  expect(ends[2]).toEqual(ends[0])
})

test.each(['盘点单', '入库单'])(
  'what a company has brought along is told by a %s ten times too high',
  async (way) => {
    const ends = []
    // The first run is right, the second ten times too high and the third ten times too low.
    for (const [at, first] of [100, 1000, 10].entries()) {
      // The first character of the paper's name keeps the companies of the two ways apart.
      const { sku, order, use, post, get, held, inside, trial, months } = await openStore(
        9100 + at + way.charCodeAt(0),
      )
      const count = async (real: number, isWrong: boolean) => {
        const sys = await held()
        const twins = { opening: isWrong ? 'same' : 'other' }
        const lines = [{ sku, sys, real }]
        const { count } = await post('/wms/count/submit', { wh: 'WH-01', by: '', lines, twins })
        await post('/wms/count/approve', { no: count.no })
      }
      await (way === '盘点单' ? count(first, false) : use(first, '入库'))
      // Some is used, and more has come.
      await (await order(100, 30)).arrive(100)
      await use(5)
      on(`${months[1]}-02`)
      // 100 + 100 − 5 = 195 are really there, where the books say 1,095 or 105. The answer 'same'
      // puts the difference down to the opening quantity, so it is no loss or gain.
      if (first !== 100) await count(195, true)
      // From then on, what lacks is a loss.
      await count(190, false)
      const { causes } = await get('/fin/stock/gap')
      ends.push([await held(), (await inside((change) => valueOf(change, sku))).cents, causes, await trial()])
    }
    expect(ends[1]).toEqual(ends[0])
    expect(ends[2]).toEqual(ends[0])
  },
)

/** Arrivals and uses at random. Of the arrivals, every other one is `mistyped`, and put right when goods lack, or later. */
async function play(company: number, seed: number, mistyped: boolean) {
  const { order, right, use, trial, held, inside, sku } = await openStore(company)
  let [last, stored] = [seed * 7919 + 13, 0]
  // The same seed gives the same row of numbers, from 0 to below `most`. The products stay under
  // 2^53, so they are exact.
  const below = (most: number) => (last = (last * 48_271) % 2_147_483_647) % most
  const wrong: [was: number, qty: number][] = []
  const correct = async () => {
    // The list is emptied before the first correction, so none is made twice.
    for (const each of wrong.splice(0)) await right(...each)
  }
  for (let at = 0; at < 14; at++) {
    // All four are drawn at every step, even where the goods are used and three of them are not
    // needed. Otherwise the draws that follow would shift.
    const [isUse, qty, price, more] = [!below(3), 10 + below(90), 5 + below(40), (1 + below(9)) / 100]
    if (isUse && stored > 20) {
      // `stored` counts the right quantities in both runs, so this draw is the same too. At most
      // half of them are used.
      const used = 1 + below(Math.floor(stored / 2))
      // One mistake may stand while goods leave, so that uses are also priced on wrong quantities.
      // It is put right first when the books hold too few for this use.
      if (wrong.length > 1 || (await held()) < used) await correct()
      await use(used)
      stored -= used
    } else {
      // No two are alike, so each is found by what was typed.
      const typed = mistyped && at % 2 ? qty + (at - 6) + more : qty
      // At odd steps the error runs from −5 to 7, plus some hundredths, so it is never nothing: 40
      // at step 3 with 0.04 becomes 37.04. With 10 as the least quantity, the result stays above
      // zero.
      await (await order(500, price)).arrive(typed)
      if (typed !== qty) wrong.push([typed, qty])
      stored += qty
    }
  }
  await correct()
  return [await held(), (await trial())['2202'], (await inside((change) => valueOf(change, sku)))?.cents]
}

test.each([1, 2, 3, 4, 5, 6])('what was mistyped at random leaves nothing behind: %i', async (seed) => {
  // No figures are fixed here: the run without mistakes, in a company of its own, is the
  // yardstick.
  expect(await play(9200 + seed, seed, true)).toEqual(await play(9300 + seed, seed, false))
})
