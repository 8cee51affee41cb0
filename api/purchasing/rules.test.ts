import { expect, test } from 'vitest'
import { dayText } from '../times'
import { rejectRate } from './orders/rules'
import { currentQuotations, quotationState, standing, withTax } from './quotations/rules'
import { qualityRanking, rating } from './vendor-quality'

test.each([
  [200, 179, 11],
  [200, 180, 10],
  [400, 359, 10],
  [50, 0, 100],
])('of %d arrived and %d accepted, %d per cent are rejected', (total, good, rate) => {
  expect(rejectRate({ total, good })).toBe(rate)
})

test('branches of a supplier rank as one, by their pass rate', () => {
  const ranking = qualityRanking([
    { vendor: '丁', total: 50, good: 44, batches: 1 },
    { vendor: '甲 · 青岛', total: 100, good: 98, batches: 1 },
    { vendor: '乙', total: 300, good: 291, batches: 1 },
    { vendor: '甲 · 济南', total: 100, good: 100, batches: 2 },
    { vendor: '丙', total: 120, good: 118, batches: 1 },
  ])
  expect(ranking.map(({ name, batches, rate, level }) => `${name} ${batches} ${rate} ${level}`)).toEqual([
    '甲 3 99 A+',
    '丙 1 98.3 A',
    '乙 1 97 A',
    '丁 1 88 D',
  ])
})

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
  const current = currentQuotations([
    quoted('A', 300, -1),
    quoted('A', 420.1, 9),
    quoted('A', 435.3, 9),
    quoted('B', 5, 9),
  ])
  expect(standing(420.1, current.get('A'))).toEqual({ isLowest: true, above: 0 })
  expect(standing(435.3, current.get('A'))).toEqual({ isLowest: false, above: 15.2 })
  expect(standing(5, current.get('B'))).toEqual({ isLowest: false, above: 0 })
  expect(standing(9, current.get('C'))).toEqual({ isLowest: false, above: 0 })
  expect(withTax(408, 13)).toBe(461.04)
})
