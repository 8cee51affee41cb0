/** Ten orders that share their materials, made in the chain and by production, by several people at once. */
import { expect, test } from 'vitest'
import type { Api, DataOf } from '../../../api/contract'
import { REASONS } from '../../../api/purchasing/orders/rules'
import { sum } from '../../../api/money'
import { findCaller } from '../../base/caller'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { material } from '../../testing/materials'
import { PURCHASES } from '../../purchasing/orders/orders'
import { stockShelf } from '../../testing/shelf'

const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
const session = (await findCaller(app.database.sql, `Bearer ${token}`))!

/**
 * Hands back the reply whether the call succeeded or not, for calls that may be refused. The cast
 * gives any key the type of one route, so the compiler checks neither the key nor the body here.
 */
const attempt = (key: string, body?: unknown) => app.call(key as 'GET /so/list', { token, body })
/**
 * Throws on a refusal, with the route and the server's message, so a run of steps stops at the one
 * that failed. The query stays apart from the key, which must be a bare route to give the reply
 * its type.
 */
async function send<Key extends keyof Api>(key: Key, body?: unknown, query = '') {
  const reply = await attempt(key + query, body)
  if (!reply.ok) throw new Error(`${key}: ${reply.msg}`)
  return reply.data as DataOf<Key>
}

const QTY = 100
/** What one product needs, by the material's code. */
const bills: Record<string, Record<string, number>> = { X: {}, Y: {}, Z: {} }

/**
 * Runs the material plan anew. A refused plan counts as no shortage, with 0 as its plan_id.
 */
async function shortage() {
  const { ok, data } = await attempt('POST /mrp/from-so', {})
  const plan = data as unknown as DataOf<'POST /mrp/from-so'>
  return { plan_id: ok ? plan.plan_id : 0, short: ok ? plan.rows.filter((row) => row.suggest_qty > 0) : [] }
}

/** Three people press the button at once. Whatever has been ordered is approved, and comes in. */
async function buyWhatIsShort() {
  const { plan_id } = await shortage()
  // The three post the same plan_id, so a double purchase would show up as stock left over at the
  // end of the test. The replies are ignored, because some of the three may be refused.
  await Promise.all([1, 2, 3].map(() => attempt('POST /mrp/to-po', { plan_id })))
  for (const { iid, oid, st, got, qty } of await PURCHASES.all({ sql: app.database.sql, session })) {
    // The list still holds the purchases of earlier rounds. Without this check, the second round
    // would book their goods in again.
    if (got) continue
    // The status was read before the loop, so a second line of the same order asks for approval
    // once more. With send, a refusal of that would end the test.
    if (st === '待审批') await attempt('POST /pur/order/status', { id: oid, status: 1 })
    const arrival = { iid, got: 0, total: qty, good: qty, why: REASONS[0], wh: 'WH-01', loc: '' }
    await send('POST /pur/receipt/create', arrival)
  }
}

const firstWork = async (order_id: number, place = 0) =>
  (await send('GET /so/detail', undefined, `?id=${order_id}`)).wos[place]!.id

async function makeInChain(order_id: number, good_qty = QTY, bad_qty = 0, place = 0) {
  await send('POST /so/to-wo', { order_id })
  const wo_id = await firstWork(order_id, place)
  await send('POST /wo/issue', { wo_id })
  await send('POST /wo/finish', { wo_id, good_qty, bad_qty })
}

async function makeByProduction(order: string, product: string) {
  const dispatch = { order, qty: QTY, unit: '本', machine: '', team: '', plan: '', due: '' }
  const { no } = await send('POST /prod/wo/save', dispatch)
  // Picking in two parts leaves the work order half supplied while others are running. For X these
  // are 30 and 70 of steel, then 120 and 280 screws, and after each pick the plan must find
  // nothing short.
  for (const [sku, each] of Object.entries(bills[product]!))
    for (const part of [0.3, 0.7]) {
      await send('POST /prod/wo/pick', { no, sku, wh: 'WH-01', qty: QTY * each * part, by: '' })
      expect((await shortage()).short).toEqual([])
    }
  await send('POST /prod/wo/report', { no, qty: QTY })
  await send('POST /prod/wo/receive', { no, qty: QTY, wh: 'WH-02', loc: '', quality: '合格' })
}

