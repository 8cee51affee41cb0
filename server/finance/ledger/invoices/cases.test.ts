/** Whatever order an invoice, its goods and their payment come in, the seller's account nets itself. */
import { afterEach, expect, test, vi } from 'vitest'
import type { Choice, InvoiceToBook } from '../../../../api/finance/ledger/invoices'
import { foldedName } from '../../../../api/names'
import { dayText, instantOf, thisMonth } from '../../../../api/times'
import { OUTSIDE } from '../../../../api/warehouse/wanted'
import { PURCHASES } from '../../../purchasing/orders/orders'
import { shareTestApp } from '../../../testing/app'
import { on, openBooks } from '../../../testing/hand-kept'
import { material, newSupplier } from '../../../testing/materials'

/**
 * Drives invoice booking through the app's endpoints and checks what is left on the accounts. A
 * case opens fresh books with opened(), lets goods, payments and invoices come in on a clock it
 * sets, reads the proposals from to-book, books through to-voucher and compares the balances. The
 * order of calls matters, since a proposal depends on what was entered before it and on the day
 * the clock shows. The cases share one app, so the two counters below keep their books and invoice
 * numbers apart.
 */
const app = await shareTestApp()
// Cases set the clock with on(); without this, a day set by one of them would still hold in the
// next.
afterEach(() => void vi.useRealTimers())

/**
 * Raised before it is used, so the first case gets 931. Balances are read per company, and a
 * number used twice would mix two cases.
 */
let company = 930
let numbers = 50_000_000

/**
 * The clock goes to the 20th of the second month before anything is entered, which leaves room for
 * cases that go back 125 days or into the month before.
 */
async function opened() {
  const books = await openBooks(app, ++company)
  const { post, get, months } = books
  on(`${months[1]}-20`)
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '公斤', price: 10 }))
  const steel = await books.supplier('金桥钢材')
  // The total includes 13% tax: 1130 becomes 1000 and 130, and -113 becomes -100 and -13. The tax
  // is what remains after the amount is rounded, so both add up to the total to the cent: 850
  // gives 752.21 and 97.79.
  async function enter(total: number, category = '', seller = '金桥钢材', itype = 'special', idate = '') {
    const blank = { code: '', idate, seller_taxno: '', check_code: '', applicant: '' }
    const amount = Math.round((total / 1.13) * 100) / 100
    const tax = Math.round((total - amount) * 100) / 100
    const paper = {
      ...blank,
      id: 0,
      itype,
      number: String(++numbers),
      seller,
      amount,
      tax,
      total: '',
    }
    return (await post('/fin/invoice/save', { ...paper, category })).id as number
  }
  // Takes the first open invoice, and is undefined once none is left. Cases that look at one offer
  // therefore book or delete their earlier invoices first.
  const offer = async () => (await get('/fin/invoice/to-book')).list[0] as InvoiceToBook
  // `uses` goes by the invoice's id, but `how` by the folded name of the seller on top of the
  // list. A way to pay thus reaches the right seller only while the invoice to be booked is the
  // first one offered.
  async function book(id: number, uses?: string, how?: string) {
    const { seller } = (await offer()) ?? {}
    const paid = how && { [foldedName(seller)]: how }
    return post('/fin/invoice/to-voucher', { ids: [id], uses: uses && { [id]: uses }, paid })
  }
  // Zeros are dropped, so toEqual also proves that an account which isn't named has netted out. An
  // end is signed by its account's own side: stock 1403 at 1000 equals 2202 at 1130 plus 2221 at
  // -130, the tax to be deducted.
  async function ends() {
    const { list } = await get(`/fin/trial?period=${thisMonth()}`)
    const all = list.map(({ code, end }: { code: string; end: number }) => [code, end])
    return Object.fromEntries(all.filter(([, end]: [string, number]) => end))
  }
  return { ...books, sku, steel, enter, offer, book, ends }
}

