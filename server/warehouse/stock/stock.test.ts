/*
 * Checks how stock is booked, counted, moved between warehouses and converted between units, and
 * what is refused on the way. Most tests send requests to the app and then read the rows,
 * documents and notices that result; some call the booking functions directly inside a database
 * change, to pass lines that the form helper doesn't build. The app and its data are shared, so
 * what one test books is still there for the next, and several expected totals depend on this
 * order. Tests that need an empty stock or their own prices use the second company, where the
 * first of them expects to find no earlier documents.
 */
import { expect, test } from 'vitest'
import type { ListChanges } from '../../../api/lists'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { material } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'
import { addDocument } from '../documents/document-log'
import { bookStock, type StockLine } from './stock'
import { stockAt } from './rows'

const app = await shareTestApp()
const session = { company: COMPANY, user: 1, name: '岚峪' }
/**
 * Reads the row straight from the database, past the routes, so a check sees what was stored and
 * not what a reply claims.
 */
const rowOf = (sku: string, wh: string) => stockAt({ sql: app.database.sql, session }, sku, wh)
const post = (path: string, body: object, token = app.manager) => app.call(`POST ${path}`, { token, body })
/**
 * `more` overrides the defaults, among them the place A-01. A test that cares about the place has
 * to pass its own `loc`, if only an empty one.
 */
const book = (kind: string, sku: string, wh: string, qty: number, more = {}, token = app.manager) =>
  post('/wms/doc/book', { kind, sku, wh, qty, loc: 'A-01', rel: '', by: '', ...more }, token)
const documents = async (query: string, token = app.manager) =>
  (await app.call(`GET /wms/docs?${query}`, { token })).data!
const notices = async (token: string) =>
  (await app.call('GET /notice/list', { token })).data!.list.map(({ title }) => title)

test('a count keeps what moved before its approval, and a transfer arrives once', async () => {
  const lines = [{ sku: 'F-003', sys: 900, real: 890 }]
  const { count } = (await post('/wms/count/submit', { wh: 'WH-06', by: '李小满', lines }, app.admin)).data
  const sent = await post('/wms/move/send', {
    sku: 'F-003',
    fromWh: 'WH-06',
    toWh: 'WH-02',
    qty: 200,
    toLoc: '',
    note: '',
  })
  expect(sent.data.no).toMatch(/^TR-\d{4}-004$/)

  expect((await post('/wms/count/approve', count, app.staff)).status).toBe(403)
  // Two users send the same request at once. Exactly one may succeed, and since `sort` puts
  // undefined last, the refusal comes first in the expected list whoever wins.
  const twice = (path: string, no: string) =>
    Promise.all([app.manager, app.admin].map((token) => post(path, { no }, token)))
  expect((await twice('/wms/count/approve', count.no)).map(({ msg }) => msg).sort()).toEqual([
    '该盘点单状态为「已完成」，不可审批',
    undefined,
  ])
  expect((await twice('/wms/move/receive', sent.data.no)).map(({ msg }) => msg).sort()).toEqual([
    '该调拨单已入库',
    undefined,
  ])

  // The approval books the difference that was counted, 890 − 900 = −10, on top of what has moved
  // since: 900 − 200 − 10 = 690. Setting the row to the counted 890 would bring back the 200 that
  // were sent away.
  expect(await rowOf('F-003', 'WH-06')).toMatchObject({ qty: 690 })
  // The transfer named no place and the goods had none here, so the row waits for one.
  expect(await rowOf('F-003', 'WH-02')).toMatchObject({ qty: 200, cat: '调拨入库', min: 200, loc: '待分配' })
  // The document bears the size of the difference without its sign: 10, not −10.
  expect(await documents('touching=WH-06')).toMatchObject({
    list: [{ no: count.no, kind: '盘点', qty: 10, by: '李小满' }],
    total: 1,
  })
  // Whole lists are compared, newest first, so this test has to run before others that notify
  // these two users.
  expect(await notices(app.manager)).toEqual(['📋 盘点单待审批'])
  expect(await notices(app.staff)).toEqual(['✅ 盘点单已通过', '🚛 调拨在途提醒'])
})

