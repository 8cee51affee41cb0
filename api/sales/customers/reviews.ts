/** The review of a contract's text before it is signed: a case with its versions, and the flow that decides one. */
import { type Static, Type } from '@sinclair/typebox'
import { type Editing, Id, OneOf, Text } from '../../schemas'
import type { Advice, CheckResult } from './contract-check'
import type { ReviewState } from './states'

export interface ReviewFlow {
  legal_enabled: 0 | 1
  /** 0 leaves the legal review to the administrators. */
  legal_user_id: number
  legal_user_name: string
  leader_levels: number
  leader_users: { id: number; name: string }[]
}

export interface ReviewVersion {
  id: number
  version: number
  created_at: string
  score: number
  status: ReviewState
}

export interface Review extends ReviewVersion {
  case_key: string
  name: string
  submitter: string
  submitter_id: number
  text_len: number
  items: CheckResult['items']
  /** What the submitter adopted. */
  advice: Advice[]
  /** The flow as it was at the confirmation. A node whose `uid` is 0 has no approver of its own. */
  flow: { title: string; name: string; uid: number }[]
  cur_step: number
  steps: { act: 'pass' | 'reject'; step: number; by: string; at: string; opinion: string }[]
}

/** Score and elements aren't sent: the back end checks the text itself. */
export const NewVersion = Type.Object({
  /** Empty for a new case. */
  case_key: Text('审查单号', 40),
  name: Text('名称', 200),
  text: Text('合同正文', 200_000),
  advice: Type.Array(Type.Object({ t: Text('整改意见', 200) }), { maxItems: 50 }),
})

export const Confirmation = Type.Object({ id: Id, note: Text('说明') })

export const Decision = Type.Object({
  id: Id,
  action: OneOf('审核结果', ['pass', 'reject']),
  opinion: Text('审核意见', 500),
  /** The node that the page showed. A decision from a stale page never counts for the next node. */
  step: Type.Optional(Id),
})

/** The back end fills in the names. */
export const FlowFields = Type.Object({
  flow: Type.Object(
    {
      legal_enabled: Type.Union([Type.Literal(0), Type.Literal(1)]),
      legal_user_id: Id,
      leader_levels: Type.Integer({ minimum: 0, maximum: 3, title: '领导审核级数' }),
      leader_users: Type.Array(Type.Object({ id: Id }), { maxItems: 3 }),
    },
    { title: '审核流程' },
  ),
})
type FlowFields = Static<typeof FlowFields>

export type ListedReview = Omit<Review, 'items' | 'advice' | 'steps'> & { rounds: number }

export interface ReviewsApi {
  /** The newest version of each case that the caller may see, newest first. */
  'GET /ctrreview/list': { data: { list: ListedReview[] } }
  /** `?key=`, or without one what a new case begins with. `text` is that of the newest version, for going on with it. */
  'GET /ctrreview/case': { data: { versions: ReviewVersion[]; text: string; has_flow: boolean } }
  /**
   * `?id=`. `may_act` tells that the review waits at a node which the caller may decide, and `may_continue` that the
   * caller may hand in the case's next version.
   */
  'GET /ctrreview/get': {
    data: Review & { text: string; versions: ReviewVersion[]; may_act: boolean; may_continue: boolean }
  }
  'GET /ctrreview/flow': { data: { flow: ReviewFlow; members: { id: number; name: string; dept: string }[] } }
  'POST /ctrreview/flow': { body: Editing<object, FlowFields>; data: null }
  'POST /ctrreview/save': {
    body: Static<typeof NewVersion>
    data: Pick<Review, 'id' | 'case_key' | 'name' | 'version'>
  }
  /** Answers the number of nodes; without any, the review is complete. */
  'POST /ctrreview/confirm': { body: Static<typeof Confirmation>; data: { steps: number } }
  'POST /ctrreview/step': { body: Static<typeof Decision>; data: null }
}