// The first invoice is left as a debt by choice, the second by proposal: stillDue finds the
// earlier 1130 unpaid, so paymentsTo puts 'owed' before 'bank'.
test('goods on credit stay owed, and so do the next ones, until somebody pays them', async () => {
  const { sku, steel, enter, book, ends, get, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  const first = await enter(1130)
  const [{ payments }] = (await get('/fin/invoice/to-book')).sellers
  // The order counts, as the first way is taken where nobody chooses. With nothing owed from
  // before, that is the bank.
  expect(payments.map(({ key }: Choice) => key)).toEqual(['bank', 'owed'])
  expect(await book(first, undefined, 'owed')).toMatchObject({ created: 1, pays: 0 })
  expect(await ends()).toEqual({ 1403: 1000, 2202: 1130, 2221: -130 })
  await books.buy(steel, sku, 200, 11.3)
  // Nothing is chosen here, so the 0 shows what the proposal does by itself.
  expect(await book(await enter(2260))).toMatchObject({ created: 1, pays: 0 })
  // 3390 is 1130 and 2260 together. It clears 2202, which is why that account is absent from the
  // balances below.
  await books.voucher('2202', '1002', 3390, '付金桥钢材货款')
  expect(await ends()).toEqual({ 1403: 3000, 2221: -390, 1002: -3390 })
})

test('an invoice bears its seller’s full name, and the books a short one', async () => {
  const { sku, steel, enter, book, ends, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  // Were the long name taken for another seller, the delivery's 1130 would stay on 2202 and the
  // balances below would show it.
  expect(await book(await enter(1130, '', '上海金桥钢材有限公司'))).toMatchObject({ created: 1, pays: 1130 })
  expect(await ends()).toEqual({ 1403: 1000, 2221: -130, 1002: -1130 })
})

// 60 of 100 kg come at 10 and are invoiced at 600. The other 40 come by another purchase worth
// 400, whose invoice says 440. That is 10% more, within the fifth by which a price may differ.
test('goods that came after all may be dearer than those that came first', async () => {
  const { sku, steel, enter, book, ends, inside, post, ...books } = await opened()
  const items = [{ sku, qty: 100, price: 10 }]
  const { id, waits } = await post('/pur/order/save', {
    supplier_id: steel,
    expect_date: dayText(),
    wh: 'WH-02',
    items,
  })
  // A saved order may answer that it waits. It gets status 1 before anything is received on it.
  if (waits) await post('/pur/order/status', { id, status: 1 })
  const { iid } = (await inside((change) => PURCHASES.all(change)))[0]!
  await post('/pur/receipt/create', { iid, total: 60, good: 60, why: '其他', wh: 'WH-02', loc: '' })
  expect(await book(await enter(600))).toMatchObject({ created: 1, pays: 600 })
  // Ends the order with 40 kg still out, so that the purchase below brings these goods instead.
  await post('/pur/order/end', { iid })
  await books.buy(steel, sku, 40, 10)
  expect(await book(await enter(440))).toMatchObject({ created: 1, pays: 440 })
  // Stock holds both invoices without tax: 530.97 of the 600 and 389.38 of the 440 make 920.35.
  expect(await ends()).toMatchObject({ 1002: -1040, 1403: 920.35 })
})

// 50 kg were entered at 200, so 10000 stands against an invoice of 1130. The goods really cost
// 1000 without tax, or 20 a kilo, and the 30 kg still there are worth 600.
test('a price that was typed ten times too high is put right by the invoice', async () => {
  const { sku, steel, enter, offer, book, ends, get, post, ...books } = await opened()
  await books.buy(steel, sku, 50, 200)
  await post('/wms/doc/book', { kind: '出库', sku, wh: 'WH-02', qty: 20, loc: '', rel: '', by: '' })
  const id = await enter(1130)
  const { purposes, isSure } = await offer()
  // The gap of 8870 may be a wrong price, or other invoices may follow for the rest. The
  // accountant has to tell, so this can't be sure.
  expect(isSure).toBe(false)
  // forGoods offers two readings: a part of the goods with the rest invoiced later, and the whole
  // at a lower price. With a gap this large the part comes first, so the whole is looked up by its
  // text.
  const cheaper = purposes.find(({ text }) => text.includes('降价'))!
  await book(id, cheaper.key)
  expect(await ends()).toMatchObject({ 1002: -1130, 2221: -130 })
  // Had the part been booked, the other 8870 would still stand here as a debt.
  expect((await ends())[2202]).toBeUndefined()
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 600 })
})

// The second run uses up the goods before their invoice comes. They must still be found for it, as
// what is in stock doesn't decide what is invoiced.
test.each([0, 100])(
  'an invoice that comes four months after its payment is not paid again, with %s kg used',
  async (used) => {
    const { sku, steel, enter, book, months, post, ...books } = await opened()
    // 125 days is far beyond NEAR, so neither payment can be found merely by having the same
    // amount within 31 days.
    on(dayText(-125, instantOf(`${months[1]}-20`)))
    await books.buy(steel, sku, 100, 11.3)
    await books.voucher('2202', '1002', 1130, '付金桥钢材货款')
    await books.voucher('6602', '1002', 226, '付清源物业水费')
    const paper = { kind: '出库', sku, wh: 'WH-02', loc: '', rel: '', by: '' }
    if (used) await post('/wms/doc/book', { ...paper, qty: used })
    on(`${months[1]}-20`)
    // Newer goods of 2260 are still unpaid. The invoice of 1130 must go to the old delivery that
    // costs just that, not to a part of these.
    await books.buy(steel, sku, 200, 11.3)
    expect(await book(await enter(1130))).toMatchObject({ created: 1, pays: 0 })
    // The water bill is found by the seller's name in the voucher's text. For a single payment
    // that names the seller, its age doesn't count.
    expect(await book(await enter(226, '办公费', '清源物业'))).toMatchObject({ created: 1, pays: 0 })
  },
)

// The accrual has put 1130 on 6602 already. The invoice takes its tax of 130 out of that and
// leaves 1000; a second cost would make it 2130.
test.each(['2241', '2202'])('an accrual by hand on %s is no second cost', async (account) => {
  const { enter, offer, book, ends, ...books } = await opened()
  await books.voucher('6602', account, 1130, '计提本月金桥钢材加工费')
  const id = await enter(1130, '加工费')
  expect((await offer()).purposes[0]!.text).toContain('已挂账')
  // The choice 'owed' keeps the debt on the account where the accrual put it, so that account
  // still ends at 1130.
  await book(id, undefined, 'owed')
  expect(await ends()).toEqual({ 6602: 1000, [account]: 1130, 2221: -130 })
})

