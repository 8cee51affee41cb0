/*
 * Reports the same work along different roads and checks that pieces, wages, stock and costs agree
 * afterwards. Each test opens a plant with its own routing, dispatches orders, and reports through
 * `ways` or directly through the routes. Then it reads back the order's `done`, the day's output,
 * the wages, and the costs where material or labour matters. Two rules recur: a piece that is told
 * of twice counts once, and a worker may be paid for pieces that no longer count. The order of
 * calls is often the point of a test, so several run the same calls in more than one order.
 */
import { expect, test } from 'vitest'
import type { Operation } from '../../../api/production/orders/work-orders'
import { sum } from '../../../api/money'
import { dayText, thisMonth } from '../../../api/times'
import { pieceWork } from '../../hr/pay/piece-work'
import { employeesOf } from '../../org/employees'
import { ORDERS, demoOrders } from '../../sales/orders/orders'
import { shareTestApp } from '../../testing/app'
import { openPlant as openPlantOf, piecesOf, WORKER } from '../../testing/plant'
import { stockShelf } from '../../testing/shelf'
import { stockAt } from '../../warehouse/stock/rows'
import { finishedSince, madeSince, namedAt } from './daily-output'
import { PROCESS_LOGS } from '../structure/process-logs'
import { ROUTINGS } from '../structure/records'

const app = await shareTestApp()
/**
 * Raised before each plant, also within a test. Loops that open several plants therefore start
 * with no logs, wages or stock from the round before.
 */
let companies = 7200

/**
 * Without steps of its own, a plant gets two: a piece earns ¥0.5 at step 1 and ¥2 at step 2, as
 * the sums below show. A way that is given no step reports at step 2, the last, which is the one
 * that finishes goods.
 */
const openPlant = (prod?: string, steps?: object[]) => openPlantOf(app, ++companies, prod, steps)

test('a report goes to the order of its product, and no other takes it', async () => {
  const { route, dispatch, order, ways } = await openPlant()
  await route('托盘')
  const [shelves, pallets] = [await dispatch('货架', 100), await dispatch('托盘', 100)]
  // The plant's own routing makes shelves, so the pallets' order is refused for its step, although
  // it is open and has 100 pieces left. The same report without an order finds the shelves' order
  // by itself.
  await expect(ways.工序报工(100, pallets)).rejects.toThrow('请重新选择关联工单')
  await ways.工序报工(100)
  expect([(await order(shelves)).done, (await order(pallets)).done]).toEqual([100, 0])
})

test('a scan counts on the only order, whoever is named for the operation, and takes no steel twice', async () => {
  // With a single step, step 1 is also the last one, so a scan there moves the order's `done` as
  // well as the wages.
  const { inside, dispatch, order, pick, ways, wages } = await openPlant('货架', [{}])
  const no = await dispatch('货架', 100, '裁切')
  await pick(no, 100)
  await ways.扫码报工(100, undefined, 1)
  // The pick has already taken the 100 kg, which leaves 900. Had the scan taken its material
  // again, 800 would be left.
  expect(await inside((change) => stockAt(change, 'M-1', 'WH-01'))).toMatchObject({ qty: 900 })
  expect([(await order(no)).done, await wages()]).toEqual([100, 50])
  // Of two orders, only the worker knows.
  for (const _ of [1, 2]) await dispatch('货架', 100)
  // Both new orders have room for the 5 pieces, so the scan is refused instead of being put on one
  // of them by chance.
  await expect(ways.扫码报工(5, undefined, 1)).rejects.toThrow('请选择关联工单')
})

test('pieces that workers report for a chain’s work order count once, and its material is offered as issued', async () => {
  const { post, get, chain, station, ways, today, wages } = await openPlant()
  await post('/cost/bom/save', {
    product_code: 'G1',
    product_name: '货架',
    mat_name: '',
    sku: 'M-1',
    qty: 1,
    loss_pct: 0,
  })
  const { wo_id, no } = await chain()
  await post('/wo/issue', { wo_id })
  // The bill of materials asks for 1 kg a piece, so issuing for 100 pieces shows as 100 kg picked.
  // Step 1 is offered the chain's order like one from production, with all 100 pieces left.
  expect(await get(`/floor/step-orders?code=${station(1).code}`)).toMatchObject([
    { no, prod: '货架', qty: 100, done: 0, left: 100, picked: { 'M-1 kg': 100 }, isByRouting: true },
  ])

  await ways.扫码报工(100, no, 1)
  await ways.工序报工(60, no)
  await ways.扫码报工(20)
  // The 100 at step 1 earn ¥50 but finish nothing. Only the 60 and 20 at the last step are output:
  // 80 pieces, which earn ¥160 more. The 20 were scanned without an order and still reached the
  // only one there is.
  expect([await today(), await wages()]).toEqual([80, 100 * 0.5 + 80 * 2])
  await post('/wo/finish', { wo_id, good_qty: 70, bad_qty: 0 })
  // The 70 that the chain finishes are among the 80 that workers have reported, so the day stays
  // at 80. The next 30 bring the chain to 100, which is more than 80, and the day follows to 100.
  expect(await today()).toBe(80)
  await post('/wo/finish', { wo_id, good_qty: 30, bad_qty: 0 })
  expect(await today()).toBe(100)
  await post('/cost/wo/calc')
  const { cost } = await get(`/cost/wo/detail?wo_no=${no}`)
  expect(cost).toMatchObject({ mat_cost: 100 * 8, labor_cost: 100 * 0.5 + 80 * 2 })
})

test('material that scan reports take is a cost of their work order, each time', async () => {
  const { post, get, dispatch, station, onDuty } = await openPlant('货架', [{}])
  const no = await dispatch('货架', 100, '裁切')
  await onDuty(1)
  const inputs = [{ sku: 'M-1', name: '钢材', unit: 'kg', qty: 40 }]
  for (const _ of [1, 2])
    await post('/floor/quick-report', { ...station(1), qty: 40, hours: 0, inputs, wo: no }, 'staff')
  // Each scan names 40 kg of its own, so two of them cost 2 × 40 × ¥8 = ¥640. Equal reports must
  // not be taken for one here, since each has used up steel.
  expect((await get(`/prod/wo/cost?no=${no}`)).cost).toBe(2 * 40 * 8)
  await post('/cost/wo/calc')
  expect((await get(`/cost/wo/detail?wo_no=${no}`)).cost).toMatchObject({ mat_cost: 640 })
})

