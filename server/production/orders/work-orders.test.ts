/*
 * Exercises work orders through the app's endpoints, from dispatch through picking, reporting and
 * operations to receipt, and checks the replies as well as the stock, papers, costs and sales
 * orders they leave behind. The helpers below wrap the calls, while some setup and the confirmed
 * reports go straight to the lists in a database change. One app serves all the tests, so work
 * orders, stock and notices pile up from test to test. Several expectations rest on that: the
 * first test names the number, stock and notices it finds, and a later one compares with a count
 * it asks for. Calls sent together with Promise.all check that the outcome doesn't depend on which
 * arrives first.
 */
import { expect, test } from 'vitest'
import type { Batch } from '../../../api/production/orders/overviews'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { dayText, thisMonth } from '../../../api/times'
import { ARRIVAL_INSPECTIONS } from '../../purchasing/orders/arrivals'
import { demoInspections, demoQuotations } from '../../purchasing/demo'
import { SUPPLIER_QUOTATIONS } from '../../purchasing/quotations'
import { demoOrders, ORDERS } from '../../sales/orders/orders'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { MATERIALS } from '../../warehouse/masters/materials'
import { bookStock } from '../../warehouse/stock/stock'
import { stockAt } from '../../warehouse/stock/rows'
import { stockShelf } from '../../testing/shelf'
import { demoWorkOrders } from './demo'
import { countReport } from './progress'
import { WORKORDERS } from './records'

const app = await shareTestApp()
/**
 * Lets a test look into the lists and the stock directly, past the endpoints and what they hide
 * from a caller.
 */
const reading = { sql: app.database.sql, session: { company: COMPANY, user: 1, name: '' } }
const post = (path: string, body: object, token = app.staff) =>
  app.call(`POST /prod/${path}`, { token, body })
/**
 * Hands back the data alone. Where a test needs the status of a refusal, it goes through app.call
 * instead.
 */
const get = async (path: string, token = app.admin): Promise<any> =>
  (await app.call(`GET ${path}`, { token })).data

/** Dispatches a new sales order, or once more one that is there. */
async function dispatch(
  order: Partial<SalesOrder> & { id: string },
  qty: number,
  company = COMPANY,
  token = app.admin,
) {
  // The sales order is written just once per id. When an id is dispatched again, the fields passed
  // along are ignored and the stored order keeps its progress, as with the second A-7777 below.
  await app.database.change(async ({ sql }) => {
    const change = { sql, session: { company } }
    if (!(await ORDERS.get(change, order.id))) await ORDERS.put(change, { ...demoOrders()[1]!, ...order })
  })
  // The empty dates are filled in by the server: the first test finds today as the plan and a due
  // date nine days on.
  const body = { order: order.id, qty, unit: '副', machine: '#01 胶印', team: '后道车间', plan: '', due: '' }
  return (await post('wo/save', body, token)).data.no as string
}

async function addOperations(no: string, qty: number, ...names: string[]) {
  // The operations are added one after another, since each id is read from the end of the reply.
  // Sent together, a reply could end with a namesake's or neighbour's operation.
  const ids: number[] = []
  for (const name of names)
    ids.push((await post('op/add', { no, name, machine: '', owner: '李小满', qty })).data.ops.at(-1).id)
  return ids
}

/**
 * Material has to be picked before a report on the whole order is accepted, so many tests pick a
 * token amount first.
 */
const pick = (no: string, qty: number, sku = 'P-020', token = app.staff) =>
  post('wo/pick', { no, sku, wh: 'WH-01', qty, by: '' }, token)
/**
 * What is passed in `more` comes last and so replaces the store or the quality given here.
 */
const receive = (no: string, qty: number, more = {}, token = app.staff) =>
  post('wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格', ...more }, token)
/**
 * Counts a report without the endpoint, so neither a pick nor a started operation is needed. An
 * `op` of 0 stands for the whole order, and `day` decides the month under which the pieces are
 * noted.
 */
