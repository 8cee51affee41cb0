/** A plant with a product, its routing and some steel, and every way of reporting what was made there. */
import { expect } from 'vitest'
import { dayText, midnight, MINUTE, timeText } from '../../api/times'
import type { Amount } from '../../api/warehouse/units'
import { keepShift, openShifts } from '../production/floor/shifts'
import { demoOrders, ORDERS } from '../sales/orders/orders'
import { MATERIALS } from '../warehouse/masters/materials'
import type { TestApp } from './app'
import { openCompany } from './company'
import { material } from './materials'
import { stockShelf } from './shelf'

export const WORKER = { id: 'u3', name: '李小满' }

/** How many pieces a total tells, where nothing else was made. */
export function piecesOf(total: readonly Amount[]) {
  const [only = { qty: 0, unit: '件' }, ...others] = total
  expect([only.unit, others]).toEqual(['件', []])
  return only.qty
}

/** A plant that makes a shelf in two steps, cutting for ¥0.5 and assembly for ¥2, and has 1,000 kg of steel. */
export async function openPlant(
  app: TestApp,
  company: number,
  prod = '货架',
  steps: object[] = [{}, { name: '装配', rate: 2 }],
) {
  let lines = 0
  const plant = await openCompany(app, company)
  const { inside, post, get } = plant
  await inside(async (change) => {
    await MATERIALS.put(change, material({ sku: 'M-1', name: '钢材', unit: 'kg', price: 8 }))
    await stockShelf(change, [{ sku: 'M-1', wh: 'WH-01', qty: 1000, fresh: { name: '钢材', unit: 'kg' } }])
  })
  const ins = [{ sku: 'M-1', kind: '原料', name: '钢材', qty: 1, unit: 'kg', basis: 'batch' }]
  const output = { outKind: 'semi', outName: '半成品', outSku: '', outQty: 1, outUnit: '件', yield: 100 }
  const place = { mode: '计件', rate: 0.5, stdH: 0, speed: 0, speedUnit: '件/小时', workMode: '人工' }
  const step = { name: '裁切', ...output, ...place, maxWorkers: 9, ins }
  async function route(made: string) {
    const all = steps.map((own, at) => ({
      ...step,
      ...(at && { ins: [{ ...ins[0], sku: '', name: '螺丝' }] }),
      ...own,
    }))
    return (await post('/route/save', { prod: made, base: 1, unit: '件', steps: all })).code as string
  }
  const rt = await route(prod)
  /** Dispatches a work order, with an operation for each of these names. */
  async function dispatch(made: string, qty: number, ...ops: string[]) {
    const order = { ...demoOrders()[1]!, id: `A-${made}`, prod: made, qty: `${qty} 件` }
    await inside((change) => ORDERS.put(change, order))
    const plan = { order: order.id, qty, unit: '件', machine: '', team: '', plan: '', due: '' }
    const { no } = await post('/prod/wo/save', plan)
    for (const name of ops)
      await post('/prod/op/add', { no, name, machine: '', owner: '陈国梁', ownerId: 2, qty })
    return no as string
  }
  /** A work order of the sales chain, for 100 shelves. */
  async function chain() {
    const contact = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
    const { id: party } = await post('/bizdata/customer/save', { ...contact, n: '远山' })
    const items = [{ product_code: 'G1', product_name: '货架', unit: '件', qty: 100, price: 20 }]
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id } = await post('/so/save', { ...head, items })
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id, wo_no: no }] = (await get(`/so/detail?id=${order_id}`)).wos
    return { wo_id: wo_id as number, no: no as string }
  }
  const order = (no: string) => get(`/prod/wo?no=${no}`)
  const pick = (no: string, qty = 1) => post('/prod/wo/pick', { no, sku: 'M-1', wh: 'WH-01', qty, by: '' })
  const station = (id: number) => ({ code: `RTS-${rt}-${id}`, worker: WORKER.id })
  async function onDuty(id: number, worker = WORKER.id) {
    const env = Array(5).fill(true)
    await post('/floor/check-in', { ...station(id), worker, mode: '兼管', env, dev: `D${company}` }, 'staff')
  }
  /** Somebody is on duty at that step since the evening before. */
  async function sinceYesterday(id: number, worker = WORKER.id) {
    await onDuty(id, worker)
    // A duty of more than a day counts as forgotten, so it began just before midnight.
    const begun = midnight() - MINUTE
    await inside(async (change) => {
      for (const shift of await openShifts(change, station(id).code))
        await keepShift(change, { ...shift, in: timeText(begun) })
      await change.sql`update shifts set day = ${dayText(0, begun)} where company = ${company} and is_open = 1`
    })
  }
  const operation = async (no: string, at: number) =>
    (await order(no)).ops[at] as { id: number; name: string }

  /** Every way of saying that so many pieces were made at the last step, or at the one of that number. */
  const waysBy = (post: typeof plant.post) => ({
    工序报工: (qty: number, wo?: string, id = 2) =>
      post('/proc/report', { rt, step: id, qty, wo, by: WORKER }, 'manager'),
    async 扫码报工(qty: number, wo?: string, id = 2) {
      // After a refusal, the worker is still on duty.
      await onDuty(id).catch(() => undefined)
      await post('/floor/quick-report', { ...station(id), qty, hours: 0, inputs: [], wo }, 'staff')
      await post('/floor/check-out', station(id))
    },
    async 生产报工(qty: number, no: string, id = 2) {
      const { id: op_id, name } = await operation(no, id - 1)
      const report = { wo_no: no, op_id, op_seq: id, op_name: name, good_qty: qty, bad_qty: 0, remark: '' }
      await post('/prodreport/save', report, 'staff')
      const waiting = (await get('/prodreport/list?pending=1')).list.at(-1)
      await post('/prodreport/confirm', { id: waiting.id, action: 'pass' })
    },
    async 下工上报(qty: number, _?: string, id = 2) {
      await onDuty(id)
      await post(
        '/floor/end-report',
        { ...station(id), outQty: qty, bad: 0, inputs: [], energy: [] },
        'staff',
      )
    },
    整单报工: (qty: number, no: string) => post('/prod/wo/report', { no, qty }),
    async 产线派工(qty: number, wo?: string, id = 2) {
      const leader = { id: 'u2', name: '陈国梁' }
      const line = { name: `线${++lines}`, wsId: '', type: '', leader, members: [WORKER] }
      const { id: lineId } = await post('/line/save', line)
      const terms = { shift: '白班', by: '', note: '', members: [WORKER], steps: [id] }
      const { no } = await post('/line/dispatch', { lineId, rt, qty, wo, ...terms })
      await post('/line/dispatch/report', { no, seq: id, qty, by: WORKER })
    },
    /** Its owner is the worker. */
    async 工单工序(qty: number, no: string, id = 2) {
      const named = { no, id: (await operation(no, id - 1)).id }
      await post('/prod/op/start', named).catch(() => undefined)
      await post('/prod/op/report', { ...named, qty })
    },
    async 派工完工(qty: number, wo?: string, id = 2) {
      const work = { rt, step: id, qty, hours: 0, plan: '', wo, members: [WORKER.id] }
      const { no } = await post('/floor/dispatch/save', work)
      await post('/floor/dispatch/done', { no })
    },
  })
  const wages = async () => (await get('/proc/summary')).all.wage as number
  const today = async () => piecesOf((await get('/prod/wo/counts')).output)
  return {
    ...plant,
    rt,
    route,
    dispatch,
    chain,
    order,
    pick,
    station,
    onDuty,
    sinceYesterday,
    operation,
    ways: waysBy(post),
    waysBy,
    wages,
    today,
  }
}
