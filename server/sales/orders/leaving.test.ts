/** Goods that leave the finished-goods stores: for an order, beside one, and from one store to another. */
import { expect, test } from 'vitest'
import { sum } from '../../../api/money'
import { dayText } from '../../../api/times'
import { offersFrom } from '../../../api/sales/orders/goods'
import { OUTSIDE } from '../../../api/warehouse/wanted'
import { removeVoucher } from '../../finance/ledger/vouchers'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'
import { storeValue, valueOf } from '../../warehouse/costs/values'
import { stockAt } from '../../warehouse/stock/rows'
import { CHAIN_WORK } from './records'
import { costsOfMadeGoods } from './upgrades'

const app = await shareTestApp()

async function openDairy(id: number) {
  const company = await openCompany(app, id)
  const { inside, post, get } = company
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '晨光超市', credit: 0 })
  const shelve = (sku: string, name: string, qty: number, wh = 'WH-02') =>
    inside((change) => stockShelf(change, [{ sku, wh, qty, fresh: { name, unit: '盒', cat: '成品' } }]))
  const sell = (product_name: string, qty: number) => {
    const items = [{ product_code: '', product_name, unit: '盒', qty, price: 8 }]
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    return post('/so/save', { ...head, items })
  }
  const ship = (sku: string, qtyN: number, order = '') => {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 盒`, amount: qtyN * 30 }
    return post('/sales/shipment/save', { party, order, ...goods, carrier: '', st: '已发货' }, 'manager')
  }
  const lineOf = async (order: number) => (await get(`/so/detail?id=${order}`)).items[0]
  const bills = async () => (await get('/ar/list')).list.map(({ amount }: { amount: number }) => amount)
  const shipments = async () => (await get('/lists/window?list=shipments')).rows
  return { ...company, party, shelve, sell, ship, lineOf, bills, shipments }
}

/** So much milk at ¥10 a kilogram is there, and a cup takes `each` of it. Answers the fields of a paper by hand. */
async function stockMilk(post: Awaited<ReturnType<typeof openDairy>>['post'], qty: number, each: number) {
  const { sku } = await post('/mat/save', material({ name: '鲜奶', unit: 'kg', price: 10 }))
  const paper = { wh: 'WH-01', loc: '', rel: '', by: '' }
  await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty })
  const bill = { product_code: 'SN', product_name: '酸奶', sku, mat_name: '', qty: each, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  return paper
}

test('what an order wants from the store is offered in the store’s unit, less what was made for others', async () => {
  const { inside, post, get, party } = await openDairy(7109)
  const fresh = { name: '奶粉', unit: 'kg', cat: '成品' }
  await inside((change) => stockShelf(change, [{ sku: 'P', wh: 'WH-02', qty: 100, fresh }]))
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  async function order(qty: number) {
    const item = { product_code: 'P', product_name: '奶粉', unit: '斤', qty, price: 10 }
    return (await post('/so/save', { ...head, items: [item] })).id as number
  }
  const offers = async (id: number) => offersFrom(await get(`/so/detail?id=${id}`))
  const first = await order(50)
  expect(await offers(first)).toMatchObject([{ qty: 25, text: '成品仓有 奶粉 100 kg', amount: 500 }])
  await post('/so/to-wo', { order_id: first })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${first}`)).wos
  await post('/wo/finish', { wo_id, good_qty: 50, bad_qty: 0 })
  expect(await offers(await order(300))).toMatchObject([
    { qty: 100, amount: 2000 },
    { qty: 25, of: expect.any(String) },
  ])
})

