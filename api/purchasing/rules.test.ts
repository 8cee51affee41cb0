/*
 * Checks the purchasing rules against worked figures: reject rates, the ranking and totals of
 * suppliers, their scores, and quotations. Many inputs sit on or beside a bound, so a shifted
 * limit or another rounding shows. Dates are counted from today through `dayText`, so the cases
 * don't age.
 */
import { expect, test } from 'vitest'
import { dayText } from '../times'
import { rejectRate } from './orders/rules'
import { currentQuotations, quotationState, standing, withTax } from './quotations/rules'
import { qualityRanking, rating, totalOf } from './vendor-quality'

// 21 rejected of 200 are 10.5 per cent and round up to 11; 41 of 400 are 10.25 and round down to
// 10.
test.each([
  [200, 179, 11],
  [200, 180, 10],
  [400, 359, 10],
  [50, 0, 100],
])('of %d arrived and %d accepted, %d per cent are rejected', (total, good, rate) => {
  expect(rejectRate({ total, good })).toBe(rate)
})

test('branches of a supplier rank as one, by their pass rate', () => {
  const of = (vendor: string, all: number, good: number, reports = 1) => {
    return { vendor, tried: [{ unit: '张', all, good, reports }] }
  }
  const ranking = qualityRanking([
    of('丁', 50, 44),
    of('甲 · 青岛', 100, 98),
    of('乙', 300, 291),
    of('甲 · 济南', 100, 100, 2),
    of('丙', 120, 118),
  ])
  // Both branches of 甲 together pass 198 of 200, which is exactly 99 and still A+; 乙 likewise
  // keeps its A at exactly 97.
  expect(ranking.map(({ name, batches, rate, level }) => `${name} ${batches} ${rate} ${level}`)).toEqual([
    '甲 3 99 A+',
    '丙 1 98.3 A',
    '乙 1 97 A',
    '丁 1 88 D',
  ])
})

test('a supplier of ink and paper has a sum for each, and a pass rate that neither outweighs', () => {
  const tried = [
    { unit: '令', all: 20, good: 19, reports: 1 },
    { unit: 'kg', all: 30, good: 30, reports: 1 },
    { unit: '吨', all: 1, good: 1, reports: 2 },
  ]
  // 98.8 fits a mean weighted by reports: (95 + 100 + 2 × 100) / 4 = 98.75. The tonne joins the
  // kilograms as 1000, and a unit without rejects is absent from `bad`.
  expect(totalOf([{ tried }])).toEqual({
    batches: 4,
    total: [
      { qty: 20, unit: '令' },
      { qty: 1030, unit: 'kg' },
    ],
    good: [
      { qty: 19, unit: '令' },
      { qty: 1030, unit: 'kg' },
    ],
    bad: [{ qty: 1, unit: '令' }],
    rate: 98.8,
  })
  const boxes = { unit: '个', all: 100, good: 100, reports: 1 }
  const sheets = { unit: '张', all: 50, good: 40, reports: 1 }
  expect(totalOf([{ tried: [...tried, boxes, sheets] }]).bad).toEqual([
    { qty: 1, unit: '令' },
    { qty: 10, unit: '件' },
  ])
})

// The second case gives 865 / 10 = 86.5, which rounds to 87.
test.each([
  [[92, 96, 82, 88], 90, 'A+'],
  [[85, 90, 90, 80], 87, 'A'],
  [[68, 80, 86, 62], 74, 'C'],
] as const)('the scores %j make %d, %s', (scores, score, level) => {
  expect(rating(scores)).toEqual({ score, level })
})

test('quotations expire by their date, and only current ones set the lowest price', () => {
  expect([-1, 0, 7, 8].map((days) => quotationState({ valid: dayText(days) })).join()).toBe(
    '已过期,即将到期,即将到期,有效',
  )
  const quoted = (sku: string, price: number, days: number) => ({ sku, price, valid: dayText(days) })
  // The 300 expired yesterday, so it must not undercut 420.1.
  const current = currentQuotations([
    quoted('A', 300, -1),
    quoted('A', 420.1, 9),
    quoted('A', 435.3, 9),
    quoted('B', 5, 9),
  ])
  expect(standing(420.1, current.get('A'))).toEqual({ isLowest: true, above: 0 })
  expect(standing(435.3, current.get('A'))).toEqual({ isLowest: false, above: 15.2 })
  expect(standing(5, current.get('B'))).toEqual({ isLowest: false, above: 0 })
  // Without quotations the lowest price is `Infinity`, so nothing is above it.
  expect(standing(9, current.get('C'))).toEqual({ isLowest: false, above: 0 })
  expect(withTax(408, 13)).toBe(461.04)
})
