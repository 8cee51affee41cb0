/** Each invoice is booked for what it is for: paid once, its tax deducted once, whatever else is open. */
import { afterEach, expect, test, vi } from 'vitest'
import type { Choice, InvoiceToBook } from '../../../../api/finance/ledger/invoices'
import { dayText, shortDay, thisMonth } from '../../../../api/times'
import { PURCHASES } from '../../../purchasing/orders/orders'
import { shareTestApp } from '../../../testing/app'
import { on, openBooks } from '../../../testing/hand-kept'
import { material } from '../../../testing/materials'

/**
 * One app serves all the tests here. They stay apart because each call of `opened` takes a company
 * of its own, so a test that skipped it would write into the books of the one before.
 */
const app = await shareTestApp()
// A date that a test has set must not reach the next one, also where the test fails halfway.
afterEach(() => void vi.useRealTimers())

/**
 * Raised before use, so the first books belong to 881. Tests that sign in or write SQL read this
 * variable again after `opened`, and rely on it still being their own company: they can't run side
 * by side.
 */
let company = 880
/**
 * `enter` raises this before use, so afterwards it is the number of the invoice entered last.
 * Tests use that to hand the same paper to 采购付款, or `numbers + 2` to name one that is still two
 * entries away.
 */
let numbers = 30_000_000

/**
 * Starts a test with books of a fresh company on the 20th of their second month. Trials and
 * voucher lists are read for `thisMonth()`, so a test that moves the clock has to put it back
 * before it looks at the result.
 */
async function opened() {
  const books = await openBooks(app, ++company)
  const { post, get, months } = books
  on(`${months[1]}-20`)
  const blank = { code: '', idate: '', seller_taxno: '', check_code: '', category: '' }
  // Saves an invoice and answers its id. `amount` is without tax: 100 and 13 make a paper of ¥113.
  // With the default type the tests expect its tax to be deducted, with 'normal' they expect none.
  async function enter(seller: string, amount: number, tax: number, category = '', itype = 'special') {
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
    return (await post('/fin/invoice/save', { ...paper, applicant: '', category })).id as number
  }
  /** What each open invoice may be for, the oldest invoice first. */
  const offers = async () =>
    (await get('/fin/invoice/to-book')).list
      .map(({ purposes }: InvoiceToBook) =>
        purposes.slice(0, -1).map(({ text }) => text.replace(/ ?记-\d+-\d+/, '')),
      )
      .toReversed()
  // The balances at the end of this month by account. Each has the sign of its account's own side:
  // a debt on 2202 is positive, while tax deducted on 2221 and money gone from 1002 are negative.
  // Accounts at zero are dropped, so `toEqual` also proves that no other account has anything
  // left.
  async function ends() {
    const { list } = await get(`/fin/trial?period=${thisMonth()}`)
    const all = list.map(({ code, end }: { code: string; end: number }) => [code, end])
    return Object.fromEntries(all.filter(([, end]: [string, number]) => end))
  }
  // `uses` maps an invoice's id to the key of the purpose it shall have. Without it, the invoice
  // is booked as proposed. The answer tells how many were `created` and what is still paid from
  // the bank.
  const book = (ids: number[], uses?: Record<number, string>) =>
    post('/fin/invoice/to-voucher', { ids, uses })
  // The list is read with its newest voucher first. Call this right after booking, before another
  // voucher takes that place.
  const newest = async () => (await get(`/fin/voucher/list?period=${thisMonth()}`)).list[0]
  return { ...books, enter, offers, ends, book, newest }
}

test('two invoices that were paid by hand one by one deduct their taxes and are not paid again', async () => {
  const { voucher, enter, offers, book, ends, post, newest } = await opened()
  const { id: paid } = await voucher('6602', '1002', 113, '付电话费')
  await voucher('6601', '1002', 226, '付快递费')
  const ids = [await enter('电信', 100, 13, '办公费'), await enter('快递', 200, 26, '运输费用')]
  expect(await offers()).toEqual([
    ['已付：付电话费', '费用 办公费'],
    ['已付：付快递费', '费用 运输费用'],
  ])
  await book(ids)
  // The bank stays at the 113 + 226 that were paid by hand. Booking moves just the taxes: 113 - 13
  // = 100 and 226 - 26 = 200, with 39 on 2221.
  const taxed = { 6602: 100, 6601: 200, 2221: -39, 1002: -339 }
  expect(await ends()).toEqual(taxed)

  // The payment can't leave the books before the tax, and is proposed again after it.
  await expect(post('/fin/voucher/del', { id: paid })).rejects.toThrow('已按这笔付款入账')
  // Both invoices are open again after this single deletion, as they were booked together in one
  // voucher.
  await post('/fin/voucher/del', { id: (await newest()).id })
  expect((await offers()).map(([first]: string[]) => first)).toEqual(['已付：付电话费', '已付：付快递费'])
  await book(ids)
  expect(await ends()).toEqual(taxed)

  // The next month's bill of the same amount is another one, also once the first were verified: nobody has paid it yet.
  await post('/fin/invoice/verify', { ids })
  // The payment of ¥113 is still in the books and fits this bill, too, but the first invoice has
  // used it. So the expense is the one offer, and booking takes another 113 from the bank: 339 +
  // 113 = 452.
  const next = await enter('电信', 100, 13, '办公费')
  expect(await offers()).toEqual([['费用 办公费']])
  await book([next])
  expect(await ends()).toEqual({ 6602: 200, 6601: 200, 2221: -52, 1002: -452 })
})

