/** The company's expense items. Budgets, claims and their logs know an item by its id. */
import { mayUse } from '../../base/caller'
import { SEES_BUDGETS, BUDGETING, BUDGET_KEEPING } from '../../../api/finance/expenses/duties'
import {
  ItemDeletion,
  ItemRenaming,
  type ItemsApi,
  type ItemStats,
  NewItem,
} from '../../../api/finance/expenses/budgets'
import { hasData, totalOf } from '../../../api/finance/expenses/rules'
import { expenseSubject } from '../../../api/finance/ledger/subjects'
import { round, sum } from '../../../api/money'
import { type Endpoints, refuse } from '../../base/endpoints'
import { type Acting, type InCompany, isDemoCompany } from '../../base/lists'
import { departmentNames, departmentOfDuty } from '../../org/department-ids'
import { ended } from '../../org/endings'
import { checkedName } from '../../org/people'
import {
  BUDGETS,
  budgetsOf,
  calendarOf,
  CARRY_LOG,
  departmentChoices,
  itemNamed,
  itemsOf,
  ITEMS,
  logChange,
  placeNamed,
  setBudget,
  spentIn,
} from './records'

export const items: Endpoints<ItemsApi> = {
  'GET /expense/items': { right: SEES_BUDGETS, run: itemStats },

  'POST /expense/item/add': {
    right: BUDGETING,
    body: NewItem,
    async run(change, body) {
      const name = checkedName(body.name, '科目名称')
      if (body.budget && !mayUse(change.session, BUDGET_KEEPING))
        refuse('预算由管理层设置，请先新增科目，再提交预算申请')
      if (await isTaken(change, name)) refuse('该科目已存在')
      const id = await ITEMS.newKey(change, Number)
      await ITEMS.put(change, { id, name, subject: expenseSubject(name), overrides: {} })
      const budget = round(body.budget, 0)
      if (!budget) return
      const place = await placeNamed(change, { dept: await headOffice(change), item: name })
      await setBudget(change, place, budget)
      await logChange(change, { ...place, from: 0, to: budget, memo: '新增科目' })
    },
  },

  'POST /expense/item/rename': {
    right: BUDGETING,
    body: ItemRenaming,
    async run(change, body) {
      const { name } = body
      const to = checkedName(body.to, '新名称')
      const item = await itemNamed(change, name)
      if (await isTaken(change, to)) refuse('该科目名已存在')
      await ITEMS.put(change, { ...item, name: to, formerly: [...(item.formerly ?? []), name] })
    },
  },

  'POST /expense/item/del': {
    right: BUDGETING,
    body: ItemDeletion,
    async run(change, body) {
      const item = await itemNamed(change, body.name)
      const { id, name } = item
      if ((await itemStats(change)).some((each) => each.name === name && hasData(each))) {
        if (!mayUse(change.session, BUDGET_KEEPING)) refuse('有数据的科目仅管理层可删除，请联系管理员。')
        if (!body.withData) refuse('该科目刚有了预算或费用数据，请重新打开后再删除')
      }
      const text = `费控科目「${name}」已删除`
      await ended(change, 'expenseItem', id, { title: '⛔ 费控科目已删除', text, kind: '费控' })
      await ITEMS.put(change, { ...item, gone: true, overrides: {} })
      for (const row of await BUDGETS.all(change)) if (row.itemId === id) await BUDGETS.remove(change, row.id)
      // The item's months go with it, so its carry-overs have nothing left to take back.
      for (const row of await CARRY_LOG.all(change))
        if (row.itemId === id) await CARRY_LOG.remove(change, row.id)
    },
  },
}

async function itemStats(reading: InCompany): Promise<ItemStats[]> {
  const budgets = await budgetsOf(reading)
  const spent = isDemoCompany(reading) ? undefined : await spentIn(reading, calendarOf(reading).year)
  const claims = await reading.sql<{ item: number; count: number }>`
    select item_id as item, count(*) as count from expense_claims
    where company = ${reading.session.company} group by item_id`
  return (await itemsOf(reading)).map(({ id, name }) => {
    const rows = budgets.filter(({ item }) => item === name)
    const docs = claims.find(({ item }) => item === id)?.count ?? 0
    const { budget, used } = totalOf(rows)
    const own = spent?.filter(({ itemId }) => itemId === id)
    return { name, budget, used: own ? sum(own, ({ amt }) => amt) : used, docs, depts: rows.length }
  })
}

const isTaken = async (reading: InCompany, name: string) =>
  (await itemsOf(reading)).some((item) => item.name === name)

/** The department that gets a new item's first budget. In a company without a head office it is the caller's own. */
async function headOffice(reading: Acting) {
  const depts = await departmentChoices(reading)
  const office = (await departmentNames(reading)).get(await departmentOfDuty(reading, '总经办'))
  return [office, reading.session.dept].find((dept) => dept && depts.includes(dept)) ?? depts[0] ?? '总经办'
}
