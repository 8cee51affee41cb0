import { expect, test } from 'vitest'
import { sum } from '../../../api/money'
import { dayText, thisMonth } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'
import { stockAt } from './rows'

const app = await shareTestApp()
const PICTURE = 'data:image/png;base64,AAAA'
const signed = { name: '王', img: PICTURE }
/** What the hub asks for with a delivery. */
const PROOF = {
  photos: { delivery: [PICTURE], receipt: [PICTURE] },
  signs: { delivery: signed, receiver: signed, reviewer: signed },
  date: '',
}
const CONTACT = { contact: '', tel: '', addr: '', tag: '' }
const CONTRACT = { contractNo: '', payTerm: '', terms: '', expectDate: dayText() }

test('a material lives through a month with two storekeepers, two units, three warehouses and a new name', async () => {
  const { post, get } = await openCompany(app, 710)
  const { sku } = await post(
    '/mat/save',
    material({ name: '圆钢', cat: '钢材', unit: '公斤', price: 5, loc: 'B-03' }),
  )
  const booking = { sku, wh: 'WH-01', loc: '', rel: '', by: '' }
  await post('/wms/doc/book', { ...booking, kind: '入库', qty: 100 })

  // Half a ton is ordered from the archive's supplier, and arrives at the lines.
  const { id: supId } = await post('/archive/add', { ...CONTACT, kind: 'supplier', name: '宝山' })
  const order = { ...CONTRACT, supId, sku, name: '圆钢', qty: 0.5, price: 5000 }
  await expect(post('/pur/po/save', { ...order, unit: '张' })).rejects.toThrow('按「公斤」计量')
  const { no: po } = await post('/pur/po/save', { ...order, unit: '吨' })
  const counts = [{ ok: 0.4, bad: 0 }]
  await post('/pur/po/receive', { ...PROOF, po, whId: 'WH-05', bin: 'L-01', counts })

  await post('/mat/edit', { sku, was: { name: '圆钢' }, now: { name: '45 号圆钢' } })

  // The warehouse's own order comes in two parts, of which one is exchanged.
  const items = [{ sku, qty: 20, price: 5 }]
  await post('/pur/order/save', { supplier_id: '', expect_date: '', wh: 'WH-02', items }, 'manager')
  const [{ iid }] = (await get('/lists/window?list=purchases')).rows
  const arrival = { iid, why: '规格不符', wh: 'WH-02', loc: '' }
  const first = { ...arrival, seen: { got: 0 }, total: 15, good: 12.5 }
  const { returnNo } = await post('/pur/receipt/create', first)
  await post('/pur/return/close', { no: returnNo, way: '换货' })
  await post('/pur/receipt/create', { ...arrival, seen: { got: 12.5 }, total: 7.5, good: 7.5 })

  // A colleague issues some while the shelf is counted.
  const count = (sys: number) =>
    post('/wms/count/submit', { wh: 'WH-01', by: '', lines: [{ sku, sys, real: 69 }] })
  await post('/wms/doc/book', { ...booking, kind: '出库', qty: 30.5 }, 'manager')
  await expect(count(100)).rejects.toThrow('45 号圆钢 100 → 69.5 公斤')
  await post('/wms/count/approve', { no: (await count(69.5)).count.no }, 'manager')

  const { list } = await get('/stock/list?kw=45')
  expect(list).toMatchObject([
    { wh: '原料仓', qty: 69, loc: 'B-03' },
    { wh: '线边仓', qty: 400, loc: 'L-01' },
    { wh: '成品仓', qty: 20 },
  ])
  expect(await get('/stock/summary')).toMatchObject({ cnt: 1, value: 489 * 5 })
  // Each movement has its document.
  const documents: { kind: string; qty: number }[] = (await get('/wms/docs')).list
  const signs: Record<string, number> = { 入库: 1, 出库: -1, 盘点: -1 }
  expect(sum(documents, ({ kind, qty }) => (signs[kind] ?? 0) * qty)).toBe(489)
})

