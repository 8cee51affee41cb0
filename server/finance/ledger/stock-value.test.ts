import { afterEach, expect, test, vi } from 'vitest'
import { dayText, thisMonth } from '../../../api/times'
import { PURCHASES } from '../../purchasing/orders/orders'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'

const app = await shareTestApp()
afterEach(() => void vi.useRealTimers())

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
  const gap = async () => {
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
  expect(await gap()).toEqual([['6401', -30], 0])

  const { vno } = await post('/fin/stock/settle')
  expect(await gap()).toEqual([0])
  const { list } = await get(`/fin/voucher/list?period=${thisMonth()}`)
  await post('/fin/voucher/del', { id: list.find((each: any) => each.vno === vno).id })
  expect(await gap()).toEqual([['6401', -30], 0])
  await post('/fin/stock/settle')

  await sell(4)
  await takeIn(4)
  expect(await gap()).toEqual([['6401', -40], 40])
  expect(await post('/fin/stock/settle', { rest: '6401' })).toEqual({})
  expect(await gap()).toEqual([0])
  // Goods that wait for their supplier's bill are owed.
  await takeIn(3)
  await post('/fin/stock/settle', { rest: '2202' })
  const [newest] = (await get(`/fin/voucher/list?period=${thisMonth()}`)).list
  expect(newest).toMatchObject({ debit: 30, credit: 30 })
})

test('an invoice for accepted goods settles their debt, and its tax lowers what they have cost', async () => {
  const { inside, post, get } = await openCompany(app, 55)
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const texts = { cat: '', contact: '', phone: '', addr: '', term: '', mats: [] }
  const { id: supplier_id } = await post('/pur/vendor/save', { ...texts, name: '金桥钢材' })
  async function buy() {
    const order = { supplier_id, expect_date: dayText(), wh: 'WH-02', items: [{ sku, qty: 10, price: 113 }] }
    const { id } = await post('/pur/order/save', order)
    const line = (await inside((change) => PURCHASES.all(change))).find(({ oid }) => oid === id)!
    await post('/pur/receipt/create', {
      iid: line.iid,
      total: 10,
      good: 10,
      why: '其他',
      wh: 'WH-02',
      loc: '',
    })
  }
  async function balances(...codes: string[]) {
    const { list } = await get(`/fin/trial?period=${thisMonth()}`)
    return codes.map((code) => list.find((each: { code: string }) => each.code === code)?.end ?? 0)
  }
  await buy()
  const blank = { code: '', idate: '', seller_taxno: '', check_code: '', category: '', applicant: '' }
  const invoice = { ...blank, id: 0, itype: 'special', seller: '金桥钢材', amount: 1000, tax: 130, total: '' }
  const { id } = await post('/fin/invoice/save', { ...invoice, number: '10000001' })
  await expect(post('/fin/invoice/to-voucher', { ids: [id], twins: {} })).rejects.toThrow(
    '金桥钢材 已验收的货物还有 ¥1,130 未付。发票 10000001（¥1,130）是这些货的吗？',
  )
  await post('/fin/invoice/to-voucher', { ids: [id], twins: { [`invoice ${id}`]: 'same' } })
  expect(await balances('1403', '2202', '2221', '1002', '6602')).toEqual([1000, 0, -130, -1130, 0])
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1000, gap: 0 })

  // By hand, after half of the goods was sold.
  await buy()
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '远山', credit: 50_000 })
  const shipment = { party, order: '', sku, whId: 'WH-02', loc: '', amount: 3000, carrier: '', st: '待发货' }
  await post('/sales/shipment/save', { ...shipment, qtyN: 10, qty: '10 张' })
  const items = [
    { code: '2221', debit: 130, credit: 0 },
    { code: '1403', debit: 0, credit: 130 },
  ]
  const head = { id: 0, period: thisMonth(), vdate: dayText(), attach: 0, summary: '进项税额' }
  const { id: voucher } = await post('/fin/voucher', { ...head, items })
  const sold = { code: '6401', amount: -1065 }
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 935, causes: [sold], rest: 0 })
  await post('/fin/voucher/del', { id: voucher })
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1065, causes: [sold], rest: 0 })
  await post('/fin/voucher', {
    ...head,
    items: items.map((line) => ({ ...line, debit: line.debit * 10, credit: line.credit * 10 })),
  })
  // More than lies there: what was sold had cost less.
  expect(await get('/fin/stock/gap')).toMatchObject({
    worth: 0,
    causes: [{ amount: -1065 }, { amount: 235 }],
    rest: 0,
  })
})

test('a voucher that leaves the books gives back what it has changed in the cost of goods', async () => {
  const { post, get, months, ...books } = await openBooks(app, 56)
  const [month] = months
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const steel = await books.supplier('金桥钢材')
  const newest = async () => (await get(`/fin/voucher/list?period=${month}`)).list[0]
  const worth = (value: number) =>
    expect(get('/fin/stock/gap')).resolves.toMatchObject({ worth: value, gap: 0 })
  await books.buy(steel, sku, 10, 113)

  // The tax is written into the purchase's own voucher, and out of it.
  const { id } = await newest()
  const lines = (goods: number, tax: number) => [
    { code: '1403', debit: goods, credit: 0 },
    ...(tax ? [{ code: '2221', debit: tax, credit: 0 }] : []),
    { code: '2202', debit: 0, credit: goods + tax },
  ]
  const [whole, split] = [lines(1130, 0), lines(1000, 130)]
  await post('/fin/voucher', { id, was: { items: whole }, now: { items: split } })
  await worth(1000)
  await post('/fin/voucher', { id, was: { items: split }, now: { items: whole } })
  await worth(1130)

  // Dearer than the order.
  await books.invoice('10000001', '金桥钢材', 1100, 143)
  await worth(1100)
  await post('/fin/voucher/del', { id: (await newest()).id })
  await worth(1130)

  // Paid by hand before the invoice was entered.
  await books.voucher('2202', '1002', 1130, '付金桥钢材货款')
  await books.invoice('10000002', '金桥钢材', 1000, 130)
  await worth(1000)
  const { list } = await get(`/fin/trial?period=${month}`)
  expect(list.map(({ code, end }: { code: string; end: number }) => [code, end])).toEqual([
    ['1002', -1130],
    ['1403', 1000],
    ['2202', 0],
    ['2221', -130],
  ])
})
