/**
 * One order in three parts at every step, over the end of a month: bought, received, paid, issued, made, delivered, billed
 * and received in money. A delivery is entered by mistake, two cabinets come back, and so do some boards.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../../../api/times'
import { shareTestApp } from '../../../testing/app'
import { on, openBooks } from '../../../testing/hand-kept'
import { material } from '../../../testing/materials'
import { SHIPMENTS } from '../records'

/**
 * Both runs of the test share this one app, so each opens its own books in it and looks up what it
 * needs by its own order, work order and customer.
 */
const app = await shareTestApp()
// The clock is moved during the test, so it is given back once both runs are over.
afterAll(() => void vi.useRealTimers())
const PICTURE = 'data:image/png;base64,AAAA'

test.each(['the chain', 'production'])(
  '%s makes an order whose books are as a hand-kept page',
  async (maker) => {
    const books = await openBooks(app, maker === 'production' ? 7308 : 7309)
    const { post, get, keep, inside } = books
    const [month, next] = books.months
    await books.voucher('1002', '4001', 50_000, '股东投入')
    // Money that comes into an account is above 0 and what leaves it is below 0, so the figures of
    // each `keep` add up to 0.
    keep(month, { 1002: 50_000, 4001: -50_000 })

    const { sku } = await post('/mat/save', material({ name: '木板', unit: '张', price: 20 }))
    // A cabinet takes 10 boards at 20 without loss, so it costs 200, and the 30 cabinets ordered
    // take just the 300 boards that are bought.
    const bill = { product_code: 'G', product_name: '柜子', sku, mat_name: '', qty: 10, loss_pct: 0 }
    await post('/cost/bom/save', bill)
    const texts = { contact: '', tel: '', addr: '', tag: '' }
    const { id: supId } = await post('/archive/add', { kind: 'supplier', name: '林场', ...texts })
    const terms = { contractNo: '', payTerm: '', terms: '', expectDate: dayText(), name: '木板', sku }
    const { no: po } = await post('/pur/po/save', { ...terms, supId, unit: '张', qty: 300, price: 20 })
    const signed = { name: '王', img: PICTURE }
    const signs = { delivery: signed, receiver: signed, reviewer: signed }
    const photos = { delivery: [PICTURE], receipt: [PICTURE] }
    const place = { date: '', whId: 'WH-01', bin: 'A', photos, signs }
    for (const ok of [120, 100, 80]) await post('/pur/po/receive', { po, ...place, counts: [{ ok, bad: 0 }] })
    const invoice = { type: '电子发票', code: '', no: '30000001', date: dayText(), amt: 6000, img: [PICTURE] }
    // One invoice over 300 × 20 = 6000 is paid in three requests, 2500 + 2000 + 1500, each
    // confirmed in full.
    for (const amt of [2500, 2000, 1500]) {
      const asked = { po, planDate: '', budgetItem: '', memo: '', invoice, amt }
      const { no } = await post('/pur/pay/request', asked)
      const proof = { date: '', way: '银行转账', serial: '', proof: [PICTURE] }
      await post('/pur/pay/confirm', { no, cash: amt, ...proof })
    }
    keep(month, { 1403: 6000, 1002: -6000 })

    const party = await books.customer('远帆')
    const items = [{ product_code: 'G', product_name: '柜子', unit: '个', qty: 30, price: 1000 }]
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
    // Both ways end with the number of a work order. The chain's own way reads it from the order
    // afterwards, and also needs its `id` to finish goods.
    async function begin() {
      if (maker === 'production') {
        const plan = { order, rt: '', qty: 30, unit: '个', machine: '', team: '', plan: '', due: '' }
        return post('/prod/wo/save', plan)
      }
      await post('/so/to-wo', { order_id })
      const [{ id, wo_no: no }] = (await get(`/so/detail?id=${order_id}`)).wos
      return { id, no }
    }
    const work = await begin()
    // The chain finishes and stores goods in one call. Production first reports them and then
    // receives them into the store, so the books must come out alike either way.
    async function finish(qty: number) {
      if (maker !== 'production') return post('/wo/finish', { wo_id: work.id, good_qty: qty, bad_qty: 0 })
      await post('/prod/wo/report', { no: work.no, qty })
      return post('/prod/wo/receive', { no: work.no, qty, wh: 'WH-02', loc: '', quality: '合格' })
    }
    const paper = { sku, wh: 'WH-01', loc: '', rel: '', by: '', order: work.no }
    const draw = (qty: number) => post('/wms/doc/book', { ...paper, kind: '出库', qty })

    const deliver = async (goods?: number[]) => (await post('/so/deliver', { order_id, goods })).amount
    const pay = (amount: number) =>
      post('/sales/payment/save', { party, amount, way: '银行转账', at: '', note: '' })
    await draw(100)
    keep(month, { 5001: 2000, 1403: -2000 })
    await finish(10)
    expect(await deliver()).toBe(10_000)
    await pay(9000)
    // Ten cabinets are billed at 10,000 and 9000 is paid, so 1000 stays owed into the next month.
    // Their cost is 10 × 200 = 2000.
    keep(month, { 1002: 9000, 1122: 1000, 6001: -10_000 })
    keep(month, { 6401: 2000, 5001: -2000 })
    await books.expectAlike()

    on(`${next}-02`)
    await draw(120)
    keep(next, { 5001: 2400, 1403: -2400 })
    await finish(12)
    // Twelve are finished but only seven are named here, so five stay in the store at 5 × 200 =
    // 1000.
    expect(await deliver([7])).toBe(7000)
    keep(next, { 1122: 7000, 6001: -7000 })
    keep(next, { 6401: 1400, 5001: -1400 })
    // The others lie in the store.
    keep(next, { 1403: 1000, 5001: -1000 })
    // The other five haven't left, and what was paid for them is for what has.
    await deliver()
    // This pays the 1000 left from last month and the 7000 for the seven.
    await pay(8000)
    // The delivery of the other five is the newest paper and so the first in the list. Once it is
    // undone, it must leave no trace in the books.
    await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
    keep(next, { 1002: 8000, 1122: -8000 })
    await books.expectAlike()

    // Two of the first come back, and needn't be paid. They cost as much as when they left.
    const [sent] = await inside((change) => SHIPMENTS.all(change, { of: order }))
    // These goods come back against the number of their shipment, which takes the place of the
    // work order's number in `paper`.
    const back = { kind: '入库', sku: sent!.sku, wh: 'WH-02', qty: 2, order: sent!.no }
    await post('/wms/doc/book', { ...paper, ...back })
    const first = (await get('/ar/list')).list.find(({ amount }: { amount: number }) => amount === 10_000)
    await post('/ar/save', {
      id: first.id,
      was: { amount: 10_000 },
      now: { amount: 8000, difference: 'returned' },
    })
    // All bills had been paid by then, so the 2000 becomes credit of the customer, which the last
    // delivery uses up.
    keep(next, { 2203: -2000, 6001: 2000 })
    keep(next, { 1403: 400, 6401: -400 })

    await draw(80)
    keep(next, { 5001: 1600, 1403: -1600 })
    for (const qty of [5, 5, 5]) await post('/wms/doc/book', { ...paper, kind: '入库', qty })
    // Of 300 boards 15 come back, so 285 × 20 = 5700 is spread over 30 cabinets: 190 each instead
    // of 200.
    keep(next, { 1403: 300, 5001: -300 })
    await finish(8)
    // Five from the store and the eight new ones leave. The two that came back stay, as their
    // price was taken off the bill.
    expect(await deliver()).toBe(13_000)
    await pay(11_000)
    keep(next, { 2203: 2000, 1002: 11_000, 6001: -13_000 })
    // The five from the store cost 1000, and the eight new ones 1600 less the 300 for the boards
    // that came back.
    keep(next, { 6401: 2300, 5001: -1300, 1403: -1000 })
    // The sheets that came back make all 30 a little cheaper, also those two.
    keep(next, { 1403: -20, 6401: 20 })
    await books.expectAlike()
    // 30,000 less the 2000 for the two cabinets is 28,000, and 9000 + 8000 + 11,000 has been paid.
    expect(await get('/sales/turnovers')).toMatchObject([{ ordered: 28_000, back: 28_000, owed: { due: 0 } }])
    expect((await get('/pur/accounts'))[0]).toMatchObject({ payable: 0 })
  },
)
