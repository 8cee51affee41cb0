import { afterEach, expect, test, vi } from 'vitest'
import type { Reply } from '../../../api/contract'
import { sum } from '../../../api/money'
import type { Report } from '../../../api/production/floor/reports'
import type { StepOrder } from '../../../api/production/floor/step-dispatches'
import { DAY, dayText, MINUTE, thisMonth } from '../../../api/times'
import { OUTSIDE } from '../../../api/warehouse/wanted'
import { entryOf } from '../../base/same-event'
import { shareTestApp, type TestApp } from '../../testing/app'
import { openPlant, WORKER } from '../../testing/plant'
import { stockAt } from '../../warehouse/stock/rows'
import { WORKORDERS } from '../orders/records'
import { monthWages, PROCESS_LOGS } from '../structure/process-logs'
import { ROUTINGS } from '../structure/records'
import { bookWork } from './book-work'

const app = await shareTestApp()
afterEach(() => void vi.useRealTimers())
let companies = 8300

/** The ways in which a worker's pieces are paid. */
const PAID = ['工序报工', '扫码报工', '生产报工', '产线派工', '工单工序'] as const

/** A plant in which `again` enters what was entered before, and says so whenever that is asked. */
async function newPlant(steps: object[] = [{}]) {
  let questions: string[] | undefined
  const call: TestApp['call'] = async (key, asked) => {
    if (!questions || !key.startsWith('POST')) return app.call(key, asked)
    const twins: Record<string, 'same'> = {}
    for (;;) {
      const reply: Reply = await app.call(key, { ...asked, body: { ...(asked!.body as object), twins } })
      if (reply.ok || !reply.twin) return reply as never
      questions.push(reply.msg!)
      twins[reply.twin.id] = 'same'
    }
  }
  const plant = await openPlant({ ...app, call }, ++companies, '货架', steps)
  const { post, get, dispatch, pick, station, onDuty, operation } = plant
  const ways = {
    ...plant.ways,
    async 扫码报工带料(qty: number, wo: string, step = 1) {
      await onDuty(step).catch(() => undefined)
      const inputs = [{ sku: 'M-1', name: '钢材', unit: 'kg', qty }]
      await post('/floor/quick-report', { ...station(step), qty, hours: 0, inputs, wo }, 'staff')
    },
    补报: (qty: number, wo: string, step = 1) =>
      post('/proc/report', { rt: plant.rt, step, qty, wo, by: WORKER, day: dayText(-12) }, 'manager'),
    async 填报(good_qty: number, wo_no: string) {
      const { id: op_id, name: op_name } = await operation(wo_no, 0)
      const filed = { wo_no, op_id, op_seq: 1, op_name, good_qty, bad_qty: 0, remark: '' }
      await post('/prodreport/save', filed, 'staff')
    },
    async 确认报工() {
      const [{ id }] = (await get('/prodreport/list?pending=1')).list
      await post('/prodreport/confirm', { id, action: 'pass' })
    },
  }
  async function orderFor(qty: number) {
    const no = await dispatch('货架', qty)
    for (const { name = '裁切' } of steps as { name?: string }[])
      await post('/prod/op/add', { no, name, machine: '', owner: '李小满', ownerId: 3, qty })
    await pick(no)
    return no
  }
  async function again(way: keyof typeof ways, qty: number, no: string, step = 1) {
    questions = []
    // What needn't be entered again is refused.
    await ways[way](qty, no, step).catch((error: Error) => expect(error.message).toContain('已经登记过'))
    const asked = questions
    questions = undefined
    return asked
  }
  const standing = async (...orders: string[]) => {
    const all = []
    for (const no of orders) all.push((await plant.order(no)).done)
    return [...all, await plant.wages()]
  }
  return { ...plant, ways, orderFor, again, standing }
}

test.each(PAID)('the last pieces of an order, entered by %s, never land on the next one', async (first) => {
  for (const second of PAID.filter((way) => way !== first)) {
    const { orderFor, again, standing, ways } = await newPlant()
    const [full, next] = [await orderFor(100), await orderFor(100)]
    // The worker has entered the others alone.
    await ways[second](60, full, 1)
    await ways[first](40, full, 1)
    // As the first order is full, the form proposes the next one.
    expect([second, await again(second, 40, next)]).toEqual([
      second,
      [expect.stringMatching(/40件.*是同一批吗/)],
    ])
    expect([second, ...(await standing(full, next))]).toEqual([second, 100, 0, 50])
  }
})

