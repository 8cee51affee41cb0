/** A worker asks for a step's materials, and the storekeeper issues them. */
import { type Static, Type } from '@sinclair/typebox'
import { ByNumber, Figure, Filled, Text } from '../../schemas'
import type { PickState } from '../states'
import { withInputs } from './steps'

export interface PickLine {
  /** Only where the step's input has one. */
  sku?: string
  name: string
  qty: number
  unit: string
  wh: string
}

export interface PickRequest {
  id: number
  no: string
  /** The step's code. */
  code: string
  rt: string
  step: string
  worker: string
  by: string
  at: string
  st: PickState
  items: PickLine[]
  /** The work order for which it is, where the worker's step has one. */
  wo?: string
  issuedAt?: string
  /** The pick of its work order as which it was counted. */
  pick?: string
}

export const NewPickRequest = Type.Object({
  ...withInputs,
  /**
   * The work order that it is for: an empty text is none, and where it is missing, the only one at the step is meant.
   */
  wo: Type.Optional(Text('关联工单', 40)),
})
export type NewPickRequest = Static<typeof NewPickRequest>

/**
 * `wh` is the store that the storekeeper has chosen. Without it, one that holds enough. `given` is how much of each line
 * goes out now, where that isn't all.
 */
export const Issue = Type.Object({
  ...ByNumber.properties,
  wh: Type.Optional(Text('仓库', 20)),
  given: Type.Optional(Type.Array(Figure('本次发料'), { maxItems: 100 })),
})

/** Why the storekeeper doesn't issue it. */
export const PickRefusal = Type.Object({ ...ByNumber.properties, why: Filled('退回原因', 200) })

interface PickCounts {
  waiting: number
  issued: number
  materials: number
  workers: number
}

/** Newest first. */
interface PickPage {
  list: PickRequest[]
  more: boolean
}

export interface PicksApi {
  'POST /floor/pick/request': { body: NewPickRequest; data: { no: string } }
  /**
   * `vno` is the voucher's number; empty when the materials' master knows a price for none of the lines. What isn't given yet
   * waits as the request `later`.
   */
  'POST /floor/pick/issue': { body: Static<typeof Issue>; data: { vno: string; later?: string } }
  'POST /floor/pick/refuse': { body: Static<typeof PickRefusal>; data: null }
  /** `?code=` names one step; `?before=` is the id of the last request that the device has. */
  'GET /floor/picks': { data: PickPage }
  'GET /floor/picks/counts': { data: PickCounts }
  /** For the storekeeper: all that wait, and the ten newest of those that were issued. */
  'GET /floor/picks/store': { data: { waiting: PickRequest[]; issued: PickRequest[] } }
}