test('what workers use up for a chain’s work order that had nothing issued is a part of its cost', async () => {
  const { inside, post, get, chain, station, onDuty, ways } = await openPlant()
  // The line-side store WH-05 gets 50 kg, and nothing is issued for the order. What the two
  // reports use is therefore the only material that its cost can come from.
  await inside((change) => stockShelf(change, [{ sku: 'M-1', wh: 'WH-05', qty: 50, fresh: { unit: 'kg' } }]))
  const { wo_id, no } = await chain()

  await ways.工序报工(40, no, 1)
  await onDuty(1)
  const inputs = [{ sku: 'M-1', name: '钢材', unit: 'kg', qty: 60 }]
  // The first report has used 40 of the 50 kg at the line, so these 60 are more than the 10 left
  // there. They are costed in full all the same: 40 + 60 = 100 kg, or ¥800.
  await post('/floor/quick-report', { ...station(1), qty: 60, hours: 0, inputs, wo: no }, 'staff')
  await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
  await post('/cost/wo/calc')
  expect((await get(`/cost/wo/detail?wo_no=${no}`)).cost).toMatchObject({ mat_cost: (40 + 60) * 8 })
})

test('a dispatch that names no work order counts on none where several fit, whoever planned them', async () => {
  const { inside, get, post, dispatch, chain, station, rt } = await openPlant()
  const work = { rt, step: 1, qty: 10, hours: 0, plan: '', members: [WORKER.id] }
  // Saved without `wo`, so the order has to be found when the dispatch is done. By then two
  // dispatched orders and one of the chain fit the step.
  const { no } = await post('/floor/dispatch/save', work)
  for (const _ of [1, 2]) await dispatch('货架', 100)
  await chain()
  expect(await get(`/floor/step-orders?code=${station(1).code}`)).toHaveLength(3)
  await post('/floor/dispatch/done', { no })
  const [log] = await inside((change) => PROCESS_LOGS.all(change))
  // The work is still logged, under the dispatch's own number in `wo`, but `order` stays unset
  // because three orders fit. A scan would be refused in this case; finishing a dispatch isn't.
  expect(log).toMatchObject({ wo: no, qty: 10 })
  expect(log!.order).toBeUndefined()
})

test('semi-finished goods that a scan report takes are no material of the order: what they cost was reported before', async () => {
  const semi = { sku: 'S-1', kind: '半成品', name: '层板', qty: 1, unit: '件', basis: 'batch' }
  const { inside, post, get, dispatch, station, onDuty } = await openPlant('货架', [{ ins: [semi] }])
  const shelf = [{ sku: 'S-1', wh: 'WH-05', qty: 90, fresh: { name: '层板', unit: '件', cat: '半成品' } }]
  await inside((change) => stockShelf(change, shelf))
  const no = await dispatch('货架', 100, '裁切')
  await onDuty(1)
  const inputs = [{ sku: 'S-1', name: '层板', unit: '件', qty: 40 }]
  await post('/floor/quick-report', { ...station(1), qty: 40, hours: 0, inputs, wo: no }, 'staff')
  // The stock does go down, from 90 to 50, while the order's cost stays at 0 with no detail.
  // Costing the 40 boards here would count the work and steel in them a second time.
  expect(await inside((change) => stockAt(change, 'S-1', 'WH-05'))).toMatchObject({ qty: 50 })
  expect(await get(`/prod/wo/cost?no=${no}`)).toMatchObject({ cost: 0, detail: [] })
})

test('what a supervisor’s report takes off the line-side store is a cost of its work order, unless it was picked for it', async () => {
  const { inside, get, dispatch, pick, ways } = await openPlant('货架', [{}])
  await inside((change) => stockShelf(change, [{ sku: 'M-1', wh: 'WH-05', qty: 50, fresh: { unit: 'kg' } }]))
  const no = await dispatch('货架', 100)
  const cost = async () => (await get(`/prod/wo/cost?no=${no}`)).cost as number
  await ways.工序报工(40, no, 1)
  // Nothing was picked, so the report itself takes 40 kg from the line: 40 × ¥8 = ¥320.
  expect(await cost()).toBe(40 * 8)
  // The store held no more than 10.
  await ways.工序报工(20, no, 1)
  expect(await cost()).toBe(50 * 8)
  await pick(no, 40)
  await ways.工序报工(40, no, 1)
  // Picking adds its 40 kg to the cost, and the report that uses them adds nothing: 50 + 40 = 90
  // kg.
  expect(await cost()).toBe(90 * 8)
})

test('an operation that is reported on its work order pays whoever is responsible, also beyond the plan', async () => {
  const { dispatch, post, get, operation, wages } = await openPlant()
  const no = await dispatch('货架', 100, '装配')
  const { id } = await operation(no, 0)
  await post('/prod/op/start', { no, id })
  await post('/prod/op/report', { no, id, qty: 150 })
  // All 150 pieces are paid at ¥2, which makes ¥300, but the output stops at the 100 that were
  // planned. Pay follows the work, output follows the order.
  expect([await wages(), piecesOf((await get('/oee/board')).total.output)]).toEqual([300, 100])
  expect((await get('/proc/summary')).people).toEqual([{ by: '陈国梁', reports: 1, wage: 300 }])
})

