/**
 * A report that is taken back leaves everything as in a company where nobody had ever entered it: each way is played in both,
 * with colleagues' reports before and after the mistake, and their figures are held against each other.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { sum } from '../../../api/money'
import { DAY } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openPlant, WORKER } from '../../testing/plant'
import { stockShelf } from '../../testing/shelf'
import { bookStock } from '../../warehouse/stock/stock'
import { stockAt } from '../../warehouse/stock/rows'
import { PROCESS_LOGS } from '../structure/process-logs'

const app = await shareTestApp()
afterEach(() => void vi.useRealTimers())
const COLLEAGUE = { id: 'u2', name: '陈国梁' }

const sorted = (rows: object[]) => rows.map((row) => JSON.stringify(row)).sort()

async function openFactory(company: number, plan: number, step: number, picked: number) {
  const plant = await openPlant(app, company)
  const { inside, post, get, rt, ways } = plant
  const no = await plant.dispatch('货架', plan, '裁切', '装配')
  // Some steel lies at the line for the work order, some for everybody.
  await inside((change) => stockShelf(change, [{ sku: 'M-1', wh: 'WH-01', qty: 5000 }]))
  await plant.pick(no, picked)
  await inside((change) =>
    bookStock(
      change,
      [
        { sku: 'M-1', wh: 'WH-01', qty: -1000 },
        { sku: 'M-1', wh: LINE_STORE, qty: picked, wo: no },
        { sku: 'M-1', wh: LINE_STORE, qty: 1000 - picked },
      ],
      { as: 'other', rel: '上线' },
    ),
  )
  const line = { name: '甲线', wsId: '', type: '', leader: COLLEAGUE, members: [WORKER] }
  const { id: lineId } = await post('/line/save', line)
  const terms = { shift: '白班', by: '', note: '', members: [WORKER], steps: [step] }
  const atLine = await post('/line/dispatch', { lineId, rt, qty: plan, wo: no, ...terms })
  const toWorker = { rt, step, qty: plan, hours: 0, plan: '', wo: no, members: [WORKER.id] }
  await post('/floor/dispatch/save', toWorker)

  const enter: Record<string, (qty: number) => Promise<unknown>> = {
    工序报工: (qty) => ways.工序报工(qty, no, step),
    扫码报工: (qty) => ways.扫码报工(qty, no, step),
    async 扫码报工带料(qty) {
      await plant.onDuty(step).catch(() => undefined)
      const inputs = [{ sku: 'M-1', name: '钢材', unit: 'kg', qty }]
      await post('/floor/quick-report', { ...plant.station(step), qty, hours: 0, inputs, wo: no }, 'staff')
    },
    生产报工: (qty) => ways.生产报工(qty, no, step),
    整单报工: (qty) => ways.整单报工(qty, no),
    工单工序: (qty) => ways.工单工序(qty, no, step),
    产线派工: (qty) => post('/line/dispatch/report', { no: atLine.no, seq: step, qty, by: WORKER }),
    派工完工: async (qty) => {
      const { no: dispatched } = await post('/floor/dispatch/save', { ...toWorker, qty })
      await post('/floor/dispatch/done', { no: dispatched })
      return () => post('/floor/dispatch/withdraw', { no: dispatched })
    },
  }
  const colleague = (qty: number) => post('/proc/report', { rt, step, qty, wo: no, by: COLLEAGUE }, 'manager')
  const newest = async () => (await inside((change) => PROCESS_LOGS.all(change))).at(-1)!.no
  /** Without a right quantity, it never happened. */
  const undo = (report: string, qty = 0) => post('/proc/undo', { no: report, qty }, 'manager')

  async function figures() {
    await post('/cost/wo/calc')
    const { output } = await get('/prod/wo/counts')
    const { all, today, steps, people } = await get('/proc/summary')
    const { cost } = await get(`/cost/wo/detail?wo_no=${no}`)
    return inside(async ({ sql }) => {
      const list = async (name: string) => {
        const rows = await sql<{ data: string }>`select data from list_rows
          where company = ${company} and list = ${name} and data is not null order by place`
        return rows.map(({ data }) => JSON.parse(data))
      }
      const orders = await list('workOrders')
      const found = {
        output,
        // The latest reported come first, and a correction is the latest.
        summary: { all, today, steps: sorted(steps), people: sorted(people) },
        orders: orders.map(({ done, st, bad, inDone, reported, wages, hours }) => {
          return [done, st, bad, inDone, reported, wages, hours]
        }),
        ops: orders.flatMap(({ ops }) =>
          ops.map(({ name, done, bad, st }: Record<string, unknown>) => [name, done, bad, st]),
        ),
        logs: (await list('procLogs')).map(({ by, qty, wage, date, finished }) => [
          by,
          qty,
          wage,
          date,
          finished,
        ]),
        used: sum((await list('procLogs')).map(({ used }) => used?.['M-1'] ?? 0)),
        lines: (await list('lines')).map(({ cur }) => cur && [cur.done, cur.qty]),
        atLine: (await list('lineDispatches')).map(({ st, steps }) => [st, steps]),
        toPeople: (await list('stepDispatches')).map(({ st, qty, reported }) => [st, qty, reported]),
        inHand: (await list('onDuty')).map(({ issued }) => issued),
        picked: sum((await list('picks')).map(({ items }) => items[0].qty)),
        cost: [cost.mat_cost, cost.labor_cost],
        days: await sql`select day, step, worker, unit, sum(reports) as reports, sum(good) as good, sum(bad) as bad,
          sum(finished) as finished, sum(reported) as reported, sum(at_shift_end) as named from work_days
          where company = ${company} group by day, step, worker, unit having sum(reports) <> 0 order by day, step, worker`,
        months: await sql`select worker, step, qty, cents from month_wages
          where company = ${company} and qty <> 0 order by worker, step`,
        stock:
          await sql`select sku, wh, qty from stock where company = ${company} and qty <> 0 order by sku, wh`,
        shares: await sql`select sku, qty from stock_shares where company = ${company} order by sku`,
        worth:
          await sql`select sku, cents from stock_values where company = ${company} and qty > 0 order by sku`,
        books: await sql`select code, sum(debit - credit) as cents from fin_lines where company = ${company}
          group by code having sum(debit - credit) <> 0 order by code`,
      }
      return JSON.parse(JSON.stringify(found))
    })
  }
  return { ...plant, no, enter, colleague, newest, undo, figures }
}