// Here the voucher by hand has put the 39 of tax on 2221 itself. Deducting it again would give -78
// there and take 39 too much off the expenses.
test('a bill that was paid by hand for two departments, with its tax, is not paid again', async () => {
  const { post, enter, offers, book, ends } = await opened()
  const items = [
    { code: '6602', debit: 100, credit: 0 },
    { code: '6601', debit: 200, credit: 0 },
    { code: '2221', debit: 39, credit: 0 },
    { code: '1002', debit: 0, credit: 339 },
  ]
  const voucher = { id: 0, period: thisMonth(), vdate: dayText(), attach: 0, summary: '付电信', items }
  await post('/fin/voucher', voucher)
  const id = await enter('电信', 300, 39, '办公费')
  expect(await offers()).toEqual([['已付：付电信', '费用 办公费']])
  await book([id])
  // Exactly the balances that the voucher by hand has left. The invoice adds nothing to them, but
  // is no longer offered.
  expect(await ends()).toEqual({ 6602: 100, 6601: 200, 2221: -39, 1002: -339 })
  expect(await offers()).toEqual([])
})

test('a payment of seven weeks ago is not made again while other goods of the supplier are unpaid', async () => {
  const { voucher, enter, offers, book, ends, months, ...books } = await opened()
  const { sku } = await books.post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const steel = await books.supplier('金桥钢材')
  // The first delivery and its payment lie in the month before, nearly seven weeks back. The clock
  // returns to the 20th before the second delivery, so that the invoice meets an old payment and a
  // newer debt of the same supplier.
  on(`${months[0]}-03`)
  await books.buy(steel, sku, 10, 113)
  await voucher('2202', '1002', 1130, '付金桥钢材货款')
  on(`${months[1]}-20`)
  await books.buy(steel, sku, 20, 113)
  const id = await enter('金桥钢材', 1000, 130)
  // The amount decides: ¥1,130 is what the ten sheets of the 3rd have cost, while the twenty newer
  // ones cost ¥2,260.
  expect(await offers()).toEqual([[`${shortDay(`${months[0]}-03`)} 钢板 的货款`, '费用 管理费用']])
  await book([id])
  // Thirty sheets at 113 are 3,390, less 130 of tax. What is owed is still the 2,260 for the
  // second delivery, and the bank has paid no more than the 1,130 by hand.
  expect(await ends()).toEqual({ 1403: 3260, 2202: 2260, 2221: -130, 1002: -1130 })
  // Two more for the rest, with one tap. The second finds what the first has left.
  const rest = [await enter('金桥钢材', 1000, 130), await enter('金桥钢材', 1000, 130)]
  await book(rest)
  expect(await ends()).toEqual({ 1403: 3000, 2221: -390, 1002: -3390 })
})

test('an invoice without tax to deduct is booked for what was paid by hand, and costs nothing more', async () => {
  const { voucher, enter, offers, book, ends, get, post, newest } = await opened()
  const { id: paid } = await voucher('6602', '1002', 113, '付水费')
  const id = await enter('自来水', 100, 13, '水费', 'normal')
  // One voucher is made although no balance moves. It records that the payment has its invoice,
  // which is why the payment can't be deleted below until this voucher is gone.
  expect(await book([id])).toMatchObject({ created: 1, pays: 0 })
  expect(await ends()).toEqual({ 6602: 113, 1002: -113 })
  const { pl } = await get(`/fin/report?period=${thisMonth()}`)
  // The report has to show 113 as well. Booking the invoice as a new expense would make it 226.
  expect(pl.find(({ name }: { name: string }) => name.includes('管理费用')).value).toBe(113)
  expect(await offers()).toEqual([])
  await expect(post('/fin/voucher/del', { id: paid })).rejects.toThrow('已按这笔付款入账')
  await post('/fin/voucher/del', { id: (await newest()).id })
  expect(await offers()).toEqual([['已付：付水费', '费用 水费']])
})

