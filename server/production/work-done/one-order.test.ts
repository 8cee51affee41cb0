/*
 * Runs one plant's orders through the screens of sales, production, floor, store and personnel,
 * and checks that they agree on pieces, wages, material and open work. Each test opens a company
 * of its own through `openPlant`, so numbers of one never reach another, and then posts what
 * people would enter. The product is sold in 本, dispatched in 万件 and counted as 件, so most figures
 * differ by a factor of 10,000 between screens. Within a test the steps build on each other, and
 * each expectation holds only at its place.
 */
import { expect, test } from 'vitest'
import { thisMonth } from '../../../api/times'
import { pieceWork } from '../../hr/pay/piece-work'
import { employeesOf } from '../../org/employees'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'
import { MATERIALS } from '../../warehouse/masters/materials'
import { stockAt } from '../../warehouse/stock/rows'
import { stockShelf } from '../../testing/shelf'
import { ON_DUTY } from '../floor/records'
import { ROUTINGS } from '../structure/records'

const app = await shareTestApp()

/** A company that has sold 200,000 books, dispatched in 万件, and makes each in two steps. */
async function openPlant(company: number) {
  const plant = await openCompany(app, company)
  const { inside, post } = plant
  await inside(async (change) => {
    await MATERIALS.put(change, material({ sku: 'M-1', name: '胶', unit: 'kg', price: 8 }))
    // This fills the shelf with 500 kg, from which all picks and draws of the tests are taken.
    await stockShelf(change, [{ sku: 'M-1', wh: 'WH-01', qty: 500, fresh: { name: '胶', unit: 'kg' } }])
  })
  const work = {
    outName: '',
    outSku: '',
    outQty: 0,
    outUnit: '',
    yield: 100,
    mode: '计件',
    stdH: 0,
    speed: 0,
  }
  const place = { outKind: 'none', speedUnit: '件/小时', workMode: '人工', maxWorkers: 3 }
  // Ten kilograms go into a batch of 10 万件, the base of the routing, so either step needs 1 kg for
  // each 万件.
  const ins = [{ sku: 'M-1', kind: '原料', name: '胶', qty: 10, unit: 'kg', basis: 'batch' }]
  const steps = [
    { name: '裁切', rate: 0.5, ins, ...work, ...place },
    { name: '装订', rate: 2, ins, ...work, ...place },
  ]
  const { code: rt } = await post('/route/save', { prod: '画册', base: 10, unit: '万件', steps })
  // 200,000 本 at 0.3 bring 60,000, and are the same as 20 万件 at 3000.
  const line = { product_code: 'G-1', product_name: '画册', unit: '本', qty: 200_000, price: 0.3 }
  const order = { customer_id: 0, customer_name: '书店', order_date: '', deliver_date: '', items: [line] }
  const { order_no } = await post('/so/save', order)
  const plan = { order: order_no, machine: '', team: '', plan: '', due: '' }
  return { ...plant, rt, order_no, plan }
}

