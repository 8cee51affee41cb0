import { type Static, Type } from '@sinclair/typebox'
import type { Status } from '../../approval/documents/record'
import { Figure, OneOf, Positive } from '../../schemas'
import { type Price, PROCESSES, type QuoteParams } from './quote-rules'

export interface Quote {
  no: string
  cus: string
  prod: string
  /** Only for who may see prices. */
  cost?: number
  /** The suggested price, and the one that was quoted. */
  sug: number
  real: number
  st: Status
  by: string
  /** Who submitted it. Older quotes have only the name. */
  byId?: number
}

/** Sizes in mm, the paper in g/m² and yuan a tonne. */
export const PrintJob = Type.Object({
  w: Positive('成品宽度'),
  h: Positive('成品高度'),
  n: Positive('数量'),
  /** The press sheet. */
  pw: Positive('纸张宽度'),
  ph: Positive('纸张高度'),
  g: Positive('克重'),
  price: Figure('纸价'),
  procs: Type.Array(OneOf('后道工艺', Object.keys(PROCESSES)), { maxItems: 4, title: '后道工艺' }),
})
export type PrintJob = Static<typeof PrintJob>

/** The job is priced again by the back end, so a device can't name the cost. */
export const NewQuote = Type.Object({ job: PrintJob, real: Figure('实际报价') })

export interface QuotesApi {
  'GET /quote/params': { data: QuoteParams }
  /** Who may not see prices gets only the suggested one. */
  'POST /quote/calc': { body: PrintJob; data: Price | Pick<Price, 'quote'> }
  'POST /quote/save': { body: Static<typeof NewQuote>; data: { no: string; real: number } }
}
