/*
 * Drives the running test app through its HTTP routes and checks routings, step reports, line
 * dispatches, workshops, factory costs, wages and operation boards. Requests go in through `post`
 * and `get`, while `plant` reads the stored records behind them, so a test can compare the answer
 * with what was kept. Many expected figures rest on the demo records of the company, such as the
 * next free number or the reports already in the log. Within a test the calls build on one
 * another, so their order matters.
 */
import { expect, test } from 'vitest'
import { dayText, monthBefore, thisMonth } from '../../../api/times'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { bookedFor } from '../../testing/books'
import { stockAt } from '../../warehouse/stock/rows'
import { WORKORDERS } from '../orders/records'
import { kwhPricesOf } from './factories'
import { PROCESS_LOGS } from './process-logs'
import { LINE_DISPATCHES, LINES, ROUTINGS, WORKSHOPS } from './records'

const app = await shareTestApp()
/**
 * Stands in for a request's context where records are read directly. It names just the company,
 * without a user.
 */
const plant = { sql: app.database.sql, session: { company: COMPANY } }
/**
 * Answers the whole response, so that a test can look at `status`, `ok`, `msg` or `data`. Without
 * a token the manager is asking.
 */
const post = (path: string, body: object, token = app.manager) => app.call(`POST ${path}`, { token, body })
/**
 * Hands out just `data`, so a refusal's status or message can't be seen through it.
 */
const get = async (path: string, token = app.manager) => (await app.call(`GET ${path}`, { token })).data
const lineOf = async (id: string) => (await LINES.get(plant, id))!
/** Somebody whom a form names by a typed text. */
const typed = (name: string) => ({ id: '', name })
const newestNotice = async () => (await get('/notice/list')).list[0]

test('a supervisor saves routings, a worker does not, and a stale editor is refused', async () => {
  const couplets = (await ROUTINGS.get(plant, 'RT-CL28'))!
  const [printing, cutting] = couplets.steps
  // Both steps come from another routing and bring its ids along. The new routing knows none of
  // them, so they are numbered 1 and 2 in the order given here: cutting is 1, printing is 2.
  const steps = [
    { ...cutting, outSku: '', outName: '半成品·福字坯（已烫金）', stray: 1 },
    { ...printing, outKind: 'none' },
  ]
  const fresh = { prod: ' 窗花 ', unit: '张', base: 5000, steps }
  expect((await post('/route/save', fresh, app.staff)).status).toBe(403)
  expect((await post('/route/save', { ...fresh, base: 0 })).ok).toBe(false)
  expect((await post('/route/save', fresh)).data).toEqual({ code: 'RT-04' })
  const made = (await ROUTINGS.get(plant, 'RT-04'))!
  // The typed output name has found its goods number, the spaces around the product are gone, and
  // the step with the output kind `none` has lost its number and quantity.
  expect(made).toMatchObject({
    prod: '窗花',
    steps: [
      { seq: 1, outSku: 'S-002' },
      { seq: 2, outSku: '', outQty: 0 },
    ],
  })
  expect(made.steps[0]).not.toHaveProperty('stray')

  const { code, unit } = made
  // `was` is what the editor had on screen and `now` what it wants. Just the fields named there
  // are sent.
  const edit = (was: object, now: object) => post('/route/save', { code, was, now })
  expect((await edit({ unit }, { unit: '套' })).ok).toBe(true)
  // This editor still believes the unit that the save above has replaced, so it is refused and
  // told the newer value.
  expect((await edit({ unit }, { unit: '幅' })).msg).toBe('「单位」刚被其他人改为「套」，请核对后再保存')
  // The unit has changed since `made` was read, but the steps haven't, so this edit is still
  // accepted. The ids travel with their steps while `seq` is counted anew.
  expect((await edit({ steps: made.steps }, { steps: made.steps.toReversed() })).ok).toBe(true)
  expect(await ROUTINGS.get(plant, code)).toMatchObject({
    unit: '套',
    steps: [
      { id: 2, seq: 1 },
      { id: 1, seq: 2 },
    ],
  })
})

