/*
 * Drives one material through the endpoints: opening stock, two purchases, a rename, an issue and
 * a stock count, then checks that rows, value and documents agree. Each step builds on the
 * quantities left by those before it, so changing one amount changes the totals expected at the
 * end.
 */
import { expect, test } from 'vitest'
import { sum } from '../../api/money'
import { dayText } from '../../api/times'
import { shareTestApp } from '../testing/app'
import { openCompany } from '../testing/company'
import { material } from '../testing/materials'

const app = await shareTestApp()
const PICTURE = 'data:image/png;base64,AAAA'

test('a material lives through a month with two storekeepers, two units, three warehouses and a new name', async () => {
  const { post, get } = await openCompany(app, 710)
  const { sku } = await post(
    '/mat/save',
    material({ name: '圆钢', cat: '钢材', unit: '公斤', price: 5, loc: 'B-03' }),
  )
  const booking = { sku, wh: 'WH-01', loc: '', rel: '', by: '' }
  await post('/wms/doc/book', { ...booking, kind: '入库', qty: 100 })

  // Half a ton is ordered from the archive's supplier, and arrives at the lines.
  const contact = { contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await post('/archive/add', { ...contact, kind: 'supplier', name: '宝山' })
  const contract = { contractNo: '', payTerm: '', terms: '', expectDate: dayText() }
  // 5000 a ton is 5 a kilo, the same as the material's own price, so the final value can be
  // checked with a single price.
  const order = { ...contract, supId, sku, name: '圆钢', qty: 0.5, price: 5000 }
  await expect(post('/pur/po/save', { ...order, unit: '张' })).rejects.toThrow('按「公斤」计量')
  const { no: po } = await post('/pur/po/save', { ...order, unit: '吨' })
  const signed = { name: '王', img: PICTURE }
  const proof = {
    photos: { delivery: [PICTURE], receipt: [PICTURE] },
    signs: { delivery: signed, receiver: signed, reviewer: signed },
  }
  // Of the half ton ordered only 0.4 arrives, which enters the stock as 400 公斤.
  const counts = [{ ok: 0.4, bad: 0 }]
  await post('/pur/po/receive', { ...proof, po, date: '', whId: 'WH-05', bin: 'L-01', counts })

  // The rename comes while stock is on hand, and the count's refusal further down must already
  // quote the new name.
  await post('/mat/edit', { sku, was: { name: '圆钢' }, now: { name: '45 号圆钢' } })

  // The warehouse's own order comes in two parts, of which one is exchanged.
  const items = [{ sku, qty: 20, price: 5 }]
  await post('/pur/order/save', { supplier_id: '', expect_date: '', wh: 'WH-02', items }, 'manager')
  const [{ iid }] = (await get('/lists/window?list=purchases')).rows
  const arrival = { iid, why: '规格不符', wh: 'WH-02', loc: '' }
  // 15 arrive and 12.5 are good, which leaves 2.5 for the return that is exchanged.
  const first = { ...arrival, seen: { got: 0 }, total: 15, good: 12.5 }
  const { returnNo } = await post('/pur/receipt/create', first)
  await post('/pur/return/close', { no: returnNo, way: '换货' })
  // The 5 still to come and the 2.5 exchanged make 7.5, and with the first 12.5 the order's 20 are
  // complete. `seen` has to name the 12.5 already received.
  await post('/pur/receipt/create', { ...arrival, seen: { got: 12.5 }, total: 7.5, good: 7.5 })

  // A colleague issues some while the shelf is counted.
  const count = (sys: number) =>
    post('/wms/count/submit', { wh: 'WH-01', by: '', lines: [{ sku, sys, real: 69 }] })
  await post('/wms/doc/book', { ...booking, kind: '出库', qty: 30.5 }, 'manager')
  // The issue has brought the shelf from 100 to 69.5, so a count that started from 100 is refused.
  // The next one starts from 69.5 and finds 69, a loss of 0.5.
  await expect(count(100)).rejects.toThrow('45 号圆钢 100 → 69.5 公斤')
  await post('/wms/count/approve', { no: (await count(69.5)).count.no }, 'manager')

  const { list } = await get('/stock/list?kw=45')
  expect(list).toMatchObject([
    { wh: '原料仓', qty: 69, loc: 'B-03' },
    { wh: '线边仓', qty: 400, loc: 'L-01' },
    { wh: '成品仓', qty: 20 },
  ])
  // 69 + 400 + 20 = 489.
  expect(await get('/stock/summary')).toMatchObject({ cnt: 1, value: 489 * 5 })
  // Each movement has its document.
  const documents: { kind: string; qty: number }[] = (await get('/wms/docs')).list
  // Receipts of 100, 400, 12.5 and 7.5 make 520; less 30.5 issued and 0.5 lost in the count, that
  // is 489 again.
  const signs: Record<string, number> = { 入库: 1, 出库: -1, 盘点: -1 }
  expect(sum(documents, ({ kind, qty }) => (signs[kind] ?? 0) * qty)).toBe(489)
})