test('a count that goods have left meanwhile is counted again, and no row waits in two counts', async () => {
  const submit = (sys: number, real: number) =>
    post('/wms/count/submit', { wh: 'WH-02', by: '', lines: [{ sku: 'F-01', sys, real }] })
  const { name, qty, unit } = (await rowOf('F-01', 'WH-02'))!
  await book('出库', 'F-01', 'WH-02', 30)
  // The counted quantity is right, but the form still shows the stock from before the 30 left.
  // Booking its difference would take the 30 off a second time, so the count is refused and the
  // message names both figures.
  expect((await submit(qty, qty - 30)).msg).toContain(`${name} ${qty} → ${qty - 30} ${unit}`)
  const { count } = (await submit(qty - 30, qty - 32)).data
  expect((await submit(qty - 30, qty - 31)).msg).toContain(
    `「${name}」${count.by} 已盘为 ${qty - 32} ${unit}，盘点单 ${count.no} 待主管审批`,
  )
  // The rest leaves before the approval, which then books what it can.
  await book('出库', 'F-01', 'WH-02', qty - 31)
  await post('/wms/count/approve', { no: count.no }, app.admin)
  // After both withdrawals 1 is left, while the count wants to take off 2. The approval takes that
  // 1, and the document states the 1 that really moved.
  expect((await rowOf('F-01', 'WH-02'))!.qty).toBe(0)
  const [document] = (await documents('wh=')).list
  expect(document).toMatchObject({ qty: 1, rel: `盘盈盘亏调整（已审批）：${name} -1 ${unit}` })
})

test('goods stay where they lie, unless somebody names another place', async () => {
  const { loc } = (await rowOf('P-002', 'WH-01'))!
  expect((await book('入库', 'P-002', 'WH-01', 5, { loc: '' })).data).toMatchObject({ loc })
  // Goods of a code have one place per warehouse, so naming B-03 moves the whole row there, not
  // just the 5 that arrive. The transfer below still names the old place and is refused for that.
  expect((await book('入库', 'P-002', 'WH-01', 5, { loc: 'B-03' })).data).toMatchObject({ loc: 'B-03' })
  expect((await book('调拨', 'P-002', 'WH-01', 1, { from: loc, loc: 'B-05' })).msg).toMatch(/现在位于 B-03/)
  const { sku } = (await post('/mat/save', material({ name: '牛皮纸' }))).data
  expect(await rowOf(sku, 'WH-01')).toMatchObject({ loc: '待分配' })

  const send = { sku: 'F-003', fromWh: 'WH-06', toWh: 'WH-02', qty: 1, toLoc: '', note: '' }
  await book('入库', 'F-003', 'WH-02', 1, { loc: 'C-09' })
  await post('/wms/move/receive', { no: (await post('/wms/move/send', send)).data.no })
  // The transfer again names no place, but this time the row has one, and the arrival must not
  // reset it.
  expect(await rowOf('F-003', 'WH-02')).toMatchObject({ loc: 'C-09' })
})

test('of 200 simultaneous withdrawals from 50, 50 succeed', async () => {
  await book('入库', 'P-002', 'WH-04', 50)
  // As if each form had been opened just now.
  const seen = { newest: Number.MAX_SAFE_INTEGER }
  const take = () => book('出库', 'P-002', 'WH-04', 1, { seen })
  // All requests are under way before the first reply is awaited. Checking the stock and lowering
  // it must therefore be one step, or two requests could both take the last piece.
  const replies = await Promise.all(Array.from({ length: 200 }, take))
  expect(replies.filter(({ ok }) => ok)).toHaveLength(50)
  expect(await rowOf('P-002', 'WH-04')).toMatchObject({ qty: 0, cat: '纸张', min: 100 })
  // One arrival and 50 withdrawals make 51, so the 150 refused requests have left no document.
  expect((await documents('wh=WH-04')).total).toBe(51)
})