test('one order, reported from four screens: each piece counts once, is paid once, and is shown alike', async () => {
  const { inside, post, get, rt, order_no, plan } = await openPlant(7101)
  // A weight cannot be converted into pieces, so the work order is refused rather than saved with
  // a wrong quantity.
  await expect(post('/prod/wo/save', { ...plan, qty: 20, unit: 'kg' })).rejects.toThrow('无法换算成「kg」')
  const { no, price } = await post('/prod/wo/save', { ...plan, qty: 20, unit: '万件' })
  // The price follows the unit of the work order: 0.3 for one 本 makes 3000 for one 万件.
  expect(price).toBe(3000)
  const owner = { machine: '', owner: '李小满', ownerId: 3, qty: 20 }
  for (const name of ['裁切', '装订']) await post('/prod/op/add', { no, name, ...owner })
  const order = () => get(`/prod/wo?no=${no}`)
  const [cutting, binding] = (await order()).ops

  // Somebody turns the steps round while the work is under way.
  const steps = async () => (await inside((change) => ROUTINGS.get(change, rt)))!.steps
  const first = await steps()
  const turned = { code: rt, was: { steps: first }, now: { steps: first.toReversed() } }
  await post('/route/save', turned, 'manager')
  // While the steps are turned round, binding comes first, so this takes its id. Later reports
  // name that id, and must still reach binding after it has moved back to second place.
  const [last] = await steps()
  const atBinding = { rt, step: last!.id, wo: no }
  // Each save says what the steps were before, so they have to be read again here, now that they
  // are turned.
  await post('/route/save', { code: rt, was: { steps: await steps() }, now: { steps: first } }, 'manager')

  // Two picks of 15 and 5 kg make the 20 kg that the order is charged with, at 8 each.
  await post('/prod/wo/pick', { no, sku: 'M-1', wh: 'WH-01', qty: 15, by: '' })
  await post('/prod/wo/pick', { no, sku: 'M-1', wh: 'WH-01', qty: 5, by: '' })
  await post('/prod/op/start', { no, id: cutting.id })
  await post('/prod/op/report', { no, id: cutting.id, qty: 20 })
  // Cutting is finished, but no piece has passed the last step, so the order itself has nothing
  // done yet.
  expect(await order()).toMatchObject({ done: 0, ops: [{ st: '已完成' }, { done: 0 }] })
  expect((await get('/floor/tasks', 'staff')).map(({ step }: { step: string }) => step)).toEqual(['装订'])

  // The 20 pieces of binding come from three screens: 8 from this report once it is confirmed, 7
  // from the supervisor and 5 from the work order.
  const report = { wo_no: no, op_id: binding.id, op_seq: 2, op_name: '', good_qty: 8, bad_qty: 0, remark: '' }
  await post('/prodreport/save', report, 'staff')
  const [waiting] = (await get('/prodreport/list?pending=1', 'manager')).list
  await post('/prodreport/confirm', { id: waiting.id, action: 'pass' }, 'manager')
  const by = { id: 'u2', name: '' }
  const { log } = await post('/proc/report', { ...atBinding, qty: 7, by }, 'manager')
  // Seven at the 2 that binding pays.
  expect(log.wage).toBe(14)
  // Each way earns what the step pays for a piece.
  expect((await get('/proc/summary')).all).toEqual({ reports: 3, wage: 10 + 16 + 14 })
  // These last 5 come after the wages were compared, so the 40 above are for cutting and the first
  // 15 of binding.
  await post('/prod/wo/report', { no, qty: 5 })

  const finished = {
    st: '已完工',
    done: 20,
    ops: [
      { done: 20, st: '已完成' },
      { done: 20, st: '已完成' },
    ],
  }
  expect(await order()).toMatchObject(finished)
  const outputs = [
    (await get('/cockpit')).work.output,
    (await get('/prod/wo/counts')).output,
    (await get('/ai/dash')).prod.good,
    (await get('/energy/board')).total.output,
  ]
  // Both steps have made 20 万件, yet each screen shows 200,000 and not 400,000, as only what passes
  // the last step is output.
  for (const output of outputs) expect(output).toEqual([{ qty: 200_000, unit: '件' }])
  expect((await get(`/prod/wo/cost?no=${no}`)).cost).toBe(160)
  expect((await get('/prod/wo/margins')).rows[0]).toMatchObject({ no, revenue: 60_000, material: 160 })

  await post('/prod/wo/receive', { no, qty: 20, wh: 'WH-02', loc: '', quality: '合格' })
  // What comes late leaves a received order as it is.
  await post('/prod/wo/pick', { no, sku: 'M-1', wh: 'WH-01', qty: 1, by: '' })
  // One more piece is reported after the goods were received. The order must stay at 20 and
  // finished, and the output of the month below at 200,000.
  await post('/proc/report', { ...atBinding, qty: 1, by }, 'manager')
  expect(await order()).toMatchObject(finished)

  const sold = (await get('/so/list')).list.find((each: { order_no: string }) => each.order_no === order_no)
  expect(await post('/so/deliver', { order_id: sold.id })).toMatchObject({ amount: 60_000 })
  expect((await get(`/cockpit?month=${thisMonth()}`)).work.output).toEqual([{ qty: 200_000, unit: '件' }])
})

