/** Setting budgets directly, carrying a month's rest into another month, and the alerts. */
import { SEES_BUDGETS, BUDGETING, BUDGET_KEEPING } from '../../../api/finance/expenses/duties'
import {
  AlertFields,
  BudgetAmount,
  BudgetFields,
  type BudgetsApi,
  CarryById,
  type Carry,
  NewCarry,
  type Placed,
} from '../../../api/finance/expenses/budgets'
import {
  budgetAlerts,
  budgetOfYear,
  monthAvail,
  monthOfItem,
  yearInto,
} from '../../../api/finance/expenses/rules'
import { round, yuan } from '../../../api/money'
import { Editing, Id } from '../../../api/schemas'
import type { Reminder } from '../../../api/workbench/workbench'
import type { Hears } from '../../base/hears'
import { holds } from '../../base/caller'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { renewRows } from '../../base/upgrades'
import { monthly } from '../../base/numbers'
import type { Check, Teller } from '../../base/subsystem'
import {
  alertOf,
  bookOf,
  BUDGET_ALERT,
  BUDGET_LOG,
  BUDGET_REQS,
  BUDGETS,
  budgetsOf,
  calendarOf,
  CARRY_LOG,
  departmentChoices,
  findBudget,
  itemNamed,
  itemOf,
  itemsOf,
  logChange,
  namesToday,
  placeNamed,
  setBudget,
  setMonths,
  signed,
} from './records'

/**
 * Reads answer from the book or the log. The writes that set a year's budget go through setBudget
 * and leave a line by logChange, while a carry-over moves two months' budgets and is recorded in
 * CARRY_LOG, from which it can be taken back.
 */
export const budgets: Endpoints<BudgetsApi> = {
  'GET /expense/book': {
    right: SEES_BUDGETS,
    // A year that is missing, zero or no number becomes undefined, which leaves the choice of the
    // year to bookOf.
    run: (reading) => bookOf(reading, Number(reading.query.year) || undefined),
  },

  'GET /expense/choices': {
    right: 'member',
    async run(reading) {
      const budgeted = [...new Set((await budgetsOf(reading)).map(({ item }) => item))]
      const all = (await itemsOf(reading)).map(({ name }) => name)
      // A Set keeps the first place of a repeated name, so the items with a budget lead the list
      // and are not named again among the rest.
      return { depts: await departmentChoices(reading), items: [...new Set([...budgeted, ...all])], budgeted }
    },
  },

  'GET /expense/budget/log': {
    right: SEES_BUDGETS,
    async run(reading, query) {
      const item = (await itemsOf(reading)).find(({ name }) => name === query.item)
      // The log is searched by the item's id, with 0 for an unknown name. Departments are compared
      // after namesToday, so the query has to use the name that the department has now.
      const ofItem = (await BUDGET_LOG.all(reading, { of: item?.id ?? 0 })).map(await namesToday(reading))
      return ofItem.filter(({ dept }) => dept === query.dept).toReversed()
    },
  },

  'POST /expense/budget/add': {
    right: BUDGET_KEEPING,
    body: BudgetAmount,
    again: true,
    async run(change, body) {
      // Rounding to whole yuan comes first, so that 0.4 becomes 0 and is refused instead of being
      // stored as an empty budget.
      const budget = round(body.amt, 0) || refuse('请填写预算金额')
      const place = await placeNamed(change, body)
      // A row whose budget is 0 does not count as existing; it may be given its first amount here.
      if ((await findBudget(change, place))?.budget) refuse('该部门科目预算已存在，请直接调整')
      await setBudget(change, place, budget)
      await logChange(change, { ...place, from: 0, to: budget, memo: '新增预算项' })
      return { budget }
    },
  },

  'POST /expense/budget/adjust': {
    right: BUDGET_KEEPING,
    body: Editing({ id: Id }, BudgetFields),
    async run(change, body) {
      const before = (await BUDGETS.get(change, body.id)) ?? refuse('预算项不存在')
      const row = edited(BudgetFields, before, body)
      const budget = round(row.budget, 0) || refuse('请输入有效金额')
      // The place comes from the stored row, so an adjustment changes the amount and cannot move
      // the budget elsewhere.
      await setBudget(change, before, budget)
      const { deptId, dept, itemId, item } = (await namesToday(change))(row)
      const memo = '手工调整'
      await logChange(change, { deptId, dept, itemId, item, from: before.budget, to: budget, memo })
      return { budget }
    },
  },

  'POST /expense/alert': {
    right: BUDGETING,
    body: Editing({}, AlertFields),
    async run(change, body) {
      const setting = edited(AlertFields, await alertOf(change), body)
      // The setting is a single row under the fixed id 1.
      await BUDGET_ALERT.put(change, { id: 1, ...setting })
      return setting
    },
  },

  'POST /expense/carry': {
    right: BUDGETING,
    body: NewCarry,
    // Works out the same figure that run checks the amount against: what monthAvail leaves of
    // fromM in that year's book.
    async stands(change, { item, year, fromM }) {
      return { rest: monthAvail(await bookOf(change, year), item, fromM) }
    },
    async run(change, body) {
      const { item, fromM, toM, memo } = body
      const amt = round(body.amt, 0) || refuse('请填写结转金额')
      if (fromM === toM) refuse('请选择其他月份')
      const book = await bookOf(change, body.year)
      const toYear = yearInto(book, fromM, toM)
      // December into January lands in the next year, so last year's December passes here, while
      // last year's December into March stays in last year and is refused.
      if (toYear < calendarOf(change).year) refuse('往年的结余只能由 12 月结转到次年 1 月')
      const rest = monthAvail(book, item, fromM) || refuse('本月无可用结余')
      // The amount as typed is compared, with half a yuan of room because whole yuan are moved.
      // With a rest of 1000, 1000.51 exceeds 1000.5 and is refused; a rest of 999.6 can go over as
      // 1000.
      if (body.amt > round(rest + 0.5)) refuse(`结转金额不能超过可用结余 ${yuan(rest)}`)
      // toYear is stored only where it differs from the year of the book; move falls back to year
      // without it.
      const carry = {
        id: await CARRY_LOG.newKey(change, monthly('CT')),
        item,
        itemId: (await itemNamed(change, item)).id,
        year: book.year,
        fromM,
        toM,
        ...(toYear !== book.year && { toYear }),
        amt,
        memo: memo.trim() || `${fromM}月结余结转${toM}月`,
        ...signed(change),
      }
      // The two months and the log row belong to one change, since undoing takes the amount and
      // the months from that row.
      await move(change, carry, amt)
      return CARRY_LOG.put(change, carry)
    },
  },

  'POST /expense/carry/undo': {
    right: BUDGETING,
    body: CarryById,
    async run(change, { id }) {
      // Removing the row below is what makes a second undo end here, so the amount goes back once.
      const carry = (await CARRY_LOG.get(change, id)) ?? refuse('该结转不存在，可能已被撤回')
      await move(change, carry, -carry.amt)
      await CARRY_LOG.remove(change, carry.id)
    },
  },
}

