/** The one model of forms, conditions and flows: both designers write it, the charts draw it, and the engine runs it. */
import type { ServerRole } from '../shell/session'
import type { Who } from '../org/who'

export interface Template {
  /** Stays when the template is renamed or published again, so other subsystems file by it. */
  id: string
  /** Unique in the company. Documents carry it as their type. */
  name: string
  /** Templates are shown by rising order. */
  order: number
  fields: Field[]
  adv?: Partial<TemplateRules>
  /** Who may file it: whoever matches one entry. Everyone when it is missing. */
  filers?: { users: Who[]; depts: number[]; positions: string[] }
  /** Who sees every document that is filed from it, beside those who take part. */
  viewers?: Who[]
}

/** The types that the designers offer. */
export const FTYPES = [
  '单行文本',
  '多行文本',
  '数字',
  '日期',
  '日期区间',
  '下拉',
  '单选',
  '多选',
  '金额',
  '人员',
  '部门',
  '位置',
  '图片',
  '附件',
  '说明文字',
] as const
export type FieldType = (typeof FTYPES)[number] | '订单' | '客户' | '供应商' | '明细'

export interface Field {
  /** The label. A document keeps the value under it, and conditions name the field by it. */
  l: string
  t: FieldType
  req: boolean
  /** The options, separated by "/", or the text of a 说明文字 field. */
  opt?: string
  /** For 附件: the extensions separated by ",", the largest file in MB, and the most files. */
  acc?: string
  size?: number
  max?: number
  /** For 明细: the column titles. The last column holds amounts. */
  cols?: string[]
}

/** The advanced settings that the engine and the documents' pages apply. A document keeps those of the day on which it was filed. */
export interface TemplateRules {
  allowRevoke: boolean
  revokeDays: number
  /** The filer may change a waiting document, within so many days and so many times. */
  allowModify: boolean
  modifyDays: number
  modifyTimes: number
  /** The filer may name the approvers who were left to them after filing, too. */
  pickAfter: boolean
  /** The filer may send what it says to a chat. */
  sendChat: boolean
  /** Who has agreed once isn't asked again. */
  dedupSelf: boolean
  /** Who has agreed at the node before isn't asked again. */
  dedupPrev: boolean
  commentMode: 'optional' | 'required' | 'none'
  /** The field whose value stands in the document's title. */
  titleField: string
  /** The page of a document tells how long each approver took. */
  showDur: boolean
  /** So does the message by which its filer hears of the decision. */
  showDurCard: boolean
  showDept: 'none' | 'bottom' | 'top'
}

/** What a document keeps of a field, so that its values are read as they were filled in. */
export type FormField = Pick<Field, 'l' | 't' | 'opt'>

export const OPERATORS = ['>', '<', '=', '>=', '<=', '≠', '包含', '属于', '不属于'] as const
export type Operator = (typeof OPERATORS)[number]
export type Logic = 'and' | 'or'

export interface Condition {
  /** A field's label, or 提交人 (发起人), 提交部门 (发起人部门) or 发起人职务. */
  field: string
  op: Operator
  val: number | string
  /** The people, departments, customers and suppliers whom the value names. They stay meant, whatever they are called later. */
  people?: Who[]
  depts?: Named[]
  parties?: NamedParty[]
}

/** Whom a form's value means. A department has its own number as the id. */
export interface Meant extends Who {
  /** Of a customer or a supplier: the id of its record. */
  party?: string
}

interface NamedParty {
  party: string
  name: string
}

/** A department as a record keeps it. */
interface Named {
  id: number
  name: string
}

export interface Flow {
  id: string
  /** Serves every template whose name begins with it. */
  type: string
  /** A summary of the first node that has an entry condition, with that node's people. The engine goes by the nodes. */
  cond: (Condition & { l2: string }) | null
  /** Hours after which a waiting document is overdue. */
  limit: number
  /** Who must confirm having read a document, and who is only informed. */
  readers: Who[]
  ccs: Who[]
  nodes: FlowNode[]
}

/** A document stops at 审批 and 处理 nodes. Passing a 传阅 or 抄送 node makes its people readers or copy recipients. */
export type NodeKind = '审批' | '处理' | '传阅' | '抄送'

/** 多人或签 needs one of the node's people, and every other mode all of them; 依次审批 asks them in their order. */
export type NodeMode = '单人' | '多人会签' | '多人或签' | '依次审批'
export type ApproverType =
  | 'member'
  | 'self'
  | 'pick'
  | 'role'
  | 'deptHead'
  | 'deptHead2'
  | 'multiHead'
  | 'formDept'
  | 'formPerson'
  | 'connector'
export type NextScope = 'all' | 'dept' | 'sub' | 'list' | 'role_admin' | 'role_manager'

export interface FlowNode {
  name: string
  kind: NodeKind
  mode: NodeMode
  users: Who[]
  /** The user ids of those among them who only stand in: nobody was chosen yet, or who was chosen can't be asked. */
  standIns?: number[]
  /** Of a document: nobody was drawn here, so who leads the filer may decide in the owner's place. */
  undrawn?: true
  /** How the people are found when a document is filed; `users` without it. */
  atype?: ApproverType
  /** For the type `role`: everyone who holds one of these posts. */
  posts?: string[]
  /** When nobody is found: pass, or ask the company's owner, which is also what happens without it. */
  emptyAction?: 'auto' | 'admin'
  approveType?: 'manual' | 'autoPass' | 'autoReject'
  /** Whoever agrees here pays what the document asks for. Where nothing is said, a name with "打款" says it. */
  pays?: boolean

  /** The entry conditions. On the head of a column of a condition group, they are those of the whole column. */
  conds?: Condition[]
  logic?: Logic
  /** What happens when they hold, and when they don't. */
  action?: 'enter' | 'approve' | 'reject'
  elseAction?: 'skip' | 'reject'

  /** When this node is approved and `bconds` hold, the document jumps to the node at the position `branch.target`. */
  bconds?: Condition[]
  blogic?: Logic
  branch?: { target: number } | null

  /** Labels of the fields that the node's people may change, and of those that they don't see. */
  editable?: string[]
  hidden?: string[]
  /** What the node's people may do, such as `transfer` and `addSign`. What isn't named is allowed. */
  perms?: Record<string, boolean>
  /** The node's approver names the people of the following node. */
  pickNext?: boolean
  nextScope?: NextScope
  nextUsers?: Who[]
  limit?: number

  /** The columns in which the node stands, the outermost first. None on the main line. */
  lanes?: Lane[]
  /** On the main line: runs at the same time as the node before it. */
  parallel?: boolean
}

/**
 * One column of a branch group. In a parallel group all columns run at once. A condition group runs the first column
 * whose head's conditions hold, and the last column where none does, if that has no conditions. Any other column without
 * conditions is always run. The head is the column's first own node.
 */
export interface Lane {
  group: string
  col: number
  parallel: boolean
}

/** The flow as a tree: a node's position in the list, or a branch group. */
export type Step = number | Group
export interface Group {
  id: string
  parallel: boolean
  columns: Step[][]
}

/** The one row of its list. */
export interface ApprovalRights {
  id: 'rights'
  /** Who may design templates and flows. */
  roles: ServerRole[]
  users: Who[]
  /** Who sees every document. */
  viewRoles: ServerRole[]
  /** The user whose feed shows every pending document. That person still decides only at their own nodes. */
  onBehalf?: number
}
