/** Budgets by department and expense item, in yuan, and what changes them. */
import { type Static, Type } from '@sinclair/typebox'
import type { Status as DocumentStatus } from '../../approval/documents/record'
import { Adding, type Editing, Figure, Filled, OneOf, Text } from '../../schemas'
import type { SubjectCode } from '../ledger/subjects'

/** Nobody withdraws a claim against a budget. */
export type Status = Exclude<DocumentStatus, '已撤回'>

export interface Usage {
  budget: number
  used: number
}

/** What a budget or a claim belongs to, by the names of today. */
export interface Place {
  dept: string
  item: string
}

/** How rows are kept. Whatever the department and the item are called later, the row is found by their ids. */
export interface Placed extends Place {
  deptId: number
  itemId: number
}

export interface ExpenseItem {
  id: number
  name: string
  /** The account to which its claims are booked. */
  subject: SubjectCode
  /** The names that it had before. Claims on paper may still bear one. */
  formerly?: string[]
  /** It was deleted, and only older claims still name it. */
  gone?: true
  /** By year and month: the budgets that a carry-over or a request has set in place of a twelfth of the year's. */
  overrides: Record<number, Record<number, number>>
}

/** A year's budget. `used` holds the passed claims by year, so that a new year begins at 0. */
export interface StoredBudget extends Placed {
  id: number
  budget: number
  /** What it was in years gone by: `{ 2026: 500 }` says 500 up to 2026, and `budget` counts from 2027 on. */
  earlier?: Record<number, number>
  used: Record<number, number>
}

export interface Budget extends Place, Usage {}

export interface BudgetChange extends Place {
  id: number
  at: string
  from: number
  to: number
  by: string
  memo: string
}

export interface Carry extends Omit<Static<typeof NewCarry>, 'seen'> {
  id: string
  year: number
  /** The year of `toM`, where it isn't `year`: December's rest goes to the January after it. */
  toYear?: number
  by: string
  at: string
}

export interface BudgetRequest extends Omit<Static<typeof NewRequest>, 'month'> {
  id: string
  year: number
  month: number | null
  oldV: number
  by: string
  byId: number
  at: string
  st: Status
}

/** All that the budget figures of one year are reckoned from. */
export interface BudgetBook {
  year: number
  /** The current month, from 1; of a year that is over, the last. */
  month: number
  /** The first year in which anything was spent, or this one. */
  firstYear: number
  /** What was spent in the December before; missing where nothing is known of that year. */
  lastDecember?: number
  /** The demonstration company's months are generated; any other company's are sums of `spent`. */
  isDemo: boolean
  items: { name: string; overrides: Record<number, number> }[]
  budgets: (Budget & { id: number })[]
  /** The passed claims, summed by the month in which they were passed. */
  spent: (Place & { month: number; amt: number })[]
  /** Newest first. */
  carries: Carry[]
  alert: AlertSetting
}

/** An item's twelve months would add up to `months`, which is more than its `year`. */
export interface Excess {
  months: number
  year: number
}

const Month = Type.Integer({ minimum: 1, maximum: 12, title: '月份' })
const Item = Filled('费用科目', 40)
const Dept = Filled('部门')
export const Act = OneOf('操作', ['pass', 'reject'])

export const BudgetAmount = Type.Object({ dept: Dept, item: Item, amt: Figure('预算金额') })
export const BudgetFields = Type.Object({ budget: Figure('预算金额') })
export const AlertFields = Type.Object({
  enabled: Type.Boolean({ title: '启用预算预警' }),
  /** In percent. */
  threshold: Type.Integer({ minimum: 50, maximum: 100, multipleOf: 5, title: '预警阈值' }),
})
export type AlertSetting = Static<typeof AlertFields>
export const NewCarry = Adding(
  { rest: Figure('可用结余') },
  Type.Object({
    item: Item,
    /** The year of the month that is left over; this one without it. */
    year: Type.Optional(Type.Integer({ minimum: 2000, maximum: 3000, title: '年份' })),
    fromM: Month,
    toM: Month,
    amt: Figure('结转金额'),
    memo: Text('说明', 200),
  }),
)
export const CarryById = Type.Object({ id: Filled('单号') })
export const NewRequest = Type.Object({
  scope: OneOf('预算类型', ['年度', '月度']),
  month: Month,
  dept: Dept,
  item: Item,
  newV: Figure('调整后预算'),
  memo: Text('调整事由', 200),
})
export const RequestDecision = Type.Object({ id: Filled('单号'), act: Act })
export const NewItem = Type.Object({ name: Text('科目名称', 40), budget: Figure('初始年度预算') })
export const ItemRenaming = Type.Object({ name: Item, to: Text('新名称', 40) })
/** `withData` says that the user has been warned of the item's budgets and claims. */
export const ItemDeletion = Type.Object({ name: Item, withData: Type.Boolean({ title: '确认' }) })

export interface ItemStats extends Usage {
  name: string
  /** How many claims and how many budgets name the item. */
  docs: number
  depts: number
}

export interface BudgetsApi {
  /** `?year=`; this year without it. */
  'GET /expense/book': { data: BudgetBook }
  /** What forms offer: the company's departments, its expense items, and those of them that have a budget. */
  'GET /expense/choices': { data: { depts: string[]; items: string[]; budgeted: string[] } }
  /** `?dept=&item=`. Newest first. */
  'GET /expense/budget/log': { data: BudgetChange[] }
  'POST /expense/budget/add': { body: Static<typeof BudgetAmount>; data: { budget: number } }
  'POST /expense/budget/adjust': {
    body: Editing<{ id: number }, Static<typeof BudgetFields>>
    data: { budget: number }
  }
  'POST /expense/alert': { body: Editing<object, AlertSetting>; data: AlertSetting }
  'POST /expense/carry': { body: Static<typeof NewCarry>; data: Carry }
  'POST /expense/carry/undo': { body: Static<typeof CarryById>; data: null }
}

export interface BudgetRequestsApi {
  /** `?st=`, or all of them. Newest first. */
  'GET /expense/requests': { data: BudgetRequest[] }
  /** With an excess, nothing was filed. */
  'POST /expense/request': { body: Static<typeof NewRequest>; data: { excess?: Excess } }
  /** With an excess, the request still waits. */
  'POST /expense/request/decide': { body: Static<typeof RequestDecision>; data: { excess?: Excess } }
}

export interface ItemsApi {
  'GET /expense/items': { data: ItemStats[] }
  'POST /expense/item/add': { body: Static<typeof NewItem>; data: null }
  'POST /expense/item/rename': { body: Static<typeof ItemRenaming>; data: null }
  'POST /expense/item/del': { body: Static<typeof ItemDeletion>; data: null }
}