test('a report pays by the routing, takes what the line-side store holds, and tells what it lacked', async () => {
  // The `wage` of 999 is sent on purpose: what counts is the routing's rate, as the 1500 below
  // shows.
  const report = (rt: string, step: number, qty: number, more = {}) =>
    post('/proc/report', { rt, step, qty, wo: 'WO-2201', by: typed('李小满'), wage: 999, ...more })
  expect((await report('RT-CL28', 1, 0)).msg).toBe('请填写完成数量')
  expect((await report('RT-CL28', 1, 5, { wo: 'WO-1' })).msg).toBe('工单不存在')
  expect((await report('RT-3C28', 2, 5)).msg).toContain('请重新选择关联工单')

  const { log, consumed } = (await report('RT-CL28', 3, 50_000)).data
  // 50,000 pieces at 0.03 make 1500, and 48,500 is 97% of what was reported.
  expect(log).toMatchObject({ no: expect.stringMatching(/^PR-\d{4}-004$/), wage: 1500, out: 48_500 })
  // Another work order's 6 stay.
  expect(consumed).toEqual([{ sku: 'P-012', name: '烫金箔 金色', unit: '卷', used: 15, taken: 8 }])
  // Just the 8 rolls that were taken are booked, not the 15 used: 2080 is 8 times 260.
  expect(await bookedFor(app, app.admin, '耗材消耗')).toEqual(['5001 2080, 1403 -2080'])
  expect((await stockAt(plant, 'P-012', 'WH-05'))!.qty).toBe(6)
  // The same step was refused above with a work order that doesn't suit it; without any it passes.
  // The material it lacked is told with `taken` 0.
  expect((await report('RT-3C28', 2, 10_000, { wo: '' })).data.consumed).toMatchObject([
    { used: 1.2, taken: 0 },
  ])

  const { all, today, steps, people } = await get('/proc/summary')
  // Today's 1580 is the 1500 from above and 80 for the 10,000 pieces. The other three reports were
  // in the log before.
  expect([all, today]).toEqual([
    { reports: 5, wage: 2188.66 },
    { reports: 2, wage: 1580 },
  ])
  // The 59,702 pieces are today's 50,000 and 9,702 from before, all at 0.03.
  expect(steps.slice(0, 2)).toMatchObject([
    { step: '印刷黄' },
    { step: '烫金', done: [{ qty: 59_702 }], wage: 1791.06 },
  ])
  expect(people[0]).toEqual({ by: '李小满', reports: 3, wage: 1697.6 })
})

test('reports sent at once both count, and the last one frees the line', async () => {
  // The steps are given out of order on purpose; the dispatch lists them by the routing's order,
  // as its final figures show.
  const order = {
    lineId: 'L-01',
    rt: 'RT-FZ35',
    qty: 1000,
    steps: [2, 1],
    members: [{ id: 'u3', name: '李小满' }],
    shift: '夜班',
    by: '',
    note: '',
  }
  expect((await post('/line/dispatch', order, app.staff)).status).toBe(403)
  expect((await post('/line/dispatch', { ...order, members: [typed('外人')] })).msg).toContain('不在本线')
  // Has to be read before the new dispatch is made, since it is the one that the line holds until
  // then.
  const [earlier] = await LINE_DISPATCHES.all(plant)
  const { no } = (await post('/line/dispatch', order)).data
  expect(no).toMatch(/^DP-\d{4}-003$/)
  expect(await newestNotice()).toMatchObject({
    title: '🏭 新派工单',
    content: '一号胶印线 烫金福字 35cm 1,000张（2 道工序）',
  })

  const report = (seq: number, qty: number, token = app.admin, dispatch = no) =>
    post('/line/dispatch/report', { no: dispatch, seq, qty, by: typed('李小满') }, token)
  // Two users report at the same moment. If one overwrote the other, the line would show 300 or
  // 150 instead of 450, which is the mean of 900 at the first step and 0 at the second.
  await Promise.all([report(1, 600), report(1, 300, app.manager)])
  expect((await lineOf('L-01')).cur).toMatchObject({ dp: no, done: 450 })
  await report(1, 300)
  await report(2, 400)
  // The dispatch that the line held before finishes without touching it.
  await report(1, 25_000, app.admin, earlier!.no)
  expect((await LINE_DISPATCHES.get(plant, earlier!.no))!.st).toBe('已完工')
  // Each step counts up to the ordered 1000 at most: the first has 1200, the second 400, so the
  // line shows (1000 + 400) / 2 = 700.
  expect((await lineOf('L-01')).cur!.done).toBe(700)
  expect((await post('/line/del', { id: 'L-01' }, app.admin)).msg).toBe('该产线在产中，不能删除')

  await report(2, 700)
  // The surplus stays in the steps' own figures: 600 + 300 + 300 and 400 + 700.
  expect(await LINE_DISPATCHES.get(plant, no)).toMatchObject({
    st: '已完工',
    steps: [{ done: 1200 }, { done: 1100 }],
  })
  expect((await lineOf('L-01')).cur).toBeUndefined()
  // Each report leaves a log under the dispatch's number. The first step pays 0.018 a piece, so
  // 300, 300 and 600 give 5.4, 5.4 and 10.8; the second pays 0.035, so 400 and 700 give 14 and
  // 24.5. Sorting makes the outcome independent of which simultaneous report came first.
  expect(
    (await PROCESS_LOGS.all(plant))
      .flatMap(({ wo, wage }) => (wo === no ? wage : []))
      .toSorted((a, b) => a - b),
  ).toEqual([5.4, 5.4, 10.8, 14, 24.5])
})

