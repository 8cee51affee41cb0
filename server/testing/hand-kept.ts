/** A company whose two months are closed from its screens, with a book that is kept by hand beside them. */
import { expect, vi } from 'vitest'
import { SUBJECTS } from '../../api/finance/ledger/subjects'
import { dayText, instantOf, monthBefore, thisMonth } from '../../api/times'
import { PURCHASES } from '../purchasing/orders/orders'
import type { TestApp } from './app'
import { openCompany } from './company'
import { material, newSupplier } from './materials'

/**
 * Moves the clock to one hour (36e5 ms) past the instant that `instantOf` gives for the day. Only
 * `Date` is faked, so real timers go on running and requests that wait on them still finish. The
 * faked clock stays until another call moves it or the test restores it.
 */
export const on = (day: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(day) + 36e5 })

/** Registered on the third of last month. */
export async function openBooks(app: TestApp, company: number) {
  // Both months are read before the clock moves. Once `on` has run, `thisMonth()` would answer
  // with last month. The older month comes first, and the registration date relies on that.
  const months = [monthBefore(thisMonth()), thisMonth()] as const
  on(`${months[0]}-03`)
  const opened = await openCompany(app, company)
  const { inside, post, get } = opened
  // `Date.now()` is already the faked one here, so the company's row also says the third of last
  // month.
  await inside(({ sql }) => sql`update companies set created_at = ${Date.now()} where id = ${company}`)

  /** Each month's balances, a debit above 0. */
  const kept = new Map(months.map((month) => [month, new Map<string, number>()]))
  // Enters one booking in the book by hand. The lines must cancel out, debits above 0 and credits
  // below. They go into the given month and every later one, since a closing balance carries
  // forward: a booking of last month changes both books, one of this month only the second.
  function keep(month: string, lines: Record<string, number>) {
    expect(Object.values(lines).reduce((sum, amount) => sum + amount, 0)).toBeCloseTo(0)
    for (const [later, book] of [...kept].filter(([other]) => other >= month))
      for (const [account, amount] of Object.entries(lines)) {
        // A new year begins with the old one's profit.
        const code = /^6|^4103/.test(account) && later.slice(0, 4) > month.slice(0, 4) ? '4104' : account
        // Rounding to cents after each addition keeps float dust out, so 0.1 and 0.2 make 0.3, and
        // an account that is cleared comes to exactly 0. `expectAlike` needs that to drop it.
        book.set(code, Math.round(((book.get(code) ?? 0) + amount) * 100) / 100)
      }
  }
  // An account that was never touched counts as 0, but a month outside the two throws.
  const keptOn = (month: string, code: string) => kept.get(month)!.get(code) ?? 0

  /** The trial balance, the statements and the money of both months are as the book has them. */
  async function expectAlike() {
    for (const [period, book] of kept) {
      const { list, balanced } = await get(`/fin/trial?period=${period}`)
      expect(balanced).toBe(true)
      // The trial balance gives each closing figure on the account's own side. Those of credit
      // accounts are turned round to match the book: 300 on a credit account becomes -300.
      const ends = list.map(({ code, end }: { code: string; end: number }) => [
        code,
        SUBJECTS.get(code)!.side === 'debit' ? end : -end,
      ])
      // An account that has come back to 0 keeps its entry in the book, so zeros are dropped on
      // both sides before comparing.
      const byHand = [...book].filter(([, amount]) => amount)
      expect(ends.filter(([, amount]: [string, number]) => amount).sort(), period).toEqual(byHand.sort())
      const report = await get(`/fin/report?period=${period}`)
      expect(report).toMatchObject({ balanced: true, cash_match: true })
      expect(report.cash_bs).toBeCloseTo(
        ['1001', '1002', '1012'].reduce((sum, code) => sum + keptOn(period, code), 0),
      )
    }
  }

  /** The checks of the books' health that find something missing. */
  async function faults() {
    const { items } = await get('/fin/health')
    const isOpen = ({ state }: { state: string }) => state !== 'ok' && state !== 'na'
    return items.filter(isOpen).map(({ name }: { name: string }) => name) as string[]
  }

  // Posts one amount on both sides, dated by the faked clock, so `on` decides the month it falls
  // in. The book by hand isn't touched: a test has to call `keep` for it.
  function voucher(debit: string, credit: string, amount: number, summary: string) {
    const items = [
      { code: debit, debit: amount, credit: 0 },
      { code: credit, debit: 0, credit: amount },
    ]
    return post('/fin/voucher', { id: 0, period: thisMonth(), vdate: dayText(), attach: 0, summary, items })
  }

  async function supplier(name: string) {
    return (await post('/pur/vendor/save', newSupplier({ name }))).id as number
  }
  /** Goods that lie in the store and have cost nothing. */
  async function stocked(name: string, qty: number) {
    const { sku } = await post('/mat/save', material({ name, unit: '张', price: 0 }))
    await post('/wms/doc/book', { kind: '入库', sku, qty, wh: 'WH-02', loc: '', rel: '', by: '', order: '' })
    return sku as string
  }
  /** Ordered from the warehouse's supplier, and accepted. */
  async function buy(
    supplier_id: number,
    sku: string,
    qty: number,
    price: number,
    wh = 'WH-02',
    send = post,
  ) {
    const order = { supplier_id, expect_date: dayText(), wh, items: [{ sku, qty, price }] }
    const { id, waits } = await post('/pur/order/save', order)
    // An order that waits for approval is approved here, before its goods arrive.
    if (waits) await post('/pur/order/status', { id, status: 1 })
    // A receipt names the order's line, while saving answers only with the order's id. The order
    // has a single line, so the first match is the right one.
    const line = (await inside((change) => PURCHASES.all(change))).find(({ oid }) => oid === id)!
    const arrival = { iid: line.iid, total: qty, good: qty, why: '其他', wh, loc: '' }
    // Only the receipt goes through `send`, so a test can have the goods accepted in another way
    // while the order is still placed by `post`.
    await send('/pur/receipt/create', arrival)
  }

  /** For what the records propose, unless somebody chooses among that. */
  async function invoice(
    number: string,
    seller: string,
    amount: number,
    tax: number,
    choose?: (proposed: string[]) => string,
    how?: string,
  ) {
    const blank = { code: '', idate: '', seller_taxno: '', check_code: '', category: '', applicant: '' }
    const paper = { ...blank, id: 0, itype: 'special', seller, number, amount, tax, total: '' }
    const { id } = await post('/fin/invoice/save', paper)
    // The proposals are fetched only if there is something to choose. If the invoice isn't in the
    // list, `choose` gets an empty array.
    const { list } = choose ? await get('/fin/invoice/to-book') : { list: [] }
    const proposed = list.find((each: { id: number }) => each.id === id)?.purposes ?? []
    const uses = choose && { [id]: choose(proposed.map(({ key }: { key: string }) => key)) }
    return post('/fin/invoice/to-voucher', { ids: [id], uses, paid: how && { [seller]: how } })
  }

  async function customer(n: string) {
    const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
    return (await post('/bizdata/customer/save', { ...untyped, n })).id as string
  }
  /** Sold from the store, shipped and delivered. Answers the order's number. */
  async function sell(party: string, sku: string, qty: number, price: number) {
    const items = [{ product_code: sku, product_name: '钢板', unit: '张', qty, price }]
    // The customer's id is text with two characters before the number, so 'xx12' gives 12.
    const order = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id, order_no } = await post('/so/save', { ...order, items })
    const goods = { sku, whId: 'WH-02', loc: '', qtyN: qty, qty: `${qty} 张`, amount: qty * price }
    await post('/sales/shipment/save', { party, order: order_no, ...goods, carrier: '', st: '已发货' })
    await post('/so/deliver', { order_id })
    return order_no as string
  }
  return {
    ...opened,
    months,
    keep,
    keptOn,
    expectAlike,
    faults,
    voucher,
    supplier,
    stocked,
    buy,
    invoice,
    customer,
    sell,
  }
}
