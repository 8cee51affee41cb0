/** Batches of raw material that run out of shelf life. */
import { type Static, Type } from '@sinclair/typebox'
import { Figure, Filled, OneOf } from '../../../schemas'
import type { LotState } from '../../states'
import type { Goods } from '../assembly/line-side'

export interface Lot extends Goods {
  id: string
  /** A supplier's lot may arrive in parts, each with the same number. */
  no: string
  /** The day of its receipt, and its shelf life in months. */
  in: string
  shelf: number
  wh: string
  loc: string
  /** The days that remain; negative past expiry. */
  left: number
  st: LotState
  way?: Disposal['way']
}

export const Disposal = Type.Object({
  id: Filled('批次'),
  way: OneOf('处置方式', ['优先投产', '降价使用', '退货', '报废']),
  /** How much of the batch; all without it. The rest waits to be decided on. */
  qty: Type.Optional(Figure('处置数量')),
})
export type Disposal = Static<typeof Disposal>

export interface LotsApi {
  'GET /lot/list': { data: Lot[] }
  /** `taken` is what left the stock. */
  'POST /lot/dispose': { body: Disposal; data: { taken: number } }
}
