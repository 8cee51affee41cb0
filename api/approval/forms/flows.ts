/** The requests of the classic designer. */
import { type Static, Type } from '@sinclair/typebox'
import { Editing, Saving, Text } from '../../schemas'
import type { Flow } from '../model'
import type { Who } from '../../org/who'
import { CONDITION, Exact, Hours, ListOf, Nodes, People, Rev, TemplateName } from './schemas'

/** A flow as somebody saved it. */
export interface Snapshot extends Pick<Flow, 'nodes' | 'readers' | 'ccs' | 'limit'> {
  id: number
  /** The flow's id, which stays when its template is renamed. */
  flow: string
  at: string
  by: string
}

const DESIGN = { nodes: Nodes, readers: People('传阅人'), ccs: People('抄送人'), limit: Hours }
export const DesignFields = Type.Object(DESIGN)
export type DesignFields = Static<typeof DesignFields>

const NewFlow = Type.Object({ type: TemplateName, ...DESIGN })
export const FlowSaving = Saving<{ type: typeof TemplateName }, typeof DesignFields, typeof NewFlow>(
  { type: TemplateName },
  DesignFields,
  NewFlow,
)

/** A flow in the version that the sender has seen, and that a copy replaces as a whole. */
const SEEN = { type: TemplateName, rev: Rev }

export const FlowCopy = Type.Object({
  from: TemplateName,
  ...DESIGN,
  to: ListOf(Type.Object(SEEN), '目标单据', 200),
})

const Summary = Exact({ ...CONDITION, l2: Text('加签审批人', 2000) }, '条件审批')
export const SummaryFields = Type.Object({ cond: Type.Union([Summary, Type.Null()], { title: '条件审批' }) })
export const Summaries = Type.Object({
  flows: ListOf(Editing({ type: TemplateName }, SummaryFields), '条件审批', 500),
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
  'POST /approval/flow/save': { body: Static<typeof FlowSaving>; data: null }
  'POST /approval/flow/copy': { body: Static<typeof FlowCopy>; data: null }
  'POST /approval/flow/conds': { body: Static<typeof Summaries>; data: null }
  /** `?type=` */
  'GET /approval/flow/stats': { data: FlowStats }
  /** The company's owner, who is the approver of a new flow. */
  'GET /approval/owner': { data: Who }
}
