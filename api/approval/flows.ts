/** How a flow's nodes belong together, and which flow serves a document. */
import type { Who } from '../org/who'
import type { Flow, FlowNode, Group, NodeKind, Step } from './model'

export const DEFAULT_LIMIT = 24

/** Who acts at such a node. */
export const KIND_LABELS: Record<NodeKind, string> = {
  审批: '审批人',
  抄送: '抄送人',
  处理: '处理人',
  传阅: '传阅人',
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
/** Whether somebody pays at this node what the document asks for. */
export const isPayout = ({ kind, name, approveType = 'manual', pays = name.includes('打款') }: PayingNode) =>
  pays && approveType === 'manual' && stopsAt({ kind })
type PayingNode = Pick<FlowNode, 'kind' | 'name' | 'approveType' | 'pays'>
export const namesOf = (people: readonly Pick<Who, 'name'>[]) => people.map(({ name }) => name).join('、')

export function nodeOf(name: string, who: Who, more: Partial<FlowNode> = {}): FlowNode {
  const { id, emp, name: called } = who
  return { name, kind: '审批', mode: '单人', users: [{ id, ...(emp && { emp }), name: called }], ...more }
}

/** The nodes of a flow in which the owner stands in for everybody, until people are chosen. */
export const untilChosen = (nodes: readonly FlowNode[], owner: Who): FlowNode[] =>
  nodes.map((node) => ({ ...node, standIns: [owner.id] }))