test('a claim without an invoice has paid it; the tax comes off the expense where it stands', async () => {
  const { post, get, enter, offers, ends, book } = await opened()
  await post('/dept/save', { id: 0, name: '销售部', parent: 0, parentId: 0, code: '', head: '', note: '' })
  const { depts } = await get('/expense/choices')
  // ¥109 is the invoice's price with its tax, 100 + 9. Once passed, the claim has the whole sum on
  // 6601, and booking the invoice takes the 9 off there.
  const { no } = await post('/expense/claim', { dept: depts[0], item: '运输费用', amt: 109, memo: '' })
  await post('/expense/claim/decide', { no, act: 'pass' }, 'manager')
  const id = await enter('顺达物流', 100, 9, '运输费用')
  expect(await offers()).toEqual([[expect.stringContaining('已付：'), '费用 运输费用']])
  expect((await book([id])).pays).toBe(0)
  // `toMatchObject`, as the account that the claim was paid from doesn't matter to this test.
  expect(await ends()).toMatchObject({ 6601: 100, 2221: -9 })
})

test('a wrong proposal is changed, and books the invoice as chosen', async () => {
  const { voucher, enter, get, book, ends } = await opened()
  await voucher('6602', '1002', 113, '付水费')
  const id = await enter('电信', 100, 13, '办公费')
  const [{ purposes }] = (await get('/fin/invoice/to-book')).list
  // The payment by hand, the expense, and a last one that `offers` leaves out. The payment is
  // among them for its amount alone, although it was for water and the seller is another.
  expect(purposes).toHaveLength(3)
  await book([id], { [id]: 'expense' })
  // Chosen as an expense, the invoice is paid itself: 113 + 100 = 213 on 6602, and twice 113 from
  // the bank. The payment for water keeps its tax, as its own invoice is still to come.
  expect(await ends()).toEqual({ 6602: 213, 2221: -13, 1002: -226 })
})

test('whoever pays one of two invoices afterwards pays it once, and the other one stays booked', async () => {
  const { post, enter, book, ends, inside } = await opened()
  await inside(({ sql }) => sql`update members set role = 'admin' where company = ${company} and user_id = 2`)
  const ids = [await enter('电信', 100, 13, '办公费'), await enter('快递', 200, 26, '运输费用')]
  await book(ids)
  const booked = { 6602: 100, 6601: 200, 2221: -39, 1002: -339 }
  expect(await ends()).toEqual(booked)
  const items = [
    { code: '6602', debit: 113, credit: 0 },
    { code: '1002', debit: 0, credit: 113 },
  ]
  const voucher = { id: 0, period: thisMonth(), vdate: '', attach: 0, summary: '银行流水', items }
  // `app.call` hands back the refusal with its message and its `twin`, which the test needs. The
  // `post` of the books throws instead.
  const token = await app.signIn('manager', company)
  const asked = await app.call('POST /fin/voucher', {
    token,
    body: { ...voucher, twins: {} },
  })
  expect(asked.msg).toContain('已登记过 ¥113')
  // Being asked has booked nothing. The voucher is saved only once somebody has told whether its
  // payment is the same as the known one.
  expect(await ends()).toEqual(booked)

  // A payment order of the hub for the second one.
  const po = await orderAtHub(post, '快递', 226)
  // This number is none of those entered above, so 采购付款 can't know the paper by it. What gives the
  // payment away is its amount of ¥226.
  const invoice = { type: '增值税专用发票', code: '', no: '39999999', date: dayText(), amt: 226, img: [img] }
  const request = { po, planDate: '', budgetItem: '', memo: '', amt: 226, invoice }
  const { no } = await post('/pur/pay/request', request)
  const paid = { date: '', way: '银行转账', serial: '', proof: [img], no, cash: 226, seen: { offset: 0 } }
  const reply: any = await app.call('POST /pur/pay/confirm', { token, body: { ...paid, twins: {} } })
  expect(reply.msg).toContain('已登记过 ¥226')
  // The answer goes by the id of the twin that the question has named. Without it, the same call
  // would ask again.
  const twins = { [reply.twin.id]: 'same' as const }
  expect(await app.call('POST /pur/pay/confirm', { token, body: { ...paid, twins } })).toMatchObject({
    ok: true,
  })
  // Its invoice leaves their voucher. The other one stays booked, and the next tap deducts the tax of this one.
  expect(await ends()).toEqual({ 1403: 226, 6602: 100, 2221: -13, 1002: -339 })
  // Both ids are given, but one is still booked, so just one is created. It now takes its 26 off
  // the goods, 226 - 26 = 200, and pays nothing.
  expect(await book(ids)).toMatchObject({ created: 1, pays: 0 })
  expect(await ends()).toEqual({ 1403: 200, 6602: 100, 2221: -39, 1002: -339 })
})

