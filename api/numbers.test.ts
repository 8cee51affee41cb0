/*
 * Checks how `money` reads typed numbers, alone and beside a unit, with NaN for what is ambiguous.
 */
import { expect, test } from 'vitest'
import { numberWithUnit, typedNumber } from './money'

// "0,500" is NaN although three digits follow its comma, because a grouped number can't start with
// 0.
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
