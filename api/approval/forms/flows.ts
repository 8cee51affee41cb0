/** The requests of the classic designer. */
import { type Static, Type } from '@sinclair/typebox'
import { Text } from '../../schemas'
import type { Flow } from '../flows'
import type { Who } from '../../org/who'
import { CONDITION, Exact, Hours, ListOf, Nodes, People, Rev, TemplateName } from './parts'

declare module '../../lists' {
  interface Lists {
    flowHistory: Snapshot
  }
}

/** A flow as somebody saved it. */
export interface Snapshot extends Pick<Flow, 'nodes' | 'readers' | 'ccs' | 'limit'> {
  id: number
  /** The flow's id, which stays when its template is renamed. */
  flow: string
  at: string
  by: string
}

const DESIGN = { nodes: Nodes, readers: People('传阅人'), ccs: People('抄送人'), limit: Hours }
/** A flow in the version that the sender has seen. */
const SEEN = { type: TemplateName, rev: Rev }

export const FlowDesign = Type.Object({ ...SEEN, ...DESIGN })
export type FlowDesign = Static<typeof FlowDesign>

export const FlowCopy = Type.Object({
  from: TemplateName,
  ...DESIGN,
  to: ListOf(Type.Object(SEEN), '目标单据', 200),
})

const Summary = Exact({ ...CONDITION, l2: Text('加签审批人', 2000) }, '条件审批')
export const Summaries = Type.Object({
  flows: ListOf(Type.Object({ ...SEEN, cond: Type.Union([Summary, Type.Null()]) }), '条件审批', 500),
})

export interface FlowStats {
  documents: number
  pending: number
  overdue: number
  /** The numbers of the documents that have been overdue the longest, 50 at most. */
  overdueNumbers: string[]
  /** The decisions by the name of their node: how many, how many agreed, and the hours that they took. */
  nodes: { name: string; count: number; pass: number; sum: number; max: number }[]
}

export interface FlowsApi {
  'POST /approval/flow/save': { body: FlowDesign; data: null }
  'POST /approval/flow/copy': { body: Static<typeof FlowCopy>; data: null }
  'POST /approval/flow/conds': { body: Static<typeof Summaries>; data: null }
  /** `?type=` */
  'GET /approval/flow/stats': { data: FlowStats }
  /** The company's owner, who is the approver of a new flow. */
  'GET /approval/owner': { data: Who }
}
