/** Work, wages and material in one unit, for an order or a store that counts in another. */
import { expect, test } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'
import { MATERIALS } from '../../warehouse/masters/materials'
import { ROUTINGS } from '../structure/records'

const app = await shareTestApp()
/**
 * Counted up on each `openPlant`, so that each row of a table works under a number of its own, and
 * what one case has reported or stocked stays out of the totals another case reads.
 */
let companies = 7400

/**
 * Spread first into a step, then `PLACE`, then what the test sets, as the later value wins. With
 * `outQty` 0 a step names no output of its own and counts in the routing's unit. The mode 计件 pays
 * by the piece.
 */
const PLAIN = { outName: '', outSku: '', outQty: 0, outUnit: '', yield: 100, mode: '计件', stdH: 0, speed: 0 }
/**
 * Its `rate` of 0 and empty `ins` stand unless a test overrides them after the spread. With a rate
 * of 0, a step sets no price of its own.
 */
const PLACE = { outKind: 'none', speedUnit: '件/小时', workMode: '人工', maxWorkers: 3, ins: [], rate: 0 }

/** The store keeps paper in sheets. */
async function openPlant() {
  const plant = await openCompany(app, ++companies)
  await plant.inside(async (change) => {
    // The unit here is the one that routings and requests for M have to use. It is written
    // straight to the records, as is the shelf, whose 5000 sheets exceed the largest use in the
    // tables below, 4000.
    await MATERIALS.put(change, material({ sku: 'M', name: '纸', unit: '张' }))
    await stockShelf(change, [{ sku: 'M', wh: 'WH-01', qty: 5000, fresh: { name: '纸', unit: '张' } }])
  })
  return plant
}

test('paper that is kept in sheets isn’t asked for in boxes, and a storekeeper turns a request down', async () => {
  const { post, get, inside } = await openPlant()
  const input = { sku: 'M', kind: '原料', name: '纸', qty: 1, unit: '箱', basis: 'batch' }
  const step = { ...PLAIN, ...PLACE, name: '印刷', ins: [input] }
  const routing = { prod: '画册', base: 10, unit: '本', steps: [step] }
  // The refusal names the material's unit. The same step passes below once only the input's unit
  // is changed, so nothing else in the routing is at fault.
  await expect(post('/route/save', routing)).rejects.toThrow('按「张」计量')
  const { code } = await post('/route/save', {
    ...routing,
    steps: [{ ...step, ins: [{ ...input, unit: '张' }] }],
  })

  // Asks at the routing's first step, whose code is built from the routing's own. Only the unit
  // varies between the calls.
  const asked = (unit: string) => ({ code: `RTS-${code}-1`, worker: 'u3', inputs: [{ ...input, unit }] })
  // A routing from before that was checked.
  await inside(async (change) => {
    const kept = (await ROUTINGS.get(change, code))!
    // Goes past `/route/save`, which has just refused this very input, to get a stored routing
    // that still asks for boxes.
    await ROUTINGS.put(change, {
      ...kept,
      steps: kept.steps.map((each) => ({ ...each, ins: [input as any] })),
    })
  })
  // Routing and request agree on boxes here, and it is refused all the same: what counts is the
  // unit in which the material is kept, not the one the routing names.
  await expect(post('/floor/pick/request', asked('箱'), 'staff')).rejects.toThrow('按「张」计量')
  await inside(async (change) => {
    // Puts the routing back to sheets, so that the request that follows fails on nothing but the
    // storekeeper's answer.
    const kept = (await ROUTINGS.get(change, code))!
    const ins = [{ ...input, unit: '张' } as any]
    await ROUTINGS.put(change, { ...kept, steps: kept.steps.map((each) => ({ ...each, ins })) })
  })
  const { no } = await post('/floor/pick/request', asked('张'), 'staff')
  await post('/floor/pick/refuse', { no, why: '请按张申请' })
  // A refused request leaves both of the store's lists, but the general list keeps it with its
  // state, and the worker is told by a notice.
  expect(await get('/floor/picks/store')).toEqual({ waiting: [], issued: [] })
  expect((await get('/floor/picks')).list).toMatchObject([{ no, st: '已退回' }])
  expect((await get('/notice/list', 'staff')).list[0]).toMatchObject({ title: '❌ 领料被退回' })
  // Refusing is final: the same number can't be issued afterwards.
  await expect(post('/floor/pick/issue', { no })).rejects.toThrow('已退回')
})