test('what the store has issued to a worker is taken from the stock once, and costs the order that used it', async () => {
  const { inside, post, get, rt, plan } = await openPlant(7102)
  const { no: wo } = await post('/prod/wo/save', { ...plan, qty: 100, unit: '万件' })
  const station = { code: `RTS-${rt}-2`, worker: 'u3' }
  // Builds what a worker takes or has used at the station, always in kilograms of the same glue.
  const taking = (qty: number) => [{ sku: 'M-1', name: '胶', unit: 'kg', qty }]
  await post('/floor/check-in', { ...station, mode: '专职', env: Array(5).fill(true), dev: 'D' }, 'staff')
  // Asked for without a work order, it is the worker's until a report tells for which one it was used.
  const { no } = await post('/floor/pick/request', { ...station, inputs: taking(30), wo: '' }, 'staff')
  await post('/floor/pick/issue', { no })
  // Reads what the first person on duty still holds. The tests of this plant have just one on
  // duty.
  const issued = async () => Object.values((await inside((change) => ON_DUTY.all(change)))[0]!.issued!)
  expect(await issued()).toEqual([30])
  // 20 need 20 kg, and then 15 need 15, of which 10 were issued.
  await post('/floor/quick-report', { ...station, qty: 20, hours: 0, inputs: taking(0) }, 'staff')
  expect(await issued()).toEqual([10])
  expect((await get(`/prod/wo/cost?no=${wo}`)).cost).toBe(20 * 8)
  // The worker still holds it on the next day.
  await post('/floor/check-out', station, 'staff')
  await post('/floor/check-in', { ...station, mode: '专职', env: Array(5).fill(true), dev: 'D' }, 'staff')
  // Checking out and in again opens a new duty, and the 10 kg that are left have to pass over to
  // it.
  expect(await issued()).toEqual([10])
  // The 10 kg in hand cover part of the 15, and the 5 typed in are the rest. The order then bears
  // 35 kg, each of them once.
  await post('/floor/quick-report', { ...station, qty: 15, hours: 0, inputs: taking(5) }, 'staff')
  expect(await issued()).toEqual([0])
  expect((await get(`/prod/wo/cost?no=${wo}`)).cost).toBe(35 * 8)
})

test('semi-finished goods that are typed in keep the code by which the next step takes them', async () => {
  const { inside, post } = await openPlant(7108)
  const typed = { sku: '', name: '胶', unit: '克', qty: 2500, wo: '', note: '', by: '' }
  const { output, stock } = await post('/lineside/output', typed)
  // Name and unit alone find the material: 2500 克 are booked as 2.5 kg under its code, and not as
  // a second material in grams.
  expect([output.sku, stock]).toEqual(['M-1', 2.5])
  expect(await inside((change) => stockAt(change, 'M-1', 'WH-05'))).toMatchObject({
    cat: '半成品',
    unit: 'kg',
  })
})

