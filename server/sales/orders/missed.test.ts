/** Goods that a stock count missed, and whose paper is entered or taken back later: all is as if it had been done in time. */
import { expect, test } from 'vitest'
import { sum } from '../../../api/money'
import type { OrderLine } from '../../../api/sales/orders/chain'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { stockAt } from '../../warehouse/stock/rows'

const app = await shareTestApp()

/** Ten shelves were made for an order, and lie in their store. */
async function openFactory(company: number) {
  // The returned `inside`, `post` and `get` work in this one company, so each call of
  // `openFactory` starts with its own order and its own stock.
  const { inside, post, get } = await openCompany(app, company)
  const token = await app.signIn('manager', company)
  /** Whoever is asked says that it is the same, or the correction. */
  async function enter(path: string, body: object) {
    const twins: Record<string, string> = {}
    // Every pass sends the whole request again with the answers gathered so far. A question that
    // comes back after it was answered would repeat for ever, so it throws, as does a refusal that
    // carries no question.
    for (;;) {
      const reply = await app.call(`POST ${path}`, { token, body: { ...body, twins } })
      // Answers the first word of the id of each question that was met on the way; an entry that
      // met none gives an empty list.
      if (reply.ok) return Object.keys(twins).map((id) => id.split(' ')[0])
      if (!reply.twin || twins[reply.twin.id]) throw new Error(`${path}: ${reply.msg}`)
      twins[reply.twin.id] = 'same'
    }
  }
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '远山', credit: 0 })
  const items = [{ product_code: 'G', product_name: '货架', unit: '件', qty: 10, price: 20 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/finish', { wo_id, good_qty: 10, bad_qty: 0 })

  const held = async () => (await inside((change) => stockAt(change, 'G', 'WH-02')))!.qty
  const goods = { sku: 'G', loc: '', rel: '' }
  const sent = { ...goods, party, whId: 'WH-02', amount: 0, carrier: '', st: '已发货', confirmed: true }
  const paper = { ...goods, kind: '出库', wh: 'WH-02', by: '' }
  // Four ways for goods to leave the store. The first three name the order; the last names only a
  // purpose, so the order's line isn't served by it.
  const roads = {
    发货: (qty: number) => enter('/so/deliver', { order_id, goods: [qty] }),
    发货单: (qtyN: number) => enter('/sales/shipment/save', { ...sent, order, qtyN, qty: `${qtyN} 件` }),
    出库单到订单: (qty: number) => enter('/wms/doc/book', { ...paper, qty, order }),
    喷漆: (qty: number) => enter('/wms/doc/book', { ...paper, qty, rel: '喷漆' }),
  }
  // The system quantity is read at the moment of the count, and the difference takes effect in a
  // second step, the approval.
  async function count(real: number) {
    const lines = [{ sku: 'G', sys: await held(), real }]
    const { no } = (await post('/wms/count/submit', { wh: 'WH-02', by: '', lines })).count
    await post('/wms/count/approve', { no })
  }
  // Takes the first paper in the list that can still be undone, so the paper to be withdrawn has
  // to stand before any other undoable one.
  async function takeBack() {
    const { id } = (await get('/wms/docs')).list.find(({ undoable }: { undoable?: string }) => undoable)
    await enter('/wms/doc/undo', { id })
  }
  async function figures() {
    const [line] = (await get(`/so/detail?id=${order_id}`)).items as [OrderLine]
    const { produced_qty, delivered_qty, lostBy = [] } = line
    // `lostBy` is absent while nothing is lost, hence the empty default; the sum is then 0.
    const lost = sum(lostBy, ({ qty }) => qty)
    return { held: await held(), produced_qty, delivered_qty, lost }
  }
  return { roads, count, takeBack, figures }
}

/**
 * Three companies for each of the four roads, 8801 to 8812, so that no run sees the stock of
 * another.
 */
let company = 8800
test.each(['发货', '发货单', '出库单到订单', '喷漆'] as const)('%s', async (road) => {
  const [inTime, late, never] = [
    await openFactory(++company),
    await openFactory(++company),
    await openFactory(++company),
  ]
  // Seven have left, and one is missing besides.
  await inTime.roads[road](7)
  // In time: 10 − 7 leaves 3 on the books, and the count finds 2, so 1 is lost. Late: the count
  // finds 2 of 10 and writes off 8, of which the paper entered afterwards has to explain 7.
  await inTime.count(2)
  await late.count(2)
  expect(await late.roads[road](7)).toEqual(['counted'])
  expect(await late.figures()).toEqual(await inTime.figures())

  // They had never left, and eight are missing.
  await never.count(2)
  for (const { takeBack, figures } of [inTime, late]) {
    await takeBack()
    expect(await figures()).toEqual(await never.figures())
  }
  await late.roads[road](7)
  await inTime.roads[road](7)
  expect(await late.figures()).toEqual(await inTime.figures())
  // The seven that went to 喷漆 serve no order, so the line counts them with the one that is
  // missing: 7 + 1 = 8. On the other roads they are delivered, and 1 remains.
  expect(await late.figures()).toMatchObject({ held: 2, lost: road === '喷漆' ? 8 : 1 })
})