test('time pay is the same in every way', async () => {
  // Time pay without reported hours goes by the standard ones. With these numbers 100 pieces are
  // worth ten hours, and at ¥30 an hour that is ¥300.
  const step = { mode: '计时', rate: 30, stdH: 1000 }
  for (const way of ['工序报工', '生产报工', '产线派工'] as const) {
    const { dispatch, ways, wages } = await openPlant('货架', [step])
    const no = await dispatch('货架', 100, '裁切')
    await ways[way](100, no, 1)
    // The way stands in the compared value so that a failure names it. Each way has a plant of its
    // own, as the wages would otherwise add up.
    expect([way, await wages()]).toEqual([way, 300])
  }
})

// What happened once is named twice, in either order.
const PAIRS = [
  ['产线派工', '整单报工', 100],
  ['派工完工', '整单报工', 100],
  ['生产报工', '下工上报', 95],
  ['扫码报工', '下工上报', 95],
  ['工序报工', '下工上报', 95],
  ['整单报工', '下工上报', 95],
  ['扫码报工', '整单报工', 100],
] as const
// Each pair is run forwards and backwards, so seven pairs make 14 cases. Whichever report comes
// first, the second may not add its pieces.
test.each(PAIRS.flatMap(([one, other, qty]) => [[one, other, qty] as const, [other, one, qty] as const]))(
  '%s and %s of the same pieces count once',
  async (first, second, qty) => {
    const { dispatch, order, pick, ways, today } = await openPlant()
    const no = await dispatch('货架', 100, '裁切', '装配')
    await pick(no)
    // With 100 pieces this first report finishes the order, and a report of the whole order after
    // it is refused. With 95 the order is still open, so the second report is accepted and has to
    // be recognized as the same pieces.
    await ways[first](qty, no)
    if (second === '整单报工' && qty === 100)
      await expect(ways[second](qty, no)).rejects.toThrow('该工单已完工，不能再报工')
    else await ways[second](qty, no)
    expect(await today()).toBe(qty)
    expect((await order(no)).done).toBe(qty)
  },
)

test('a leader reports for a crew whose shifts name the pieces again', async () => {
  for (const isFirst of [true, false]) {
    const { ways, today } = await openPlant()
    if (isFirst) await ways.工序报工(300, '')
    for (const _ of [1, 2, 3]) await ways.下工上报(100)
    if (!isFirst) await ways.工序报工(300, '')
    // The leader's 300 have to be set against the three shifts together, 3 × 100. Matched with one
    // shift only, they would leave 200 to be counted twice.
    expect(await today()).toBe(300)
  }
})

test('what a leader reports for one worker is none of a colleague’s shift, in whatever order they tell of it', async () => {
  const by = { id: 'u2', name: '陈国梁' }
  for (const order of [
    ['report', 'own', 'colleague'],
    ['own', 'report', 'colleague'],
    ['colleague', 'own', 'report'],
  ]) {
    const { post, onDuty, station, ways, today, rt } = await openPlant()
    const ends: Record<string, () => Promise<unknown>> = {
      // The leader's 70 are for u2, who names the same 70 at the end of the shift, while `own` is
      // another worker's 90. The worker has to be compared, not just the step and the day.
      report: () => post('/proc/report', { rt, step: 2, qty: 70, wo: '', by }),
      own: () => ways.下工上报(90),
      async colleague() {
        await onDuty(2, by.id)
        const said = { ...station(2), worker: by.id, outQty: 70, bad: 0, inputs: [], energy: [] }
        await post('/floor/end-report', said)
      },
    }
    for (const each of order) await ends[each]!()
    // 70 for u2 and 90 for the other make 160 in all three orders. The order is part of the value
    // so that a failure shows which one it was.
    expect([order, await today()]).toEqual([order, 160])
  }
})

test('a mistyped output at the end of a shift is corrected on its own day', async () => {
  const { post, get, ways, today } = await openPlant()
  await ways.下工上报(400)
  const [{ id, outQty }] = (await get('/floor/shifts')).list
  // `was` holds the 400 that the form was opened with, also when it is sent a second time.
  const correct = (now: number) =>
    post('/floor/end-report/correct', { id, was: { outQty }, now: { outQty: now } }, 'staff')
  await correct(40)
  expect([await today(), (await get('/floor/shifts')).list[0].outQty]).toEqual([40, 40])
  // The shift says 40 by now and no longer 400, so a correction from the old form is refused and
  // its user is told the present value. Otherwise it would silently overwrite the first
  // correction.
  await expect(correct(30)).rejects.toThrow('刚被其他人改为「40」')
  await ways.工序报工(45)
  // The leader's 45 are compared with the corrected 40, and the larger number stands. Added up it
  // would be 85, and against the mistyped output it would still be 400.
  expect(await today()).toBe(45)
})

test('one worker scans and a colleague only names the pieces at the end of the shift: both count, whoever is first', async () => {
  for (const isFirst of [true, false]) {
    const { post, onDuty, station, ways, today, inside } = await openPlant()
    // The colleague u2 clocks in at the same step and names 50 pieces only on leaving. Nobody
    // scans them, so they may not be taken for a part of the other worker's 100.
    const leave = async () => {
      await onDuty(2, 'u2')
      const said = { ...station(2), worker: 'u2', outQty: 50, bad: 0, inputs: [], energy: [] }
      await post('/floor/end-report', said)
    }
    if (!isFirst) await leave()
    await ways.扫码报工(100, '')
    if (isFirst) await leave()
    expect([isFirst, await today()]).toEqual([isFirst, 150])
    // Reported a day later, they are still those of the first day.
    await inside(async (change) => {
      const { company } = change.session
      // Both the counted days and the shifts move to yesterday. They have to move together, since
      // the next report looks for the day on which u2 named these pieces.
      await change.sql`update work_days set day = ${dayText(-1)} where company = ${company}`
      await change.sql`update shifts set day = ${dayText(-1)} where company = ${company}`
    })
    // The station's code is the routing's number between `RTS-` and the step, so cutting four
    // characters in front and two behind leaves the routing for step 2.
    await post('/proc/report', {
      rt: station(2).code.slice(4, -2),
      step: 2,
      qty: 50,
      wo: '',
      by: { id: 'u2', name: '' },
    })
    // The report repeats the 50 that u2 named yesterday, so it adds nothing to today. If it
    // counted by the day of its entry, this would be 50.
    expect([isFirst, await today()]).toEqual([isFirst, 0])
  }
})