test('what was picked for a work order leaves the stock and is charged once', async () => {
  const { inside, post, get, rt, plan } = await openPlant(7103)
  const bill = { product_code: 'G-1', product_name: '画册', mat_name: '', sku: 'M-1' }
  // The bill counts for one 本, so 20 万件 take 200 kg and the other order's 5 take 50.
  await post('/cost/bom/save', { ...bill, qty: 0.001, loss_pct: 0 })
  const { no } = await post('/prod/wo/save', { ...plan, qty: 20, unit: '万件' })
  const operation = { no, name: '装订', machine: '', owner: '李小满', ownerId: 3, qty: 20 }
  // Only the first order gets an operation. The other has none, and is still offered at the
  // station.
  await post('/prod/op/add', operation)
  await post('/bom/pick', { no })
  const other = await post('/prod/wo/save', { ...plan, qty: 5, unit: '万件' })
  await post('/bom/pick', { no: other.no })
  const held = () =>
    inside(async (change) => [
      (await stockAt(change, 'M-1', 'WH-01'))!.qty,
      (await stockAt(change, 'M-1', 'WH-05'))!.qty,
    ])
  // Picking moves 250 kg from the store to the line side and uses nothing up yet.
  expect(await held()).toEqual([250, 250])

  const station = { code: `RTS-${rt}-2`, worker: 'u3' }
  // Nobody has set up the operations of the other order, so it is reported at any step of its product.
  const atStep = await get(`/floor/step-orders?code=${station.code}`, 'staff')
  expect(atStep).toMatchObject([
    { no: other.no, picked: { 'M-1 kg': 50 }, isByRouting: true },
    { no, picked: { 'M-1 kg': 200 }, isByRouting: true },
  ])
  await post('/floor/check-in', { ...station, mode: '专职', env: Array(5).fill(true), dev: 'D' }, 'staff')
  await post('/floor/quick-report', { ...station, wo: no, qty: 15, hours: 0, inputs: [] }, 'staff')
  // Fifteen pieces use up 15 kg at the line side. The store stays as it is, since nothing has to
  // be drawn beyond what was picked.
  expect(await held()).toEqual([250, 235])
  // These five finish the order, so all that is left of its 200 kg is used up with them: 185 kg,
  // although five pieces would need only 5.
  await post('/proc/report', { rt, step: 2, wo: no, qty: 5, by: { id: 'u3', name: '' } }, 'manager')
  // The first order is finished, so what lies at the line is the other one's.
  expect(await held()).toEqual([250, 50])
  // Reporting on the work order uses up the other order's 50 kg in the same way.
  await post('/prod/wo/report', { no: other.no, qty: 5 })
  expect(await held()).toEqual([250, 0])
  const [booked] = await inside(
    ({ sql }) =>
      sql<{
        cents: number
      }>`select sum(debit) as cents from fin_lines where company = 7103 and code = '5001'`,
  )
  // In cents: 250 kg at 8 are 2000 yuan. If picking and using were both charged, this would be
  // twice as much.
  expect(booked).toEqual({ cents: 200_000 })
  expect(await get(`/prod/wo?no=${no}`)).toMatchObject({ done: 20, st: '已完工' })
  expect((await get('/prod/wo/counts')).output).toEqual([{ qty: 250_000, unit: '件' }])
})

test('a piece that is reported on the work order counts on its worker’s dispatch, and earns what the step pays', async () => {
  const { inside, post, get, rt, plan } = await openPlant(7104)
  await post('/hr/emp/enrol')
  const { no } = await post('/prod/wo/save', { ...plan, qty: 20, unit: '万件' })
  await post('/prod/op/add', { no, name: '裁切', machine: '', owner: '李小满', ownerId: 3, qty: 20 })
  const step = (await get('/lists?routings=')).routings.rows[0][1].steps[0].id
  const work = { rt, step, qty: 20, hours: 0, plan: '', members: ['u3'] }
  // Goes to the same worker for the same step and quantity as the operation above, so one piece of
  // work is open in two places.
  const dispatched = await post('/floor/dispatch/save', work)
  // The 18 good and 2 bad pieces together fill the dispatch of 20, which is why no task is left
  // once they are confirmed.
  const report = { wo_no: no, op_id: 0, op_seq: 1, op_name: '', good_qty: 18, bad_qty: 2, remark: '' }
  await post('/prodreport/save', report, 'staff')
  // Until then, nobody pays the whole dispatch and the report too.
  await expect(post('/floor/dispatch/done', { no: dispatched.no })).rejects.toThrow(
    '李小满 在本工序的报工还待确认',
  )
  const [waiting] = (await get('/prodreport/list?pending=1')).list
  await post('/prodreport/confirm', { id: waiting.id, action: 'pass' })
  expect(await get('/floor/tasks', 'staff')).toEqual([])

  const earned = await inside(async (change) => {
    const employees = await employeesOf(change.sql, change.session.company)
    // This is the employee's number, not that of the work order, which has the same name outside.
    const { no } = employees.find(({ userId }) => userId === 3)!
    return (await pieceWork(change, thisMonth(), employees))(no)
  })
  // Only the good pieces are paid: 18 at 0.5. The bad ones appear neither in the wages nor in what
  // was made.
  expect(earned).toEqual({ made: [{ qty: 180_000, unit: '件' }], wages: 9 })
})