test('nothing is bought twice or too little, every order is closed, and all screens name the same debts', async () => {
  const newMaterial = async (name: string) =>
    (await send('POST /mat/save', material({ name, cat: '板材', unit: '张' }))).sku
  const [steel, screws] = [await newMaterial('钢板'), await newMaterial('螺丝')]
  Object.assign(bills, {
    X: { [steel]: 1, [screws]: 4 },
    Y: { [steel]: 0.5 },
    Z: { [steel]: 2, [screws]: 10 },
  })
  for (const [product_code, needs] of Object.entries(bills))
    for (const [sku, qty] of Object.entries(needs)) {
      const line = { product_code, product_name: product_code, sku, mat_name: '', qty, loss_pct: 0 }
      await send('POST /cost/bom/save', line)
    }
  for (const name of ['甲', '乙', '丙']) await send('POST /crm/customer/save', { name })
  const deposit = { party: 'C-001', amount: 700, way: '现金', at: '', note: '' }
  await send('POST /sales/payment/save', deposit)
  const fresh = { name: 'Y', unit: '本', cat: '成品' }
  await app.database.change(({ sql }) =>
    stockShelf({ sql, session }, [{ sku: 'Y', wh: 'WH-02', qty: QTY, fresh }]),
  )

  const orders: { id: number; order_no: string; product: string }[] = []
  // Taking Y, X and Z in turn gives four orders of Y and three each of X and Z. The customer
  // follows the same remainder, so customer 1 orders Y, 2 orders X and 3 orders Z, for 1,000 an
  // order.
  for (let count = 0; count < 10; count++) {
    const product = 'YXZ'[count % 3]!
    const item = { product_code: product, product_name: '', unit: '本', qty: QTY, price: 10 }
    const head = { customer_id: (count % 3) + 1, customer_name: '', order_date: '', deliver_date: '' }
    orders.push({ ...(await send('POST /so/save', { ...head, items: [item] })), product })
  }
  const [stocked, scrapped, ...others] = orders as [(typeof orders)[0], (typeof orders)[0], ...typeof orders]
  const goods = { sku: 'Y', whId: 'WH-02', loc: '', carrier: '', st: '已发货', qtyN: QTY, qty: '100 本' }
  const shipment = { ...goods, party: 'C-001', order: stocked.order_no, amount: 1000, confirmed: true }
  // Leaves from the shelf before the plan runs, so the first order needs no material. The other
  // nine use 300 + 150 + 600 = 1,050 steel and 1,200 + 3,000 = 4,200 screws.
  await send('POST /sales/shipment/save', shipment)

  await buyWhatIsShort()
  await Promise.all([
    makeInChain(scrapped.id, 93),
    ...others.map(({ id, order_no, product }, count) =>
      count % 2 ? makeInChain(id) : makeByProduction(order_no, product),
    ),
  ])
  // Seven of a hundred are spoilt, and made once more.
  await send('POST /wo/finish', { wo_id: await firstWork(scrapped.id), good_qty: 0, bad_qty: 7 })
  // Seven more of X take 7 steel and 7 × 4 = 28 screws. A third row would fail the match too,
  // since arrays must agree in length.
  expect((await shortage()).short).toMatchObject([{ suggest_qty: 7 }, { suggest_qty: 28 }])
  await buyWhatIsShort()
  await makeInChain(scrapped.id, 7, 0, 1)

  for (const { id } of orders) await send('POST /so/deliver', { order_id: id })
  expect((await send('GET /so/list')).list.map(({ status }) => status)).toEqual(Array(10).fill(3))
  // Empty shelves show that no more was bought or made than the ten orders used.
  expect((await send('GET /stock/list')).list.filter(({ qty }) => qty)).toEqual([])

  // Customer 1 owes 4 × 1,000 less the deposit of 700, and the other two owe 3 × 1,000.
  const due = [3300, 3000, 3000]
  expect((await send('GET /sales/accounts')).map((account) => account.due)).toEqual(due)
  expect((await send('GET /sales/turnovers')).map(({ owed }) => owed?.due)).toEqual(due)
  expect((await send('GET /crm/customer/list')).list.map(({ used }) => used)).toEqual(due.toReversed())
  expect((await send('GET /ar/list')).sum.bal).toBe(sum(due, Number))
  const { state } = (await send('GET /fin/health')).items.find(({ name }) => name === '应收账款')!
  expect(state).toBe('ok')
})
