/** A running line: the state of its steps, their downtime, and the material that they use. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps, Stored } from '../../lists'
import { Figure, Filled, OneOf, Signed, Text } from '../../schemas'
import type { MaterialKind } from '../../warehouse/material-rules'
import type { OutKind } from '../structure/routings'
import { DOWN_REASONS, RUN_STATES, type RunState } from './line-rules'
import type { Amount, Goods } from './line-side'

declare module '../../lists' {
  interface Lists {
    /** A step without a row is idle. */
    stepStates: StepState
    downtime: Downtime
    usageAudits: UsageAudit
    /** Read by `windowOf`. */
    consumablePicks: ConsumablePick
  }
}

export interface StepState {
  /** `stepKey` of the line and the step. */
  key: string
  st: RunState
}

export interface Downtime {
  id: number
  date: string
  /** `stepKey` of the line and the step. Their name and label are those of that day. */
  at: string
  line: string
  step: string
  reason: string
  from: string
  to: string
  min: number
  by: string
  note: string
}

/** A material as a reply names it. */
interface Named extends Pick<Stamps, 'demo'> {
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
  /** In the raw store, besides `stock`. */
  rawStock: number
  wh: string
  /** The weight of a unit, and how it was stated. */
  kg: number
  spec: string
  /** 0 when none is known, and for who may not see prices. */
  price: number
}

/** What a line's step takes over from the routing step of its name. */
export interface StepFeed extends Pick<Stamps, 'demo'> {
  outKind: OutKind
  outName: string
  uses: Use[]
}

export interface FedLine {
  line: Stored<'lines'>
  /** One for each of the line's steps. */
  feeds: StepFeed[]
}

/** A check of what a step really used against its standard. */
export interface UsageAudit {
  id: number
  date: string
  line: string
  step: string
  /** The material's code, and its name on that day. */
  mat: string
  name: string
  unit: string
  runH: number
  /** The output of those hours. */
  qty: number
  stdQty: number
  actQty: number
  by: string
}

/** A material whose weight is set, or could be: then it has none. */
export interface Weighed extends Named {
  kg?: number
  desc?: string
}

export interface ConsumablePick {
  no: string
  items: Goods[]
  at: string
  by: string
}

const line = Filled('产线')
/** The step's id. */
const step = Type.Integer({ minimum: 0, title: '工序' })

/** Without a step, every one of the line gets the state. */
export const NewState = Type.Object({ line, step: Type.Optional(step), st: OneOf('状态', RUN_STATES) })
export type NewState = Static<typeof NewState>

export const NewDowntime = Type.Object({
  line,
  step,
  reason: OneOf('停机原因', [...DOWN_REASONS, '其他']),
  from: Text('开始', 20),
  to: Text('结束', 20),
  note: Text('说明', 200),
})
export type NewDowntime = Static<typeof NewDowntime>

export const NewAudit = Type.Object({
  line: Text('产线'),
  step,
  mat: Text('耗材'),
  runH: Figure('开机小时'),
  actQty: Figure('实称用量'),
})
export type NewAudit = Static<typeof NewAudit>

export const NewWeight = Type.Object({
  mat: Filled('物料'),
  kg: Signed('每单位重量'),
  unit: Text('单位', 10),
})
export type NewWeight = Static<typeof NewWeight>

export const ByMaterial = Type.Object({ mat: Filled('物料'), unit: Text('单位') })
export type ByMaterial = Static<typeof ByMaterial>

export interface RunningApi {
  /** Every line with what its steps use. */
  'GET /mat/lines': { data: FedLine[] }
  /** `?line=`: the reports ever made for steps that are named like the line's, and their wages. */
  'GET /mat/line-wages': { data: { reports: number; wage: number } }
  'POST /mat/step-state': { body: NewState; data: null }
  'POST /mat/downtime': { body: NewDowntime; data: { min: number } }
}

export interface UsageApi {
  'GET /mat/weights': { data: Weighed[] }
  'POST /mat/weight': { body: NewWeight; data: { desc: string } }
  'POST /mat/audit': { body: NewAudit; data: UsageAudit }
}

/** A pick takes what the line-side store lacks for a shift at that moment, so two who pick at once don't take it twice. */
export interface ConsumablesApi {
  'POST /mat/pick': { body: ByMaterial; data: { qty: number } }
  'POST /mat/pick-all': { data: { moved: number; skipped: number } }
  /** Logs the raw materials that the running jobs lack as a request to buy them. */
  'POST /mat/shortage': { data: (Amount & Pick<Stamps, 'demo'>)[] }
}
