/*
 * Pins the budget arithmetic and the checks of a short claim to worked numbers. One small book
 * serves most tests in two forms, `demo` with generated months and `real` with sums of `spent`, so
 * a difference between them comes from `isDemo` alone. Tests that need other budgets spread a
 * changed copy and leave the shared rows as they are.
 */
import { expect, test } from 'vitest'
import type { BudgetBook } from './budgets'
import {
  budgetAlerts,
  excessOf,
  monthOfItem,
  monthsLeft,
  monthsOfBudget,
  quickClaimFault,
  yearBudget,
  yearMonths,
} from './rules'

const repairs = { id: 1, dept: '印刷车间', item: '设备维修', budget: 60_000, used: 71_200 }
const office = { id: 2, dept: '总经办', item: '办公费用', budget: 50_000, used: 12_400 }
/**
 * The two March amounts differ only in department: the item's sum is 0.3, while the budget of
 * `repairs` sees 0.1.
 */
const demo: BudgetBook = {
  year: 2026,
  month: 11,
  firstYear: 2026,
  isDemo: true,
  items: ['原辅材料', '设备维修', '差旅招待', '办公费用'].map((name) => ({ name, overrides: {} })),
  budgets: [repairs, office],
  spent: [
    { ...repairs, month: 3, amt: 0.1 },
    { ...repairs, dept: '后道车间', month: 3, amt: 0.2 },
  ],
  carries: [],
  alert: { enabled: true, threshold: 80 },
}
const real = { ...demo, isDemo: false }

// Without a budget, November takes 30,000 × 0.72 = 21,600; with one, it takes 71,200 / 11, rounded
// to 6473.
test.each([
  [demo, '原辅材料', 11, 30_000, 21_600],
  [demo, '设备维修', 11, 5000, 6473],
  [demo, '差旅招待', 10, 30_000, 30_120],
  [demo, '办公费用', 8, 4167, 4167],
  [real, '原辅材料', 11, 0, 0],
  [real, '设备维修', 3, 5000, 0.3],
  [real, '设备维修', 4, 5000, 0],
])('only the demonstration generates a month: %#', (book, item, month, budget, used) => {
  // The result also carries `item`, which `toEqual` would reject.
  expect(monthOfItem(book, item, month)).toMatchObject({ budget, used })
})

test("a real company's year is the sum of its budgets and of its claims", () => {
  // Twelve months of 9167 would make 110,004.
  expect(yearBudget(real)).toEqual({ budget: 110_000, used: 0.3 })
  expect(yearMonths(real)[2]).toEqual({ budget: 9167, used: 0.3 })
  expect(monthsOfBudget(real, repairs).flatMap(({ used }) => used || [])).toEqual([0.1])
})

test('the months of one budget, and how long its rest lasts', () => {
  const used = monthsOfBudget(demo, repairs).map((month) => month.used)
  expect([used[0], used[1], used[10], used[11]]).toEqual([4833, 3708, 39_160, 0])
  const rows = [repairs, { budget: 30_000, used: 12_400 }, { budget: 5, used: 0 }]
  // 17,600 left at 12,400 / 11 a month lasts 15.6 months, rounded to 16. Overspent and unused
  // budgets both give 0.
  expect(rows.map((row) => monthsLeft(demo, row))).toEqual([0, 16, 0])
})

test('twelve months may exceed the year by 12 yuan', () => {
  // Eleven months of 5000 and 5012 make 60,012, exactly the limit.
  expect(excessOf(real, '设备维修', 5, 5012)).toBeUndefined()
  expect(excessOf(real, '设备维修', 5, 5013)).toEqual({ months: 60_013, year: 60_000 })
})

test('alerts go by the rounded rate, the fullest first', () => {
  const budgets = [794, 795, 1200, 800].map((used) => ({ ...office, budget: 1000, used }))
  // 79.4 rounds down and drops out; 79.5 becomes 80 and ties with 800, so those two keep their
  // given order.
  expect(budgetAlerts({ ...real, budgets }).map(({ used }) => used)).toEqual([1200, 795, 800])
  expect(budgetAlerts({ budgets, alert: { enabled: false, threshold: 50 } })).toEqual([])
})

// The third case also lacks a reason, which shows that the date is checked first.
test.each([
  [{ date: '2026-09-27' }, undefined],
  [{ date: '2026-09-26' }, '费用发生日期距今已 91 天，超过 90 天请在事由中说明原因'],
  [{ date: '2026-12-27', reason: '' }, '费用发生日期不能晚于今天'],
  [{ date: '2026-11-31' }, '请选择费用发生日期'],
  [{ amt: 0.004 }, '请填写报销金额'],
  [{ noInvoice: { reason: '其他', memo: ' ' } }, '请填写无票情况说明'],
])('a short claim with %o', (given, fault) => {
  const claim = { name: '王', dept: '销售部', item: '', amt: 5, date: '2026-12-26', reason: '车票', ...given }
  expect(quickClaimFault(claim, '2026-12-26')).toBe(fault)
})
