/** The one model of a flow: both designers write it, the charts draw it, and the engine runs it. */
import type { Who } from '../org/who'
import type { Condition, Logic } from './conditions'

declare module '../lists' {
  interface Lists {
    flows: Flow
  }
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

export const DEFAULT_LIMIT = 24

/** A document stops at 审批 and 处理 nodes. Passing a 传阅 or 抄送 node makes its people readers or copy recipients. */
export type NodeKind = '审批' | '处理' | '传阅' | '抄送'
/** Who acts at such a node. */
export const KIND_LABELS: Record<NodeKind, string> = {
  审批: '审批人',
  抄送: '抄送人',
  处理: '处理人',
  传阅: '传阅人',
}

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
  /** A name that contains "打款" makes it a payout node. */
  name: string
  kind: NodeKind
  mode: NodeMode
  users: Who[]
  /** The user ids of those among them who only stand in: nobody was chosen yet, or who was chosen can't be asked. */
  standIns?: number[]
  /** How the people are found when a document is filed; `users` without it. */
  atype?: ApproverType
  /** For the type `role`: everyone who holds one of these posts. */
  posts?: string[]
  /** When nobody is found: pass, or ask the company's owner, which is also what happens without it. */
  emptyAction?: 'auto' | 'admin'
  approveType?: 'manual' | 'autoPass' | 'autoReject'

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

/** Every node appears in the tree exactly once, in whatever order the list has them. */
export function treeOf(nodes: readonly Pick<FlowNode, 'lanes'>[]): Step[] {
  const build = (positions: number[], depth: number): Step[] =>
    positions.flatMap((at): Step | Step[] => {
      const laneOf = (each: number) => nodes[each]!.lanes?.[depth]
      const lane = laneOf(at)
      if (!lane) return at
      // A group stands where its first member stands.
      const members = positions.filter((each) => laneOf(each)?.group === lane.group)
      if (members[0] !== at) return []
      const cols = [...new Set(members.map((each) => laneOf(each)!.col))].sort((a, b) => a - b)
      const columns = cols.map((col) =>
        build(
          members.filter((each) => laneOf(each)!.col === col),
          depth + 1,
        ),
      )
      return { id: lane.group, parallel: lane.parallel, columns }
    })
  return build([...nodes.keys()], 0)
}

/** The column's first own node, which bears its conditions. */
export function headOf<Node extends FlowNode>(nodes: readonly Node[], column: readonly Step[]) {
  return column.flatMap((step) => (typeof step === 'number' ? nodes[step]! : []))[0]
}

export const isConditional = (node?: FlowNode) => node?.conds?.some(({ field }) => field) === true

/** The column of a condition group that is run where no other one's conditions hold: a last one that has none. */
export function otherwiseOf(nodes: readonly FlowNode[], { parallel, columns }: Group) {
  const isOpen = (column: readonly Step[]) => !isConditional(headOf(nodes, column))
  const last = columns.at(-1)!
  return !parallel && isOpen(last) && !columns.every(isOpen) ? last : undefined
}

/** The flow of exactly this template name or document type, else the first whose type begins it. */
export function flowOf<Each extends Pick<Flow, 'type'>>(flows: readonly Each[], name: string) {
  return flows.find(({ type }) => type === name) ?? flows.find(({ type }) => name.startsWith(type))
}

export const stopsAt = ({ kind }: Pick<FlowNode, 'kind'>) => kind === '审批' || kind === '处理'
export const isPayout = ({ name }: Pick<FlowNode, 'name'>) => name.includes('打款')
export const namesOf = (people: readonly Pick<Who, 'name'>[]) => people.map(({ name }) => name).join('、')

/** A node of one approver. */
export function nodeOf(name: string, who: Who, more: Partial<FlowNode> = {}): FlowNode {
  const { id, emp, name: called } = who
  return { name, kind: '审批', mode: '单人', users: [{ id, ...(emp && { emp }), name: called }], ...more }
}

/** The nodes of a flow in which the owner stands in for everybody, until people are chosen. */
export const untilChosen = (nodes: readonly FlowNode[], owner: Who): FlowNode[] =>
  nodes.map((node) => ({ ...node, standIns: [owner.id] }))