test('goods that travel beside an order are not billed as the order’s, and whoever bills hears of them', async () => {
  const { inside, post, get, party, shelve, sell, ship, lineOf, bills, shipments } = await openDairy(7101)
  await shelve('Y', '酸奶', 70)
  await shelve('B', '黄油', 10)
  const { id: order_id, order_no } = await sell('酸奶', 50)
  expect(await get(`/sales/customer-orders?id=${party}`)).toMatchObject([
    { goods: ['Y', '酸奶', '成品·酸奶'] },
  ])

  await ship('B', 10, order_no)
  expect(await lineOf(order_id)).toMatchObject({ delivered_qty: 0 })
  expect(await shipments()).toMatchObject([{ order: '', item: '黄油' }])
  await ship('Y', 50, order_no)
  expect(await lineOf(order_id)).toMatchObject({ delivered_qty: 50 })
  await post('/so/deliver', { order_id })
  expect(await bills()).toEqual([400])

  // The order is settled: what is sent for it now is billed by itself too.
  await ship('Y', 20, order_no)
  const told = () =>
    inside(
      ({ sql }) => sql<{ content: string; is_read: number }>`
        select content, is_read from notices where company = 7101 and title = '📦 已发货，请登记应收' order by id`,
    )
  expect(await told()).toMatchObject([
    { content: '晨光超市 黄油 10 盒 ¥300', is_read: 0 },
    { content: `晨光超市 酸奶 比订单 ${order_no} 多发 20，订单不含这部分` },
  ])
  // The receivables name both until they are billed.
  const goods = await get('/fin/unbilled')
  expect(goods).toMatchObject([
    { party, item: '黄油', amount: 300 },
    { party, item: '酸奶', amount: 160 },
  ])
  const bill = { received: '', order_no: '', invoice_no: '', bill_date: dayText(), due_date: '' }
  const sent = goods.map(({ no }: { no: string }) => no)
  await post('/ar/save', { id: 0, customer: '晨光超市', amount: 460, ...bill, sent })
  expect(await get('/fin/unbilled')).toEqual([])
  expect(await told()).toMatchObject([{ is_read: 1 }, { is_read: 1 }])
})

test('what is shipped for a product in two lines of an order serves both, is billed at their prices, and can be taken back', async () => {
  const { post, get, party, shelve, ship, bills, shipments } = await openDairy(7110)
  await shelve('Y', '酸奶', 30)
  const line = { product_code: 'Y', product_name: '酸奶', unit: '盒' }
  const items = [
    { ...line, qty: 10, price: 8 },
    { ...line, qty: 20, price: 5 },
  ]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...head, items })
  const detail = () => get(`/so/detail?id=${order_id}`)
  const wanted = () => get('/wms/wanted?sku=Y')
  await ship('Y', 25, order_no)
  expect(await shipments()).toMatchObject([{ qtyN: 15 }, { qtyN: 10 }])
  expect(await wanted()).toMatchObject([{ no: order_no, qty: 5 }])
  await post('/wms/doc/undo', { id: (await get('/wms/docs')).list[0].id })
  expect(await wanted()).toMatchObject([{ no: order_no, qty: 30 }])
  const paper = { kind: '出库', sku: 'Y', wh: 'WH-02', loc: '', rel: '', by: '', order: order_no }
  await post('/wms/doc/book', { ...paper, qty: 30 })
  expect((await detail()).items).toMatchObject([{ delivered_qty: 10 }, { delivered_qty: 20 }])
  await post('/so/deliver', { order_id, goods: [] })
  expect([await bills(), (await detail()).order.status]).toEqual([[180], 3])
})

test('a shipment that named no order gives way to the order’s own, also in the list', async () => {
  const { inside, post, get, shelve, sell, ship, shipments } = await openDairy(7106)
  await shelve('Y', '酸奶', 70)
  const { id: order_id, order_no } = await sell('酸奶', 50)
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/finish', { wo_id, good_qty: 50, bad_qty: 0 })
  await ship('Y', 50)
  const [moved] = await inside(
    ({ sql }) => sql<{ booking: number }>`
      select booking from stock_docs where company = 7106 and kind = '出库' and qty = 50`,
  )
  await post('/so/deliver', { order_id, twins: { [`stock ${moved!.booking}`]: 'same' } })
  expect(await shipments()).toMatchObject([{ order: order_no, qtyN: 50 }])
  expect((await inside((change) => stockAt(change, 'Y', 'WH-02')))!.qty).toBe(70)
})

