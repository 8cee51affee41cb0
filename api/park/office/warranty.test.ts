/*
 * Pins a warranty's end, status and days left, with today fixed so that the clock doesn't matter.
 */
import { expect, test } from 'vitest'
import { warrantyOf } from './warranty'

// Day 30 already ends soon, day 0 is still covered, and a leap day ends on 28 February.
test.each([
  ['2025-07-16', 12, '2026-07-16', '保修中', 31],
  ['2025-07-15', 12, '2026-07-15', '即将到期', 30],
  ['2025-06-15', 12, '2026-06-15', '即将到期', 0],
  ['2025-06-14', 12, '2026-06-14', '已过保', -1],
  ['2026-05-31', 1, '2026-06-30', '即将到期', 15],
  ['2024-02-29', 24, '2026-02-28', '已过保', -107],
  ['2026-01-01', 0, '', '未登记', null],
  ['', 12, '', '未登记', null],
])(
  'bought %s with %i months, seen on 2026-06-15',
  (bought, months, warranty_end, warranty_status, days_left) => {
    expect(warrantyOf(bought, months, '2026-06-15')).toEqual({ warranty_end, warranty_status, days_left })
  },
)