test('an operation keeps its price when the standard operation is renamed', async () => {
  // The plant's routing is for pallets, so an order for shelves has no routing step that could set
  // the price. The standard operation has to do it.
  const { post, get, dispatch, ways, wages } = await openPlant('托盘')
  const { id } = await post('/routing/save', { name: '打磨', wage_type: 'piece', unit: '件', wage: 2 })
  const no = await dispatch('货架', 100, '打磨')
  await post('/routing/save', { id, was: { name: '打磨' }, now: { name: '抛光' } })
  await ways.生产报工(100, no, 1)
  // The order's operation is still called 打磨, and no standard operation has that name now. It is
  // found by the id that was kept at the dispatch, so 100 pieces earn ¥200 instead of the general
  // rate for a piece.
  expect([await wages(), (await get('/routing/list')).list.at(-1).name]).toEqual([200, '抛光'])
})

test('an operation that is added to a finished order is in its worker’s list, and moves the order no more', async () => {
  const { dispatch, post, get, order, operation, ways, wages } = await openPlant()
  const no = await dispatch('货架', 100, '裁切')
  // 裁切 is the order's only operation and so also its last: reporting it finishes the order,
  // although the routing goes on to 装配.
  await ways.生产报工(100, no, 1)
  const finished = { done: 100, st: '已完工' }
  expect(await order(no)).toMatchObject(finished)
  await post('/prod/op/add', { no, name: '装配', machine: '', owner: '李小满', ownerId: 3, qty: 100 })
  expect(await get('/floor/tasks', 'staff')).toMatchObject([{ no, step: '装配', done: 0 }])
  await ways.生产报工(100, no, 2)
  // The added operation gets its own 100, but the order stays at 100 and 已完工. The worker is paid
  // for both: 50 + 200 = ¥250.
  expect(await order(no)).toMatchObject({ ...finished, ops: [{}, { done: 100 }] })
  expect([(await operation(no, 1)).name, await wages()]).toEqual(['装配', 250])
})

test('no more pieces are finished than have left the operation before', async () => {
  const { dispatch, post, order, operation, ways, today } = await openPlant()
  const no = await dispatch('货架', 6400, '裁切', '装配')
  await ways.生产报工(5800, no, 1)
  const { id } = await operation(no, 0)
  await post('/prod/op/start', { no, id })
  // The first operation is closed 600 short of the plan, so 5800 is all that the next one can have
  // received.
  await post('/prod/op/done', { no, id })
  await ways.生产报工(9000, no, 2)
  // Of the 9000 typed, 5800 count. The limit is what has left the operation before, which is lower
  // than the planned 6400.
  expect([(await order(no)).done, await today()]).toEqual([5800, 5800])
})

test('where all pieces were spoilt, another one is made on the same order', async () => {
  const { dispatch, post, order, pick } = await openPlant()
  const no = await dispatch('货架', 1)
  await pick(no)
  await post('/prod/wo/report', { no, qty: 0, bad: 1 })
  // One spoilt piece uses up the plan of 1, yet the order stays 生产中 because there is no good
  // piece. It can then take the replacement, which finishes it.
  expect(await order(no)).toMatchObject({ done: 0, bad: 1, st: '生产中' })
  await post('/prod/wo/report', { no, qty: 1 })
  expect(await order(no)).toMatchObject({ done: 1, st: '已完工' })
})

test('what is reported after midnight belongs to the evening on which the shift began', async () => {
  const { inside, post, dispatch, station, rt, sinceYesterday, operation, ways } = await openPlant()
  const no = await dispatch('货架', 100, '裁切', '装配')
  // The worker has been on duty at step 2 since yesterday. Whatever is reported from here on
  // belongs to that day, whichever road it takes.
  await sinceYesterday(2)
  await ways.工序报工(10, no)
  await post('/floor/quick-report', { ...station(2), qty: 10, hours: 0, inputs: [], wo: no }, 'staff')
  await ways.生产报工(10, no)
  await post('/floor/end-report', { ...station(2), outQty: 35, bad: 0, inputs: [], energy: [] }, 'staff')
  // Also when the shift is over.
  await ways.工序报工(5, no)
  const evening = { day: dayText(-1), step: `RTS-${rt}-2`, unit: '件' }
  // Four reports make 10 + 10 + 10 + 5 = 35, the same 35 that the shift names at its end. Both
  // sums stand in one row of the evening, where they can be compared.
  expect(await inside((change) => namedAt(change, evening))).toMatchObject([
    { worker: WORKER.id, reported: { good: 35 }, atShiftEnd: { good: 35 } },
  ])
  expect((await operation(no, 1)).name).toBe('装配')
})

test('a worker whose machine breaks at night goes on at another step in the same shift', async () => {
  const { inside, post, dispatch, rt, station, onDuty, sinceYesterday, today } = await openPlant()
  const no = await dispatch('货架', 100, '裁切', '装配')
  await sinceYesterday(1)
  await post('/floor/check-out', station(1), 'staff')
  // The worker clocks in at the other step only today, but the shift goes on from yesterday. Its
  // 30 pieces are therefore yesterday's, and today stays at 0.
  await onDuty(2)
  await post('/floor/quick-report', { ...station(2), qty: 30, hours: 0, inputs: [], wo: no }, 'staff')
  await post('/floor/end-report', { ...station(2), outQty: 30, bad: 0, inputs: [], energy: [] }, 'staff')
  const evening = { day: dayText(-1), step: `RTS-${rt}-2`, unit: '件' }
  expect(await inside((change) => namedAt(change, evening))).toMatchObject([
    { worker: WORKER.id, reported: { good: 30 }, atShiftEnd: { good: 30 } },
  ])
  expect(await today()).toBe(0)
})

