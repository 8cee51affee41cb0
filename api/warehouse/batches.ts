import { type Static, Type } from '@sinclair/typebox'
import { Adding, Figure, Filled, Newest, Positive, Text } from '../schemas'

/** What is left of one receipt. In all these replies, prices and amounts reach only who may see prices. */
export interface Batch {
  sku: string
  mat_name: string
  batch_no: string
  qty: number
  unit: string
  price?: number
  amount?: number
  loc: string
  wh: string
  expired: boolean
  /** Expires within 30 days. */
  expiring: boolean
  /** The days left, when the batch has an expiry date. */
  exp_days?: number
}

export interface BatchAlerts {
  low_stock: { name: string; qty: number; safe_qty: number; unit: string }[]
  expiring: Batch[]
}

export interface BatchMove extends Pick<Batch, 'sku' | 'mat_name' | 'batch_no' | 'unit' | 'price'> {
  /** Positive for a receipt, negative for an issue. */
  qty: number
  /** What its document says. */
  rel: string
  /** The work order, order or shipment for which it moved. */
  record: string
  by: string
  at: string
}

export const BatchReceipt = Type.Object({
  sku: Filled('物料 SKU'),
  qty: Positive('数量'),
  /** Without it, the material's reference price counts. */
  price: Type.Optional(Figure('单价')),
  /** Without it, the batch gets the next number. */
  batch_no: Type.Optional(Text('批次号', 40)),
  loc: Type.Optional(Text('库位', 40)),
  prod_date: Type.Optional(Text('生产日期', 10)),
  exp_date: Type.Optional(Text('有效期', 10)),
})
export type BatchReceipt = Static<typeof BatchReceipt>

export const BatchIssue = Type.Object({ sku: Filled('物料 SKU'), qty: Positive('出库数量') })
export type BatchIssue = Static<typeof BatchIssue>

/** `newest` is the id of the newest move of a batch. */
export const NewReceipt = Adding({ newest: Newest }, BatchReceipt)
export const NewIssue = Adding({ newest: Newest }, BatchIssue)

export interface Issued {
  cost?: number
  avg_price?: number
  /** In the order in which they were consumed. */
  used: { batch_no: string; qty: number; price?: number }[]
}

export interface BatchesApi {
  /** The batches with stock left, oldest first. `newest` is the id of the newest move, for `seen`. */
  'GET /inv/batch': { data: { list: Batch[]; newest: number } }
  'GET /inv/alerts': { data: BatchAlerts }
  /** `?kw=`: a piece of a batch's number, of its material or of the paper that moved it. The newest 200. */
  'GET /inv/moves': { data: { list: BatchMove[] } }
  /** `known`: nothing has come, the batch has only got its dates. */
  'POST /inv/batch/in': { body: Static<typeof NewReceipt>; data: { batch_no: string; known?: true } }
  'POST /inv/batch/out': { body: Static<typeof NewIssue>; data: Issued }
}