test('workshops and lines keep unique ids, and a step keeps its equipment', async () => {
  const admin = (path: string, body: object) => post(path, body, app.admin)
  const workshop = { name: '数码车间', mgr: typed(''), area: 0, note: '' }
  expect((await post('/workshop/save', workshop)).status).toBe(403)
  expect((await admin('/workshop/del', { id: 'WS-03' })).msg).toBe('该车间下还有 1 条产线，请先移走')
  // The workshop can go only once its one line is gone.
  await admin('/line/del', { id: 'L-03' })
  await admin('/workshop/del', { id: 'WS-03' })
  await admin('/workshop/save', workshop)
  // The new workshop gets WS-05 and doesn't fill the gap that WS-03 has left.
  expect((await WORKSHOPS.all(plant)).map(({ id }) => id)).toEqual(['WS-01', 'WS-02', 'WS-04', 'WS-05'])
  await admin('/line/save', {
    name: '数码线',
    wsId: 'WS-05',
    type: '',
    leader: typed('陈国梁'),
    members: [],
  })
  // The leader was typed without an id and the member list was empty, yet he is found and counts
  // as a member.
  expect(await lineOf('L-06')).toMatchObject({
    members: [{ id: 'u2', name: '陈国梁' }],
    st: '待机',
    steps: [],
  })

  // The middle step has no name and is dropped, which leaves ids 1 and 3.
  const steps = ['印刷', '', '烘干'].map((name, at) => ({ id: at + 1, name, speed: 12_000, unit: '' }))
  // `was` has to hold the same four fields as `now`. The equipment isn't among them, so the test
  // can tell whether saving them loses it.
  const shown = (await lineOf('L-01')).steps.map(({ id, name, speed, unit }) => ({ id, name, speed, unit }))
  const edit = { id: 'L-01', was: { steps: shown }, now: { steps } }
  // Both remaining steps run at 12,000, and 96,000 is eight times that: the speeds of the steps
  // aren't added up.
  expect((await admin('/line/steps', edit)).data).toEqual({ steps: 2, capacity: 96_000 })
  const line = await lineOf('L-01')
  expect(line).toMatchObject({
    cap: 9.6,
    unit: '万件/日',
    steps: [{ motor: { kw: 22 } }, { energy: { rate: 45 } }],
  })
  // Id 2 belonged to the nameless step, so it is unknown by now, although the line still has two
  // steps.
  expect((await admin('/line/step/del', { id: 'L-01', step: 2 })).msg).toContain('可能已被删除')
  expect((await admin('/line/step/del', { id: 'L-02', step: 1 })).msg).toBe('至少保留一道工序')
})

test('an assigned work order starts, and so does its line', async () => {
  await post('/line/assign', { id: 'L-04', wo: 'WO-2201' })
  expect(await lineOf('L-04')).toMatchObject({ st: '运行', util: 35, wo: 'WO-2201' })
  expect((await WORKORDERS.get(plant, 'WO-2201'))!.st).toBe('生产中')
  // Both ask for the same state. If a switch merely turned the state round, the second would start
  // the line again.
  await Promise.all(
    [app.manager, app.staff].map((token) => post('/line/switch', { id: 'L-05', run: false }, token)),
  )
  expect(await lineOf('L-05')).toMatchObject({ st: '停机维护', util: 0 })
  await post('/line/assign', { id: 'L-05', wo: 'WO-2202' }, app.staff)
  expect((await lineOf('L-05')).util).toBe(55)
  expect((await newestNotice()).title).toBe('📋 产线已分配工单')
})

