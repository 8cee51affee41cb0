/** A month's cost sheets, the trial costing, and the editing of the products' bills of materials. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../lists'
import type { BillLine } from '../../sales/orders/mrp'
import { type ById, Figure, Filled, Positive, type Saving, Text } from '../../schemas'

const Yuan = (title: string) => Type.Number({ minimum: 0, maximum: 1e13, title })

const TrialItem = Type.Object({
  mat_name: Text('物料名称'),
  use_qty: Yuan('用量'),
  unit: Text('单位'),
  amount: Yuan('金额'),
  /** The material has no price, so its amount is 0. */
  unpriced: Type.Optional(Type.Boolean()),
})
const TrialStep = Type.Object({
  name: Text('工序名称'),
  /** The hours of all its people together. */
  std_hours: Yuan('工时'),
  wage: Figure('时薪'),
  amount: Yuan('金额'),
})

export const CostSheet = Type.Object({
  /** YYYY-MM */
  period: Filled('期间', 7),
  product_code: Filled('产品编码'),
  product_name: Text('产品名称'),
  qty: Positive('数量'),
  mat_cost: Yuan('材料成本'),
  labor_cost: Yuan('人工成本'),
  oh_cost: Yuan('制造费用'),
  total_cost: Yuan('总成本'),
  unit_cost: Yuan('单位成本'),
  detail: Type.Optional(
    Type.Object({
      items: Type.Array(TrialItem, { maxItems: 2000 }),
      ops: Type.Array(TrialStep, { maxItems: 100 }),
    }),
  ),
})
export type CostSheet = Static<typeof CostSheet>

export const TrialOrder = Type.Object({
  product_code: Filled('产品编码', 40),
  qty: Positive('生产数量'),
  oh_total: Figure('制造费用总额'),
})

export interface Trial extends Omit<CostSheet, 'period' | 'detail'> {
  items: Static<typeof TrialItem>[]
  ops: Static<typeof TrialStep>[]
  total_hours: number
  /** Percentages of the total. */
  mat_ratio: number
  labor_ratio: number
  oh_ratio: number
}

/** A line may name a material that the company doesn't have, such as by the code of another program. */
export type ListedBill = BillLine & { id: number } & Stamps & { isUnknown?: true }

export interface SheetsApi {
  /** `?period=` */
  'GET /cost/list': {
    data: { list: CostSheet[]; sum: Record<'count' | 'total' | 'mat' | 'labor' | 'oh', number> }
  }
  'POST /cost/calc': { body: Static<typeof TrialOrder>; data: Trial }
  /** Replaces the product's sheet of that month. */
  'POST /cost/save': { body: CostSheet; data: null }
  'GET /cost/bom': { data: { list: ListedBill[] } }
  /** A product has one line of each material. */
  'POST /cost/bom/save': { body: Saving<ById, BillLine>; data: ById }
  'POST /cost/bom/del': { body: ById; data: null }
}
