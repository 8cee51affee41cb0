/** Gives rows that name their department and their expense item by text alone the ids of both. */
import type { Placed } from '../../../api/finance/expenses/budgets'
import { expenseSubject } from '../../../api/finance/ledger/subjects'
import type { InCompany, List } from '../../base/lists'
import { renewRows } from '../../base/upgrades'
import { departmentId } from '../../org/department-ids'
import { BUDGET_LOG, BUDGET_REQS, BUDGETS, CARRY_LOG, ITEMS } from './records'

export async function linkPlaces(change: InCompany) {
  const { sql, session } = change
  const { company } = session
  await renewRows(change, ITEMS, (item) =>
    item.subject ? undefined : { ...item, subject: expenseSubject(item.name) },
  )
  const items = new Map((await ITEMS.all(change)).map(({ id, name }) => [name, id]))
  const lists = [BUDGETS, BUDGET_LOG, BUDGET_REQS, CARRY_LOG] as unknown as List<Placed>[]
  const stored = (await Promise.all(lists.map((list) => list.all(change)))).flat()
  const claims = await sql<{ dept: string; item: string }>`
    select distinct dept, item from expense_claims where company = ${company} and item_id = 0`
  const depts = new Map<string | undefined, number>()
  for (const { dept } of [...stored, ...claims])
    if (dept && !depts.has(dept)) depts.set(dept, await departmentId(sql, company, dept))

  for (const list of lists)
    await renewRows(change, list, (row) => {
      if (row.itemId) return undefined
      const itemId = items.get(row.item) ?? 0
      return row.dept === undefined
        ? { ...row, itemId }
        : { ...row, itemId, deptId: depts.get(row.dept) ?? 0 }
    })
  for (const { dept, item } of claims)
    await sql`update expense_claims set dept_id = ${depts.get(dept) ?? 0}, item_id = ${items.get(item) ?? 0}
      where company = ${company} and dept = ${dept} and item = ${item} and item_id = 0`
}