test('several lines are booked whole or not at all', async () => {
  const foil = (qty: number, short?: 'takeAll'): StockLine => ({ sku: 'P-012', wh: 'WH-05', qty, short })
  const run = (...lines: StockLine[]) => app.database.change(({ sql }) => stockShelf({ sql, session }, lines))
  // Of the 14, 6 lie there for a work order.
  await expect(run(foil(-5), foil(-5))).rejects.toThrow('库存不足：烫金箔 金色 仅 3 卷')
  // 14 − 0.1 − 0.2 = 13.7, so the first 5 of the refused call were given back.
  expect((await run(foil(-0.1), foil(-0.2))).at(-1)!.row!.qty).toBe(13.7)
  // With `takeAll` a line takes what is free instead of failing: 13.7 − 6 = 7.7. Where the
  // warehouse has no row, nothing moves and none is made.
  expect(await run(foil(-20, 'takeAll'), { ...foil(-1, 'takeAll'), wh: 'WH-03' })).toMatchObject([
    { moved: -7.7 },
    { moved: 0, row: undefined },
  ])
})

test('an outbound leaves the location alone, and a location transfer the quantity', async () => {
  // The helper sends A-01 here, and the row stays at C-03: a withdrawal doesn't move what remains.
  expect((await book('出库', 'F-02', 'WH-02', 5)).data).toMatchObject({ qty: 175, loc: 'C-03' })
  expect((await book('调拨', 'F-02', 'WH-02', 1, { from: 'C-03', loc: 'D-05' })).data).toMatchObject({
    qty: 175,
    loc: 'D-05',
  })
  // Newest first. An empty `rel` is stored as a dash, and an empty `by` gets a name.
  expect((await documents('sku=F-02')).list).toMatchObject([
    { loc: 'C-03→D-05' },
    { loc: 'C-03', rel: '—', by: '陈国梁' },
  ])
})

const transfer = { sku: 'F-001', fromWh: 'WH-02', toWh: 'WH-06', qty: 1, toLoc: '', note: '' }
/**
 * Matches the 86 in stock, so that a case is refused for its own fault and not because the form is
 * out of date.
 */
const counted = (...lines: object[]) => ({
  wh: 'WH-01',
  by: '',
  lines: lines.map((line) => ({ sku: 'P-001', sys: 86, ...line })),
})
// The requests are wrapped in functions, so they are sent when their test runs and not while this
// table is built. The third case breaks two rules at once, 87 of 86 and equal places, and pins
// down that the places are checked first.
test.each([
  ['出库数量超出现有库存\n当前 铜版纸 250g 仅 0 卷', () => book('出库', 'P-001', 'WH-03', 1)],
  [
    '调拨数量超出现有库存\n当前 铜版纸 250g 仅 86 卷',
    () => book('调拨', 'P-001', 'WH-01', 87, { from: 'B-01' }),
  ],
  ['调拨源库位与目标库位不能相同', () => book('调拨', 'P-001', 'WH-01', 87, { from: 'A-01' })],
  ['仓库不存在', () => book('入库', 'P-001', 'WH-99', 1)],
  ['目标仓库与当前仓库相同', () => post('/wms/move/send', { ...transfer, toWh: 'WH-02' })],
  ['跨仓调拨仅限成品仓之间，或原料仓之间', () => post('/wms/move/send', { ...transfer, toWh: 'WH-01' })],
  ['第 1 条的实盘数量不能小于 0', () => post('/wms/count/submit', counted({ real: -1 }))],
  ['同一物料只能盘点一次', () => post('/wms/count/submit', counted({ real: 1 }, { real: 2 }))],
  ['该盘点单状态为「已完成」', () => post('/wms/count/reject', { no: 'PD-1108', reason: '重盘' })],
])('refused: %s', async (msg, send) => expect(await send()).toMatchObject({ ok: false, msg }))