test('an invoice that deducts nothing of what was paid by hand leaves the turnover as it was', async () => {
  const { voucher, enter, book, get } = await opened()
  await voucher('6602', '1002', 113, '付电话费')
  expect(await book([await enter('电信', 100, 13, '办公费', 'normal')])).toMatchObject({
    created: 1,
    pays: 0,
  })
  // Balances can't show this. `linesFor` writes a voucher that changes nothing as two debits, 113
  // and -113, which add up to zero. A debit and a credit of 113 would raise both totals to 226.
  const { total } = await get(`/fin/trial?period=${thisMonth()}`)
  expect(total).toEqual({ debit: 113, credit: 113 })
})

test('one payment bears one of two equal invoices, whichever the accountant chooses', async () => {
  const { voucher, enter, get, book, ends } = await opened()
  const { id: paid } = await voucher('6602', '1002', 113, '付水费')
  const [one, other] = [await enter('电信', 100, 13, '办公费'), await enter('自来水', 100, 13, '办公费')]
  const { list } = await get('/fin/invoice/to-book')
  expect(list.map(({ purposes }: InvoiceToBook) => purposes.length)).toEqual([3, 3])
  // A payment's key is `entry` with the id of its voucher. Claiming it for both is refused as a
  // whole: the next call can still book the two invoices.
  const both = { [one]: `entry ${paid}`, [other]: `entry ${paid}` }
  await expect(book([one, other], both)).rejects.toThrow('已由另一张发票占用')
  await book([one, other], { [one]: 'expense', [other]: `entry ${paid}` })
  // The chosen invoice takes 13 off the payment, and the other is paid as an expense: 113 - 13 +
  // 100 = 200, with 26 of tax and 226 from the bank.
  expect(await ends()).toEqual({ 6602: 200, 2221: -26, 1002: -226 })
})

test.each([
  [1130, [true, false]],
  [565, [false, true]],
  [200, [true, false]],
])('of two invoices, a payment of ¥%s leaves %j owed, which somebody may claim', async (yuan, owed) => {
  // The papers are ¥1,130 and, newer, ¥565. A payment that equals one of them settles that one,
  // also where it is the newer. ¥200 equals neither and counts for the older one, so that the
  // newer stays owed.
  const { post, get, enter } = await opened()
  const ids = [await enter('电信', 1000, 130, '办公费'), await enter('电信', 500, 65, '办公费')]
  // The payment is given by the seller's name, as the account and the cents: ¥565 is `bank 56500`.
  await post('/fin/invoice/to-voucher', { ids, paid: { 电信: `bank ${yuan * 100}` } })
  // The newest first.
  expect((await get('/fin/invoice/list')).list.map((each: { owed: boolean }) => each.owed)).toEqual(owed)
})

test('what 采购付款 has to pay stays a debt until then, with its tax deducted', async () => {
  const { post, enter, book, ends, offers } = await opened()
  await orderAtHub(post, '远山包装', 226)
  const ids = [await enter('远山包装', 200, 26), await enter('电信', 100, 13, '办公费')]
  expect(await offers()).toEqual([[expect.stringContaining('木箱 的货款'), '费用 管理费用'], ['费用 办公费']])
  // Two are booked, but just the 113 of 电信 leave the bank. The 226 for the crate stay on 2202 for
  // 采购付款 to pay, though their tax of 26 is already off the goods.
  expect(await book(ids)).toMatchObject({ created: 2, pays: 113 })
  expect(await ends()).toEqual({ 1403: 200, 2202: 226, 6602: 100, 2221: -39, 1002: -113 })
})

test('a delivery of 采购付款 may have two invoices, the first booked before it is paid', async () => {
  const { post, get, enter, book, ends } = await opened()
  const po = await orderAtHub(post, '远山包装', 226)
  for (const [amount, tax] of [
    [180, 23.4],
    [20, 2.6],
  ] as const) {
    // The two papers are 203.4 and 22.6, which make up the delivery's 226. `enter` comes before
    // the request, which names the same paper by `numbers`.
    const id = await enter('远山包装', amount, tax)
    const amt = amount + tax
    const invoice = {
      type: '增值税专用发票',
      code: '',
      no: String(numbers),
      date: dayText(),
      amt,
      img: [img],
    }
    await post('/pur/pay/request', { po, planDate: '', budgetItem: '', memo: '', amt, invoice })
    const [{ purposes, chosen }] = (await get('/fin/invoice/to-book')).list
    // The first invoice covers a part of the delivery, so it needs the choice that leaves the rest
    // to another one. Where there is no such choice, the proposed purpose is taken.
    const { key } = purposes.find(({ text }: Choice) => text.includes('另开票')) ?? { key: chosen }
    expect(await book([id], { [id]: key })).toMatchObject({ created: 1, pays: 0 })
  }
  // Both requests were made but not confirmed, so the whole 226 is still owed.
  expect(await ends()).toEqual({ 1403: 200, 2202: 226, 2221: -26 })
})

