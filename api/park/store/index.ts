/** The store edition's operating costs and its stock. Amounts are yuan; quantities have up to three decimals. */
import { type Static, Type } from '@sinclair/typebox'
import { Adding, type ById, Figure, OneOf, Positive, Text } from '../../schemas'
import { type CostKind, EXPENSE_KINDS } from './rules'

/** A refund is a negative amount. */
const Amount = Type.Number({ minimum: -1e9, maximum: 1e9, title: '金额' })

export const NewPurchase = Type.Object({
  item: Text('原料名称', 60),
  qty: Figure('数量'),
  unit: Text('单位', 10),
  price: Figure('单价'),
  amount: Amount,
  /** Today when it is empty. */
  pdate: Type.String({ pattern: '^(\\d{4}-\\d\\d-\\d\\d)?$', title: '日期' }),
  supplier: Text('供应商'),
})
export type NewPurchase = Static<typeof NewPurchase>
export type Purchase = NewPurchase & ById

export const NewExpense = Type.Object({
  category: OneOf('类别', EXPENSE_KINDS),
  amount: Amount,
  note: Text('备注', 200),
  ymonth: Type.String({ pattern: '^\\d{4}-(0[1-9]|1[0-2])$', title: '月份' }),
})
export type NewExpense = Static<typeof NewExpense>
export type Expense = Omit<NewExpense, 'ymonth'> & ById

export interface CostOverview {
  total: number
  revenue: number
  gross: number
  /** In per cent of the takings. */
  grossRate: number
  /** The cost of one order. */
  unitCost: number
  byCat: Partial<Record<CostKind, number>>
}

export interface CostMonth {
  month: string
  cost: number
  revenue: number
  gross: number
}

export interface StoreCostsApi {
  /** These three take `?month=2026-12`. */
  'GET /store/cost/overview': { data: CostOverview }
  'GET /store/cost/purchases': { data: { list: Purchase[] } }
  'GET /store/cost/expenses': { data: { list: Expense[] } }
  /** The last six months, oldest first. */
  'GET /store/cost/trend': { data: { list: CostMonth[] } }
  'POST /store/cost/purchase/save': { body: NewPurchase; data: null }
  /** `short` is what couldn't be taken back from the stock, because it has been used. */
  'POST /store/cost/purchase/del': { body: ById; data: { short: number } }
  'POST /store/cost/expense/save': { body: NewExpense; data: null }
  'POST /store/cost/expense/del': { body: ById; data: null }
  'POST /store/cost/demo': { data: { skipped: boolean } }
}

export interface StoreItem {
  id: number
  name: string
  unit: string
  qty: number
  /** The moving average of what a unit has cost. */
  cost: number
  warn_qty: number
}

export interface StoreMove {
  ltype: 'in' | 'out' | 'check'
  /** The change with its sign. */
  qty: number
  note: string
  t: string
  after_qty: number
}

const named = { name: Text('名称', 60), unit: Text('单位', 10) }
const note = Text('备注', 200)

export const NewStoreItem = Type.Object({ ...named, warn_qty: Figure('预警线') })
export type NewStoreItem = Static<typeof NewStoreItem>

/** What the store holds of the goods; 0 before they were entered. */
const InStock = { qty: Figure('现有库存') }

export const StoreIn = Adding(
  InStock,
  Type.Object({ ...named, qty: Positive('数量'), price: Figure('单价'), note }),
)
export type StoreIn = Static<typeof StoreIn>

export const StoreOut = Adding(InStock, Type.Object({ id: Type.Integer(), qty: Positive('出库数量'), note }))
export type StoreOut = Static<typeof StoreOut>

/** `qty` is what was counted, not the difference. */
export const StoreCount = Adding(InStock, Type.Object({ id: Type.Integer(), qty: Figure('实际数量'), note }))
export type StoreCount = Static<typeof StoreCount>

export interface StoreStockApi {
  'GET /store/stock/list': { data: { kinds: number; warnCount: number; totalVal: number; list: StoreItem[] } }
  /** `?id=`: the item's newest 500 movements. */
  'GET /store/stock/logs': { data: { list: StoreMove[] } }
  'POST /store/stock/save': { body: NewStoreItem; data: null }
  'POST /store/stock/in': { body: StoreIn; data: null }
  'POST /store/stock/out': { body: StoreOut; data: null }
  'POST /store/stock/check': { body: StoreCount; data: { diff: number } }
  'POST /store/stock/frompurchase': { data: { created: number } }
}

export interface StoreApi extends StoreCostsApi, StoreStockApi {}
