/** Where budgets and claims are kept, and who may work with them. */
import { SEES_BUDGETS } from '../../../api/finance/expenses/duties'
import type {
  BudgetBook,
  BudgetChange,
  ExpenseItem,
  Place,
  Placed,
} from '../../../api/finance/expenses/budgets'
import { DEMO_CALENDAR, DEMO_DEPARTMENTS } from '../../../api/finance/expenses/demo'
import { budgetOfYear, withBudget } from '../../../api/finance/expenses/rules'
import { expenseSubject } from '../../../api/finance/ledger/subjects'
import { sum, toYuan } from '../../../api/money'
import { bareName } from '../../../api/names'
import { dayText, timeText } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import { type Acting, type InCompany, isDemoCompany, list } from '../../base/lists'
import { nextCount } from '../../base/numbers'
import { madeIn } from '../../base/made-in'
import { notify } from '../../messaging/notices'
import { departmentId, departmentNames } from '../../org/department-ids'
import { departmentsOf } from '../../org/departments'
import { employeesOf } from '../../org/employees'
import { activeMembers } from '../../org/people'
import { demoBudgets, demoCarries, demoLog, demoRequests } from './demo'

/** `passed_on` is empty until the claim is passed. That day decides the month of its voucher and of its usage. */
export const expensesTables = madeIn(
  2,
  `create table expense_claims (
    company bigint not null, id bigint not null, no text not null, date text not null, dept text not null,
    item text not null, cents bigint not null check (cents > 0), by_id bigint not null, by_name text not null,
    memo text not null, st text not null, passed_on text not null, dept_id bigint not null default 0,
    item_id bigint not null default 0, primary key (company, id), unique (company, no));
  create index expense_claims_by_status on expense_claims (company, st, id, cents);
  create index expense_claims_by_filer on expense_claims (company, by_id, id)`,
  // The texts are those of the day on which the claim was filed.
  `create index expense_claims_by_place on expense_claims (company, passed_on, dept_id, item_id, cents)`,
)

/** How many lines a list's request asks for. */
export const mostOf = ({ most }: { most?: string }) => limitOf(most, 1e6, 100)

const FIRST_ITEMS = ['原辅材料', '设备维修', '差旅招待', '办公费用', '运输费用', '能耗动力']

export const ITEMS = list('expenseItems', {
  read: SEES_BUDGETS,
  initial: () =>
    FIRST_ITEMS.map((name, at) => ({ id: at + 1, name, subject: expenseSubject(name), overrides: {} })),
})
export const BUDGETS = list('budgets', { read: SEES_BUDGETS, demo: demoBudgets })
export const BUDGET_LOG = list('budgetLog', {
  read: SEES_BUDGETS,
  of: ({ itemId }) => itemId,
  demo: demoLog,
})
export const CARRY_LOG = list('budgetCarries', { read: SEES_BUDGETS, demo: demoCarries })
export const BUDGET_REQS = list('budgetRequests', {
  read: SEES_BUDGETS,
  held: true,
  demo: demoRequests,
})
export const BUDGET_ALERT = list('budgetAlert', { read: SEES_BUDGETS })

export function calendarOf(reading: InCompany) {
  const today = dayText()
  return isDemoCompany(reading)
    ? DEMO_CALENDAR
    : { year: Number(today.slice(0, 4)), month: Number(today.slice(5, 7)) }
}

/** The id of a new claim; the hub's own also have their number from it. */
export function nextClaim(change: InCompany) {
  return nextCount(change, 'expenseClaims', async () => {
    const [all] = await change.sql<{ count: number }>`
      select count(*) as count from expense_claims where company = ${change.session.company}`
    return all!.count + 1
  })
}

/** The year's passed claims, summed by month, department and item. Every figure of what was spent comes from here. */
export async function spentIn(reading: InCompany, year: number) {
  const rows = await reading.sql<Placed & { month: string; cents: number }>`
    select substr(passed_on, 6, 2) as month, dept_id as "deptId", item_id as "itemId", max(dept) as dept,
      max(item) as item, cast(sum(cents) as bigint) as cents from expense_claims
    where company = ${reading.session.company} and passed_on >= ${`${year}-01-01`} and passed_on <= ${`${year}-12-31`}
    group by substr(passed_on, 6, 2), dept_id, item_id`
  return rows.map(({ month, cents, ...place }) => ({ ...place, month: Number(month), amt: toYuan(cents) }))
}

/** The amount of a claim was mistyped, and its voucher is corrected: so much more has been spent of the budget. */
export const correctSpent = ({ sql, session }: InCompany, no: string, cents: number) =>
  sql`update expense_claims set cents = cents + ${cents} where company = ${session.company} and no = ${no}`

export async function bookOf(reading: InCompany, year = calendarOf(reading).year): Promise<BudgetBook> {
  const now = calendarOf(reading)
  const spent = await spentIn(reading, year)
  const [first] = await reading.sql<{ day: string | null }>`
    select min(passed_on) as day from expense_claims where company = ${reading.session.company} and passed_on > ''`
  const [noted] = await BUDGET_LOG.all(reading)
  const years = [first?.day, noted?.at].map((day) => Number(day?.slice(0, 4)) || now.year)
  const firstYear = Math.min(now.year, ...years)
  const december =
    firstYear < year ? (await spentIn(reading, year - 1)).filter(({ month }) => month === 12) : undefined
  const called = await namesToday(reading)
  return {
    year,
    month: year < now.year ? 12 : now.month,
    firstYear,
    lastDecember: december && sum(december, ({ amt }) => amt),
    isDemo: isDemoCompany(reading),
    items: (await itemsOf(reading)).map(({ name, overrides }) => ({
      name,
      overrides: overrides[year] ?? {},
    })),
    budgets: await budgetsOf(reading, year),
    spent: spent.map(called).map(({ month, dept, item, amt }) => ({ month, dept, item, amt })),
    carries: (await CARRY_LOG.all(reading))
      .filter((carry) => carry.year === year || carry.toYear === year)
      .map(called)
      .toReversed(),
    alert: await alertOf(reading),
  }
}

