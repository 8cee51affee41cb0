/*
 * Checks how dates are shortened for display and completed from typed input around the turn of a
 * year.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { instantOf, shortDay, shortTime, wholeDate } from './times'

afterEach(() => void vi.useRealTimers())

test.each([
  ['2027-01-02 08:05:30', '01-02', '01-02 08:05'],
  ['2026-12-28 08:05', '2026-12-28', '2026-12-28 08:05'],
  ['2027-12-28', '12-28', '12-28'],
  ['12-28 08:05', '12-28 08:05', '12-28 08:05'],
  ['春节前，客户来电再定具体日期', '春节前，客户来电再定具体日期', '春节前，客户来电再定具体日期'],
])('on 1 January, "%s" shows as the day %s and the time %s', (text, day, time) => {
  // In UTC this instant is still 2026-12-31 16:30, so a year taken from UTC would fail the dated
  // rows.
  vi.useFakeTimers({ toFake: ['Date'], now: instantOf('2027-01-01 00:30') })
  expect([shortDay(text), shortTime(text)]).toEqual([day, time])
})

// 2027-01-05 lies 10 days from `near`, 2026-01-05 lies 355.
test.each([
  ['1-5', '2027-01-05'],
  ['12-20', '2026-12-20'],
  ['02-30', '02-30'],
  ['春节前', '春节前'],
])('the due date "%s", typed in December, is %s', (typed, date) => {
  expect(wholeDate(typed, '2026-12-26')).toBe(date)
})