test('of 100 pieces, 10 are made good by a colleague or spoilt: the day counts only what was finished', async () => {
  const { post, chain, rt, today, ways, get, wages, onDuty, station } = await openPlant()
  const made = await chain()
  await ways.工序报工(100, made.no)
  await post('/wo/finish', { wo_id: made.wo_id, good_qty: 90, bad_qty: 0 })
  await post('/proc/report', { rt, step: 2, qty: 10, wo: made.no, by: { id: 'u2', name: '陈国梁' } })
  await post('/wo/finish', { wo_id: made.wo_id, good_qty: 10, bad_qty: 0 })
  // Both workers are paid, 110 × ¥2 = ¥220, but only 90 + 10 = 100 pieces were finished. The ten
  // that were made good are the same pieces again.
  expect([await today(), await wages()]).toEqual([100, 220])
  // At the end of their shifts, both name what they have made once more.
  for (const [worker, outQty] of [
    [WORKER.id, 100],
    ['u2', 10],
  ] as const) {
    await onDuty(2, worker)
    await post(
      '/floor/end-report',
      { ...station(2), worker, outQty, bad: 0, inputs: [], energy: [] },
      'staff',
    )
  }
  // The shifts name 100 and 10, together 110. What the chain has finished still decides, so the
  // day doesn't grow.
  expect(await today()).toBe(100)

  const spoilt = await chain()
  await ways.工序报工(100, spoilt.no)
  await post('/wo/finish', { wo_id: spoilt.wo_id, good_qty: 90, bad_qty: 10 })
  // The second order adds only its 90 good pieces to the 100 of the first, although its worker
  // reported 100.
  expect(await today()).toBe(190)
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  // Once the receipt is undone, nothing says any more that ten were spoilt. The worker's 100 count
  // again: 100 + 100.
  expect(await today()).toBe(200)
})

test('a whole order that is reported in the morning counts the night’s pieces once', async () => {
  const { inside, post, dispatch, pick, station, sinceYesterday, ways, today } = await openPlant()
  const no = await dispatch('货架', 100)
  await pick(no)
  await sinceYesterday(2)
  await post('/floor/end-report', { ...station(2), outQty: 70, bad: 0, inputs: [], energy: [] }, 'staff')
  await ways.整单报工(100, no)
  const made = await inside((change) => finishedSince(change, dayText(-1)))
  // The night's 70 are among the 100 of the whole order, which adds only the other 30. All 100
  // stand on the evening's day, so today has none.
  expect([piecesOf(made), await today()]).toEqual([100, 0])
})

test('pieces that the night has spoilt count once when the whole order is reported in the morning', async () => {
  const { inside, post, dispatch, pick, station, sinceYesterday } = await openPlant()
  const no = await dispatch('货架', 100)
  await pick(no)
  await sinceYesterday(2)
  await post('/floor/end-report', { ...station(2), outQty: 70, bad: 5, inputs: [], energy: [] }, 'staff')
  await post('/prod/wo/report', { no, qty: 90, bad: 8 })
  const made = await inside((change) => madeSince(change, dayText(-1)))
  // Good and spoilt pieces are each compared on their own. The morning's 90 and 8 include the
  // night's 70 and 5; added up they would be 160 and 13.
  expect([sum(made, ({ good }) => good), sum(made, ({ bad }) => bad)]).toEqual([90, 8])
})

test('a dispatch by a routing brings its steps, and whoever is named takes over what nobody has', async () => {
  const { inside, post, get, rt, route, ways, wages } = await openPlant()
  // The sales order's product has another name than the plant's routing, so the planner has to
  // choose the routing by its number.
  const gauge = { ...demoOrders()[1]!, id: 'A-9', prod: '钢制货架', qty: '100 件' }
  await inside((change) => ORDERS.put(change, gauge))
  expect((await get('/prod/wo/draft?order=A-9')).products).toEqual([
    { prod: '钢制货架', qty: 100, unit: '件' },
  ])
  // The order is made by the chosen routing, not by the one of its name.
  await route('钢制货架')
  const plan = { order: 'A-9', qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no, ops } = await post('/prod/wo/save', { ...plan, rt })
  expect(ops.map((op: Operation) => `${op.seq} ${op.name} ${op.owner}`)).toEqual(['1 裁切 —', '2 装配 —'])
  // Only 60 of the 100 are given to a person. The operation without an owner is split: 60 go to
  // the named worker, 40 stay open behind them, and the later step moves up to number 3.
  const named = { no, name: '裁切', machine: '', owner: '李小满', ownerId: 3, qty: 60 }
  expect((await post('/prod/op/add', named)).ops).toMatchObject([
    { seq: 1, name: '裁切', step: { rt, id: 1 }, owner: '李小满', qty: 60 },
    { seq: 2, name: '裁切', owner: '—', qty: 40 },
    { seq: 3, name: '装配' },
  ])
  await ways.工序报工(100, undefined, 1)
  // The report covers both parts of the split operation, and each piece earns its step's price
  // once: 100 × ¥0.5 = ¥50.
  expect(await wages()).toBe(50)
})

