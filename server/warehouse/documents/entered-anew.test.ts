/** What was taken back and is entered anew: which mistake of an earlier month its user is asked about. */
import { afterAll, expect, test, vi } from 'vitest'
import type { TwinAnswers } from '../../../api/same-event'
import { DAY, dayText, instantOf, isWorkDay } from '../../../api/times'
import { PAYMENTS } from '../../sales/orders/records'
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
  let role: 'admin' | 'manager' = 'admin'
  const as = (next: typeof role) => void (role = next)
  // A session doesn't last from month to month.
  const tokens = new Map<string, string>()
  async function send(key: string, body?: object) {
    const who = `${role} ${dayText()}`
    if (!tokens.has(who)) tokens.set(who, await app.signIn(role, company))
    return app.call(key, { token: tokens.get(who), body })
  }
  const papers = async () => (await send('GET /wms/docs')).data.list

  /**
   * Answers the days about which its user was asked, and the day on which it counts. `corrects` is the one that they mean, and what was wrong
   * on the day `never` isn't entered anew.
   */
  async function enter(path: string, body: Record<string, unknown>, corrects?: string, never?: string) {
    const [twins, asked]: [TwinAnswers, string[]] = [{}, []]
    for (;;) {
      const reply = await send(`POST ${path}`, { ...body, twins })
      if (reply.data?.question) return enter(path, { ...body, confirmed: true }, corrects, never)
      const own = (await papers()).find(({ qty }: any) => qty === body.qty)
      if (reply.ok) return { asked, day: own?.at.slice(5, 10), data: reply.data }
      if (!reply.twin) throw new Error(reply.msg)
      const day = /\d\d-\d\d(?= )/.exec(reply.msg!)![0]
      asked.push(day)
      twins[reply.twin.id] = day === never ? 'never' : day === corrects ? 'same' : 'other'
    }
  }
  const takeOut = (qty: number, corrects?: string, never?: string) => {
    const paper = { kind: '出库', sku: 'M-1', wh: 'WH-01', loc: '', rel: '', by: '', qty }
    return enter('/wms/doc/book', paper, corrects, never)
  }
  const pick = (sku: string, qty: number, corrects?: string) =>
    enter('/prod/wo/pick', { no: order, sku, wh: 'WH-01', qty, by: '' }, corrects)
  async function undo(qty: number) {
    const { id } = (await papers()).find((each: any) => each.qty === qty && each.undoable)
    expect(await send('POST /wms/doc/undo', { id })).toMatchObject({ ok: true })
  }
  return { as, dispatch, enter, inside, send, pick, takeOut, undo }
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
  expect(await pick('M-1', 80, '11-30')).toMatchObject({ asked: ['11-30'], day: '11-30' })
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

test.each([
  ['a weekend', 7806, '2026-12-07', '2026-12-08'],
  ['a holiday', 7811, '2026-12-16', '2026-12-17'],
])('what is taken back before %s is entered anew after it', async (_, company, next, after) => {
  const { takeOut, undo } = await openStore(company)
  await takeOut(80)
  setClock('2026-12-04 17:00')
  await undo(80)
  setClock(`${next} 18:00`)
  expect(await takeOut(6)).toMatchObject({ asked: ['11-30'], day: next.slice(5) })
  setClock(`${after} 08:00`)
  expect(await takeOut(7)).toMatchObject({ asked: [], day: after.slice(5) })
})

test('one answer says that nothing is entered anew, also of what corrects something else', async () => {
  const { as, takeOut, undo } = await openStore(7807)
  await takeOut(80)
  setClock('2026-12-01 10:00')
  await takeOut(70)
  setClock('2026-12-02 10:00')
  await undo(80)
  await undo(70)
  const [november, december] = ['11-30', '12-01']
  expect(await takeOut(85, november, december)).toMatchObject({ asked: [december, november], day: november })
  as('manager')
  expect(await takeOut(7)).toMatchObject({ asked: [], day: '12-02' })
})

test('one paper is entered anew in parts', async () => {
  const { as, takeOut, undo } = await openStore(7808)
  await takeOut(80)
  setClock('2026-12-02 10:00')
  await undo(80)
  expect(await takeOut(50, '11-30')).toMatchObject({ asked: ['11-30'], day: '11-30' })
  as('manager')
  expect(await takeOut(31)).toMatchObject({ asked: [], day: '12-02' })
  expect(await takeOut(12, '11-30')).toMatchObject({ asked: ['11-30'], day: '11-30' })
  expect(await takeOut(18, '11-30')).toMatchObject({ asked: ['11-30'], day: '11-30' })
  expect(await takeOut(5)).toMatchObject({ asked: [], day: '12-02' })
})

