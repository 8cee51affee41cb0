/*
 * Checks how stock batches are made, drawn on, moved between warehouses and hidden from those who
 * may not see prices, against one running app with its database. Requests go through the endpoints
 * as a signed-in caller, while some tests call `bookStock` inside a database change to set up
 * goods with or without a batch. Tests in the shared company each make their own material and read
 * it back through `held`, so batches of one don't show in another. Lists read for the whole
 * company still depend on what earlier tests left there; the last two tests therefore open a
 * company of their own.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../../api/times'
import type { Batch } from '../../../api/warehouse/batches'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { openBooks } from '../../testing/hand-kept'
import { material, newStore } from '../../testing/materials'
import { bookStock, type StockLine } from './stock'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())
const token = await app.signIn('admin', OTHER_COMPANY)
const receive = (body: object) => app.call('POST /inv/batch/in', { token, body })
// As from a form that was opened just now.
const seen = { newest: Number.MAX_SAFE_INTEGER }
const issue = (sku: string, qty: number) =>
  app.call('POST /inv/batch/out', { token, body: { sku, qty, seen } })
/**
 * The endpoint answers for the whole company, hence the filter. The order of the answer is kept,
 * and several tests compare it.
 */
const held = async (sku: string) =>
  (await app.call('GET /inv/batch', { token })).data!.list.filter((each) => each.sku === sku)

/**
 * The price of 7 is what a receipt gets when it names none. `min` comes back as `safe_qty` in the
 * alerts, and at 0 the material doesn't turn up among the short ones.
 */
async function newMaterial(name: string, min = 0) {
  const body = material({ name, min, price: 7, unit: '桶' })
  return (await app.call('POST /mat/save', { token, body })).data!.sku
}

test('an issue takes the oldest batches at their own prices, or nothing at all', async () => {
  const sku = await newMaterial('胶水')
  // Z comes in before A, so an issue sorted by batch number would fail here.
  await receive({ sku, qty: 0.1, price: 10, batch_no: 'Z' })
  await receive({ sku, qty: 0.2, price: 20, batch_no: 'A' })
  const { batch_no } = (await receive({ sku, qty: 5 })).data!
  // The stores hold 0.1 + 0.2 + 5 = 5.3. The total is compared before the first batch is touched,
  // so the next issue still finds all three whole.
  expect((await issue(sku, 5.301)).msg).toMatch('仅 5.3')
  // 0.1 × 10 + 0.2 × 20 + 1 × 7 = 12, and 12 / 1.3 rounds to 9.2308. The last batch gives only the
  // 1 that is still wanted.
  expect((await issue(sku, 1.3)).data).toEqual({
    cost: 12,
    avg_price: 9.2308,
    used: [
      { batch_no: 'Z', qty: 0.1, price: 10 },
      { batch_no: 'A', qty: 0.2, price: 20 },
      { batch_no, qty: 1, price: 7 },
    ],
  })
  expect(await held(sku)).toMatchObject([{ batch_no, qty: 4, amount: 28 }])
  // Without a keyword this reads the moves of the whole company, not of one material. The exact
  // lists below hold only while no earlier test in this company has moved a batch.
  const moves = async (kw = '') => {
    const { list } = (await app.call(`GET /inv/moves?kw=${encodeURIComponent(kw)}`, { token })).data!
    expect(list.map(({ unit }) => unit)).toEqual(list.map(() => '桶'))
    return list.map(({ qty }) => qty)
  }
  expect(await moves()).toEqual([-1, -0.2, -0.1, 5, 0.2, 0.1])
  // A batch that is used up is still found.
  expect(await moves('z')).toEqual([-0.1, 0.1])
})

test('what expires first is used first, whenever it was entered, and what has no date last', async () => {
  const sku = await newMaterial('酵母')
  // Entered in the reverse of the expected order. An empty date would sort before any other as
  // text, so the query has to put it last on purpose.
  const lots = [
    ['无期', ''],
    ['晚', dayText(60)],
    ['早', dayText(10)],
  ]
  for (const [batch_no, exp_date] of lots) await receive({ sku, qty: 1, batch_no, exp_date })
  const { used } = (await issue(sku, 3)).data!
  expect(used.map(({ batch_no }) => batch_no)).toEqual(['早', '晚', '无期'])
})