test('a dispatch takes over what the chain has planned, until somebody begins it there', async () => {
  const { post, get, ways, wages, rt } = await openPlant()
  async function order() {
    const line = { product_code: '', product_name: '货架', unit: '件', qty: 100, price: 3 }
    const fields = { customer_id: 0, customer_name: '散客', order_date: '', deliver_date: '', items: [line] }
    const { id, order_no } = await post('/so/save', fields)
    await post('/so/to-wo', { order_id: id })
    const { wos } = await get(`/so/detail?id=${id}`)
    return { id, order_no, wo_id: wos[0].id, wo_no: wos[0].wo_no }
  }
  // Two equal orders in the chain: on `idle` a worker will report, on `begun` the chain itself
  // will finish a piece. Only the second keeps a dispatch from taking over.
  const [idle, begun] = [await order(), await order()]
  const plan = { qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
  // What was reported there comes along with its pay.
  await ways.工序报工(40, idle.wo_no, 1)
  const { no, ops } = await post('/prod/wo/save', { ...plan, rt, order: idle.order_no })
  // The 40 pieces move to the new order with their ¥20, and aren't paid again. The next 60 then
  // complete the operation: 40 + 60 = 100.
  expect([ops[0].done, await wages()]).toEqual([40, 20])
  expect((await get(`/prod/wo?no=${no}`)).wages).toEqual({ [ops[0].id]: 20 })
  await ways.工序报工(60, no, 1)
  expect((await get(`/prod/wo?no=${no}`)).ops[0]).toMatchObject({ done: 100, st: '已完成' })
  // The sales order now names the new work order alone, and the chain's old one is closed, so the
  // goods can't be finished in both places.
  expect((await get(`/so/detail?id=${idle.id}`)).wos).toMatchObject([{ wo_no: no }])
  await expect(post('/wo/finish', { wo_id: idle.wo_id, good_qty: 1, bad_qty: 0 })).rejects.toThrow('已关闭')

  // A single finished piece is enough to keep the order in the chain. From then on both the draft
  // and the saving of a dispatch are refused.
  await post('/wo/finish', { wo_id: begun.wo_id, good_qty: 1, bad_qty: 0 })
  // The planner is told before filling in the form.
  for (const ask of [
    () => post(`/prod/wo/draft?order=${begun.order_no}`, {}, 'admin', 'GET'),
    () => post('/prod/wo/save', { ...plan, order: begun.order_no }),
  ])
    await expect(ask()).rejects.toThrow('转生产并开工')
})

test('goods are received in parts, and the rest can be given up', async () => {
  const { inside, post, dispatch, order, pick } = await openPlant()
  const no = await dispatch('货架', 100)
  await pick(no)
  await post('/prod/wo/report', { no, qty: 100 })
  const receive = (qty: number, more = {}) =>
    post('/prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格', ...more })
  const { sku } = await receive(60)
  // 60 of the 100 are in the store, so 41 would be one too many. The amount is refused here even
  // though the form is also ready to be asked about equal receipts.
  await expect(receive(41, { twins: {} })).rejects.toThrow('本次入库 41 件，待入库只有 40 件')
  expect(await order(no)).toMatchObject({ inDone: false, receipt: { qty: 60 } })
  await receive(30)
  expect(await inside((change) => stockAt(change, sku, 'WH-02'))).toMatchObject({ qty: 90 })
  await post('/prod/wo/received', { no })
  // Giving up the rest closes the receipt at 90, without making up the missing 10. After that no
  // part of them can be received.
  expect(await order(no)).toMatchObject({ inDone: true, receipt: { qty: 90 } })
  await expect(receive(10)).rejects.toThrow('该工单已入库')
})

test('two colleagues’ pieces on one line count at once, the same ones once, and none after the last', async () => {
  const { post, rt, wages } = await openPlant()
  const other = { id: 'u2', name: '陈国梁' }
  const members = [WORKER, other]
  const { id: lineId } = await post('/line/save', {
    name: '甲线',
    wsId: '',
    type: '',
    leader: other,
    members,
  })
  const terms = { lineId, rt, qty: 100, shift: '白班', by: '', note: '', members, steps: [2] }
  const { no } = await post('/line/dispatch', terms)
  // All forms were opened before the first report.
  const report = (by: typeof other, qty: number) =>
    post('/line/dispatch/report', { no, seq: 2, qty, by, seen: { newest: 0 } })
  await report(WORKER, 50)
  // The same worker with the same 50 is a repetition, and the refusal names the earlier report. A
  // colleague's 50 are other pieces and go through below.
  await expect(report(WORKER, 50)).rejects.toThrow('李小满 50件')
  // After 50 of the 100, another 100 is beyond what the dispatch has left, so the colleague is
  // asked to check. Nothing is booked, and the 50 that follow fit exactly.
  await expect(report(other, 100)).rejects.toThrow('请核对')
  await report(other, 50)
  await expect(report(other, 50)).rejects.toThrow('该派工单已完工')
  // Only the two accepted reports are paid: 2 × 50 × ¥2 = ¥200.
  expect(await wages()).toBe(200)
})

test('a line isn’t deleted while one of its dispatches is open', async () => {
  const { post, rt } = await openPlant()
  const line = { name: '甲线', wsId: '', type: '', leader: WORKER, members: [] }
  const { id: lineId } = await post('/line/save', line)
  const terms = { lineId, rt, qty: 5, shift: '白班', by: '', note: '', members: [WORKER], steps: [1] }
  const [first, second] = [await post('/line/dispatch', terms), await post('/line/dispatch', terms)]
  await post('/line/dispatch/report', { no: second.no, seq: 1, qty: 5, by: WORKER })
  // The second dispatch is finished, so the refusal has to name the first. Once that one is
  // reported too, the line can go.
  await expect(post('/line/del', { id: lineId })).rejects.toThrow(`派工单 ${first.no} 还没有完工`)
  await post('/line/dispatch/report', { no: first.no, seq: 1, qty: 5, by: WORKER })
  await post('/line/del', { id: lineId })
})

