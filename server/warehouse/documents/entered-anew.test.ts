/** What was taken back and is entered anew: which mistake of an earlier month its user is asked about. */
import { afterAll, expect, test, vi } from 'vitest'
import type { TwinAnswers } from '../../../api/twins'
import { instantOf } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { material } from '../../testing/materials'
import { openPlant } from '../../testing/plant'
import { stockShelf } from '../../testing/shelf'
import { MATERIALS } from '../masters/materials'

const setClock = (time: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(time) })
setClock('2026-11-30 10:00')
afterAll(() => vi.useRealTimers())
const app = await shareTestApp()

/** A store of steel and aluminium, with a work order. */
async function openStore(company: number) {
  setClock('2026-11-30 10:00')
  const { inside, dispatch } = await openPlant(app, company)
  await inside(async (change) => {
    await MATERIALS.put(change, material({ sku: 'M-2', name: '铝材', unit: 'kg', price: 20 }))
    await stockShelf(change, [{ sku: 'M-2', wh: 'WH-01', qty: 500, fresh: { name: '铝材', unit: 'kg' } }])
  })
  const order = await dispatch('货架', 100, '裁切')
  // A session doesn't last from month to month.
  let role: 'admin' | 'manager' = 'admin'
  const as = (next: typeof role) => void (role = next)
  const send = async (key: string, body?: object) =>
    app.call(key, { token: await app.signIn(role, company), body })
  const papers = async () => (await send('GET /wms/docs')).data.list

  /** Answers the days about which its user was asked, and the day on which it counts. `corrects` is the one that they mean. */
  async function enter(path: string, body: Record<string, unknown>, corrects?: string) {
    const [twins, asked]: [TwinAnswers, string[]] = [{}, []]
    for (;;) {
      const reply = await send(`POST ${path}`, { ...body, twins })
      const own = (await papers()).find(({ qty }: any) => qty === body.qty)
      if (reply.ok) return { asked, day: own?.at.slice(5, 10), data: reply.data }
      if (!reply.twin) throw new Error(reply.msg)
      const day = /\d\d-\d\d(?= )/.exec(reply.msg!)![0]
      asked.push(day)
      twins[reply.twin.id] = day === corrects ? 'same' : 'other'
    }
  }
  const takeOut = (qty: number, corrects?: string) =>
    enter('/wms/doc/book', { kind: '出库', sku: 'M-1', wh: 'WH-01', loc: '', rel: '', by: '', qty }, corrects)
  const pick = (sku: string, qty: number, corrects?: string) =>
    enter('/prod/wo/pick', { no: order, sku, wh: 'WH-01', qty, by: '' }, corrects)
  async function undo(qty: number) {
    const { id } = (await papers()).find((each: any) => each.qty === qty && each.undoable)
    expect(await send('POST /wms/doc/undo', { id })).toMatchObject({ ok: true })
  }
  return { as, enter, send, pick, takeOut, undo }
}

test('mistakes are corrected one after the other, and each is asked about until it is', async () => {
  const { takeOut, undo } = await openStore(7801)
  await takeOut(80)
  setClock('2026-12-31 10:00')
  await takeOut(70)
  setClock('2027-01-02 10:00')
  await undo(80)
  await undo(70)
  const [november, december] = ['11-30', '12-31']
  expect(await takeOut(90, november)).toMatchObject({ asked: [december, november], day: november })
  expect(await takeOut(50, december)).toMatchObject({ asked: [december], day: december })
  expect(await takeOut(30)).toMatchObject({ asked: [], day: '01-02' })
})

test('what was taken back may be entered for an order, and is asked about until it is, but not where it can’t be', async () => {
  const { pick, takeOut, undo } = await openStore(7803)
  await takeOut(80)
  await takeOut(70)
  setClock('2026-12-02 10:00')
  await undo(80)
  expect(await pick('M-2', 29)).toMatchObject({ asked: [], day: '12-02' })
  expect(await pick('M-1', 30, '11-30')).toMatchObject({ asked: ['11-30'], day: '11-30' })
  await undo(70)
  expect(await takeOut(31)).toMatchObject({ asked: ['11-30'], day: '12-02' })
  expect(await takeOut(32, '11-30')).toMatchObject({ asked: ['11-30'], day: '11-30' })
})

test('whoever had made the mistake goes on with something else, and the one who took it back enters it anew', async () => {
  const { as, takeOut, undo } = await openStore(7805)
  await takeOut(80)
  setClock('2026-12-02 10:00')
  as('manager')
  await undo(80)
  as('admin')
  expect(await takeOut(30)).toMatchObject({ asked: ['11-30'], day: '12-02' })
  as('manager')
  expect(await takeOut(70, '11-30')).toMatchObject({ asked: ['11-30'], day: '11-30' })
  expect(await takeOut(31)).toMatchObject({ asked: [], day: '12-02' })
})

test('nobody is asked where the mistake was of the same day, or two days later', async () => {
  const { takeOut, undo } = await openStore(7802)
  await takeOut(80)
  await takeOut(70)
  await undo(80)
  expect(await takeOut(8)).toMatchObject({ asked: [], day: '11-30' })
  setClock('2026-12-02 10:00')
  await undo(70)
  setClock('2026-12-03 18:00')
  expect(await takeOut(6)).toMatchObject({ asked: ['11-30'], day: '12-03' })
  setClock('2026-12-04 08:00')
  expect(await takeOut(7)).toMatchObject({ asked: [], day: '12-04' })
})

test('a count that was turned down is entered anew in its month', async () => {
  const { enter, send } = await openStore(7804)
  const count = (real: number, corrects?: string) =>
    enter('/wms/count/submit', { wh: 'WH-01', by: '', lines: [{ sku: 'M-1', sys: 1000, real }] }, corrects)
  const { no } = (await count(900)).data.count
  setClock('2026-12-02 10:00')
  expect(await send('POST /wms/count/reject', { no, reason: '请重盘' })).toMatchObject({ ok: true })
  const { asked, data } = await count(950, '11-30')
  expect([asked, data.count.at]).toEqual([['11-30'], '2026-11-30'])
})
