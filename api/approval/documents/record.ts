/** An approval document, and what the screens read from it. All times are whole time texts, "YYYY-MM-DD HH:MM:SS". */
import { HOUR, instantOf } from '../../times'
import type { FlowNode, FormField, Meant, TemplateRules } from '../model'
import type { Who } from '../../org/who'
import type { Payout } from './payouts'

export type Status = '待审批' | '已通过' | '已驳回' | '已撤回'

interface Meaning {
  /** Somebody is still to decide. */
  waits?: true
  passed?: true
  /** What was asked for counts as taken, such as days of leave. */
  takes?: true
  colour: 'amber' | 'green' | 'red' | 'gray'
}

/** What each state means, of a document and of the records that follow theirs. */
export const DOCUMENT_STATES: Record<Status, Meaning> = {
  待审批: { waits: true, takes: true, colour: 'amber' },
  已通过: { passed: true, takes: true, colour: 'green' },
  已驳回: { colour: 'red' },
  已撤回: { colour: 'gray' },
}
export const stateOf = (st: Status) => DOCUMENT_STATES[st]

export interface StoredDocument {
  no: string
  /** The template's name. */
  type: string
  /** The id of the template that it was filed from. */
  template?: string
  /** The labels whose values only those see who take part, and not those who may see all documents. */
  confidential?: string[]
  /** The subsystem's kind of record, where one filed it: 'leave', 'ot', 'transfer', 'quote' and others. */
  source?: string
  /** Any one of these decides, in place of a flow. */
  deciders?: Who[]
  st: Status
  /** Who filed it, with their department and post on that day. */
  by: string
  byId: number
  dept: string
  /** 0 for none. Older approved documents have only the name. */
  deptId?: number
  pos: string
  /** When it was filed, when it last entered its flow, and when it was approved, rejected or withdrawn. */
  at: string
  startedAt: string
  endedAt?: string
  /** The flow's time limit in hours. */
  limit: number

  /** The values by label, in the order of the fields. */
  vals: Record<string, string>
  /** Whom the values of fields for people, departments, customers and suppliers mean, by label. */
  means?: Record<string, Meant>
  /** The form's fields as they were on that day. */
  form?: FormField[]
  /** "longitude,latitude" by the label of a location field. */
  coords: Record<string, string>
  /** The files of attachment, picture and location fields, by label. */
  files: Record<string, Attachment[]>
  invoice?: Invoice
  noInv: boolean
  /** Addresses of further photos. */
  attach: string[]

  /** Its own copy of the flow's nodes. */
  nodes: DocumentNode[]
  /** The first node at which it waits or was stopped; the number of nodes once it is approved. */
  cur: number
  rules: Partial<TemplateRules>
  log: LogEntry[]
  valsLog: { field: string; from?: string; to: string; by: string; at: string }[]
  urges: { by: string; at: string }[]

  readers: (Who & { readAt?: string })[]
  ccs: Who[]
  /** Who sees it without taking part. The centre lists it among what was copied to them. */
  viewers: Who[]
  urgeReadCount: number
  /** The day of the last automatic reminder to its readers. */
  autoUrgeAt?: string

  payProof?: PayProof
  paidAt?: string
  paidBy?: string
  /** The number of the rejected document that this one repeats, and the entry by which that one was rejected. */
  resubmitOf?: string
  rejection?: Pick<LogEntry, 'user' | 'op' | 'at'>
  /** The claim that repeats this rejected one, so that nothing is claimed twice. */
  repeatedBy?: string
  /** Grows with each step. A decision sends it along, so that nobody decides what they haven't seen. */
  step: number
}

/** The document as it is read: its hours are reckoned anew each time. */
export interface ApprovalDocument extends StoredDocument {
  /** From `startedAt` until its end or until now, with one decimal. */
  hours: number
}

export interface DocumentNode extends FlowNode {
  /** None while the document hasn't reached the node. */
  state?: 'open' | 'passed' | 'skipped' | 'rejected'
  /** When the node's present approvers got their turn. */
  since?: string
  /** A decision here must have seen the document at this step, or later. */
  fromStep?: number
  /** The user ids of those who have agreed. */
  agreed?: number[]
  /** The user ids of those in whose place somebody else decides. */
  former?: number[]
  /** An approver added it to this document. */
  added?: true
}

export interface LogEntry {
  /** `auto` is a node that passed or rejected by its own rule. */
  kind: 'decision' | 'auto' | 'designation' | 'transfer' | 'signer' | 'withdrawal' | 'resubmission'
  /** The node's name, or "转交", "加签", "指定下一级审批人", "撤回", "重新提交". */
  node: string
  /** Who acted; for a transfer and an added signer, who was named. */
  user: string
  /** Always who acted; 0 for the system. */
  userId: number
  ok: boolean
  op: string
  at: string
  /** `hidden` holds the labels that the approver didn't see, and so can't show to whom they mention. */
  mentions?: (Who & { hidden?: string[] })[]
  /** The document's hours at that moment, and the hours that this decision took. */
  cum?: number
  hours?: number
  /** The address of the signature's picture, and the kind of device that it was written on. */
  sign?: string
  signDev?: 'Android' | 'iOS' | 'PC'
  batch?: true
}