export async function budgetsOf(reading: InCompany, year = calendarOf(reading).year) {
  const budgeted = (await BUDGETS.all(reading)).filter((row) => budgetOfYear(row, year) > 0)
  if (!budgeted.length) return []
  const [called, spent] = await Promise.all([
    namesToday(reading),
    isDemoCompany(reading) ? [] : spentIn(reading, year),
  ])
  return budgeted.map(called).map((row) => {
    const { id, deptId, itemId, dept, item } = row
    const own = spent.filter((each) => each.deptId === deptId && each.itemId === itemId)
    const used = isDemoCompany(reading) ? (row.used[year] ?? 0) : sum(own, ({ amt }) => amt)
    return { id, dept, item, budget: budgetOfYear(row, year), used }
  })
}

export async function alertOf(reading: InCompany) {
  const [{ threshold = 80, enabled = true } = {}] = await BUDGET_ALERT.all(reading)
  return { threshold, enabled }
}

type Ids = Pick<Placed, 'deptId' | 'itemId'>

export async function findBudget(reading: InCompany, { deptId, itemId }: Ids) {
  return (await BUDGETS.all(reading)).find((row) => row.deptId === deptId && row.itemId === itemId)
}

/** Gives the department this budget for the item and the year, in a new row if it has none. */
export async function setBudget(
  change: InCompany,
  { deptId, dept, itemId, item }: Placed,
  budget: number,
  year = calendarOf(change).year,
) {
  const row = (await findBudget(change, { deptId, itemId })) ?? {
    id: await BUDGETS.newKey(change, Number),
    budget: 0,
    used: {},
  }
  const renewed = withBudget(row, year, budget, calendarOf(change).year)
  await BUDGETS.put(change, { ...renewed, deptId, dept, itemId, item })
}

/** Answers a function that gives a stored row the names of today. */
export async function namesToday(reading: InCompany) {
  const depts = await departmentNames(reading)
  const items = new Map((await ITEMS.all(reading)).map(({ id, name }) => [id, name]))
  return <Row extends Partial<Placed>>(row: Row): Row => ({
    ...row,
    ...(row.deptId !== undefined && { dept: depts.get(row.deptId) ?? row.dept }),
    item: items.get(row.itemId ?? 0) ?? row.item,
  })
}

/** Sets the budgets of some of an item's months: `{ 11: 5000 }`. */
export function setMonths(
  change: InCompany,
  item: ExpenseItem,
  year: number,
  months: Record<number, number>,
) {
  const overrides = { ...item.overrides, [year]: { ...item.overrides[year], ...months } }
  return ITEMS.put(change, { ...item, overrides })
}

export async function logChange(change: Acting, entry: Placed & Omit<BudgetChange, 'id' | 'at' | 'by'>) {
  await BUDGET_LOG.put(change, { ...entry, ...signed(change), id: await BUDGET_LOG.newKey(change, Number) })
}

/** Who asked for something hears the answer, unless it is their own. */
export async function tellFiler(
  change: Acting,
  filer: number,
  kind: '费控' | '预算',
  passes: boolean,
  about: string,
  record: string,
) {
  if (filer === change.session.user) return
  const what = kind === '费控' ? '费用报销' : '预算调整'
  await notify(change, filer, passes ? `✅ ${what}已通过` : `❌ ${what}被驳回`, about, kind, record)
}

export const signed = ({ session }: Acting) => ({ by: bareName(session.name), at: timeText() })

export const itemsOf = async (reading: InCompany) => (await ITEMS.all(reading)).filter(({ gone }) => !gone)

export async function itemNamed(reading: InCompany, name: string) {
  const items = await itemsOf(reading)
  return items.find((item) => item.name === name) ?? refuse(`科目「${name}」不存在，可能已被改名或删除`)
}

/** The item of a stored row, unless it was deleted since. */
export async function itemOf(reading: InCompany, { itemId, item }: Pick<Placed, 'itemId' | 'item'>) {
  const found = await ITEMS.get(reading, itemId)
  return found && !found.gone ? found : refuse(`科目「${item}」不存在，可能已被删除`)
}

/** The departments in which people work; in a real company also those that have nobody yet. */
export async function departmentChoices(reading: InCompany) {
  const records = await employeesOf(reading.sql, reading.session.company)
  const members = await activeMembers(reading)
  const empty = isDemoCompany(reading)
    ? []
    : (await departmentsOf(reading.sql, reading.session.company)).map(({ name }) => name).sort()
  return [...new Set([...[...records, ...members].map(({ dept }) => dept), ...empty])].filter(Boolean)
}

/** Finds what the names of today mean. An unknown item or department is refused; one with budgets is known. */
export async function placeNamed(reading: InCompany, { dept, item }: Place): Promise<Placed> {
  const { id: itemId } = await itemNamed(reading, item)
  const known = [
    ...(await departmentChoices(reading)),
    ...(await budgetsOf(reading)).map((row) => row.dept),
    ...(isDemoCompany(reading) ? DEMO_DEPARTMENTS : []),
  ]
  if (!known.includes(dept)) refuse(`部门「${dept}」不存在，请重新选择`)
  return { deptId: await departmentId(reading.sql, reading.session.company, dept), dept, itemId, item }
}