test.each(PAID)(
  'a leader’s 整单报工 and %s tell of the same pieces: they count once and are paid',
  async (way) => {
    const steps = [{}, { name: '装配', rate: 2 }]
    // An operation is started once the one before it has ended.
    const wayAt = (step: number) => (way === '工单工序' && step === 2 ? '工序报工' : way)
    for (const step of [1, 2]) {
      const { orderFor, again, standing, ways, order, today } = await newPlant(steps)
      const no = await orderFor(100)
      await ways.整单报工(40, no)
      const asked = await again(wayAt(step), 40, no, step)
      expect(asked).toEqual([expect.stringMatching(/岚峪 已报过 整单报工 40件.*是同一批吗/)])
      expect(await standing(no)).toEqual([40, 40 * (step === 1 ? 0.5 : 2)])
      expect([(await order(no)).ops[step - 1].done, await today()]).toEqual([40, 40])
      // The next ones are new.
      for (const next of [1, 2]) await ways[wayAt(next)](60, no, next)
      expect([(await order(no)).done, await today()]).toEqual([100, 100])
    }

    const { orderFor, again, standing, ways } = await newPlant(steps)
    const no = await orderFor(100)
    for (const step of [1, 2]) await ways[wayAt(step)](40, no, step)
    expect(await again('整单报工', 40, no)).toEqual([expect.stringMatching(/李小满.*40件.*是同一批吗/)])
    expect(await standing(no)).toEqual([40, 100])
  },
)

test.each([
  // What the leader and the worker enter, one after the other, of the same 100 pieces.
  ['L60 W100 L40'],
  ['W60 L100 W40'],
  ['W30 L50 W70 L50'],
  ['L30 L70 W100'],
  // The leader's list of yesterday.
  ['W60 W40 | L100'],
  ['L100 | W100'],
  // The leader's list goes back over the night.
  ['W20 | L74 W54'],
  ['W20 | W54 L74'],
  ['W30 | W30 | L40 W10 L30'],
  // One of them in portions.
  ['W45 L20 L25 W10'],
])('%s: both report everything, and it is paid once', async (play) => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  const { orderFor, again, standing, ways } = await newPlant()
  const no = await orderFor(300)
  const told = { L: 0, W: 0 }
  for (const entry of play.split(' ')) {
    if (entry === '|') {
      vi.setSystemTime(Date.now() + DAY)
      continue
    }
    const [who, qty] = [entry[0] as 'L' | 'W', Number(entry.slice(1))]
    const [way, other] = who === 'L' ? (['工序报工', 'W'] as const) : (['扫码报工', 'L'] as const)
    if (told[other] > told[who]) expect(await again(way, qty, no)).toHaveLength(1)
    else await ways[way](qty, no, 1)
    told[who] += qty
  }
  const made = Math.max(told.L, told.W)
  expect(await standing(no)).toEqual([made, made / 2])
})

test('portions of what a leader has reported never land on the next order', async () => {
  const { orderFor, again, standing, ways } = await newPlant()
  const [full, next] = [await orderFor(45), await orderFor(100)]
  await ways.工序报工(45, full, 1)
  for (const portion of [20, 25])
    expect(await again('扫码报工', portion, next)).toEqual([expect.stringMatching(/45件.*是同一批吗/)])
  expect(await standing(full, next)).toEqual([45, 0, 22.5])
  expect(await again('扫码报工', 10, next)).toEqual([])
})