test('a real company begins with three warehouses and no stock, and keeps its prices from who has no right', async () => {
  const [owner, manager] = [
    await app.signIn('admin', OTHER_COMPANY),
    await app.signIn('manager', OTHER_COMPANY),
  ]
  const paper = material({ name: '牛皮纸', cat: '纸张', unit: '卷', price: 14.6, min: 20 })
  const { sku } = (await post('/mat/save', paper, owner)).data
  expect((await post('/mat/save', paper, owner)).msg).toBe('该物料已存在：牛皮纸')
  const low = async () =>
    (await app.call('GET /todo/board', { token: manager })).data!.groups.find(({ type }) => type === 'stock')
  expect(await low()).toMatchObject({ items: [{ qty: 0, safe: 20 }] })
  expect((await post('/wms/doc/replenish', {}, manager)).data).toEqual({ no: 'PR-1100', items: 1 })
  const decision = { no: 'PR-1100', step: 0, ok: true, op: '' }
  expect((await post('/approval/decide', decision, owner)).data).toMatchObject({ st: '已通过' })
  expect((await app.call('GET /wms/docs', { token: owner })).data!.list).toMatchObject([{ st: '已通过' }])
  await book('入库', sku, 'WH-01', 190, {}, manager)
  expect(await low()).toBe(undefined)

  const seenBy = (token: string) =>
    Promise.all(
      ['/stock/summary', '/stock/list?kw=牛', '/lists?materials=', '/stock/perm'].map(
        async (path) => (await app.call(`GET ${path}`, { token })).data,
      ),
    )
  // 190 × 14.6 = 2774. The replies stand in the order of the paths above.
  expect(await seenBy(owner)).toMatchObject([
    { cnt: 1, value: 2774 },
    { list: [{ wh: '原料仓', price: 14.6 }] },
    {},
    { list: { length: 3 } },
  ])
  const seen = await seenBy(manager)
  expect(JSON.stringify(seen)).not.toMatch(/14\.6|2774|user_id/)
  // `%25` is a percent sign, which must be searched for as such. As a wildcard it would match
  // every name.
  expect((await app.call('GET /stock/list?kw=%25', { token: owner })).data!.list).toEqual([])
  // The request for replenishment counts in the total, but it is neither an arrival nor a
  // withdrawal.
  expect((await app.call('GET /wms/docs/today', { token: owner })).data).toMatchObject({
    total: 2,
    in: 1,
    out: 0,
  })

  const edit = (was: object, now: object, token = manager) => post('/mat/edit', { sku, was, now }, token)
  expect((await edit({ price: 14.6 }, { price: 1 })).status).toBe(403)
  expect((await edit({ name: '牛皮纸' }, { name: '' })).msg).toBe('请输入物料名称')
  // The refused edits have left price and value alone.
  expect((await seenBy(owner))[0].value).toBe(2774)

  // A corrected name and a new safety stock reach the stock, and the devices that mirror it.
  const { cursor } = (await app.call('GET /lists?stock=', { token: manager })).data!.stock as ListChanges
  await edit({ name: '牛皮纸', min: 20 }, { name: '白牛皮纸', min: 200 })
  expect((await app.call(`GET /lists?stock=${cursor}`, { token: manager })).data).toMatchObject({
    stock: { rows: [[1, { name: '白牛皮纸', min: 200, qty: 190 }]] },
  })
  // 190 was enough for a safety line of 20 and is too little for 200. With a line of 0 below,
  // nothing can be short.
  expect(await low()).toMatchObject({ items: [{ name: '白牛皮纸', qty: 190, safe: 200 }] })
  await edit({ min: 200 }, { min: 0 })
  expect(await low()).toBeUndefined()
})

test('today and this month count by the date, not the whole log', async () => {
  const read = () =>
    Promise.all(
      ['today', 'month'].map(
        async (span) => (await app.call(`GET /wms/docs/${span}`, { token: app.staff })).data,
      ),
    )
  const [today, month] = await read()
  const old = {
    kind: '入库',
    mat: '旧账',
    sku: 'P-001',
    qty: 5,
    unit: '',
    loc: '',
    rel: '',
    st: '已入库',
    at: '2020-01-05 08:00:00',
  } as const
  await app.database.change(({ sql }) => addDocument({ sql, session }, old))
  // The old document raises the total, which covers the whole log, but not today's other figures
  // or the month's.
  expect(await read()).toEqual([{ ...today, total: today.total + 1 }, month])
})