test('the count by which a company takes in what it has brought along is no gain, the next one is', async () => {
  const { post, get } = await openCompany(app, 712)
  await post('/fin/opening/import', { text: '1403,原材料,500,\n4001,实收资本,,500', replace: true })
  const { sku } = await post('/mat/save', material({ name: '白卡纸', unit: '张', price: 5 }))
  const count = async (sys: number, real: number) => {
    const { count } = await post('/wms/count/submit', { wh: 'WH-01', by: '', lines: [{ sku, sys, real }] })
    await post('/wms/count/approve', { no: count.no }, 'manager')
  }
  await count(0, 100)
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 500, gap: 0, causes: [], rests: [] })
  await count(100, 102)
  expect(await get('/fin/stock/gap')).toMatchObject({
    gap: 10,
    causes: [{ what: '盘点盈亏', amount: 10 }],
    rests: [],
  })
})

test('opening stock that is priced after its count is worth what the opening balances say', async () => {
  const { post, get } = await openCompany(app, 714)
  await post('/fin/opening/import', { text: '1403,原材料,1890,\n4001,实收资本,,1890', replace: true })
  const { sku } = await post('/mat/save', material({ name: '纸箱', unit: '个', price: 0 }))
  const lines = [{ sku, sys: 0, real: 630 }]
  const { count } = await post('/wms/count/submit', { wh: 'WH-01', by: '', lines })
  await post('/wms/count/approve', { no: count.no }, 'manager')
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 0, gap: -1890 })
  await post('/mat/edit', { sku, was: { price: 0 }, now: { price: 3 } })
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1890, gap: 0, causes: [], rests: [] })
  // A later change of the price is no matter of what lies there.
  await post('/mat/edit', { sku, was: { price: 3 }, now: { price: 4 } })
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1890, gap: 0 })
})

test('more differences than a supervisor sees through at once become several counts', async () => {
  const { inside, post } = await openCompany(app, 715)
  const skus = Array.from({ length: 501 }, (_, at) => `M-${at}`)
  const fresh = { name: '螺丝', unit: '个', cat: '其他' }
  await inside((change) =>
    stockShelf(
      change,
      skus.map((sku) => ({ sku, wh: 'WH-01', qty: 0, fresh })),
    ),
  )
  const lines = skus.map((sku) => ({ sku, sys: 0, real: 2 }))
  const { count, others } = await post('/wms/count/submit', { wh: 'WH-01', by: '', lines })
  expect([count, ...others]).toMatchObject([
    { items: 500, diff: '+1000' },
    { items: 1, diff: '+2' },
  ])
  await post('/wms/count/approve', { no: others[0].no }, 'manager')
  expect(await inside((change) => stockAt(change, 'M-500', 'WH-01'))).toMatchObject({ qty: 2 })
})