test('a report that waited while a leader typed others says nothing of these: whoever files them as well is asked once, and paid once', async () => {
  // What is stored later has a higher id, also after the days of the other tests.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 9 * DAY })
  const { get, orderFor, again, standing, ways } = await newPlant()
  const no = await orderFor(500)
  const tell = async (way: '填报' | '工序报工', qty: number, after = MINUTE) => {
    vi.setSystemTime(Date.now() + after)
    await (way === '填报' ? ways.填报(qty, no) : ways.工序报工(qty, no, 1))
  }
  await tell('填报', 40)
  await tell('工序报工', 60)
  await tell('填报', 60)
  await ways.确认报工()
  expect(await again('确认报工', 60, no)).toEqual([
    expect.stringMatching(/陈国梁 已为 李小满 报过.*60件.*是同一批吗/),
  ])
  expect(await standing(no)).toEqual([100, 50])
  // Its worker reads that it has counted nothing.
  const counted = (await get('/prodreport/list', 'staff')).list.map(({ good_qty }: Report) => good_qty)
  expect(counted.toSorted()).toEqual([0, 40, 60])

  // The leader has seen the worker's next pieces, and enters them before the report is confirmed.
  await tell('填报', 30)
  await tell('工序报工', 30)
  expect(await again('确认报工', 30, no)).toHaveLength(1)
  await tell('填报', 20, DAY)
  expect(await again('确认报工', 20, no)).toEqual([])
  expect(await standing(no)).toEqual([150, 75])

  // Who has told a leader's report apart is asked about the next one, also of another number.
  await tell('填报', 51)
  await tell('工序报工', 33)
  await ways.确认报工()
  await tell('填报', 40)
  await tell('工序报工', 70)
  expect(await again('确认报工', 40, no)).toHaveLength(1)
  expect(await standing(no)).toEqual([304, 152])
})

test('of two reports of the same number, a leader has typed the second: whoever confirms them is asked about each', async () => {
  const { orderFor, again, standing, ways } = await newPlant()
  const no = await orderFor(200)
  await ways.填报(60, no)
  await ways.填报(60, no)
  await ways.工序报工(60, no, 1)
  // The first is told apart.
  await ways.确认报工()
  expect(await again('确认报工', 60, no)).toHaveLength(1)
  expect(await standing(no)).toEqual([120, 60])
})

test('of an earlier day’s tickets, those that their worker reported then are paid once', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  const { orderFor, again, standing, ways } = await newPlant()
  const no = await orderFor(500)
  for (const qty of [60, 40]) await ways.扫码报工(qty, no, 1)
  vi.setSystemTime(Date.now() + 12 * DAY)
  await ways.工序报工(20, no, 1)
  await ways.补报(30, no)
  expect(await again('补报', 40, no)).toEqual([expect.stringMatching(/李小满 已报过 裁切 40件.*是同一批吗/)])
  expect(await standing(no)).toEqual([150, 75])
})

test.each(['补报', '工序报工'] as const)(
  'a leader who has entered other pieces by %s is still asked about those that their worker reported today',
  async (first) => {
    const { orderFor, again, standing, ways } = await newPlant()
    const no = await orderFor(500)
    for (const qty of [60, 40]) await ways.扫码报工(qty, no, 1)
    await ways[first](30, no, 1)
    expect(await again('工序报工', 40, no)).toEqual([
      expect.stringMatching(/李小满 已报过 裁切 40件.*是同一批吗/),
    ])
    expect(await standing(no)).toEqual([130, 65])
  },
)

test('an order of which 整单报工 has counted all pieces comes first in the choice, until they are paid', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  const { get, station, orderFor, again, standing, ways } = await newPlant()
  const [full, next] = [await orderFor(100), await orderFor(100)]
  const choice = async () => {
    const orders: StepOrder[] = await get(`/floor/step-orders?code=${station(1).code}`)
    return orders.map(({ no }) => no)
  }
  await ways.整单报工(100, full)
  vi.setSystemTime(Date.now() + 3 * DAY)
  expect(await choice()).toEqual([full, next])
  expect(await again('扫码报工', 100, full)).toEqual([
    expect.stringMatching(/岚峪 已报过 整单报工 100件.*是同一批吗/),
  ])
  expect([await choice(), await standing(full, next)]).toEqual([[next], [100, 0, 50]])
})

test.each([
  // The leader's 整单报工, what the operation's owner reports, and what stands then.
  [60, 60, 60],
  [60, 100, 100],
  [40, 100, 100],
])('整单报工 of %i and %i on the operation: all %i are paid', async (whole, qty, paid) => {
  const { orderFor, again, standing, ways } = await newPlant()
  const no = await orderFor(100)
  await ways.整单报工(whole, no)
  expect(await again('工单工序', qty, no)).toHaveLength(1)
  expect(await standing(no)).toEqual([paid, paid / 2])
})