/** Moves an amount between the carry-over's two months, as their budgets stand now. */
async function move(change: InCompany, carry: Carry & { itemId: number }, amt: number) {
  const { year, fromM, toM, toYear = year } = carry
  // setMonths takes a month's new budget, not a difference, so the present one is read first. With
  // 1000 in both months, moving 1000 leaves 0 and 2000. Changes made to a month since the
  // carry-over therefore survive its undoing.
  const add = async (year: number, month: number, more: number) => {
    const [book, item] = [await bookOf(change, year), await itemOf(change, carry)]
    await setMonths(change, item, year, { [month]: monthOfItem(book, item.name, month).budget + more })
  }
  // One after the other: the second call has to read a book that already holds the first one's
  // result.
  await add(year, fromM, -amt)
  await add(toYear, toM, amt)
}

export const budgetCheck: Check = async (reading) => {
  const count = await BUDGETS.count(reading)
  return { 费用预算: count ? ['ok', `共 ${count} 条预算`] : ['missing', '还没有为费用项目设置预算'] }
}

export const budgetsRunningOut: Teller<Reminder> = {
  right: SEES_BUDGETS,
  async tell(reading) {
    const { session } = reading
    // Undefined means that there is nothing to tell, for a caller without this right as for a
    // company without alerts.
    if (!holds(session, 'fin.view')) return undefined
    const alerts = budgetAlerts({ budgets: await budgetsOf(reading), alert: await alertOf(reading) })
    if (!alerts.length) return undefined
    // At most three budgets are spelled out, while the title counts every alert.
    const lines = alerts.slice(0, 3).map(({ dept, item, rate }) => `${dept} · ${item} ${rate}%`)
    return { icon: '💰', title: `预算预警 ${alerts.length} 项`, lines, view: 'vCost' }
  },
}

/**
 * Joins the pairs of budgets first and renames the department of the remaining rows afterwards.
 * The other way round, one department and item would have two rows and findBudget could no longer
 * tell them apart.
 */
export const moveBudgets: Hears['departmentsJoined'] = async (change, gone, into) => {
  const { sql, session } = change
  const moved = <Row extends Placed>(row: Row) => (row.deptId === gone ? { ...row, deptId: into } : undefined)
  for (const row of await BUDGETS.all(change)) {
    const held = row.deptId === gone && (await findBudget(change, { ...row, deptId: into }))
    if (!held) continue
    // Both had a budget for the item, so the department that is left has the money of both.
    await BUDGETS.remove(change, row.id)
    // The years of both rows are united, so that usage noted in one of them alone is kept, with 0
    // for the other.
    const years = new Set([...Object.keys(held.used), ...Object.keys(row.used)].map(Number))
    const used = [...years].map((year) => [year, round((held.used[year] ?? 0) + (row.used[year] ?? 0))])
    // A year may be noted in one row alone; budgetOfYear supplies the other row's budget for it.
    const inBoth = (year: number) => round(budgetOfYear(held, year) + budgetOfYear(row, year))
    const noted = Object.keys({ ...held.earlier, ...row.earlier }).map(Number)
    await BUDGETS.put(change, {
      ...held,
      budget: round(held.budget + row.budget),
      earlier: Object.fromEntries(noted.map((year) => [year, inBoth(year)])),
      used: Object.fromEntries(used),
    })
  }
  await renewRows(change, BUDGETS, moved)
  await renewRows(change, BUDGET_LOG, moved)
  await renewRows(change, BUDGET_REQS, moved)
  // Claims lie in a table of their own. Their dept text stays as written, since readers look up
  // today's name by the id.
  await sql`update expense_claims set dept_id = ${into} where company = ${session.company} and dept_id = ${gone}`
}
