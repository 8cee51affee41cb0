/** What customers ask for on the company's public inquiry page. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, type Editing, Figure, OneOf } from '../schemas'
import { INQUIRY_STEPS, type InquiryStatus } from './rules'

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
  status: InquiryStatus
  /** 1 while a customer with a quote hasn't been called. */
  to_call: number
}
export const InquiryStep = Type.Object({
  status: OneOf<InquiryStatus>('状态', INQUIRY_STEPS),
  quote: Figure('报价金额'),
})

export interface InquiriesApi {
  'GET /portal/orders': { data: Inquiry[] }
  'GET /portal/stats': { data: Partial<Record<InquiryStatus, number>> }
  'POST /portal/orders/update': { body: Editing<ById, Static<typeof InquiryStep>>; data: null }
  'POST /portal/orders/called': { body: ById; data: null }
  'POST /portal/orders/del': { body: ById; data: null }
}