test('pieces that were reported without a worker, and then by theirs, stand once in the sums of their step', async () => {
  const { post, get, inside, rt, orderFor, again, ways } = await newPlant()
  const [no, other] = [await orderFor(100), await orderFor(100)]
  const report = { rt, step: 1, by: { id: '', name: '' } }
  await post('/proc/report', { ...report, wo: no, qty: 60 }, 'manager')
  expect(await again('扫码报工', 60, no)).toHaveLength(1)
  const [step] = (await get('/proc/summary')).steps
  expect(step).toMatchObject({ done: [{ qty: 60, unit: '件' }], wage: 30 })
  // The worker reads what they have made.
  expect((await get('/proc/summary', 'staff')).steps).toEqual([step])
  const { today } = await get(`/prod/op/board?op=${encodeURIComponent('裁切')}`)
  expect(today.good).toEqual(step.done)

  // A report on a whole order isn't among those of the step.
  await ways.整单报工(40, other)
  expect(await again('扫码报工', 40, other)).toHaveLength(1)
  const { steps } = await get('/proc/summary')
  expect(steps.find((each: any) => each.step === '裁切').done).toEqual([{ qty: 100, unit: '件' }])

  // Another unit has a sum of its own.
  await inside(async (change) => {
    const routing = (await ROUTINGS.get(change, rt))!
    await ROUTINGS.put(change, { ...routing, steps: [{ ...routing.steps[0]!, outUnit: 'kg' }] })
  })
  await post('/proc/report', { ...report, wo: '', qty: 7 }, 'manager')
  const { done } = (await get('/proc/summary')).steps.find((each: any) => each.step === '裁切')
  expect(done).toEqual([
    { qty: 100, unit: '件' },
    { qty: 7, unit: 'kg' },
  ])
})

test('operations beside those of the routing stand apart in the sums of reported work, also from 整单报工', async () => {
  const { post, get, inside, rt, orderFor, ways } = await newPlant()
  const no = await orderFor(100)
  for (const name of ['打磨', '喷漆'])
    await post('/prod/op/add', { no, name, machine: '', owner: '李小满', ownerId: 3, qty: 100 })
  await inside(async (change) => WORKORDERS.put(change, { ...(await WORKORDERS.get(change, no))!, rt }))
  await ways.整单报工(40, no)
  await ways.生产报工(35, no, 2)
  await ways.生产报工(30, no, 3)
  const made = async () =>
    Object.fromEntries((await get('/proc/summary')).steps.map((each: any) => [each.step, each.done[0].qty]))
  expect(await made()).toEqual({ 整单报工: 40, 打磨: 35, 喷漆: 30 })
  const logs = await inside((change) => PROCESS_LOGS.all(change, { of: no }))
  await post('/proc/undo', { no: logs.find(({ step }) => step === '打磨')!.no, qty: 0 })
  expect(await made()).toEqual({ 整单报工: 40, 喷漆: 30 })
})

test.each([
  // What a colleague has entered of the same pieces, what was mistyped, and the right quantity.
  ['工序报工', 40, '扫码报工', 190, 40],
  ['工序报工', 40, '扫码报工', 190, 50],
  ['工序报工', 40, '扫码报工', 190, 0],
  ['扫码报工', 40, '工序报工', 190, 40],
  ['扫码报工', 40, '整单报工', 190, 40],
] as const)('%s of %i, then %s of %i that should be %i', async (first, known, second, typed, right) => {
  const { inside, post, orderFor, again, standing, ways } = await newPlant()
  const no = await orderFor(500)
  await ways[first](known, no, 1)
  expect(await again(second, typed, no)).toHaveLength(1)
  const report = (await inside((change) => PROCESS_LOGS.all(change))).at(-1)!
  await post('/proc/undo', { no: report.no, qty: right }, 'manager')
  const made = Math.max(known, right)
  expect((await standing(no))[0]).toBe(made)
  // Entered anew, it is still the same.
  if (second === '整单报工') return
  expect(await again(second, known, no)).toHaveLength(right ? 0 : 1)
})

test.each([
  ['扫码报工', '工序报工'],
  ['工序报工', '扫码报工'],
  ['扫码报工', '整单报工'],
  ['整单报工', '扫码报工'],
] as const)('%s of 6 for 24, then %s of all 24: the correction adds none', async (first, second) => {
  const { inside, post, orderFor, again, standing } = await newPlant()
  const no = await orderFor(500)
  await again(first, 6, no)
  expect(await again(second, 24, no)).toHaveLength(1)
  const [report] = await inside((change) => PROCESS_LOGS.all(change))
  await post('/proc/undo', { no: report!.no, qty: 24 }, 'manager')
  expect(await standing(no)).toEqual([24, 12])
})