const count = (no: string, op: number, good: number, bad = 0, day = dayText()) =>
  app.database.change(({ sql }) => countReport({ ...reading, sql }, no, { op, good, bad }, day))
/**
 * Either of two simultaneous calls may win, so the messages are sorted. A success has no message,
 * and sort puts undefined last.
 */
const messages = (replies: { msg?: string }[]) => replies.map(({ msg }) => msg).sort()

test('two workers report and both submit the receipt: the goods arrive once', async () => {
  const no = await dispatch({ id: 'A-0001' }, 5000)
  // The number follows on from the work orders that the app starts with, so no test that
  // dispatches for this company can go before this one.
  expect(await get(`/prod/wo?no=${no}`)).toMatchObject({
    no: 'WO-2205',
    plan: dayText(),
    due: dayText(9),
    price: 1.625,
  })
  expect((await post('wo/report', { no, qty: 1 })).msg).toBe('该工单尚未领料，请先领料')
  // One more than the 86 in stock is refused and takes nothing: the 20 picked next leave 66.
  expect((await pick(no, 87, 'P-001')).msg).toBe('领用数量超出库存\n当前仅 86 卷')
  expect((await pick(no, 20, 'P-001')).data).toEqual({ left: 66, st: '生产中' })
  expect((await receive(no, 5000)).msg).toBe('该工单尚未完工，不能入库')

  // Together these report 5500 of 5000 planned. Whichever is counted second finds less room, so
  // the order stops at 5000 either way.
  await Promise.all([post('wo/report', { no, qty: 3000 }), post('wo/report', { no, qty: 2500 }, app.manager)])
  expect(await get(`/prod/wo?no=${no}`)).toMatchObject({ done: 5000, st: '已完工' })
  // Whoever traces the order reads all its reports, and no colleague's wage.
  const wages = async (who: string) =>
    (await get(`/prod/wo/origin?no=${no}`, who)).reports.map(({ wage }: { wage?: number }) => wage)
  expect([await wages(app.staff), await wages(app.manager)]).toEqual([
    [undefined, undefined],
    [0, 0],
  ])
  // Both refusals have to leave the order as it was, or the receipts after them could not end with
  // one success.
  expect((await receive(no, 5000, { quality: '不合格' })).msg).toMatch(
    /^质检不合格，不能入库\n请走返工或报废流程\n.*次品/,
  )
  expect((await receive(no, 5000, { wh: 'WH-01' })).ok).toBe(false)
  expect(messages(await Promise.all([receive(no, 5000), receive(no, 5000, {}, app.manager)]))).toEqual([
    '该工单已入库，不能重复入库\n入库数量有误的，请更正那张入库单',
    undefined,
  ])

  // The stock shows 5000 and not 10000, so the refused receipt booked nothing. The papers below
  // confirm it with a single 入库.
  expect(await stockAt(reading, 'FG-0001', 'WH-02')).toMatchObject({
    name: '成品·大红春联',
    qty: 5000,
    min: 1000,
    loc: 'C-01',
  })
  expect(await ORDERS.get(reading, 'A-0001')).toMatchObject({ pg: 25, st: '生产中' })
  const papers: { rel: string }[] = (await get('/wms/docs')).list
  expect(papers.filter(({ rel }) => rel.includes(no))).toMatchObject([
    { kind: '入库', qty: 5000 },
    { kind: '出库', qty: 20, no: 'PL-1104' },
  ])
  // The whole list is compared, newest first, so a notice sent to staff by an earlier test would
  // break this.
  const notices = (await get('/notice/list', app.staff)).list.map(({ title }: { title: string }) => title)
  expect(notices).toEqual(['📥 成品已入库', '🏭 新工单派工'])
})

