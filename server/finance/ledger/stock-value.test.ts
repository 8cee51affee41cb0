import { expect, test } from 'vitest'
import { dayText, thisMonth } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'

const app = await shareTestApp()

test('what was booked by hand counts once, a deleted voucher can be made again, and a sale that came back needs none', async () => {
  const { post, get } = await openCompany(app, 54)
  const { sku } = await post('/mat/save', material({ name: '圆钢', unit: '公斤', price: 10 }))
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '远山', credit: 50_000 })
  const shipment = { party, order: '', sku, whId: 'WH-02', loc: '', amount: 100, carrier: '', st: '待发货' }
  const sell = (qtyN: number) => post('/sales/shipment/save', { ...shipment, qtyN, qty: `${qtyN} 公斤` })
  const takeIn = (qty: number) =>
    post('/wms/doc/book', { kind: '入库', sku, wh: 'WH-02', qty, loc: '', rel: '', by: '' })
  const book = (debited: string, credited: string, amount: number) => {
    const items = [
      { code: debited, debit: amount, credit: 0 },
      { code: credited, debit: 0, credit: amount },
    ]
    const head = { id: 0, period: thisMonth(), vdate: dayText(), attach: 0, summary: '手工' }
    return post('/fin/voucher', { ...head, items })
  }
  const told = async () => {
    const { causes, rest } = await get('/fin/stock/gap')
    return [...causes.map(({ code, amount }: any) => [code, amount]), rest]
  }

  // Bought, sent back to the supplier and partly sold: all but 30 yuan of it is in the books already.
  await takeIn(100)
  await post('/inv/batch/in', { sku, qty: 20, exp_date: dayText(5) })
  const [{ id }] = await get('/lot/list')
  await post('/lot/dispose', { id, way: '退货' })
  await sell(5)
  await book('1403', '2202', 1000)
  await book('2202', '1403', 200)
  await book('6401', '1403', 20)
  expect(await told()).toEqual([['6401', -30], 0])

  const { vno } = await post('/fin/stock/settle')
  expect(await told()).toEqual([0])
  const { list } = await get(`/fin/voucher/list?period=${thisMonth()}`)
  await post('/fin/voucher/del', { id: list.find((each: any) => each.vno === vno).id })
  expect(await told()).toEqual([['6401', -30], 0])
  await post('/fin/stock/settle')

  await sell(4)
  await takeIn(4)
  expect(await told()).toEqual([['6401', -40], 40])
  expect(await post('/fin/stock/settle', { rest: '6401' })).toEqual({})
  expect(await told()).toEqual([0])
  // Goods that wait for their supplier's bill are owed.
  await takeIn(3)
  await post('/fin/stock/settle', { rest: '2202' })
  const [newest] = (await get(`/fin/voucher/list?period=${thisMonth()}`)).list
  expect(newest).toMatchObject({ debit: 30, credit: 30 })
})
