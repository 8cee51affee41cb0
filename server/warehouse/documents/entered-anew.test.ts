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

/** A store of steel and aluminium, with two work orders. */
async function openStore(company: number) {
  setClock('2026-11-30 10:00')
  const { inside, dispatch } = await openPlant(app, company)
  await inside(async (change) => {
    await MATERIALS.put(change, material({ sku: 'M-2', name: '铝材', unit: 'kg', price: 20 }))
    await stockShelf(change, [{ sku: 'M-2', wh: 'WH-01', qty: 500, fresh: { name: '铝材', unit: 'kg' } }])
  })
  const orders = [await dispatch('货架', 100, '裁切'), await dispatch('货柜', 100, '裁切')] as const
  // A session doesn't last from month to month.
  const send = async (key: string, body?: object) =>
    app.call(key, { token: await app.signIn('admin', company), body })
  const papers = async () => (await send('GET /wms/docs')).data.list

  /** Answers the days about which its user was asked, and the day on which it counts. `corrects` is the one that they mean. */
  async function enter(path: string, body: object, corrects?: string) {
    const [twins, asked]: [TwinAnswers, string[]] = [{}, []]
    for (;;) {
      const reply = await send(`POST ${path}`, { ...body, twins })
      if (reply.ok) return { asked, day: (await papers())[0]?.at.slice(5, 10), data: reply.data }
      if (!reply.twin) throw new Error(reply.msg)
      const day = /\d\d-\d\d(?= )/.exec(reply.msg!)![0]
      asked.push(day)
      twins[reply.twin.id] = day === corrects ? 'same' : 'other'
    }
  }
  const takeOut = (qty: number, corrects?: string, sku = 'M-1') =>
    enter('/wms/doc/book', { kind: '出库', sku, wh: 'WH-01', loc: '', rel: '', by: '', qty }, corrects)
  const pick = (at: 0 | 1, sku: string, qty: number) =>
    enter('/prod/wo/pick', { no: orders[at], sku, wh: 'WH-01', qty, by: '' })
  async function undo(qty: number) {
    const { id } = (await papers()).find((each: any) => each.qty === qty && each.undoable)
    expect(await send('POST /wms/doc/undo', { id })).toMatchObject({ ok: true })
  }
  return { enter, pick, takeOut, undo }
}

test('two mistakes of two months are corrected once each', async () => {
  const { takeOut, undo } = await openStore(7801)
  await takeOut(80)
  setClock('2026-12-31 10:00')
  await takeOut(70)
  setClock('2027-01-02 10:00')
  await undo(80)
  await undo(70)
  const [november, december] = ['11-30', '12-31']
  expect(await takeOut(90, december)).toMatchObject({ asked: [november, december], day: december })
  expect(await takeOut(90, november)).toMatchObject({ asked: [november], day: november })
  expect(await takeOut(90)).toMatchObject({ asked: [], day: '01-02' })
})

test('what was one entry may have been two', async () => {
  const { takeOut, undo } = await openStore(7802)
  await takeOut(80)
  setClock('2026-12-02 10:00')
  await undo(80)
  const day = '11-30'
  expect(await takeOut(50, day)).toMatchObject({ asked: [day], day })
  expect(await takeOut(30, day)).toMatchObject({ asked: [day], day })
  expect(await takeOut(30)).toMatchObject({ asked: [], day: '12-02' })
})

test('what was entered anew in its own month is settled, so nobody is asked in the next one', async () => {
  const { pick, takeOut, undo } = await openStore(7805)
  await takeOut(80)
  await undo(80)
  expect(await takeOut(8)).toMatchObject({ asked: [], day: '11-30' })
  await pick(0, 'M-1', 70)
  await undo(70)
  await pick(0, 'M-1', 7)
  setClock('2026-12-02 10:00')
  for (const qty of [10, 20, 30]) expect(await takeOut(qty)).toMatchObject({ asked: [], day: '12-02' })
  expect((await pick(0, 'M-1', 60)).asked).toEqual([])
})

test('nobody is asked about what has nothing in common with the mistake', async () => {
  const { pick, takeOut, undo } = await openStore(7803)
  await pick(0, 'M-1', 80)
  await takeOut(40)
  setClock('2026-12-02 10:00')
  await undo(40)
  await undo(80)
  expect((await takeOut(30, undefined, 'M-2')).asked).toEqual([])
  expect((await pick(1, 'M-2', 35)).asked).toEqual([])
  // An hour later, the same steel for another order is something new.
  setClock('2026-12-02 11:00')
  expect((await pick(1, 'M-1', 30)).asked).toEqual([])
  expect((await pick(1, 'M-1', 80)).asked).toEqual(['11-30'])
})

test('a count that turns out wrong is corrected by another one, in the month of the first', async () => {
  const { enter } = await openStore(7804)
  async function count(sys: number, real: number, corrects?: string) {
    const found = { wh: 'WH-01', by: '', lines: [{ sku: 'M-1', sys, real }] }
    const { asked, data } = await enter('/wms/count/submit', found, corrects)
    await enter('/wms/count/approve', { no: data.count.no })
    return { asked, day: data.count.at.slice(5) }
  }
  const day = '11-30'
  expect(await count(1000, 900)).toEqual({ asked: [], day })
  setClock('2026-12-02 10:00')
  expect(await count(900, 950, day)).toEqual({ asked: [day], day })
})