test('a delivery that 采购付款 has paid is left to the invoice that it was paid with', async () => {
  const { post, get, enter, book, ends } = await opened()
  const po = await orderAtHub(post, '远山包装', 226, 2)
  const paper = { type: '增值税专用发票', code: '', date: dayText(), amt: 226, img: [img] }
  // `enter` raises the number before it uses it, so this is the second invoice entered below.
  // Another `enter` in between would break the match.
  const invoice = { ...paper, no: String(numbers + 2) }
  const { no } = await post('/pur/pay/request', { po, planDate: '', budgetItem: '', memo: '', invoice })
  await post('/pur/pay/confirm', { date: '', way: '银行转账', serial: '', proof: [img], no, cash: 226 })
  // The second of the two crates comes after the first was paid for. From here on, two equal
  // deliveries of ¥226 wait for an invoice, and only the number tells which paper has paid one.
  await arriveAtHub(post, po)
  // 发票管理 gets that of the second delivery first.
  await book([await enter('远山包装', 200, 26)])
  await book([await enter('远山包装', 200, 26)])
  // Two crates at 226, less 52 of tax, are 400. The bank has paid one, and the other is still
  // owed: the first invoice entered has not used up the payment of the second.
  expect(await ends()).toEqual({ 1403: 400, 2202: 226, 2221: -52, 1002: -226 })
  expect(await get('/fin/stock/gap')).toMatchObject({ gap: 0 })
})

test.each(['包装费', '运费'])(
  '%s under an unknown name is asked about once while goods wait',
  async (category) => {
    const { post, get, enter, book, ...books } = await opened()
    const { sku } = await post('/mat/save', material({ name: '木箱', unit: '个', price: 100 }))
    await books.buy(await books.supplier('远山包装'), sku, 50, 100)
    // The same seller and amount twice. The first time the proposal is an expense but not sure, as
    // the paper might be for the waiting goods. Once that was booked, the next one is sure.
    for (const isSure of [false, true]) {
      const id = await enter('永康市鸿达经营部', 4700, 611, category)
      expect((await get('/fin/invoice/to-book')).list).toMatchObject([{ chosen: 'expense', isSure }])
      await book([id])
    }
  },
)

test('a dearer invoice that 采购付款 has paid can be booked anew', async () => {
  const { post, enter, book, ends, get, newest } = await opened()
  const po = await orderAtHub(post, '远山包装', 226)
  const id = await enter('远山包装', 210, 27.3)
  const number = String(numbers)
  await book([id])
  const { id: voucher } = await newest()
  // The paper is 11.3 dearer than the order's 226. `linesFor` adds these to the debt, and takes
  // 27.3 - 11.3 = 16 off the goods: 226 - 16 = 210.
  expect(await ends()).toEqual({ 1403: 210, 2202: 237.3, 2221: -27.3 })
  // Whoever corrects its other texts leaves it a debt.
  await post('/fin/invoice/save', { id, was: { applicant: '' }, now: { applicant: '王' } })
  const paper = { type: '增值税专用发票', code: '', no: number, date: dayText(), amt: 237.3, img: [img] }
  const request = { po, planDate: '', budgetItem: '', memo: '', invoice: paper }
  const { no, amt: cash } = await post('/pur/pay/request', request)
  await post('/pur/pay/confirm', { date: '', way: '银行转账', serial: '', proof: [img], no, cash })
  const paid = { 1403: 210, 2221: -27.3, 1002: -237.3 }
  expect(await ends()).toEqual(paid)
  await post('/fin/voucher/del', { id: voucher })
  // Without the voucher's lines, the goods would be back at 226 and the supplier overpaid by 11.3.
  // As the payment has settled the dearer price, these go to the goods, too: 237.3, and no debt.
  expect(await ends()).toEqual({ 1403: 237.3, 1002: -237.3 })
  await book([id])
  expect(await ends()).toEqual(paid)
  expect(await get('/fin/stock/gap')).toMatchObject({ gap: 0 })
})