test('a worker is paid for the right number, though a 整单报工 of the same pieces was corrected before', async () => {
  const { inside, post, orderFor, again, standing, ways } = await newPlant()
  const no = await orderFor(500)
  await ways.扫码报工(30, no, 1)
  expect(await again('整单报工', 50, no)).toHaveLength(1)
  const [own, leaders] = await inside((change) => PROCESS_LOGS.all(change))
  await post('/proc/undo', { no: leaders!.no, qty: 20 }, 'manager')
  expect(await standing(no)).toEqual([30, 15])
  // The order has the 20 of which the leader speaks.
  await post('/proc/undo', { no: own!.no, qty: 10 }, 'manager')
  expect(await standing(no)).toEqual([20, 5])
})

test('whoever has made a whole order without operations is paid for its last step, also by the hour', async () => {
  for (const [step, wage] of [
    [{}, 20],
    [{ mode: '计时', rate: 30, stdH: 1000 }, 120],
  ] as const)
    for (const [first, second] of [
      ['生产报工', '扫码报工'],
      ['扫码报工', '生产报工'],
    ] as const) {
      const { post, get, dispatch, again, standing, inside, ways } = await newPlant([step])
      const no = await dispatch('货架', 100)
      ways.生产报工 = async (good_qty) => {
        const report = { wo_no: no, op_id: 0, op_seq: 0, op_name: '', good_qty, bad_qty: 0, remark: '' }
        await post('/prodreport/save', report, 'staff')
        const [waiting] = (await get('/prodreport/list?pending=1')).list
        await post('/prodreport/confirm', { id: waiting.id, action: 'pass' })
      }
      await ways[first](40, no, 1)
      expect(await again(second, 40, no)).toEqual([expect.stringContaining('是同一批吗')])
      expect([first, await standing(no)]).toEqual([first, [40, wage]])
      const earned = await inside((change) => monthWages(change, thisMonth(), thisMonth()))
      expect(sum(earned, ({ cents }) => cents)).toBe(wage * 100)
      for (const log of await inside((change) => PROCESS_LOGS.all(change)))
        await post('/proc/undo', { no: log.no, qty: 0 }, 'manager')
      expect(await standing(no)).toEqual([0, 0])
    }
})

test('a worker’s report of a whole order that a leader had counted is corrected, and the order stays as it is', async () => {
  const { inside, post, get, dispatch, pick, again, standing, ways } = await newPlant()
  const no = await dispatch('货架', 100)
  await pick(no)
  await ways.整单报工(40, no)
  ways.生产报工 = async (good_qty) => {
    const report = { wo_no: no, op_id: 0, op_seq: 0, op_name: '', good_qty, bad_qty: 0, remark: '' }
    await post('/prodreport/save', report, 'staff')
    const [waiting] = (await get('/prodreport/list?pending=1')).list
    await post('/prodreport/confirm', { id: waiting.id, action: 'pass' })
  }
  expect(await again('生产报工', 40, no)).toHaveLength(1)
  const report = (await inside((change) => PROCESS_LOGS.all(change))).at(-1)!
  for (const [right, wage] of [
    [30, 15],
    [0, 0],
  ]) {
    await post('/proc/undo', { no: report.no, qty: right }, 'manager')
    expect(await standing(no)).toEqual([40, wage])
  }
})

test('整单报工 and a step’s report without a name, entered by two leaders, count the same pieces once', async () => {
  const { post, rt, orderFor, again, standing, ways } = await newPlant()
  ways.生产报工 = (qty, wo) =>
    post('/proc/report', { rt, step: 1, qty, wo, by: { id: '', name: '' } }, 'manager')
  const no = await orderFor(300)
  await ways.整单报工(40, no)
  expect(await again('生产报工', 60, no)).toHaveLength(1)
  expect(await again('整单报工', 20, no)).toEqual([expect.stringMatching(/陈国梁 已报过.*20件/)])
  expect(await standing(no)).toEqual([60, 0])
  // The worker's own report of them pays.
  expect(await again('扫码报工', 60, no)).toHaveLength(1)
  expect(await standing(no)).toEqual([60, 30])
  expect(await again('整单报工', 10, no)).toEqual([])
  expect(await standing(no)).toEqual([70, 30])
})

