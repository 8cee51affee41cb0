/*
 * Checks the boards of energy, OEE and quality through the app's endpoints: rows go in as shifts,
 * downtime, readings and machine days, and the boards' sums are compared with figures worked out
 * by hand. Several tests write into the same company and build on the rows of those before them,
 * so their order matters: the zeros come first, and the routing that closeShift needs is stored by
 * the second test. The others work under a company number of their own, where nothing else adds to
 * the sums. Days are counted from today, so that the rows stay within the boards' periods.
 */
import { expect, test } from 'vitest'
import type { Shift } from '../../../api/production/floor/shifts'
import { dayText, instantOf } from '../../../api/times'
import { keepShift } from '../../production/floor/shifts'
import { DOWNTIME } from '../../production/materials/running/running'
import { WORKORDERS } from '../../production/orders/records'
import { ROUTINGS } from '../../production/structure/records'
import { bookShift } from '../../production/work-done/shift-pieces'
import { bookWork } from '../../production/work-done/book-work'
import { boardOf, READINGS } from './energy'
import { periodOf } from './period'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { FAN } from '../../testing/devices'
import { openPlant, piecesOf } from '../../testing/plant'

// The other company has no demonstration rows.
const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
const session = { company: OTHER_COMPANY }
/**
 * Gives the whole answer, because refusals are checked by their status or message, whereas get
 * unwraps the data.
 */
const post = (path: string, body: object) => app.call(`POST ${path}`, { token, body })
const get = async (path: string) => (await app.call(`GET ${path}`, { token })).data

const pieces = (qty: number) => [{ qty, unit: '件' }]
/**
 * The blanks around the name are deliberate: saving trims them, and the board is expected to show
 * '#2'.
 */
const ofMachine = { machine: ' #2 ', unit: '件' }

let shifts = 0
/**
 * Needs routing RT-1 in the company, which the second test stores. outQty holds the good pieces
 * only: 950 with 50 bad makes an output of 1,000.
 */
async function closeShift(
  day: string,
  hours: number,
  outQty: number,
  bad: number,
  kwh: number,
  begun = '08:00',
) {
  const energy = {
    rows: [{ item: '电', spec: '', qty: kwh, unit: 'kWh', cost: kwh * 0.8 }],
    cost: kwh * 0.8,
    hours,
  }
  const who = { code: 'RTS-RT-1-1', rt: 'RT-1', step: '裁切', worker: 'u1', by: '岚峪' }
  const shift = {
    ...who,
    id: ++shifts,
    st: '已下工',
    in: `${day} ${begun}:00`,
    hours,
    outQty,
    bad,
    energy,
  } as Shift
  // The shift brings hours and electricity, the booking brings the pieces. Both are written in one
  // change, as the boards draw on both.
  await app.database.change(async ({ sql }) => {
    const routing = (await ROUTINGS.get({ sql, session }, 'RT-1'))!
    await keepShift({ sql, session }, shift)
    const at = { routing, step: routing.steps[0]! }
    await bookShift({ sql, session }, { at, op: '裁切', day, worker: 'u1', qty: outQty, bad })
  })
}

// Must run before anything is written for this company. The output is a list of amounts rather
// than a number, so it is replaced by 0 before the remaining totals are reduced to a set.
test('a company without records has boards of zeros', async () => {
  const [energy, oee] = [await get('/energy/board'), await get('/oee/board')]
  expect(new Set(Object.values({ ...energy.total, output: 0 }))).toEqual(new Set([0]))
  expect(oee).toMatchObject({ days: 14, total: { oee: 0, perf: 0, plan_h: 0 }, items: [], trend: [] })
  expect((await get('/aiqc/board')).prod).toEqual({})
})

