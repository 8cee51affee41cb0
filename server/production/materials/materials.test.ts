/*
 * Runs the material endpoints against one test app, from downtime and picking to assembly, wages,
 * costs and lots. The tests share its database and build on each other: stock, reports and
 * documents left by one are counted in the next, so their order matters. Small helpers post, read
 * lists and set stock, and requests sent in pairs check that work is booked once.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { FedLine } from '../../../api/production/materials/running/lines'
import { equipmentOf } from '../../../api/production/materials/running/rules'
import { dayText, instantOf } from '../../../api/times'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { freeAtLine } from '../../warehouse/stock/line-store'
import { stockAt } from '../../warehouse/stock/rows'
import { stockShelf } from '../../testing/shelf'
import { logStepIssue } from './records'

const app = await shareTestApp()
/**
 * Needed for direct calls into the server's functions, which bypass the sign-in that the tokens
 * stand for.
 */
const session = { company: COMPANY, user: 1, name: '岚峪' }
const rowOf = (sku: string, wh: string) => stockAt({ sql: app.database.sql, session }, sku, wh)
/**
 * Gives undefined, not 0, when the warehouse has no row for the goods.
 */
const held = async (sku: string, wh: string) => (await rowOf(sku, wh))?.qty
const post = (path: string, body: object = {}, token = app.staff) => app.call(`POST ${path}`, { token, body })
const get = async (path: string, token = app.staff) => (await app.call(`GET ${path}`, { token })).data
const rowsOf = async (list: string) => (await get(`/lists/window?list=${list}`)).rows
/** The refusals of two who send the same at once. */
const twice = async (path: string, body: object) =>
  (await Promise.all([post(path, body, app.manager), post(path, body, app.admin)])).flatMap(
    ({ msg }) => msg ?? [],
  )

/**
 * Brings a stock to a given quantity by booking the difference, so the row has to exist already.
 * Going from 18 to 20 books 2, and from 22 to 0 books -22.
 */
async function setStock(sku: string, wh: string, qty: number) {
  const difference = qty - (await held(sku, wh))!
  await app.database.change(async ({ sql }) => {
    // The line-side store first has to free what is about to leave, hence the turned sign: a fall
    // of 22 is passed as 22.
    if (wh === 'WH-05') await freeAtLine({ sql, session }, sku, -difference)
    await stockShelf({ sql, session }, [{ sku, wh, qty: difference }])
  })
}

test('downtime stops its step only when it has a length', async () => {
  const stop = (from: string, to: string) =>
    post('/mat/downtime', { line: 'L-01', step: 2, reason: '其他', from, to, note: '' })
  // Keeps the states of this line's steps and drops those of other lines.
  const states = async () =>
    (await rowsOf('stepStates')).flatMap(({ key, st }: Record<string, string>) =>
      key!.startsWith('L-01') ? st : [],
    )
  await post('/mat/step-state', { line: 'L-01', st: '运行' })
  // A start that can't be read gives a record of 0 minutes, and the step keeps running.
  expect((await stop('不详', '09:00')).data).toEqual({ min: 0 })
  expect(await states()).toEqual(['运行', '运行', '运行'])
  // An end earlier than the start lies on the next day: 30 minutes before midnight and 20 after
  // make 50.
  expect((await stop('23:30', '00:20')).data).toEqual({ min: 50 })
  expect(await states()).toEqual(['运行', '异常', '运行'])
  expect((await rowsOf('downtime'))[0]).toMatchObject({ line: '一号胶印线', step: '2.裁切', by: '李小满' })
  // Of two reasons with as many minutes, the later record's comes first.
  const reasons = ['其他', '设备故障'].map((reason) => ({ reason, min: 50 }))
  // The two stops above and one that was there before make three records. The one without a length
  // adds nothing to the 100 minutes.
  expect(await get('/mat/downtime')).toEqual({ count: 3, min: 100, reasons })
  expect((await post('/mat/step-state', { line: 'L-01', step: 4, st: '运行' })).msg).toBe('工序不存在')
  const [{ id }] = await rowsOf('downtime')
  // The calls run one after the other, so the second finds the record gone.
  expect([await post('/mat/downtime/undo', { id }), await post('/mat/downtime/undo', { id })]).toMatchObject([
    { ok: true },
    { msg: '停机记录不存在，可能已撤回' },
  ])
  expect(await get('/mat/downtime')).toMatchObject({ count: 2, min: 50 })
})