test('a report on an order in 本 adds to what its step has made in 万件', async () => {
  const { post, get, rt, plan } = await openPlant(7107)
  const { no } = await post('/prod/wo/save', { ...plan, qty: 200_000, unit: '本' })
  await post('/prod/op/add', { no, name: '裁切', machine: '', owner: '李小满', ownerId: 3, qty: 200_000 })
  // The quantity is in the order's unit, so 5000 本 are half a 万件.
  const report = { wo_no: no, op_id: 0, op_seq: 1, op_name: '', good_qty: 5000, bad_qty: 0, remark: '' }
  await post('/prodreport/save', report, 'staff')
  const [waiting] = (await get('/prodreport/list?pending=1')).list
  await post('/prodreport/confirm', { id: waiting.id, action: 'pass' })
  const step = (await get('/lists?routings=')).routings.rows[0][1].steps[0].id
  // At the step, the same worker reports in the routing's unit. The 7 and the 0.5 from before add
  // up to 7.5, which earn 3.75.
  await post('/proc/report', { rt, step, wo: no, qty: 7, by: { id: 'u3', name: '' } })
  expect((await get('/proc/summary')).steps).toEqual([
    { seq: 1, step: '裁切', done: [{ qty: 7.5, unit: '万件' }], wage: 3.75 },
  ])
})

test('two planners who hand out the same work at once are told, and may do it again on purpose', async () => {
  const { post, get, rt, plan } = await openPlant(7106)
  const { no } = await post('/prod/wo/save', { ...plan, qty: 20, unit: '万件' })
  const step = (await get('/lists?routings=')).routings.rows[0][1].steps[0].id
  const line = await post('/line/save', {
    name: '甲线',
    wsId: '',
    type: '',
    leader: { id: 'u2', name: '' },
    members: [],
  })
  const terms = { shift: '白班', by: '岚峪', note: '', steps: [step] }
  const op = { no, name: '裁切', machine: '', owner: '李小满', ownerId: 3, qty: 20 }
  // Each planner sends along the newest entry that was on the screen. With 0, both say that they
  // have seen none.
  const unseen = { newest: 0 }
  const { ops } = await post('/prod/op/add', { ...op, seen: unseen })
  // The second planner has not seen the first one's entry, so the same work is refused with a
  // request to check it.
  await expect(post('/prod/op/add', { ...op, seen: unseen }, 'manager')).rejects.toThrow(/刚.*请核对后再/)
  // Naming the newest entry shows that it was seen, and the same work is then accepted on purpose.
  await post('/prod/op/add', { ...op, seen: { newest: ops.at(-1).id } }, 'manager')

  for (const [path, list, work] of [
    ['/floor/dispatch/save', 'stepDispatches', { rt, step, qty: 20, hours: 0, plan: '', members: ['u3'] }],
    [
      '/line/dispatch',
      'lineDispatches',
      { lineId: line.id, rt, qty: 20, ...terms, members: [{ id: 'u2', name: '陈国梁' }] },
    ],
  ] as const) {
    const newest = () => get(`/lists/newest?list=${list}`)
    // Both posts use what was read before either of them. It is read again only for the third,
    // which therefore goes through.
    const seen = await newest()
    await post(path, { ...work, seen })
    await expect(post(path, { ...work, seen }, 'manager')).rejects.toThrow(/刚.*请核对后再/)
    await post(path, { ...work, seen: await newest() }, 'manager')
  }
})

