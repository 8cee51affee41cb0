import { expect, test } from 'vitest'
import { dayText, thisMonth } from '../../../api/times'
import type { Customer } from '../../../api/sales/customers/parties'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { PICKS } from '../../production/orders/records'
import { material } from '../../testing/materials'
import { CUSTOMERS } from '../customers/parties'
import { CHAIN_WORK, PAYMENTS } from './records'
import { storeOrder } from './chain-store'
import { ORDERS } from './orders'
import { linkBills, picksOfChainWork, unearned } from './upgrades'

test('bills and advances from before their customer had a record are the customer’s, and settle each other', async () => {
  const app = await shareTestApp()
  const { inside, get } = await openCompany(app, 960)
  const customer = { id: 'C-1', name: '远山', amt: 900, back: 900, realDue: 0 } as Customer
  await inside(async (change) => {
    for (const [id, name] of Object.entries({ 'C-1': '远山', 'C-2': '近水', 'C-3': '近水' }))
      await CUSTOMERS.put(change, { ...customer, id, name })
    for (const [id, name, received] of [
      [1, '远山', 100],
      [2, '近水', 0],
    ] as const)
      // prettier-ignore
      await change.sql`insert into receivables (company, id, party, customer, amount, received, receipted, order_no,
          invoice_no, bill_date, due_date)
        values (960, ${id}, '', ${name}, 80000, ${received * 100}, 0, '', '', ${dayText()}, ${dayText()})`
    const payment = { party: '', cus: '远山', at: dayText(), amount: 500, way: '现金', note: '', by: '' }
    await PAYMENTS.put(change, { ...payment, no: 'R-1', advance: 500 } as never)
  })
  await app.database.change((change) => linkBills({ ...change, session: { company: 960 } }))
  await inside(async (change) => {
    expect(await CUSTOMERS.get(change, 'C-1')).toMatchObject({ back: 1500, realDue: 200 })
    expect(await CUSTOMERS.get(change, 'C-2')).toMatchObject({ back: 900, realDue: 0 })
    expect(await PAYMENTS.get(change, 'R-1')).toMatchObject({ party: 'C-1', advance: 0 })
  })
  const { list, balanced } = await get(`/fin/trial?period=${thisMonth()}`)
  expect([balanced, list.map(({ code, end }: any) => `${code} ${end}`)]).toEqual([
    true,
    ['1122 -500', '2203 -500'],
  ])
})

test('an order whose goods came back earns what is left, and so does its customer', async () => {
  const app = await shareTestApp()
  const { inside } = await openCompany(app, 961)
  const line = { product_code: '', unit: '件', price: 10, produced_qty: 0, delivered_qty: 0 }
  const items = [
    { ...line, product_name: '柜', qty: 60, amount: 600 },
    { ...line, product_name: '桌', qty: 40, amount: 400 },
  ]
  const order = { id: 1, order_no: 'SO-1', party: 'C-1', customer_name: '', od: dayText(), dd: '' }
  const row = await inside(async (change) => {
    await CUSTOMERS.put(change, { id: 'C-1', name: '远山', amt: 1500 } as Customer)
    await storeOrder(change, { ...order, amount: 1000, status: 3, items, credited: 250 })
    const row = (await ORDERS.get(change, 'SO-1'))!
    const before = row.sold!.map((sold, at) => ({ ...sold, amount: items[at]!.amount }))
    await ORDERS.put(change, { ...row, amount: 1000, sold: before })
    return row
  })
  await app.database.change((change) => unearned({ ...change, session: { company: 961 } }))
  await inside(async (change) => {
    expect(await ORDERS.get(change, 'SO-1')).toMatchObject({ amount: row.amount, sold: row.sold })
    expect(row).toMatchObject({ amount: 750, sold: [{ amount: 450 }, { amount: 300 }] })
    expect(await CUSTOMERS.get(change, 'C-1')).toMatchObject({ amt: 1250 })
  })
})

test.each([
  [962, 300],
  [963, 180],
])('what the chain issued is an older pick, taken back only whole', async (company, kept) => {
  const app = await shareTestApp()
  const { inside, post, get } = await openCompany(app, company)
  const { sku } = await post('/mat/save', material({ name: '鲜奶', unit: 'kg', price: 10 }))
  const paper = { sku, wh: 'WH-01', loc: '', by: '' }
  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 500, rel: '' })
  const bill = { product_code: 'SN', product_name: '酸奶', sku, mat_name: '', qty: 5, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const items = [{ product_code: '', product_name: '酸奶', unit: '盒', qty: 60, price: 8 }]
  const head = { customer_id: 0, customer_name: '晨光', order_date: '', deliver_date: '' }
  const { id: order_id } = await post('/so/save', { ...head, items })
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/issue', { wo_id })
  const picked = () => inside((change) => PICKS.all(change))
  const [pick] = await picked()

  await inside(async (change) => {
    const { sql } = change
    const work = (await CHAIN_WORK.get(change, wo_id))!
    const mats = work.mats.map((mat) => ({ ...mat, mat_name: '鲜奶', issued_qty: kept }))
    await CHAIN_WORK.put(change, { ...work, mats, matCosts: [3000] } as never)
    await PICKS.remove(change, pick!.no)
    await sql`update stock_docs set no = 'W-77', undo = ${`issue ${wo_id}`} where company = ${company} and kind = '出库'`
    await PICKS.put(change, { ...pick!, no: 'PL-9', wo: 'WO-1' })
  })
  await app.database.change((change) => picksOfChainWork({ ...change, session: { company } }))
  const { items: goods, costs, wo } = pick!
  expect(await picked()).toMatchObject([
    { no: 'W-77', wo, items: [{ ...goods[0], qty: kept }], costs },
    { no: 'PL-9' },
  ])
  const issued = async () => (await get(`/wo/detail?id=${wo_id}`)).mats[0].issued_qty
  expect(await issued()).toBe(kept)
  const undone = post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  if (kept < 300) return expect(undone).rejects.toThrow('不能撤回')
  await undone
  expect([await issued(), (await picked()).length]).toEqual([0, 1])
})