test('a faulty batch that a paper names leaves before the older ones', async () => {
  const sku = await newMaterial('油封')
  const session = { company: OTHER_COMPANY, user: 1, name: '岚峪' }
  // Books in a change of its own, past the endpoints. The session must name the same company as
  // `token`, or `held` wouldn't see the goods.
  const book = (line: StockLine, rel: string) =>
    app.database.change(({ sql }) => bookStock({ sql, session }, [line], { as: 'other', rel }))
  for (const batch_no of ['ZD-1', 'ZD-10', 'ZD-11'])
    await book({ sku, wh: 'WH-01', qty: 5, batch: { batch_no } }, '')
  // ZD-10 gives all its 5, and the 1 still missing comes from the oldest, ZD-1, which keeps 4. The
  // text also contains "ZD-1", but a digit follows it there, so that batch isn't taken as named.
  await book({ sku, wh: 'WH-01', qty: -6 }, '退回供应商：批次ZD-10召回')
  expect((await held(sku)).map(({ batch_no, qty }) => [batch_no, qty])).toEqual([
    ['ZD-1', 4],
    ['ZD-11', 5],
  ])
  // One that was entered by hand names no warehouse, and may lie in any.
  await receive({ sku, qty: 5, batch_no: 'SG-2' })
  await book({ sku, wh: 'WH-01', qty: -3 }, '退回供应商：SG-2')
  // SG-2 is the youngest, yet it gives the 3 because the paper names it: 5 - 3 = 2.
  expect((await held(sku)).map(({ qty }) => qty)).toEqual([4, 5, 2])
})

test('issues at the same time never take more than is there', async () => {
  const sku = await newMaterial('油墨')
  for (const qty of [2, 3]) await receive({ sku, qty })
  // All twelve start without waiting for each other. A refused one still resolves, with `ok`
  // false, so `Promise.all` doesn't reject; 2 + 3 pieces allow exactly five to succeed.
  const replies = await Promise.all(Array.from({ length: 12 }, () => issue(sku, 1)))
  expect(replies.filter(({ ok }) => ok)).toHaveLength(5)
  expect(await held(sku)).toEqual([])
})

test('the alerts name what is short and what expires within 30 days', async () => {
  const [short, enough] = [await newMaterial('光油', 5), await newMaterial('酒精', 1)]
  // One day on either side of both limits: expired yesterday, expires today, on the last day that
  // is reported, and a day after it.
  for (const days of [-1, 0, 30, 31]) await receive({ sku: short, qty: 1, exp_date: dayText(days) })
  await receive({ sku: enough, qty: 1 })
  const { low_stock, expiring } = (await app.call('GET /inv/alerts', { token })).data!
  // Four pieces lie there, but the expired one doesn't count, which leaves 3 against 5. The other
  // material holds just its minimum of 1 and so isn't short.
  expect(low_stock).toEqual([{ name: '光油', qty: 3, safe_qty: 5, unit: '桶' }])
  // The whole company is listed, so no other test may leave stock that expires within these days.
  // Today and day 30 both count, while what has expired already is left out.
  expect(expiring.map(({ exp_days }) => exp_days)).toEqual([0, 30])
  expect((await held(short)).map(({ expired }) => expired)).toEqual([true, false, false, false])
})

// Each case overrides one part of a receipt that is otherwise good: an unknown code, a day that
// the calendar doesn't have, and an expiry before the production date.
test.each([
  [{ sku: 'M001' }, '没有这种物料：M001'],
  [{ exp_date: '2026-02-30' }, '日期不正确'],
  [{ prod_date: '2026-03-01', exp_date: '2026-02-01' }, '有效期不能早于生产日期'],
])('a receipt with %j is refused', async (wrong, msg) => {
  expect(
    (await app.call('POST /inv/batch/in', { token: app.admin, body: { sku: 'P-001', qty: 1, ...wrong } }))
      .msg,
  ).toBe(msg)
})

test.each(['GET /inv/batch', 'GET /inv/alerts', 'GET /inv/moves', 'POST /inv/batch/out'])(
  '%s tells prices only to who may see them',
  async (key) => {
    // Field names are looked for in the whole answer as text, so nested ones such as those in
    // `used` are found too. For the issue endpoint each call really takes a piece.
    const answer = async (token: string) =>
      JSON.stringify((await app.call(key, { token, body: { sku: 'P-001', qty: 1 } })).data)
    expect(await answer(app.admin)).toMatch('price')
    // Shows that staff get real rows, as an empty answer would pass the next check for nothing.
    expect(await answer(app.staff)).toMatch('batch_no')
    expect(await answer(app.staff)).not.toMatch(/price|cost|amount/)
  },
)

