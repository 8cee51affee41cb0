/** What customers ask for on the company's public inquiry page. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Figure, Id, OneOf } from '../schemas'

export interface Inquiry {
  id: number
  customer: string
  product: string
  /** As the customer wrote it. */
  qty: string
  spec: string
  phone: string
  need_date: string
  remark: string
  created_at: string
  quote: number
  status: string
}
export const InquiryStep = Type.Object({
  id: Id,
  status: OneOf('状态', ['已报价', '已下单']),
  quote: Type.Optional(Figure('报价金额')),
})

export interface InquiriesApi {
  'GET /portal/orders': { data: Inquiry[] }
  'POST /portal/orders/update': { body: Static<typeof InquiryStep>; data: null }
  'POST /portal/orders/del': { body: ById; data: null }
}
