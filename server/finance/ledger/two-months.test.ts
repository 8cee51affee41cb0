/**
 * Two months of a trading company, entered on its screens and closed from them, against a book that is kept by hand beside
 * them.
 */
import { afterAll, expect, test, vi } from 'vitest'
import type { Employee } from '../../../api/org/people'
import { dayText, instantOf, lastDayOf, monthBefore, thisMonth } from '../../../api/times'
import { PURCHASES } from '../../purchasing/orders/orders'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { saveEmployee } from '../../testing/employees'
import { material } from '../../testing/materials'

const app = await shareTestApp()
const IMAGE = 'data:image/png;base64,AAAA'
const [second, first] = [thisMonth(), monthBefore(thisMonth())]
afterAll(() => void vi.useRealTimers())
const on = (day: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(day) + 36e5 })

/** The book that is kept by hand: each month's balances, a debit above 0. */
const kept = { [first]: new Map<string, number>(), [second]: new Map<string, number>() }
function keep(month: string, lines: Record<string, number>) {
  expect(Object.values(lines).reduce((sum, amount) => sum + amount, 0)).toBeCloseTo(0)
  for (const each of [first, second].filter((other) => other >= month))
    for (const [code, amount] of Object.entries(lines))
      kept[each]!.set(code, Math.round(((kept[each]!.get(code) ?? 0) + amount) * 100) / 100)
}

