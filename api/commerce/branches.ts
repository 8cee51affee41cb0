/** A company's shop-front stores, and the orders that are taken at their counters. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Figure, Filled, Id, OneOf, Text } from '../schemas'
import { BRANCH_STEPS } from './rules'
import { DayOrNone } from './shop'

export const Branch = Type.Object({
  id: Id,
  name: Filled('门店名称', 60),
  address: Text('门店地址', 200),
  manager: Text('店长', 60),
  phone: Text('门店电话', 30),
})
export type Branch = Static<typeof Branch>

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
export interface BranchOrder extends Static<typeof NewBranchOrder> {
  id: number
  order_no: string
  store_name: string
  status: string
  amount: number
}
export const BranchStep = Type.Object({ id: Id, status: OneOf('状态', BRANCH_STEPS) })

export interface BranchStats {
  month: { amt: number; n: number }
  trend: { d: string; amt: number }[]
  stores: { name: string; amt: number; n: number }[]
  byStatus: Record<string, number>
}

export interface BranchesApi {
  'GET /store/list': { data: Branch[] }
  'POST /store/save': { body: Branch; data: null }
  'POST /store/del': { body: ById; data: null }
  'GET /store/orders': { data: BranchOrder[] }
  'POST /store/orders/save': { body: Static<typeof NewBranchOrder>; data: null }
  'POST /store/orders/update': { body: Static<typeof BranchStep>; data: null }
  'POST /store/orders/del': { body: ById; data: null }
  'GET /store/stats': { data: BranchStats }
}
