/** The demonstration company's budgets and claims. */
import { stateOf } from '../../../api/approval/documents/record'
import { DEMO_COMPANY, DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import type {
  BudgetChange,
  BudgetRequest,
  Carry,
  Placed,
  StoredBudget,
} from '../../../api/finance/expenses/budgets'
import { DEMO_CALENDAR } from '../../../api/finance/expenses/demo'
import { toCents } from '../../../api/money'
import { dayText } from '../../../api/times'
import type { Change } from '../../base/database'
import { monthly } from '../../base/numbers'
import { departmentId } from '../../org/department-ids'

const { year } = DEMO_CALENDAR
/**
 * Taken by position, so the order of DEMO_PEOPLE decides who files and who approves in the rows
 * below.
 */
const [boss, supervisor, worker] = [DEMO_PEOPLE[0]!, DEMO_PEOPLE[1]!, DEMO_PEOPLE[2]!]
/**
 * The seller and the accountant are known by name alone here; their claims carry the user id 0.
 */
const seller = { id: 0, name: DEMO_STAFF.sales }
const accountant = { id: 0, name: DEMO_STAFF.accountant }

// The departments get their ids once they are there.
const PAPER = { deptId: 0, itemId: 1, dept: '印刷车间', item: '原辅材料' }
const REPAIRS = { deptId: 0, itemId: 2, dept: '印刷车间', item: '设备维修' }
/**
 * Shares item 1 with PAPER. A budget belongs to a department and an item together, so the two are
 * separate rows.
 */
const GLUE = { deptId: 0, itemId: 1, dept: '后道车间', item: '原辅材料' }
const TRAVEL = { deptId: 0, itemId: 3, dept: '销售部', item: '差旅招待' }
const OFFICE = { deptId: 0, itemId: 4, dept: '总经办', item: '办公费用' }
const FREIGHT = { deptId: 0, itemId: 5, dept: '物流部', item: '运输费用' }

/**
 * Counted back from today, so that the history stays recent whenever the demonstration is set up.
 * The time of day is fixed.
 */
const daysAgo = (days: number) => `${dayText(-days)} 10:20:00`

/**
 * Usage is given as a stored figure under the demonstration's year. The rows cover different
 * states: REPAIRS has used 71,200 of 60,000 and is overspent, TRAVEL stands at 81.5 %, OFFICE at
 * about 41 %.
 */
export function demoBudgets(): StoredBudget[] {
  const rows = [
    [PAPER, 420_000, 318_600],
    [REPAIRS, 60_000, 71_200],
    [GLUE, 80_000, 52_400],
    [TRAVEL, 48_000, 39_120],
    [OFFICE, 30_000, 12_400],
    [FREIGHT, 42_000, 26_800],
  ] as const
  return rows.map(([place, budget, used], at) => ({ id: at + 1, ...place, budget, used: { [year]: used } }))
}

/**
 * The last amount of each entry has to equal the budget in demoBudgets: 420,000 for PAPER and
 * 48,000 for TRAVEL.
 */
export const demoLog = (): (BudgetChange & Placed)[] => [
  { id: 1, ...PAPER, from: 380_000, to: 420_000, by: boss.name, at: daysAgo(24), memo: '手工调整' },
  {
    id: 2,
    ...TRAVEL,
    from: 40_000,
    to: 48_000,
    by: boss.name,
    at: daysAgo(12),
    memo: '审批通过（年度）旺季拜访客户增多',
  },
]

/**
 * Describes a move of 600 from month 10 to month 11. The default memo of a real carry-over has the
 * same wording.
 */
export function demoCarries(): (Carry & { itemId: number })[] {
  const { item, itemId } = OFFICE
  const carry = { item, itemId, year, fromM: 10, toM: 11, amt: 600, memo: '10月结余结转11月' }
  return [{ ...carry, id: monthly('CT')(1), by: boss.name, at: daysAgo(20) }]
}

/**
 * A null month makes a request for the whole year. The old values agree with demoBudgets:
 * FREIGHT's 3500 is a twelfth of 42,000, and REPAIRS still has its 60,000. TRAVEL's request is a
 * day older than the log entry of its approval.
 */
export function demoRequests(): (BudgetRequest & Placed)[] {
  const rows = [
    [TRAVEL, null, 40_000, 48_000, '旺季拜访客户增多', 13, '已通过'],
    [FREIGHT, 12, 3500, 3000, '年底集中发货，拼车后运费下降', 3, '待审批'],
    [REPAIRS, null, 60_000, 80_000, '主机大修，维修费用超出年初预计', 1, '待审批'],
  ] as const
  return rows.map(([place, month, oldV, newV, memo, days, st], at) => ({
    ...place,
    id: monthly('BR')(at + 1),
    scope: month ? '月度' : '年度',
    year,
    month,
    oldV,
    newV,
    by: supervisor.name,
    byId: supervisor.id,
    at: daysAgo(days),
    memo,
    st,
  }))
}

/**
 * Writes the rows directly instead of filing and deciding them, so no budget is charged and no
 * voucher booked; the usage in demoBudgets stands by itself.
 */
export async function demoExpenses({ sql }: Change) {
  const rows = [
    [REPAIRS, 12_800, supervisor, '更换主机轴承与传动带', 14, '已通过'],
    [GLUE, 860, worker, '急购热熔胶两箱', 9, '已通过'],
    [TRAVEL, 4200, seller, '客户招待，未附事前申请', 7, '已驳回'],
    [OFFICE, 1260, accountant, '办公耗材与账册', 5, '已通过'],
    [TRAVEL, 2380, seller, '拜访客户高铁票及住宿', 2, '待审批'],
    [GLUE, 540, worker, '补购打包带与护角', 1, '待审批'],
  ] as const
  // Ids and numbers both come from the position, beginning at 1. The department's id is looked up
  // for each row, because the places above hold 0. A passed claim counts as passed on the day it
  // was filed; the others get an empty passed_on.
  for (const [at, [{ dept, item, itemId }, amt, by, memo, days, st]] of rows.entries()) {
    await sql`insert into expense_claims
      (company, id, no, date, dept, dept_id, item, item_id, cents, by_id, by_name, memo, st, passed_on)
      values (${DEMO_COMPANY}, ${at + 1}, ${monthly('FY')(at + 1)}, ${dayText(-days)}, ${dept},
        ${await departmentId(sql, DEMO_COMPANY, dept)}, ${item}, ${itemId}, ${toCents(amt)}, ${by.id}, ${by.name}, ${memo}, ${st}, ${stateOf(st).passed ? dayText(-days) : ''})`
  }
}