test('open work passes to the colleague who takes over from somebody who leaves', async () => {
  const { post, get, rt, plan } = await openPlant(7105)
  await post('/hr/emp/enrol')
  const { no } = await post('/prod/wo/save', { ...plan, qty: 20, unit: '万件' })
  const owner = { machine: '', owner: '李小满', ownerId: 3, qty: 20 }
  for (const name of ['裁切', '装订']) await post('/prod/op/add', { no, name, ...owner })
  const [{ id }] = (await get(`/prod/wo?no=${no}`)).ops
  await post('/prod/op/start', { no, id })
  // Finishes the first operation before the worker leaves, so that there is something that must
  // not be handed over.
  await post('/prod/op/report', { no, id, qty: 20 })
  const step = (await get('/lists?routings=')).routings.rows[0][1].steps[0].id
  const dispatched = await post('/floor/dispatch/save', {
    rt,
    step,
    qty: 5,
    hours: 0,
    plan: '',
    members: ['u2', 'u3'],
  })
  const { fid } = await post('/device/repair/report', {
    id: 'EQ-1',
    fault: '异响',
    level: '中',
    by: '陈国梁',
  })
  await post('/device/repair/assign', {
    id: fid,
    assignee: '李小满',
    assigneeId: 3,
    estH: 1,
    sku: '',
    qty: 0,
  })

  const members = [{ id: 'u3', name: '李小满' }]
  const line = { name: '甲线', wsId: '', type: '', leader: { id: 'u2', name: '' }, members }
  const { id: lineId } = await post('/line/save', line)
  const terms = { shift: '白班', by: '', note: '', steps: [step], members }
  const { no: running } = await post('/line/dispatch', { lineId, rt, qty: 20, ...terms })

  const leaver = (await get('/hr/emps')).find(({ userId }: any) => userId === 3)
  const { duties } = await get(`/hr/emp/duties?no=${leaver.no}`)
  // Only open work is listed: the dispatch, the repair, the unfinished binding and the line.
  // Sorting keeps the order of the list out of the comparison.
  expect(duties.flatMap(({ names }: any) => names).toSorted()).toEqual(
    [`${dispatched.no} 裁切`, fid, `${no} 装订`, '甲线'].toSorted(),
  )
  // Personnel ends the employment, and names user 2 as the one who takes over all that is open.
  await post('/hr/emp/state', { no: leaver.no, st: '离职', account: false, to: 2 })
  // What has been done stays with who did it.
  expect((await get(`/prod/wo?no=${no}`)).ops).toMatchObject([
    { ownerId: 3 },
    { ownerId: 2, owner: '陈国梁' },
  ])
  // Both the operation and the step dispatch now appear among the tasks of the successor. The
  // dispatch had both as members, and must not show up twice.
  expect((await get('/floor/tasks', 'manager')).map(({ no }: any) => no)).toEqual([no, dispatched.no])
  expect((await get('/lists?repairs=', 'manager')).repairs.rows[0][1]).toMatchObject({ assigneeId: 2 })
  // Who took over reports on what the line is making.
  await post('/proc/report', { rt, step, wo: '', qty: 7, by: { id: 'u2', name: '' } })
  const { rows } = await get(`/lists/window?list=lineDispatches&key=${running}`)
  // The line's dispatch was made with the leaver as its only member. The seven pieces count there
  // although the successor reports them.
  expect(rows[0].steps[0].done).toBe(7)
})