/** An order, the routing's batch, what its step makes of that, a report at the step, and how much of the order it is. */
test.each([
  [500, '本', 10, '本', 160, '张', 4000, 250],
  [500, '件', 10, '件', 160, '张', 4000, 250],
  [500, '件', 10, '件', 160, '件', 4000, 250],
  [500, '件', 100, '件', 98, '张', 250, 250],
  [500, '件', 100, '件', 98, '件', 250, 250],
  [500, '本', 10, '件', 160, '张', 4000, 250],
  [10, '箱', 1, '箱', 12, '瓶', 12, 1],
  [10, '箱', 1, '瓶', 1, '瓶', 12, undefined],
  [10, '箱(24瓶)', 1, '瓶', 1, '瓶', 24, 1],
  [10, '箱(24瓶)', 1, '箱(24瓶)', 1, '瓶', 24, 1],
  [10, '箱(24瓶)', 1, '箱', 1, '箱', 5, 5],
  [10, '箱', 1, '箱(24瓶)', 24, '瓶', 120, 5],
  [10, '箱(24瓶)', 2400, '瓶', 100, '箱(24瓶)', 5, 5],
  [240, '瓶', 10_000, '瓶', 417, '箱(24瓶)', 5, 120],
  [1, '万本', 10, '本', 10, '本', 5000, 0.5],
  [2, '吨', 100, 'kg', 100, 'kg', 500, 0.5],
  [10, '令', 1, '张', 1, '张', 500, 1],
  [4, '坨', 1, '坨', 1, '坨', 4, 4],
])(
  'an order of %d %s, made by a batch of %d %s as %d %s: a report of %d is %s of it',
  async (ordered, unit, base, product, outQty, outUnit, qty, part) => {
    // Three ways lead to the order's share. By the batch: 4000 sheets at 160 for 10 本 are 250 本.
    // By the units alone: 24 瓶 are one 箱(24瓶), and 500 张 one 令. Where a batch merely loses some, a
    // piece stays a piece: at 98 out of 100, a report of 250 is 250 and not 255, and 5 boxes of 24
    // are 120 bottles, though the batch of 10,000 makes 417 boxes.
    const { post, get } = await openPlant()
    const energy = { type: '电', rate: 1 }
    const output = { outKind: 'semi', outName: '半成品', outQty, outUnit }
    const step = { ...PLAIN, ...PLACE, ...output, name: '加工', rate: 0.1, energy }
    const { code: rt } = await post('/route/save', { prod: '货', base, unit: product, steps: [step] })
    const line = { product_code: 'G', product_name: '货', unit, qty: ordered, price: 1 }
    const head = { customer_id: 0, customer_name: '店', order_date: '', deliver_date: '' }
    const { order_no } = await post('/so/save', { ...head, items: [line] })
    const plan = { order: order_no, rt, qty: ordered, unit, machine: '', team: '', plan: '', due: '' }
    const { no } = await post('/prod/wo/save', plan)

    const [standing] = await get(`/floor/step-orders?code=RTS-${rt}-1`)
    // Only the row with a plain 箱 made from single 瓶 has no share, as nothing says how many
    // bottles fill that box. The step then shows the order's unit as one that stands apart.
    expect(standing.apart).toBe(part === undefined ? unit : undefined)
    const report = { rt, step: 1, wo: no, by: { id: 'u3', name: '' }, qty }
    const { log } = await post('/proc/report', report, 'manager')
    // It is paid for what was done, whether or not anybody can tell how much of the order that is.
    expect(log).toMatchObject({ qty, unit: outUnit, wage: Math.round(qty * 10) / 100 })
    // `part === undefined || undefined` gives true for that row and undefined for the others,
    // never false.
    expect(log.apart).toBe(part === undefined || undefined)
    const now = await get(`/prod/wo?no=${no}`)
    // Pieces that can't be converted leave the order at 0, although they were logged and paid.
    expect(now).toMatchObject({ done: part ?? 0, ops: [{ done: part ?? 0 }] })
    // Whoever leads the work tells the order's own figure, so that it never hangs.
    const left = ordered - now.done
    await post('/prod/wo/pick', { no, sku: 'M', wh: 'WH-01', qty: 1, by: '' })
    // The 4 坨 are complete by the first report, so nothing is left to tell. In the row without a
    // share, all 10 boxes are still open and are told here.
    if (left) await post('/prod/wo/report', { no, qty: left })
    expect(await get(`/prod/wo?no=${no}`)).toMatchObject({ done: ordered, st: '已完工' })
  },
)

