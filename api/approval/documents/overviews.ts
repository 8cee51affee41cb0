/** The lists of documents. The back end filters and counts them, and sends the first of them: `most` says how many. */
import { yuan } from '../../money'
import type { Who } from '../../org/who'
import type { ApprovalDocument, Status } from './record'

export interface ApprovalItem extends Pick<
  ApprovalDocument,
  'no' | 'type' | 'source' | 'st' | 'by' | 'dept' | 'at' | 'hours' | 'limit' | 'noInv' | 'step'
> {
  /** Its first three values, and those among the rest that hold figures. */
  vals: Record<string, string>
  about?: string
  /** "1/3", or "—" without nodes. */
  prog: string
  logs: number
  myTurn: boolean
}

/** The last one is only for who may see all documents. */
export const SCOPES = { todo: '待我审批', done: '已处理', submit: '我发起', cc: '抄送我的', all: '全部' }
export type Scope = keyof typeof SCOPES
export const SORTS = ['超时优先', '等待时长', '最新'] as const
export type Sort = (typeof SORTS)[number]

/** Labels that name a figure. A summary shows their values first. */
export const isFigure = (label: string) => /金额|天数|时长|数量|总额|单价/.test(label)

/** The chips that also stand for a shorter type. */
export const SYNONYMS: Record<string, string> = {
  请假申请: '请假',
  加班申请: '加班',
  调岗申请: '调岗',
  报价审批: '报价',
}

export interface ItemPage {
  list: ApprovalItem[]
  /** How many match, in all and by status. */
  count: number
  byStatus: Partial<Record<Status, number>>
  more: boolean
}

interface Centre {
  counts: Record<Exclude<Scope, 'all'>, number> & { all?: number }
  /** The types of all documents that the caller may see, the one that was filed last first. */
  types: string[]
  /** Some readers are due their daily reminder. */
  remind: boolean
}

export interface FeedItem {
  kind: 'approve' | 'read' | 'cc' | 'mention' | 'mine'
  title: string
  desc: string
  st: string
  doc: ApprovalItem
}

interface FeedCounts {
  count: number
  /** The items whose status is 待审批, and those that ask something of the user. */
  pending: number
  badge: number
}

export interface Circulated extends ApprovalItem {
  readers: Who[]
  ccs: Who[]
  /** Missing for somebody who isn't among its readers. */
  isRead?: boolean
}

/** What the message tab shows of approvals. `copied` counts more documents than are sent. */
export interface Inbox extends FeedCounts {
  /** What the newest item says, and when its document was filed. Both are empty without one. */
  first: string
  at: string
  mine: Circulated[]
  others: Circulated[]
  copied: { mine: number; others: number }
}

export interface OverviewsApi {
  /**
   * `?scope=`, and optionally `type` (a chip), `st`, `search` (number, filer, type), `text` (number, type and values; for
   * the scope `submit`), `sort` (newest first without it) and `most`.
   */
  'GET /approval/docs': { data: ItemPage }
  'GET /approval/centre': { data: Centre }
  /** `?most=` counts documents; `more` tells that there are older ones. */
  'GET /approval/feed': { data: FeedCounts & { items: FeedItem[]; more: boolean } }
  'GET /approval/inbox': { data: Inbox }
}

/** A value as its form has stored it, with an amount written as one: 205000 is ¥205,000. */
export const valueText = (label: string, text: string) =>
  /金额|报价|成本|总额|单价|费$/.test(label) && /^-?\d+(\.\d+)?$/.test(text) ? yuan(Number(text)) : text

/** What a document's title tells of it, where its template names a field for that. */
export function aboutOf({ vals, rules: { titleField = '' } }: Pick<ApprovalDocument, 'vals' | 'rules'>) {
  const text = Object.hasOwn(vals, titleField) ? vals[titleField]! : ''
  return text ? valueText(titleField, text) : undefined
}