// Three equal payments to one seller count as monthly, so only one within 31 days can belong to a
// new bill. Of 130, 100 and 70 days none does, and 1130 is to be paid. Of 70, 40 and 10 the last
// does, and nothing is left.
test.each([
  [[130, 100, 70], 1130],
  [[70, 40, 10], 0],
])(
  'rent that was paid %s days ago without invoices leaves ¥%s of the new bill to pay',
  async (days, left) => {
    const { enter, book, months, voucher } = await opened()
    for (const ago of days) {
      on(dayText(-ago, instantOf(`${months[1]}-20`)))
      await voucher('6602', '1002', 1130, '付清源物业房租')
    }
    on(`${months[1]}-20`)
    const id = await enter(1130, '房租', '清源物业')
    // Where none of the payments fits, the bill is named an expense by choice. Where one does, the
    // proposal has to find it alone.
    expect(await book(id, left ? 'expense' : undefined)).toMatchObject({ created: 1, pays: left })
  },
)

// Covers both uses of a red invoice: 10 kg that went back to a seller of goods, and a phone bill
// that was lowered.
test('a red invoice takes back the tax of goods that went back, or lowers an expense', async () => {
  const { sku, steel, enter, offer, book, ends, get, inside, post, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  await book(await enter(1130))
  const [purchase] = await inside((change) => PURCHASES.all(change))
  const { no } = purchase!
  // The purchase's number in `order` ties these 10 kg to what was bought, so that they can be
  // offered to the red invoice as goods that went back.
  const back = { kind: '出库', sku, qty: 10, wh: 'WH-02', loc: '', rel: `${no} 退货`, by: '', order: no }
  await post('/wms/doc/book', back)
  const red = await enter(-113)
  expect((await offer()).purposes[0]!.text).toContain('钢板 的货款')
  // A total below 0 leaves nothing unpaid, so the first way to settle is to set it off against the
  // seller's account, and no money moves.
  expect(await book(red)).toMatchObject({ created: 1, pays: 0 })
  // The seller owes 113 now, hence 2202 at -113. Of the 130 deducted before, 13 are given back,
  // which leaves 117.
  expect(await ends()).toEqual({ 1002: -1130, 1403: 900, 2202: -113, 2221: -117 })
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 900, gap: 0 })
  await book(await enter(226, '办公费', '电信'))
  // Here 'bank' means a refund. The bank goes from -1130 by -226 and +113 to -1243, and the
  // expense from 200 to 100.
  await book(await enter(-113, '办公费', '电信'), undefined, 'bank')
  expect(await ends()).toEqual({ 1002: -1243, 1403: 900, 2202: -113, 2221: -130, 6602: 100 })
})

// Both deliveries are open, and the other material is used up. The tax of 130 must lower the steel
// alone, from 1130 to 1000. Spread over both by value, 1130 to 3390, only 32.50 would come off the
// steel.
test('an invoice takes its tax off its own delivery alone', async () => {
  const { sku, steel, enter, book, get, post, ...books } = await opened()
  const { sku: other } = await post('/mat/save', material({ name: '铜板', unit: '公斤', price: 10 }))
  await books.buy(steel, sku, 100, 11.3)
  await books.buy(steel, other, 300, 11.3)
  await post('/wms/doc/book', { kind: '出库', sku: other, wh: 'WH-02', qty: 300, loc: '', rel: '', by: '' })
  await book(await enter(1130))
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1000 })
})

// The 3390 paid before equal the older goods, which have no invoice yet. stillDue counts 3390 as
// paid and 3390 as other goods, so nothing is over for this invoice. That fits better than a
// payment that misses its total by 2260, and the full 1130 stays due.
test.each([120, 20])('goods that were paid without an invoice %s days ago pay for no others', async (ago) => {
  const { sku, steel, enter, book, months, ...books } = await opened()
  on(dayText(-ago, instantOf(`${months[1]}-20`)))
  await books.buy(steel, sku, 300, 11.3)
  await books.voucher('2202', '1002', 3390, '付金桥钢材货款')
  on(`${months[1]}-20`)
  await books.buy(steel, sku, 100, 11.3)
  expect(await book(await enter(1130))).toMatchObject({ created: 1, pays: 1130 })
})