test('finished pieces are received while the others are still made', async () => {
  const no = await dispatch({ id: 'A-4411' }, 10)
  await pick(no, 1)
  await post('wo/report', { no, qty: 4 })
  // Five are more than the 4 made so far. Once those 4 are in, nothing made is left over, and the
  // next attempt is refused as unfinished instead.
  expect((await receive(no, 5)).msg).toContain('只有 4 副')
  await receive(no, 4)
  expect((await receive(no, 1)).msg).toBe('该工单尚未完工，不能入库')
  expect(await get(`/prod/wo?no=${no}`)).toMatchObject({ st: '生产中', inDone: false, receipt: { qty: 4 } })
  await post('wo/report', { no, qty: 3 })
  await receive(no, 3)
  // The rest is spoilt, so nothing more is awaited.
  await post('wo/report', { no, qty: 0, bad: 3 })
  // 4 and 3 good pieces with 3 spoilt make up the 10 planned. All 7 good ones are in already, so
  // the order closes without another receipt.
  expect(await get(`/prod/wo?no=${no}`)).toMatchObject({ st: '已完工', inDone: true, receipt: { qty: 7 } })
})

test('work orders of one product share a code for their goods, and another product gets its own', async () => {
  const codes = []
  // Both sales orders end in 7777, which would give their goods the same code. The different
  // product gets a suffix, and the third round shows that the first product still finds its own
  // code afterwards.
  for (const order of [{ id: 'A-7777', pg: 60 }, { id: 'B-7777', prod: '大红春联 35cm' }, { id: 'A-7777' }]) {
    const no = await dispatch(order, 10)
    await pick(no, 1)
    await post('wo/report', { no, qty: 10 })
    codes.push((await receive(no, 10)).data.sku)
  }
  expect(codes).toEqual(['FG-7777', 'FG-7777-2', 'FG-7777'])
  expect(await ORDERS.get(reading, 'A-7777')).toMatchObject({ pg: 100, st: '已完成' })
})

test('operations run in order, and a stale device never hits the one that moved up', async () => {
  const no = await dispatch({ id: 'A-0002' }, 1000)
  const [first, removed, last] = await addOperations(no, 1000, '印刷', '烫金', '包装')
  const act = (action: string, id?: number, qty?: number) => post(`op/${action}`, { no, id, qty })
  // An operation takes reports only after it has been started, and it can start only when the one
  // before it is finished.
  expect((await act('report', first, 5)).msg).toBe('该工序尚未开工')
  expect((await act('start', first)).data.st).toBe('生产中')
  expect((await act('start', removed)).msg).toBe('前道工序「印刷」未完工\n请先完成第 1 道工序')
  expect((await act('start', first)).msg).toMatch('已有工序在进行中')
  // 800 and 500 exceed the 1000 planned, so the operation holds 1000, as the reply to the deletion
  // shows.
  await Promise.all([act('report', first, 800), act('report', first, 500)])
  await act('done', first)
  expect((await act('del', first)).msg).toBe('该工序已完工，不能删除')
  // With 烫金 gone, 包装 moves up to second place. The order itself still stands at 0, because pieces
  // count for it at the last operation and not at 印刷.
  expect((await act('del', removed)).data).toMatchObject({
    done: 0,
    ops: [{ done: 1000 }, { seq: 2, name: '包装' }],
  })
  // The old id must not reach 包装, which now stands where the deleted operation stood.
  expect((await act('start', removed)).msg).toBe('该工序已被删除')
  await act('start', last)
  await act('report', last, 800)
  // Ending the last operation by hand ends the order too, 200 pieces short of its plan.
  expect((await act('done', last)).data).toMatchObject({ st: '已完工', done: 800 })

  // Picking material again puts an order that ended short back into production.
  await pick(no, 1)
  expect((await get(`/prod/wo?no=${no}`)).st).toBe('生产中')
})