export interface Attachment {
  name: string
  url: string
  type: string
  /** In bytes. */
  size: number
}

interface Invoice {
  no: string
  amt: number
  date: string
  /** Addresses of its photos. */
  imgs: string[]
}

export interface PayProof extends Payout {
  by: string
}

/** The people whose turn it is at this node. */
export function awaitedAt({ state, mode, users, agreed = [] }: DocumentNode): Who[] {
  const left = state === 'open' ? users.filter(({ id }) => !agreed.includes(id)) : []
  return mode === '依次审批' ? left.slice(0, 1) : left
}

type Running = Pick<ApprovalDocument, 'st' | 'nodes'>

/** Everyone whose turn it is. Parallel columns wait at several nodes at once. */
export function awaited({ st, nodes }: Running) {
  return stateOf(st).waits ? nodes.flatMap(awaitedAt) : []
}

/** Nobody was drawn at the first level, and nobody has decided yet: whoever leads the filer may, in the owner's place. */
export const isOpenToLeaders = ({ st, nodes }: Running) =>
  stateOf(st).waits === true &&
  nodes.find((node) => awaitedAt(node).length)?.undrawn === true &&
  !nodes.some(({ agreed }) => agreed?.length)

/** The position of the node at which it is this user's turn, or -1. */
export function turnOf({ st, nodes }: Running, user: number) {
  return stateOf(st).waits ? nodes.findIndex((node) => awaitedAt(node).some(({ id }) => id === user)) : -1
}

export const isMyTurn = (doc: Running, user: number) => turnOf(doc, user) >= 0

/** Whether the filer may still name who decides at this node: they chose nobody for it, so the owner stands in. */
export const isLeftToFiler = ({ st, rules }: Pick<ApprovalDocument, 'st' | 'rules'>, node: DocumentNode) =>
  rules.pickAfter === true &&
  stateOf(st).waits === true &&
  node.atype === 'pick' &&
  (!node.state || node.state === 'open') &&
  !node.agreed?.length &&
  node.users.every(({ id }) => node.standIns?.includes(id))

/** The state of a node, as a list of the document's nodes shows it. */
export function nodeStatus({ st }: Pick<ApprovalDocument, 'st'>, { state }: DocumentNode) {
  if (state === 'open') return stateOf(st).waits ? '处理中' : st
  return state ? ({ passed: '已通过', skipped: '已跳过', rejected: '已驳回' } as const)[state] : '待审批'
}

/** The node whose people the approver at this position may name: the next one on the way, not one that runs beside it. */
export function followingOf({ nodes }: Running, at: number) {
  const isBeside = ({ lanes = [] }: DocumentNode) =>
    lanes.some(({ group, col }) => nodes[at]!.lanes?.some((own) => own.group === group && own.col !== col))
  return nodes.find((node, place) => place > at && !node.state && !node.added && !isBeside(node))
}

/** The labels of the values that the people of this node don't see. */
export function hiddenAt({ vals }: Pick<ApprovalDocument, 'vals'>, { hidden = [], perms }: FlowNode) {
  return perms?.view === false ? Object.keys(vals) : hidden
}

/** The labels of the values that the people of this node may change. A list of files is no text to be changed. */
export function editableAt(
  { files }: Pick<ApprovalDocument, 'files'>,
  { editable = [], hidden, perms }: FlowNode,
) {
  return [perms?.view, perms?.edit, perms?.fill].includes(false)
    ? []
    : editable.filter((label) => !hidden?.includes(label) && !Object.hasOwn(files, label))
}

/** Who only handles a document asks nobody else to approve it. */
export const mayAddSigner = ({ kind, perms }: FlowNode) => kind !== '处理' && perms?.addSign !== false

/** The kinds of records that have screens of their own, with the word for each. */
export const OWN_SCREENS = { leave: '请假', ot: '加班', transfer: '调岗', quote: '报价' }
export type KindWithScreen = keyof typeof OWN_SCREENS
export const hasOwnScreen = (source = ''): source is KindWithScreen => Object.hasOwn(OWN_SCREENS, source)

/** The hours within which readers are to confirm an approved document. */
export const READ_LIMIT = 24

export function readOverdue({
  st,
  readers,
  endedAt = '',
}: Pick<ApprovalDocument, 'st' | 'readers' | 'endedAt'>) {
  const isUnread = stateOf(st).passed && readers.some(({ readAt }) => !readAt)
  return isUnread && Date.now() - instantOf(endedAt) > READ_LIMIT * HOUR
}

type Timed = Pick<ApprovalDocument, 'st' | 'hours' | 'limit'>

export const isOverdue = ({ st, hours, limit }: Timed) => stateOf(st).waits && hours > limit
export const leftHours = ({ hours, limit }: Timed) => Math.max(0, Math.round((limit - hours) * 10) / 10)