test('where leaders have reported two orders without a name, a worker’s pieces are paid on the one that she names', async () => {
  const { orderFor, again, standing, ways } = await newPlant()
  const [one, other] = [await orderFor(100), await orderFor(100)]
  for (const no of [one, other]) await ways.整单报工(40, no)
  expect(await again('扫码报工', 20, one)).toEqual([expect.stringContaining(one)])
  expect(await standing(one, other)).toEqual([40, 40, 10])
  // All of hers are paid there now, so the next ones are new, whatever was made for the other order.
  await again('扫码报工', 20, one)
  expect(await again('扫码报工', 20, one)).toEqual([])
  expect(await standing(one, other)).toEqual([60, 40, 30])
})

test('a leader’s 整单报工 that goes beyond the workers’ reports adds only the others', async () => {
  const { orderFor, again, standing, ways } = await newPlant()
  const no = await orderFor(100)
  await ways.工序报工(30, no, 1)
  expect(await again('整单报工', 40, no)).toHaveLength(1)
  expect(await standing(no)).toEqual([40, 15])
})

test('a worker who reports more than 整单报工 had counted is paid for all, and only the others are new', async () => {
  for (const step of [1, 2]) {
    const { orderFor, again, standing, ways, order, today } = await newPlant([{}, { name: '装配', rate: 2 }])
    const no = await orderFor(100)
    await ways.整单报工(40, no)
    expect(await again('工序报工', 45, no, step)).toEqual([
      expect.stringMatching(/整单报工 40件.*是同一批吗/),
    ])
    expect(await standing(no)).toEqual(step === 1 ? [40, 22.5] : [45, 90])
    expect([(await order(no)).ops[step - 1].done, await today()]).toEqual([45, step === 1 ? 40 : 45])
  }
})

test('whoever enters yesterday’s pieces again on another screen is asked, and they are paid once', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  const { orderFor, again, standing, ways } = await newPlant()
  const no = await orderFor(300)
  await ways.扫码报工(100, no, 1)
  vi.setSystemTime(Date.now() + DAY)
  expect(await again('生产报工', 100, no)).toHaveLength(1)
  expect(await standing(no)).toEqual([100, 50])
  // What they enter on the same screen every day is new.
  expect(await again('扫码报工', 100, no)).toEqual([])
})

test.each([
  // Nothing lies at the line for the leader's report, so only the worker's has used steel.
  ['工序报工', '扫码报工带料', 40],
  ['工序报工', '扫码报工带料', 60],
  ['扫码报工带料', '工序报工', 40],
] as const)('the steel of the same pieces is drawn once: %s, then %s of %i', async (first, second, qty) => {
  const { inside, post, orderFor, again, standing, ways } = await newPlant()
  const no = await orderFor(100)
  const steel = async () => (await inside((change) => stockAt(change, 'M-1', 'WH-01')))!.qty
  const before = await steel()
  await ways[first](40, no, 1)
  expect(await again(second, qty, no)).toHaveLength(1)
  expect(await standing(no)).toEqual([qty, qty / 2])
  // A kilogram had been picked for the order.
  const drawn = first === '工序报工' ? qty - 1 : qty
  expect(before - (await steel())).toBe(drawn)
  const [earlier, later] = await inside((change) => PROCESS_LOGS.all(change))
  await post('/proc/undo', { no: earlier!.no, qty: 0 }, 'manager')
  expect(await standing(no)).toEqual([qty, qty / 2])
  // What the worker has named was used, whoever's report had taken it.
  expect(before - (await steel())).toBe(first === '工序报工' ? drawn : 0)
  await post('/proc/undo', { no: later!.no, qty: 0 }, 'manager')
  expect([await standing(no), before - (await steel())]).toEqual([[0, 0], 0])
})

