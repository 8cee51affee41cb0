/** The figures of budgets, and what a short claim must hold. Screens show them, and the back end decides by them. */
import { DOCUMENT_STATES, stateOf } from '../../approval/documents/record'
import { percent, round, sum } from '../../money'
import { DAY, dayText, instantOf } from '../../times'
import type { Budget, BudgetBook, Excess, ItemStats, Place, Status, StoredBudget, Usage } from './budgets'
import type { Expenses } from './claims'
import { DEMO_MONTHS, demoBudgetUsage, demoItemUsage, DEMO_MONTHLY_BUDGET } from './demo'
import type { QuickClaim } from './reimbursements'

/** The states of a claim: those of a document, but for one that nobody can withdraw. */
export const CLAIM_STATES = Object.keys(DOCUMENT_STATES).filter((st): st is Status => st !== '已撤回')

export const MONTHS = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]

/** The whole percentage of a budget that is used. */
export const rateOf = ({ budget, used }: Usage) => percent(used, budget)

export const totalOf = (rows: readonly Usage[]): Usage => ({
  budget: sum(rows, ({ budget }) => budget),
  used: sum(rows, ({ used }) => used),
})

export const isAt = (place: Place) => (row: Place) => row.dept === place.dept && row.item === place.item

export const hasData = ({ budget, used, docs }: ItemStats) => budget > 0 || used > 0 || docs > 0

/** The item's budgets of all departments together. */
const yearOfItem = ({ budgets }: BudgetBook, item: string) =>
  totalOf(budgets.filter((row) => row.item === item))

export function monthItems(book: BudgetBook, m: number): (Usage & { item: string })[] {
  return book.items.map(({ name: item, overrides }, position) => {
    const year = yearOfItem(book, item)
    const budget = overrides[m] ?? round(year.budget / 12 || (book.isDemo ? DEMO_MONTHLY_BUDGET : 0), 0)
    const used = book.isDemo
      ? demoItemUsage(m, position, budget, year.used)
      : spentIn(book, m, (row) => row.item === item)
    return { item, budget, used }
  })
}

export function monthOfItem(book: BudgetBook, item: string, m: number): Usage {
  return monthItems(book, m).find((each) => each.item === item) ?? { budget: 0, used: 0 }
}

/** What can be carried over from month `m`. */
export function monthAvail(book: BudgetBook, item: string, m: number) {
  const { budget, used } = monthOfItem(book, item, m)
  return Math.max(0, round(budget - used))
}

/** The year of the month into which a rest goes. The demonstration knows only one year. */
export const yearInto = (
  { year, isDemo }: Pick<BudgetBook, 'year' | 'isDemo'>,
  fromM: number,
  toM: number,
) => (!isDemo && fromM === 12 && toM === 1 ? year + 1 : year)

export function carryIn({ year, carries }: BudgetBook, item: string, m: number) {
  const into = carries.filter(
    (carry) => carry.item === item && carry.toM === m && (carry.toYear ?? carry.year) === year,
  )
  return sum(into, ({ amt }) => amt)
}

/** A year's budget, as it was in that year. */
export function budgetOfYear(
  { budget, earlier = {} }: Pick<StoredBudget, 'budget' | 'earlier'>,
  year: number,
) {
  const noted = Object.keys(earlier)
    .map(Number)
    .filter((each) => each >= year)
  return noted.length ? earlier[Math.min(...noted)]! : budget
}

/** The row with another budget for one year. Years before it stay as they were, and so does `now` where that one is over. */
export function withBudget<Row extends Pick<StoredBudget, 'budget' | 'earlier'>>(
  row: Row,
  year: number,
  amount: number,
  now: number,
): Row {
  const earlier = { ...row.earlier, [year - 1]: budgetOfYear(row, year - 1) }
  return year < now
    ? { ...row, earlier: { ...earlier, [year]: amount } }
    : { ...row, earlier, budget: amount }
}

