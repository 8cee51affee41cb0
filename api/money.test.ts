/*
 * Pins the figures that the arithmetic, the display and the reading of typed numbers in `money`
 * must give. The rows don't depend on one another. The first table computes its left side while
 * the file loads, so an exception there would stop the whole file, not one row.
 */
import { expect, test } from 'vitest'
import {
  exact,
  inLargeUnit,
  numberWithUnit,
  percent,
  round,
  roundedYuan,
  strictPercent,
  sum,
  toCents,
  typedNumber,
  unitYuan,
  yuan,
} from './money'

// `toBe` tells 0 from -0, so the row of -0.001 also holds `round` to a zero without a sign.
test.each([
  [Math.floor(exact(8100 / 0.27)), 30_000],
  [round(1.005), 1.01],
  [round(-1.005), -1.01],
  [round(-0.001), 0],
  [round(190 * 14.6), 2774],
  [sum([0.1, 0.2]), 0.3],
  [sum([1_000_000.1, -1_000_000]), 0.1],
  [sum(Array<number>(10_000).fill(0.01)), 100],
  [toCents(19.99), 1999],
])('%s is %s', (reckoned, expected) => expect(reckoned).toBe(expected))

test('amounts and shares are shown without a sign before nothing, and without a division by zero', () => {
  // The last amount is about -2.8e-17 in binary; rounding makes it 0 before the sign is chosen.
  expect([2774, 0.0385, 0.3 - 0.1 - 0.2].map(yuan)).toEqual(['¥2,774', '¥0.0385', '¥0'])
  expect(roundedYuan(1.005)).toBe('¥1.01')
  expect([7300, 0.5, 0.008, 1.2345].map(unitYuan)).toEqual(['¥7300.00', '¥0.50', '¥0.008', '¥1.23'])
  expect([3552, 113_000].map(inLargeUnit)).toEqual([
    ['¥3,552', ''],
    ['11.3', '万元'],
  ])
  expect([percent(29, 200), percent(1, 3, 1), percent(5, 0)]).toEqual([15, 33.3, 0])
})

// 9999 of 10,000 is 99.99, which rounds to 100 and is then held at 100 - 0.1 = 99.9.
test.each([
  [9999, 10_000, 1, 99.9],
  [399, 400, 0, 99],
  [1, 10_000, 1, 0.1],
  [400, 400, 0, 100],
  [0, 400, 1, 0],
  [0, 0, 0, 0],
  [975, 1000, 1, 97.5],
])('%d passed of %d with %d decimals: %d %%', (passed, all, digits, rate) => {
  expect(strictPercent(passed, all, digits)).toBe(rate)
})

test.each([
  ['1,234', 1234],
  ['-12,345.6', -12_345.6],
  [' １，２３４。５ ', 1234.5],
  ['0.5', 0.5],
  ['', 0],
  ['0,5', NaN],
  ['0,500', NaN],
  ['1,5', NaN],
  ['12,34', NaN],
  ['1234,567', NaN],
  ['1.234,5', NaN],
  ['1,234,', NaN],
  ['5元', NaN],
])('the typed text "%s" is %d', (text, number) => expect(typedNumber(text)).toBe(number))

// "12-15元" yields two figures, 12 and -15, so it is NaN and not the first of them.
test.each([
  ['18吨', 18],
  ['约 １，２８０。5 元', 1280.5],
  ['¥1.2万', 12_000],
  ['2 m3', 2],
  ['-5kg', -5],
  ['0,5吨', NaN],
  ['12-15元', NaN],
  ['5元/100张', NaN],
  ['面议', NaN],
  ['', NaN],
])('"%s" with its unit is %d', (text, number) => expect(numberWithUnit(text)).toBe(number))
