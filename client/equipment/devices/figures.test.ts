/*
 * Checks the figures derived from the ledger and the repair orders against numbers worked out by
 * hand, including the values they fall back on when a device has no running hours or repairs.
 */
import { expect, test } from 'vitest'
import { meanHours } from '../../../api/equipment/devices/costs'
import { dayOfEnergy, gradeOf, healthOf, shiftOf, utilisationOfWeek } from './figures'

test('health follows from the running hours and the repairs', () => {
  const repairs = [3, 1.5].map((durH) => ({ st: '已修复', durH }) as const)
  // The repair without a duration isn't counted: (3 + 1.5) / 2 = 2.25, rounded to 2.3.
  expect(meanHours([...repairs, {}])).toBe(2.3)
  expect(healthOf({ runH: 18_620 }, repairs)).toEqual({ mtbf: 9310, inOrder: 100 })
  // MTBF is held at 1 hour or more and the repair time falls back to 4, so 1 / (1 + 4) gives 20%.
  expect(healthOf({ runH: 0 }, [])).toEqual({ mtbf: 1, inOrder: 20 })
  expect(utilisationOfWeek({ id: 'EQ-01', util: 92 })).toEqual([89, 97, 98, 90, 85, 91, 98])
})

test.each([
  [45, 92, { hours: 17, kwh: 459, cost: 376 }],
  [7.5, 40, { hours: 7, kwh: 32, cost: 26 }],
])('a day of %d kW at %d per cent', (kw, util, day) => expect(dayOfEnergy({ kw, util })).toEqual(day))

test.each([
  ['运行', 18_620, 82.6, '良好'],
  ['待检', 15_340, 85.4, '优秀'],
  ['故障', 0, 33.4, '待改善'],
  ['维修中', 0, 45.8, '待改善'],
] as const)('a shift in %s after %d hours', (st, runH, oee, grade) => {
  expect(shiftOf({ st, runH }).oee).toBe(oee)
  expect(gradeOf(oee, '优秀').grade).toBe(grade)
})