const WAYS = [
  '工序报工',
  '扫码报工',
  '扫码报工带料',
  '生产报工',
  '整单报工',
  '工单工序',
  '产线派工',
  '派工完工',
]
const stepsOf = (way: string) => ({ 整单报工: [2], 工单工序: [1], 扫码报工带料: [1] })[way] ?? [1, 2]
const cases = WAYS.flatMap((way) =>
  [1000, 100].flatMap((plan) =>
    stepsOf(way).flatMap((step) =>
      (step === 1 ? [0, 600] : [600]).map((picked) => [way, plan, step, picked] as const),
    ),
  ),
)
test.each(cases)(
  '%s, 400 for 40 on a plan of %i at step %i with %i picked',
  async (way, plan, step, picked) => {
    const seed =
      8500 + 4 * cases.findIndex((each) => [way, plan, step, picked].every((value, at) => each[at] === value))
    const found = []
    for (const [at, then] of ['never', 'taken back', 'right at once', 'corrected'].entries()) {
      const factory = await openFactory(seed + at, plan, step, picked || 1)
      const { enter, colleague, newest, undo, figures } = factory
      await colleague(20)
      const isWrong = then === 'taken back' || then === 'corrected'
      const withdraw = then === 'never' ? undefined : await enter[way]!(isWrong ? 400 : 40)
      const report = await newest()
      await colleague(30)
      if (isWrong) await undo(report, then === 'corrected' ? 40 : 0)
      if (typeof withdraw === 'function' && then === 'taken back') await withdraw()
      if (at < 2) await enter[way]!(40)
      const now = await figures()
      // The dispatch of 400 stands, and 360 are still to be made.
      found.push(way === '派工完工' ? { ...now, toPeople: [] } : now)
    }
    expect(found[1]).toEqual(found[0])
    expect(found[3]).toEqual(found[2])
  },
)