test('the factory tree reckons unit costs, and a deletion takes everything below', async () => {
  const tree = async () => (await get('/fac/tree')).factories
  await post('/fac/save', { level: 'factory', name: '一厂' })
  const factory_id = (await tree())[0].id
  // The id exists, but it is a factory's, so it can't serve as a workshop.
  expect((await post('/fac/save', { level: 'line', name: '线', workshop_id: factory_id })).msg).toContain(
    '车间不存在',
  )
  await post('/fac/save', { level: 'workshop', name: '车间', factory_id })
  await post('/fac/save', { level: 'line', name: '线', workshop_id: (await tree())[0].workshops[0].id })
  const line_id = (await tree())[0].workshops[0].lines[0].id
  const figures = {
    mat_in_qty: '2',
    mat_price: '5',
    energy_kwh: '1',
    man_hours: '0.5',
    man_rate: '30',
    loss_rate: '10',
    mat_out_qty: '4',
  }
  const op = { level: 'op', name: '开料', line_id, ...figures }
  expect((await post('/fac/save', { ...op, mat_price: '五' })).msg).toContain('材料单价')
  await post('/fac/save', op)
  expect((await post('/fac/op/apply', { line_id, code: 'general' })).data).toEqual({ count: 5 })
  const { ops, total } = await get(`/fac/cost?line_id=${line_id}`)
  // Each part is divided by the 4 pieces that come out: material 2 × 5 / 4 = 2.5, energy 1 × 0.85
  // / 4 = 0.2125, labour 0.5 × 30 / 4 = 3.75. The loss is 10% of their sum, 0.64625, which makes
  // 7.10875 in all. The applied operations add nothing yet.
  expect(total).toEqual({ mat: 2.5, en: 0.21, lab: 3.75, loss: 0.65, unit: 7.11 })
  expect(ops.slice(0, 2)).toMatchObject([
    { seq: 1, c_unit: 7.11 },
    { seq: 2, name: '下料', c_unit: 0 },
  ])
  await post('/fac/energy', { price: 4.85 })
  // Energy is now 4.85 / 4 = 1.2125, so the unit costs 7.4625 × 1.1 = 8.20875.
  expect((await get(`/fac/cost?line_id=${line_id}`)).total.unit).toBe(8.21)

  // It was mistyped last month.
  const [before, mistyped] = [2, 1].map((back) => monthBefore(thisMonth(), back))
  // One month before, counted with -1, is next month: a price can't be entered ahead.
  expect((await post('/fac/energy', { price: 1, from: monthBefore(thisMonth(), -1) })).msg).toContain(
    '生效月份',
  )
  await post('/fac/energy', { price: 0.9, from: mistyped })
  const priceOn = await kwhPricesOf(plant)
  // The new price holds from the first day of its month and leaves the month before at 0.85. The
  // 4.85 entered above no longer counts either, as the last value shows.
  expect([`${before}-28`, `${mistyped}-01`, undefined].map(priceOn)).toEqual([0.85, 0.9, 0.9])

  await post('/fac/save', { level: 'line', name: '瓶盖线', workshop_id: (await tree())[0].workshops[0].id })
  const caps = (await tree())[0].workshops[0].lines[1].id
  const cap = { mat_in_qty: '1', mat_price: '0.008', mat_out_qty: '1', loss_rate: '0' }
  const free = { energy_kwh: '0', man_hours: '0', man_rate: '0' }
  await post('/fac/save', { level: 'op', name: '压制', line_id: caps, ...cap, ...free })
  // A cost below one cent keeps its third decimal; rounded to two it would read 0.01.
  expect((await get(`/fac/cost?line_id=${caps}`)).total).toMatchObject({ mat: 0.008, unit: 0.008 })

  const stranger = await app.signIn('admin', OTHER_COMPANY)
  expect((await post('/fac/del', { level: 'factory', id: factory_id }, stranger)).ok).toBe(false)
  await post('/fac/del', { level: 'factory', id: factory_id })
  // Just the factory was deleted by name; its workshop and both lines have gone with it.
  expect(await plant.sql`select id from factory_nodes`).toEqual([])
})

