import { type Static, Type } from '@sinclair/typebox'
import { type ByNumber, Figure, Filled, Text } from '../schemas'
import type { CountState } from './states'

export interface StockCount {
  no: string
  wh: string
  /** Who counted. */
  by: string
  /** Who hears of the decision: the counter, or who submitted for a counter without an account. */
  byId: number
  /** Who submitted it, for a counter or as one. Unknown of the oldest. */
  filedBy?: number
  at: string
  items: number
  /** The net difference with its sign. */
  diff: string
  st: CountState
  /**
   * `sys` is what the system showed when the count began, `real` what was found. `opening` is the document of the company's first count
   * of these goods, which was mistyped.
   */
  diffs: { sku: string; wh: string; sys: number; real: number; diff: number; opening?: number }[]
  /** The instant of the submission. Unknown of the oldest. */
  since?: number
}

/**
 * A supervisor decides about so many differences at once. What is more becomes several counts: an approval books all of
 * its own in one change, and everybody else's wait for it.
 */
export const MOST_IN_COUNT = 500

export const NewCount = Type.Object({
  wh: Filled('盘点仓库'),
  by: Text('盘点人', 40),
  lines: Type.Array(Type.Object({ sku: Filled('物料'), sys: Figure('系统数量'), real: Figure('实盘数量') }), {
    maxItems: 20 * MOST_IN_COUNT,
    title: '盘点差异',
  }),
})
export type NewCount = Static<typeof NewCount>

export const Rejection = Type.Object({ no: Filled('单号'), reason: Text('驳回原因', 200) })
export type Rejection = Static<typeof Rejection>

export interface CountsApi {
  /** `others` are the further counts that so many differences have become. */
  'POST /wms/count/submit': {
    body: NewCount
    data: { count: StockCount; others?: StockCount[]; approver: string }
  }
  'POST /wms/count/approve': { body: ByNumber; data: null }
  'POST /wms/count/reject': { body: Rejection; data: null }
}
