/** What a unit of a semi-finished or a finished good costs. */
import type { Part } from '../assembly/routings'

export interface SemiGood {
  sku: string
  name: string
  /** Yuan for a unit, as the cost card takes it. Only for who may see unit costs. */
  cost?: number
}

/** Yuan for one unit, and the four parts of it. Without a source, `unit` is the register's cost and the parts are 0. */
export interface RollUp {
  unit: number
  raw: number
  labor: number
  energy: number
  subSemi: number
  /** The routing and the step that put the good out, and how much of it in a batch. */
  source?: { rt: string; step: string; out: number }
}

export interface CostLine extends Part {
  price: number
  total: number
}

export interface CostCard {
  fg: string
  name: string
  unit: string
  /** The code of the assembly routing, or "—". */
  art: string
  semi: CostLine[]
  aux: CostLine[]
  semiCost: number
  auxCost: number
  laborUnit: number
  energyUnit: number
  total: number
  speed: number
  labor: number
  costH: number
}

/** Both readings answer null to who may not see unit costs. */
export interface CostsApi {
  'GET /mat/semi-costs': { data: (Required<SemiGood> & { auto: RollUp })[] | null }
  'POST /mat/semi-costs/adopt': { data: null }
  'GET /mat/cost-cards': { data: CostCard[] | null }
}