test('downtime from before midnight counts on its day, and a device whose clock is ahead enters today’s', async () => {
  // Only the date is faked. Real timers go on, since the app and its database may wait on them.
  vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${dayText()} 01:30`) })
  onTestFinished(() => void vi.useRealTimers())
  // At 01:30, a start at 23:10 can only be yesterday's, whereas 01:32 is two minutes ahead and
  // still counts as today.
  for (const from of ['23:10', '01:32'])
    await post('/mat/downtime', { line: 'L-02', step: 1, reason: '其他', from, to: from, note: '' })
  const days = (await rowsOf('downtime')).map(({ date }: { date: string }) => date)
  // The newest record comes first, so today's stands before yesterday's.
  expect(days.slice(0, 2)).toEqual([dayText(), dayText(-1)])
})

test('a line comes with its rates and stock, and with prices only for who may see them', async () => {
  // The first material of the first step of the first line.
  const paper = async (token: string) => (await get('/mat/lines', token))[0].feeds[0].uses[0]
  expect(await paper(app.admin)).toMatchObject({
    mat: 'P-003',
    perH: 14.4,
    stock: 300,
    wh: '线边仓',
    kg: 25,
    price: 360,
  })
  // The rate stays the same, but without the right to see prices no materials are loaded, and the
  // price becomes 0.
  expect(await paper(app.staff)).toMatchObject({ perH: 14.4, price: 0 })
})

test('workers see what they have earned themselves, and supervisors what everybody has', async () => {
  const wages = (token: string) => get('/mat/line-wages?line=L-01', token)
  // The difference of 200 is the other worker's report, which the staff member doesn't get to see.
  expect(await wages(app.manager)).toEqual({ reports: 2, wage: 317.6 })
  expect(await wages(app.staff)).toEqual({ reports: 1, wage: 117.6 })
})

test('a usage check takes its standard from the step, and needs a weight', async () => {
  const check = (mat: string, actQty = 10.1) =>
    post('/mat/audit', { line: 'L-01', step: 1, mat, runH: 4, actQty })
  // Four hours at 2.4 an hour make the standard of 9.6, and 12,000 pieces an hour make 48,000.
  expect((await check('P-009')).data).toMatchObject({ stdQty: 9.6, qty: 48_000, step: '1.印刷' })
  expect((await check('P-009', 0)).msg).toBe('请填写实称用量')
  expect((await check('P-012')).msg).toBe('该工序未配置此耗材')
  expect((await post('/mat/weight', { mat: 'P-021', kg: 0, unit: '' })).msg).toBe('请填写每单位重量')
  // A unit of blanks counts as none, and the answer names the material's drum instead.
  expect((await post('/mat/weight', { mat: 'P-021', kg: 18, unit: ' ' })).data).toEqual({ desc: '18 kg/桶' })
})

test('two who pick at once fill the line-side store once, and a batch pick skips what the raw store lacks', async () => {
  const foil = { mat: 'P-012', unit: '卷' }
  // Just one of the two is refused, because by then the other has filled the store.
  expect(await twice('/mat/pick', foil)).toEqual(['线边仓库存充足，无需领料'])
  expect([await held('P-012', 'WH-01'), await held('P-012', 'WH-05')]).toEqual([18, 22])

  await setStock('P-012', 'WH-05', 0)
  await setStock('P-009', 'WH-05', 10)
  // Filling the line takes 22 rolls, and the raw store has 18. A single pick is refused instead of
  // moving a part.
  expect((await post('/mat/pick', foil)).msg).toBe('原料仓库存不足（现有 18卷）')
  // The same foil is skipped here, while the other material still moves.
  expect((await post('/mat/pick-all')).data).toEqual({ moved: 1, skipped: 1 })
  expect(await rowOf('P-009', 'WH-05')).toMatchObject({ qty: 20, loc: 'L-02' })
  expect((await post('/mat/pick-all')).data).toEqual({ moved: 0, skipped: 1 })
  // The newest pick comes first: 10 from the batch, then the 8 rolls of the first pick. The batch
  // that moved nothing left no record.
  expect(await rowsOf('consumablePicks')).toMatchObject([{ items: [{ qty: 10 }] }, { items: [{ qty: 8 }] }])
  // Foil that only has to be picked isn't bought.
  expect((await post('/mat/shortage')).msg).toBe('无原料缺口')
  await setStock('P-012', 'WH-01', 2)
  expect((await post('/mat/shortage')).data).toMatchObject([{ name: '烫金箔 金色', qty: 4.5 }])
  // A second works has a store of its own.
  await app.database.change((given) =>
    stockShelf({ ...given, session }, [
      { sku: 'P-012', wh: 'WH-04', qty: 30, fresh: { name: '烫金箔 金色', unit: '卷' } },
    ]),
  )
  expect((await post('/mat/pick', foil)).ok).toBe(true)
  // The 22 rolls come out of the 30 in the second works, as the 2 in the raw store wouldn't do.
  expect([await held('P-012', 'WH-04'), await held('P-012', 'WH-05')]).toEqual([8, 22])
  // Emptied again, because the next test counts on a shortage of foil.
  await setStock('P-012', 'WH-04', 0)
})

test('a pick by recipe moves everything or nothing', async () => {
  const short = '部分物料库存不足，无法一键领料\n缺口：烫金箔 金色 缺 13.9卷'
  expect((await post('/bom/pick', { no: 'WO-2201' })).msg).toBe(short)
  await setStock('P-012', 'WH-01', 20)
  // Both ask for the same order, and the later one learns that everything has been picked.
  expect(await twice('/bom/pick', { no: 'WO-2201' })).toEqual(['该工单所需的物料已领齐'])
  // 12 of them were picked before.
  expect([await held('P-003', 'WH-01'), await held('P-003', 'WH-05')]).toEqual([370.2, 349.8])
  // Picking also moves the order into production and marks its materials as done.
  expect(await get('/prod/wo?no=WO-2201')).toMatchObject({ st: '生产中', matDone: true })
  const papers: { rel: string }[] = (await get('/wms/docs')).list
  expect(papers.filter(({ rel }) => rel.includes('BOM'))).toHaveLength(4)
})

test('a line assembly is refused whole, semi-finished goods first, and makes its row in the chosen store', async () => {
  const assemble = (qty: number, wh = 'WH-02') => post('/asm/line', { fg: 'F-004', qty, wh })
  // One bag goes into each set, so 100 bags allow 100 sets and not 101.
  await setStock('P-020', 'WH-01', 100)
  // 700 sets lack bags as well, but the semi-finished goods are checked first and named in the
  // refusal.
  expect((await assemble(700)).msg).toBe('线边仓半成品不足：半成品·礼盒内衬')
  expect((await assemble(101)).msg).toBe('原料仓辅料不足：OPP 包装袋')
  expect((await assemble(1, 'WH-01')).msg).toBe('请选择成品仓')
  expect((await assemble(100)).data).toMatchObject({
    stock: 100,
    assembly: { artCode: 'AR-F004', energy: { labor: 5 } },
  })
  expect(await rowOf('F-004', 'WH-02')).toMatchObject({ qty: 100, unit: '套', min: 100, loc: 'C-01' })
  // The bags end at exactly 0, so the refused attempts took none.
  expect([await held('S-005', 'WH-05'), await held('S-003', 'WH-05'), await held('P-020', 'WH-01')]).toEqual([
    1300, 500, 0,
  ])
})

test('of two simple assemblies of 100 from 175 one is booked, and the ledger tells every movement', async () => {
  // With the output of 25 below, this makes the 175 that two assemblies of 100 compete for.
  await setStock('S-001', 'WH-05', 150)
  const output = { sku: 'S-001', name: '', unit: '', qty: 25, wo: 'WO-2201', note: '', by: '' }
  expect((await post('/lineside/output', { ...output, sku: '' })).msg).toBe('请选择有效半成品')
  expect((await post('/lineside/output', output)).data).toMatchObject({
    stock: 175,
    output: { by: '—', note: '' },
  })
  const assembly = { semi: 'S-001', used: 100, fg: 'F-002', made: 50, wh: 'WH-06' }
  // The loser is told what the winner left: 175 less 100 is 75.
  expect(await twice('/asm/simple', assembly)).toEqual(['半成品不足：现有 75 副'])
  expect(await rowOf('F-002', 'WH-06')).toMatchObject({ qty: 50, unit: '张', min: 300, loc: '待分配' })
  expect((await get('/wms/docs?sku=F-002')).list).toMatchObject([{ no: 'ASM-IN-001', qty: 50, unit: '张' }])

  // An issue made by a production step, entered directly, has to show up in the ledger too.
  const semi = { sku: 'S-002', name: '坯', qty: 7, unit: '张' }
  await app.database.change(({ sql }) =>
    logStepIssue({ sql, session }, { report: 'PR-1', step: '包装', by: '', semi }),
  )
  const ledger = await get('/lineside/ledger')
  // In are 25, 1300 and 1200, together 2525. Out are 7, 100, 100, 200 and 500, together 907. That
  // makes eight movements.
  expect(ledger).toMatchObject({ in: [{ qty: 2525 }], out: [{ qty: 907 }], count: 8 })
  expect(ledger.newest.map(({ qty }: { qty: number }) => qty)).toEqual([
    25, -7, -100, -100, -200, -500, 1300, 1200,
  ])
  // Assembled are the 500 of the demonstration data, the 100 sets of the line assembly and the 50
  // made here.
  expect(await get('/lineside/work')).toMatchObject({
    today: [{ qty: 25 }],
    assembled: [{ qty: 650 }],
    assemblies: { count: 4 },
  })
})

test('an assembly routing is saved once from one copy, and its reports are paid by the back end', async () => {
  const figures = { crew: 2, rate: 0, price: 0, kw: 0, motors: 0, flow: 0 }
  const step = { name: '装', workMode: '人工', mats: [], energy: '电', desc: '', ...figures }
  const routing = { code: '', prod: 'F-003', speed: 500, base: 100, steps: [step] }
  const save = (more: object) => post('/asm/routing/save', { ...routing, ...more })
  // Both the speed and a name are wrong. Steps are converted before the speed is checked, so the
  // name is refused first.
  expect((await save({ speed: 0, steps: [step, { ...step, name: ' ' }] })).msg).toBe('第 2 道工序缺名称')
  expect((await save({})).data).toEqual({ code: 'AR-004' })
  const [stored] = await rowsOf('assemblyRoutings')
  // The step names a kind of energy but has a rate of 0, so no energy is stored.
  expect(stored.steps[0].energy).toBeUndefined()
  // Both start from a copy with speed 500. Whichever is saved first makes the other's copy stale.
  const faster = (speed: number, token: string) =>
    post('/asm/routing/save', { code: 'AR-004', was: { speed: 500 }, now: { speed } }, token)
  const replies = await Promise.all([faster(600, app.manager), faster(700, app.admin)])
  expect(replies.filter(({ ok }) => ok)).toHaveLength(1)
  expect((await post('/asm/line', { fg: 'F-003', qty: 1, wh: '' })).msg).toBe('该成品的组装工艺没有配置用料')

  const report = await post('/asm/report', {
    art: 'AR-004',
    qty: 900,
    hours: 2,
    mode: '计时',
    rate: 30,
    wage: 9999,
  })
  // The 9999 that was sent has no effect: 2 hours at 30 for a crew of 2 make 120.
  expect(report.data).toEqual({ no: expect.stringMatching(/^ARJ-\d{6}-001$/), wage: 120 })
  // Two demonstration reports come on top: 2400, 420 and 900 make 3720, and 600, 336 and 120 make
  // 1056. Goods of different units are added up as 件.
  expect(await get('/asm/reports')).toMatchObject({
    count: 3,
    qty: [{ qty: 3720, unit: '件' }],
    wage: 1056,
    newest: [{ qty: 900, unit: '张' }, {}, {}],
  })
  await post('/asm/report', { art: 'AR-004', qty: 1, hours: 1, mode: '计件', rate: 5 }, app.manager)
  const shown = async () =>
    [await get('/asm/reports', app.manager), await get('/asm/reports')].map(({ count }) => count)
  // The manager's own report counts for the manager but stays hidden from the staff member.
  expect(await shown()).toEqual([4, 3])
  expect(await post('/asm/report/undo', report.data)).toMatchObject({ ok: true })
  expect(await shown()).toEqual([3, 2])

  // Next month, somebody notices that it was 40 pieces, and not 400.
  const entered = { art: 'AR-004', qty: 400, hours: 1, mode: '计件', rate: 1 }
  const { data: mistyped } = await post('/asm/report', entered)
  const day = (await get('/asm/reports')).newest[0].date
  onTestFinished(() => void vi.useRealTimers())
  // Five days on, the report is no longer one of today, so withdrawing it takes somebody with the
  // planning duty.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5 * 86_400_000 })
  expect(await post('/asm/report/undo', mistyped, app.admin)).toMatchObject({ ok: true })
  await app.call('POST /asm/report', { token: app.staff, body: { ...entered, qty: 40 }, corrects: true })
  const { newest } = await get('/asm/reports')
  // The corrected report keeps the day of the mistyped one and doesn't take the day on which it
  // was entered.
  expect(newest.find(({ qty }: { qty: number }) => qty === 40)).toMatchObject({ date: day })
})

test('a line takes the materials and the machines of what it is making, also where another product has steps of that name', async () => {
  // Another company has none of the stock and routings that the tests above changed.
  const owner = await app.signIn('admin', OTHER_COMPANY)
  const member = { id: 'u1', name: '' }
  const step = { name: '熔铸', outKind: 'none', outName: '', outSku: '', outQty: 0, outUnit: '', yield: 100 }
  const work = {
    mode: '计件',
    rate: 0,
    stdH: 0,
    speed: 0,
    speedUnit: '个/小时',
    workMode: '人工',
    maxWorkers: 1,
  }
  const rts: string[] = []
  // Both products have a step of the same name, and the quantity sets them apart: the first uses 1
  // ton and has motors of 100 kW, the second 0.02 tons and 2 kW.
  for (const [prod, qty] of [
    ['铝棒', 1],
    ['门把手', 0.02],
  ] as const) {
    const ins = [{ sku: '', kind: '原料', name: '铝锭', qty, unit: '吨', basis: 'batch' }]
    const motor = { kw: qty * 100, n: 2 }
    const routing = { prod, base: 1, unit: '个', steps: [{ ...step, ...work, ins, motor }] }
    rts.push((await post('/route/save', routing, owner)).data.code)
  }
  const line = { name: '铸造线', wsId: '', type: '', leader: member, members: [member] }
  const { id } = (await post('/line/save', line, owner)).data
  await post('/line/step/add', { id, name: '熔铸' }, owner)
  // Fetched anew each time, since stock and orders change between the checks.
  const fed = async (): Promise<FedLine> =>
    (await get('/mat/lines', owner)).find((each: FedLine) => each.line.id === id)
  const use = async () => (await fed()).feeds[0]!.uses[0]!
  const used = async () => [(await use()).per10k, equipmentOf((await fed()).line).kw]
  // Before any order, the first routing with that step name applies: 1 ton a piece is 10,000 for
  // ten thousand, and two motors of 100 kW make 200.
  expect(await used()).toEqual([10_000, 200])
  // What lies in a second warehouse is there too, and a ton weighs a ton.
  const fresh = { name: '铝锭', unit: '吨' }
  const lying = [1, 2].map((qty) => ({ sku: 'AL', wh: `WH-0${qty}`, qty, fresh }))
  const keeper = { ...session, company: OTHER_COMPANY }
  await app.database.change(({ sql }) => stockShelf({ sql, session: keeper }, lying))
  expect(await use()).toMatchObject({ stock: 1, elsewhere: 2, kg: 1000 })
  const order = {
    lineId: id,
    rt: rts[1],
    qty: 5,
    steps: [1],
    members: [member],
    shift: '白班',
    by: '',
    note: '',
  }
  expect((await post('/line/dispatch', order, owner)).ok).toBe(true)
  // The order names the second routing: 0.02 tons a piece is 200 for ten thousand, and two motors
  // of 2 kW make 4.
  expect(await used()).toEqual([200, 4])
})

test('adopted costs reach the cost card, and a good without a routing keeps its own', async () => {
  // The value before adoption, to show that the card changes with it.
  expect((await get('/mat/cost-cards'))[0].semiCost).toBe(0.68)
  await post('/mat/semi-costs/adopt')
  const costs = Object.fromEntries(
    (await get('/mat/semi-costs')).map((good: { sku: string }) => [good.sku, good]),
  )
  // 12 rolls at 360, 2 drums at 520 and 9,800 pieces at 0.02.
  expect(costs['S-001'].cost).toBe(0.5669)
  expect(costs['S-003']).toMatchObject({ cost: 1.2, auto: { unit: 1.2 } })
  expect((await get('/mat/cost-cards'))[0].semiCost).toBe(costs['S-005'].cost)
})

test('a scrapped batch leaves the warehouse where it lies, once', async () => {
  // Earlier tests have moved this stock, so the check compares with what is there now.
  const [raw, atLine] = [(await held('P-009', 'WH-01'))!, await held('P-009', 'WH-05')]
  // Staff may not edit in the warehouse module and are stopped with a 403.
  expect((await post('/lot/dispose', { id: 'LT-2403', way: '报废' })).status).toBe(403)
  expect((await post('/lot/dispose', { id: 'LT-2401', way: '报废' }, app.admin)).ok).toBe(false)
  await twice('/lot/dispose', { id: 'LT-2403', way: '报废' })
  // The stock falls by 6 once although two sent the request, and the line-side store isn't
  // touched.
  expect([await held('P-009', 'WH-01'), await held('P-009', 'WH-05')]).toEqual([raw - 6, atLine])
  await setStock('P-021', 'WH-01', 3)
  const dispose = async (way: string) =>
    (await post('/lot/dispose', { id: 'LT-2405', way }, app.admin)).data.taken
  // Using a batch up first takes nothing out of stock, while returning it takes the 3 that were
  // set above.
  expect([await dispose('优先投产'), await dispose('退货')]).toEqual([0, 3])
  expect((await get('/notice/list', app.manager)).list[0].title).toBe('⏳ 批次已处置')
})
