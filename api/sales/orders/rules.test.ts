/*
 * Pins pricing, credit, tax, ageing, reconciliation and plan reading to worked figures. The
 * functions take plain values and share no state, so the cases can run in any order. Many inputs
 * sit on an edge, where a rounding or a comparison would tip the result.
 */
import { expect, test } from 'vitest'
import { marginText, priceOf } from './quote-rules'
import { creditCheck, cusAging, netOf, planLinesOf, reconciled, taxOf } from './rules'

const job = { w: 90, h: 170, n: 500_000, pw: 889, ph: 1194, g: 120, price: 6200, procs: [] }

// Turning the piece gives 5 × 13 = 65 a sheet, against 9 × 7 = 63 upright. A piece larger than the
// sheet still counts as 1, and 225 × 1.08 must stay 243 sheets despite floating point. 'zhe' has
// no rate here, so it drops out.
test.each([
  [{}, { open: 65, sheets: 8308, paperCost: 6561 }],
  [{ w: 280, h: 1000, pw: 787, ph: 1092 }, { open: 2 }],
  [
    { w: 2000, h: 2000, n: 225 },
    { open: 1, sheets: 243 },
  ],
  [
    { n: 1000, price: 0, procs: ['jin', 'zhe'] },
    { procCost: 150, procs: ['烫金'], total: 150, quote: 203 },
  ],
])('the price of a job with %j', (changed, price) => {
  const params = { lossRate: 0.08, proc: { jin: 0.15 }, procName: { jin: '烫金' }, margin: 1.35 }
  expect(priceOf({ ...job, ...changed }, params)).toMatchObject(price)
})

test('a margin shows a loss, and a price of 0 has none', () => {
  expect([marginText(800, 1000), marginText(0, 1000)]).toEqual(['-25.0%', '—'])
})

test.each([13, 9, 6, 3, 0])('at a rate of %d, an invoice comes to what it is for, to the cent', (rate) => {
  const totals = Array.from({ length: 2000 }, (_, at) => 51_199 + at)
  // Without `left`, only whole yuan can be restored; amounts with cents need the total passed in.
  const isOff = (total: number, left?: number) => taxOf(netOf(total, rate), rate, left).total !== total
  expect(totals.filter((total) => isOff(total))).toEqual([])
  expect(totals.filter((cents) => isOff(cents / 100, cents / 100))).toEqual([])
  // What is typed for a part of the order is reckoned as it stands.
  expect(taxOf(1000.5, rate, 9150)).toEqual(taxOf(1000.5, rate))
})

test('the credit limit may be reached but not passed', () => {
  // In floating point 0.1 + 0.2 exceeds 0.3, so this passes only because the sum is rounded first.
  expect(creditCheck({ name: '甲', credit: 0.3 }, { due: 0.1, unbilled: 0, advance: 0 }, 0.2)).toBeUndefined()
  expect(creditCheck({ name: '甲', credit: 0 }, { due: 3000, unbilled: 0, advance: 0 }, 1)).toBeUndefined()
  expect(
    creditCheck({ name: '甲', credit: 5000 }, { due: 3000, unbilled: 0, advance: 0 }, 2000.01),
  ).toContain('累计将达：¥5,000.01')
})

// For C-005, 5 % 3 = 2 makes the first share 0.6, which leaves nothing for the last band.
test.each([
  ['C-005', 48_000, [28_800, 10_560, 8640, 0]],
  ['C-003', 145_000, [58_000, 31_900, 26_100, 29_000]],
])("the demonstration's ageing of %s", (id, due, bands) => expect(cusAging(id, due)).toEqual(bands))

// Without open bills, 55% paid is below 70 and so late, by 30 - 55 × 0.4 = 8 days. With them,
// `lateDays` alone decides.
test.each([
  [100, 55, undefined, { st: '逾期 ⚠', days: 8 }],
  [100, 55, { due: 45, lateDays: 0 }, { st: '正常' }],
  [0, 0, { due: 10, lateDays: 87 }, { st: '逾期 ⚠', balance: 10, days: 87 }],
  [0, 50, undefined, { st: '已结清', rate: 0 }],
  [1000, 3000, { due: 5000, lateDays: 9 }, { rate: 38 }],
])('orders of %d with %d paid, and %j open', (ordered, back, owed, line) => {
  expect(reconciled(ordered, back, owed)).toMatchObject(line)
})

// A single blank doesn't part cells. In "P2,1,234.5" the due date would be "234.5", which betrays
// a split quantity.
test.each([
  ['产品编码\t数量\nP1\t500\t2026-12-20\r\n\nP2，200', ['P1 500 2026-12-20', 'P2 200'], []],
  ['P1  5\nP2 | 1,200\nP3,  5', ['P1 5', 'P2 1200', 'P3 5'], []],
  ['P1\t1,234\t12-20\nP2,1,234.5\nP3,many', ['P1 1234 12-20'], ['P2,1,234.5', 'P3,many']],
  ['P1 5\nP1\t\t5\n,5', [], ['P1 5', 'P1\t\t5', ',5']],
])('the plan %j', (text, lines, missed) => {
  const { items, unread } = planLinesOf(text)
  const typed = items.map(({ product_code, qty, due_date }) => [product_code, qty, due_date ?? []].flat())
  expect([typed.map((each) => each.join(' ')), unread]).toEqual([lines, missed])
})