/** What a step makes of a batch, for which it takes 160 sheets, and how many it takes for so many of its own pieces. */
test.each([
  [10, '本', 160, '张', 4000, 4000],
  [1, '箱', 12, '瓶', 24, 320],
  [100, '本', 98, '本', 50, 80],
  [10, '件', 160, '件', 4000, 4000],
  [100, '本', 0, '', 50, 80],
])(
  'of %d %s, a step makes %d %s: %d of them take %d sheets',
  async (base, unit, outQty, outUnit, qty, used) => {
    const { post, get } = await openPlant()
    const ins = [{ sku: 'M', kind: '原料', name: '纸', qty: 160, unit: '张', basis: 'batch' }]
    // With `outQty` 0 nothing is overridden, so the step keeps `PLAIN`'s empty output and its
    // report counts in the routing's unit.
    const output = outQty ? { outKind: 'semi', outName: '半成品', outQty, outUnit } : {}
    const step = {
      ...PLAIN,
      ...PLACE,
      ...output,
      name: '加工',
      rate: 0.1,
      energy: { type: '电', rate: 1 },
      ins,
    }
    const { code: rt } = await post('/route/save', { prod: '货', base, unit, steps: [step] })
    const report = { rt, step: 1, by: { id: 'u3', name: '' }, qty }
    const { log, consumed } = await post('/proc/report', report, 'manager')
    // Material goes by the batch: 24 瓶 at 12 a batch are two batches, so 320 sheets. At 98 本 out
    // of 100, 50 take 80 sheets, half a batch, and not the 81.6 that dividing by 98 would give.
    expect(consumed).toMatchObject([{ used }])
    // The right quantity counts in the same unit as the mistyped one.
    await post('/proc/undo', { no: log.no, qty: qty / 2 }, 'manager')
    // An array has to match in length too, so a correction that was counted in another unit would
    // show up as a second amount and fail.
    expect((await get('/proc/summary')).steps[0].done).toMatchObject([{ qty: qty / 2 }])
  },
)

/**
 * The price of a standard operation, the unit of the order's 500 pieces, what the routing's step counts in and pays, and
 * what the whole order earns. Where nobody can tell the price in the order's unit, its planner is asked for one.
 */