test('the boards add up shifts, downtime and what is entered by hand', async () => {
  await app.database.change(async ({ sql }) => {
    // This company has no routing to start from, so one is borrowed from the company with
    // demonstration rows and cut down to a single step of 200 pieces an hour. At that speed 1,000
    // pieces take the 5 hours from which the performance follows.
    const [routing] = await ROUTINGS.all({ sql, session: { company: COMPANY } })
    const steps = [{ ...routing!.steps[0]!, name: '裁切', speed: 200 }]
    await ROUTINGS.put({ sql, session }, { ...routing!, code: 'RT-1', steps })
    const stop = { at: '', line: '', reason: '', from: '', to: '', by: '', note: '' }
    await DOWNTIME.put({ sql, session }, { ...stop, id: 1, date: dayText(), step: '1.裁切', min: 60 })
  })
  await closeShift(dayText(), 7, 950, 50, 100)
  const firstOfMonthBefore = `${dayText(-1, instantOf(`${dayText().slice(0, 7)}-01`)).slice(0, 7)}-01`
  // The first of a month is never later in its month than today, so this shift enters the
  // comparison with last month on whichever day the test runs. It is also at least 28 days back,
  // and so stays out of the 14-day totals.
  await closeShift(firstOfMonthBefore, 8, 500, 0, 100)

  // It ran 6 of 8 hours, made what takes 5, and 95% of that was good.
  expect((await get('/oee/board?days=14')).total).toMatchObject({
    avail: 75,
    perf: 83.3,
    qual: 95,
    oee: 59.4,
    bad: pieces(50),
  })
  // The machine's workers have reported 1,000 of these 1,500 pieces themselves.
  await post('/oee/save', { ...ofMachine, plan_min: 480, down_min: 0, output: 1500, good: 1499 })
  // Only 500 of the 1,500 pieces go beyond the workers' reports. Their good share, 1499 × 500 /
  // 1500, is rounded to 500 whole pieces, so the bad ones stay at 50 and the quality is 1450 /
  // 1500 = 96.7%. The item '#2' still shows its own record, 1499 / 1500 = 99.9%, and is unrated
  // because no speed is known for it.
  expect(await get('/oee/board?days=14')).toMatchObject({
    total: { run_h: 6, plan_h: 8, qual: 96.7, bad: pieces(50) },
    items: [
      { op_name: '裁切', rated: true },
      { op_name: '#2', oee: 99.9, rated: false },
    ],
    trend: [{ d: dayText().slice(5), out: pieces(1500) }],
    manual: [{ machine: '#2' }],
  })
  // Its standstill shortens the hours that its workers have reported, however often somebody notes one.
  const stops = [120, 60].map((down_min) => ({ ...ofMachine, plan_min: 480, down_min, output: 0, good: 0 }))
  for (const stop of stops) await post('/oee/save', stop)
  // The two stops add up to 3 hours, which are taken from the 7 hours that the shift was manned.
  // The hour noted on the line lies within them and isn't taken off again, or 3 would be left.
  expect((await get('/oee/board?days=14')).total).toMatchObject({ run_h: 4, plan_h: 8 })
  // The list has the newest first, so the two stops go and the record with the 1,500 pieces stays
  // for the checks below.
  for (const { id } of (await get('/oee/board?days=14')).manual.slice(0, 2)) await post('/oee/undo', { id })
  // Forty minutes were typed as 400. A leader notices, and takes them back.
  const before = (await get('/oee/board?days=14')).total
  await post('/oee/save', { ...ofMachine, plan_min: 480, down_min: 400, output: 0, good: 0 })
  const [stop] = (await get('/oee/board?days=14')).manual
  expect(stop).toMatchObject({ down_min: 400 })
  const [worker, leader] = [
    await app.signIn('staff', OTHER_COMPANY),
    await app.signIn('manager', OTHER_COMPANY),
  ]
  const undo = (token: string) => app.call('POST /oee/undo', { token, body: { id: stop.id } })
  // Whoever didn't enter the record needs the manager's role to take it back. The second attempt
  // of the leader finds no record any more, and is refused with a message.
  expect((await undo(worker)).status).toBe(403)
  expect([(await undo(leader)).ok, (await undo(leader)).msg]).toEqual([true, '停机记录不存在，可能已撤回'])
  expect((await get('/oee/board?days=14')).total).toEqual(before)

  await post('/fac/energy', { price: 0.8 })
  await post('/energy/save', { area: '总表', kwh: 50, cost: 0, note: '' })
  const total = async () => (await get('/energy/board?days=14')).total
  // The meter says 50 kWh where the shift alone reported 100, so there is no rest to add. Both
  // months cost 80, hence a change of 0.
  expect(await total()).toMatchObject({ month_kwh: 100, month_cost: 80, mom: 0, kwh: 100 })
  // The main meter has counted the shifts' 100 kWh too.
  await post('/energy/save', { area: '总表', kwh: 100, cost: 0, note: '' })
  // Both readings fall on today and merge into one stretch of 150 kWh. The shift accounts for 100
  // of them, so 50 kWh are added as the rest, and 120 against last month's 80 is a rise of 50%.
  // The price per piece is 150 / 950 = 0.158. The run hours are the 7 that were manned, without
  // the downtime taken off.
  expect(await get('/energy/board?days=14')).toMatchObject({
    total: {
      month_kwh: 150,
      month_cost: 120,
      mom: 50,
      kwh: 150,
      per_pcs: 0.158,
      run_h: 7,
      output: pieces(950),
    },
    by_op: [{ op: '裁切', kwh: 100, cost: 80 }],
    manual: [{ date: dayText(), area: '总表', cost: 80 }, { cost: 40 }],
  })
  // The price was mistyped.
  await post('/fac/energy', { price: 1.6 })
  // A reading saved with cost 0 gets its price whenever the board is read, so a corrected price
  // reaches readings that are already stored: 150 kWh × 1.6 = 240.
  expect(await get('/energy/board?days=14')).toMatchObject({
    total: { month_cost: 240 },
    manual: [{ cost: 160 }, { cost: 80 }],
  })

  // A nought too many is taken back by whoever typed it.
  await post('/energy/save', { area: '总表', kwh: 30_000, cost: 0, note: '' })
  const [{ id }] = (await get('/energy/board?days=14')).manual
  const colleague = await app.signIn('manager', OTHER_COMPANY)
  // Stricter than for standstills: a manager who is not the owner can't take back a colleague's
  // reading.
  expect((await app.call('POST /energy/undo', { token: colleague, body: { id } })).status).toBe(403)
  const sameReading = { area: '总表', kwh: 30_000, cost: 0, note: '', twins: {} }
  // The colleague is asked whether it is the same reading, and nothing is stored until that is
  // answered. Otherwise 30,000 kWh would remain after the undo below.
  expect(await app.call('POST /energy/save', { token: colleague, body: sameReading })).toMatchObject({
    twin: { same: '同一次抄表' },
  })
  await post('/energy/undo', { id })
  expect(await total()).toMatchObject({ month_kwh: 150 })
})

