/** A routing is the process plan of one product: its steps, and what each consumes, yields and pays. */
import type { Energy, MaterialKind } from '../../warehouse/material-rules'

declare module '../../lists' {
  interface Lists {
    routings: Routing
  }
}

export interface Routing {
  code: string
  prod: string
  unit: string
  /** The batch for which the steps' inputs and outputs are stated; above 0. */
  base: number
  steps: RoutingStep[]
  /** The line that it runs on. Only demonstration routings name one. */
  lineId?: string
}

/** What comes out of a step: nothing, as of one colour of a print; a semi-finished material; or the product. */
export type OutKind = 'none' | 'semi' | 'finished'
export type PayMode = '计件' | '计时'
export type WorkMode = '自动' | '人工' | '人工+自动'

/** What a step of a routing or of a line needs while it runs. */
export interface Equipment {
  energy?: Energy
  /** The power of one motor, and how many there are. */
  motor?: { kw: number; n: number }
  /** Cubic metres an hour; 0 counts as no fan. */
  fan?: { flow: number }
  /** The crew. */
  labor?: { n: number }
}

export interface RoutingStep extends Equipment {
  /** The position, from 1. Printed codes name a step by it. */
  seq: number
  name: string
  outKind: OutKind
  /** The four fields of the output are empty, or 0, for a step of kind none. */
  outName: string
  outSku: string
  outQty: number
  outUnit: string
  /** The percentage of the completed quantity that is good output. */
  yield: number
  mode: PayMode
  /** Yuan for a piece, or for an hour. */
  rate: number
  /** The hours that 10,000 units take, whatever the routing's base. */
  stdH: number
  /** Units in an hour; 0 when not set. */
  speed: number
  speedUnit: string
  workMode: WorkMode
  /** How many people may be checked in at once. */
  maxWorkers: number
  ins: StepInput[]
}

export interface StepInput {
  /** Empty for an input that was typed into the editor: stock and prices are then found by the name. */
  sku: string
  kind: MaterialKind
  name: string
  /** For one base batch, or for an hour of running. */
  qty: number
  unit: string
  basis: 'batch' | 'hour'
}