test('what is between two warehouses is waited for, and each store that served an order has its own shipment', async () => {
  const { inside, post, get, shelve, sell, lineOf, bills, shipments } = await openDairy(7102)
  const { id: second } = await post('/wms/warehouse/save', newStore('二号成品仓', '成品'))
  await shelve('Y', '酸奶', 1000)
  const { id: order_id } = await sell('酸奶', 1000)
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/finish', { wo_id, good_qty: 1000, bad_qty: 0 })
  const move = (qty: number) =>
    post('/wms/move/send', { sku: 'Y', fromWh: 'WH-02', toWh: second, toLoc: '', qty, note: '' })
  const deliver = (wh = '') => post('/so/deliver', { order_id, wh })
  const held = (wh: string) => inside(async (change) => (await stockAt(change, 'Y', wh))!.qty)

  // 1,000 were there before: without them, all that was made is on the road.
  const { no } = await move(2000)
  await expect(deliver()).rejects.toThrow('路上有 酸奶 1,000 盒，到货后再发')
  expect((await get(`/so/detail?id=${order_id}`)).order).toMatchObject({ status: 2 })
  expect((await get('/cockpit')).stock).toMatchObject({ finishedGoods: [{ qty: 2000, unit: '件' }] })
  await post('/wms/move/receive', { no })
  await shelve('Y', '酸奶', 900)
  await post('/wms/doc/book', { kind: '出库', sku: 'Y', wh: second, qty: 1600, loc: '', rel: '报废', by: '' })

  const { no: late } = await move(300)
  expect(await deliver(second)).toMatchObject({ amount: 8000 })
  expect(await lineOf(order_id)).toMatchObject({ delivered_qty: 1000 })
  expect(await bills()).toEqual([8000])
  expect(await shipments()).toMatchObject([
    { whId: 'WH-02', qtyN: 600, amount: 4800 },
    { whId: second, wh: '二号成品仓', qtyN: 400, amount: 3200 },
  ])
  await post('/wms/move/receive', { no: late })

  // Of the next one, a part can leave at once.
  await shelve('Y', '酸奶', 400)
  const { id: next } = await sell('酸奶', 400)
  await post('/so/to-wo', { order_id: next })
  const [work] = (await get(`/so/detail?id=${next}`)).wos
  const made = { wo_id: work.id, good_qty: 300, bad_qty: 0 }
  await expect(post('/wo/finish', { ...made, wh: 'WH-01' })).rejects.toThrow('成品只能入成品仓')
  const before = await held(second)
  await post('/wo/finish', { ...made, wh: second })
  expect((await held(second)) - before).toBe(300)
  await post('/wo/finish', { ...made, good_qty: 100 })
  await post('/wms/doc/book', { kind: '出库', sku: 'Y', wh: second, qty: 600, loc: '', rel: '报废', by: '' })
  const { no: last } = await move(300)
  expect(await post('/so/deliver', { order_id: next })).toMatchObject({ amount: 1600 })
  await post('/wms/move/receive', { no: last })
  expect(await post('/so/deliver', { order_id: next })).toMatchObject({ amount: 1600 })
  expect((await get(`/so/detail?id=${next}`)).order).toMatchObject({ status: 3 })
})