// Finished goods name no operation, so they raise the total without making an item of their own.
test('goods that came into the store count in the total, and are no operation', async () => {
  const { chain, post, get } = await openPlant(app, 733)
  const { wo_id } = await chain()
  await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
  expect(await get('/oee/board')).toMatchObject({ total: { output: pieces(100) }, items: [] })
})

test('a reading stands for the days since its meter was last read, and the days add up to the totals', async () => {
  const session = { company: 731 }
  const area = '总表'
  // Saving through the endpoint would date the reading itself, so readings of past days are
  // written straight to the list. They carry a cost, which keeps the plant's price out of the sum.
  const read = (id: number, ago: number, kwh: number) =>
    app.database.change(({ sql }) =>
      READINGS.put({ sql, session }, { id, date: dayText(-ago), area, kwh, cost: kwh * 0.6, note: '' }),
    )
  const board = () => boardOf({ sql: app.database.sql, session }, periodOf({ days: '5' }))
  // Lies before the period and adds nothing to it, but tells from when the second reading counts.
  // Without it, that one would be the meter's first, and all its 60 kWh would fall on a single
  // day.
  await read(1, 9, 100)
  await read(2, 3, 60)
  await read(3, 1, 300)
  const { total, trend } = await board()
  // The second reading stands for six days, of which this period has two.
  expect(trend.map(({ kwh }) => kwh)).toEqual([10, 10, 150, 150])
  // Two days of 10 and two of 150 make 320 kWh, and at 0.6 each 192. Nothing was read today, so
  // the trend has no entry for it.
  expect(total).toMatchObject({ kwh: 320, cost: 192 })
})