test('a quantity in another unit is booked in the stock’s own, or refused with both units named', async () => {
  const wh = 'WH-02'
  const lines = (qty: number, unit: string): StockLine[] => [
    { sku: 'U-1', wh, qty, unit, fresh: { name: '白卡', unit: '张' } },
  ]
  const booked = (qty: number, unit: string) =>
    app.database.change((change) =>
      bookStock({ ...change, session }, lines(qty, unit), { as: 'other', rel: '' }),
    )
  // `fresh` describes a row that doesn't exist yet. 0.5 × 10,000 = 5000 sheets come in and 200
  // leave, which makes 4800, and the month is reckoned in sheets too.
  await booked(0.5, '万张')
  await booked(-200, '张')
  await expect(booked(3, '箱')).rejects.toMatchObject({
    msg: expect.stringContaining('「白卡」的库存按「张」计量，无法按「箱」登记'),
  })
  expect(await rowOf('U-1', wh)).toMatchObject({ qty: 4800, unit: '张' })
  const { data: month } = await app.call('GET /wms/docs/month', { token: app.staff })
  expect(month!.find(({ sku }) => sku === 'U-1')).toEqual({ sku: 'U-1', in: 5000, out: 200 })
})

test('paper that is kept in sheets comes in by the ton once the master says what a sheet weighs', async () => {
  const owner = await app.signIn('admin', OTHER_COMPANY)
  const { sku } = (await post('/mat/save', material({ name: '白卡', unit: '张' }), owner)).data
  const change = { session: { ...session, company: OTHER_COMPANY } }
  const arrive = (qty: number) =>
    app.database.change(({ sql }) =>
      bookStock({ ...change, sql }, [{ sku, wh: 'WH-01', qty, unit: '吨' }], { as: 'other', rel: '' }),
    )
  await expect(arrive(1.3)).rejects.toMatchObject({
    msg: '「白卡」的库存按「张」计量，无法按「吨」登记\n在原料档案里填写每张的重量后，就能按重量登记',
  })
  await post('/mat/edit', { sku, kg: 0.049, was: {}, now: {} }, owner)
  // 1300 kg ÷ 0.049 kg is about 26,530.6, which is booked as whole sheets.
  expect((await arrive(1.3)).lines[0]!.row!.qty).toBe(26_531)
  // A weight of 0 counts as none, so tons are refused again.
  await post('/mat/edit', { sku, kg: 0, was: {}, now: {} }, owner)
  await expect(arrive(1.3)).rejects.toMatchObject({ msg: expect.stringContaining('无法按「吨」登记') })
})

test('a warehouse counts the documents of its goods, and those that name it', async () => {
  // The goods lie in WH-01, but the text of their place contains a warehouse's name, and by that
  // the document is found for WH-02.
  await book('入库', 'P-002', 'WH-01', 1, { loc: '成品仓门口' })
  const { list, total } = await documents('touching=WH-02')
  expect(list.map(({ sku }: any) => sku)).toEqual(expect.arrayContaining(['F-01', 'P-002']))
  expect(total).toBe(list.length)
})

test('a material’s unit can be put right until something has moved, and its former name is free again', async () => {
  const token = await app.signIn('admin', OTHER_COMPANY)
  const { sku } = (await post('/mat/save', material({ name: '螺丝', unit: '个' }), token)).data
  const edit = (was: object, now: object) => post('/mat/edit', { sku, was, now }, token)
  // Nothing has been booked yet, so no quantity would change its meaning. After the 5 below, the
  // same kind of edit is refused.
  expect(await edit({ unit: '个' }, { unit: '盒' })).toMatchObject({ ok: true })
  await edit({ name: '螺丝' }, { name: '螺丝 M6' })
  // Two materials can't share a name, so this works only because the first one gave it up.
  const other = await post('/mat/save', material({ name: '螺丝', unit: '个' }), token)
  expect(other).toMatchObject({ ok: true })
  expect(await book('入库', sku, 'WH-01', 5, {}, token)).toMatchObject({ ok: true })
  expect((await edit({ unit: '盒' }, { unit: '个' })).msg).toBe(
    '「螺丝 M6」已按「盒」出入库，不能再改计量单位',
  )
})