test('a workshop that fills in no optional field takes ten orders to their payment, and stock, books and bills agree', async () => {
  const { post, get, party } = await openDairy(7103)
  await post('/fin/opening/import', { text: '1403,原材料,3000,\n4001,实收资本,,3000', replace: true })
  const { sku } = await post('/mat/save', material({ name: '方管', unit: '根', price: 0 }))
  const { count } = await post('/wms/count/submit', {
    wh: 'WH-01',
    by: '',
    lines: [{ sku, sys: 0, real: 300 }],
  })
  await post('/wms/count/approve', { no: count.no }, 'manager')
  await post('/mat/edit', { sku, was: { price: 0 }, now: { price: 10 } })
  const bill = { product_code: 'CJ', product_name: '车架', sku, mat_name: '', qty: 2, loss_pct: 0 }

  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  for (let turn = 1; turn <= 10; turn++) {
    const unit = turn === 1 ? '个' : ''
    const [qty, price] = [10, 50 + turn]
    const item = { product_code: '', product_name: '车架', unit, qty, price }
    const { id: order_id } = await post('/so/save', { ...head, items: [item] })
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    const made = { wo_id, good_qty: qty, bad_qty: 0 }
    if (turn === 1) {
      // The first order is in production when somebody enters what its product takes.
      await post('/cost/bom/save', bill)
      expect((await get(`/wo/detail?id=${wo_id}`)).mats).toMatchObject([{ need_qty: 20 }])
      await expect(post('/wo/finish', made)).rejects.toThrow('请先领料')
    }
    expect(await post('/wo/issue', { wo_id })).toEqual({ issued: 1 })
    await post('/wo/finish', made)
    expect(await post('/so/deliver', { order_id })).toMatchObject({ amount: qty * price })
    const owed = (await get('/ar/list')).list.find(({ bal }: { bal: number }) => bal)
    await post('/ar/receive', { id: owed.id, amount: String(owed.bal), way: '现金', at: dayText() })
  }
  expect((await get('/so/list')).list.map(({ status }: { status: number }) => status)).toEqual(
    Array(10).fill(3),
  )
  expect((await get('/ar/list')).sum).toMatchObject({ bal: 0 })
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1000, gap: 0 })
  const { items } = await get('/fin/health')
  const state = (name: string) => items.find((each: { name: string }) => each.name === name).state
  // All is paid, so neither the bills nor the books hold a debt.
  expect([state('应收账款'), state('库存成本')]).toEqual(['na', 'ok'])
})

test('what is there of the material is issued, its part is finished, and the rest follows', async () => {
  const { post, get, sell } = await openDairy(7111)
  const { sku } = await post('/mat/save', material({ name: '鲜奶', unit: 'kg', price: 10 }))
  const arrive = (qty: number) =>
    post('/wms/doc/book', { kind: '入库', sku, wh: 'WH-01', qty, loc: '', rel: '', by: '' })
  const bill = { product_code: 'SN', product_name: '酸奶', sku, mat_name: '', qty: 1, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const { id: order_id } = await sell('酸奶', 100)
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  const issue = (part = false) => post('/wo/issue', { wo_id, part })
  const work = async () => (await get('/wo/list')).list[0]
  await expect(issue(true)).rejects.toThrow('库存不足')
  await arrive(60)
  await expect(issue()).rejects.toThrow('鲜奶 需 100，现有 60')
  // A bill that was mistyped is put right.
  const [{ id }] = (await get('/cost/bom')).list
  await post('/cost/bom/save', { id, was: { qty: 1 }, now: { qty: 0.5 } })
  expect((await get(`/wo/detail?id=${wo_id}`)).mats).toMatchObject([{ need_qty: 50 }])
  await post('/cost/bom/save', { id, was: { qty: 0.5 }, now: { qty: 1 } })
  expect(await issue(true)).toEqual({ issued: 1 })
  expect(await work()).toMatchObject({ status: 1, unissued: true })
  await post('/wo/finish', { wo_id, good_qty: 60, bad_qty: 0 })
  await arrive(50)
  await issue()
  await post('/wo/finish', { wo_id, good_qty: 40, bad_qty: 0 })
  expect(await work()).toMatchObject({ status: 2, unissued: false })
  expect((await get(`/wo/detail?id=${wo_id}`)).mats).toMatchObject([{ issued_qty: 100, stock: 10 }])
})

test('a work order that got all by a wrong bill of materials gets what the right one needs more', async () => {
  const { post, get, sell } = await openDairy(7112)
  const { sku } = await post('/mat/save', material({ name: '鲜奶', unit: 'kg', price: 10 }))
  const paper = { sku, wh: 'WH-01', loc: '', rel: '', by: '' }
  await post('/wms/doc/book', { ...paper, kind: '入库', qty: 500 })
  const bill = { product_code: 'SN', product_name: '酸奶', sku, mat_name: '', loss_pct: 0 }
  await post('/cost/bom/save', { ...bill, qty: 1 })
  const { id: order_id } = await sell('酸奶', 100)
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id, wo_no }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/issue', { wo_id })
  const [{ id }] = (await get('/cost/bom')).list
  const correct = (was: number, now: number) =>
    post('/cost/bom/save', { id, was: { qty: was }, now: { qty: now } })
  const isUnissued = async () => (await get('/wo/list')).list[0].unissued
  const mats = async () => (await get(`/wo/detail?id=${wo_id}`)).mats
  await correct(1, 0.5)
  expect(await isUnissued()).toBe(false)
  await correct(0.5, 2)
  expect([await isUnissued(), await mats()]).toMatchObject([true, [{ need_qty: 200, issued_qty: 100 }]])
  await post('/wo/issue', { wo_id })
  expect([await isUnissued(), await mats()]).toMatchObject([false, [{ issued_qty: 200 }]])
  await correct(2, 3)
  await post('/wms/doc/book', { ...paper, kind: '出库', qty: 100, order: wo_no })
  expect([await isUnissued(), await mats()]).toMatchObject([false, [{ issued_qty: 300 }]])
})

