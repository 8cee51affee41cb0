import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../../api/times'
import { postVoucher, removeVoucher } from '../../finance/ledger/vouchers'
import { shareTestApp } from '../../testing/app'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { storeValue } from '../../warehouse/costs/values'
import { CHAIN_ORDERS } from './records'
import { costsOfMadeGoods } from './upgrades'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

test('what an order that had ended has cost stays as older versions had reckoned it', async () => {
  const { get, post, inside, ...books } = await openBooks(app, 7929)
  const sku = await books.stocked('钢板', 100)
  const { sku: shelf } = await post('/mat/save', material({ name: '货架', unit: '件', price: 0 }))
  const bill = { product_code: shelf, product_name: '货架', sku, mat_name: '', qty: 2, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const items = [{ product_code: shelf, product_name: '货架', unit: '件', qty: 10, price: 50 }]
  const customer_id = Number((await books.customer('远帆')).slice(2))
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/issue', { wo_id })
  await post('/wo/finish', { wo_id, good_qty: 10, bad_qty: 0, hours: 1 })
  await post('/so/deliver', { order_id })
  const [{ no: order }] = await get(`/wms/sent?sku=${shelf}`)
  const back = { kind: '入库', sku: shelf, wh: 'WH-02', qty: 4, loc: '', rel: '', by: '', order }
  await post('/wms/doc/book', back)
  const cost = async () => (await get('/prod/wo/margins')).total
  const before = await cost()
  expect(before.operations).toBe(27)

  // There, made goods lay without a cost, and their order told what had come back.
  await inside(async (change) => {
    await change.sql`update stock_docs set work = 0, cost = case when reason = 'sold' and moved > 0 then cost else 0 end
      where company = 7929 and sku = ${shelf}`
    const sold = (await CHAIN_ORDERS.all(change)).find((each) => each.order_no === order_no)!
    const lostBy = [{ no: order, at: '', qty: 4, cents: before.material * 100 * (4 / 6), work: 18 }]
    await CHAIN_ORDERS.put(change, { ...sold, items: [{ ...sold.items[0]!, lostBy }] })
  })
  await app.database.change((change) => costsOfMadeGoods({ ...change, session: { company: 7929 } }))
  expect(await cost()).toEqual(before)
})

test('what older versions had made for an order that has ended lies there without a cost, and 数据体检 says so', async () => {
  const { get, post, inside, ...books } = await openBooks(app, 7930)
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张' }))
  await books.buy(await books.supplier('北林'), sku, 100, 10, 'WH-01')
  const { sku: shelf } = await post('/mat/save', material({ name: '货架', unit: '件', price: 0 }))
  const bill = { product_code: shelf, product_name: '货架', sku, mat_name: '', qty: 2, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const items = [{ product_code: shelf, product_name: '货架', unit: '件', qty: 10, price: 0 }]
  const head = { customer_id: 0, customer_name: '', own: true, order_date: '', deliver_date: '' }
  const { id: order_id } = await post('/so/save', { ...head, items })
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/issue', { wo_id })
  await post('/wo/finish', { wo_id, good_qty: 10, bad_qty: 0 })
  const found = async () =>
    (await get('/fin/health')).items.find(({ name }: { name: string }) => name === '库存成本')!
  expect((await found()).hint).not.toContain('货架')
  await inside(async (change) => {
    await change.sql`update stock_docs set cost = 0 where company = 7930 and sku = ${shelf}`
    await storeValue(change, shelf, { qty: 10, cents: 0, last: 0, work: 0 })
    const lines = [{ code: '6401', debit: 20_000 } as const, { code: '1403', credit: 20_000 } as const]
    await postVoucher(change, { source: 'sale_cost', date: dayText(), summary: '', lines })
  })
  expect(await found()).toMatchObject({ state: 'ok', hint: expect.stringContaining('货架 在库按 0 元计') })
})

test('an order that was half delivered when the upgrade came ends as if it had begun since', async () => {
  const ends = []
  for (const company of [7931, 7932]) {
    const { get, post, inside, ...books } = await openBooks(app, company)
    const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张' }))
    await books.buy(await books.supplier('北林'), sku, 100, 10, 'WH-01')
    const { sku: shelf } = await post('/mat/save', material({ name: '货架', unit: '件', price: 0 }))
    const bill = { product_code: shelf, product_name: '货架', sku, mat_name: '', qty: 2, loss_pct: 0 }
    await post('/cost/bom/save', bill)
    const items = [{ product_code: shelf, product_name: '货架', unit: '件', qty: 20, price: 50 }]
    const customer_id = Number((await books.customer('远帆')).slice(2))
    const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id, order_no: memo } = await post('/so/save', { ...head, items })
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    await post('/wo/issue', { wo_id })
    await post('/wo/finish', { wo_id, good_qty: 15, bad_qty: 0 })
    await post('/so/deliver', { order_id, goods: [10] })
    // The older version had guessed ¥300, and its goods lay there without a cost.
    if (company === 7932)
      await inside(async (change) => {
        const { sql } = change
        const costs = await sql<{ id: number }>`select id from fin_vouchers where company = ${company}
          and (summary like '%的材料成本' or summary like '%销售发货%')`
        for (const { id } of costs) await removeVoucher(change, id)
        const lines = [
          { code: '6401', debit: 30_000, memo } as const,
          { code: '5001', credit: 30_000, memo } as const,
        ]
        await postVoucher(change, { source: 'sale_cost', date: dayText(), summary: '', lines })
        await sql`update stock_docs set cost = 0, order_no = '', priced = 'own',
            reason = case when moved > 0 then 'issue' else 'sale' end
          where company = ${company} and sku = ${shelf}`
        await storeValue(change, shelf, { qty: 5, cents: 0, last: 0, work: 0 })
        await costsOfMadeGoods({ ...change, after: () => {} })
      })
    const now = async () => {
      const { list } = await get(`/fin/trial?period=${books.months[0]}`)
      const costs = list.filter(({ code }: { code: string }) => ['1403', '5001', '6401'].includes(code))
      return costs.map(({ code, end }: { code: string; end: number }) => [code, end])
    }
    const half = await now()
    await post('/wo/finish', { wo_id, good_qty: 5, bad_qty: 0 })
    await post('/so/deliver', { order_id })
    ends.push([half, await now(), (await get('/fin/stock/gap')).gap])
  }
  expect(ends[1]).toEqual(ends[0])
  expect(ends[0]![2]).toBe(0)
})
