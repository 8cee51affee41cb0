/** What each work order has cost. Those that production dispatched and the chain's are told apart by their numbers. */
import type { CostSheet } from './sheets'

export interface WorkCost extends Omit<CostSheet, 'period' | 'detail'> {
  wo_no: string
  /** The good pieces once the work is finished, and the planned ones until then. */
  qty: number
  /** Missing until the next recalculation. */
  unit?: string
  finished: boolean
  energy_cost: number
}

export interface IssuedMaterial {
  name: string
  qty: number
  amount: number
  /** The material has no price, so its amount is 0. */
  unpriced?: boolean
}

/** A step that only consumes is never reported by itself. */
export interface CostDetail {
  mats: IssuedMaterial[]
  /** `hours` are those of all the step's people together. */
  labor: { op: string; consumeOnly: boolean; hours: number; wage: number; amount: number }[]
  stdHours: number
  energy: { op: string; consumeOnly: boolean; kwh: number; amount: number }[]
  stdKwh: number
  energyPrice: number
  consumeOnlyOps: number
}

export interface WorkCostsApi {
  /** Newest first. `?newest=` limits the list, and the summary counts all. */
  'GET /cost/wo/list': {
    data: { list: WorkCost[]; summary: Record<'count' | 'mat' | 'labor' | 'energy' | 'oh', number> }
  }
  /** `?wo_no=` */
  'GET /cost/wo/detail': { data: { cost: WorkCost & { detail: CostDetail } } }
  /** Costs all of them, which takes a while after some years. Whoever asks for it meanwhile gets the same answer. */
  'POST /cost/wo/calc': { data: { count: number } }
  /** How far that is; null while nobody recalculates. */
  'GET /cost/wo/progress': { data: { percent: number } | null }
  /** Replaces what an earlier call made of this month. */
  'POST /cost/wo/to-sheet': { data: { created: number } }
}
