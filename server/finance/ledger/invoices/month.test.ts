/** Thirty invoices of a month are booked on one screen, as the records propose, against a book that is kept by hand. */
import { afterAll, expect, test, vi } from 'vitest'
import type { InvoiceToBook } from '../../../../api/finance/ledger/invoices'
import { dayText } from '../../../../api/times'
import { shareTestApp } from '../../../testing/app'
import { on, openBooks } from '../../../testing/hand-kept'
import { material, newInvoice } from '../../../testing/materials'

const app = await shareTestApp()
// The test moves the clock with on(), so real time is put back once it is over.
afterAll(() => void vi.useRealTimers())
const IMAGE = 'data:image/png;base64,AAAA'

// Most lines of the hand-kept book are written where an invoice is entered, though the program
// posts them only when all are booked near the end. Until then the two books differ, so
// expectAlike has its place after the booking.
test('money, debts, stock and tax equal the hand-kept book', async () => {
  const { post, get, voucher, inside, ...books } = await openBooks(app, 890)
  const [, month] = books.months
  on(`${month}-20`)
  await inside(({ sql }) => sql`update members set role = 'admin' where company = 890 and user_id = 2`)
  // A positive figure is a debit and a negative one a credit. The figures of each call add up to
  // zero, so a new case has to balance too.
  const keep = (lines: Record<string, number>) => books.keep(month, lines)
  await voucher('1002', '4001', 500_000, '股东投入')
  keep({ 1002: 500_000, 4001: -500_000 })

  // Counting up from here gives a number of 8 digits that no earlier invoice has. The register
  // refuses other lengths and repeated numbers.
  let count = 40_000_000
  async function enter(seller: string, amount: number, tax: number, category = '', itype = 'special') {
    const about = { idate: dayText(), number: String(++count), seller }
    const paper = newInvoice({ ...about, itype, amount, tax, category })
    await post('/fin/invoice/save', paper)
    return paper.number
  }

  // Goods of the warehouse: unpaid in full and in part, dearer, a little cheaper, and paid by hand.
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  // Goods enter 1403 at the price of the order with its tax, 113 a sheet. That is why each invoice
  // below takes its tax out of 1403 again.
  async function buy(name: string, qty: number) {
    await books.buy(await books.supplier(name), sku, qty, 113)
    keep({ 1403: qty * 113, 2202: -qty * 113 })
  }
  await buy('金桥钢材', 10)
  await enter('金桥钢材', 1000, 130)
  keep({ 2202: 1130, 1002: -1130, 2221: 130, 1403: -130 })
  // Of 20 × 113 = 2260 the invoice covers 1017, and only that is paid. The other 1243 stay owed
  // and turn up in the last check of 2202.
  await buy('南坡五金', 20)
  await enter('南坡五金', 900, 117)
  keep({ 2202: 1017, 1002: -1017, 2221: 117, 1403: -117 })
  // The invoice says 1356 for goods taken in at 1243. The 113 more are added to the stock and the
  // tax of 156 leaves it, so 1403 changes by −43.
  await buy('东海进口', 11)
  await enter('东海进口', 1200, 156)
  keep({ 2202: 1243, 1002: -1356, 1403: 113 - 156, 2221: 156 })
  // Here 1356 were owed and 1333.40 are paid. The whole debt is cleared, and the 22.60 between
  // them lower the cost of the goods.
  await buy('北山铸造', 12)
  await enter('北山铸造', 1180, 153.4)
  keep({ 2202: 1356, 1002: -1333.4, 1403: -22.6 - 153.4, 2221: 153.4 })
  // The money left by hand before the invoice came, so booking may move the tax alone. A second
  // payment would show as 1469 too much on 1002.
  await buy('西岭型材', 13)
  await voucher('2202', '1002', 1469, '付西岭型材货款')
  await enter('西岭型材', 1300, 169)
  keep({ 2202: 1469, 1002: -1469, 1403: -169, 2221: 169 })
  // One transfer for two invoices.
  await buy('长河轴承', 30)
  // 1582 and 1808 make up the 3390 of the transfer, so neither invoice may be paid again.
  await voucher('2202', '1002', 3390, '付长河轴承货款')
  await enter('长河轴承', 1400, 182)
  await enter('长河轴承', 1600, 208)
  keep({ 2202: 3390, 1002: -3390, 1403: -390, 2221: 390 })

  // Goods of the purchase hub: unpaid, paid by its payment order, and paid ahead.
  const transfer = { date: '', way: '银行转账', serial: '', proof: [IMAGE] }
  async function order(name: string, price: number) {
    const blank = { contact: '', tel: '', addr: '', tag: '' }
    const { id: supId } = await post('/archive/add', { kind: 'supplier', name, ...blank })
    const terms = { unit: '个', contractNo: '', payTerm: '', terms: '', expectDate: dayText() }
    const { no: po } = await post('/pur/po/save', { supId, name: `${name}的货`, qty: 1, price, ...terms })
    return { supId, po }
  }
  async function receive(po: string, price: number) {
    const signed = { name: '王', img: IMAGE }
    const signs = { delivery: signed, receiver: signed, reviewer: signed }
    const photos = { delivery: [IMAGE], receipt: [IMAGE] }
    await post('/pur/po/receive', {
      po,
      date: '',
      whId: 'WH-01',
      bin: 'A-02',
      counts: [{ ok: 1, bad: 0 }],
      photos,
      signs,
    })
    keep({ 1403: price, 2202: -price })
  }
  // Nothing is paid for this one when it is booked: just the tax moves, and 2034 stay owed to the
  // end.
  await receive((await order('远山包装', 2034)).po, 2034)
  await enter('远山包装', 1800, 234)
  keep({ 1403: -234, 2221: 234 })
  // The payment order names the same invoice number and is confirmed before the booking, which
  // therefore has only the tax left to move.
  const { po } = await order('天一模具', 2147)
  await receive(po, 2147)
  const no = await enter('天一模具', 1900, 247)
  const invoice = { type: '增值税专用发票', code: '', no, date: dayText(), amt: 2147, img: [IMAGE] }
  const payment = await post('/pur/pay/request', {
    po,
    planDate: '',
    budgetItem: '',
    memo: '',
    amt: 2147,
    invoice,
  })
  await post('/pur/pay/confirm', { ...transfer, no: payment.no, cash: 2147 })
  keep({ 2202: 2147, 1002: -2147, 1403: -247, 2221: 247 })
  // This order is paid ahead but not received. Its invoice is the one that waits, so the book
  // keeps the prepayment and no tax.
  const { supId } = await order('华南电机', 2260)
  await post('/pur/prepay/save', { ...transfer, supId, po: '', amt: 2260, budgetItem: '', memo: '' })
  await enter('华南电机', 2000, 260)
  keep({ 1123: 2260, 1002: -2260 })

  // Assets: paid now, and paid ahead by hand.
  async function register(name: string, origin_value: number) {
    const texts = { cat: 'machine', spec: '', buy_date: dayText(), use_dept: '', location: '', keeper: '' }
    await post('/fin/asset/save', { id: 0, name, ...texts, origin_value, dep_years: 10, salvage_rate: 5 })
  }
  await register('激光机', 50_000)
  await enter('大族激光', 50_000, 6500)
  keep({ 1601: 50_000, 2221: 6500, 1002: -56_500 })
  await register('折弯机', 30_000)
  await books.supplier('亚威机床')
  // 33,900 is the price with its tax. The invoice uses up the prepayment, so 1123 ends at zero and
  // the bank pays once.
  await voucher('1123', '1002', 33_900, '预付亚威机床折弯机款')
  await enter('亚威机床', 30_000, 3900)
  keep({ 1601: 30_000, 2221: 3900, 1002: -33_900 })

  // Expenses that were paid by hand, ahead, and by a claim.
  await voucher('6602', '1002', 226, '付电话费')
  await enter('电信', 200, 26, '办公费')
  keep({ 6602: 200, 2221: 26, 1002: -226 })
  await books.supplier('精工热处理')
  await voucher('2202', '1002', 3616, '预付精工热处理')
  await enter('精工热处理', 3200, 416, '加工费')
  keep({ 5101: 3200, 2221: 416, 1002: -3616 })
  await post('/dept/save', { id: 0, name: '销售部', parent: 0, parentId: 0, code: '', head: '', note: '' })
  const { depts } = await get('/expense/choices')
  const claim = await post('/expense/claim', { dept: depts[0], item: '运输费用', amt: 327, memo: '' })
  await post('/expense/claim/decide', { no: claim.no, act: 'pass' }, 'manager')
  await enter('顺达物流', 300, 27, '运输费用')
  keep({ 6601: 300, 2221: 27, 1001: -327 })

  // The others are paid now. Only the tax of special invoices is deducted.
  for (let each = 1; each <= 15; each++) {
    // The tax of an even, normal invoice stays in the cost: for the second one, 6602 gets 402 + 24
    // = 426 and 2221 nothing.
    const isSpecial = each % 2 === 1
    await enter(`商户${each}`, 400 + each, 24, '办公费', isSpecial ? 'special' : 'normal')
    keep({ 6602: 400 + each + (isSpecial ? 0 : 24), 2221: isSpecial ? 24 : 0, 1002: -(424 + each) })
  }

  const { list, waiting, ...seen } = await get('/fin/invoice/to-book')
  expect(list).toHaveLength(30)
  const ids = list.map(({ id }: InvoiceToBook) => id)
  expect(waiting).toBe(1)
  // No choices are sent along, so all is booked as proposed. Of the 30 invoices, 29 get booked,
  // and the payments must equal those shown before.
  expect(await post('/fin/invoice/to-voucher', { ids, seen })).toMatchObject({
    created: 29,
    pays: seen.pays,
  })
  await books.expectAlike()
  expect(await get('/fin/stock/gap')).toMatchObject({ gap: 0 })
  const { parts } = await get(`/fin/ledger?period=${month}&code=2202`)
  // Sellers whose debt is settled are listed with an end of zero and are left out here.
  const owed = parts.filter(({ end }: { end: number }) => end)
  expect(owed.map(({ name, end }: { name: string; end: number }) => [name, end])).toEqual([
    ['南坡五金', 1243],
    ['远山包装', 2034],
  ])
  expect(await get('/fin/invoice/to-book', 'staff')).toBeUndefined()
})