test('parts that go out to be painted and come back are no delivery, also where the paper names the order', async () => {
  const { post, shelve, sell, lineOf, bills } = await openDairy(7113)
  await shelve('Y', '奶罐', 50)
  const { id, order_no } = await sell('奶罐', 50)
  const rel = `委外喷漆 ${order_no}`
  for (const kind of ['出库', '入库'])
    await post('/wms/doc/book', { kind, sku: 'Y', wh: 'WH-02', qty: 50, loc: '', rel, by: '' })
  expect([await lineOf(id), await bills()]).toMatchObject([{ delivered_qty: 0 }, []])
})

test.each(['撤回', '入库', '旧版本'])(
  'what was made for an order and is out to be painted is still its own, and comes back in parts (by %s)',
  async (way) => {
    const company = { 撤回: 7114, 入库: 7115, 旧版本: 7121 }[way]!
    const { inside, post, get, sell, lineOf } = await openDairy(company)
    await post('/fin/opening/import', { text: '1403,原材料,5000,\n4001,实收资本,,5000', replace: true })
    const paper = await stockMilk(post, 500, 5)
    const { id: order_id } = await sell('酸奶', 100)
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    await post('/wo/issue', { wo_id })
    await post('/wo/finish', { wo_id, good_qty: 100, bad_qty: 0 })
    const { sku } = (await get('/stock/list')).list.find(({ name }: { name: string }) => name === '酸奶')
    const book = (kind: string, qty: number, order: string) =>
      post('/wms/doc/book', { ...paper, kind, sku, wh: 'WH-02', qty, rel: '宏光喷漆', order })
    const inBooks = async () => {
      const { list } = await get(`/fin/trial?period=${dayText().slice(0, 7)}`)
      const ends = new Map(list.map(({ code, end }: { code: string; end: number }) => [code, end]))
      return ['1403', '5001', '6401'].map((code) => ends.get(code) ?? 0)
    }
    const held = async () => (await inside((change) => stockAt(change, sku, 'WH-02')))!.qty
    if (way === '旧版本') {
      await post('/wms/doc/book', { ...paper, kind: '出库', sku, wh: 'WH-02', qty: 60, rel: '外发喷漆' })
      expect(await lineOf(order_id)).toMatchObject({ produced_qty: 40 })
      await inside(async (by) => {
        const change = { ...by, after: () => {} }
        // What was made had no cost in the stores then, and the order bore it.
        const { sql } = change
        const company = change.session.company
        const [made] = await sql<{ id: number }>`select id from fin_vouchers
          where company = ${company} and summary like '%的材料成本'`
        await removeVoucher(change, made!.id)
        await sql`update stock_docs set cost = 0 where company = ${company} and sku = ${sku}`
        await sql`delete from stock_unbooked where company = ${company}`
        await storeValue(change, sku, { qty: 40, cents: 0, last: 0, work: 0 })
        await costsOfMadeGoods(change)
      })
    } else await book('出库', 60, OUTSIDE)
    // By an older paper, nobody knows that they return until the first of them do.
    const own = way === '旧版本' ? 40 : 100
    expect([await lineOf(order_id), await held()]).toMatchObject([{ produced_qty: own }, 40])
    if (own === 100) await expect(post('/so/to-wo', { order_id })).rejects.toThrow()
    await expect(post('/so/deliver', { order_id, goods: [41] })).rejects.toThrow('现在只能发 40 盒')
    // A quarter of the order has cost a quarter of it.
    await post('/so/deliver', { order_id, goods: [25] })
    expect(await inBooks()).toEqual([3750, 0, 1250])

    const [{ no, ...out }] = await get(`/wms/sent?sku=${sku}`)
    expect(out).toMatchObject({ way: '加工', whose: expect.stringContaining('喷漆'), qty: 60 })
    if (way === '撤回') {
      const { list } = await get('/wms/docs')
      await post('/wms/doc/undo', { id: list.find(({ rel }: { rel: string }) => rel.includes(no)).id })
    } else {
      await book('入库', 20, no)
      expect([await lineOf(order_id), await held()]).toMatchObject([{ produced_qty: 100 }, 35])
      const [{ no: rest }] = await get(`/wms/sent?sku=${sku}`)
      await expect(book('入库', 400, rest)).rejects.toThrow('还有 40 盒没回来')
      await book('入库', 40, rest)
    }
    expect([await lineOf(order_id), await held()]).toMatchObject([{ produced_qty: 100 }, 75])
    expect(await get(`/wms/sent?sku=${sku}`)).not.toMatchObject([{ way: '加工' }])
    expect(await inside((change) => valueOf(change, sku))).toMatchObject({ qty: 75, cents: 375_000 })
    expect(await get('/fin/stock/gap')).toMatchObject({ gap: 0 })
    await post('/so/deliver', { order_id })
    expect(await inBooks()).toEqual([0, 0, 5000])
  },
)

