/** Reimbursements are approval documents. They are filed here by a short form, and summed up with their invoices. */
import { type Static, Type } from '@sinclair/typebox'
import type { ApprovalDocument, Status } from '../../approval/documents/record'
import { Figure, Filled, Picture, Text } from '../../schemas'

export const QuickClaim = Type.Object({
  name: Text('报销人姓名', 40),
  dept: Text('报销部门'),
  item: Text('费用科目', 40),
  amt: Figure('报销金额'),
  date: Filled('费用发生日期', 10),
  reason: Text('报销事由', 1000),
  /** A claim brings one of these two. */
  invoice: Type.Optional(
    Type.Object({
      no: Filled('发票号码', 40),
      amt: Figure('发票金额'),
      imgs: Type.Array(Picture('发票照片'), { minItems: 1, maxItems: 5, title: '发票照片' }),
    }),
  ),
  noInvoice: Type.Optional(Type.Object({ reason: Filled('无票原因'), memo: Text('无票情况说明', 1000) })),
  attach: Type.Array(Picture('附件'), { maxItems: 9, title: '附件' }),
})
export type QuickClaim = Static<typeof QuickClaim>

export interface Reimbursement {
  no: string
  by: string
  /** The filer's department. */
  dept: string
  /** The department whose budget it is paid from. */
  bearer: string
  /** These four are the form's values; one that was left out is empty. */
  kind: string
  order: string
  spentOn: string
  payBy: string
  amt: number
  st: Status
  node: string
  date: string
}

export interface LedgerLine {
  kind: '采购发票' | '费用发票' | '无票报销'
  no: string
  /** Why there is no invoice, and what became of its claim. */
  reason?: string
  st?: Status
  amt: number
  date: string
  seller: string
  /** The number of the payment order or of the document. */
  source: string
  imgs: string[]
}

export interface Ledger {
  /** Purchase invoices come first, and only for who has the price right. Each kind is listed newest first. */
  list: LedgerLine[]
  more: boolean
  /** These two are of the whole ledger, whatever was searched for. */
  totals: Record<LedgerLine['kind'], { count: number; amt: number }>
  /** How many invoices repeat the number of another. */
  repeats: number
}

export type GroupSum = [name: string, amt: number]

interface ReimbursementSummary {
  count: number
  passed: number
  rejected: number
  amt: number
  /** Departments and kinds in the order of their newest claims; orders by their amounts, the largest first. */
  byDept: GroupSum[]
  byKind: GroupSum[]
  byOrder: GroupSum[]
}

export interface ReimbursementsApi {
  'POST /expense/reimburse': { body: QuickClaim; data: ApprovalDocument }
  /** All of the company's, newest first: for export and print. */
  'GET /expense/reimbursements': { data: Reimbursement[] }
  'GET /expense/summary': { data: ReimbursementSummary }
}

export interface LedgerApi {
  /** `?most=&kind=&search=` */
  'GET /expense/invoices': { data: Ledger }
}
