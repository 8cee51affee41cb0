/** The demonstration company's budget year. It stands still in November, and its months are generated. */
import { round } from '../../money'
import type { Budget, Usage } from './budgets'

export const DEMO_CALENDAR = { year: 2026, month: 11 }
export const DEMO_DEPARTMENTS = ['印刷车间', '后道车间', '销售部', '总经办', '物流部']
/** A month's budget of an item that has none for the year. */
export const DEMO_MONTHLY_BUDGET = 30_000

/** November is the sum of the demonstration budgets. */
export const DEMO_MONTHS: Usage[] = [
  { budget: 560_000, used: 512_400 },
  { budget: 520_000, used: 438_900 },
  { budget: 580_000, used: 541_200 },
  { budget: 580_000, used: 526_800 },
  { budget: 600_000, used: 563_500 },
  { budget: 600_000, used: 548_100 },
  { budget: 620_000, used: 589_700 },
  { budget: 640_000, used: 617_300 },
  { budget: 660_000, used: 684_600 },
  { budget: 700_000, used: 671_900 },
  { budget: 680_000, used: 520_520 },
  { budget: 660_000, used: 0 },
]

export function demoItemUsage(m: number, position: number, budget: number, usedInYear: number) {
  if (m === DEMO_CALENDAR.month) return round(usedInYear > 0 ? usedInYear / m : budget * 0.72, 0)
  return round(budget * (0.62 + ((7 * m + 13 * position) % 100) / 250), 0)
}

export function demoBudgetUsage(m: number, { dept, item, used }: Budget, monthly: number) {
  if (m >= DEMO_CALENDAR.month) return m === DEMO_CALENDAR.month ? round(used * 0.55, 0) : 0
  const seed = 7 * dept.length + 11 * item.length
  return round(monthly * (0.7 + ((seed + 13 * (m - 1)) % 40) / 120), 0)
}