// The columns are a name, the index of the reported operation, the good pieces, what both
// remaining operations then show, and what the order shows. In the last row 140 pieces are
// reported on the whole order: they pass through both operations, and everything stops at the 100
// planned.
test.each<[string, number | undefined, number, number[], number]>([
  ['an early operation', 0, 60, [60, 0], 0],
  ['the last operation, which has moved up and has a namesake', 2, 60, [0, 60], 60],
  ['an operation that was removed', 1, 60, [0, 0], 0],
  ['no operation', undefined, 140, [100, 100], 100],
])('a confirmed report on %s', async (_, reported, good, ops, done) => {
  const no = await dispatch({ id: 'A-0003' }, 100)
  const ids = await addOperations(no, 100, '包装', '烫金', '包装')
  // Removed before the report is counted, so the report for index 2 must find its operation by id:
  // it is now the second, and the first has the same name.
  await post('op/del', { no, id: ids[1] })
  // Compared with undefined because 0 is a valid index here.
  await count(no, reported === undefined ? 0 : ids[reported]!, good)
  // Arrays must match in length, so this also proves that the removed operation hasn't come back.
  expect(await get(`/prod/wo?no=${no}`)).toMatchObject({ done, ops: ops.map((each) => ({ done: each })) })
})

test('spoilt pieces end a work order too, and the good ones are received', async () => {
  const order = (no: string) => get(`/prod/wo?no=${no}`)
  const whole = await dispatch({ id: 'A-0005' }, 100)
  await pick(whole, 1)
  await post('wo/report', { no: whole, qty: 98 })
  expect((await post('wo/report', { no: whole, qty: 0, bad: 2 })).data).toMatchObject({
    done: 98,
    st: '已完工',
  })
  expect((await receive(whole, 98)).ok).toBe(true)

  const no = await dispatch({ id: 'A-0005' }, 100)
  // Ten copies are printed on a sheet, and 1 of 10 sheets is lost.
  const [printing, packing] = [
    ...(await addOperations(no, 10, '印刷')),
    ...(await addOperations(no, 100, '包装')),
  ]
  // 9 good and 1 spoilt sheet complete the 10 planned for printing. The order stays at 0, since
  // packing comes last, and the 10 are noted under January.
  await count(no, printing!, 9, 1, '2025-01-31')
  expect(await order(no)).toMatchObject({ done: 0, st: '生产中', ops: [{ st: '已完成' }, { st: '待开始' }] })
  await count(no, packing!, 80)
  // 80 and 8 good with 2 spoilt make 90, not the 100 planned for packing. That is enough: 9 of 10
  // sheets came through, so 9/10 of 100 is all that can still arrive.
  await count(no, packing!, 8, 2)
  expect(await order(no)).toMatchObject({
    done: 88,
    st: '已完工',
    ops: [{}, { done: 88, bad: 2, st: '已完成' }],
    reported: { '2025-01': 10, [thisMonth()]: 90 },
  })
})

test('workers who share an operation each have their part of the plan, and the order counts all of them', async () => {
  const no = await dispatch({ id: 'A-0006' }, 100)
  const sewing = [...(await addOperations(no, 60, '车缝')), ...(await addOperations(no, 40, '车缝'))]
  async function report(op: number, good: number, bad?: number) {
    await count(no, op, good, bad)
    const { done, st, ops } = await get(`/prod/wo?no=${no}`)
    return [done, st, ...ops.map((op: { done: number }) => op.done)]
  }
  // What is reported on the whole order has passed one of them, not both.
  expect(await report(0, 50)).toEqual([50, '生产中', 50, 0])
  // The 50 reported on the whole order went to the first share, so 10 more fill its 60. The second
  // share then ends with 38 good and 2 spoilt out of 40, and the order with 98.
  expect(await report(sewing[0]!, 10)).toEqual([60, '生产中', 60, 0])
  expect(await report(sewing[1]!, 38, 1)).toEqual([98, '生产中', 60, 38])
  expect(await report(sewing[1]!, 0, 1)).toEqual([98, '已完工', 60, 38])
  expect(await get(`/prod/wo?no=${no}`)).toMatchObject({ ops: [{ st: '已完成' }, { bad: 2, st: '已完成' }] })
})