test('the ledger, the partners’ debts and the tax equal the hand-kept book, also in the closed month', async () => {
  on(`${first}-03`)
  const company = 770
  const { inside, post, get } = await openCompany(app, company)
  await inside(({ sql }) => sql`update companies set created_at = ${Date.now()} where id = ${company}`)
  const voucher = (debit: string, credit: string, amount: number, summary: string) => {
    const items = [
      { code: debit, debit: amount, credit: 0 },
      { code: credit, debit: 0, credit: amount },
    ]
    return post('/fin/voucher', { id: 0, period: thisMonth(), vdate: dayText(), attach: 0, summary, items })
  }
  await voucher('1002', '4001', 100_000, '股东投入')
  keep(first, { 1002: 100_000, 4001: -100_000 })
  await voucher('1001', '1002', 5000, '提取现金')
  keep(first, { 1001: 5000, 1002: -5000 })

  // Steel for the store, with its invoice.
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const texts = { cat: '', contact: '', phone: '', addr: '', term: '', mats: [] }
  const { id: supplier_id } = await post('/pur/vendor/save', { ...texts, name: '金桥钢材' })
  async function buy(qty: number) {
    const order = { supplier_id, expect_date: dayText(), wh: 'WH-02', items: [{ sku, qty, price: 113 }] }
    const { id, waits } = await post('/pur/order/save', order)
    if (waits) await post('/pur/order/approve', { id, status: 1 })
    const line = (await inside((change) => PURCHASES.all(change))).find(({ oid }) => oid === id)!
    const arrival = { iid: line.iid, total: qty, good: qty, why: '其他', wh: 'WH-02', loc: '' }
    await post('/pur/receipt/create', arrival)
  }
  const blank = { code: '', idate: '', seller_taxno: '', check_code: '', category: '', applicant: '' }
  async function invoice(number: string, seller: string, amount: number, tax: number) {
    const paper = { ...blank, id: 0, itype: 'special', seller, number, amount, tax, total: '' }
    const { id } = await post('/fin/invoice/save', paper)
    return post('/fin/invoice/to-voucher', { ids: [id], twins: { [`invoice ${id}`]: 'same' } })
  }
  await buy(40)
  keep(first, { 1403: 4520, 2202: -4520 })
  await invoice('10000001', '金桥钢材', 4000, 520)
  keep(first, { 2202: 4520, 1002: -4520 })
  keep(first, { 2221: 520, 1403: -520 })

  // Half of it is sold, invoiced, and paid in cash.
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '北岸机械' })
  async function sell(qty: number, price: number) {
    const items = [{ product_code: sku, product_name: '钢板', unit: '张', qty, price }]
    const order = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id, order_no } = await post('/so/save', { ...order, items })
    const goods = { sku, whId: 'WH-02', loc: '', qtyN: qty, qty: `${qty} 张`, amount: qty * price }
    await post('/sales/shipment/save', { party, order: order_no, ...goods, carrier: '', st: '已发货' })
    await post('/so/deliver', { order_id })
    return order_no
  }
  const order = await sell(20, 226)
  keep(first, { 1122: 4520, 6001: -4520 })
  expect(await get('/sales/uninvoiced')).toEqual([{ order, cus: '北岸机械', amount: 4520 }])
  const { id: paper } = await post('/sales/invoice/save', { party, order, amt: 4000, taxRate: 13, title: '' })
  await post('/sales/invoice/issue', { id: paper })
  keep(first, { 6001: 520, 2221: -520 })
  const [bill] = (await get('/ar/list')).list
  await post('/ar/receive', { id: bill.id, amount: '4500', way: '现金', at: dayText() })
  keep(first, { 1001: 4500, 1122: -4500 })

  on(lastDayOf(first))
  await post('/fin/stock/settle')
  keep(first, { 6401: 2000, 1403: -2000 })
  const closed = { ...kept }
  expect(closed[first]!.get('1403')).toBe(2000)

  // In the next month, the cash turns out to have been 4,520, and January's wages are paid for the first time.
  on(`${second}-02`)
  const [receipt] = await get(`/ar/receipts?id=${bill.id}`)
  await post('/sales/payment/undo', { no: receipt.no })
  await post('/ar/receive', { id: bill.id, amount: '4520', way: '现金', at: receipt.at })
  keep(first, { 1001: 20, 1122: -20 })

  await post('/hr/emp/enrol')
  await voucher('1221', '1001', 500, '陈国梁 借支')
  keep(second, { 1221: 500, 1001: -500 })
  await inside(({ sql }) => sql`update members set role = 'admin' where company = ${company} and user_id = 3`)
  const token = await app.signIn('staff', company)
  for (const { no, name, dept } of (await get('/hr/emps')) as Employee[])
    await saveEmployee(app, token, { no, name, dept, pos: '', salary: 6000, join: '2020-01-01' })
  const slip = await get(`/hr/pay/slip?month=${first}&no=E002`)
  const { deduct } = slip
  await post('/hr/pay/edit', { month: first, no: 'E002', was: { deduct }, now: { deduct: deduct + 500 } })
  const { no: calculation } = await post('/hr/pay/submit', { month: first, dept: '全部部门', note: '' })
  const proof = { amt: 1, date: dayText(), way: '银行转账', serial: '', imgs: [IMAGE] }
  for (let { st, step } = await get(`/approval/doc?no=${calculation}`); st === '待审批';)
    ({ st, step } = await post('/approval/decide', { no: calculation, step, ok: true, op: '', proof }))
  const { slips } = await get(`/hr/pay/sheet?month=${first}`)
  await post('/hr/pay/pay', { month: first })
  for (const { base, ot, perf, bonus, ins, fund, tax, deduct: cut, no } of slips) {
    const repaid = no === 'E002' ? 500 : 0
    const gross = base + ot + perf + bonus - (cut - repaid)
    keep(first, { 6602: gross, 2211: -gross })
    keep(second, {
      2211: gross,
      1002: -(gross - ins - fund - tax - repaid),
      2241: -(ins + fund),
      2221: -tax,
      1221: -repaid,
    })
  }

  // Goods of the purchase hub: 300 were paid ahead, and the invoice is 20 lower than the order.
  const { id: supId } = await post('/archive/add', {
    kind: 'supplier',
    name: '远山包装',
    contact: '',
    tel: '',
    addr: '',
    tag: '',
  })
  const terms = { unit: '', contractNo: '', payTerm: '', terms: '' }
  const { no: po } = await post('/pur/po/save', {
    supId,
    name: '木箱',
    qty: 10,
    price: 113,
    expectDate: dayText(),
    ...terms,
  })
  const transfer = { date: '', way: '银行转账', serial: '', proof: [IMAGE] }
  await post('/pur/prepay/save', { ...transfer, supId, po, amt: 300, budgetItem: '', memo: '' })
  keep(second, { 1123: 300, 1002: -300 })
  const signed = { name: '王', img: IMAGE }
  const signs = { delivery: signed, receiver: signed, reviewer: signed }
  const photos = { delivery: [IMAGE], receipt: [IMAGE] }
  await post('/pur/po/receive', {
    po,
    date: '',
    whId: 'WH-01',
    bin: 'A-02',
    counts: [{ ok: 10, bad: 0 }],
    photos,
    signs,
  })
  keep(second, { 1403: 1130, 2202: -1130 })
  const number = '20000001'
  const paid = { type: '增值税专用发票', code: '', no: number, date: dayText(), amt: 1110, img: [IMAGE] }
  const request = { po, planDate: '', budgetItem: '', memo: '', amt: 1110, invoice: paid }
  const payment = await post('/pur/pay/request', request)
  expect(payment).toMatchObject({ amt: 1110, offset: 300 })
  keep(second, { 2202: 300, 1123: -300 })
  await post('/pur/pay/confirm', { ...transfer, no: payment.no, cash: 810, isFinal: true })
  keep(second, { 2202: 810, 1002: -810 })
  keep(second, { 2202: 20, 1403: -20 })
  await invoice(number, '远山包装', 982.3, 127.7)
  keep(second, { 2221: 127.7, 1403: -127.7 })
  expect((await get('/pur/accounts')).find((each: { supId: string }) => each.supId === supId)).toMatchObject({
    payable: 0,
  })

  // The steel supplier buys, too: what it owes settles a part of what it is owed.
  await buy(10)
  keep(second, { 1403: 1130, 2202: -1130 })
  expect(await get('/pur/receipt/owed')).toBe(1130)
  await voucher('2202', '1002', 1130, '支付金桥钢材货款')
  keep(second, { 2202: 1130, 1002: -1130 })
  expect(await get('/pur/receipt/owed')).toBe(0)

  for (const period of [first, second]) {
    const { list, balanced } = await get(`/fin/trial?period=${period}`)
    expect(balanced).toBe(true)
    const signed = await Promise.all(
      list.map(async ({ code, end }: { code: string; end: number }) => {
        const { side } = (await import('../../../api/finance/ledger/subjects')).SUBJECTS.get(code)!
        return [code, side === 'debit' ? end : -end]
      }),
    )
    const byHand = [...kept[period]!].filter(([, amount]) => amount)
    expect(signed.filter(([, amount]) => amount).sort(), period).toEqual(byHand.sort())
    const report = await get(`/fin/report?period=${period}`)
    expect(report).toMatchObject({ balanced: true, cash_match: true })
    expect(report.cash_bs).toBeCloseTo(kept[period]!.get('1001')! + kept[period]!.get('1002')!)
  }
  const partsOf = async (code: string) => (await get(`/fin/ledger?period=${second}&code=${code}`)).parts
  expect(await partsOf('2202')).toMatchObject([
    { name: '金桥钢材', end: 0 },
    { name: '远山包装', end: 0 },
  ])
  expect(await partsOf('1221')).toMatchObject([{ name: '陈国梁', end: 0 }])
  // Each question was answered by what it was; none was asked in vain.
  expect(await inside(({ sql }) => sql`select id from told_apart where company = ${company}`)).toEqual([])
  const { items } = await get('/fin/health')
  const stock = items.find(({ name }: { name: string }) => name === '库存成本')
  expect(stock, stock.hint).toMatchObject({ state: 'ok' })
})
