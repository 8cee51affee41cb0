/** The company's expense items. Budgets, claims and their logs name an item, so a new name goes into all of them. */
import {
  ItemDeletion,
  ItemRenaming,
  type ItemsApi,
  type ItemStats,
  NewItem,
} from '../../../api/finance/expenses/budgets'
import { hasData, totalOf } from '../../../api/finance/expenses/rules'
import { round } from '../../../api/money'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting, InCompany, List } from '../../base/lists'
import { checkedName } from '../../org/people'
import {
  BUDGET_LOG,
  BUDGET_REQS,
  BUDGETS,
  budgetsOf,
  CARRY_LOG,
  departmentsOf,
  itemNamed,
  ITEMS,
  logChange,
  MANAGERS,
  needsFinance,
  setBudget,
} from './records'

export const items: Endpoints<ItemsApi> = {
  'GET /expense/items': {
    right: MANAGERS,
    run(at) {
      needsFinance(at, 'view')
      return itemStats(at)
    },
  },

  'POST /expense/item/add': {
    right: MANAGERS,
    body: NewItem,
    async run(change) {
      needsFinance(change, 'edit')
      const name = checkedName(change.body.name, '科目名称')
      if (await isTaken(change, name)) refuse('该科目已存在')
      await ITEMS.put(change, { id: await ITEMS.newKey(change, Number), name, overrides: {} })
      const budget = round(change.body.budget, 0)
      if (!budget) return null
      const place = { dept: await headOffice(change), item: name }
      await setBudget(change, place, budget)
      await logChange(change, { ...place, from: 0, to: budget, memo: '新增科目' })
      return null
    },
  },

  'POST /expense/item/rename': {
    right: MANAGERS,
    body: ItemRenaming,
    async run(change) {
      needsFinance(change, 'edit')
      const { name } = change.body
      const to = checkedName(change.body.to, '新名称')
      const item = await itemNamed(change, name)
      if (await isTaken(change, to)) refuse('该科目名已存在')
      await ITEMS.put(change, { ...item, name: to })
      for (const list of [BUDGETS, BUDGET_LOG, CARRY_LOG, BUDGET_REQS] as List<any>[])
        for (const row of await rowsOf(change, list, name)) await list.put(change, { ...row, item: to })
      await change.sql`update expense_claims set item = ${to} where company = ${change.session.company} and item = ${name}`
      return null
    },
  },

  'POST /expense/item/del': {
    right: MANAGERS,
    body: ItemDeletion,
    async run(change) {
      needsFinance(change, 'edit')
      const { id, name } = await itemNamed(change, change.body.name)
      if ((await itemStats(change)).some((each) => each.name === name && hasData(each))) {
        if (change.session.role !== 'admin') refuse('有数据的科目仅管理层可删除，请联系管理员。')
        if (!change.body.withData) refuse('该科目刚有了预算或费用数据，请重新打开后再删除')
      }
      await ITEMS.remove(change, id)
      for (const row of await rowsOf(change, BUDGETS, name)) await BUDGETS.remove(change, row.id)
      // The item's months go with it, so its carry-overs have nothing left to take back.
      for (const row of await rowsOf(change, CARRY_LOG, name)) await CARRY_LOG.remove(change, row.id)
      return null
    },
  },
}

async function itemStats(at: InCompany): Promise<ItemStats[]> {
  const budgets = await budgetsOf(at)
  const claims = await at.sql<{ item: string; count: number }>`
    select item, count(*) as count from expense_claims where company = ${at.session.company} group by item`
  return (await ITEMS.all(at)).map(({ name }) => {
    const rows = budgets.filter(({ item }) => item === name)
    const docs = claims.find(({ item }) => item === name)?.count ?? 0
    return { name, ...totalOf(rows), docs, depts: rows.length }
  })
}

const isTaken = async (at: InCompany, name: string) =>
  (await ITEMS.all(at)).some((item) => item.name === name)

async function rowsOf<Row extends { item: string }>(at: InCompany, list: List<Row>, name: string) {
  return (await list.all(at)).filter(({ item }) => item === name)
}

/** The department that gets a new item's first budget. In a company without a 总经办 it is the caller's own. */
async function headOffice(at: Acting) {
  const depts = await departmentsOf(at)
  return ['总经办', at.session.dept].find((dept) => depts.includes(dept)) ?? depts[0] ?? '总经办'
}