test.each(['1123', '2202'])('what was paid ahead by hand on %s bears the whole price', async (account) => {
  const { voucher, enter, offers, book, ends, post, ...books } = await opened()
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const steel = await books.supplier('金桥钢材')
  await voucher(account, '1002', 1130, '预付金桥钢材货款')

  // An expense, although the goods are still to come.
  const cutting = await enter('金桥钢材', 1000, 130, '加工费')
  expect((await offers())[0][0]).toBe('费用 加工费')
  await book([cutting])
  // Neither 1123 nor 2202 is left with a balance: the deposit has borne the price and its tax, and
  // the bank has paid nothing new.
  expect(await ends()).toEqual({ 5101: 1000, 2221: -130, 1002: -1130 })

  // Goods that come after their invoice: it waits for them.
  await voucher(account, '1002', 1130, '预付金桥钢材货款')
  const early = await enter('金桥钢材', 1000, 130)
  expect((await offers())[0][0]).toBe('请选择用途')
  // The money is there, but no goods that it could be for. Booking the invoice now would need a
  // purpose that nobody has chosen, so it stays open until the sheets have come.
  expect(await book([early])).toMatchObject({ created: 0 })
  await books.buy(steel, sku, 10, 113)
  expect(await book([early])).toMatchObject({ created: 1, pays: 0 })
  expect(await ends()).toEqual({ 5101: 1000, 1403: 1000, 2221: -260, 1002: -2260 })

  // Half was paid ahead for a machine.
  await voucher(account, '1002', 5650, '预付金桥钢材设备款')
  const texts = { cat: 'machine', spec: '', buy_date: dayText(), use_dept: '', location: '', keeper: '' }
  await post('/fin/asset/save', {
    id: 0,
    name: '剪板机',
    ...texts,
    origin_value: 10_000,
    dep_years: 10,
    salvage_rate: 5,
  })
  const machine = await enter('金桥钢材', 10_000, 1300)
  expect((await offers())[0][0]).toContain('剪板机（原值 ¥10,000）')
  // The machine costs 11,300 with its tax. Half of that was paid ahead, so the bank pays the other
  // 5,650, and 2,260 + 5,650 + 5,650 = 13,560 have left it in all.
  expect(await book([machine])).toMatchObject({ pays: 5650 })
  expect(await ends()).toEqual({ 1601: 10_000, 5101: 1000, 1403: 1000, 2221: -1560, 1002: -13_560 })
})

test('an invoice follows its payment by hand to the claim that takes its place, or is open again', async () => {
  const { voucher, enter, book, ends, post, get, inside } = await opened()
  await inside(({ sql }) => sql`update members set role = 'admin' where company = ${company} and user_id = 2`)
  await post('/dept/save', { id: 0, name: '行政部', parent: 0, parentId: 0, code: '', head: '', note: '' })
  const { depts } = await get('/expense/choices')
  await post('/expense/item/add', { name: '办公费', budget: 0 })
  const token = await app.signIn('manager', company)
  // The payment by hand stands on 6602. A claim for 办公费 is booked there too, and the invoice goes
  // over to it. One for 运输费用 belongs on 6601, so the invoice is open again and has to be booked
  // anew.
  for (const [item, left] of [
    ['办公费', 0],
    ['运输费用', 1],
  ] as const) {
    await voucher('6602', '1002', 113, '付电信')
    const id = await enter('电信', 100, 13, '办公费')
    await book([id])
    const { no } = await post('/expense/claim', { dept: depts[0], item, amt: 113, memo: '' })
    const decide = (twins: object): Promise<any> =>
      app.call('POST /expense/claim/decide', { token, body: { no, act: 'pass', twins } })
    const asked = await decide({})
    expect(asked.msg).toContain('已登记过 ¥113')
    expect(await decide({ [asked.twin.id]: 'same' })).toMatchObject({ ok: true })
    expect((await get('/fin/invoice/to-book')).list).toHaveLength(left)
    // In the first round there is nothing left to book, in the second this deducts the tax from
    // the claim. Either way each round ends with 13 on 2221.
    await book([id])
  }
  // The claims are paid from 1001. No 1002 is left, so both payments by hand have made way for
  // them.
  expect(await ends()).toEqual({ 6602: 100, 6601: 100, 2221: -26, 1001: -226 })
})

// In sheets of 113, and yuan. Each invoice is booked by itself, so that the records alone tell what is left.
test.each([
  ['a deposit', [30], [1130]],
  ['two of three parts', [30], [1000, 1500]],
  ['all of one delivery in parts, and nothing of the other', [50, 30], [1883, 1883, 1884]],
  ['a deposit that nearly covers the last invoice', [60, 10], [1017]],
  ['a deposit of which a little is left over for the other delivery', [40, 10], [1356]],
  ['a whole delivery, and a little ahead', [10], [1130, 50]],
])('goods that were paid by hand in parts are paid once: %s', async (_, bought, paid) => {
  const { voucher, enter, book, ends, post, ...books } = await opened()
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const steel = await books.supplier('金桥钢材')
  for (const sheets of bought) await books.buy(steel, sku, sheets, 113)
  // Paid on 2202 without naming a delivery, so booking has to work out which invoice each part is
  // for.
  for (const yuan of paid) await voucher('2202', '1002', yuan, '付金桥钢材货款')
  for (const sheets of bought) await book([await enter('金桥钢材', sheets * 100, sheets * 13)])
  // The next delivery costs as much as a deposit did, which is used up.
  await books.buy(steel, sku, 10, 113)
  await book([await enter('金桥钢材', 1000, 130)])
  // The sum starts at 10 for the last delivery. Of the last case, 20 sheets cost 2,260: 1,180 were
  // paid by hand, 50 of them ahead, and the bank adds 1,080.
  const sheets = bought.reduce((one, other) => one + other, 10)
  expect(await ends()).toEqual({ 1403: sheets * 100, 2221: -sheets * 13, 1002: -sheets * 113 })
})

