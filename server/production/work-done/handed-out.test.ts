import { afterEach, expect, test, vi } from 'vitest'
import { progressOf } from '../../../api/production/orders/rules'
import type { Operation } from '../../../api/production/orders/work-orders'
import { MINUTE } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openPlant, piecesOf, WORKER } from '../../testing/plant'
import { stockAt } from '../../warehouse/stock/rows'

const app = await shareTestApp()
let companies = 7300
afterEach(() => void vi.useRealTimers())
const newPlant = (steps?: object[]) => openPlant(app, ++companies, '货架', steps)
const LEADER = { id: 'u2', name: '陈国梁' }

test('two workers share an operation and make 55 and 45: the order is complete', async () => {
  const { post, dispatch, order, operation, rt, wages } = await newPlant([{}])
  const no = await dispatch('货架', 100)
  const half = { no, name: '裁切', machine: '', qty: 50 }
  await post('/prod/op/add', { ...half, owner: '李小满', ownerId: 3 })
  await post('/prod/op/add', { ...half, owner: '陈国梁', ownerId: 2 })
  await post('/proc/report', { rt, step: 1, qty: 55, by: WORKER })
  const { id } = await operation(no, 1)
  await post('/prod/op/start', { no, id })
  await post('/prod/op/report', { no, id, qty: 45 })
  expect(await order(no)).toMatchObject({ done: 100, st: '已完工', ops: [{ done: 50 }, { done: 50 }] })
  expect(await wages()).toBe(50)
})

test('what a colleague makes leaves an operation to whom it was given, until the plan has no room beside it', async () => {
  for (const way of ['工序报工', '扫码报工', '产线派工', '派工完工'] as const) {
    const { post, dispatch, order, ways } = await newPlant([{}])
    const no = await dispatch('货架', 100)
    await post('/prod/op/add', { no, name: '裁切', machine: '', owner: '陈国梁', ownerId: 2, qty: 40 })
    await ways[way](60, no, 1)
    const { ops, ...half } = await order(no)
    const left = ops.map(({ owner, qty, done, st }: Operation) => [owner, qty, done, st])
    expect([way, half.done, half.st, ...left]).toEqual([
      way,
      60,
      '生产中',
      ['陈国梁', 40, 0, '待开始'],
      ['—', 60, 60, '已完成'],
    ])
    await post('/prod/op/start', { no, id: ops[0].id })
    await post('/prod/op/report', { no, id: ops[0].id, qty: 40 })
    expect(await order(no)).toMatchObject({ done: 100, st: '已完工' })
  }
})

test('what the leader enters on a colleague’s operation counts on the own one of whom it pays', async () => {
  const { post, dispatch, order } = await newPlant([{}])
  const no = await dispatch('货架', 100)
  const share = { no, name: '裁切', machine: '' }
  await post('/prod/op/add', { ...share, owner: '陈国梁', ownerId: 2, qty: 40 })
  const { ops } = await post('/prod/op/add', { ...share, owner: '李小满', ownerId: 3, qty: 60 })
  await post('/prod/op/start', { no, id: ops[0].id })
  await post('/prod/op/report', { no, id: ops[0].id, qty: 60, by: WORKER })
  expect((await order(no)).ops).toMatchObject([{ done: 0 }, { done: 60, st: '已完成' }])
})

test('without a routing, 60 that a colleague reports on an operation of 40 leave its owner the 40', async () => {
  const { post, get, dispatch, order } = await newPlant()
  const no = await dispatch('衣架', 100)
  const share = { no, name: '注塑', machine: '', owner: '陈国梁', ownerId: 2, qty: 40 }
  const { ops } = await post('/prod/op/add', share)
  const report = {
    wo_no: no,
    op_id: ops[0].id,
    op_seq: 1,
    op_name: '注塑',
    good_qty: 60,
    bad_qty: 0,
    remark: '',
  }
  await post('/prodreport/save', report, 'staff')
  const [{ id }] = (await get('/prodreport/list?pending=1')).list
  await post('/prodreport/confirm', { id, action: 'pass' })
  expect(await order(no)).toMatchObject({
    done: 60,
    st: '生产中',
    ops: [
      { owner: '陈国梁', done: 0 },
      { owner: '—', done: 60 },
    ],
  })
})

