/**
 * Whatever has happened since, what is taken back leaves everything as in a company where nobody had ever entered it: each
 * case is played in both, and their figures are held against each other.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { OUTSIDE } from '../../../api/warehouse/wanted'
import { shareTestApp } from '../../testing/app'
import { on, openBooks } from '../../testing/hand-kept'
import { material, newStore } from '../../testing/materials'
import { valueOf } from '../costs/values'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

/** It holds 1000 kg of steel at 9 yuan, of which its product takes one each, 100 parts to sell, and something without a price. */
async function openFactory(company: number, errs: boolean) {
  const books = await openBooks(app, company)
  const { inside, post, get, buy } = books
  const party = await books.customer('江北泵业')
  const vendor = await books.supplier('申联')
  const known = async (name: string, unit: string, price: number) =>
    (await post('/mat/save', material({ name, unit, price }))).sku as string
  const steel = await known('圆钢', 'kg', 10)
  const part = await known('标准件', '件', 5)
  const unpriced = await known('新料', 'kg', 0)
  await buy(vendor, steel, 1000, 9, 'WH-01')
  await buy(vendor, part, 100, 5, 'WH-02')
  const product = { product_code: 'CD-1', product_name: '传动轴' }
  await post('/cost/bom/save', { ...product, sku: steel, mat_name: '', qty: 1, loss_pct: 0 })

  /** Enters something wrongly, in the one company alone. Answers how it is taken back. */
  async function mistake(enter: () => Promise<unknown>) {
    if (!errs) return async () => {}
    await enter()
    const { id } = (await get('/wms/docs')).list.find(({ undoable }: { undoable?: true }) => undoable)
    return () => post('/wms/doc/undo', { id })
  }
  /** Enters something, which is taken back in the one company alone, and entered anew. */
  async function enteredTwice(enter: () => Promise<unknown>) {
    await enter()
    const [{ id }] = (await get('/wms/docs')).list
    return async () => {
      if (!errs) return
      await post('/wms/doc/undo', { id })
      await enter()
    }
  }

  const book = (kind: string, sku: string, qty: number, more = {}) =>
    post('/wms/doc/book', { kind, sku, qty, wh: 'WH-01', loc: '', rel: '', by: '', ...more })

  async function order(items: { product_code: string; qty: number; price: number }[]) {
    const lines = items.map((each) => ({ product_name: '', unit: '件', ...each }))
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    return post('/so/save', { ...head, items: lines, confirmed: true })
  }
  /** An order whose goods are in their store. */
  async function made(qty: number) {
    const { id: order_id } = await order([{ product_code: 'CD-1', qty, price: 10 }])
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    await post('/wo/issue', { wo_id })
    await post('/wo/finish', { wo_id, good_qty: qty, bad_qty: 0 })
    return order_id as number
  }
  const ship = (order_no: string, qtyN: number, sku = part) => {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 件`, amount: qtyN * 10 }
    const more = { carrier: '', st: '已发货', confirmed: true }
    return post('/sales/shipment/save', { party, order: order_no, ...goods, ...more })
  }

  const figures = () =>
    inside(async ({ sql }) => {
      const list = async (name: string) => {
        const rows = await sql<{ data: string }>`select data from list_rows
          where company = ${company} and list = ${name} and data is not null order by key`
        return rows.map(({ data }) => JSON.parse(data))
      }
      const today = await get('/wms/docs/today')
      const found = {
        today: [today.in, today.out, today.newest.length],
        gap: (await get('/fin/stock/gap')).gap,
        stock:
          await sql`select sku, wh, qty from stock where company = ${company} and qty <> 0 order by sku, wh`,
        worth:
          await sql`select sku, cents from stock_values where company = ${company} and qty > 0 order by sku`,
        uninvoiced:
          await sql`select coalesce(sum(owed), 0) as cents from stock_docs where company = ${company}`,
        batches: await sql`select sku, wh, sum(qty) as qty from batches where company = ${company}
          group by sku, wh having sum(qty) > 0 order by sku, wh`,
        origins: await sql`select sku, sum(qty) as qty from goods_origins where company = ${company}
          group by sku having sum(qty) > 0 order by sku`,
        books:
          await sql`select period, code, sum(debit - credit) as cents from fin_lines where company = ${company}
          group by period, code having sum(debit - credit) <> 0 order by period, code`,
        sold: (await list('chainOrders')).map(({ status, items }) => ({ status, items })),
        orders: (await list('orders')).map(({ st, pg, unmade }) => ({ st, pg, unmade })),
        owed: await sql`select amount, received, bill_date from receivables where company = ${company} order by id`,
        accounts: (await list('customers')).map(({ amt, back, realDue }) => ({ amt, back, realDue })),
        works: (await list('chainWorkOrders')).map(({ status, done_qty }) => ({ status, done_qty })),
      }
      // A voucher's number tells when it was booked.
      return JSON.parse(JSON.stringify(found, (key, value) => (key === 'voucher' ? undefined : value)))
    })
  return {
    ...books,
    party,
    vendor,
    steel,
    part,
    unpriced,
    errs,
    mistake,
    enteredTwice,
    book,
    order,
    made,
    ship,
    figures,
  }
}
type Factory = Awaited<ReturnType<typeof openFactory>>

/** One that is begun, for an order of ten shafts. Answers its number. */
async function workOrder({ order, post, get }: Factory) {
  const { id: order_id } = await order([{ product_code: 'CD-1', qty: 10, price: 10 }])
  await post('/so/to-wo', { order_id })
  return (await get(`/so/detail?id=${order_id}`)).wos[0].wo_no as string
}

const cases: Record<string, (factory: Factory) => Promise<unknown>> = {
  'some of the goods were used': async ({ mistake, book, steel }) => {
    const undo = await mistake(() => book('入库', steel, 500))
    await book('出库', steel, 600)
    await undo()
  },
  'most others were used, at a price that it had raised': async ({ mistake, buy, vendor, book, steel }) => {
    const undo = await mistake(() => buy(vendor, steel, 10_000, 20, 'WH-01'))
    await book('出库', steel, 900)
    await undo()
  },
  'all others were used': async ({ mistake, buy, vendor, book, steel }) => {
    const undo = await mistake(() => buy(vendor, steel, 1000, 20, 'WH-01'))
    await book('出库', steel, 1000)
    await undo()
  },
  'its invoice was booked, and no others are there': async (factory) => {
    const { enteredTwice, buy, supplier, invoice, post, unpriced: sku } = factory
    const vendor = await supplier('宝山')
    const correct = await enteredTwice(() => buy(vendor, sku, 100, 11.3))
    await invoice('10000001', '宝山', 1000, 130)
    await correct()
    // Nobody has made a profit of the tax.
    await post('/fin/stock/settle', { rest: '6602' }).catch(() => {})
  },
  'its invoice was booked, and some of the others were used': async (factory) => {
    const { enteredTwice, buy, supplier, invoice, book, unpriced: sku } = factory
    const vendor = await supplier('宝山')
    await buy(vendor, sku, 100, 11.3)
    const correct = await enteredTwice(() => buy(vendor, sku, 100, 11.3))
    await invoice('10000001', '宝山', 2000, 260)
    await book('出库', sku, 50, { wh: 'WH-02' })
    await correct()
  },
  'it was drawn for an order before its invoice came': async (factory) => {
    const { mistake, buy, supplier, invoice, book, unpriced: sku } = factory
    const vendor = await supplier('宝山')
    await buy(vendor, sku, 100, 11.3)
    const order = await workOrder(factory)
    const draw = (qty: number) => book('出库', sku, qty, { wh: 'WH-02', order })
    await draw(10)
    const undo = await mistake(() => draw(40))
    await invoice('10000001', '宝山', 1000, 130)
    await undo()
  },
  'some of what a work order had drawn at other prices has come back': async (factory) => {
    const { mistake, buy, vendor, book, steel } = factory
    const order = await workOrder(factory)
    await book('出库', steel, 100, { order })
    await buy(vendor, steel, 1000, 20, 'WH-01')
    const undo = await mistake(() => book('出库', steel, 400, { order }))
    await book('入库', steel, 50, { order })
    await undo()
  },
  'what a work order had drawn at other prices is entered anew, after some has come back': async (
    factory,
  ) => {
    const { enteredTwice, buy, vendor, book, postAnew, steel } = factory
    const order = await workOrder(factory)
    await book('出库', steel, 100, { order })
    await buy(vendor, steel, 1000, 20, 'WH-01')
    const drawn = { kind: '出库', sku: steel, qty: 400, wh: 'WH-01', loc: '', rel: '', by: '', order }
    const correct = await enteredTwice(() => postAnew('/wms/doc/book', drawn))
    await book('入库', steel, 50, { order })
    await correct()
  },
  'what came back from a work order is entered anew, and that has drawn dearer material since': async (
    factory,
  ) => {
    const { mistake, buy, vendor, book, postAnew, steel } = factory
    const order = await workOrder(factory)
    const back = { kind: '入库', sku: steel, wh: 'WH-01', loc: '', rel: '', by: '', order }
    await book('出库', steel, 100, { order })
    await buy(vendor, steel, 1000, 20, 'WH-01')
    const undo = await mistake(() => postAnew('/wms/doc/book', { ...back, qty: 60 }))
    if (!factory.errs) await postAnew('/wms/doc/book', { ...back, qty: 40 })
    await book('出库', steel, 400, { order })
    await book('入库', steel, 50, { order })
    await undo()
    if (factory.errs) await postAnew('/wms/doc/book', { ...back, qty: 40 })
  },
  'a work order that mends such goods itself got some back': async (factory) => {
    const { mistake, made, order, book, post, steel } = factory
    await made(50)
    const { order_no } = await order([{ product_code: 'CD-1', qty: 20, price: 10 }])
    const plan = { order: order_no, rt: '', qty: 20, unit: '件', machine: '', team: '', plan: '', due: '' }
    const { no } = await post('/prod/wo/save', plan)
    const own = { wh: 'WH-02', order: no }
    await book('出库', steel, 10, { order: no })
    await book('出库', 'CD-1', 6, own)
    const undo = await mistake(() => book('出库', 'CD-1', 5, own))
    await post('/prod/wo/report', { no, qty: 3 })
    await post('/prod/wo/receive', { no, qty: 3, wh: 'WH-02', loc: '', quality: '合格' })
    await book('入库', 'CD-1', 2, own)
    await undo()
  },
  'others had gone before, whose invoice was booked': async (factory) => {
    const { mistake, buy, supplier, invoice, post, get, unpriced: sku } = factory
    const vendor = await supplier('宝山')
    await buy(vendor, sku, 50, 11.3)
    const [{ id }] = (await get('/wms/docs')).list
    await invoice('10000001', '宝山', 500, 65)
    const undo = await mistake(() => buy(vendor, sku, 50, 11.3))
    await post('/wms/doc/undo', { id })
    await undo()
    await buy(vendor, sku, 50, 11.3)
  },
  'a price was entered': async ({ mistake, book, post, unpriced: sku }) => {
    await book('入库', sku, 50)
    const undo = await mistake(() => book('入库', sku, 100))
    const undoOther = await mistake(() => book('出库', sku, 20))
    await undoOther()
    await post('/mat/edit', { sku, was: { price: 0 }, now: { price: 30 } })
    await undo()
  },
  'others were entered, and taken back': async ({ mistake, book, steel }) => {
    const undo = await mistake(() => book('出库', steel, 500))
    const undoSecond = await mistake(() => book('入库', steel, 200))
    const undoThird = await mistake(() => book('出库', steel, 300))
    await undoSecond()
    await book('入库', steel, 20)
    await undo()
    await undoThird()
  },
  'another paper names it': async ({ mistake, book, post, steel }) => {
    await post('/inv/batch/in', { sku: steel, qty: 1000 })
    const undo = await mistake(() => book('出库', steel, 100))
    await book('出库', steel, 10, { rel: '更正 W-1000 的差额' })
    await undo()
  },
  'a part of its batch went to another store': async ({ mistake, book, post, steel }) => {
    await post('/inv/batch/in', { sku: steel, qty: 1000 })
    const undo = await mistake(() => book('出库', steel, 100))
    const { id: toWh } = await post('/wms/warehouse/save', newStore('二号原料仓', '原料'))
    const move = { sku: steel, fromWh: 'WH-01', toWh, toLoc: '', note: '', qty: 300 }
    const { no } = await post('/wms/move/send', move)
    await post('/wms/move/receive', { no })
    await undo()
  },
  'the month was settled': async ({ mistake, buy, vendor, book, post, steel, months }) => {
    const undo = await mistake(() => buy(vendor, steel, 100, 9, 'WH-01'))
    const undoOther = await mistake(() => book('入库', steel, 100))
    await book('出库', steel, 500)
    on(`${months[1]}-05`)
    await post('/fin/stock/settle', { rest: '6602' })
    await undoOther()
    await undo()
    // The one without the mistake has nothing left to settle.
    await post('/fin/stock/settle', { rest: '6602' }).catch(() => {})
  },
  'some were sold in two months, of which the first is closed late': async (factory) => {
    const { mistake, buy, vendor, order, ship, part, months } = factory
    const { order_no } = await order([{ product_code: part, qty: 40, price: 10 }])
    const undo = await mistake(() => buy(vendor, part, 100, 10))
    await ship(order_no, 10)
    on(`${months[1]}-02`)
    await ship(order_no, 30)
    await undo()
  },
  'its order was made and delivered': async ({ mistake, order, post, steel }) => {
    const { id: order_id, order_no } = await order([{ product_code: 'CD-1', qty: 100, price: 200 }])
    const plan = { rt: '', qty: 100, unit: '件', machine: '', team: '', plan: '', due: '' }
    const { no } = await post('/prod/wo/save', { order: order_no, ...plan })
    const pick = (qty: number) => post('/prod/wo/pick', { no, sku: steel, wh: 'WH-01', qty, by: '' })
    await pick(100)
    const undo = await mistake(() => pick(500))
    await post('/prod/wo/report', { no, qty: 100 })
    await post('/prod/wo/receive', { no, qty: 100, wh: 'WH-02', loc: '', quality: '合格' })
    await post('/so/deliver', { order_id })
    await undo()
  },
  'a part of the finished goods was shipped, which was taken back first': async (factory) => {
    const { mistake, order, ship, post, get } = factory
    const { id: order_id, order_no } = await order([{ product_code: 'CD-1', qty: 50, price: 10 }])
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    await post('/wo/issue', { wo_id })
    const undo = await mistake(() => post('/wo/finish', { wo_id, good_qty: 50, bad_qty: 0 }))
    const undoShipment = await mistake(() => ship(order_no, 20, 'CD-1'))
    await undoShipment()
    await undo()
  },
  'materials were picked to the line, beside those of another order': async (factory) => {
    const { mistake, order, post } = factory
    const plan = { rt: '', qty: 40, unit: '件', machine: '', team: '', plan: '', due: '' }
    const begin = async () => {
      const { order_no } = await order([{ product_code: 'CD-1', qty: 40, price: 200 }])
      return (await post('/prod/wo/save', { order: order_no, ...plan })).no as string
    }
    const [first, second] = [await begin(), await begin()]
    const undo = await mistake(() => post('/bom/pick', { no: first }))
    await post('/bom/pick', { no: second })
    await undo()
    await post('/bom/pick', { no: first })
  },
  'some material of the line went back into its store': async ({ mistake, order, post, book, steel }) => {
    const { order_no } = await order([{ product_code: 'CD-1', qty: 40, price: 200 }])
    const plan = { rt: '', qty: 40, unit: '件', machine: '', team: '', plan: '', due: '' }
    const { no } = await post('/prod/wo/save', { order: order_no, ...plan })
    const undoPick = await mistake(() => post('/bom/pick', { no }))
    const undo = await mistake(() => book('入库', steel, 3, { order: no }))
    await undo()
    await undoPick()
  },
  'a work order of the chain had got its materials': async ({ mistake, order, post, get }) => {
    const { id: order_id } = await order([{ product_code: 'CD-1', qty: 50, price: 10 }])
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    const undo = await mistake(() => post('/wo/issue', { wo_id }))
    await undo()
    await post('/wo/issue', { wo_id })
    await post('/wo/finish', { wo_id, good_qty: 50, bad_qty: 0 })
  },
  'the second part of an order was delivered and billed': async ({ mistake, order, post, get }) => {
    const { id: order_id } = await order([{ product_code: 'CD-1', qty: 50, price: 10 }])
    await post('/so/to-wo', { order_id })
    const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
    await post('/wo/issue', { wo_id })
    const finish = (good_qty: number) => post('/wo/finish', { wo_id, good_qty, bad_qty: 0 })
    await finish(20)
    await post('/so/deliver', { order_id })
    await finish(30)
    const undo = await mistake(() => post('/so/deliver', { order_id }))
    await undo()
  },
  'a billed order was delivered, in an earlier month': async (factory) => {
    const { mistake, order, ship, part, post, get, party, months } = factory
    const lines = [part, 'CD-1'].map((product_code) => ({ product_code, qty: 10, price: 10 }))
    const { id: order_id, order_no } = await order(lines)
    const plan = { rt: '', qty: 10, unit: '件', machine: '', team: '', plan: '', due: '', item: 1 }
    const { no } = await post('/prod/wo/save', { order: order_no, ...plan })
    await post('/prod/wo/pick', { no, sku: factory.steel, wh: 'WH-01', qty: 10, by: '' })
    await post('/prod/wo/report', { no, qty: 10 })
    await post('/prod/wo/receive', { no, qty: 10, wh: 'WH-02', loc: '', quality: '合格' })
    await post('/sales/payment/save', { party, amount: 150, way: '现金', at: '', note: '' })
    const undoShipment = await mistake(() => ship(order_no, 10))
    const undo = await mistake(async () => {
      await post('/so/deliver', { order_id })
      const [{ id }] = (await get('/ar/list')).list
      await post('/ar/save', { id, was: { amount: 200 }, now: { amount: 210 } })
    })
    on(`${months[1]}-05`)
    await undo()
    await undoShipment()
  },
  'all goods of a month ago had come back, and their bill was deleted': async (factory) => {
    const { mistake, order, ship, part, post, get, book, months } = factory
    const { id: order_id, order_no } = await order([{ product_code: part, qty: 10, price: 10 }])
    await ship(order_no, 10)
    await post('/so/deliver', { order_id })
    on(`${months[1]}-05`)
    const undo = await mistake(async () => {
      const [{ no }] = await get(`/wms/sent?sku=${part}`)
      await book('入库', part, 10, { wh: 'WH-02', order: no })
      await post('/ar/del', { id: (await get('/ar/list')).list[0].id })
    })
    await undo()
  },
  'goods out of the stock had served an order that nobody has made': async ({
    mistake,
    order,
    ship,
    part,
  }) => {
    const { order_no } = await order([{ product_code: part, qty: 100, price: 10 }])
    const undo = await mistake(() => ship(order_no, 100))
    await undo()
  },
  'goods of another order had served it, which has sent its others since': async (factory) => {
    const { mistake, order, made, ship, post, months } = factory
    const order_id = await made(50)
    const other = await order([{ product_code: 'CD-1', qty: 30, price: 20 }])
    const undo = await mistake(async () => {
      await ship(other.order_no, 30, 'CD-1')
      await post('/so/deliver', { order_id: other.id })
    })
    await post('/so/deliver', { order_id, goods: [20] })
    on(`${months[1]}-05`)
    await undo()
    await post('/so/deliver', { order_id })
  },
  'goods that it says are back from painting were still out': async (factory) => {
    const { mistake, made, post, get, book, months } = factory
    const order_id = await made(50)
    await book('出库', 'CD-1', 30, { wh: 'WH-02', order: OUTSIDE })
    const [{ no }] = await get('/wms/sent?sku=CD-1')
    const back = (qty: number) => book('入库', 'CD-1', qty, { wh: 'WH-02', order: no })
    await back(5)
    const undo = await mistake(() => back(20))
    on(`${months[1]}-05`)
    await undo()
    await back(25)
    await post('/so/deliver', { order_id })
  },
  'another order had taken some, and the invoice of their material comes later': async (factory) => {
    const { mistake, order, made, part, post, get, book, invoice } = factory
    await made(50)
    const { id: order_id } = await order([{ product_code: part, qty: 10, price: 10 }])
    await post('/so/to-wo', { order_id })
    const [{ wo_no }] = (await get(`/so/detail?id=${order_id}`)).wos
    const take = (qty: number) => book('出库', 'CD-1', qty, { wh: 'WH-02', order: wo_no })
    await take(5)
    const undo = await mistake(() => take(30))
    await undo()
    await invoice('20000001', '申联', 8000, 1040)
  },
  'goods that replace others had left': async ({ mistake, made, post, get, book, months }) => {
    const order_id = await made(10)
    await post('/so/deliver', { order_id })
    const [{ no }] = await get('/wms/sent?sku=CD-1')
    await book('入库', 'CD-1', 4, { wh: 'WH-02', order: no })
    await post('/so/replace', { order_id })
    await post('/so/to-wo', { order_id })
    const { wos } = await get(`/so/detail?id=${order_id}`)
    const { id: wo_id } = wos.find(({ status }: { status: number }) => status < 2)
    await post('/wo/issue', { wo_id })
    await post('/wo/finish', { wo_id, good_qty: 4, bad_qty: 0 })
    const undo = await mistake(() => post('/so/deliver', { order_id }))
    on(`${months[1]}-05`)
    await undo()
  },
  'others were put together of dearer material, and sold': async (factory) => {
    const { mistake, buy, vendor, steel, order, ship, post, months } = factory
    const assemble = (qty: number) => post('/asm/line', { fg: 'CD-1', qty, wh: 'WH-02' })
    await assemble(50)
    const undo = await mistake(() => assemble(400))
    const { order_no } = await order([{ product_code: 'CD-1', qty: 60, price: 10 }])
    await buy(vendor, steel, 100, 20, 'WH-01')
    await ship(order_no, 40, 'CD-1')
    on(`${months[1]}-05`)
    await undo()
    await assemble(20)
    await ship(order_no, 20, 'CD-1')
  },
  'what was put together was the first of its kind, and is counted': async (factory) => {
    const { enteredTwice, postAnew, post } = factory
    const correct = await enteredTwice(() => postAnew('/asm/line', { fg: 'CD-1', qty: 40, wh: 'WH-02' }))
    const lines = [{ sku: 'CD-1', sys: 40, real: 37 }]
    const { no } = (await post('/wms/count/submit', { wh: 'WH-02', by: '', lines })).count
    await post('/wms/count/approve', { no })
    await correct()
  },
  'an order was to be served by what was put together': async ({ mistake, order, ship, post }) => {
    const { order_no } = await order([{ product_code: 'CD-1', qty: 40, price: 10 }])
    const assemble = (qty: number) => post('/asm/line', { fg: 'CD-1', qty, wh: 'WH-02' })
    const undo = await mistake(() => assemble(400))
    await undo()
    await assemble(40)
    await ship(order_no, 40, 'CD-1')
  },
  'the order has the same goods on two lines': async ({ mistake, order, ship, part }) => {
    const lines = [10, 20].map((qty) => ({ product_code: part, qty, price: qty }))
    const { order_no } = await order(lines)
    const undo = await mistake(() => ship(order_no, 10))
    await undo()
  },
}

let company = 8000
test.each(Object.entries(cases))('%s', async (_, happen) => {
  const found = []
  for (const errs of [false, true]) {
    vi.useRealTimers()
    const factory = await openFactory(++company, errs)
    await happen(factory)
    found.push(await factory.figures())
  }
  expect(found[1]).toEqual(found[0])
})

test('goods stay out by a paper of which some have come back', async () => {
  vi.useRealTimers()
  const { mistake, made, get, book, figures } = await openFactory(++company, true)
  await made(50)
  const before = await figures()
  const undo = await mistake(() => book('出库', 'CD-1', 30, { wh: 'WH-02', order: OUTSIDE }))
  const [{ no }] = await get('/wms/sent?sku=CD-1')
  const undoBack = await mistake(() => book('入库', 'CD-1', 20, { wh: 'WH-02', order: no }))
  await expect(undo()).rejects.toThrow('请先撤回')
  await undoBack()
  await undo()
  expect(await figures()).toEqual(before)
})

test('an arrival stays whose rejected goods are settled, and so does the return of another one', async () => {
  vi.useRealTimers()
  const { mistake, post, get, vendor, steel } = await openFactory(++company, true)
  const items = [{ sku: steel, qty: 100, price: 9 }]
  const { id } = await post('/pur/order/save', { supplier_id: vendor, expect_date: '', wh: 'WH-01', items })
  const [{ iid }] = (await get(`/lists/window?list=purchases&of=${id}`)).rows
  const arrive = () =>
    post('/pur/receipt/create', { iid, total: 30, good: 25, why: '外观破损', wh: 'WH-01', loc: '' })
  const returns = async () =>
    (await get('/lists/window?list=purchaseReturns')).rows.map(({ st, qty }: any) => `${st} ${qty}`)
  const undoSettled = await mistake(arrive)
  const [{ no }] = (await get('/lists/window?list=purchaseReturns')).rows
  await expect(post('/pur/return/close', { no, way: '退款', qty: 6 })).rejects.toThrow('只有 5 kg')
  // Two are refunded. What becomes of the others is decided later.
  const { rest } = await post('/pur/return/close', { no, way: '退款', qty: 2 })
  expect(await returns()).toEqual(['待退货 3', '已完成 2'])
  const undo = await mistake(arrive)
  await expect(undoSettled()).rejects.toThrow(`${no} 已处理`)
  await undo()
  await post('/pur/return/close', { no: rest, way: '让步接收' })
  expect(await returns()).toEqual(['已完成 3', '已完成 2'])
  await expect(undoSettled()).rejects.toThrow(`${no} 已处理`)
})

test.each([true, false])(
  'a count has found what there is, also where something before it is taken back, with its approval first: %s',
  async (isDecided) => {
    vi.useRealTimers()
    const { mistake, book, post, steel, figures } = await openFactory(++company, true)
    const undo = await mistake(() => book('入库', steel, 500))
    const count = { wh: 'WH-01', by: '', lines: [{ sku: steel, sys: 1500, real: 990 }] }
    const approve = async () => post('/wms/count/approve', { no })
    const { no } = (await post('/wms/count/submit', count)).count
    if (isDecided) await approve()
    await undo()
    if (!isDecided) await approve()
    vi.useRealTimers()
    const right = await openFactory(++company, false)
    const lines = [{ sku: right.steel, sys: 1000, real: 990 }]
    const other = (await right.post('/wms/count/submit', { ...count, lines })).count
    await right.post('/wms/count/approve', { no: other.no })
    const [{ stock, worth, gap }, inTime] = [await figures(), await right.figures()]
    expect([stock, worth, gap]).toEqual([inTime.stock, inTime.worth, inTime.gap])
  },
)

test('goods that never came are owed to nobody, also after a count has missed them', async () => {
  vi.useRealTimers()
  const right = await openFactory(++company, false)
  await right.buy(right.vendor, right.steel, 50, 9, 'WH-01')
  vi.useRealTimers()
  const { mistake, buy, vendor, post, postAnew, steel, figures } = await openFactory(++company, true)
  const undo = await mistake(() => buy(vendor, steel, 500, 9, 'WH-01'))
  const count = { wh: 'WH-01', by: '', lines: [{ sku: steel, sys: 1500, real: 1050 }] }
  await post('/wms/count/approve', { no: (await post('/wms/count/submit', count)).count.no })
  await undo()
  await buy(vendor, steel, 50, 9, 'WH-01', postAnew)
  const [{ stock, worth, gap, uninvoiced, books }, other] = [await figures(), await right.figures()]
  expect({ stock, worth, gap, uninvoiced, books }).toEqual({
    stock: other.stock,
    worth: other.worth,
    gap: other.gap,
    uninvoiced: other.uninvoiced,
    books: other.books,
  })
})

test('a mistyped arrival of which some was used is put right, and what was used keeps its cost', async () => {
  vi.useRealTimers()
  const { post, get, inside, buy, vendor, book } = await openFactory(++company, true)
  const { sku } = await post('/mat/save', material({ name: '木料', price: 20 }))
  await buy(vendor, sku, 50, 20, 'WH-01')
  const [{ id }] = (await get(`/wms/docs?sku=${sku}`)).list
  await book('出库', sku, 5)
  await expect(post('/wms/doc/undo', { id })).rejects.toThrow('只剩 45')
  await post('/wms/doc/undo', { id, qty: 40 })
  expect(await inside((change) => valueOf(change, sku))).toMatchObject({ qty: 35, cents: 70_000 })
})