test.each([
  ['', 0, '本', '', 0, 60],
  ['张', 0.3, '本', '', 0, 150],
  ['万张', 400, '张', '', 0, 20],
  ['吨', 300, 'kg', '', 0, 150],
  ['件', 0.2, 'PCS', '', 0, 100],
  ['令', 20, '张', '', 0, 20],
  ['令', 20, '本', '', 0, '每本'],
  ['箱', 5, '瓶', '', 0, '每瓶'],
  ['坨', 5, 'kg', '', 0, '每kg'],
  ['张', 0.3, '本', '张', 0, '每本'],
  ['', 0, '本', '张', 0.05, '每本'],
  ['令', 20, '本', '本', 0.4, 200],
])('a price for one %s of ¥%d pays 500 %s of a step in %s at ¥%d: %s', async (...line) => {
  // `earned` is either the wage in yuan or, as text, the unit for which the planner is asked to
  // name a price. Prices are converted first: ¥400 for one 万张 makes 500 张 worth ¥20, and ¥300 for
  // a 吨 makes 500 kg worth ¥150.
  const [priced, wage, unit, counted, rate, earned] = line
  const { post, get } = await openPlant()
  // Without a standard price and without a routing, any piece earns the general rate: 500 本 make
  // ¥60, or ¥0.12 each.
  if (priced) await post('/routing/save', { name: '加工', wage_type: 'piece', unit: priced, wage })
  const step = { ...PLAIN, ...PLACE, name: '加工', rate, energy: { type: '电', rate: 1 } }
  // A rate on the routing's step goes before the standard price: in the last row 500 × 0.4 gives
  // 200, whatever a 令 costs.
  if (counted) await post('/route/save', { prod: '货', base: 1, unit: counted, steps: [step] })
  const items = [{ product_code: 'G', product_name: '货', unit, qty: 500, price: 1 }]
  const head = { customer_id: 0, customer_name: '店', order_date: '', deliver_date: '' }
  const { order_no } = await post('/so/save', { ...head, items })
  const plan = { order: order_no, qty: 500, unit, machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  const operation = { no, name: '加工', machine: '', owner: '李小满', ownerId: 3, qty: 500 }
  if (typeof earned === 'string')
    await expect(post('/prod/op/add', operation)).rejects.toThrow(`请填写${earned}的工价`)
  // The rate of 0.04 counts only where no price could be told: then 500 pieces earn 20. Elsewhere
  // it gives way, even to the general rate, as the first row still earns 60.
  const { ops } = await post('/prod/op/add', { ...operation, rate: 0.04 })
  const { id } = ops[0]
  await post('/prod/op/start', { no, id })
  await post('/prod/op/report', { no, id, qty: 500 })
  expect((await get(`/prod/wo?no=${no}`)).wages).toEqual({ [id]: typeof earned === 'string' ? 20 : earned })
})

test('a standard price has to fit the unit in which a routing counts the operation, whichever was there first', async () => {
  const { post, get } = await openPlant()
  const step = { ...PLAIN, ...PLACE, name: '开纸', energy: { type: '电', rate: 1 } }
  const routing = { prod: '画册', base: 1, unit: '张', steps: [step] }
  const price = { name: '开纸', wage_type: 'piece', unit: '箱', wage: 20 }
  await post('/routing/save', price)
  // The step has no rate of its own, so it depends on the standard price, and one for a 箱 says
  // nothing about a single 张.
  await expect(post('/route/save', routing)).rejects.toThrow('请填写该工序每张的工价')
  await post('/routing/apply', { code: 'print' })
  await post('/route/save', routing)
  // The other way round: now the routing is there first, and the price for boxes is what gets
  // refused.
  await expect(post('/routing/save', price)).rejects.toThrow('按「张」计算')

  await post('/route/save', { ...routing, unit: '套', steps: [{ ...step, name: '覆膜' }] })
  await post('/routing/apply', { code: 'print' })
  const units = (await get('/routing/list')).list.map(({ name, unit }: any) => name + unit)
  // 覆膜 is priced by the 套 because a routing counts it so, while 装订, which no routing here uses, is
  // by the 本. Other operations in the list don't matter.
  expect(units).toEqual(expect.arrayContaining(['开纸张', '覆膜套', '装订本']))
})

test('a dairy reads its litres, kilograms and cups apart, and a rate that all of them have a part in', async () => {
  const { post, get } = await openPlant()
  const made = { ...PLAIN, ...PLACE, outKind: 'semi', outName: '奶', rate: 0.1 }
  const energy = { type: '电', rate: 1 }
  const heated = { ...made, name: '杀菌', outQty: 200, outUnit: 'kg', energy }
  const filled = { ...made, name: '灌装', outQty: 1000, outUnit: '杯', energy }
  const { code: yoghurt } = await post('/route/save', {
    prod: '酸奶',
    base: 1000,
    unit: '杯',
    steps: [heated, filled],
  })
  const { code: milk } = await post('/route/save', {
    prod: '鲜奶',
    base: 100,
    unit: '升',
    steps: [{ ...made, name: '灌装', outQty: 100, outUnit: '升', energy }],
  })
  const report = (rt: string, step: number, qty: number) =>
    post('/proc/report', { rt, step, qty, wo: '', by: { id: 'u3', name: '' } }, 'manager')
  // These 240 kg are the milk for the 1200 cups of the next step, as 200 kg make 1000. Counting
  // both as output would count the same yoghurt twice.
  await report(yoghurt, 1, 240)
  await report(yoghurt, 2, 1200)
  await report(milk, 1, 350)

  // A shift says at its end what its reports have told, and that 10 kg were spoilt.
  const station = { code: `RTS-${yoghurt}-1`, worker: 'u3' }
  await post('/floor/check-in', { ...station, mode: '专职', env: Array(5).fill(true), dev: 'd' }, 'staff')
  const shift = { ...station, outQty: 240, bad: 10, inputs: [], energy: [] }
  await post('/floor/end-report', shift, 'staff')

  const [cups, litres, kilos] = [
    { qty: 1200, unit: '件' },
    { qty: 350, unit: '升' },
    { qty: 240, unit: 'kg' },
  ]
  // Only what passes a routing's last step is finished, so the heated kilograms are missing. Cups
  // are summed as 件 here.
  const finished = [cups, litres]
  const [{ total: energyUse }, { prod }] = [await get('/energy/board'), await get('/ai/dash')]
  expect([
    (await get('/prod/wo/counts')).output,
    (await get('/cockpit')).work.output,
    energyUse.output,
    prod.good,
  ]).toEqual([finished, finished, finished, finished])
  expect(energyUse.per_pcs).toBe(0)

  const { total, items } = await get('/oee/board')
  const byUnit = (amounts: { unit: string }[]) => amounts.toSorted((a, b) => a.unit.localeCompare(b.unit))
  // The machines' output takes in every step, and spoilt pieces too: 240 kg good and 10 bad make
  // 250. Both sides are sorted, so the order of the units is left open.
  expect(byUnit(total.output)).toEqual(byUnit([cups, litres, { qty: 250, unit: 'kg' }]))
  expect(total.bad).toEqual([{ qty: 10, unit: 'kg' }])
  // Two of the four entries were about what was weighed, and 4% of that was spoilt.
  expect([total.qual, prod.rate, (await get('/aiqc/board')).prod.rate]).toEqual([98, 98, 98])
  // Both routings have a step called 灌装, and the board joins them under that one name.
  expect(items.map(({ op_name }: { op_name: string }) => op_name)).toEqual(['杀菌', '灌装'])

  // The shift's 240 kg repeat the first report and are not added to it.
  expect((await get('/floor/ledger')).outQty).toEqual([kilos])
  // Here the two 灌装 steps stay apart, each in its own unit, and 杯 isn't turned into 件. The step
  // reported last comes first.
  expect((await get('/proc/summary')).steps.map(({ done }: { done: unknown }) => done)).toEqual([
    [{ qty: 350, unit: '升' }],
    [{ qty: 1200, unit: '杯' }],
    [{ qty: 240, unit: 'kg' }],
  ])
})