type Factory = Awaited<ReturnType<typeof openFactory>> & {
  /** Enters something wrongly, in the one company alone. Answers how it is taken back. */
  mistake(enter: () => Promise<unknown>): Promise<() => Promise<unknown>>
}
const others: Record<string, (factory: Factory) => Promise<unknown>> = {
  async 'entered twice'({ enter, mistake }) {
    await enter.工序报工!(40)
    const undo = await mistake(() => enter.工序报工!(40))
    await undo()
  },
  async 'never entered again'({ colleague, enter, mistake }) {
    await colleague(5)
    const undo = await mistake(() => enter.扫码报工!(40))
    await undo()
  },
  async 'two mistakes, the first taken back first'({ colleague, enter, mistake }) {
    const undo = await mistake(() => enter.扫码报工!(400))
    const undoSecond = await mistake(() => enter.生产报工!(300))
    await colleague(30)
    await undo()
    await undoSecond()
    await enter.扫码报工!(40)
  },
  async 'named at the end of the shift before'({ ways, enter, mistake }) {
    await ways.下工上报(40)
    const undo = await mistake(() => enter.工序报工!(400))
    await undo()
    await enter.工序报工!(40)
  },
  async 'named at the end of the shift since'({ ways, enter, mistake }) {
    const undo = await mistake(() => enter.工序报工!(400))
    await ways.下工上报(40)
    await undo()
    await enter.工序报工!(40)
  },
  async 'spoilt pieces of the whole order'({ post, no, colleague, mistake }) {
    await colleague(10)
    const undo = await mistake(() => post('/prod/wo/report', { no, qty: 10, bad: 90 }))
    await undo()
    await post('/prod/wo/report', { no, qty: 10, bad: 9 })
  },
  async 'the step before was reported since'({ ways, no, enter, mistake }) {
    const undo = await mistake(() => enter.工序报工!(60))
    await ways.工序报工(70, no, 1)
    await undo()
    await enter.工序报工!(40)
  },
  async 'for no work order'({ ways, mistake }) {
    const undo = await mistake(() => ways.工序报工(400, ''))
    await ways.工序报工(30, '')
    await undo()
    await ways.工序报工(40, '')
  },
  async 'its worker reported more since'({ enter, mistake }) {
    const undo = await mistake(() => enter.扫码报工!(400))
    await enter.工序报工!(30)
    await undo()
    await enter.扫码报工!(40)
  },
  async 'of material that the worker had in hand'({ post, onDuty, station, mistake }) {
    await onDuty(1)
    const inputs = [{ sku: 'M-1', name: '钢材', unit: 'kg', qty: 100 }]
    const { no } = await post('/floor/pick/request', { ...station(1), inputs, wo: '' }, 'staff')
    await post('/floor/pick/issue', { no, wh: 'WH-01' })
    const report = (qty: number) =>
      post('/floor/quick-report', { ...station(1), qty, hours: 0, inputs: [], wo: '' }, 'staff')
    const undo = await mistake(() => report(90))
    await report(5)
    await undo()
    await report(9)
  },
  async 'a colleague found the line-side store empty since'({ ways, mistake }) {
    const undo = await mistake(() => ways.工序报工(390, '', 1))
    await ways.工序报工(30, '', 1)
    await undo()
  },
  async 'another order, whose goods were received, found the line-side store empty since'(factory) {
    const { dispatch, ways, post, mistake } = factory
    const no = await dispatch('货架', 60)
    const undo = await mistake(() => ways.工序报工(390, '', 1))
    for (const step of [1, 2]) await ways.工序报工(60, no, step)
    await post('/prod/wo/receive', { no, qty: 60, wh: 'WH-02', loc: '', quality: '合格' })
    await undo()
  },
  async 'another order, of which no more goods are awaited, found the line-side store empty since'(factory) {
    const { dispatch, ways, post, mistake } = factory
    const no = await dispatch('货架', 60, '裁切')
    const undo = await mistake(() => ways.工序报工(390, '', 1))
    await ways.工序报工(60, no, 1)
    await post('/prod/wo/receive', { no, qty: 50, wh: 'WH-02', loc: '', quality: '合格' })
    await post('/prod/wo/received', { no, confirmed: true })
    await undo()
  },
  async 'another order, whose product is made by another routing now, found the line-side store empty since'(
    factory,
  ) {
    const { dispatch, ways, post, rt, route, mistake } = factory
    const no = await dispatch('货架', 60)
    const undo = await mistake(() => ways.工序报工(390, '', 1))
    await ways.工序报工(60, no, 1)
    await post('/route/save', { code: rt, was: { prod: '货架' }, now: { prod: '老货架' } })
    await route('货架')
    await undo()
  },
  async 'for a work order of the chain'({ chain, ways, mistake }) {
    const { no } = await chain()
    const undo = await mistake(() => ways.工序报工(300, no, 1))
    await ways.工序报工(30, no, 1)
    await undo()
    await ways.工序报工(40, no, 1)
  },
  async 'the operation was ended by hand since'({ post, order, no, ways, mistake }) {
    const { ops } = await order(no)
    await post('/prod/op/start', { no, id: ops[0].id })
    const undo = await mistake(() => ways.工序报工(60, no, 1))
    await ways.工序报工(10, no, 1)
    await post('/prod/op/done', { no, id: ops[0].id })
    await undo()
    await ways.工序报工(6, no, 1)
  },
}
test.each(Object.entries(others))('%s', async (name, play) => {
  const found = []
  for (const errs of [true, false]) {
    const factory = await openFactory(
      8400 + 2 * Object.keys(others).indexOf(name) + Number(errs),
      100,
      2,
      600,
    )
    const mistake: Factory['mistake'] = async (enter) => {
      if (!errs) return async () => {}
      await enter()
      const report = await factory.newest()
      return () => factory.undo(report)
    }
    await play({ ...factory, mistake })
    found.push(await factory.figures())
  }
  expect(found[0]).toEqual(found[1])
})

