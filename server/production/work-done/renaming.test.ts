/*
 * Checks that renaming things in the middle of work changes no figure. `openPlant` builds a
 * company and leaves work open in it: dispatches, a material request, a stock removal and a work
 * order. Its `goOn` carries that work on and returns wages, stock, costs and counts. One plant
 * goes through without a renaming and its result becomes `untouched`; each entry of `renamings` is
 * applied to a fresh plant between the two stages and must lead to the same result. The amounts
 * themselves are not written down, so a mistake common to both runs goes unnoticed.
 */
import { expect, test } from 'vitest'
import { demoOrders, ORDERS } from '../../sales/orders/orders'
import { PHONES, shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'
import { MATERIALS } from '../../warehouse/masters/materials'
import { followMaster } from '../../warehouse/masters/material-master'
import { stockRows } from '../../warehouse/stock/rows'
import { stockShelf } from '../../testing/shelf'
import { LINES, ROUTINGS } from '../structure/records'

const app = await shareTestApp()
const WORKER = { id: 'u3', name: '李小满' }

/** A plant in the middle of its work: two steps, a line, stock, dispatches, requests and a work order. */
async function openPlant(company: number) {
  const { inside, post, get } = await openCompany(app, company)
  await inside(async (change) => {
    // Prices and the amounts at WH-05 differ between the two materials, so a mix-up after a
    // renaming shows in the cost or the stock.
    for (const [sku, name, unit, price, atLine] of [
      ['M-1', '钢板', '张', 50, 1000],
      ['M-2', '螺丝', '个', 2, 20],
    ] as const) {
      await MATERIALS.put(change, material({ sku, name, unit, price }))
      await stockShelf(change, [{ sku, wh: 'WH-01', qty: 1000, fresh: { name, unit } }])
      await stockShelf(change, [{ sku, wh: 'WH-05', qty: atLine }])
    }
    await ORDERS.put(change, { ...demoOrders()[1]!, id: 'A-1', prod: '机箱', qty: '100 件' })
  })

  const { id: dept } = (await post('/dept/save', { id: 0, name: '冲压班' })).at(-1)
  // Goes beside the full member record: `was` holds the value before the edit and `now` the new
  // one. The later saves of line, route and department use the same pair.
  const place = (deptId: number) => ({ was: { deptId: 0 }, now: { deptId } })
  const member = { name: '李小满', phone: PHONES.staff, role: 'staff', status: 1, deptId: dept }
  await post('/member/3', { ...member, ...place(dept) }, 'admin', 'PUT')

  const work = { outName: '', outSku: '', outQty: 0, outUnit: '', yield: 100, mode: '计件', stdH: 0 }
  const machine = { speed: 100, speedUnit: '件/小时', workMode: '人工', maxWorkers: 2 }
  // The input is entered by the material's name and unit. If the saved route still went by that
  // name, swapping two names would make the step use the other material.
  const step = (name: string, rate: number, mat: string, unit: string) => {
    const ins = [{ sku: '', kind: '原料', name: mat, qty: 10, unit, basis: 'batch' }]
    return { name, outKind: 'none', rate, ins, ...work, ...machine }
  }
  const steps = [step('冲压', 0.5, '钢板', '张'), step('装配', 2, '螺丝', '个')]
  const { code: rt } = await post('/route/save', { prod: '机箱', base: 100, unit: '件', steps })
  const line = {
    name: '甲线',
    type: '',
    team: '冲压班',
    leader: { id: 'u2', name: '陈国梁' },
    machines: [],
    cap: 9,
  }
  const { id: lineId } = await post('/line/new', line)
  // Puts the worker in the leader's place as the only member, so the line's dispatch and messages
  // concern the worker.
  await post('/line/save', { id: lineId, was: { members: [line.leader] }, now: { members: [WORKER] } })
  for (const name of ['冲压', '装配']) await post('/line/step/add', { id: lineId, name })
  // Read back from the record because the steps were added by name alone, and the save below needs
  // their ids.
  const { steps: fresh } = (await inside((change) => LINES.get(change, lineId)))!
  const shown = fresh.map(({ id, name, speed, unit }) => ({ id, name, speed, unit }))
  const speeds = shown.map((each) => ({ ...each, speed: 100 }))
  await post('/line/steps', { id: lineId, was: { steps: shown }, now: { steps: speeds } })

  const dispatch = { lineId, rt, qty: 100, steps: [1, 2], members: [WORKER], shift: '白班', by: '', note: '' }
  await post('/line/dispatch', dispatch)
  // A second dispatch for step 1, given to the worker directly and not through the line, so both
  // kinds are open when the renaming comes.
  await post('/floor/dispatch/save', { rt, step: 1, qty: 80, hours: 1, plan: '', members: [WORKER.id] })
  const taking = (qty: number) => [{ sku: 'M-1', name: '钢板', unit: '张', qty }]
  const station = { code: `RTS-${rt}-1`, worker: WORKER.id }
  // Only requested here. `goOn` issues it after the renaming, so the request has to find its
  // material again.
  const { no: request } = await post('/floor/pick/request', { ...station, inputs: taking(7) }, 'staff')
  await post('/ops/save', { kind: 'out', mat_name: '螺丝', qty: 3, unit: '个', wh: 'WH-01' }, 'staff')
  // Names the team by text. `goOn` sends this same object again, so after the department's
  // renaming it still carries the old name.
  const order = { order: 'A-1', qty: 100, unit: '件', machine: '', team: '冲压班', plan: '', due: '' }
  const { no: wo } = await post('/prod/wo/save', order)
  await post('/prod/wo/pick', { no: wo, sku: 'M-1', wh: 'WH-01', qty: 4, by: '' })
  const operation = { no: wo, name: '装配', machine: '', owner: '李小满', ownerId: 3, qty: 100 }
  const { ops } = await post('/prod/op/add', operation)
  const env = Array(5).fill(true)
  await post('/floor/check-in', { ...station, mode: '专职', env, dev: `D${company}` }, 'staff')

  /** Goes on with everything that was begun, and answers the figures. */
  async function goOn() {
    const report = { ...station, qty: 30, hours: 1, inputs: taking(3) }
    const { log } = await post('/floor/quick-report', report, 'staff')
    // Looks the worker up by id, as the name may have changed since. The next report must carry
    // the current one.
    const typed = (await get('/floor/workers')).find(({ id }: { id: string }) => id === WORKER.id)
    await post('/proc/report', { rt, step: 2, qty: 20, wo: '', by: { id: typed.id, name: typed.name } })
    await post('/floor/pick/issue', { no: request })
    const done = {
      wo_no: wo,
      op_id: ops[0].id,
      op_seq: 1,
      op_name: '装配',
      good_qty: 10,
      bad_qty: 0,
      remark: '',
    }
    // Still says 装配 after the operation was set up under that name, even where the route's steps
    // have been renamed; `op_id` and the order number go with it.
    await post('/prodreport/save', done, 'staff')
    const [unpaid] = (await get('/prodreport/list?pending=1')).list
    await post('/prodreport/confirm', { id: unpaid.id, action: 'pass' })
    const [waiting] = (await get('/ops/list?pending=1')).list
    await post('/ops/handle', { id: waiting.id, action: 'pass' })
    await post('/mat/pick', { mat: 'M-2', unit: '个' })
    const [fed] = await get('/mat/lines')
    // M-0 exists only in the case that adds a second 钢板. Left in, its 5 sheets would make that
    // comparison fail.
    const stock = (await inside((change) => stockRows(change))).filter(({ sku }) => sku !== 'M-0')
    // Of the next work order, the worker hears as one of the team's department alone.
    await inside(async (change) => {
      const line = (await LINES.get(change, lineId))!
      await LINES.put(change, { ...line, members: [line.leader] })
    })
    await post('/prod/wo/save', order)
    const { all, people } = await get('/proc/summary')
    // Leaves out the names of workers and materials, which may rightly differ after a renaming.
    // Stock is listed by `sku` and sorted, so the order of the rows does not matter either.
    return {
      wage: log.wage,
      all,
      people: people.map(({ wage }: { wage: number }) => wage),
      stock: stock.map(({ sku, wh, qty }) => `${sku} ${wh} ${qty}`).sort(),
      cost: (await get(`/prod/wo/cost?no=${wo}`)).cost,
      line: fed.line.cur,
      uses: fed.feeds.flatMap(({ uses }: any) =>
        uses.map(({ mat, perH, lineStock, price }: any) => `${mat} ${perH} ${lineStock} ${price}`),
      ),
      wages: await get(`/mat/line-wages?line=${lineId}`),
      tasks: (await get('/floor/tasks', 'staff')).map(({ done }: { done: number }) => done),
      told: (await get('/notice/list', 'staff')).list.length,
    }
  }
  return { inside, post, get, dept, rt, lineId, member, order, goOn }
}

type Plant = Awaited<ReturnType<typeof openPlant>>

const renameMaterial = ({ inside }: Plant, sku: string, name: string) =>
  inside(async (change) => {
    const before = (await MATERIALS.get(change, sku))!
    // The new master is stored first, as the inner `await` runs before the outer call.
    // `followMaster` then gets the state before and after within the same change.
    await followMaster(change, sku, before, await MATERIALS.put(change, { ...before, name }))
  })

async function changeSteps({ inside, post, rt }: Plant, change: (steps: any[]) => object[]) {
  const { steps } = (await inside((within) => ROUTINGS.get(within, rt)))!
  // The callback gets a clone, so whatever it alters, `was` still holds the steps as they were
  // read.
  await post('/route/save', { code: rt, was: { steps }, now: { steps: change(structuredClone(steps)) } })
}

const renamings: Record<string, (plant: Plant) => Promise<unknown>> = {
  async 'two materials swap their names'(plant) {
    // From here until the next call both materials are called 螺丝. Anything carried along by name
    // alone would then move M-1's records together with M-2's.
    await renameMaterial(plant, 'M-1', '螺丝')
    await renameMaterial(plant, 'M-2', '钢板')
  },
  async 'a second material bears the first one’s name'(plant) {
    // Same name and unit as M-1, so a search by these two would now find two materials.
    await plant.inside((change) =>
      stockShelf(change, [{ sku: 'M-0', wh: 'WH-01', qty: 5, fresh: { name: '钢板', unit: '张' } }]),
    )
  },
  'a worker is renamed after the supervisor': ({ post, member }) => {
    // Takes the leader's name, so two people are called 陈国梁 and only their ids, u2 and u3, tell
    // them apart.
    const renamed = { ...member, name: '陈国梁', was: { name: '李小满' }, now: { name: '陈国梁' } }
    return post('/member/3', renamed, 'admin', 'PUT')
  },
  'the team’s department is renamed': ({ post, dept }) =>
    post('/dept/save', { id: dept, name: '一班', was: { name: '冲压班' }, now: { name: '一班' } }),
  'the product is renamed': ({ post, rt }) =>
    post('/route/save', { code: rt, was: { prod: '机箱' }, now: { prod: '铝机箱' } }),
  'the steps swap their names and places, and a new one of the same name goes first': (plant) =>
    changeSteps(plant, ([first, second]) => [
      { ...first, id: undefined, name: '冲压' },
      { ...second, name: '冲压' },
      { ...first, name: '装配' },
    ]),
  async 'the line and its steps are renamed'({ inside, post, lineId }) {
    await post('/line/save', { id: lineId, was: { name: '甲线' }, now: { name: '乙线' } })
    // The ids are kept and only the names get a suffix, so 冲压 becomes 冲压一 while the route keeps
    // its own names.
    const { steps } = (await inside((change) => LINES.get(change, lineId)))!
    const shown = steps.map(({ id, name, speed, unit }) => ({ id, name, speed, unit }))
    const renamed = shown.map((each) => ({ ...each, name: `${each.name}一` }))
    await post('/line/steps', { id: lineId, was: { steps: shown }, now: { steps: renamed } })
  },
}

let companies = 100
/**
 * Runs once, before the tests, in company 101. The cases count on from there, so none of them
 * touches this plant.
 */
const untouched = await (await openPlant(++companies)).goOn()

test.each(Object.entries(renamings))('no figure changes when %s', async (_, rename) => {
  const plant = await openPlant(++companies)
  await rename(plant)
  // `dp` need only be a string, as it may differ from plant to plant. All other figures must match
  // exactly.
  expect(await plant.goOn()).toEqual({ ...untouched, line: { ...untouched.line, dp: expect.any(String) } })
})