test('prices, rates and margins stay with those who may see them', async () => {
  const order = { id: 'A-0004', amount: 96_000, qty: '30 副' }
  // The three take up the 30 副 sold, so the amount of 96,000 divides into 32,000 for 10, 12,800
  // for 4 and 51,200 for 16. The margins list them newest first.
  const [no] = [await dispatch(order, 10), await dispatch(order, 4), await dispatch(order, 16)]
  const [id] = await addOperations(no, 10, '印刷')
  await pick(no, 2)
  const hours = {
    no,
    id,
    was: { laborRate: 45, machRate: 60 },
    now: { stdH: 10, actH: 13, laborRate: 45, machRate: 55 },
  }
  expect((await post('op/hours', hours, app.manager)).status).toBe(403)
  await post('op/hours', hours, app.admin)
  const margins = await get('/prod/wo/margins')
  // 13 actual hours at 45 + 55 cost 1300. The standard 10 hours would cost 1000, hence the 300
  // extra and 30 percent among the overruns below.
  expect(margins.rows).toContainEqual(
    expect.objectContaining({ no, revenue: 32_000, material: 160, operations: 1300 }),
  )
  const earned = margins.rows.filter((each: { order: string }) => each.order === order.id)
  expect(earned.map(({ revenue }: { revenue: number }) => revenue)).toEqual([51_200, 12_800, 32_000])
  // The top of the list comes with the figures of the whole.
  const top = { rows: [margins.rows[0]], warned: margins.warned.slice(0, 1), more: true }
  expect(await get('/prod/wo/margins?newest=1')).toEqual({ ...margins, ...top })
  await pick(no, 2)
  // Two more pieces cost 160 again, the same as the first pick, and the total has to move by just
  // that.
  expect((await get('/prod/wo/margins')).total.material).toBe(margins.total.material + 160)
  const overruns = await get('/prod/wo/overruns')
  expect(overruns).toMatchObject({ count: 2, high: 1, over: 5, extra: 510 })
  expect(overruns.rows[0]).toMatchObject({ no, percent: 30, extra: 300 })
  expect(await get('/prod/wo/overruns?most=1')).toEqual({ ...overruns, rows: [overruns.rows[0]] })

  // Costs and margins are refused outright to the manager, whereas the pages below open but leave
  // the figures out.
  for (const path of [`/prod/wo/cost?no=${no}`, '/prod/wo/margins'])
    expect((await app.call(`GET ${path}`, { token: app.manager })).status).toBe(403)
  const paths = [
    `/prod/wo?no=${no}`,
    `/prod/wo/origin?no=${no}`,
    '/prod/wos',
    '/prod/wo/overruns',
    '/prod/gantt',
    // The sales orders are left out: whoever uses the ERP screens sees their amounts.
    '/lists?workOrders=',
  ]
  const seen = [
    (await post('op/start', { no, id })).data,
    ...(await Promise.all(paths.map((path) => get(path, app.manager)))),
  ]
  // A call that failed would bring no data, and the search for forbidden fields would then pass
  // without having looked at anything.
  expect(seen).not.toContain(undefined)
  expect(JSON.stringify(seen)).not.toMatch(/"(price|rates|extra|amount)"/)
})

test('what was spoilt and made anew earns its own part of the order, whatever was planned', async () => {
  const order = { id: 'A-0007', amount: 6000, qty: '60 副' }
  const first = await dispatch(order, 60)
  await pick(first, 1)
  await post('wo/report', { no: first, qty: 57, bad: 3 })
  // Dispatched for 60 again though 3 are missing. Shared out by plan, both would earn 3000; by
  // what was made, 57 pieces earn 5700 and 3 earn 300.
  const second = await dispatch(order, 60)
  const [id] = await addOperations(second, 3, '车缝')
  for (const [action, qty] of [['start'], ['report', 3]] as const)
    await post(`op/${action}`, { no: second, id, qty })
  const { rows } = await get('/prod/wo/margins')
  const earned = rows.filter((each: { order: string }) => each.order === order.id)
  expect(earned.map(({ revenue }: { revenue: number }) => revenue)).toEqual([300, 5700])
})