test('a meter’s first reading has counted the shifts before it too, also where its name is typed another way', async () => {
  const company = 732
  const { post, get } = await openCompany(app, company)
  const read = (area: string, kwh: number) => post('/energy/save', { area, kwh, cost: 0, note: '' })
  await app.database.change(async ({ sql }) => {
    for (const ago of [6, 5, 4]) {
      const energy = { rows: [{ item: '电', spec: '', qty: 100, unit: 'kWh', cost: 80 }], cost: 80, hours: 8 }
      const who = { code: 'RTS-RT-1-1', rt: 'RT-1', step: '裁切', worker: 'u1', by: '岚峪' }
      const times = { st: '已下工', in: `${dayText(-ago)} 08:00:00`, hours: 8, outQty: 9, bad: 0 }
      await keepShift({ sql, session: { company } }, { ...who, ...times, id: ago, energy } as Shift)
    }
  })
  const board = () => get('/energy/board')
  expect((await board()).total.kwh).toBe(300)
  await read('1号 总表', 350)
  // The 350 kWh cover the 300 of the three shifts, and the 50 left over are spread from the first
  // of those days until today. Added on top of the shifts, they would make 650.
  expect((await board()).total.kwh).toBe(350)
  await read('１号总表', 50)
  // The name with a full-width digit and no blank is recognised as the known meter, so its 50 kWh
  // are added and the list of meters keeps one entry.
  expect(await board()).toMatchObject({ total: { kwh: 400 }, meters: ['1号 总表'] })

  // A machine is known by its number in the ledger, too.
  const { id: machine } = await post('/bizdata/device/save', FAN)
  // The machine's id is typed here in place of its name, and the record is stored under the name
  // from the ledger.
  await post('/oee/save', { ...ofMachine, machine, plan_min: 480, down_min: 9, output: 0, good: 0 })
  expect((await get('/oee/board')).manual).toMatchObject([{ machine: FAN.name }])
})

test('a crew runs its step once, and pieces that are paid and reported at the end of a shift count once', async () => {
  const day = dayText(-2)
  await closeShift(day, 4, 300, 0, 0)
  await closeShift(day, 4, 300, 0, 0, '10:00')
  await closeShift(day, 1, 100, 0, 0, '11:00')
  await app.database.change(async ({ sql }) => {
    const routing = (await ROUTINGS.get({ sql, session }, 'RT-1'))!
    const at = { routing, step: routing.steps[0]! }
    const report = { at, wo: '', qty: 750, by: { id: 'u1', name: '岚峪' }, day }
    await bookWork({ sql, session: { ...session, user: 1, name: '岚峪' } }, report)
  })
  const { total, trend } = await get('/oee/board')
  // The three shifts overlap between 08:00 and 14:00, which makes 6 hours rather than the 9 of
  // their sum. The other 6 of 8 hours are today's, from the shift above.
  expect(total).toMatchObject({ run_h: 6 + 6, plan_h: 8 + 8 })
  // The shifts' 700 pieces are among the 750 reported for that day, so the two are not added up to
  // 1,450.
  expect(trend[0]).toMatchObject({ d: day.slice(5), out: pieces(750) })
})

