/** What the line-side store gets from the raw store for a shift, and what has to be bought. */
import { type Static, Type } from '@sinclair/typebox'
import { Filled, Text } from '../../../schemas'
import type { Amount, Goods } from '../assembly/line-side'

export interface ConsumablePick {
  no: string
  items: Goods[]
  at: string
  by: string
}

export const ByMaterial = Type.Object({ mat: Filled('物料'), unit: Text('单位') })
export type ByMaterial = Static<typeof ByMaterial>

/** A pick takes what the line-side store lacks for a shift at that moment, so two who pick at once don't take it twice. */
export interface ConsumablesApi {
  'POST /mat/pick': { body: ByMaterial; data: { qty: number } }
  'POST /mat/pick-all': { data: { moved: number; skipped: number } }
  /** Logs the raw materials that the running jobs lack as a request to buy them. */
  'POST /mat/shortage': { data: Amount[] }
}