/** Whether a new budget for one month takes the item beyond its year. Rounding may add a yuan to each month. */
export function excessOf(book: BudgetBook, item: string, month: number, budget: number): Excess | undefined {
  const months = sum(MONTHS, (m) => (m === month ? budget : monthOfItem(book, item, m).budget))
  // What the year before has left over comes on top.
  const brought = sum(book.carries, (carry) =>
    carry.item === item && carry.toYear === book.year && carry.year < book.year ? carry.amt : 0,
  )
  const year = yearOfItem(book, item).budget + brought
  return months > year + 12 ? { months, year } : undefined
}

/** The budget that a request would change: one month's of the item, or without a month the department's year. */
export function budgetInForce(book: BudgetBook, place: Place, month: number | null) {
  return month ? monthOfItem(book, place.item, month).budget : (book.budgets.find(isAt(place))?.budget ?? 0)
}

/** The company's twelve months. */
export function yearMonths(book: BudgetBook): readonly Usage[] {
  if (book.isDemo) return DEMO_MONTHS
  return MONTHS.map((m) => ({ budget: totalOf(monthItems(book, m)).budget, used: spentIn(book, m) }))
}

export function yearBudget(book: BudgetBook): Usage {
  const months = totalOf(yearMonths(book))
  // Twelve rounded twelfths may miss the year's budget by a few yuan.
  return book.isDemo ? months : { ...months, budget: totalOf(book.budgets).budget }
}

export function monthsOfBudget(book: BudgetBook, row: Budget): Usage[] {
  const budget = round(row.budget / 12, 0)
  return MONTHS.map((m) => ({
    budget,
    used: book.isDemo ? demoBudgetUsage(m, row, budget) : spentIn(book, m, isAt(row)),
  }))
}

/** For how many months the rest lasts, when spending goes on as it has. */
export function monthsLeft({ month }: BudgetBook, { budget, used }: Usage) {
  return used ? Math.max(0, round((budget - used) / (used / month), 0)) : 0
}

/** The budgets that have reached the threshold, the fullest first. */
export function budgetAlerts({ budgets, alert }: Pick<BudgetBook, 'budgets' | 'alert'>) {
  if (!alert.enabled) return []
  return budgets
    .map((row) => ({ ...row, rate: rateOf(row) }))
    .filter(({ rate }) => rate >= alert.threshold)
    .sort((a, b) => b.rate - a.rate)
}

function spentIn({ spent }: BudgetBook, m: number, counts = (_row: Place) => true) {
  const rows = spent.filter((row) => row.month === m && counts(row))
  return sum(rows, ({ amt }) => amt)
}

/** The first thing that a short claim lacks, apart from its invoice. */
export function quickClaimFault(claim: Omit<QuickClaim, 'invoice' | 'attach'>, today = dayText()) {
  if (!claim.name.trim()) return '请填写报销人姓名'
  if (!claim.dept) return '请选择报销部门'
  if (round(claim.amt) <= 0) return '请填写报销金额'
  const days = (instantOf(today) - instantOf(claim.date)) / DAY
  if (Number.isNaN(days)) return '请选择费用发生日期'
  if (days < 0) return '费用发生日期不能晚于今天'
  if (days > 90) return `费用发生日期距今已 ${days} 天，超过 90 天请在事由中说明原因`
  if (!claim.reason.trim()) return '请填写报销事由'
  return claim.noInvoice && !claim.noInvoice.memo.trim() ? '请填写无票情况说明' : undefined
}

/** What waits to be reimbursed: the hub's own claims, and the documents that go through their approvers. */
export function allWaiting({ totals, documents }: Pick<Expenses, 'totals' | 'documents'>) {
  const own = CLAIM_STATES.filter((st) => stateOf(st).waits).map((st) => totals[st])
  const all = [...own, documents ?? { count: 0, amt: 0 }]
  return { count: sum(all, ({ count }) => count), amt: sum(all, ({ amt }) => amt) }
}