test('a step that was taken out of a work order still pays, and finishes its pieces no second time', async () => {
  const { post, dispatch, order, standing, ways, rt } = await newPlant([{}, { name: '包装', rate: 2 }])
  await dispatch('货架', 1)
  const plan = { order: 'A-货架', rt, qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  await post('/prod/op/del', { no, id: (await order(no)).ops[1].id }, 'manager')
  for (const step of [1, 2]) await ways.工序报工(40, no, step)
  expect(await standing(no)).toEqual([40, 100])
})

test('polished pieces go to the plater before they are packed, and are finished once', async () => {
  const { post, get, dispatch, order, standing, ways, pick, rt } = await newPlant([
    {},
    { name: '包装', rate: 2 },
  ])
  await dispatch('货架', 1)
  const plan = { order: 'A-货架', rt, qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  await pick(no)
  await ways.工序报工(60, no, 1)
  const receive = (qty: number) => {
    const receipt = { no, qty, wh: 'WH-02', loc: '', quality: '合格', twins: { [`early ${no}`]: 'same' } }
    return post('/prod/wo/receive', receipt)
  }
  await expect(receive(61)).rejects.toThrow('只有 0 件')
  const { sku } = await receive(60)
  const paper = { sku, wh: 'WH-02', qty: 60, loc: '', rel: '宏光电镀', by: '' }
  await post('/wms/doc/book', { ...paper, kind: '出库', order: OUTSIDE })
  await post('/wms/doc/book', { ...paper, kind: '入库', order: (await get(`/wms/sent?sku=${sku}`))[0].no })
  await ways.工序报工(60, no, 2)
  expect([await standing(no), (await order(no)).receipt]).toMatchObject([[60, 150], { qty: 60 }])
  // What is packed since comes in as before.
  for (const step of [1, 2]) await ways.工序报工(40, no, step)
  await receive(40)
  expect(await order(no)).toMatchObject({ done: 100, inDone: true, receipt: { qty: 100 } })
})

test('a leader who corrects their own report leaves what its worker has reported as well', async () => {
  for (const right of [0, 50, 70]) {
    const { inside, post, orderFor, again, standing, ways, today } = await newPlant()
    const no = await orderFor(200)
    await ways.工序报工(100, no, 1)
    expect(await again('扫码报工', 60, no)).toHaveLength(1)
    const [leaders, own] = await inside((change) => PROCESS_LOGS.all(change))
    await post('/proc/undo', { no: leaders!.no, qty: right }, 'manager')
    const left = Math.max(right, 60)
    expect([await standing(no), await today()]).toEqual([[left, left / 2], left])
    await post('/proc/undo', { no: own!.no, qty: 0 }, 'staff')
    expect(await standing(no)).toEqual([right, right / 2])
  }
})

test('pay goes to somebody: an unknown name is asked for, and an empty one is nobody', async () => {
  const { post, get, rt, wages } = await newPlant()
  const report = (name: string) =>
    post('/proc/report', { rt, step: 1, qty: 40, wo: '', by: { id: '', name } })
  await expect(report('李晓满')).rejects.toThrow('没有叫「李晓满」的同事，是不是「李小满」？')
  await expect(report('欧阳')).rejects.toThrow('没有叫「欧阳」的同事，请核对姓名')
  expect((await report('')).log).toMatchObject({ by: '—', wage: 0 })
  expect((await report('李小满（组长）')).log).toMatchObject({ by: '李小满', worker: 'u3', wage: 20 })
  expect(await wages()).toBe(20)

  const nobody = { id: '', name: '' }
  const { id: lineId } = await post('/line/save', {
    name: '甲线',
    wsId: '',
    type: '',
    leader: nobody,
    members: [],
  })
  const line = async () => (await get('/lists?lines=')).lines.rows[0][1]
  expect(await line()).toMatchObject({ leader: { id: '', name: '—' }, members: [] })
  const dispatch = (members: object[]) =>
    post('/line/dispatch', { lineId, rt, qty: 40, shift: '白班', by: '', note: '', steps: [1], members })
  for (const members of [[], [nobody]])
    await expect(dispatch(members)).rejects.toThrow('请至少选择一名参与人员')
  const { no } = await dispatch([{ id: '', name: '李小满' }])
  expect((await line()).members).toEqual([{ id: 'u3', name: '李小满' }])
  await post('/line/dispatch/report', { no, seq: 1, qty: 40, by: { id: '', name: '李小满' } })
  expect(await wages()).toBe(40)
})

test('a manager who confirms the reports of two workers is asked for each whether 整单报工 had counted them', async () => {
  const { inside, orderFor, ways } = await newPlant()
  const wo = await orderFor(300)
  await ways.整单报工(40, wo)
  const confirm = (worker: number, twins: object) =>
    inside((change) => {
      const by = { id: `u${worker}`, name: `工人${worker}` }
      const entry = entryOf('/prodreport/confirm', { twins })
      return bookWork({ ...change, entry }, { at: '裁切', wo, by, qty: 40, filedBy: worker, day: dayText() })
    })
  for (const worker of [8, 9]) {
    const { twin } = await confirm(worker, {}).catch((refusal) => refusal)
    await confirm(worker, { [twin.id]: 'other' })
  }
})
