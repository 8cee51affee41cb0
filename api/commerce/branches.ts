/** A company's shop-front stores, and the orders that are taken at their counters. */
import { type Static, Type } from '@sinclair/typebox'
import {
  Adding,
  type ById,
  type Editing,
  Figure,
  Filled,
  Id,
  OneOf,
  Positive,
  type Saving,
  Text,
} from '../schemas'
import { BRANCH_STEPS, type BranchStatus } from './rules'
import { DayOrNone } from './fields'

/**
 * Has no id: `Branch` adds it for stores that are read, and the save request combines these fields
 * with `ById`.
 */
export const BranchFields = Type.Object({
  name: Filled('门店名称', 60),
  address: Text('门店地址', 200),
  manager: Text('店长', 60),
  phone: Text('门店电话', 30),
})
export interface Branch extends Static<typeof BranchFields> {
  id: number
}

export const NewBranchOrder = Type.Object({
  store_id: Id,
  customer: Filled('客户'),
  phone: Text('电话', 30),
  product: Filled('产品'),
  spec: Text('规格要求', 500),
  qty: Figure('数量'),
  price: Figure('单价'),
  need_date: DayOrNone('交期'),
  remark: Text('备注', 500),
})
/**
 * Adds what the body of a new order doesn't carry, so the sender sets neither the status nor the
 * amount.
 */
export interface BranchOrder extends Static<typeof NewBranchOrder> {
  id: number
  order_no: string
  store_name: string
  status: BranchStatus
  amount: number
}
/**
 * The schema sees only the status asked for, not the one that the order has now, so it can't tell
 * whether the step from one to the other makes sense.
 */
export const BranchStep = Type.Object({ status: OneOf<BranchStatus>('状态', BRANCH_STEPS) })
/** What a customer brings back, and what they get for it. */
export const BroughtBack = Adding(
  { amount: Figure('订单金额') },
  Type.Object({ id: Id, qty: Positive('退回数量'), refund: Positive('退款') }),
)

export interface BranchStats {
  month: { amt: number; n: number }
  trend: { d: string; amt: number }[]
  stores: { name: string; amt: number; n: number }[]
  /**
   * A status may be missing here, so whoever reads a count needs a fallback such as 0.
   */
  byStatus: Partial<Record<BranchStatus, number>>
}

/**
 * Saving an order answers null, so a page that needs the new order's id or `order_no` finds them
 * through `GET /store/orders`. Saving a store does answer its id.
 */
export interface BranchesApi {
  'GET /store/list': { data: Branch[] }
  'POST /store/save': { body: Saving<ById, Static<typeof BranchFields>>; data: ById }
  'POST /store/del': { body: ById; data: null }
  'GET /store/orders': { data: BranchOrder[] }
  'POST /store/orders/save': { body: Static<typeof NewBranchOrder>; data: null }
  'POST /store/orders/update': { body: Editing<ById, Static<typeof BranchStep>>; data: null }
  'POST /store/orders/return': { body: Static<typeof BroughtBack>; data: null }
  'POST /store/orders/del': { body: ById; data: null }
  'GET /store/stats': { data: BranchStats }
}