test.each([
  ['three equal parts', [226, 226, 226]],
  ['a deposit and the rest', [200, 478]],
])('an expense that was paid by hand in %s is not paid again', async (_, parts) => {
  const { voucher, enter, book, ends, get } = await opened()
  for (const yuan of parts) await voucher('6602', '1002', yuan, '付清源物业')
  const id = await enter('清源物业', 600, 78, '办公费')
  // No part equals the invoice of ¥678 by itself. The parts are offered one by one as
  // `deliveries`, and joining their keys behind `goods` chooses them all together.
  const [{ deliveries }] = (await get('/fin/invoice/to-book')).list
  await book([id], { [id]: `goods ${deliveries.map(({ key }: Choice) => key).join(' ')}` })
  expect(await ends()).toEqual({ 6602: 600, 2221: -78, 1002: -678 })
  // The parts are used up, and the next bill finds its own payment.
  await voucher('6602', '1002', 339, '付清源物业')
  // The first of these is ¥226, like one of the three equal parts, and must be paid all the same.
  // The second is the 339 just paid: 678 + 339 + 226 = 1,243.
  await book([await enter('清源物业', 200, 26, '办公费'), await enter('清源物业', 300, 39, '办公费')])
  expect(await ends()).toEqual({ 6602: 1100, 2221: -143, 1002: -1243 })
})

test('a delivery that was paid by hand does not pay for another one that was dearer than ordered', async () => {
  const { voucher, enter, book, ends, post, ...books } = await opened()
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const steel = await books.supplier('金桥钢材')
  await books.buy(steel, sku, 10, 113)
  await voucher('2202', '1002', 1130, '付金桥钢材货款')
  await books.buy(steel, sku, 20, 113)
  // Booked first, while the 1,130 by hand are still free. It is 2,316.5, which is 56.5 more than
  // its twenty sheets were ordered for, and neither the price nor this difference may be taken
  // from the payment for the other ten.
  await book([await enter('金桥钢材', 2050, 266.5)])
  await book([await enter('金桥钢材', 1000, 130)])
  expect(await ends()).toEqual({ 1403: 3050, 2221: -396.5, 1002: -3446.5 })
})

test.each([
  ['dearer', 3100, 403],
  ['cheaper', 2950, 383.5],
])('a deposit is not paid again where the goods were %s than ordered', async (_, amount, tax) => {
  const { voucher, enter, book, ends, post, ...books } = await opened()
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  await books.buy(await books.supplier('金桥钢材'), sku, 30, 113)
  await voucher('2202', '1002', 1017, '付金桥钢材定金')
  await book([await enter('金桥钢材', amount, tax)])
  // The deposit and what the bank adds are exactly the invoice, not the order of 3,390: 1,017 +
  // 2,486 = 3,503 where dearer, and 1,017 + 2,316.5 = 3,333.5 where cheaper.
  expect(await ends()).toEqual({ 1403: amount, 2221: -tax, 1002: -amount - tax })
})

test('an invoice that comes before its ordered goods waits for them', async () => {
  const { voucher, enter, book, ends, post, get, ...books } = await opened()
  const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
  const supplier_id = await books.supplier('金桥钢材')
  await books.buy(supplier_id, sku, 30, 113)
  await voucher('2202', '1002', 3390, '付金桥钢材货款')
  const items = [{ sku, qty: 10, price: 113 }]
  const { id, waits } = await post('/pur/order/save', {
    supplier_id,
    expect_date: dayText(),
    wh: 'WH-02',
    items,
  })
  if (waits) await post('/pur/order/status', { id, status: 1 })
  // Those of the goods that have come don't.
  for (const sheets of [10, 20]) await book([await enter('金桥钢材', sheets * 100, sheets * 13)])
  // All thirty sheets that came have their invoices now. Ten more are ordered, so this one is held
  // back for them and not booked as an expense.
  const early = await enter('金桥钢材', 1000, 130)
  expect((await get('/fin/invoice/to-book')).list).toMatchObject([{ chosen: 'awaited' }])
  expect(await book([early])).toMatchObject({ created: 0 })
  expect(await ends()).toEqual({ 1403: 3000, 2221: -390, 1002: -3390 })
})

