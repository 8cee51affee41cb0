/**
 * What the canvas can do to a flow, apart from any drawing. Each edit answers new nodes and leaves the given ones as
 * they are. A column is named by its lanes, and the main line by none.
 */
import type { FlowNode, Group, Lane, NodeKind, Step } from '../../../../api/approval/model'
import { KIND_LABELS, otherwiseOf, treeOf } from '../../../../api/approval/flows'

type Nodes = readonly FlowNode[]

export interface Insertion {
  nodes: FlowNode[]
  /** The position of the first new node. */
  at: number
}

/** A node after that position; -1 puts it first. */
export function addNodeAt(nodes: Nodes, after: number, kind: NodeKind, lanes: Lane[], fields: string[] = []) {
  return inserted(nodes, after, [ofKind(newNode(KIND_LABELS[kind], lanes), kind, fields)])
}

/** The node as one of that kind. Who handles a document begins with the right to fill in all of its `fields`. */
export function ofKind(node: FlowNode, kind: NodeKind, fields: string[]): FlowNode {
  const begins = kind === '处理' && node.kind !== kind && !node.editable?.length
  return { ...node, kind, ...(begins && { editable: fields }) }
}

/** Two columns after that position. A parallel group takes in the node before it, when that stands in the same list. */
export function addGroup(nodes: Nodes, after: number, parallel: boolean, lanes: Lane[]) {
  const before = nodes[after]
  const merges = parallel && before !== undefined && isOwn(before, lanes)
  const [first, second] = newColumns(nodes, parallel, lanes)
  if (!merges) return { ...inserted(nodes, after, [first, second]), merges }
  // The engine follows a jump only from the main line.
  const { branch: _jump, bconds: _itsConditions, parallel: _beside, ...rest } = before
  return { ...inserted(nodes.with(after, { ...rest, lanes: first.lanes }), after, [second]), merges }
}

/** One more column for that group of the list. It comes before the column for all other cases, which stays the last. */
export function addBranchCol(nodes: Nodes, group: Group, lanes: Lane[]) {
  const { id, parallel, columns } = group
  const before = columns.length - (otherwiseOf(nodes, group) ? 1 : 0)
  const laneOf = (node: FlowNode) => node.lanes?.[lanes.length]
  const isMember = (node: FlowNode) => laneOf(node)?.group === id
  const apart = nodes.map((node) =>
    isMember(node) && laneOf(node)!.col >= before
      ? { ...node, lanes: node.lanes!.with(lanes.length, { ...laneOf(node)!, col: before + 1 }) }
      : node,
  )
  const after = nodes.findLastIndex((node) => isMember(node) && laneOf(node)!.col < before)
  const head = columnHead({ group: id, col: before, parallel }, lanes, columns.length + 1)
  return inserted(apart, after, [head])
}

/** A node like the column's last own one, without its people and its conditions. */
export function addToBranch(nodes: Nodes, lanes: Lane[]) {
  const after = endOf(nodes, lanes)
  const { kind, mode, atype, posts, emptyAction, approveType, editable, hidden, perms } = structuredClone(
    nodes[after]!,
  )
  const like = { kind, mode, atype, posts, emptyAction, approveType, editable, hidden, perms }
  return inserted(nodes, after, [{ ...newNode('新增节点', lanes), ...like }])
}

export function addGroupInBranch(nodes: Nodes, parallel: boolean, lanes: Lane[]) {
  return inserted(nodes, endOf(nodes, lanes), newColumns(nodes, parallel, lanes))
}

/**
 * The nodes without that one, or the reason why it has to stay. The head of a condition column hands the column's
 * condition on to the next own node, as the rest of the column would otherwise run for every document.
 */
export function withoutNode(nodes: Nodes, at: number): FlowNode[] | string {
  const { lanes = [], conds, logic, action, elseAction } = nodes[at]!
  const inColumn = [...nodes.keys()].filter((each) => isOwn(nodes[each]!, lanes))
  const others = [...nodes.keys()].filter((each) => each !== at)
  const carriesColumn = lanes.at(-1)?.parallel === false && inColumn[0] === at && conds?.length
  if (!carriesColumn || !others.some((each) => isInside(nodes[each]!, lanes))) return tidied(nodes, others)
  const heir = inColumn[1]
  if (heir === undefined || nodes[heir]!.conds?.length)
    return '这个节点带着本路的条件，请先删除本路的其他节点'
  return tidied(nodes.with(heir, { ...nodes[heir]!, conds, logic, action, elseAction }), others)
}

function newNode(name: string, lanes: Lane[]): FlowNode {
  return { name, kind: '审批', mode: '依次审批', users: [], atype: 'member', emptyAction: 'admin', lanes }
}

function columnHead(lane: Lane, lanes: Lane[], number = lane.col + 1) {
  return newNode(`${lane.parallel ? '并行节点' : '条件分支'}${number}`, [...lanes, lane])
}

function newColumns(nodes: Nodes, parallel: boolean, lanes: Lane[]) {
  const groups = new Set(nodes.flatMap((node) => node.lanes ?? []).map(({ group }) => group))
  let count = groups.size
  while (groups.has(`g${count}`)) count++
  const head = (col: number) => columnHead({ group: `g${count}`, col, parallel }, lanes)
  return [head(0), head(1)] as const
}

const isInside = (node: FlowNode, lanes: Lane[]) =>
  lanes.every(({ group, col }, depth) => {
    const lane = node.lanes?.[depth]
    return lane?.group === group && lane.col === col
  })

const isOwn = (node: FlowNode, lanes: Lane[]) =>
  (node.lanes?.length ?? 0) === lanes.length && isInside(node, lanes)

/** The column's last own node; in a column that only holds groups, its last node. */
function endOf(nodes: Nodes, lanes: Lane[]) {
  const last = nodes.findLastIndex((node) => isOwn(node, lanes))
  return last < 0 ? nodes.findLastIndex((node) => isInside(node, lanes)) : last
}

function inserted(nodes: Nodes, after: number, added: Nodes): Insertion {
  const all = [...nodes, ...added]
  const order = [...nodes.keys()].toSpliced(after + 1, 0, ...added.map((_, at) => nodes.length + at))
  const places = placed(all, order)
  return { nodes: withJumps(all, places), at: places.findIndex(({ from }) => from === nodes.length) }
}

const tidied = (nodes: Nodes, order: number[]) => withJumps(nodes, placed(nodes, order))

interface Place {
  /** The node's position before the edit. */
  from: number
  lanes: Lane[]
}

/** Puts those nodes in the order of the drawing and numbers the columns anew. One column alone isn't parallel to any. */
function placed(nodes: Nodes, order: number[]): Place[] {
  const walk = (steps: Step[], lanes: Lane[]): Place[] =>
    steps.flatMap((step) => {
      if (typeof step === 'number') return { from: order[step]!, lanes }
      const { id: group, parallel, columns } = step
      if (parallel && columns.length === 1) return walk(columns[0]!, lanes)
      return columns.flatMap((column, col) => walk(column, [...lanes, { group, col, parallel }]))
    })
  return walk(treeOf(order.map((from) => nodes[from]!)), [])
}

/** A jump stays with its target, and goes when the target goes. */
function withJumps(nodes: Nodes, places: Place[]): FlowNode[] {
  return places.map(({ from, lanes }) => {
    const { branch, ...node } = nodes[from]!
    const target = branch ? places.findIndex((place) => place.from === branch.target) : -1
    return { ...node, lanes: lanes.length ? lanes : undefined, ...(target >= 0 && { branch: { target } }) }
  })
}