test('what others have spoilt is made again, and what they make of material costs as much as that', async () => {
  const { inside, post, get, sell, lineOf } = await openDairy(7120)
  const { id: order_id } = await sell('奶罐', 50)
  const make = async () => {
    await post('/so/to-wo', { order_id })
    return (await get('/wo/list')).list[0]
  }
  await post('/wo/finish', { wo_id: (await make()).id, good_qty: 50, bad_qty: 0 })
  const [{ sku }] = (await get('/stock/list')).list
  const paper = { wh: 'WH-02', loc: '', rel: '宏光', by: '' }
  const outside = async (goods: string) => (await get(`/wms/sent?sku=${goods}`))[0]
  await post('/wms/doc/book', { ...paper, kind: '出库', sku, qty: 50, order: OUTSIDE })
  const { no } = await outside(sku)
  await post('/wms/doc/book', { ...paper, kind: '入库', sku, qty: 45, order: no, settles: [{ no, qty: 50 }] })
  expect((await inside((change) => stockAt(change, sku, 'WH-02')))!.qty).toBe(45)
  expect([await lineOf(order_id), await outside(sku)]).toMatchObject([{ produced_qty: 45 }, undefined])
  expect(await make()).toMatchObject({ qty: 5 })

  const cloth = await post('/mat/save', material({ name: '布', unit: '米', price: 10 }))
  const shirt = await post('/mat/save', material({ name: '衬衫', unit: '件' }))
  const stored = { ...paper, wh: 'WH-01' }
  await post('/wms/doc/book', { ...stored, kind: '入库', sku: cloth.sku, qty: 100 })
  await post('/wms/doc/book', { ...stored, kind: '出库', sku: cloth.sku, qty: 100, order: OUTSIDE })
  // Nobody is asked whether more cloth is made of that.
  expect(await outside(shirt.sku)).toBeUndefined()
  await post('/cost/bom/save', {
    product_code: shirt.sku,
    product_name: '衬衫',
    sku: cloth.sku,
    mat_name: '',
    qty: 2,
    loss_pct: 0,
  })
  const { no: sewn, from, qty } = await outside(shirt.sku)
  expect([from, qty]).toEqual(['布', 100])
  const worth = async () => {
    const values = await inside((change) =>
      Promise.all([cloth, shirt].map((each) => valueOf(change, each.sku))),
    )
    return values.map(({ cents }) => cents)
  }
  const shirts = {
    ...paper,
    kind: '入库',
    sku: shirt.sku,
    qty: 20,
    order: sewn,
    settles: [{ no: sewn, qty: 40 }],
  }
  await post('/wms/doc/book', shirts)
  expect(await worth()).toEqual([60_000, 40_000])
  expect((await outside(shirt.sku)).qty).toBe(60)
  const { list } = await get('/wms/docs')
  await post('/wms/doc/undo', { id: list.find(({ undoable }: { undoable?: string }) => undoable).id })
  expect([await worth(), (await outside(shirt.sku)).qty]).toEqual([[100_000, 0], 100])
})

