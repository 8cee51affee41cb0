/** The CRM's view of the customers. It has its own field names for the one record of `parties.ts`. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../lists'
import { type ById, Figure, Id, OneOf, type Saving, Text, Typed } from '../../schemas'
import { type Product, ProductFields } from './archive'
import { FOLLOW_WAYS, type FollowWay } from './crm-rules'
import type { Opportunity } from './pipeline'
import type { Dealings } from './trade'

export interface Contact {
  id: number
  party: string
  name: string
  title: string
  is_primary: boolean
  phone: string
}

/** Fields that the CRM shows as a number or a code, and whose edit may say more than that. */
type FreelyTyped = 'level' | 'status' | 'credit_limit' | 'credit_days'

export interface CrmCustomer extends Required<Omit<CustomerFields, FreelyTyped>> {
  id: number
  level: CustomerFields['level'] | ''
  /** 1 in business, 0 paused. */
  status: 0 | 1
  credit_limit: number
  credit_days: number
}

export interface CrmRow extends CrmCustomer {
  /** The name, and which of several with that name it is. */
  label: string
  need_follow: boolean
  opp_count: number
  opp_amount: number
  ar_balance: number
  /** The credit that unpaid receivables take up. */
  used: number
  over: boolean
  available: number
  /** What is ordered and not billed yet. A new order is checked against the limit with it. */
  unbilled: number
  sales_total: number
  received_total: number
  order_count: number
}

/** The figures count every customer that was found, also where the list holds only the newest. */
export interface CustomerList {
  list: CrmRow[]
  count: number
  /** Of the customers with a limit, all together. `free` is what they may still owe. */
  credit: { limit: number; used: number; free: number; over: number }
}

export interface CrmDetail {
  customer: CrmCustomer
  sales_total: number
  order_count: number
  ar: { received: number; balance: number }
  /** What is ordered and not billed yet. */
  unbilled: number
  orders: Dealings['chainOrders']
  payments: Dealings['receivables']
  contacts: Contact[]
  products: (Product & Stamps)[]
  opps: (Opportunity & Stamps)[]
  contracts: { no: string; title: string; amount: number; sign_date: string }[]
  /** Newest first. */
  follows: { at: string; type: string; owner: string; content: string; next_date: string }[]
}

export interface CrmDashboard {
  customers: number
  customers_new: number
  /** Those that are neither won nor lost. */
  opps: number
  opps_amount: number
  /** Won in this month. */
  won_count: number
  won_amount: number
  /** Customers whose next follow-up is today or overdue. */
  follow_todo: number
}

/** `owner` and `collabs`, which has names with commas between, count only from a manager. */
export const CustomerFields = Type.Object({
  name: Text('客户名称'),
  short_name: Text('简称', 40),
  contact: Text('联系人', 50),
  phone: Text('电话', 40),
  level: OneOf('等级', ['A', 'B', 'C', 'D']),
  industry: Text('行业', 40),
  source: Text('来源', 40),
  owner: Text('负责人', 50),
  collabs: Text('协同人', 1000),
  cus_type: Text('客户类型', 40),
  status: Typed('状态'),
  credit_limit: Typed('信用额度'),
  credit_days: Typed('账期'),
  next_follow: Text('下次跟进日', 10),
  taxno: Text('税号', 40),
  addr: Text('地址', 200),
  remark: Text('备注', 500),
})
export type CustomerFields = Static<typeof CustomerFields>
/** A new customer needs only its name. */
export const NewCustomer = Type.Partial(CustomerFields)
type NewCustomer = Static<typeof NewCustomer>

export const NewCrmProduct = Type.Object({
  customer_id: Id,
  ...ProductFields.properties,
  price: Figure('协议单价'),
})
type NewCrmProduct = Static<typeof NewCrmProduct>

export const CrmFollow = Type.Object({
  customer_id: Id,
  type: OneOf('方式', Object.keys(FOLLOW_WAYS) as FollowWay[]),
  content: Text('跟进内容', 2000),
  next_date: Text('下次跟进日', 10),
})

export interface CrmApi {
  'GET /crm/dashboard': { data: CrmDashboard }
  /** `?kw=` finds by name, contact or telephone. Newest first; `?most=` sends only so many. */
  'GET /crm/customer/list': { data: CustomerList }
  /** `?id=` */
  'GET /crm/customer/detail': { data: CrmDetail }
  'POST /crm/customer/save': { body: Saving<ById, NewCustomer>; data: ById }
  'POST /crm/customer/del': { body: ById; data: null }
  'POST /crm/product/save': { body: Saving<ById, NewCrmProduct>; data: ById }
  'POST /crm/follow/save': { body: Static<typeof CrmFollow>; data: null }
}