test('goods that were received on a wrong report are no dead end, and only its own user or a manager takes it back', async () => {
  const { post, no, order, enter, colleague, newest, undo } = await openFactory(8460, 100, 2, 600)
  await colleague(20)
  await enter.扫码报工!(400)
  const report = await newest()
  const receive = (qty: number) =>
    post('/prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格' })
  await receive(60)
  await undo(report)
  await expect(undo(report)).rejects.toThrow('可能已撤回')
  await enter.扫码报工!(40)
  expect(await order(no)).toMatchObject({ done: 60, st: '生产中', inDone: false, receipt: { qty: 60 } })
  await colleague(40)
  await expect(post('/proc/undo', { no: await newest(), qty: 0 }, 'staff')).rejects.toThrow('没有权限')
  await receive(40)
  expect(await order(no)).toMatchObject({ done: 100, st: '已完工', inDone: true, receipt: { qty: 100 } })
})

test('whoever was told that it is their turn hears that the operation before theirs is open again', async () => {
  const { inside, post, dispatch, ways } = await openPlant(app, 8470)
  const no = await dispatch('货架', 50)
  const owners = [
    ['裁切', '李小满', 3],
    ['装配', '陈国梁', 2],
  ]
  for (const [name, owner, ownerId] of owners)
    await post('/prod/op/add', { no, name, machine: '', owner, ownerId, qty: 50 })
  await ways.工单工序(50, no, 1)
  const [report] = await inside((change) => PROCESS_LOGS.all(change))
  await post('/proc/undo', { no: report!.no, qty: 45 })
  const told = await inside(
    ({ sql, session }) => sql<{ title: string }>`
    select title from notices where company = ${session.company} and user_id = 2 order by id`,
  )
  expect(told.map(({ title }) => title)).toEqual(['▶ 轮到你的工序', '⏸ 还没轮到你的工序'])
})

test.each([
  // The worker's step and pieces, then what is right for the 40 of the whole order, and what the order has made by then.
  [1, 40, 0, 0],
  [2, 40, 0, 40],
  [2, 40, 30, 40],
  [2, 45, 0, 45],
  [2, 45, 60, 60],
  [1, 45, 30, 30],
])(
  'at step %i, a worker’s %i pieces stay when 40 of the whole order are corrected to %i',
  async (step, qty, right, made) => {
    const factory = await openFactory(8700 + 100 * step + qty + right, 100, 2, 600)
    const { post, rt, no, order, enter, newest, undo, today } = factory
    await enter.整单报工!(40)
    const report = await newest()
    const pieces = { rt, step, qty, wo: no, by: WORKER }
    await post('/proc/report', { ...pieces, twins: { [`work ${report} 2`]: 'same' } }, 'manager')
    const passed = async () => (await order(no)).ops[step - 1].done
    expect([await passed(), (await order(no)).done]).toEqual([qty, step === 2 ? qty : 40])
    await undo(report, right)
    expect([await passed(), (await order(no)).done]).toEqual([Math.max(qty, right), made])
    expect(await today()).toBe(made)
    await undo(await newest())
    expect([await passed(), (await order(no)).done]).toEqual([right, right])
  },
)

test('a report that was corrected on a later day gives its material back all the same', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  const { inside, enter, newest, undo } = await openFactory(8471, 1000, 1, 1)
  const held = async () => (await inside((change) => stockAt(change, 'M-1', 'WH-01')))!.qty
  const before = await held()
  await enter.扫码报工带料!(100)
  vi.setSystemTime(Date.now() + DAY)
  for (const right of [200, 50, 0]) await undo(await newest(), right)
  expect(await held()).toBe(before)
})

test('products of the sales chain stay finished when a worker’s report of them is corrected', async () => {
  const { post, chain, ways, today, undo, newest } = await openFactory(8472, 100, 2, 600)
  const { wo_id, no } = await chain()
  await ways.工序报工(400, no)
  const report = await newest()
  await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
  for (const right of [40, 0]) {
    await undo(report, right)
    expect(await today()).toBe(100)
  }
})