test('a real company counts from WO-2203, pays quoted or master prices, and finds its to-dos', async () => {
  const token = await app.signIn('admin', OTHER_COMPANY)
  await app.database.change(async ({ sql }) => {
    const change = { sql, session: { company: OTHER_COMPANY, user: 1, name: '岚峪' } }
    const known = (await MATERIALS.get(reading, 'P-001'))!
    await MATERIALS.put(change, known)
    // The index serves as number and quantity: M-0 starts with none and M-1 with 9. The 9 of M-0
    // come from the purchase booked next, which ties them to a purchase order.
    await stockShelf(
      change,
      [known.name, '废纸'].map((name, count) => ({
        sku: `M-${count}`,
        wh: 'WH-01',
        qty: count * 9,
        fresh: { name },
      })),
    )
    const delivered = { sku: 'M-0', wh: 'WH-01', qty: 9, paid: 0 }
    const serves = { kind: 'purchase', no: 'PO-乙纸业' } as const
    await bookStock(change, [delivered], { as: 'purchase', rel: '质检合格入库', serves })
  })
  const [first, second] = [
    await dispatch({ id: 'A-1' }, 5, OTHER_COMPANY, token),
    await dispatch({ id: 'A-1' }, 7, OTHER_COMPANY, token),
  ]
  await app.call('POST /inv/batch/in', { token, body: { sku: 'M-0', qty: 9, batch_no: 'L7' } })
  await pick(first, 2, 'M-0', token)
  await pick(first, 2, 'M-1', token)
  // The newest pick comes first. M-1 has no price and adds nothing, so the cost is 2 × 680 for
  // M-0.
  const { cost, detail } = await get(`/prod/wo/cost?no=${first}`, token)
  expect([cost, detail[0].price, detail[1].price]).toEqual([1360, undefined, 680])
  expect((await pick('WO-2201', 1, 'M-0', token)).msg).toBe('工单不存在')

  // The lowest quote that still holds goes before the master's price.
  const { name: mat, sku } = (await MATERIALS.get(reading, 'P-001'))!
  // Of the three quotes, 100 ran out yesterday and 500 is valid through today, so 500 is the price
  // for the next pick.
  await app.database.change(async ({ sql }) => {
    const change = { sql, session: { company: OTHER_COMPANY } }
    const [quotation, inspection] = [demoQuotations()[0]!, demoInspections()[0]!]
    for (const [price, days] of [
      [600, 9],
      [500, 0],
      [100, -1],
    ] as const)
      await SUPPLIER_QUOTATIONS.put(change, {
        ...quotation,
        id: `Q-${price}`,
        mat,
        sku,
        price,
        valid: dayText(days),
      })
    // A supplier answers for its own goods, whoever delivered the same on that day.
    for (const [vendor, good, at] of [
      ['甲纸业', 200, dayText()],
      ['乙纸业', 150, dayText()],
      ['丙纸业', 0, dayText()],
    ] as const)
      await ARRIVAL_INSPECTIONS.put(change, {
        ...inspection,
        no: `QC-${good}`,
        po: `PO-${vendor}`,
        vid: '',
        sku: 'M-0',
        vendor,
        total: 200,
        good,
        at,
      })
  })
  // M-1 was never bought, so it has no supplier. M-0 came with the order of 乙纸业, whose inspection
  // passed 150 of 200, hence 75; the results of the other two must not flow in.
  const { batches } = await get(`/prod/wo/origin?no=${first}`, token)
  expect(batches.map(({ vendors, rate, nos }: Batch) => [vendors, rate, nos])).toEqual([
    [[], undefined, []],
    [['乙纸业'], 75, ['L7']],
  ])
  await pick(first, 2, 'M-0', token)
  // What was picked before costs what it cost then.
  expect((await get(`/prod/wo/cost?no=${first}`, token)).cost).toBe(1360 + 1000)

  const waiting = async (who: string) =>
    (await get('/todo/board', who)).groups.find(({ type }: { type: string }) => type === 'wo')
  // The order that has material stands at status 1, the untouched one at 0.
  expect(await waiting(token)).toMatchObject({
    count: 2,
    items: [
      { no: 'WO-2203', status: 1 },
      { no: second, status: 0 },
    ],
  })
  const unfinished: { no: string }[] = await get('/prod/wos?open=1', token)
  expect(unfinished.map(({ no }) => no)).toEqual([first, second])
  expect(await waiting(app.staff)).toBeUndefined()
  await post('wo/report', { no: first, qty: 5 }, token)
  expect((await waiting(token)).count).toBe(1)
  expect(await get('/prod/wo/counts', token)).toEqual({
    待开工: 1,
    生产中: 0,
    已完工: 1,
    total: 2,
    inChain: 0,
    running: 0,
    openOrders: 1,
    undispatched: 0,
    output: [{ qty: 5, unit: '件' }],
  })

  // Sizes of one product can be told apart in its stock.
  const goods = []
  for (const prod of ['衬衫 M', '衬衫 L']) {
    const no = await dispatch({ id: `B-${prod}`, prod }, 5, OTHER_COMPANY, token)
    await pick(no, 1, 'M-1', token)
    await post('wo/report', { no, qty: 5 }, token)
    goods.push((await receive(no, 5, {}, token)).data.mat)
  }
  expect(goods).toEqual(['成品·衬衫 M', '成品·衬衫 L'])
})

