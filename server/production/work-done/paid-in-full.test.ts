/** However work is set up, reported and paid, its month equals what a plain page gives. */
import { afterEach, expect, test, vi } from 'vitest'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { round } from '../../../api/money'
import { dayText, instantOf, thisMonth } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openPlant, WORKER } from '../../testing/plant'

const app = await shareTestApp()
afterEach(() => void vi.useRealTimers())
let companies = 9900
const COLLEAGUE = { id: 'u2', name: '陈国梁' }
type Plant = Awaited<ReturnType<typeof openPlant>>

/** What the step says of its pay, and what so many pieces in so many hours earn. */
const PAY = {
  计件: [{ rate: 0.5 }, (qty: number) => qty * 0.5],
  标准工时: [{ mode: '计时', rate: 30, stdH: 1000 }, (qty: number) => (qty / 10) * 30],
  实际工时: [{ mode: '计时', rate: 30 }, (_: number, hours: number) => hours * 30],
  没有单价: [{ rate: 0 }, (qty: number) => qty * 0.12],
  不计工资: [{ rate: 0, unpaid: true }, () => 0],
} as const

async function add(plant: Plant, no: string, qty: number, { id, name: owner } = WORKER) {
  const whose = { owner, ownerId: Number(id.slice(1)) }
  const { ops }: WorkOrder = await plant.post('/prod/op/add', {
    no,
    name: '裁切',
    machine: '',
    ...whose,
    qty,
  })
  return ops.toSorted((a, b) => b.id - a.id)[0]!.id
}

interface Job {
  no: string
  op?: number
}
const JOBS: Record<string, (plant: Plant) => Promise<Job>> = {
  没有工单: () => Promise.resolve({ no: '' }),
  工单没有工序: async ({ dispatch }) => ({ no: await dispatch('货架', 100) }),
  同事负责的工序: async (plant) => {
    const no = await plant.dispatch('货架', 100)
    return { no, op: await add(plant, no, 100, COLLEAGUE) }
  },
  两人分的工序: async (plant) => {
    const no = await plant.dispatch('货架', 100)
    const op = await add(plant, no, 60)
    await add(plant, no, 40, COLLEAGUE)
    return { no, op }
  },
  提前完工后再加的工序: async (plant) => {
    const no = await plant.dispatch('货架', 100)
    const id = await add(plant, no, 100, COLLEAGUE)
    await plant.post('/prod/op/start', { no, id })
    await plant.post('/prod/op/report', { no, id, qty: 10, hours: 1 })
    await plant.post('/prod/op/done', { no, id })
    return { no, op: await add(plant, no, 90) }
  },
  业务全链路: ({ chain }) => chain(),
  async 来料加工({ post }) {
    const dates = { in_date: null, due_date: null }
    await post('/oem/orders', { customer: '远山', material: '钢材', in_qty: 100, price: 3, ...dates })
    return { no: '' }
  },
  async 返工(plant) {
    const no = await plant.dispatch('货架', 100)
    await plant.post('/proc/report', { rt: plant.rt, step: 1, qty: 100, hours: 1, wo: no, by: COLLEAGUE })
    return { no }
  },
}

type Report = (plant: Plant, job: Job, qty: number, hours: number) => Promise<unknown>
const ROADS: Record<string, Report> = {
  工序报工: ({ post, rt }, { no: wo }, qty, hours) =>
    post('/proc/report', { rt, step: 1, qty, hours, wo, by: WORKER }, 'manager'),
  async 扫码报工({ post, onDuty, station }, { no: wo }, qty, hours) {
    await onDuty(1).catch(() => undefined)
    await post('/floor/quick-report', { ...station(1), qty, hours, inputs: [], wo }, 'staff')
  },
  async 生产报工({ post, get }, { no: wo_no, op: op_id }, good_qty, hours) {
    const report = { wo_no, op_id, op_seq: 1, op_name: '裁切', good_qty, bad_qty: 3, remark: '', hours }
    await post('/prodreport/save', report, 'staff')
    const { id } = (await get('/prodreport/list?pending=1')).list.at(-1)
    await post('/prodreport/confirm', { id, action: 'pass' })
  },
  async 工单工序({ post }, { no, op: id }, qty, hours) {
    await post('/prod/op/start', { no, id }).catch(() => undefined)
    await post('/prod/op/report', { no, id, qty, hours, by: WORKER })
  },
  async 产线派工({ post, rt }, { no: wo }, qty, hours) {
    const line = { name: `线${qty}`, wsId: '', type: '', leader: COLLEAGUE, members: [WORKER] }
    const { id: lineId } = await post('/line/save', line)
    const terms = { shift: '白班', by: '', note: '', members: [WORKER], steps: [1] }
    const { no } = await post('/line/dispatch', { lineId, rt, qty, wo, ...terms })
    await post('/line/dispatch/report', { no, seq: 1, qty, hours, by: WORKER })
  },
  async 派工完工({ post, rt }, { no: wo }, qty, hours) {
    const work = { rt, step: 1, qty, hours, plan: '', wo, members: [WORKER.id] }
    const { no } = await post('/floor/dispatch/save', work)
    await post('/floor/dispatch/done', { no })
  },
}

const ON_OPERATION = ['生产报工', '工单工序']
const WITHOUT_OPERATION = ['没有工单', '工单没有工序', '业务全链路', '来料加工', '返工']
const PAYS = Object.keys(PAY) as (keyof typeof PAY)[]
const TABLE = Object.keys(JOBS).flatMap((job, first) => {
  const roads = Object.keys(ROADS).filter(
    (road) => !(WITHOUT_OPERATION.includes(job) && ON_OPERATION.includes(road)),
  )
  // Each with piece pay, and with one more way of pay in turn.
  return roads.flatMap((road, at) =>
    [...new Set([PAYS[0]!, PAYS[(first + at) % PAYS.length]!])].map(
      (pay, place) => [job, road, pay, (first + at + place) % 2 ? '夜班' : '白班'] as const,
    ),
  )
})

test.each(TABLE)('%s, by %s, %s, %s', async (job, road, pay, shift) => {
  const [step, wageOf] = PAY[pay]
  const plant = await openPlant(app, ++companies, '货架', [step])
  const { post, get, order } = plant
  await post('/hr/emp/enrol')
  const made = await JOBS[job]!(plant)
  const hours = pay === '实际工时' ? [3, 2] : [0, 0]
  const at = (time: string, days = 0) =>
    shift === '夜班' && vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${dayText(days)} ${time}`) })
  at('23:40')
  await ROADS[road]!(plant, made, 70, hours[0]!)
  at('00:20', 1)
  // More than the order lacks. An operation that has ended takes no more.
  const ops: WorkOrder['ops'] = made.op ? (await order(made.no)).ops : []
  const hasEnded = ops.some(({ id, st }) => id === made.op && st === '已完成')
  await ROADS[hasEnded && road === '工单工序' ? '工序报工' : road]!(plant, made, 50, hours[1]!)

  const month = thisMonth()
  const { no } = (await get('/hr/emps')).find(({ name }: { name: string }) => name === WORKER.name)
  const slips: { no: string; amount: number }[] = await get(`/hr/pay/basis?month=${month}`)
  expect(slips.find((slip) => slip.no === no)?.amount ?? 0).toBe(round(wageOf(120, 5)))
  if (made.no && job !== '业务全链路') expect((await order(made.no)).done).toBe(100)
  const named = await post('/hr/pay/auto', { month, dept: '全部部门' })
  expect(named).toMatchObject({ unreported: [], untimed: [], absent: [], waiting: [] })
})
