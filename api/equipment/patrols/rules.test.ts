/*
 * Checks how a frequency text becomes clock times, days of a month and the latest due day.
 */
import { expect, test } from 'vitest'
import { lastDue, roundsOn } from './rules'

const FEBRUARY = Array.from({ length: 28 }, (_, at) => `2027-02-${String(at + 1).padStart(2, '0')}`)

// Three rounds split 600 minutes into steps of 200, hence 12:20 and 15:40.
test.each([
  ['每日 1 次', ['09:00']],
  ['每天两次', ['09:00', '14:00']],
  ['每日 ３ 次', ['09:00', '12:20', '15:40']],
  ['每日 0 次', []],
  ['交接班时', ['09:00']],
])('"%s" is patrolled at %j', (freq, times) => {
  expect(roundsOn('2027-02-03', { freq })).toEqual(times)
})

// The month begins on a Monday.
test.each([
  ['每周 3 次', [1, 3, 5, 8, 10, 12, 15, 17, 19, 22, 24, 26]],
  ['每周', [1, 8, 15, 22]],
  ['每月 2 次', [1, 15]],
])('"%s" falls on the days %j', (freq, days) => {
  const due = FEBRUARY.flatMap((day) => roundsOn(day, { freq }).map(() => Number(day.slice(8))))
  expect(due).toEqual(days)
})

// Twice a month: 17 of 28 days make ceil(34 / 28) = 2 rounds due, the second 14 days after the
// 1st.
test.each([
  ['每日 2 次', '2027-02-17'],
  ['每周', '2027-02-15'],
  ['每周 3 次', '2027-02-17'],
  ['每月 1 次', '2027-02-01'],
  ['每月 2 次', '2027-02-15'],
])('on Wednesday 17 February, the rounds of "%s" that can be done are those of %s', (freq, day) => {
  expect(lastDue('2027-02-17', { freq })).toBe(day)
})