// The counterpart to the case above: the payment of 1130 fits this invoice exactly, so it isn't
// kept for the other goods. The second invoice then finds nothing paid ahead and pays its own
// 1130.
test('of two equal deliveries, the first is paid, and so is its invoice', async () => {
  const { sku, steel, enter, book, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  await books.voucher('2202', '1002', 1130, '付金桥钢材货款')
  await books.buy(steel, sku, 100, 11.3)
  expect(await book(await enter(1130))).toMatchObject({ created: 1, pays: 0 })
  expect(await book(await enter(1130))).toMatchObject({ created: 1, pays: 1130 })
})

// 20 kg went back, worth 226 with tax, and two red invoices of 113 share them. Booking the first
// must leave the other half open for the second.
test('goods that went back may have several red invoices, and one without such goods is asked about', async () => {
  const { sku, steel, enter, offer, book, ends, inside, post, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  await book(await enter(1130))
  const [purchase] = await inside((change) => PURCHASES.all(change))
  const { no } = purchase!
  const back = { kind: '出库', sku, qty: 20, wh: 'WH-02', loc: '', rel: `${no} 退货`, by: '', order: no }
  await post('/wms/doc/book', back)
  for (let half = 0; half < 2; half++) {
    const id = await enter(-113)
    const { purposes, chosen } = await offer()
    // The first red invoice covers half of what went back, so a reading with the rest on another
    // invoice is offered. The second fits exactly, has no such reading, and falls back on what is
    // proposed.
    await book(id, purposes.find(({ text }) => text.includes('另开票'))?.key ?? chosen)
  }
  expect(await ends()).toEqual({ 1002: -1130, 1403: 800, 2202: -226, 2221: -104 })
  // The 226 are used up, so a third red invoice has no goods to be for. It has to be asked about
  // instead of lowering something else.
  await enter(-113)
  expect(await offer()).toMatchObject({ chosen: 'ask', isSure: false })
})

// The return belongs to the second order: 2260 less 226 is 2034, its invoice. Taken off the older
// one instead, it would leave 904 to pay there.
test('what goes back of a later delivery lowers its own invoice, not the payment of an older one', async () => {
  const { sku, steel, enter, book, ends, inside, post, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  await books.buy(steel, sku, 200, 11.3)
  // Takes the second purchase; with the first one's number the return would belong to the invoice
  // of 1130.
  const { no } = (await inside((change) => PURCHASES.all(change)))[1]!
  const back = { kind: '出库', sku, qty: 20, wh: 'WH-02', loc: '', rel: `${no} 退货`, by: '', order: no }
  await post('/wms/doc/book', back)
  expect(await book(await enter(1130))).toMatchObject({ pays: 1130 })
  expect(await book(await enter(2034))).toMatchObject({ pays: 2034 })
  // Stock is 1000 and 2000 less the 200 that went back. The tax is 130 and 234.
  expect(await ends()).toEqual({ 1002: -3164, 1403: 2800, 2221: -364 })
})

// 210 kg at 44 make 9240, and 10 kg worth 440 went back. An invoice of 9240 fits the delivery
// before the return, though 8800 is what was kept, so the match is exact and still in doubt.
test('an invoice that costs just as much as goods of which some went back before it is not sure to be for all', async () => {
  const { sku, steel, enter, offer, inside, post, ...books } = await opened()
  await books.buy(steel, sku, 210, 44)
  const { no } = (await inside((change) => PURCHASES.all(change)))[0]!
  const back = { kind: '出库', sku, qty: 10, wh: 'WH-02', loc: '', rel: `${no} 退货`, by: '', order: no }
  await post('/wms/doc/book', back)
  await enter(9240)
  // The pattern allows a single key: the delivery is chosen without the paper of what went back.
  expect(await offer()).toMatchObject({ chosen: expect.stringMatching(/^goods \d+$/), isSure: false })
})

// 1000 were paid before the invoice said 1100, so 100 are still due. The invoice bears 126.55 of
// tax, more than that second payment, yet both payments must count as paid for goods: 1000 and
// 100.
test('what is paid for the rise in price of goods is no tax in the cash flow', async () => {
  const { sku, steel, enter, book, get, ...books } = await opened()
  await books.buy(steel, sku, 100, 10)
  await books.voucher('2202', '1002', 1000, '付金桥钢材货款')
  expect(await book(await enter(1100))).toMatchObject({ pays: 100 })
  const { cf } = await get(`/fin/report?period=${thisMonth()}`)
  expect(cf.find(({ key }: { key: string }) => key === 'cf_goods').value).toBe(1100)
})

// The deliveries cost 1130, 2825 and 1469. The invoice of 2599 is for the first and the last,
// which nearest() can't find, because it adds up neighbours only.
test('an invoice may be for any of the deliveries', async () => {
  const { sku, steel, enter, offer, book, ends, ...books } = await opened()
  for (const qty of [100, 250, 130]) await books.buy(steel, sku, qty, 11.3)
  const id = await enter(230 * 11.3)
  const [first, , last] = (await offer()).deliveries
  // Keys are joined by blanks, just as forGoods builds them, so a choice of several deliveries
  // reads like a proposed one.
  expect(await book(id, `goods ${first!.key} ${last!.key}`)).toMatchObject({ created: 1, pays: 2599 })
  // The middle delivery stays owed at 2825. Stock is 5424 less the tax of 299 on the invoice.
  expect(await ends()).toMatchObject({ 2202: 2825, 1403: 5125 })
  expect((await offer())?.deliveries).toBeUndefined()
})

// A 'normal' invoice gives no tax to deduct, so stock keeps the full 1130 and 2221 isn't touched.
// The goods must still count as invoiced.
test('goods whose invoice deducts nothing have it, too', async () => {
  const { sku, steel, enter, offer, book, ends, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  const id = await enter(1130, '', '金桥钢材', 'normal')
  expect(await book(id, undefined, 'owed')).toMatchObject({ created: 1, pays: 0 })
  // Nothing is left to book. Paying the debt by hand below must clear 2202 without any further
  // invoice.
  expect(await offer()).toBeUndefined()
  expect(await ends()).toEqual({ 1403: 1130, 2202: 1130 })
  await books.voucher('2202', '1002', 1130, '付金桥钢材货款')
  expect(await ends()).toEqual({ 1403: 1130, 1002: -1130 })
})

// The invoice still says 1130, but 113 of the debt were waived, so 1017 leave the bank. The waiver
// is used up by that, and the next delivery is paid in full: 1017 and 2260 make 3277.
test('what the seller has waived is not paid', async () => {
  const { sku, steel, enter, book, ends, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  await books.voucher('2202', '1403', 113, '金桥钢材 折让')
  expect(await book(await enter(1130))).toMatchObject({ created: 1, pays: 1017 })
  expect((await ends())[2202]).toBeUndefined()
  // The next delivery is another matter.
  await books.buy(steel, sku, 200, 11.3)
  expect(await book(await enter(2260))).toMatchObject({ created: 1, pays: 2260 })
  expect((await ends())[1002]).toBe(-3277)
})

// Unlike the case above, the invoice itself is lower: 1130 less 113 is 1017. The waiver has
// lowered the debt already, so booking the invoice must not lower it again.
test('an invoice that is lower by what the seller has waived lowers the debt once', async () => {
  const { sku, steel, enter, book, ends, get, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  const waive = async (twins: Record<string, string>, tax = 0, summary = '金桥钢材 折让') => {
    // The tax line is cut off when there is no tax, so that the voucher has no line of zero.
    const items = [
      { code: '2202', debit: 113, credit: 0 },
      { code: '1403', debit: 0, credit: 113 - tax },
      { code: '2221', debit: 0, credit: tax },
    ].slice(0, tax ? 3 : 2)
    const voucher = {
      id: 0,
      period: thisMonth(),
      vdate: dayText(),
      attach: 0,
      summary,
      items,
    }
    return books.post('/fin/voucher', { ...voucher, twins })
  }
  // Without an answer in `twins` the voucher is refused with a question: whether the seller's
  // invoice will be lower by this 113.
  await expect(waive({})).rejects.toThrow('他们的发票会少开这 ¥113 吗')
  const isLower = { 'waived 金桥钢材': 'same' }
  // Once the invoice is said to be lower, a voucher that takes off tax itself is refused, as the
  // lower invoice brings less tax anyway.
  await expect(waive(isLower, 13)).rejects.toThrow('税额也会少开')
  // Books the waiver and deletes it again before the one that stays. The balances below show 113
  // taken off once.
  await books.post('/fin/voucher/del', { id: (await waive(isLower)).id })
  await waive(isLower, 0, '金桥钢材 价格折让')
  await books.buy(steel, sku, 200, 11.3)
  expect(await book(await enter(1017), undefined, 'bank')).toMatchObject({ created: 1, pays: 1017 })
  // Stock is 3390 less the waived 113 and the tax of 117. The 2260 on 2202 are the second
  // delivery, whose invoice is still to come.
  expect(await ends()).toEqual({ 1403: 3160, 2202: 2260, 2221: -117, 1002: -1017 })
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 3160, gap: 0 })
  expect(await book(await enter(2260), undefined, 'bank')).toMatchObject({ pays: 2260 })
  expect((await ends())[2202]).toBeUndefined()
})

// Ten deliveries of 100 less a rebate of 150 make the invoice of 850. The old goods of 1000 less
// 150 would make 850 as well, but they are paid, so taking them would be wrong.
test('a rebate is for all goods of this season whose invoice is to come, and counts once', async () => {
  const { sku, steel, enter, offer, book, ends, months, ...books } = await opened()
  // Nobody has ever sent an invoice for these.
  on(dayText(-125, instantOf(`${months[1]}-20`)))
  await books.buy(steel, sku, 100, 10)
  await books.voucher('2202', '1002', 1000, '付金桥钢材货款')
  on(`${months[1]}-20`)
  for (let delivery = 0; delivery < 10; delivery++) await books.buy(steel, sku, 10, 10)
  const items = [
    { code: '2202', debit: 150, credit: 0 },
    { code: '1403', debit: 0, credit: 150 },
  ]
  const rebate = { id: 0, period: thisMonth(), vdate: dayText(), attach: 0, summary: '金桥钢材 返利', items }
  // The answer 'same' says that the invoice will be lower by the rebate, so the 150 belong to the
  // goods still to be invoiced.
  await books.post('/fin/voucher', { ...rebate, twins: { 'waived 金桥钢材': 'same' } })
  const id = await enter(850)
  expect(await offer()).toMatchObject({ isSure: true })
  expect(await book(id)).toMatchObject({ created: 1, pays: 850 })
  // The bank has paid 1000 for the old goods and 850 now. Stock is 2000 less 150 and the tax of
  // 97.79.
  expect(await ends()).toEqual({ 1403: 1752.21, 2221: -97.79, 1002: -1850 })
})

// The supplier's record gives 30 days. paymentsTo compares them with the age of the invoice, and
// where a term is known, it decides instead of older debts.
test('whom the company pays after 30 days, by their record, is proposed as owed until then', async () => {
  const { sku, enter, book, ends, post, ...books } = await opened()
  const { id } = await post('/pur/vendor/save', newSupplier({ name: '南坡五金', term: '月结 30 天' }))
  await books.buy(id, sku, 100, 11.3)
  expect(await book(await enter(1130, '', '南坡五金'))).toMatchObject({ created: 1, pays: 0 })
  expect(await ends()).toEqual({ 1403: 1000, 2202: 1130, 2221: -130 })
  await books.buy(id, sku, 100, 11.3)
  // At 31 days the term is over, so payment is proposed although the first 1130 are still owed.
  expect(await book(await enter(1130, '', '南坡五金', 'special', dayText(-31)))).toMatchObject({
    pays: 1130,
  })
})

// The payment by hand settles the first bill. It must not be taken as paid ahead for the second,
// equal one, which would then cost nothing.
test('whoever pays by hand what was owed to a seller without a record owes the next bill again', async () => {
  const { enter, book, ends, voucher } = await opened()
  const bill = () => enter(226, '电话费', '清源电信')
  expect(await book(await bill(), undefined, 'owed')).toMatchObject({ pays: 0 })
  await voucher('2202', '1002', 226, '付清源电信电话费')
  expect(await book(await bill())).toMatchObject({ created: 1, pays: 226 })
  expect(await ends()).toEqual({ 6602: 400, 2221: -52, 1002: -452 })
})

// All goods have their invoice, so another 226 or -113 without a word on its use may be for
// something nobody entered. The last one names freight, an expense, and needs no question.
test('whoever sells goods may have sent an invoice for some that nobody has entered, and that is asked', async () => {
  const { sku, steel, enter, offer, book, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  await book(await enter(1130))
  // Each invoice is deleted after its offer, so that the next one is the first in the list again.
  for (const total of [226, -113]) {
    const id = await enter(total)
    expect(await offer()).toMatchObject({ id, isSure: false })
    await books.post('/fin/invoice/del', { id })
  }
  await enter(226, '运费')
  expect(await offer()).toMatchObject({ isSure: true })
})

// The goods cost 9000 and the invoice 9200, well within a fifth. None of these words, nor a
// missing one, may turn it into an expense; the 200 raise the price of the goods.
test.each(['', '原材料', '货款', '鞋底', '材料费'])(
  'an invoice for dearer goods is no expense as 「%s」',
  async (word) => {
    const { sku, steel, enter, book, ends, ...books } = await opened()
    await books.buy(steel, sku, 1000, 9)
    await book(await enter(9200, word), undefined, 'owed')
    expect(await ends()).toEqual({ 1403: 8141.59, 2202: 9200, 2221: -1058.41 })
  },
)

// Follows one unknown name through its states: asked about, tied to a supplier by a choice, asked
// about again once that voucher is gone, and at last known for expenses.
test('a supplier may have another name on its invoices, which is asked once', async () => {
  const { sku, steel, enter, offer, book, ends, post, get, ...books } = await opened()
  const bill = (word = '') => enter(1130, word, '永康市鸿达经营部')
  await books.buy(steel, sku, 100, 11.3)
  const first = await bill()
  const { chosen, isSure, deliveries } = await offer()
  expect({ chosen, isSure }).toEqual({ chosen: 'ask', isSure: false })
  // Booking without an answer creates nothing and says what is needed, so an open question can't
  // slip into a voucher.
  expect(await book(first)).toMatchObject({ created: 0, msg: '请选择用途' })
  // For an unknown seller the deliveries of others are offered, with the supplier's name in the
  // text to tell them apart.
  expect(deliveries).toMatchObject([{ text: expect.stringContaining('（金桥钢材）') }])
  expect(await book(first, `goods ${deliveries[0]!.key}`)).toMatchObject({ created: 1, pays: 1130 })
  expect(await ends()).toEqual({ 1403: 1000, 2221: -130, 1002: -1130 })

  // From then on, it is that supplier, unless the voucher that has told so is deleted.
  const { id } = (await get(`/fin/voucher/list?period=${thisMonth()}`)).list[0]
  await books.buy(steel, sku, 100, 11.3)
  const next = await bill('材料款')
  // A single delivery is offered now: the name leads to that supplier's own goods, and the first
  // ones have their invoice.
  expect(await offer()).toMatchObject({ isSure: true, deliveries: [{}] })
  await post('/fin/voucher/del', { id })
  // Deleting the voucher opens the first invoice again and takes back what it told about the name,
  // so both are asked about.
  expect((await get('/fin/invoice/to-book')).list).toMatchObject([{ chosen: 'ask' }, { chosen: 'ask' }])
  expect(await book(next, 'expense')).toMatchObject({ created: 1 })
  // Now such invoices were said to be for no goods.
  await post('/fin/invoice/del', { id: first })
  await bill('材料款')
  expect(await offer()).toMatchObject({ chosen: 'expense', isSure: true })
})

// The payment names the unknown seller, and the goods stand with the known supplier. Choosing the
// delivery brings both together: 1130 paid against 1130 owed, so nothing more leaves the bank.
test('what was paid to a seller whom nobody knows yet is for the goods that somebody chooses, and is not paid again', async () => {
  const { sku, steel, enter, offer, book, ends, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  await books.voucher('2202', '1002', 1130, '付永康市鸿达经营部货款')
  const id = await enter(1130, '', '永康市鸿达经营部')
  const { chosen, deliveries } = await offer()
  expect(chosen).toBe('ask')
  expect(await book(id, `goods ${deliveries[0]!.key}`)).toMatchObject({ created: 1, pays: 0 })
  expect(await ends()).toEqual({ 1403: 1000, 2221: -130, 1002: -1130 })
})

// The order is placed, but nothing has come, so the invoice waits under the supplier's longer
// name. After the receipt it is booked without any choice.
test('the first invoice of a new supplier waits for its goods, also with the full name', async () => {
  const { sku, steel, enter, offer, book, ends, post, inside } = await opened()
  const items = [{ sku, qty: 100, price: 11.3 }]
  const order = { supplier_id: steel, expect_date: dayText(), wh: 'WH-02', items }
  const { id, waits } = await post('/pur/order/save', order)
  if (waits) await post('/pur/order/status', { id, status: 1 })
  const early = await enter(1130, '', '上海金桥钢材有限公司')
  expect(await offer()).toMatchObject({ chosen: 'awaited', isSure: false })
  const { iid } = (await inside((change) => PURCHASES.all(change)))[0]!
  await post('/pur/receipt/create', { iid, total: 100, good: 100, why: '其他', wh: 'WH-02', loc: '' })
  await book(early)
  expect(await ends()).toEqual({ 1403: 1000, 2221: -130, 1002: -1130 })
})

// The mark is kept with the invoice, so booking it again without a choice still creates nothing. A
// use that is chosen anew goes before the mark.
test('an invoice that is left for later stays so, until somebody takes it up again', async () => {
  const { enter, offer, book, ends, get } = await opened()
  const id = await enter(113, '办公费', '电信')
  expect(await book(id, 'later')).toMatchObject({ created: 0 })
  expect(await offer()).toMatchObject({ id, chosen: 'later' })
  expect(await book(id)).toMatchObject({ created: 0 })
  const { items } = await get('/fin/health')
  const check = items.find(({ name }: { name: string }) => name === '发票入账')
  expect(check).toMatchObject({ state: 'ok', hint: '1 张暂不入账，其余都已入账' })
  expect(await book(id, 'expense')).toMatchObject({ created: 1, pays: 113 })
  expect(await ends()).toEqual({ 6602: 100, 2221: -13, 1002: -113 })
})

// Both invoices are put off together. Goods worth 1130 then arrive and fit just one of them, so
// only that one is asked about again.
test('what was left for later is asked about once it may be for goods that have come since', async () => {
  const { sku, steel, enter, get, post, ...books } = await opened()
  const goods = await enter(1130, '材料款', '永康市鸿达经营部')
  const bill = await enter(226, '电话费', '清源电信')
  const uses = { [goods]: 'later', [bill]: 'later' }
  await post('/fin/invoice/to-voucher', { ids: [goods, bill], uses })
  const left = { chosen: 'later', isSure: true }
  expect((await get('/fin/invoice/to-book')).list).toMatchObject([left, left])
  await books.buy(steel, sku, 100, 11.3)
  // The phone bill comes first in the list though it was entered last, and it keeps its mark.
  expect((await get('/fin/invoice/to-book')).list).toMatchObject([left, { chosen: 'ask', isSure: false }])
})

// Three invoices are sent for the earlier month, and one is booked: `own` is dated after it, and
// `early` has the month's date but goods that came only in the next.
test('an invoice of last month is booked into it while that is open', async () => {
  const { sku, steel, enter, post, get, months, ...books } = await opened()
  const [month, next] = months
  on(`${month}-20`)
  await books.buy(steel, sku, 100, 11.3)
  const id = await enter(1130, '', '金桥钢材', 'special', `${month}-20`)
  on(`${next}-05`)
  await books.buy(steel, sku, 100, 11.3)
  const own = await enter(1130, '', '金桥钢材', 'special', `${next}-05`)
  expect((await get('/fin/invoice/to-book')).lastMonth).toBe(month)
  const { list } = await get(`/fin/invoice/to-book?month=${month}`)
  // Seen from that month, the delivery of the next one isn't offered, which leaves a single one.
  expect(list).toMatchObject([{ id, deliveries: [{}] }])
  // One whose goods came later waits for this month.
  const early = await enter(1130, '', '金桥钢材', 'special', `${month}-21`)
  expect(await post('/fin/invoice/to-voucher', { ids: [id, own, early], month })).toMatchObject({
    created: 1,
  })
  const endOf = async (code: string) =>
    (await get(`/fin/trial?period=${month}`)).list.find((each: { code: string }) => each.code === code).end
  // Read from the earlier month's trial balance, so the voucher must bear a date in that month,
  // not the day on the clock.
  expect([await endOf('1403'), await endOf('2221'), await endOf('1002')]).toEqual([1000, -130, -1130])
  on(`${month}-28`)
  await books.voucher('6602', '1002', 10, '付快递费')
  // Moving the cost to 4103 closes the month. `early` is still open with a date in it, so
  // lastMonth is missing below because of the closing, not for lack of invoices.
  await books.voucher('4103', '6602', 10, '结转损益')
  on(`${next}-05`)
  expect((await get('/fin/invoice/to-book')).lastMonth).toBeUndefined()
  await expect(post('/fin/invoice/to-voucher', { ids: [own], month })).rejects.toThrow('已结转损益')
})

// Steel goes out to be turned and comes back, and the bill of 226 is booked in two ways: first as
// a part of the steel's cost, then, after that voucher is deleted, as the cost of a sales order.
test('what others have done with own steel is a part of its cost, or of the order for which they did it', async () => {
  const { sku, steel, enter, offer, book, ends, post, get, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  await book(await enter(1130))
  const paper = { sku, wh: 'WH-02', loc: '', rel: '外协车削', by: '', qty: 100 }
  await post('/wms/doc/book', { ...paper, kind: '出库', order: OUTSIDE })
  const [{ no }] = await get(`/wms/sent?sku=${sku}`)
  await post('/wms/doc/book', { ...paper, kind: '入库', order: no })
  const id = await enter(226, '加工费', '精工机加工')
  const { purposes, chosen, isSure } = await offer()
  // The word on the invoice speaks for an expense, but material came back from outside, so the
  // choice is left open.
  expect({ chosen, isSure }).toEqual({ chosen: 'expense', isSure: false })
  await book(id, purposes.find(({ text }) => text.includes('入库的 钢板'))!.key)
  // The 200 without tax raise the stock from 1000 to 1200.
  expect(await ends()).toEqual({ 1403: 1200, 2221: -156, 1002: -1356 })
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1200, gap: 0 })
  // It was for an order's parts.
  const { list } = await get(`/fin/voucher/list?period=${thisMonth()}`)
  // The voucher is found by its debit of 226, which sets it apart from the purchase of 1130.
  await post('/fin/voucher/del', { id: list.find((each: { debit: number }) => each.debit === 226).id })
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 1000, gap: 0 })
  const customer_id = Number((await books.customer('北岸机械')).slice(2))
  const items = [{ product_code: '', product_name: '轴', unit: '个', qty: 3, price: 1000 }]
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { order_no } = await post('/so/save', { ...head, items })
  await book(id, `order ${order_no}`)
  expect(await ends()).toEqual({ 1403: 1000, 5001: 200, 2221: -156, 1002: -1356 })
  const plan = { order: order_no, rt: '', unit: '个', machine: '', team: '', plan: '', due: '' }
  const orders = []
  for (const qty of [1, 2]) orders.push((await post('/prod/wo/save', { ...plan, qty })).no)
  await post('/cost/wo/calc')
  const costs = []
  for (const no of orders) costs.push((await get(`/cost/wo/detail?wo_no=${no}`)).cost.mat_cost)
  // The order's 200 are shared by quantity: one piece of three bears 66.67, two bear 133.33.
  expect(costs).toEqual([66.67, 133.33])
})

// 80 of the 100 kg were plated by the firm that sends the bill and 20 by another. The bill must
// take both batches of the first and leave the other's alone.
test('a plater’s bill for the month is for all that came back from them, also where its order has ended', async () => {
  const { sku, steel, enter, offer, book, ends, post, get, ...books } = await opened()
  await books.buy(steel, sku, 100, 11.3)
  await book(await enter(1130))
  // Sends the steel out and takes the whole quantity back at once, under the number the sending
  // got. Stock is the same afterwards, but there is one more batch to be billed.
  async function plate(qty: number, rel: string) {
    const paper = { sku, wh: 'WH-02', loc: '', rel, by: '', qty }
    await post('/wms/doc/book', { ...paper, kind: '出库', order: OUTSIDE })
    const [{ no }] = await get(`/wms/sent?sku=${sku}`)
    await post('/wms/doc/book', { ...paper, kind: '入库', order: no })
  }
  await plate(30, '宏光电镀')
  await plate(50, '宏光电镀')
  await plate(20, '永发')
  const party = await books.customer('北岸机械')
  const items = [{ product_code: sku, product_name: '钢板', unit: '公斤', qty: 50, price: 20 }]
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id, order_no: order } = await post('/so/save', { ...head, items })
  const goods = { sku, whId: 'WH-02', loc: '', qtyN: 50, qty: '50 公斤', amount: 1000, carrier: '' }
  await post('/sales/shipment/save', { party, order, ...goods, st: '已发货' })
  await post('/so/deliver', { order_id })
  // Half of the steel is sold before the bill comes, so its cost has moved from 1403 to 6401
  // already.
  expect(await ends()).toMatchObject({ 1403: 500, 6401: 500 })
  const id = await enter(226, '加工费', '佛山市宏光电镀有限公司')
  const { purposes, chosen } = await offer()
  // The bill bears the firm's full name and the papers a short one; both batches are proposed
  // together.
  expect(purposes.find(({ key }) => key === chosen)!.text).toContain('钢板 等 2 批 的加工（宏光电镀）')
  await book(id)
  // The 200 follow the goods: 100 to the half in stock and 100 to the half that was sold.
  expect(await ends()).toMatchObject({ 1403: 600, 6401: 600 })
  expect(await get('/fin/stock/gap')).toMatchObject({ worth: 600, gap: 0 })
  // The next bill is for others.
  await enter(113, '加工费', '佛山市宏光电镀有限公司')
  // Both batches have their bill now, so none of that firm's work may be offered a second time.
  expect((await offer()).purposes.map(({ text }) => text)).not.toContainEqual(expect.stringContaining('宏光'))
})