test.each([
  ['as ordered', 3000, 390, 10],
  ['as ordered, also for the last sheet', 3000, 390, 1],
  ['dearer', 3100, 403, 10],
])(
  'an invoice for a whole order, %s, waits for the goods that are still to come',
  async (_, amount, tax, last) => {
    const { enter, book, ends, post, get, inside, ...books } = await opened()
    const { sku } = await post('/mat/save', material({ name: '钢板', unit: '张', price: 113 }))
    const supplier_id = await books.supplier('金桥钢材')
    const order = { supplier_id, expect_date: dayText(), wh: 'WH-02', items: [{ sku, qty: 30, price: 113 }] }
    const { id, waits } = await post('/pur/order/save', order)
    if (waits) await post('/pur/order/status', { id, status: 1 })
    // The receipt needs the id of the order's line, which is read here straight from the records.
    const { iid } = (await inside((change) => PURCHASES.all(change)))[0]!
    const arrive = (qty: number) =>
      post('/pur/receipt/create', { iid, total: qty, good: qty, why: '其他', wh: 'WH-02', loc: '' })
    await arrive(10)
    // One for the first goods alone is booked at once, also where they were a little dearer.
    await book([await enter('金桥钢材', 1020, 132.6)])
    await arrive(20 - last)
    // The rest of the order, twenty sheets, while 20 - `last` of them are there: ten in two of the
    // cases, nineteen in the other.
    const whole = await enter('金桥钢材', amount - 1000, tax - 130)
    // Where only a little is still to come, the accountant has to know that.
    if (last > 1) expect((await get('/fin/invoice/to-book')).list).toMatchObject([{ chosen: 'awaited' }])
    expect(await book([whole], last > 1 ? undefined : { [whole]: 'later' })).toMatchObject({ created: 0 })
    await arrive(last)
    const [{ purposes }] = (await get('/fin/invoice/to-book')).list
    expect(await book([whole], { [whole]: purposes[0].key })).toMatchObject({ created: 1 })
    // The first invoice was 20 and 2.6 above its share of the order, hence what is added to
    // `amount` and `tax`.
    expect(await ends()).toEqual({ 1403: amount + 20, 2221: -tax - 2.6, 1002: -amount - tax - 22.6 })
  },
)

test('a payment keeps its account and its tax while an invoice has booked the tax', async () => {
  const { voucher, enter, book, ends, post } = await opened()
  const { id } = await voucher('6602', '1002', 226, '付快递费')
  await book([await enter('快递', 200, 26, '运输费用')])
  const line = (code: string, debit: number, credit = 0) => ({ code, debit, credit })
  // `was` holds the lines as they stood before the change, and `now` those wanted instead.
  const was = { items: [line('6602', 226), line('1002', 0, 226)] }
  const change = (...items: object[]) => post('/fin/voucher', { id, was, now: { items } })
  // The tax of 26 was taken off 6602. With the expense moved to 6601, that would leave -26 on the
  // one and 226 on the other. Where the money came from touches neither, so 1001 may replace 1002.
  await expect(change(line('6601', 226), line('1002', 0, 226))).rejects.toThrow('已按这笔付款入账')
  await change(line('6602', 226), line('1001', 0, 226))
  expect(await ends()).toEqual({ 6602: 200, 2221: -26, 1001: -226 })
})

const img = 'data:image/png;base64,AAAA'

type Post = (path: string, body: object) => Promise<any>

/** Goods of the purchase hub, of which the first have come in. Answers the order's number. */
async function orderAtHub(post: Post, name: string, price: number, qty = 1) {
  const blank = { contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await post('/archive/add', { kind: 'supplier', name, ...blank })
  const terms = { unit: '个', contractNo: '', payTerm: '', terms: '', expectDate: '2099-01-01' }
  const { no: po } = await post('/pur/po/save', { supId, name: '木箱', qty, price, ...terms })
  // One piece comes in, whatever was ordered. With a `qty` of 2, the test has to call
  // `arriveAtHub` again for the other.
  await arriveAtHub(post, po)
  return po as string
}

/**
 * Takes in one good piece of the order, with the photos and the three signatures of a delivery.
 * `counts` has a single entry, as the orders made here have a single line.
 */
function arriveAtHub(post: Post, po: string) {
  const signed = { name: '王', img }
  return post('/pur/po/receive', {
    po,
    date: '',
    whId: 'WH-01',
    bin: 'A-02',
    counts: [{ ok: 1, bad: 0 }],
    photos: { delivery: [img], receipt: [img] },
    signs: { delivery: signed, receiver: signed, reviewer: signed },
  })
}
