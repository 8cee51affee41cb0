/*
 * These tests enter working hours in several ways and check that the same hours come to the same
 * money. Hours are typed in by a foreman, told with a report at a step, or told with a whole
 * machine. `openWorkshop` opens a plant with one hourly step and adds helpers that enter hours and
 * read the cost back, from the margins and from the cost calculation. The app is shared, so each
 * opening takes a company number of its own.
 */
import { expect, test } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openPlant, WORKER } from '../../testing/plant'

const app = await shareTestApp()

/** A plant that makes machines by the hour, at ¥45. */
async function openWorkshop(company: number) {
  const plant = await openPlant(app, company, '货架', [{ name: '装配', mode: '计时', rate: 45 }])
  const { post, get } = plant
  // An entry carries the figure that it replaces, so a second one has to name the first: 40 before
  // 50 further down. Id 0 means the work order as a whole.
  const enter = (no: string, id: number, actH: number, was = 0) =>
    post('/prod/op/hours', { no, id, was: { actH: was }, now: { actH } })
  const operations = async (no: string) =>
    (await get('/prod/wo/margins')).rows.find((row: { no: string }) => row.no === no).operations
  // The calculation has to run first, as the detail is read from what it leaves.
  async function labour(no: string) {
    await post('/cost/wo/calc')
    return (await get(`/cost/wo/detail?wo_no=${no}`)).cost.labor_cost
  }
  return { ...plant, enter, operations, labour }
}

// Ten hours at ¥45 are ¥450. The machine adds ¥600 to the operations, which is ¥60 an hour, but
// nothing to the labour cost: that stays at 450 in both cases.
test.each([
  ['by hand', '', 450],
  ['on a machine', '#01', 1050],
])(
  'ten hours %s cost the same, whether a foreman enters them or a fitter reports them',
  async (_, machine, cost) => {
    const { rt, post, order, dispatch, enter, operations, labour } = await openWorkshop(machine ? 7401 : 7403)
    const [entered, reported] = [await dispatch('货架', 2), await dispatch('货架', 2)]
    for (const no of [entered, reported])
      await post('/prod/op/add', { no, name: '装配', machine, owner: '李小满', ownerId: 3, qty: 2 })
    const idOf = async (no: string) => (await order(no)).ops[0].id
    await enter(entered, await idOf(entered), 10)
    const { log } = await post('/proc/report', { rt, step: 1, qty: 1, hours: 10, wo: reported, by: WORKER })
    for (const no of [entered, reported])
      expect([await operations(no), await labour(no)]).toEqual([cost, 450])
    // Standard hours stand in only until the real ones are known.
    await post('/prod/op/hours', {
      no: reported,
      id: await idOf(reported),
      was: { stdH: 0 },
      now: { stdH: 8 },
    })
    // Eight standard hours now stand beside ten real ones, and the real ones still count.
    expect(await operations(reported)).toBe(cost)
    await post('/proc/undo', { no: log.no, qty: 0 })
    // With the report undone, the eight standard hours are left: 360 by hand, 840 on the machine.
    expect(await operations(reported)).toBe(cost * 0.8)
  },
)

test('hours that are told with a whole machine cost the same, and go when that is taken back', async () => {
  const { post, get, dispatch, chain, pick, operations } = await openWorkshop(7404)
  const machine = await dispatch('专机', 1)
  await pick(machine)
  await post('/prod/wo/report', { no: machine, qty: 1, hours: 40 })
  expect(await operations(machine)).toBe(1800)
  const { no: chained, wo_id } = await chain()
  await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0, hours: 40 })
  expect(await operations(chained)).toBe(1800)
  // The newest paper is undone, and the 40 hours told with it go too, so the cost falls from 1800
  // to 0.
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  expect(await operations(chained)).toBe(0)
})

test('a machine without steps takes its hours as a whole, whoever has made its work order', async () => {
  const { post, get, dispatch, chain, enter, operations, labour } = await openWorkshop(7402)
  const machine = await dispatch('专机', 1)
  const { no: chained } = await chain()
  for (const no of [machine, chained]) {
    await enter(no, 0, 40)
    expect([await operations(no), await labour(no)]).toEqual([1800, 1800])
    await enter(no, 0, 50, 40)
    expect((await get(`/prod/wo/cost?no=${no}`)).order).toMatchObject({ whole: { actH: 50 } })
    // The second entry replaces the first and doesn't add to it: 50 hours at ¥45, not 90.
    expect(await operations(no)).toBe(2250)
  }
  const { ops } = await post('/prod/op/add', {
    no: machine,
    name: '装配',
    machine: '',
    owner: '李小满',
    qty: 1,
  })
  expect(ops).toHaveLength(1)
  // Once the work order has an operation, hours belong there, and an entry for the whole is
  // refused.
  await expect(enter(machine, 0, 60, 50)).rejects.toThrow('请在各道工序中填写工时')
})
