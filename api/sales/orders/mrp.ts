/** Material requirements planning, and the bills of materials that it expands. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Figure, Filled, Id, Positive, Text } from '../../schemas'

/** What one product needs of one material. */
export const BillLine = Type.Object({
  product_code: Filled('产品编码', 40),
  product_name: Text('产品名称'),
  sku: Filled('物料编码', 40),
  mat_name: Text('物料名称'),
  qty: Positive('用量'),
  loss_pct: Type.Number({ minimum: 0, maximum: 100, title: '损耗率' }),
})
export type BillLine = Static<typeof BillLine>

const PlanLine = Type.Object({
  product_code: Filled('产品编码', 40),
  qty: Figure('数量'),
  due_date: Type.Union([Text('交期', 40), Type.Null()]),
})
export type PlanLine = Static<typeof PlanLine>
export type NamedLine = PlanLine & { product_name: string }

export interface MaterialRow {
  sku: string
  mat_name: string
  unit: string
  gross_qty: number
  stock_qty: number
  in_transit: number
  /** What is on order in a unit that can't be converted to the stock's, such as "3 令". It isn't counted. */
  unconverted?: string[]
  safe_qty: number
  net_qty: number
  /** The material has to be bought when this is above 0. */
  suggest_qty: number
  /** From where it comes, where nobody buys it: the company makes it itself, or the customer sends it. */
  from?: '自制' | '客户'
  amount: number
}

export interface Reckoning {
  rows: MaterialRow[]
  need_amount: number
  /** The products that have no bill. */
  miss: string[]
}

export interface Plan {
  id: number
  title: string
  plan_no: string
  at: string
  need_count: number
  need_amount: number
}

const demand = {
  items: Type.Array(PlanLine, { minItems: 1, maxItems: 2000, title: '生产计划' }),
  include_safe: Type.Boolean(),
}
export const Demand = Type.Object(demand)
/** The rows are reckoned again when the plan is saved. */
export const NewPlan = Type.Object({ title: Text('计划名称'), ...demand })
/** Without `skus`, all that the plan lacks is bought. */
export const PlanPurchase = Type.Object({
  plan_id: Id,
  skus: Type.Optional(
    Type.Array(Filled('物料编码', 40), { minItems: 1, maxItems: 2000, title: '要采购的物料' }),
  ),
})

export interface PlansApi {
  'POST /mrp/calc': { body: Static<typeof Demand>; data: Reckoning }
  'POST /mrp/save': { body: Static<typeof NewPlan>; data: Plan }
  'POST /mrp/from-so': {
    body: Record<string, never>
    data: Reckoning & { plan_id: number; plan_no: string; so_count: number; items: NamedLine[] }
  }
  /** `waits` tells that the order needs approval before it is placed. */
  'POST /mrp/to-po': { body: Static<typeof PlanPurchase>; data: { po_no: string; waits: boolean } }
  'GET /mrp/list': { data: { list: Plan[] } }
  'GET /mrp/detail': { data: { plan: Plan; items: NamedLine[]; rows: MaterialRow[] } }
  'POST /mrp/del': { body: ById; data: null }
}
