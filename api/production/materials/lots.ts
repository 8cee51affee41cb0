/** Batches of raw material that run out of shelf life. */
import { type Static, Type } from '@sinclair/typebox'
import { Filled, OneOf } from '../../schemas'
import type { LotState } from '../states'
import type { Goods } from './line-side'

declare module '../../lists' {
  interface Lists {
    lots: Lot
  }
}

export interface Lot extends Goods {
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
  no: Filled('批次'),
  way: OneOf('处置方式', ['优先投产', '降价使用', '退货', '报废']),
})
export type Disposal = Static<typeof Disposal>

export interface LotsApi {
  /** `taken` is what left the stock. */
  'POST /lot/dispose': { body: Disposal; data: { taken: number } }
}
