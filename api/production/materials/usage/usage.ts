/** What materials weigh, and checks of what a step really used. */
import { type Static, Type } from '@sinclair/typebox'
import { Figure, Filled, Signed, Text } from '../../../schemas'
import { type Named, step } from '../running/lines'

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

/** Of all checks: how many used too much or saved, and what they differ by in weight. */
interface AuditFigures {
  count: number
  over: number
  under: number
  kg: number
}

export interface UsageApi {
  'GET /mat/audit/figures': { data: AuditFigures }
  'GET /mat/weights': { data: Weighed[] }
  'POST /mat/weight': { body: NewWeight; data: { desc: string } }
  'POST /mat/audit': { body: NewAudit; data: UsageAudit }
}