/** Of 100 cups that were made for an order, 60 have left, and the others have expired. */
async function openExpired(company: number) {
  const dairy = await openDairy(company)
  const { post, get, sell } = dairy
  const paper = await stockMilk(post, 200, 1)
  const { id: order_id } = await sell('酸奶', 100)
  const deliver = (goods?: number[]) => post('/so/deliver', { order_id, goods })
  const make = async (good_qty: number) => {
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get('/wo/list')).list
    await post('/wo/issue', { wo_id })
    return post('/wo/finish', { wo_id, good_qty, bad_qty: 0 })
  }
  const { batch_no } = await make(100)
  await deliver([60])
  const { sku: made } = (await get('/stock/list')).list.find((row: { name: string }) => row.name === '酸奶')
  const expired = { sku: made, qty: 100, batch_no, exp_date: dayText(-1) }
  await post('/inv/batch/in', { ...expired, twins: { [`batch ${made} ${batch_no}`]: 'same' } })
  const dispose = async (way: string, qty: number) =>
    post('/lot/dispose', { id: (await get('/lot/list'))[0].id, way, qty })
  const costs = async () =>
    (await get('/prod/wo/margins')).rows.map(({ material }: { material: number }) => material)
  return { ...dairy, paper, made, deliver, make, dispose, costs }
}

test.each([
  [7117, '发货'],
  [7118, '报废'],
])(
  'what has expired and is made anew costs its order the same, whichever of 发货 and 报废 comes first (%i, %s)',
  async (company, first) => {
    const { deliver, make, dispose, costs } = await openExpired(company)
    if (first === '发货') await deliver()
    await dispose('报废', 40)
    await make(40)
    await deliver()
    // 100 have left, and the other 40 are a loss.
    expect(sum(await costs())).toBeCloseTo(1000)
  },
)

test('whoever uses some of the expired goods of an order bears only these, and it only what it gets', async () => {
  const { post, sell, paper, made, dispose, costs } = await openExpired(7119)
  await dispose('优先投产', 20)
  const { order_no: order } = await sell('冰淇淋', 10)
  const plan = { order, rt: '', qty: 10, unit: '盒', machine: '', team: '', plan: '', due: '' }
  const { no } = await post('/prod/wo/save', plan)
  await post('/wms/doc/book', { ...paper, kind: '出库', wh: 'WH-02', sku: made, qty: 10, order: no })
  // 60 have left, and 10 are still good for it.
  expect(await costs()).toEqual([700, 100])
})

test('who takes some of an order’s goods bears the work on these, and none of that on what has burnt', async () => {
  const { post, get, sell } = await openDairy(7131)
  const place = { mode: '计件', stdH: 0, speed: 0, speedUnit: '盒/小时', workMode: '人工', maxWorkers: 9 }
  const output = { outKind: 'finished', outName: '酸奶', outSku: '', outQty: 1, outUnit: '盒', yield: 100 }
  const ins = [{ sku: '', kind: '原料', name: '糖', qty: 1, unit: 'g', basis: 'batch' }]
  const steps = [{ ...output, ...place, ins, name: '灌装', rate: 2 }]
  const { code: rt } = await post('/route/save', { prod: '酸奶', base: 1, unit: '盒', steps })
  const workOn = async (order_id: number) => {
    await post('/so/to-wo', { order_id })
    return (await get(`/so/detail?id=${order_id}`)).wos[0]
  }
  const { id: wo_id, wo_no: wo } = await workOn((await sell('酸奶', 60)).id)
  await post('/proc/report', { rt, step: 1, qty: 60, wo, by: { id: 'u3', name: '李小满' } })
  await post('/wo/finish', { wo_id, good_qty: 60, bad_qty: 0 })
  const { sku } = (await get('/stock/list')).list.find((row: { name: string }) => row.name === '酸奶')
  const paper = { kind: '出库', sku, wh: 'WH-02', loc: '', by: '' }
  await post('/wms/doc/book', { ...paper, qty: 20, rel: '报废' })
  const cake = await workOn((await sell('蛋糕', 10)).id)
  await post('/wms/doc/book', { ...paper, qty: 10, rel: '', order: cake.wo_no })
  const { rows } = await get('/prod/wo/margins')
  const costs = rows.map((row: { material: number; operations: number }) => row.material + row.operations)
  expect(costs).toEqual([20, 60])
})

