/*
 * Follows returned pumps that go back to their customer after repair, and checks that nobody is
 * billed twice or left unbilled. `sendPumps` opens a company with an order and a shipment, and its
 * `comeBack` books a return and has it inspected. Both the return and the paper that sends the
 * goods back cite the shipment's number, by which the server ties them together. The tests then
 * compare the order line, the receivables, the stock and the vouchers, also after papers are
 * undone in reverse order.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { instantOf } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'
import { stockAt } from '../../warehouse/stock/rows'
import { usableRowsOf } from '../../warehouse/stock/usable'

/**
 * Faking just `Date` leaves real timers running, so what waits on them in the app still goes on.
 */
const setClock = (time: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(time) })
afterAll(() => vi.useRealTimers())
const app = await shareTestApp()

/** Of an order for 100 pumps, the `first` have left. */
async function sendPumps(company: number, first: number) {
  const { post, get, inside } = await openCompany(app, company)
  const { sku } = await post('/mat/save', material({ name: '水泵', unit: '台' }))
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '泵站', credit: 0 })
  const paperOf = (kind: string, qty: number, order = '', more = {}) => {
    return { kind, sku, wh: 'WH-02', qty, loc: '', rel: '', by: '', order, ...more }
  }
  const paper = (...own: Parameters<typeof paperOf>) => post('/wms/doc/book', paperOf(...own))
  await paper('入库', 200)
  const items = [{ product_code: sku, product_name: '水泵', unit: '台', qty: 100, price: 10 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  // The amount of 0 isn't what the customer owes: 100 pumps at 10 make the bill of 1000 that the
  // last test finds.
  const goods = { sku, whId: 'WH-02', loc: '', qtyN: first, qty: `${first} 台`, amount: 0, carrier: '' }
  const { no } = await post('/sales/shipment/save', { party, order: order_no, ...goods, st: '已发货' })
  // Nothing more leaves the store here: the first test still counts 200 − `first` pumps
  // afterwards.
  await post('/so/deliver', { order_id, goods: [] })
  /** They come back, and so many are broken. */
  async function comeBack(qty: number, broken = 0) {
    await paper('入库', qty, no)
    // Takes the first inspection in the list, so the return just booked has to stand there.
    const [{ id }] = (await get('/qc/insp/list')).list
    await post('/qc/insp/submit', {
      id,
      ok_qty: `${qty - broken}`,
      ng_qty: `${broken}`,
      defect_type: '',
      note: '',
    })
  }
  return { post, get, inside, sku, order_id, no, paper, paperOf, comeBack }
}

test.each([
  ['goes on', 7981, 60],
  ['has ended', 7982, 100],
])(
  'what was repaired goes back to its customer without a bill, where the order %s',
  async (_, company, first) => {
    const { inside, post, get, sku, order_id, no, paper, comeBack } = await sendPumps(company, first)
    const held = () => inside(async (change) => (await stockAt(change, sku, 'WH-02'))!.qty)
    const bills = async () => (await get('/ar/list')).sum.amt
    // Filtered by way, so that other goods wanted of the same material don't count.
    const wanted = async () =>
      (await get(`/wms/wanted?sku=${sku}`)).filter(({ way }: { way: string }) => way === '返修')
    const line = async () => (await get(`/so/detail?id=${order_id}`)).items[0]
    // Kept to compare with once the repaired pumps are back, and again once all papers are undone.
    const before = [await line(), await bills()]

    await comeBack(20)
    expect(await wanted()).toMatchObject([{ no, whose: '泵站', qty: 20 }])
    // `sendRepaired` refuses more than what came back and was billed, here 20.
    await expect(paper('出库', 21, no)).rejects.toThrow('退回的只有 20 台')
    await paper('出库', 15, no)
    expect(await wanted()).toMatchObject([{ qty: 5 }])
    await paper('出库', 5, no)
    expect([await wanted(), [await line(), await bills()]]).toEqual([[], before])

    // The last paper was a mistake, and so was the whole return.
    const [last, other, back] = (await get('/wms/docs')).list
    // All 20 have gone back, so the shipment counts 0 as returned, and `countBack` can't take 20
    // off that.
    await expect(post('/wms/doc/undo', { id: back.id })).rejects.toThrow('已修好送回，请先撤回那次出库')
    await post('/wms/doc/undo', { id: last.id })
    // With 60 sent first, that is 200 − 60 + 20 − 15 = 145.
    expect([await wanted(), await held()]).toMatchObject([[{ no, qty: 5 }], 200 - first + 5])
    // This has to come before the return is undone: it brings the count of returned pumps up to 20
    // again.
    await post('/wms/doc/undo', { id: other.id })
    await post('/wms/doc/undo', { id: back.id })
    expect([await wanted(), await held(), [await line(), await bills()]]).toEqual([[], 200 - first, before])
  },
)

test('broken ones are repaired and go back, and good ones beside them stay free', async () => {
  const { inside, get, sku, no, paper, comeBack } = await sendPumps(7985, 100)
  await expect(paper('入库', 20, no, { wh: 'WH-05' })).rejects.toThrow('要先检验')
  await comeBack(20, 20)
  await paper('出库', 20, no, { twins: { [`kept ${sku} WH-02`]: 'same' } })
  const usable = await inside((change) => usableRowsOf(change, sku))
  // Of 100 good and 20 broken pumps, the answer above made the broken ones leave; otherwise some
  // would still be spoilt here.
  expect(usable.find(({ wh }) => wh === 'WH-02')).toMatchObject({ qty: 100, spoilt: 0 })
  // Where nothing else lies there, nobody is asked.
  await paper('出库', 100)
  await comeBack(20, 20)
  // Broken pumps lie in the store, but count as none to offer.
  expect((await get('/ai/goods')).find((each: { sku: string }) => each.sku === sku)).toMatchObject({ qty: 0 })
  expect(await paper('出库', 20, no)).toMatchObject({ qty: 0 })
})

test.each([
  ['was lowered', 7983, 20],
  ['has gone', 7984, 100],
])('a bill that %s for them is owed again since they went back', async (_, company, qty) => {
  setClock('2026-11-20 10:00')
  const { post, get, inside, no, paperOf, comeBack } = await sendPumps(company, 100)
  await comeBack(qty)
  const [{ id, amount }] = (await get('/ar/list')).list
  // A return of all 100 leaves nothing to bill, so the bill goes; for 20 pumps it falls by 20 × 10
  // to 800.
  if (qty === 100) await post('/ar/del', { id })
  else await post('/ar/save', { id, was: { amount }, now: { amount: 800, difference: 'returned' } })
  setClock('2026-12-05 10:00')
  // A session doesn't last from month to month.
  const token = await app.signIn('admin', company)
  await app.call('POST /wms/doc/book', { token, body: paperOf('出库', qty, no) })
  // `billAgain` adds 200 to the bill of 800, or raises a new one of 1000 where none is left.
  expect((await app.call('GET /ar/list', { token })).data).toMatchObject({ list: [{ amount: 1000 }] })
  const sales = await inside(
    ({ sql }) => sql<{ vdate: string }>`select vdate from fin_vouchers
      where company = ${company} and source_key like 'receivable %' order by id`,
  )
  // The sale, its reduction, and the new claim on the day the pumps went back, not in November.
  expect(sales.map(({ vdate }) => vdate)).toEqual(['2026-11-20', '2026-11-20', '2026-12-05'])
})