test('quantities entered on a work order or its operation count on all boards', async () => {
  const outputs = async () =>
    [(await get('/oee/board')).total.good, (await get('/energy/board')).total.output].map(piecesOf)
  const before = await outputs()
  await app.database.change(async ({ sql }) => {
    const [order] = await WORKORDERS.all({ sql, session: { company: COMPANY } })
    const op = {
      id: 1,
      seq: 1,
      name: '装订',
      machine: '#4',
      owner: '',
      qty: 500,
      done: 0,
      st: '进行中' as const,
    }
    const running = { no: 'WO-1', qty: 500, done: 0, matDone: true, st: '生产中' as const, ops: [op] }
    await WORKORDERS.put({ sql, session }, { ...order!, ...running })
  })
  await post('/prod/op/report', { no: 'WO-1', id: 1, qty: 200 })
  await post('/prod/wo/report', { no: 'WO-1', qty: 50 })
  // The operation's 200 and the order's 50 both count. Comparing with the sums from before keeps
  // this independent of the rows that earlier tests left.
  expect(await outputs()).toEqual(before.map((qty) => qty + 250))
  const { items } = await get('/oee/board')
  const bound = { op_name: '装订', machine: '#4', output: pieces(200) }
  // Only 200, since the 50 reported on the order itself name no operation.
  expect(items).toContainEqual(expect.objectContaining(bound))
  // 50 of the 2,000 pieces that production has reported were bad.
  expect((await get('/aiqc/board?days=14')).prod).toEqual({ rate: 97.5 })
})

// Each body breaks a single rule, so the message shows which check refused it. The blank area
// counts as empty because it is trimmed first.
test.each([
  ['/oee/save', { ...ofMachine, plan_min: 480, down_min: 0, output: 1, good: 2 }, '良品不能多于产量'],
  ['/oee/save', { ...ofMachine, plan_min: 0, down_min: 5, output: 0, good: 0 }, '停机时间不能超过计划时间'],
  ['/energy/save', { area: ' ', kwh: 1, cost: 1, note: '' }, '请填区域'],
])('%s refuses %j', async (path, body, msg) => expect((await post(path, body)).msg).toBe(msg))

test('a night shift has its downtime from after midnight, and its twelve hours were planned', async () => {
  const before = (await get('/oee/board')).total
  const [evening, morning] = [dayText(-1), dayText()]
  await closeShift(evening, 12, 900, 0, 0, '20:00')
  const stop = { at: '', line: '', step: '1.裁切', reason: '', to: '', by: '', note: '', min: 90 }
  await app.database.change(async ({ sql }) => {
    await DOWNTIME.put({ sql, session }, { ...stop, id: 11, date: evening, from: '23:30' })
    await DOWNTIME.put({ sql, session }, { ...stop, id: 12, date: morning, from: '01:10' })
  })
  const { run_h, plan_h } = (await get('/oee/board')).total
  // Two stops of 90 minutes take 3 hours off the 12. The plan grows by 12 as well, not by the
  // usual 8.
  expect([run_h - before.run_h, plan_h - before.plan_h]).toEqual([12 - 3, 12])
})