test('what an ended order has handed out since is planned by nobody again, and comes into the store after the rest', async () => {
  const { post, get, order } = await newPlant()
  const items = [{ product_code: '', product_name: '衣架', unit: '件', qty: 100, price: 20 }]
  const head = { customer_id: 0, customer_name: '远山', order_date: '', deliver_date: '' }
  const { order_no } = await post('/so/save', { ...head, items })
  const plan = { order: order_no, qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  const handOut = async (qty: number) => {
    const share = { no, name: '注塑', machine: '', owner: '李小满', ownerId: 3, qty }
    return (await post('/prod/op/add', share)).ops.at(-1).id
  }
  const make = async (id: number, qty: number) => {
    await post('/prod/op/start', { no, id })
    await post('/prod/op/report', { no, id, qty })
  }
  const toPlan = async () => {
    const { groups } = await get('/todo/board')
    const [{ qty }] = (await get(`/prod/wo/draft?order=${order_no}`)).products
    return [qty, groups.find(({ name }: { name: string }) => name === '待安排生产')?.count ?? 0]
  }
  await make(await handOut(40), 40)
  expect([await order(no), await toPlan()]).toMatchObject([{ done: 40, st: '已完工' }, [60, 1]])
  const rest = await handOut(60)
  const receive = (qty: number) =>
    post('/prod/wo/receive', { no, qty, quality: '合格', wh: 'WH-02', loc: '' })
  await receive(40)
  expect([await order(no), await toPlan()]).toMatchObject([{ inDone: false }, [0, 0]])
  await make(rest, 60)
  await receive(60)
  const all = { done: 100, st: '已完工', inDone: true, receipt: { qty: 100 } }
  expect([await order(no), await toPlan()]).toMatchObject([all, [0, 0]])
})

test('whoever hands out more of an order after all of its goods came in hears where the rest is planned', async () => {
  const { post, get } = await newPlant()
  const items = [{ product_code: '', product_name: '挂钩', unit: '件', qty: 100, price: 20 }]
  const head = { customer_id: 0, customer_name: '远山', order_date: '', deliver_date: '' }
  const { order_no } = await post('/so/save', { ...head, items })
  const plan = { order: order_no, qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  const share = { no, name: '注塑', machine: '', owner: '李小满', ownerId: 3 }
  const id = (await post('/prod/op/add', { ...share, qty: 40 })).ops.at(-1).id
  await post('/prod/op/start', { no, id })
  await post('/prod/op/report', { no, id, qty: 40 })
  await post('/prod/wo/receive', { no, qty: 40, quality: '合格', wh: 'WH-02', loc: '' })
  await expect(post('/prod/op/add', { ...share, qty: 60 })).rejects.toThrow(
    '请管理层在「待安排生产」另派工单',
  )
  expect((await get(`/prod/wo/draft?order=${order_no}`)).products).toMatchObject([{ qty: 60 }])
})

test('what is left of an operation without an owner is handed out: the order stays one of 100', async () => {
  const { post, dispatch, order, rt, ways } = await newPlant([{}])
  const no = await dispatch('货架', 100)
  await post('/prod/op/add', { no, name: '裁切', machine: '', owner: '陈国梁', ownerId: 2, qty: 10 })
  await ways.工序报工(30, no, 1)
  await post('/prod/op/add', { no, name: '裁切', machine: '', owner: '李小满', ownerId: 3, qty: 60 })
  const shares = async () =>
    (await order(no)).ops.map(({ qty, done, st }: Operation) => `${done}/${qty} ${st}`)
  expect(await shares()).toEqual(['0/10 待开始', '30/30 已完成', '0/60 待开始'])
  await post('/proc/report', { rt, step: 1, qty: 60, wo: no, by: WORKER })
  expect(await shares()).toEqual(['0/10 待开始', '30/30 已完成', '60/60 已完成'])
})

test('a work order is as far on the order’s page as on its own: half of two operations is half of the work', async () => {
  const { post, get, order, ways } = await newPlant()
  const sold = await post('/so/save', {
    customer_id: 0,
    customer_name: '远山',
    order_date: '',
    deliver_date: '',
    items: [{ product_code: '', product_name: '货架', unit: '件', qty: 100, price: 20 }],
  })
  const { order_no } = (await get(`/so/detail?id=${sold.id}`)).order
  const plan = { order: order_no, qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no, told } = await post('/prod/wo/save', plan)
  // Nobody was chosen, so there is nobody to be told by the user.
  expect(told).toBeUndefined()
  for (const name of ['裁切', '装配'])
    await post('/prod/op/add', { no, name, machine: '', owner: '李小满', ownerId: 3, qty: 100 })
  const progress = async () => [
    progressOf(await order(no)),
    (await get(`/sales/made?order=${order_no}`)).made,
  ]
  await ways.工序报工(60, no, 1)
  await ways.工序报工(30, no, 2)
  expect((await order(no)).ops).toMatchObject([{ st: '进行中' }, { st: '进行中' }])
  expect(await progress()).toEqual([45, 45])
  // What is made waits for the store, while the rest is being made.
  const { groups } = await get('/todo/board')
  expect(groups.find(({ type }: { type: string }) => type === 'receive').items).toMatchObject([
    { no, qty: 30 },
  ])
})

test('one piece of a sales order is spoilt: it is made again after the others, and who makes them hears of its end', async () => {
  const { post, get, chain, ways } = await newPlant()
  const { wo_id, no } = await chain()
  await ways.工序报工(10, no, 1)
  await post('/wo/finish', { wo_id, good_qty: 0, bad_qty: 1 })
  const [order] = (await get('/so/list')).list
  expect(order).toMatchObject({ makeable: true, making: true })
  await post('/so/deliver', { order_id: order.id, close: true, goods: [], confirmed: true })
  for (const role of ['manager', 'staff'] as const) {
    const { list } = await get('/notice/list', role)
    const stopped = list.filter(({ title }: { title: string }) => title === '⛔ 工单停止生产')
    expect([role, stopped]).toMatchObject([role, [{ record: no }]])
  }
})

test('a dispatch never takes another order’s pieces, and keeps its order when a second one arrives', async () => {
  const { post, get, rt, dispatch, order, ways, wages } = await newPlant()
  const first = await dispatch('货架', 100)
  const work = { rt, step: 2, qty: 100, hours: 0, plan: '', members: [WORKER.id] }
  const { no } = await post('/floor/dispatch/save', work)
  const line = { name: '甲线', wsId: '', type: '', leader: LEADER, members: [WORKER] }
  const { id: lineId } = await post('/line/save', line)
  const terms = { shift: '白班', by: '', note: '', members: [WORKER], steps: [2] }
  const toLine = await post('/line/dispatch', { lineId, rt, qty: 100, ...terms })
  const second = await dispatch('货架', 100)

  await ways.扫码报工(100, second)
  const open = async () => [
    (await get('/floor/tasks', 'staff')).map(({ done }: { done: number }) => done),
    (await get(`/lists/window?list=lineDispatches&key=${toLine.no}`)).rows[0].steps[0].done,
  ]
  expect(await open()).toEqual([[0], 0])
  expect([(await order(first)).done, (await order(second)).done]).toEqual([0, 100])
  await post('/floor/dispatch/done', { no })
  expect([(await order(first)).done, (await order(second)).done, await wages()]).toEqual([100, 100, 400])
  expect((await open())[1]).toBe(100)
})

test('pieces land on the order that the leader has ended, not on the next one', async () => {
  const { post, get, rt, dispatch, order, operation, station, ways } = await newPlant([{}])
  const first = await dispatch('货架', 100, '裁切')
  const second = await dispatch('货架', 100, '裁切')
  const { id } = await operation(first, 0)
  await post('/prod/op/start', { no: first, id })
  await post('/prod/op/done', { no: first, id })
  const offered = async () =>
    (await get(`/floor/step-orders?code=${station(1).code}`)).map(({ no }: { no: string }) => no)
  expect(await offered()).toEqual([first, second])
  await expect(post('/proc/report', { rt, step: 1, qty: 100, by: WORKER })).rejects.toThrow('请选择关联工单')
  await ways.扫码报工(100, first, 1)
  expect(await offered()).toEqual([second])
  expect([(await order(first)).done, (await order(second)).done]).toEqual([100, 0])
})

test('an operation that was ended early is on offer until its pieces are paid, also while the order goes on', async () => {
  const { post, get, dispatch, operation, station, ways } = await newPlant()
  const no = await dispatch('货架', 100, '裁切', '装配')
  const { id } = await operation(no, 0)
  await post('/prod/op/start', { no, id })
  await post('/prod/op/done', { no, id })
  const offered = async () => (await get(`/floor/step-orders?code=${station(1).code}`)).length
  expect(await offered()).toBe(1)
  await ways.扫码报工(100, no, 1)
  expect(await offered()).toBe(0)
})

test('where nobody names the hours, time pay goes by the standard ones in every way', async () => {
  for (const way of ['工序报工', '扫码报工', '派工完工'] as const) {
    const { dispatch, ways, wages } = await newPlant([{ mode: '计时', rate: 30, stdH: 1000 }])
    const no = await dispatch('货架', 100, '裁切')
    await ways[way](100, no, 1)
    expect([way, await wages()]).toEqual([way, 300])
  }
})

test('pieces that are made for a chain’s order count once in the plant’s efficiency', async () => {
  const { post, get, chain, ways } = await newPlant()
  const { wo_id, no } = await chain()
  const output = async () => piecesOf((await get('/oee/board')).total.output)
  await ways.工序报工(80, no)
  await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
  expect(await output()).toBe(100)
})

/** The ways in which a worker's pieces are paid. Each pair of them is tried by two people, or on two screens. */
const PAID = ['工序报工', '扫码报工', '生产报工', '产线派工', '工单工序'] as const

test.each(PAID)(
  'what was entered by %s is asked about on every other screen, and another order’s pieces never are',
  async (first) => {
    let tellsTwins = false
    const call: typeof app.call = (key, asked) =>
      app.call(
        key,
        tellsTwins && key.startsWith('POST')
          ? { ...asked, body: { twins: {}, ...(asked!.body as object) } }
          : asked,
      )
    const plant = await openPlant({ ...app, call }, ++companies, '货架', [{}])
    const { post, dispatch, order, ways, wages } = plant
    async function orderFor(qty: number) {
      const no = await dispatch('货架', qty)
      await post('/prod/op/add', { no, name: '裁切', machine: '', owner: '李小满', ownerId: 3, qty })
      return no
    }
    for (const second of PAID.filter((way) => way !== first)) {
      const [no, next] = [await orderFor(100), await orderFor(100)]
      const before = await wages()
      await ways[first](40, no, 1)
      tellsTwins = true
      await ways[second](40, next, 1)
      await expect(ways[second](40, no, 1), second).rejects.toThrow(/李小满 (已|报).*40件.*是同一批吗/)
      tellsTwins = false
      const counted = [(await order(no)).done, (await order(next)).done, (await wages()) - before]
      expect([second, ...counted]).toEqual([second, 40, 40, 40])
    }
  },
)

test('a manager who confirms what a colleague has entered is told, and it is paid once', async () => {
  const { post, get, dispatch, ways, operation, wages } = await newPlant([{}])
  const no = await dispatch('货架', 100, '裁切')
  const { log } = await ways.工序报工(40, no, 1)
  const { id: op_id } = await operation(no, 0)
  const report = { wo_no: no, op_id, op_seq: 1, op_name: '裁切', good_qty: 40, bad_qty: 0, remark: '' }
  await post('/prodreport/save', report, 'staff')
  const [{ id }] = (await get('/prodreport/list?pending=1')).list
  const confirm = { id, action: 'pass' }
  await expect(post('/prodreport/confirm', { ...confirm, twins: {} })).rejects.toThrow(
    /陈国梁 已为 李小满 报过 裁切 40件（PR-.*，WO-.*）。是同一批吗？$/,
  )
  const same = { ...confirm, twins: { [`work ${log.no} 3`]: 'same' } }
  expect(await post('/prodreport/confirm', same)).toEqual({ status: '已确认', isKnown: true })
  expect(await wages()).toBe(20)
})

test('a pick covers its quantity: what goes beyond it leaves the store', async () => {
  const { inside, post, get, dispatch, pick, station, onDuty } = await newPlant([{}])
  const no = await dispatch('货架', 200, '裁切')
  await pick(no, 120)
  await onDuty(1)
  const picked = async () => (await get(`/floor/step-orders?code=${station(1).code}`))[0].picked
  for (const [covered, qty] of [
    [120, 0],
    [20, 80],
  ]) {
    expect(await picked()).toEqual({ 'M-1 kg': covered })
    const inputs = [{ sku: 'M-1', name: '钢材', unit: 'kg', qty }]
    await post('/floor/quick-report', { ...station(1), qty: 100, hours: 0, inputs, wo: no }, 'staff')
  }
  expect(await inside((change) => stockAt(change, 'M-1', 'WH-01'))).toMatchObject({ qty: 800 })
  expect((await get(`/prod/wo/cost?no=${no}`)).cost).toBe(200 * 8)
})

test('a second planner reads what a colleague has handed out, and what was reported in any way', async () => {
  const { post, get, rt, dispatch, station, ways } = await newPlant([{}])
  const no = await dispatch('货架', 100)
  const standing = async () => {
    const [{ qty, done, left }] = await get(`/floor/step-orders?code=${station(1).code}`)
    return [qty, done, left]
  }
  await ways.工序报工(10, no, 1)
  expect(await standing()).toEqual([100, 10, 90])
  await post('/floor/dispatch/save', { rt, step: 1, qty: 50, hours: 0, plan: '', members: [WORKER.id] })
  expect(await standing()).toEqual([100, 10, 40])
  const line = { name: '甲线', wsId: '', type: '', leader: LEADER, members: [LEADER] }
  const { id: lineId } = await post('/line/save', line)
  const terms = { shift: '白班', by: '', note: '', members: [LEADER], steps: [1] }
  await post('/line/dispatch', { lineId, rt, qty: 30, ...terms })
  expect(await standing()).toEqual([100, 10, 10])
  await ways.扫码报工(20, no, 1)
  expect(await standing()).toEqual([100, 30, 10])
})

test('an operation’s owner, a dispatch and a line are never proposed the same pieces', async () => {
  const { post, get, rt, dispatch, station } = await newPlant([{}])
  const no = await dispatch('货架', 100)
  const left = async () => (await get(`/floor/step-orders?code=${station(1).code}`))[0].left
  await post('/prod/op/add', { no, name: '裁切', machine: '', owner: '李小满', ownerId: 3, qty: 40 })
  expect(await left()).toBe(60)
  await post('/floor/dispatch/save', { rt, step: 1, qty: 50, hours: 0, plan: '', members: [LEADER.id] })
  expect(await left()).toBe(10)
  await post('/prod/op/add', { no, name: '裁切', machine: '', owner: '岚峪', ownerId: 1, qty: 10 })
  expect(await left()).toBe(0)
})

test('a sales order that was dispatched as a whole has nothing left to dispatch', async () => {
  const { get, dispatch } = await newPlant()
  await dispatch('货架', 100)
  const { products } = await get(`/prod/wo/draft?order=${encodeURIComponent('A-货架')}`)
  expect(products).toMatchObject([{ qty: 0, unit: '件' }])
})

test('an older page hands nothing more out for a work order that has ended, whose pieces are still paid', async () => {
  const { post, rt, dispatch, operation, pick, ways, wages } = await newPlant([{}])
  const no = await dispatch('货架', 100, '裁切')
  await pick(no)
  await post('/prod/wo/report', { no, qty: 40 })
  const { id } = await operation(no, 0)
  await post('/prod/op/start', { no, id })
  await post('/prod/op/done', { no, id })
  await post('/prod/wo/received', { no, confirmed: true })

  const line = { name: '甲线', wsId: '', type: '', leader: LEADER, members: [LEADER] }
  const { id: lineId } = await post('/line/save', line)
  const terms = { shift: '白班', by: '', note: '', members: [LEADER], steps: [1] }
  const over = `工单 ${no} 已结束`
  for (const [path, body] of [
    ['/floor/dispatch/save', { rt, step: 1, qty: 60, hours: 0, plan: '', members: [WORKER.id], wo: no }],
    ['/line/dispatch', { lineId, rt, qty: 60, wo: no, ...terms }],
    ['/prod/op/add', { no, name: '包装', machine: '', owner: '李小满', ownerId: 3, qty: 60 }],
    ['/prod/wo/pick', { no, sku: 'M-1', wh: 'WH-01', qty: 1, by: '' }],
    ['/bom/pick', { no }],
  ] as const)
    await expect(post(path, body), path).rejects.toThrow(over)
  await ways.工序报工(40, no, 1)
  expect(await wages()).toBe(20)
})

test('the next worker hears that it is their turn, however the operation before has ended', async () => {
  for (const way of ['工序报工', '扫码报工', '生产报工', '工单工序', '派工完工'] as const) {
    const { inside, post, dispatch, ways } = await newPlant([{}, { name: '装配' }, { name: '包装' }])
    const no = await dispatch('货架', 100)
    const of = { no, machine: '', qty: 100 }
    await post('/prod/op/add', { ...of, name: '裁切', owner: '李小满', ownerId: 3 })
    await post('/prod/op/add', { ...of, name: '装配', owner: '陈国梁', ownerId: 2 })
    const told = () =>
      inside(async ({ sql, session }) => {
        const rows = await sql<{ user_id: number; content: string }>`
          select user_id, content from notices where company = ${session.company} and title = ${'▶ 轮到你的工序'}`
        return rows.map((row) => [row.user_id, row.content])
      })
    await ways[way](40, no, 1)
    expect([way, await told()]).toEqual([way, []])
    await ways[way](60, no, 1)
    expect([way, await told()]).toEqual([way, [[2, expect.stringContaining(`${no} 第2道 装配`)]]])
  }
})

test('what colleagues have made of a dispatched order is nobody’s task any more, and isn’t paid again', async () => {
  for (const [made, rest] of [
    [100, 0],
    [70, 30],
  ] as const) {
    const { post, get, rt, dispatch, wages } = await newPlant([{}])
    const no = await dispatch('货架', 100, '裁切')
    const work = { rt, step: 1, qty: 100, hours: 0, plan: '', wo: no, members: [WORKER.id] }
    const { no: dispatched } = await post('/floor/dispatch/save', work)
    const by = { id: 'u2', name: '陈国梁' }
    const { log } = await post('/proc/report', { rt, step: 1, qty: made, wo: no, by })
    expect(await get('/floor/tasks', 'staff')).toHaveLength(rest ? 1 : 0)
    const done = (twins: object) => post('/floor/dispatch/done', { no: dispatched, twins })
    await expect(done({})).rejects.toThrow(`陈国梁 报过 裁切 ${made}件`)
    await done({ [`work ${log.no} 1`]: 'same' })
    expect(await wages()).toBe((made + rest) / 2)
  }
})

test('whoever ends a dispatch that a colleague has worked on reads their name', async () => {
  const { post, rt, dispatch } = await newPlant([{}])
  const wo = await dispatch('货架', 40)
  const work = { rt, step: 1, qty: 40, hours: 0, plan: '', members: [WORKER.id], wo }
  const { no } = await post('/floor/dispatch/save', work)
  for (const [qty, by] of [[15, WORKER] as const, [25, { id: 'u2', name: '陈国梁' }] as const])
    await post('/proc/report', { rt, step: 1, qty, wo, by })
  await expect(post('/floor/dispatch/done', { no, twins: {} })).rejects.toThrow('陈国梁 报过 裁切 25件')
})

test('a dispatch that was made after its pieces had been reported asks before it pays them again', async () => {
  const { post, get, rt, dispatch, order, ways, wages } = await newPlant([{}])
  const no = await dispatch('货架', 200)
  const handOut = async () =>
    (await post('/floor/dispatch/save', { rt, step: 1, qty: 40, hours: 0, plan: '', members: [WORKER.id] }))
      .no
  const log = await ways.工序报工(40, no, 1)
  const late = await handOut()
  await expect(post('/floor/dispatch/done', { no: late, twins: {} })).rejects.toThrow(
    /陈国梁 已为 李小满 报过 裁切 40件.*是同一批吗？$/,
  )
  await post('/floor/dispatch/done', { no: late, twins: { [`work ${log.log.no} 1`]: 'same' } })
  expect([(await order(no)).done, await wages()]).toEqual([40, 20])
  // What has counted on an earlier dispatch is none of the next one's.
  for (const way of ['report', 'done']) {
    const next = await handOut()
    if (way === 'report') await ways.扫码报工(40, no, 1)
    else await post('/floor/dispatch/done', { no: next, twins: {} })
  }
  expect((await get('/floor/dispatch/totals')).open).toBe(0)
  expect([(await order(no)).done, await wages()]).toEqual([120, 60])
})

test('a corrected report never fills what was handed out since, even on the same day', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  const { post, get, rt, dispatch, ways } = await newPlant([{}])
  const no = await dispatch('货架', 200)
  const { log } = await ways.工序报工(10, no, 1)
  vi.setSystemTime(Date.now() + MINUTE)
  await post('/floor/dispatch/save', { rt, step: 1, qty: 50, hours: 0, plan: '', members: [WORKER.id] })
  await post('/proc/undo', { no: log.no, qty: 40 })
  expect(await get('/floor/tasks', 'staff')).toMatchObject([{ qty: 50, done: 0 }])
})

test('a line is free once colleagues have finished its work order, and goes on where that was a mistake', async () => {
  const { post, get, rt, dispatch, pick, ways } = await newPlant([{}])
  const no = await dispatch('货架', 100)
  await pick(no)
  const line = { name: '甲线', wsId: '', type: '', leader: LEADER, members: [LEADER] }
  const { id: lineId } = await post('/line/save', line)
  const terms = { shift: '白班', by: '', note: '', members: [LEADER], steps: [1] }
  const { no: dispatched } = await post('/line/dispatch', { lineId, rt, qty: 100, wo: no, ...terms })
  const making = async () => (await get('/lists?lines=')).lines.rows[0][1].cur?.dp
  const { log } = await ways.工序报工(100, no, 1)
  expect(await making()).toBeUndefined()
  await post('/proc/undo', { no: log.no, qty: 40 })
  expect(await making()).toBe(dispatched)
  await ways.工序报工(60, no, 1)
  await post('/prod/wo/receive', { no, qty: 100, wh: 'WH-02', loc: '', quality: '合格' })
  await post('/line/del', { id: lineId })
})

test('who has a dispatch of their own and one with their line fills the first and then the other', async () => {
  const { post, get, rt, dispatch, order, ways } = await newPlant()
  const wo = await dispatch('货架', 100)
  const work = { rt, step: 2, qty: 40, hours: 0, plan: '', wo, members: [WORKER.id] }
  const { no: own } = await post('/floor/dispatch/save', work)
  const line = { name: '甲线', wsId: '', type: '', leader: LEADER, members: [WORKER] }
  const { id: lineId } = await post('/line/save', line)
  const terms = { shift: '白班', by: '', note: '', members: [WORKER], steps: [2] }
  const toLine = await post('/line/dispatch', { lineId, rt, qty: 60, wo, ...terms })
  const reported = async () => [
    (await get('/lists/window?list=stepDispatches&key=' + own)).rows[0].reported,
    (await get(`/lists/window?list=lineDispatches&key=${toLine.no}`)).rows[0].steps[0].done,
  ]
  await post('/line/dispatch/report', { no: toLine.no, seq: 2, qty: 15, by: WORKER })
  expect(await reported()).toEqual([0, 15])
  await ways.扫码报工(50, wo)
  expect(await reported()).toEqual([40, 25])
  await ways.工序报工(35, wo)
  expect([await reported(), (await order(wo)).done]).toEqual([[40, 60], 100])
})
