/** Work, wages and material in one unit, for an order or a store that counts in another. */
import { expect, test } from 'vitest'
import { shareTestApp } from '../testing/app'
import { openCompany } from '../testing/company'
import { material } from '../testing/materials'
import { stockShelf } from '../testing/shelf'
import { MATERIALS } from '../warehouse/materials'
import { ROUTINGS } from './structure/records'

const app = await shareTestApp()
/**
 * Counted up before use, so the first plant is company 7401 and keeps its stock and routings apart
 * from those of other companies.
 */
let companies = 7400

const PLAIN = { outName: '', outSku: '', outQty: 0, outUnit: '', yield: 100, mode: '计件', stdH: 0, speed: 0 }
const PLACE = { outKind: 'none', speedUnit: '件/小时', workMode: '人工', maxWorkers: 3, ins: [], rate: 0 }

/** The store keeps paper in sheets. */
async function openPlant() {
  const plant = await openCompany(app, ++companies)
  await plant.inside(async (change) => {
    await MATERIALS.put(change, material({ sku: 'M', name: '纸', unit: '张' }))
    await stockShelf(change, [{ sku: 'M', wh: 'WH-01', qty: 5000, fresh: { name: '纸', unit: '张' } }])
  })
  return plant
}

test('paper that is kept in sheets isn’t asked for in reams, and a storekeeper turns a request down', async () => {
  const { post, get, inside } = await openPlant()
  const input = { sku: 'M', kind: '原料', name: '纸', qty: 1, unit: '令', basis: 'batch' }
  const step = { ...PLAIN, ...PLACE, name: '印刷', ins: [input] }
  const routing = { prod: '画册', base: 10, unit: '本', steps: [step] }
  // The input counts in reams (令) while the store keeps material M in sheets (张), so the routing
  // is refused before a worker could ask by it.
  await expect(post('/route/save', routing)).rejects.toThrow('按「张」计量')
  const { code } = await post('/route/save', {
    ...routing,
    steps: [{ ...step, ins: [{ ...input, unit: '张' }] }],
  })

  const asked = (unit: string) => ({ code: `RTS-${code}-1`, worker: 'u3', inputs: [{ ...input, unit }] })
  // A routing from before that was checked.
  await inside(async (change) => {
    // Writing through ROUTINGS goes round the check that has just refused this input in
    // `/route/save`. The worker's request in reams then agrees with its routing, and still has to
    // be refused for the store's unit.
    const kept = (await ROUTINGS.get(change, code))!
    await ROUTINGS.put(change, {
      ...kept,
      steps: kept.steps.map((each) => ({ ...each, ins: [input as any] })),
    })
  })
  await expect(post('/floor/pick/request', asked('令'), 'staff')).rejects.toThrow('按「张」计量')
  await inside(async (change) => {
    const kept = (await ROUTINGS.get(change, code))!
    const ins = [{ ...input, unit: '张' } as any]
    // Step, request and store now all count in sheets, so the request goes through and gets the
    // number that is turned down next.
    await ROUTINGS.put(change, { ...kept, steps: kept.steps.map((each) => ({ ...each, ins })) })
  })
  const { no } = await post('/floor/pick/request', asked('张'), 'staff')
  await post('/floor/pick/refuse', { no, why: '请按张申请' })
  // A refused request is in neither of the storekeeper's lists, while the general list keeps it as
  // 已退回 and the worker gets a notice. It can't be issued afterwards.
  expect(await get('/floor/picks/store')).toEqual({ waiting: [], issued: [] })
  expect((await get('/floor/picks')).list).toMatchObject([{ no, st: '已退回' }])
  expect((await get('/notice/list', 'staff')).list[0]).toMatchObject({ title: '❌ 领料被退回' })
  await expect(post('/floor/pick/issue', { no })).rejects.toThrow('已退回')
})