test('at the end of a month of changing prices, the books hold what the shelves are worth, and sales cost what a reckoning by hand says', async () => {
  const { inside, post, get } = await openCompany(app, 711)
  await post('/fin/opening/import', { text: '1403,原材料,1000,\n4001,实收资本,,1000', replace: true })
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '公斤', price: 10 }))
  const booking = { sku, wh: 'WH-01', loc: '', rel: '', by: '' }
  const lot = (batch_no: string, qty: number, exp_date = '') =>
    post('/inv/batch/in', { sku, batch_no, qty, exp_date })

  // 100 kg at 10, and a tenth of a ton at 13: 200 kg for 2,300.
  await post('/wms/doc/book', { ...booking, kind: '入库', qty: 100 })
  await lot('L1', 100)
  const { id: supId } = await post('/archive/add', { ...CONTACT, kind: 'supplier', name: '宝山' })
  const order = { ...CONTRACT, supId, sku, name: '钢板', qty: 0.1, unit: '吨', price: 13_000 }
  const { no: po } = await post('/pur/po/save', order)
  // Whoever takes them in by hand is asked whether they are these.
  expect(await get(`/pur/awaited?sku=${sku}`)).toMatchObject([{ no: po, qty: 0.1, unit: '吨' }])
  expect(await get('/pur/coming')).toEqual({ [sku]: '100 公斤' })
  await post('/pur/po/receive', { ...PROOF, po, whId: 'WH-01', bin: 'A-01', counts: [{ ok: 0.1, bad: 0 }] })
  await lot('L2', 100)

  // 100 kg are laid at the line for 1,150, and 20 of them come back: 120 kg for 1,380, and the order bears 920.
  const bill = { product_code: 'G1', product_name: '货架', mat_name: '', sku, qty: 5, loss_pct: 0 }
  await post('/cost/bom/save', bill)
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '远山', credit: 50_000 })
  const items = [{ product_code: 'G1', product_name: '货架', unit: '个', qty: 20, price: 200 }]
  const sold = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no } = await post('/so/save', { ...sold, items })
  const work = { order: order_no, qty: 20, unit: '个', machine: '', team: '', plan: '', due: '' }
  const { no: wo } = await post('/prod/wo/save', work)
  await post('/bom/pick', { no: wo })
  await post(
    '/wms/doc/book',
    { ...booking, kind: '出库', wh: 'WH-05', qty: 20, rel: `${wo} 退料` },
    'manager',
  )
  await post('/wms/doc/book', { ...booking, kind: '入库', qty: 20, rel: `${wo} 退料` }, 'manager')
  await lot('L3', 20, dayText(5))

  // 30 kg at 20 lie in another warehouse: 150 kg for 1,980, at 13.20.
  const [line] = [{ sku, qty: 30, price: 20 }]
  await post('/pur/order/save', { supplier_id: '', expect_date: '', wh: 'WH-02', items: [line] }, 'manager')
  const [{ iid }] = (await get('/lists/window?list=purchases')).rows
  await post('/pur/receipt/create', { iid, total: 30, good: 30, why: '—', wh: 'WH-02', loc: '' }, 'manager')
  await lot('L4', 30)

  // 20 kg are scrapped, 5 are missing, and 10 are sold as they are.
  const [{ id }] = await get('/lot/list')
  await post('/lot/dispose', { id, way: '报废' })
  const counted = { wh: 'WH-01', by: '', lines: [{ sku, sys: 100, real: 95 }] }
  await post('/wms/count/approve', { no: (await post('/wms/count/submit', counted)).count.no }, 'manager')
  const shipment = { party, order: '', sku, whId: 'WH-02', loc: '', qtyN: 10, qty: '10 公斤', amount: 300 }
  await post('/sales/shipment/save', { ...shipment, carrier: '', st: '待发货' })

  await post('/prod/wo/report', { no: wo, qty: 20 })
  await post('/prod/wo/receive', { no: wo, qty: 20, wh: 'WH-02', loc: '', quality: '合格' })
  await post('/so/deliver', { order_id })

  // The accountant has booked the 10 kg already. The month's voucher adds the other 25.
  const cost = [
    { code: '6401', debit: 132, credit: 0 },
    { code: '1403', debit: 0, credit: 132 },
  ]
  const voucher = { period: thisMonth(), vdate: dayText(), attach: 0, summary: '结转成本', items: cost }
  await post('/fin/voucher', { id: 0, ...voucher })
  const gap = await get('/fin/stock/gap')
  expect(gap).toMatchObject({ worth: 1518, booked: 1848, gap: -330, rests: [] })
  expect(gap.causes.map(({ what, amount }: any) => [what, amount])).toEqual([
    ['盘点盈亏', -66],
    ['报废', -264],
  ])
  await post('/fin/stock/settle')
  await expect(post('/fin/stock/settle')).rejects.toThrow('已与原材料科目一致')

  await inside(async ({ sql, session }) => {
    const lines = await sql<{ code: string; cents: number }>`
      select code, sum(debit - credit) as cents from fin_lines where company = ${session.company} group by code`
    const books = Object.fromEntries(lines.map(({ code, cents }) => [code, Number(cents) / 100]))
    expect(books).toMatchObject({ 1403: 518, 5001: 0, 6401: 920 + 132, 6602: 66 + 264 })
  })
  const shelves = (await get('/stock/list?kw=钢板')).list
  expect(shelves.map(({ qty }: any) => qty)).toEqual([95, 0, 20])
  const lots = (await get('/inv/batch')).list.filter((each: any) => each.sku === sku)
  expect(lots.map(({ batch_no, qty }: any) => [batch_no, qty])).toEqual([['L2', 95], ['L4', 20]]) // prettier-ignore
  for (const [wh, held] of [
    ['WH-01', 95],
    ['WH-02', 20],
  ] as const) {
    // prettier-ignore
    const { list } = await get(`/wms/docs?sku=${sku}`)
    const own = list.filter((document: any) => document.wh === wh)
    expect(sum(own, ({ kind, qty }: any) => (['入库', '盘盈'].includes(kind) ? qty : -qty))).toBe(held)
  }
})
