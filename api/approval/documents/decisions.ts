import { type Static, Type } from '@sinclair/typebox'
import { type ByNumber, Filled, Id, OneOf, Picture, Text } from '../../schemas'
import type { Candidate } from '../candidates'
import { Payout, type RestOfPayout } from './payouts'
import type { ApprovalDocument } from './record'

const no = Filled('单号')
/** The document's `step` as the device showed it. */
const step = Type.Integer({ minimum: 0, title: '单据版本' })

/** New values, by label. */
const vals = Type.Record(Type.String(), Text('修改内容', 10_000), { maxProperties: 200, title: '修改内容' })

export const NewDecision = Type.Object({
  no,
  step,
  ok: Type.Boolean({ title: '审批结果' }),
  op: Text('审批意见', 1000),
  /** The user ids of those who were chosen for the opinion's "@": they tell namesakes apart. */
  mentions: Type.Optional(Type.Array(Type.Integer(), { maxItems: 100, title: '提醒的人' })),
  vals: Type.Optional(vals),
  /** The user ids of the following node's people. */
  next: Type.Optional(Type.Array(Type.Integer(), { maxItems: 100, title: '下一级审批人' })),
  sign: Type.Optional(
    Type.Object({ picture: Picture('签名'), device: OneOf('签名设备', ['Android', 'iOS', 'PC']) }),
  ),
  proof: Type.Optional(Payout),
})
export type NewDecision = Static<typeof NewDecision>

export const Batch = Type.Object({
  docs: Type.Array(Type.Object({ no, step }), { maxItems: 500, title: '单据' }),
  ok: Type.Boolean({ title: '审批结果' }),
  op: Filled('审批意见', 1000),
})
export type Batch = Static<typeof Batch>

/** `id` is the user id of who was chosen among namesakes. */
export const Handover = Type.Object({ no, name: Filled('姓名', 50), id: Type.Optional(Id) })
export type Handover = Static<typeof Handover>

/** `id` is the user id of whoever is away. */
export const TakeOver = Type.Object({ no, id: Id })
export type TakeOver = Static<typeof TakeOver>

export const Changes = Type.Object({ no, vals })
export type Changes = Static<typeof Changes>

/** `node` is its position in the document, and `users` holds user ids. */
export const Designation = Type.Object({
  no,
  node: Type.Integer({ minimum: 0, title: '节点' }),
  users: Type.Array(Type.Integer(), { minItems: 1, maxItems: 50, title: '审批人' }),
})
export type Designation = Static<typeof Designation>

export interface DecisionsApi {
  'POST /approval/decide': { body: NewDecision; data: ApprovalDocument }
  /** Who has paid a claim too little pays what is left of it. */
  'POST /approval/pay-rest': { body: Static<typeof RestOfPayout>; data: ApprovalDocument }
  /** A document that is no longer the caller's turn is left out; so is one at a payout node, which needs its proof. */
  'POST /approval/batch': { body: Batch; data: { done: number; payouts: number; skipped: number } }
  /** `?no=`. The people whom the caller may mention, and those whom they may name for the following node. */
  'GET /approval/people': { data: { all: Candidate[]; next: number[] } }
  'POST /approval/transfer': { body: Handover; data: ApprovalDocument }
  'POST /approval/signer': { body: Handover; data: ApprovalDocument }
  /** The owner decides in the place of somebody who is away. */
  'POST /approval/take-over': { body: TakeOver; data: ApprovalDocument }
  'POST /approval/withdraw': { body: ByNumber; data: null }
  /** The filer changes a waiting document, which enters its flow again. */
  'POST /approval/modify': { body: Changes; data: ApprovalDocument }
  /** The filer names the approvers of a node that was left to them. */
  'POST /approval/pick': { body: Designation; data: ApprovalDocument }
  /** A withdrawn document enters its flow again. A rejected one stays, and a new one with its contents is filed. */
  'POST /approval/resubmit': { body: ByNumber; data: ApprovalDocument }
}

export interface RemindersApi {
  /** Answers how often the document has been urged. */
  'POST /approval/urge': { body: ByNumber; data: { count: number } }
  'POST /approval/read': { body: ByNumber; data: null }
  /** Answers the names of the readers who were urged. */
  'POST /approval/read/urge': { body: ByNumber; data: string[] }
  /** Reminds the readers who are overdue, at most once a day for each document. */
  'POST /approval/read/remind': { data: { count: number } }
}