test('two open forms of the same pieces: the second is asked about, and else paid without counting', async () => {
  const { post, get, dispatch, order, operation, rt, wages, today } = await openPlant()
  const no = await dispatch('货架', 100, '裁切', '装配')
  // Taken before anything is reported. The later reports send this as `seen`, as if their forms
  // had been open all the time.
  const opened = await get('/lists/newest?list=procLogs')
  const { id: op_id } = await operation(no, 1)
  const filed = { wo_no: no, op_id, op_seq: 2, op_name: '装配', good_qty: 100, bad_qty: 0, remark: '' }
  await post('/prodreport/save', filed, 'staff')

  const report = { rt, step: 2, qty: 100, wo: no, by: WORKER }
  await post('/proc/report', { ...report, seen: opened }, 'manager')
  // With `twins` in the request, its user can be asked and answer, so the equal report leads to a
  // question. The report before it came without `twins` and was booked at once.
  await expect(post('/proc/report', { ...report, seen: opened, twins: {} })).rejects.toThrow(
    /陈国梁 已为 李小满 报过 装配 100件（PR-.*是同一批吗/,
  )
  // Whoever reports them for another worker is asked too, since the plan is paid.
  const others = { ...report, by: { id: 'u2', name: '' }, seen: opened, twins: {} }
  await expect(post('/proc/report', others)).rejects.toThrow('是同一批吗')
  const [waiting] = (await get('/prodreport/list?pending=1')).list
  const confirm = { id: waiting.id, action: 'pass' }
  // Confirming what the worker filed is one more way to book the same pieces, so it asks too.
  // Without `twins` it goes through, paid but not counted.
  await expect(post('/prodreport/confirm', { ...confirm, twins: {} })).rejects.toThrow(/李小满 .*是同一批吗/)
  await post('/prodreport/confirm', confirm)
  // Two reports were booked, the manager's and the confirmed one, at ¥200 each. Order and day
  // still have 100 pieces; the refused ones left no trace.
  expect([(await order(no)).done, await today(), await wages()]).toEqual([100, 100, 400])
})

test('what workers have earned is a work order’s cost, in production and in costing', async () => {
  const { post, get, dispatch, ways } = await openPlant()
  const no = await dispatch('货架', 100, '裁切', '装配')
  for (const id of [1, 2]) await ways.工序报工(100, no, id)
  const { rows } = await get('/prod/wo/margins')
  // 100 pieces at ¥0.5 and 100 at ¥2 make ¥250, which production shows at once. Costing has to be
  // started before it knows the same sum.
  expect(rows[0]).toMatchObject({ no, operations: 50 + 200 })
  await post('/cost/wo/calc')
  const { cost } = await get(`/cost/wo/detail?wo_no=${no}`)
  expect(cost).toMatchObject({ labor_cost: 250 })
  // Energy and overhead come on top there, and production names that total too.
  const { total_cost } = cost
  expect((await get('/prod/wo/margins')).rows[0]).toMatchObject({ no, full: total_cost })
  expect((await get(`/prod/wo/cost?no=${no}`)).full).toMatchObject({ labor_cost: 250, total_cost })
  // More work is done, and costing has to reckon again.
  await ways.工序报工(1, no, 2)
  // One more piece is paid, so the total that was reckoned before no longer fits. It is left out
  // on both screens until costing runs again, instead of being shown as current.
  expect((await get(`/prod/wo/cost?no=${no}`)).full).toBeUndefined()
  expect((await get('/prod/wo/margins')).rows[0].full).toBeUndefined()
})