test('other material than was typed is entered anew in parts, too', async () => {
  const { pick, undo } = await openStore(7812)
  await pick('M-1', 80)
  setClock('2026-12-02 10:00')
  await undo(80)
  expect(await pick('M-2', 50, '11-30')).toMatchObject({ asked: ['11-30'], day: '11-30' })
  expect(await pick('M-1', 20)).toMatchObject({ asked: [], day: '12-02' })
  expect(await pick('M-2', 30, '11-30')).toMatchObject({ asked: ['11-30'], day: '11-30' })
  expect(await pick('M-2', 10)).toMatchObject({ asked: [], day: '12-02' })
})

test('a payment is asked about where its customer or its amount is entered, and counts in its month also after another question', async () => {
  const { as, enter, inside, send } = await openStore(7809)
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const parties: string[] = []
  for (const n of ['远山', '江南', '北林'])
    parties.push((await send('POST /bizdata/customer/save', { ...untyped, n })).data.id)
  const bill = { customer: '江南', amount: 100, received: 0, order_no: '', invoice_no: '', due_date: '' }
  await send('POST /ar/save', { ...bill, bill_date: '2026-11-30' })
  const pay = (at: number, amount: number, corrects?: string) => {
    const payment = { party: parties[at], amount, way: '现金', at: dayText(), note: '' }
    return enter('/sales/payment/save', { ...payment, seen: { back: 0 } }, corrects)
  }
  const { no } = (await pay(0, 300)).data
  setClock('2026-12-02 10:00')
  expect(await send('POST /sales/payment/undo', { no })).toMatchObject({ ok: true })
  as('manager')
  expect((await pay(2, 70)).asked).toEqual([])
  expect((await pay(1, 300, '11-30')).asked).toEqual(['11-30'])
  const days = (await inside((change) => PAYMENTS.all(change))).map(({ amount, at }) => [amount, at.slice(5)])
  expect(days).toEqual([
    [70, '12-02'],
    [300, '11-30'],
  ])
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

// Whom the rule asks doesn't depend on the engine.
test.runIf(process.env.ENGINE !== 'postgres')(
  'a store that hands out 30 things a day, and errs twice a week, asks in vain at most once a week',
  async () => {
    const { dispatch, enter, inside, undo } = await openStore(7810)
    let last = 4711
    const below = (most: number) => (last = (last * 48_271) % 2_147_483_647) % most
    await inside(async (change) => {
      for (let at = 0; at < 60; at++) {
        const [sku, name] = [`G-${at}`, `零件${at}`]
        await MATERIALS.put(change, material({ sku, name, unit: '件', price: 20 }))
        await stockShelf(change, [{ sku, wh: 'WH-01', qty: 1e6, fresh: { name, unit: '件' } }])
      }
    })
    const orders: string[] = []
    for (let at = 0; at < 12; at++) orders.push(await dispatch(`产品${at}`, 100, '裁切'))
    let [qty, inVain, missed] = [1000, 0, 0]
    // No quantity comes twice.
    const nextQty = () => (qty = (qty * 48) % 5003)
    const handOut = (sku: string, order: string, ...answers: [corrects?: string, never?: string]) => {
      const paper = { sku, wh: 'WH-01', by: '', qty: nextQty() }
      return order
        ? enter('/prod/wo/pick', { ...paper, no: order }, ...answers)
        : enter('/wms/doc/book', { ...paper, kind: '出库', loc: '', rel: '' }, ...answers)
    }
    const WEEKS = 3
    for (let day = 0; day < 7 * WEEKS; day++) {
      const time = instantOf('2026-12-07 08:00') + day * DAY
      if (!isWorkDay(dayText(0, time))) continue
      const goods = () => [`G-${Math.min(below(60), below(60))}`, below(3) ? orders[below(12)]! : ''] as const
      vi.setSystemTime(time)
      const wrong = goods()
      await handOut(...wrong)
      // Two are noticed on the next morning. One is entered anew an hour later, and nothing follows the other.
      const isEnteredAnew = day % 7 === 1
      if (isEnteredAnew || day % 7 === 3) {
        vi.setSystemTime(time + DAY)
        await undo(qty)
      }
      const then = dayText(0, time).slice(5)
      for (let at = 0; at < 30; at++) {
        if (isEnteredAnew && at === 4) missed += Number(!(await handOut(...wrong, then)).asked.length)
        const isAwaited = isEnteredAnew && at < 4
        inVain += (await handOut(...goods(), undefined, isAwaited ? undefined : then)).asked.length
      }
    }
    expect(missed).toBe(0)
    expect(inVain).toBeLessThanOrEqual(WEEKS)
  },
)