test('a batch of wages is saved whole or not at all', async () => {
  await post('/routing/apply', { code: 'general' })
  await post('/routing/save', { name: '巡检', wage_type: 'hourly', unit: '件', wage: 25 })
  const last = async () => (await get('/routing/list')).list.at(-1)
  const item = { id: (await last()).id, was: { wage: 25 }, now: { wage: 28 } }
  // The valid item comes first and the failing one second, so a batch that saved item by item
  // would already have changed the wage to 28.
  expect((await post('/routing/wage/batch', { items: [item, { ...item, id: 1 }] })).ok).toBe(false)
  expect(await last()).toMatchObject({ seq: 6, wage: 25, unit: '件' })
  await post('/routing/wage/batch', { items: [item] })
  expect(await last()).toMatchObject({ wage: 28, wage_type: 'hourly' })
})

test('an operation’s board counts its reports, but not the rejected ones', async () => {
  const board = () => get(`/prod/op/board?op=${encodeURIComponent('模切')}`)
  const report = { wo_no: 'WO-2201', op_seq: 2, op_name: '模切', bad_qty: 5, remark: '' }
  for (const good_qty of [9500, 700]) await post('/prodreport/save', { ...report, good_qty }, app.staff)
  // `recent` begins with the newest report, so the one with 700 pieces is rejected.
  await post('/prodreport/confirm', { id: (await board()).recent[0].id, action: 'reject' })
  // The rejected report has left the totals, its 5 bad pieces included, but it is still listed.
  expect(await board()).toMatchObject({
    today: { cnt: 1, good: [{ qty: 9500, unit: '件' }], bad: [{ qty: 5 }] },
    orders: [{ wo_no: 'WO-2201', op_seq: 2, rep_good: 9500, progress: 19 }],
    recent: [{ status: '已驳回' }, { status: '待确认' }],
  })

  // An order that is made in 万张 is told in its unit, and counted by the piece.
  const order = (await WORKORDERS.get(plant, 'WO-2201'))!
  // One 万张 is 10,000 sheets, so the 1.5 reported below count as 15,000 pieces beside the 9,500.
  const large = { ...order, no: 'WO-2299', qty: 5, unit: '万张' }
  await app.database.change(({ sql }) => WORKORDERS.put({ ...plant, sql }, large))
  await post('/prodreport/save', { ...report, wo_no: 'WO-2299', good_qty: 1.5, bad_qty: 0 })
  const { today, orders, recent } = await board()
  // 24,500 good pieces beside 5 bad ones are 99.98%, told as 99.9: the rate isn't rounded up to
  // 100 while there are bad pieces.
  expect(today).toMatchObject({ cnt: 2, good: [{ qty: 24_500, unit: '件' }], rate: 99.9 })
  expect(orders).toContainEqual(expect.objectContaining({ wo_no: 'WO-2299', qty: 5, unit: '万张' }))
  expect(recent[0]).toMatchObject({ good_qty: 1.5, unit: '万张' })

  // What was reported by scanning the step's code is there too.
  const [scanned] = await PROCESS_LOGS.all(plant, { newest: 1 })
  // A stored log serves as the pattern, so that all its other fields are filled. Its number is
  // changed to make it a new record, and `report` is cleared because no form report belongs to it.
  const pieces = { step: '模切', qty: 300, unit: '张', bad: 0, date: dayText(), by: '李小满' }
  await app.database.change(({ sql }) =>
    PROCESS_LOGS.put({ ...plant, sql }, { ...scanned!, ...pieces, no: 'PR-9', report: undefined }),
  )
  const after = await board()
  expect(after.today).toMatchObject({ cnt: 3, good: [{ qty: 24_800 }], bad: [{ qty: 5 }] })
  // A scanned report counts as confirmed at once, while those from the form wait for a supervisor.
  expect(after.recent).toContainEqual(
    expect.objectContaining({ good_qty: 300, unit: '张', user_name: '李小满', status: '已确认' }),
  )
})

test('a real company’s line starts without a made-up load', async () => {
  const owner = await app.signIn('admin', OTHER_COMPANY)
  const line = { name: '装配线', type: '装配', team: '', leader: typed(''), machines: [], cap: 10 }
  const { id } = (await post('/line/new', line, owner)).data
  await post('/line/switch', { id, run: true }, owner)
  // The lines of the demo company showed a load of 35 or 55 once they had work; here the line runs
  // and the load stays 0.
  expect(await LINES.get({ ...plant, session: { company: OTHER_COMPANY } }, id)).toMatchObject({
    st: '运行',
    util: 0,
  })
})