test('machines that stand still on a day of two shifts shorten their hours, and add none', async () => {
  const { inside, post, get } = await openCompany(app, 911)
  const shift = {
    code: 'RTS-RT-1-1',
    rt: 'RT-1',
    step: '磨削',
    worker: 'u3',
    by: '李小满',
    st: '已下工',
    hours: 8,
    outQty: 100,
    bad: 0,
  }
  for (const [at, begun] of ['08:00', '16:00'].entries())
    await inside((change) =>
      keepShift(change, { ...shift, id: at + 1, in: `${dayText()} ${begun}:00` } as Shift),
    )
  const hours = async () => {
    const { run_h, plan_h } = (await get('/oee/board')).total
    return [run_h, plan_h]
  }
  expect(await hours()).toEqual([16, 16])
  const stop = { plan_min: 480, output: 0, good: 0, unit: '件' }
  await post('/oee/save', { ...stop, machine: '磨床一', down_min: 240 })
  expect(await hours()).toEqual([12, 16])
  await post('/oee/save', { ...stop, machine: '磨床二', down_min: 60 })
  // The stops take 4 hours and 1 hour off 16. Together the two machines' planned hours, 8 each,
  // now fill the 16 that were manned, which is why a third one changes nothing.
  expect(await hours()).toEqual([11, 16])
  // A third machine works at the same step.
  await post('/oee/save', { ...stop, machine: '磨床三', down_min: 60 })
  expect(await hours()).toEqual([11, 16])
  // Drying makes nothing of its own, but runs all the same.
  const drying = {
    ...shift,
    id: 3,
    step: '烘干',
    code: 'RTS-RT-1-2',
    in: `${dayText()} 08:00:00`,
    outQty: undefined,
  }
  await inside((change) => keepShift(change, drying as Shift))
  // Drying adds 8 manned hours, which leaves room for the third machine's standstill too: 24 - 4 -
  // 1 - 1 = 18.
  expect(await hours()).toEqual([18, 24])
})

test('a meter or a standstill that two people write down with slightly different figures counts once', async () => {
  await openCompany(app, 912)
  const [first, second] = [await app.signIn('admin', 912), await app.signIn('manager', 912)]
  const stop = { machine: '磨床一', unit: '件', plan_min: 480, output: 0, good: 0 }
  const reading = { area: '总表', cost: 0, note: '' }
  // Both kinds of record go through the same question, so one course of steps serves for them. The
  // last value is how the colleague's entry is described to the second person.
  for (const [path, ours, theirs, told] of [
    ['/energy/save', { ...reading, kwh: 100 }, { ...reading, kwh: 101 }, '「总表」100 kWh'],
    ['/oee/save', { ...stop, down_min: 120 }, { ...stop, down_min: 115 }, '磨床一 停机 120 分钟'],
  ] as [string, object, object, string][]) {
    const enter = (token: string, body: object, twins = {}) =>
      app.call(`POST ${path}`, { token, body: { ...body, twins } })
    const entered = async () =>
      (await app.call(`GET ${path.replace('save', 'board')}`, { token: first })).data.manual.length
    expect(await enter(first, ours)).toMatchObject({ ok: true })
    const { msg, twin } = await enter(second, theirs)
    expect(msg).toContain(told)
    await enter(second, theirs, { [twin!.id]: 'same' })
    // The answer 'same' stores nothing, so the first person's entry stays the only one.
    expect(await entered()).toBe(1)
    // It is another one, and the next may still be the colleague's.
    expect(await enter(second, theirs, { [twin!.id]: 'other' })).toMatchObject({ ok: true })
    expect(await entered()).toBe(2)
    // Having answered 'other' once doesn't settle later entries: without an answer, the same entry
    // of the colleague is asked about again.
    expect(await enter(second, theirs)).toMatchObject({ twin })
  }
})

test('a machine’s hours of a day count once, whatever its output is counted in and however its name is typed', async () => {
  const { post, get } = await openCompany(app, 919)
  const stop = { plan_min: 480, output: 10, good: 10 }
  await post('/oee/save', { ...stop, machine: '磨床一', down_min: 120, unit: '件' })
  await post('/oee/save', { ...stop, machine: '磨床 一', down_min: 60, unit: 'kg' })
  // Both spellings fold to one machine, planned for 8 hours and stopped for 3. Its hours go with
  // the first unit only; counted with pieces and kilograms alike, they would double.
  expect((await get('/oee/board')).total).toMatchObject({ run_h: 5, plan_h: 8 })
})