test('of two transfers under way, each arrives with its own batches', async () => {
  const sku = await newMaterial('面漆')
  const stores = []
  for (const name of ['东仓', '西仓'])
    stores.push(
      (await app.call('POST /wms/warehouse/save', { token, body: newStore(name, '成品') })).data!.id,
    )
  const session = { company: OTHER_COMPANY, user: 1, name: '岚峪' }
  for (const batch_no of ['L1', 'L2'])
    await app.database.change(({ sql }) =>
      bookStock({ sql, session }, [{ sku, wh: 'WH-02', qty: 10, batch: { batch_no } }], {
        as: 'other',
        rel: '',
      }),
    )
  const sent = []
  // Each transfer takes 10, exactly one batch, so the first carries L1 and leaves L2 to the
  // second.
  for (const toWh of stores) {
    const body = { sku, fromWh: 'WH-02', toWh, qty: 10, toLoc: '', note: '' }
    sent.push((await app.call('POST /wms/move/send', { token, body })).data!.no)
  }
  const lots = async () => (await held(sku)).map(({ batch_no, wh }) => [batch_no, wh])
  // While goods are under way, the number of their transfer stands as the warehouse of the batch.
  expect(await lots()).toEqual([['L1', sent[0]], ['L2', sent[1]]]) // prettier-ignore
  for (const no of sent.toReversed()) await app.call('POST /wms/move/receive', { token, body: { no } })
  // The second transfer was received first. Had an arrival simply taken the oldest batch on its
  // way, L1 would now lie in the wrong store.
  expect(await lots()).toEqual([['L1', stores[0]], ['L2', stores[1]]]) // prettier-ignore
})

test('batches follow goods that go to another warehouse, in parts too, and stay the oldest there', async () => {
  const sku = await newMaterial('清漆')
  const store = newStore('成品二仓', '成品')
  const toWh = (await app.call('POST /wms/warehouse/save', { token, body: store })).data!.id
  const session = { company: OTHER_COMPANY, user: 1, name: '岚峪' }
  const book = (line: StockLine) =>
    app.database.change(({ sql }) => bookStock({ sql, session }, [line], { as: 'other', rel: '' }))
  // An older shelf has goods without a batch, so it would have room for others.
  await book({ sku, wh: 'WH-01', qty: 9 })
  await book({ sku, wh: 'WH-02', qty: 20, batch: { batch_no: 'L1' } })
  const lots = async () =>
    (await held(sku)).map(({ batch_no, qty, wh }) => `${batch_no} ${qty} ${wh === toWh ? '二仓' : wh}`)
  async function move(qty: number) {
    const transfer = { sku, fromWh: 'WH-02', toWh, qty, toLoc: '', note: '' }
    const { no } = (await app.call('POST /wms/move/send', { token, body: transfer })).data!
    await app.call('POST /wms/move/receive', { token, body: { no } })
  }
  await move(5)
  expect(await lots()).toEqual(['L1 15 WH-02', 'L1 5 二仓'])
  await book({ sku, wh: toWh, qty: 30, batch: { batch_no: 'L2' } })
  await move(15)
  // The 15 join the 5 that lie there already instead of making a further row, and the emptied row
  // in WH-02 is no longer listed.
  expect(await lots()).toEqual(['L1 20 二仓', 'L2 30 二仓'])
  // L1 gives its 20 first and L2 the other 5, since a moved part keeps the age of its batch.
  await book({ sku, wh: toWh, qty: -25 })
  expect(await lots()).toEqual(['L2 25 二仓'])
})

test('a receipt of finished goods for the own stores takes its batch with it when it is taken back', async () => {
  const { post, get } = await openCompany(app, 7163)
  const items = [{ product_code: 'MS', product_name: '面霜', unit: '瓶', qty: 20, price: 0 }]
  const own = { customer_id: 0, customer_name: '', own: true, order_date: '', deliver_date: '' }
  const { id: order_id } = await post('/so/save', { ...own, items })
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/finish', { wo_id, good_qty: 15, bad_qty: 0 })
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  // The company is new, so the list needs no filter: the 15 good pieces were its only batch.
  expect((await get('/inv/batch')).list).toEqual([])
})

test('after an arrival that never came, goods on their way to another store are of another batch', async () => {
  const books = await openBooks(app, 7164)
  const { post, get } = books
  const { sku } = await post('/mat/save', material({ name: '甘油', unit: '公斤' }))
  const { id: toWh } = await post('/wms/warehouse/save', newStore('二号仓', '原料'))
  const supplier = await books.supplier('油脂厂')
  for (const qty of [5, 50]) {
    await books.buy(supplier, sku, qty, 1, 'WH-01')
    await post('/inv/batch/in', { sku, qty, batch_no: `L${qty}` })
  }
  // Takes the second paper in the list, which is the purchase of 5, the earlier of the two.
  const [, mistake] = (await get('/wms/docs')).list
  // Has to come before the undo: the 2 leave while L5 is still the oldest batch, so its goods are
  // on their way when its arrival is taken back.
  const { no } = await post('/wms/move/send', { sku, fromWh: 'WH-01', toWh, qty: 2, toLoc: '', note: '' })
  await post('/wms/doc/undo', { id: mistake.id })
  const { list }: { list: Batch[] } = await get('/inv/batch')
  // 55 - 5 = 50 remain, all of L50: 48 in the store and the 2 under way, which can't belong to L5
  // any more.
  expect(list.map(({ batch_no, qty, wh }) => [batch_no, qty, wh])).toEqual([
    ['L50', 48, 'WH-01'],
    ['L50', 2, no],
  ])
})