test('a work order that is older than the hundred newest is found by a part of its number or product', async () => {
  const token = await app.signIn('admin', OTHER_COMPANY)
  const [pattern] = demoWorkOrders()
  // The copies share their time of making, so their numbers alone can put them in order. Compared
  // as plain text, OLD-99 would go before OLD-100.
  const made = Array.from({ length: 101 }, (_, i) => ({ ...pattern!, no: `OLD-${i}`, prod: `支架 ${i}` }))
  await app.database.change(({ sql }) =>
    WORKORDERS.putAll({ sql, session: { company: OTHER_COMPANY } }, made),
  )
  const named = async (query: string) => {
    const { rows, count } = await get(`/prod/wo/names?${query}`, token)
    return [count, rows.length, rows[0]?.no, rows.at(-1)?.no]
  }
  // Asked for rather than written down, since the test before has left work orders in this
  // company.
  const count = await app.call('GET /lists/count?list=workOrders', { token })
  expect(await named('')).toEqual([count.data, 100, 'OLD-100', 'OLD-1'])
  // The number asked for by `no` is added to the hundred newest without changing the count. `kw`
  // searches beyond the hundred and ignores case; 支架 10 also matches 支架 100, so with OLD-0 there
  // are 2 found and 3 rows.
  expect(await named('no=OLD-0')).toEqual([count.data, 101, 'OLD-100', 'OLD-0'])
  expect(await named('kw=old-0')).toEqual([1, 1, 'OLD-0', 'OLD-0'])
  expect(await named(`kw=${encodeURIComponent('支架 10')}&no=OLD-0`)).toEqual([2, 3, 'OLD-100', 'OLD-0'])
})

test('what is said of goods as they come in is their verdict, unless an inspector is to give it', async () => {
  const found = []
  for (const token of [app.admin, app.staff]) {
    const no = await dispatch({ id: 'A-0001' }, 50)
    await pick(no, 1)
    await post('wo/report', { no, qty: 50 })
    // The goods come in for both callers. What differs is the inspection: the admin's word settles
    // it with all 50 accepted, while the one for staff still waits and doesn't carry the remark.
    expect((await receive(no, 50, { quality: '让步接收' }, token)).ok).toBe(true)
    const { list } = await get('/qc/insp/list')
    found.push(list.find(({ source_no }: { source_no: string }) => source_no === no))
  }
  expect(found).toMatchObject([
    { result: '合格', ok_qty: 50, note: '让步接收' },
    { result: '待检', ok_qty: 0, note: '' },
  ])
})
