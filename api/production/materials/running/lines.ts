/** A running line: the state of its steps, their downtime, and what they use. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../../lists'
import { type ById, Filled, OneOf, Text } from '../../../schemas'
import type { MaterialKind } from '../../../warehouse/material-kinds'
import type { Line } from '../../structure/lines'
import type { OutKind } from '../../structure/routings'
import { RUN_STATES, type RunState } from './rules'

export interface StepState {
  /** `stepKey` of the line and the step. */
  key: string
  st: RunState
}

export interface Downtime extends Omit<NewDowntime, 'step'> {
  id: number
  date: string
  /** `stepKey` of the line and the step. Their name and label are those of that day. */
  at: string
  line: string
  step: string
  min: number
  by: string
  /** The user who entered it; missing in older ones. */
  filedBy?: number
}

/** A material as a reply names it. */
export interface Named {
  /** Its code; the name of one that the stock doesn't know. Actions go by it. */
  mat: string
  name: string
}

/** What a step of a line uses of one material, and what there is of it. */
export interface Use extends Named {
  unit: string
  kind: MaterialKind
  perH: number
  /** For 10,000 pieces. */
  per10k: number
  /** In the line-side store. */
  lineStock: number
  /** In the line-side store, else in the raw store, else anywhere; `wh` is that warehouse's name, or "—". */
  stock: number
  /** In all other warehouses, besides `stock`. */
  elsewhere: number
  wh: string
  /** What one of `unit` weighs, and how the material's weight was stated. */
  kg: number
  spec: string
  /** 0 when none is known, and for who may not see prices. */
  price: number
}

/** What a line's step takes over from the routing step of its name. */
export interface StepFeed {
  outKind: OutKind
  outName: string
  uses: Use[]
}

export interface FedLine {
  line: Line & Stamps
  /** One for each of the line's steps. */
  feeds: StepFeed[]
}

const line = Filled('产线')
/** The step's id. */
export const step = Type.Integer({ minimum: 0, title: '工序' })

/** Without a step, every one of the line gets the state. */
export const NewState = Type.Object({ line, step: Type.Optional(step), st: OneOf('状态', RUN_STATES) })
export type NewState = Static<typeof NewState>

export const NewDowntime = Type.Object({
  line,
  step,
  /** One of `DOWN_REASONS`, in the words of the company's trade. */
  reason: Filled('停机原因', 40),
  from: Text('开始', 20),
  to: Text('结束', 20),
  note: Text('说明', 200),
})
export type NewDowntime = Static<typeof NewDowntime>

interface DowntimeTotals {
  count: number
  min: number
  /** What stopped the lines for longest comes first. */
  reasons: { reason: string; min: number }[]
}

export interface RunningApi {
  /** Every line with what its steps use. */
  'GET /mat/lines': { data: FedLine[] }
  /** `?line=`: the reports ever made for steps that are named like the line's, and their wages. */
  'GET /mat/line-wages': { data: { reports: number; wage: number } }
  /** All the downtime there has ever been. */
  'GET /mat/downtime': { data: DowntimeTotals }
  'POST /mat/step-state': { body: NewState; data: null }
  'POST /mat/downtime': { body: NewDowntime; data: { min: number } }
  /** Takes back a mistyped record. */
  'POST /mat/downtime/undo': { body: ById; data: null }
}