test('an order that is closed while its work has drawn material gives back what nobody has used', async () => {
  const { inside, post, get, sell } = await openDairy(7105)
  await post('/fin/opening/import', { text: '1403,原材料,5000,\n4001,实收资本,,5000', replace: true })
  const { sku } = await post('/mat/save', material({ name: '鲜奶', unit: 'kg', price: 10 }))
  await post('/wms/doc/book', { kind: '入库', sku, wh: 'WH-01', qty: 500, loc: '', rel: '', by: '' })
  await post('/inv/batch/in', { sku, qty: 500, exp_date: dayText(9) })
  const bill = { product_code: 'SN', product_name: '酸奶', sku, mat_name: '', qty: 5, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const { id: order_id } = await sell('酸奶', 100)
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id, wo_no }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/issue', { wo_id })
  await post('/wo/finish', { wo_id, good_qty: 39, bad_qty: 1 })

  const close = { order_id, close: true }
  const { question } = await post('/so/deliver', close)
  expect(question).toContain(`${wo_no} 没用的 鲜奶 300kg 退回「原料仓」`)
  expect(await post('/so/deliver', { ...close, confirmed: true })).toMatchObject({ amount: 39 * 8 })
  expect((await get('/lot/list')).map(({ qty }: { qty: number }) => qty)).toEqual([300])
  expect((await inside((change) => stockAt(change, sku, 'WH-01')))!.qty).toBe(300)
  const { wo, mats } = await get(`/wo/detail?id=${wo_id}`)
  expect([wo, mats]).toMatchObject([{ done_qty: 39 }, [{ issued_qty: 200 }]])
  const { list } = await get(`/fin/trial?period=${dayText().slice(0, 7)}`)
  const ends = new Map(list.map(({ code, end }: { code: string; end: number }) => [code, end]))
  expect(['1403', '5001', '6401'].map((code) => ends.get(code) ?? 0)).toEqual([3000, 0, 2000])
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 3000, gap: 0 })
})

test('what a work order was issued can be taken back however many others were made since', async () => {
  const { inside, post, get, sell } = await openDairy(7199)
  const { sku } = await post('/mat/save', material({ name: '鲜奶', unit: 'kg', price: 10 }))
  await post('/wms/doc/book', { kind: '入库', sku, wh: 'WH-01', qty: 500, loc: '', rel: '', by: '' })
  const bill = { product_code: 'SN', product_name: '酸奶', sku, mat_name: '', qty: 5, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const { id: order_id } = await sell('酸奶', 10)
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/issue', { wo_id })
  const [{ id }] = (await get('/wms/docs')).list
  await post('/wo/finish', { wo_id, good_qty: 10, bad_qty: 0 })
  await inside(async (change) => {
    const work = (await CHAIN_WORK.get(change, wo_id))!
    const others = Array.from({ length: 201 }, (_, at) => ({
      ...work,
      id: 100 + at,
      wo_no: `MO-${100 + at}`,
    }))
    await CHAIN_WORK.putAll(change, others)
  })
  await post('/wms/doc/undo', { id })
  expect((await inside((change) => stockAt(change, sku, 'WH-01')))!.qty).toBe(500)
})