test('one order goes through every way, while its routing changes: pieces, wages and costs are the same on all screens', async () => {
  const steps = [
    {},
    { name: '折弯', mode: '计时', rate: 30, stdH: 1000 },
    { name: '焊接', rate: 1 },
    { name: '装配', rate: 2 },
  ]
  const plant = await openPlant('货架', steps)
  const { inside, post, get, rt, order, ways, station, sinceYesterday, wages } = plant
  await post('/hr/emp/enrol')
  await inside((change) =>
    ORDERS.put(change, { ...demoOrders()[1]!, id: 'A-1', prod: '货架', qty: '100 件' }),
  )
  const plan = { order: 'A-1', rt, qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  await post('/prod/wo/pick', { no, sku: 'M-1', wh: 'WH-01', qty: 100, by: '' })

  await ways.扫码报工(60, undefined, 1)
  // The 40 are entered by the manager but earned by u2: 40 × ¥0.5 = ¥20. With the 60 scanned
  // before, step 1 is complete.
  await post('/proc/report', { rt, step: 1, qty: 40, by: { id: 'u2', name: '' } }, 'manager')
  // The first step is renamed, and another one goes in before the last.
  const { steps: was } = (await inside((change) => ROUTINGS.get(change, rt)))!
  // Copied from the third step without its id, so that it becomes a step of its own. It is
  // reported as step 5 below, although it stands fourth: ids don't follow the position.
  const polish = { ...was[2]!, id: undefined, name: '打磨', rate: 3 }
  const now = [{ ...was[0]!, name: '下料' }, was[1]!, was[2]!, polish, was[3]!]
  await post('/route/save', { code: rt, was: { steps: was }, now: { steps: now } })

  await ways.生产报工(100, no, 2)
  await ways.产线派工(60, undefined, 3)
  await ways.派工完工(40, undefined, 3)
  await ways.扫码报工(100, undefined, 5)
  const { ops } = await order(no)
  // The order keeps the operations that it was made with. The renamed step is still 裁切 here, and
  // the new 打磨 isn't listed, although its 100 pieces are paid at ¥3.
  expect(ops.map((op: Operation) => `${op.name} ${op.done} ${op.st}`)).toEqual([
    '裁切 100 已完成',
    '折弯 100 已完成',
    '焊接 100 已完成',
    '装配 0 待开始',
  ])

  // A night shift assembles 58, and the day the rest.
  await post('/prod/op/add', { no, name: '装配', machine: '', owner: '岚峪', ownerId: 1, qty: 100 })
  const assembly = (await order(no)).ops.at(-1)
  await post('/prod/op/start', { no, id: assembly.id })
  // The last step has the id 4, now in fifth place. The shift began yesterday, so the 58 pieces
  // reported in it are yesterday's output.
  await sinceYesterday(4, 'u1')
  await post('/prod/op/report', { no, id: assembly.id, qty: 58 })
  const shift = { ...station(4), worker: 'u1', outQty: 58, bad: 0, inputs: [], energy: [] }
  await post('/floor/end-report', shift)
  await post('/prod/wo/report', { no, qty: 40, bad: 2 }, 'manager')
  // 58 from the night and 40 from the day are 98 good, and with 2 spoilt the 100 are used up. The
  // 58 named again at the end of the shift add nothing.
  expect(await order(no)).toMatchObject({ done: 98, bad: 2, st: '已完工' })

  const [counts, cockpit] = [await get('/prod/wo/counts'), (await get('/cockpit')).work]
  const outputs = [counts.output, cockpit.output, (await get('/ai/dash')).prod.good]
  // The last board is about several days.
  expect([...outputs, (await get('/energy/board')).total.output].map(piecesOf)).toEqual([40, 40, 40, 98])
  const chained = (await get('/chain/overview')).production.open_wo
  expect([counts.running, cockpit.running, chained]).toEqual([0, 0, 0])

  // 100 at ¥0.5, ten hours at ¥30, 100 at ¥1, 100 at ¥3, and 58 at ¥2: the whole report pays nobody.
  const paid = { 李小满: 30 + 300 + 100 + 300, 陈国梁: 20, 岚峪: 116 }
  const operations = sum(Object.values(paid))
  const { people } = await get('/proc/summary')
  const earned = people.map(({ by, wage }: { by: string; wage: number }) => [by, wage])
  expect([Object.fromEntries(earned), await wages()]).toEqual([paid, operations])
  const payslips = await inside(async (change) => {
    const employees = await employeesOf(change.sql, change.session.company)
    // Yesterday may lie in the month before, and then the night's wages are on another payslip.
    // Both months are added up, and the Set keeps one month from counting twice.
    const months = [thisMonth(), dayText(-1).slice(0, 7)]
    const worked = [...new Set(months)].map((month) => pieceWork(change, month, employees))
    const each = await Promise.all(worked)
    return employees.map(({ name, no }) => [name, sum(each, (of) => of(no)?.wages ?? 0)])
  })
  expect(Object.fromEntries(payslips)).toMatchObject(paid)
  await post('/cost/wo/calc')
  const [margin] = (await get('/prod/wo/margins')).rows
  expect(margin).toMatchObject({ no, material: 800, operations })
  const { cost } = await get(`/cost/wo/detail?wo_no=${no}`)
  // Both screens have to come to the same total. Material is the 100 kg picked at ¥8, and the
  // labour is 730 + 20 + 116 = ¥866.
  expect(cost).toMatchObject({ mat_cost: 800, labor_cost: operations, total_cost: margin.full })
  // Only the pick has taken steel from the store. The reports at step 1 found it picked already.
  expect(await inside((change) => stockAt(change, 'M-1', 'WH-01'))).toMatchObject({ qty: 900 })

  // Who assembled the other 40 is still paid for them, and they count no more.
  await ways.扫码报工(40, no, 4)
  // The whole report paid nobody for its 40 pieces, so this scan earns ¥80. The order's 98 and the
  // day's 40 already include them.
  expect([await wages(), await plant.today(), (await order(no)).done]).toEqual([operations + 80, 40, 98])
})

test('of several orders, a dispatch’s pieces go to the one that it names', async () => {
  const { post, rt, dispatch, order } = await openPlant()
  const [first, second] = [await dispatch('货架', 100), await dispatch('货架', 100)]
  const work = { rt, step: 2, qty: 100, hours: 0, plan: '', members: [WORKER.id] }
  // Both orders fit the dispatch equally well, so its `wo` alone decides. The line's dispatch
  // names the other order, which shows that neither goes simply to the first or the newest.
  const { no } = await post('/floor/dispatch/save', { ...work, wo: second })
  await post('/floor/dispatch/done', { no })
  const line = { name: '甲线', wsId: '', type: '', leader: WORKER, members: [] }
  const { id: lineId } = await post('/line/save', line)
  const terms = { lineId, rt, qty: 40, shift: '白班', by: '', note: '', members: [WORKER], steps: [2] }
  const toLine = await post('/line/dispatch', { ...terms, wo: first })
  await post('/line/dispatch/report', { no: toLine.no, seq: 2, qty: 40, by: WORKER })
  expect([(await order(first)).done, (await order(second)).done]).toEqual([40, 100])
})

test('a report earns what its step paid when it was filed, however that has changed by its confirmation', async () => {
  const { inside, post, get, dispatch, operation, order, rt, wages } = await openPlant()
  const no = await dispatch('货架', 100, '裁切', '装配')
  const { id: op_id } = await operation(no, 1)
  const file = () =>
    post(
      '/prodreport/save',
      { wo_no: no, op_id, op_seq: 2, op_name: '装配', good_qty: 10, bad_qty: 0, remark: '' },
      'staff',
    )
  async function confirm() {
    const [waiting] = (await get('/prodreport/list?pending=1')).list
    await post('/prodreport/confirm', { id: waiting.id, action: 'pass' })
  }
  // Changes the stored routing directly, between filing and confirming, so that a report waits
  // while its step's price changes under it.
  const changeSteps = (change: (steps: any[]) => any[]) =>
    inside(async (within) => {
      const routing = (await ROUTINGS.get(within, rt))!
      await ROUTINGS.put(within, { ...routing, steps: change(routing.steps) })
    })
  for (const change of [
    (steps: any[]) => steps.map((step) => ({ ...step, rate: 9 })),
    (steps: any[]) => steps.map((step) => ({ ...step, mode: '计时', stdH: 0, rate: 2 })),
    (steps: any[]) => steps.slice(0, 1),
  ]) {
    // The steps are kept from before the change and put back after the confirmation. Each of the
    // three reports is thus filed while a piece earns ¥2.
    const { steps } = (await inside((within) => ROUTINGS.get(within, rt)))!
    await file()
    await changeSteps(change)
    await confirm()
    await changeSteps(() => steps)
  }
  // Three times 10 pieces at ¥2. Neither the rate of 9, nor time pay, nor the loss of the step has
  // touched what was filed.
  expect(await wages()).toBe(60)

  // Also where the operation has left the work order, which the pieces then no longer move.
  await file()
  await post('/prod/op/del', { no, id: op_id })
  // Read after the operation is deleted and before the confirmation, so that the comparison shows
  // the effect of the confirmation alone. The pay rises by 10 × ¥2 to ¥80, while `done` stays.
  const { done } = await order(no)
  await confirm()
  expect([await wages(), (await order(no)).done]).toEqual([80, done])
})
