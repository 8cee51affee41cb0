/*
 * Tests the bounds between the verdicts on a pass rate.
 */
import { expect, test } from 'vitest'
import { resultOf } from './rules'

// 99.5% rounds up to 100, 94.4% down to 94.
test.each([
  [1000, 995, '合格'],
  [1000, 994, '待复检'],
  [1000, 945, '待复检'],
  [1000, 944, '返工'],
  [0, 0, '返工'],
])('of %i pieces %i passed: %s, by the rounded rate', (total, pass, verdict) => {
  expect(resultOf({ total, pass })).toBe(verdict)
})
