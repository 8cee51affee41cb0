/*
 * Follows purchases through the app's own requests, from order and approval to arrival, return and
 * giving up, and looks at stock, ledger, supplier totals and notices afterwards. `post` signs in
 * as the admin unless another token is given, while `order` buys as the manager. Records are read
 * directly through `within`, which has a company but no user. Several tests send the same request
 * twice at once to see that it takes effect only once. Where a test asks what is still to come, it
 * notes the figure beforehand and compares the difference.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { findCaller } from '../../base/caller'
import { SUPPLIERS } from '../suppliers'
import { linkedOrderCounts } from '../../sales/customers/trade'
import { COMPANY, shareTestApp } from '../../testing/app'
import { bookedFor } from '../../testing/books'
import { newSupplier } from '../../testing/materials'
import { MATERIALS } from '../../warehouse/masters/materials'
import { bookStock } from '../../warehouse/stock/stock'
import { stockAt } from '../../warehouse/stock/rows'
import { VENDORS } from '../../warehouse/masters/vendors'
import { goodsToCome } from '../goods-to-come'
import { PURCHASES, raisePurchase } from './orders'

const app = await shareTestApp()
const within = { sql: app.database.sql, session: { company: COMPANY } }
const post = (path: string, body: object, token = app.admin) => app.call(`POST ${path}`, { token, body })
const notices = async (token: string) =>
  (await app.call('GET /notice/list', { token })).data!.list.map(({ title }) => title)
const linesOf = (oid: number) => PURCHASES.all(within, { of: oid })

async function order(qty: number, price: number, token = app.manager) {
  const items = [{ sku: 'P-001', qty, price }]
  return post('/pur/order/save', { supplier_id: 'S-002', expect_date: '', wh: 'WH-03', items }, token)
}

test('a supplier of the archive is linked to the orders that bear its name', async () => {
  const session = (await findCaller(within.sql, `Bearer ${app.admin}`))!
  const linkedTo = await linkedOrderCounts({ ...within, session })
  const supplier = (await SUPPLIERS.get(within, 'S001'))!
  // Additions to a name, such as a branch or a city, don't hide the supplier. A name that is
  // nothing but a separator must match no order.
  const names = ['华林纸业·总部', '华林纸业 济南', '远山纸业', '·']
  expect(names.map((name) => linkedTo({ ...supplier, name }))).toEqual([1, 1, 0, 0])
})

test('an order above the limit waits for a manager, and is decided once', async () => {
  // 125 at 400 make 50,000, which passes without approval. One more makes 50,400 and has to wait.
  expect((await order(125, 400)).data).toMatchObject({ no: 'PO-3305', waits: false, due: dayText() })
  expect((await order(1, 0)).msg).toBe('请填写有效数量与单价')
  expect((await order(1, 1, app.staff)).status).toBe(403)
  const { id, waits } = (await order(126, 400)).data
  expect(waits).toBe(true)
  expect(await notices(app.admin)).toEqual(['📑 采购单待审批'])

  const arrival = {
    iid: (await linesOf(id))[0]!.iid,
    seen: { got: 0 },
    total: 1,
    good: 1,
    why: '—',
    wh: 'WH-01',
    loc: '',
  }
  expect((await post('/pur/receipt/create', arrival)).msg).toBe('该采购单状态为「待审批」，不可质检')
  // Leave to see prices doesn't include the right to decide, so the staff's request is still
  // refused.
  await post('/stock/perm/set', { user_id: 3, see_price: 1 })
  expect((await post('/pur/order/status', { id, status: 1 }, app.staff)).status).toBe(403)
  expect((await post('/pur/order/status', { id, status: 4, reason: ' ' })).msg).toBe('驳回必须填写原因')

  // Whoever decides in the next month buys in that one.
  const bought = async () => (await app.call('GET /pur/order/figures', { token: app.admin })).data!.month
  const [line] = await linesOf(id)
  await app.database.change(({ sql }) => PURCHASES.put({ ...within, sql }, { ...line!, at: dayText(-40) }))
  const before = await bought()
  const twice = await Promise.all([1, 1].map((status) => post('/pur/order/status', { id, status })))
  // One approval gets through, and the other finds the order already placed. Sorting puts
  // undefined, the missing message of the success, last.
  expect(twice.map(({ msg }) => msg).sort()).toEqual(['该采购单状态为「已下单」，不可审批', undefined])
  expect((await bought()) - before).toBe(50_400)
  // The supplier's total holds both orders of this test, each once: 50,000 placed at once and
  // 50,400 at its approval.
  expect(await VENDORS.get(within, 'S-002')).toMatchObject({ amt: 96_000 + 50_000 + 50_400, orders: 10 })
  expect((await notices(app.manager)).filter((title: string) => title.includes('采购单'))).toEqual([
    '✅ 采购单已审批',
  ])
})

test('the limit holds for all lines of an order together, and so does its rejection', async () => {
  // Each line is worth 30,000 and would pass alone. Together they make 60,000, above the limit.
  const lines = ['P-001', 'P-002'].map((sku) => ({ sku, mat: sku, unit: '卷', qty: 100, price: 300 }))
  const { id, waits } = await app.database.change(async ({ sql }) =>
    raisePurchase({ sql, session: (await findCaller(sql, `Bearer ${app.manager}`))! }, { lines }),
  )
  expect(waits).toBe(true)
  // The list is counted by order numbers, so the two lines of this order count as one.
  const numbers = new Set((await PURCHASES.all(within)).map(({ no }) => no))
  expect((await app.call('GET /lists/count?list=purchases', { token: app.admin })).data).toBe(numbers.size)
  await post('/pur/order/status', { id, status: 4, reason: '太贵' })
  expect((await linesOf(id)).map(({ st }) => st)).toEqual(['已驳回', '已驳回'])
})

test('an inspection stocks what is good once, and a concession stocks the rest once', async () => {
  const { id } = (await order(500, 10)).data
  const arrival = {
    iid: (await linesOf(id))[0]!.iid,
    seen: { got: 0 },
    total: 200,
    good: 179,
    why: '加工适性差',
    wh: 'WH-03',
    loc: '',
  }
  expect((await post('/pur/receipt/create', { ...arrival, good: -1 })).msg).toBe('合格数量不能为负')
  expect((await post('/pur/receipt/create', { ...arrival, why: '—' })).msg).toBe(
    '存在不合格品，请选择不合格原因',
  )

  // Both requests have seen `got` 0. The first makes it 200, so the second no longer stands and
  // brings no data.
  const twice = await Promise.all([arrival, arrival].map((body) => post('/pur/receipt/create', body)))
  expect(twice.flatMap(({ data }) => data ?? [])).toEqual([{ st: '部分到货', returnNo: 'RT-1100' }])
  // The goods lay nowhere in WH-03 before, hence the usual place A-05.
  expect(await stockAt(within, 'P-001', 'WH-03')).toMatchObject({ qty: 179, min: 40, loc: 'A-05' })
  expect(await notices(app.admin)).toContain('⚠ 来料不合格率偏高')
  // The warehouse reads the reason in the words of its own trade.
  const { data: papers } = await app.call('GET /wms/docs', { token: app.admin })
  const sentBack = papers!.list.filter(({ kind }: { kind: string }) => kind === '退货')
  expect(sentBack).toMatchObject([{ no: 'RT-1100', rel: `PO-${id} 质检不合格退货（加工适性差）` }])

  await Promise.all([1, 2].map(() => post('/pur/return/close', { no: 'RT-1100', way: '让步接收' })))
  // No warehouse was named, so the 21 conceded go to the raw store and join the 86 at their place
  // A-01. The second request finds the return closed and adds nothing.
  expect(await stockAt(within, 'P-001', 'WH-01')).toMatchObject({ qty: 86 + 21, loc: 'A-01' })
  // What the supplier exchanges comes once more.
  const spoilt = { ...arrival, seen: { got: 200 }, total: 300, good: 290 }
  // 200 and 300 fill the order of 500, although 10 of them were rejected.
  expect((await post('/pur/receipt/create', spoilt)).data).toEqual({ st: '已入库', returnNo: 'RT-1101' })
  await Promise.all([1, 2].map(() => post('/pur/return/close', { no: 'RT-1101', way: '换货' })))
  // The exchange takes the 10 off `got` once, not twice, and the line waits again.
  expect(await linesOf(id)).toMatchObject([{ got: 490, st: '部分到货' }])
  const more = { ...arrival, seen: { got: 490 }, total: 10, good: 10 }
  expect((await post('/pur/receipt/create', more)).data).toEqual({ st: '已入库' })
  // At 10 yuan each: 179 accepted, 21 conceded, 290 accepted and 10 sent in exchange. Rejected
  // goods are never booked as a debt.
  expect(await bookedFor(app, app.admin, `PO-${id}`)).toEqual(
    [1790, 210, 2900, 100].map((yuan) => `1403 ${yuan}, 2202 -${yuan}`),
  )
})

test('a supplier has the texts that were typed, and a quotation is compared with the current ones', async () => {
  const typed = newSupplier({ name: ' 远山纸业 ' })
  const { data: vendor } = await post('/pur/vendor/save', typed)
  expect(vendor).toMatchObject({ ...typed, id: 'S-006', name: '远山纸业' })
  const edit = { was: { st: '合作中' }, now: { st: '暂停' } }
  expect((await post('/pur/vendor/edit', { id: vendor.id, ...edit })).data).toMatchObject({ st: '暂停' })

  const quoted = { vid: vendor.id, sku: 'P-001', price: 430, taxRate: 13, valid: '' }
  expect((await post('/pur/quotation/save', quoted)).data).toMatchObject({
    quotation: { id: 'Q-3311' },
    lowest: 420,
  })
  // The only other quotation of this material, at 260, has expired.
  expect((await post('/pur/quotation/save', { ...quoted, sku: 'P-012' })).data.lowest).toBe(430)
  // A short list leaves out what has expired, and counts it.
  const list = async (newest: string) =>
    (await app.call(`GET /pur/quotation/list${newest}`, { token: app.admin })).data!
  const { rows, total } = await list('')
  const holds = ({ valid }: (typeof rows)[number]) => valid >= dayText()
  // The full list still contains expired quotations. The short one drops them, yet reports the
  // same total.
  expect([rows.length, rows.every(holds)]).toEqual([total, false])
  expect(await list('?newest=1')).toEqual({ rows: rows.filter(holds), total })
})

test('what was ordered before it had a price is bought at the material’s price, and its first delivery sets that of others', async () => {
  const texts = { spec: '', std: '', use: '', loc: '', cat: '其他', min: 0, shelf: 0, price: 0 }
  const material = async (name: string) =>
    (await post('/mat/save', { ...texts, name, unit: '公斤' })).data.sku
  const [rod, tube] = [await material('铜棒'), await material('铜管')]
  // Raised directly, since the order form refuses a price of zero.
  const { id } = await app.database.change(async ({ sql }) =>
    raisePurchase(
      { sql, session: (await findCaller(sql, `Bearer ${app.manager}`))! },
      { lines: [{ sku: rod, mat: '铜棒', unit: '公斤', qty: 10, price: 0 }] },
    ),
  )
  const approved = { id, status: 1 }
  expect((await post('/pur/order/status', approved)).msg).toContain('铜棒 还没有价格')
  await post('/mat/edit', { sku: rod, was: { price: 0 }, now: { price: 52.5 } })
  expect((await post('/pur/order/status', approved)).ok).toBe(true)
  // The approval has written the material's price, set in the meantime, into the line.
  expect(await linesOf(id)).toMatchObject([{ st: '已下单', price: 52.5 }])

  await app.database.change((change) =>
    bookStock(
      { ...within, ...change, session: { ...within.session, user: 1, name: '岚峪' } },
      [{ sku: tube, wh: 'WH-01', qty: 2, unit: '吨', paid: 122_470 }],
      { as: 'purchase', rel: '到货' },
    ),
  )
  // 122,470 yuan for 2 tons, which are 2,000 kilograms, make 61.235 for each kilogram, the
  // material's own unit.
  expect(await MATERIALS.get(within, tube)).toMatchObject({ price: 61.235 })
})

test('a supplier is rated by weight, not by the number of tons and kilograms', async () => {
  const texts = { spec: '', std: '', use: '', loc: '' }
  const { data: vendor } = await post('/pur/vendor/save', newSupplier({ name: '澜海化工' }))
  for (const [name, unit, total, good] of [
    ['钛白粉', '吨', 5, 5],
    ['成膜助剂', '公斤', 150, 140],
  ] as const) {
    const fresh = { ...texts, name, unit, cat: '其他', min: 0, shelf: 0, price: 12 }
    const { sku } = (await post('/mat/save', fresh)).data
    const items = [{ sku, qty: total, price: 12 }]
    const ordered = { supplier_id: vendor.id, expect_date: '', wh: 'WH-01', items }
    const { id } = (await post('/pur/order/save', ordered)).data
    const { iid } = (await linesOf(id))[0]!
    const found = { total, good, why: good < total ? '规格不符' : '—' }
    await post('/pur/receipt/create', { iid, seen: { got: 0 }, ...found, wh: 'WH-01', loc: '' })
  }
  const rated = (await app.call('GET /pur/receipt/quality', { token: app.admin })).data!
  // The units stay apart: 140 of 150 kilograms and 5 of 5 tons, not 145 of 155. Kilograms come
  // first because they were logged last.
  expect(rated.find(({ vid }) => vid === vendor.id)).toMatchObject({
    tried: [
      { unit: '公斤', all: 150, good: 140, reports: 1 },
      { unit: '吨', all: 5, good: 5, reports: 1 },
    ],
  })
})

test('rejected goods are on their way again until somebody decides otherwise', async () => {
  const coming = async () => (await goodsToCome(within)).get('P-001')?.qty ?? 0
  const awaited = await coming()
  const [line] = await linesOf((await order(100, 10)).data.id)
  const arrival = {
    iid: line!.iid,
    seen: { got: 0 },
    total: 100,
    good: 90,
    why: '外观破损',
    wh: 'WH-03',
    loc: '',
  }
  const { returnNo: no } = (await post('/pur/receipt/create', arrival)).data
  // The line itself has got all 100 and waits for nothing. The 10 are counted from the open
  // return, until the refund closes it.
  expect(await coming()).toBe(awaited + 10)
  await post('/pur/return/close', { no, way: '退款' })
  expect(await coming()).toBe(awaited)
})

test('the rest of an order that never comes is given up: the plan, its supplier and the buyer know', async () => {
  const before = (await VENDORS.get(within, 'S-002'))!
  const coming = async () => (await goodsToCome(within)).get('P-001')?.qty ?? 0
  const awaited = await coming()
  const [some, none] = [(await order(100, 10)).data.id, (await order(7, 10)).data.id]
  const [[part], [whole]] = [await linesOf(some), await linesOf(none)]
  const arrival = { iid: part!.iid, seen: { got: 0 }, total: 95, good: 95, why: '—', wh: 'WH-03', loc: '' }
  await post('/pur/receipt/create', arrival)
  // 5 are missing from the first order, and all 7 of the second.
  expect(await coming()).toBe(awaited + 12)

  const twice = await Promise.all([1, 2].map(() => post('/pur/order/end', { iid: part!.iid })))
  expect(twice.filter(({ ok }) => ok)).toHaveLength(1)
  await post('/pur/order/end', { iid: whole!.iid })
  // The quantity shrinks to what came, and `ordered` keeps the 100. An order of which nothing came
  // is rejected instead, with its quantity unchanged.
  expect(await linesOf(some)).toMatchObject([{ st: '已入库', qty: 95, ordered: 100 }])
  expect(await linesOf(none)).toMatchObject([{ st: '已驳回', qty: 7 }])
  expect(await coming()).toBe(awaited)
  const { amt = 0, orders = 0 } = before
  // Only the 95 that came, at 10 yuan, stay in the supplier's total, and the order without any
  // delivery no longer counts.
  expect(await VENDORS.get(within, 'S-002')).toMatchObject({ amt: amt + 950, orders: orders + 1 })
  expect(await notices(app.manager)).toContain('📑 采购不再到货')
})
