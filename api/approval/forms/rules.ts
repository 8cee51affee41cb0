/** What makes a design sound. The designers mark faults with these rules, and the back end refuses by them. */
import { type Condition, conditionsOf, needsFigure } from '../conditions'
import { type ApproverType, type Flow, type FlowNode, flowOf, namesOf, stopsAt } from '../flows'
import { type Field, FTYPES, type Template } from '../templates'

export const ALL_FIELD_TYPES = [...FTYPES, '订单', '客户', '供应商', '明细'] as const

export const APPROVER_TYPES: Record<ApproverType, string> = {
  member: '指定成员',
  self: '发起人自己',
  pick: '发起人自选',
  role: '角色',
  deptHead: '直属主管',
  deptHead2: '部门主管',
  multiHead: '连续多级主管',
  formDept: '表单内部门控件',
  formPerson: '表单内的联系人',
  connector: '从连接器获取',
}

/** Marks a department among the members of a permission group. */
export const DEPT_MARK = '🏢 '

const FILER_FIELDS = ['提交人', '提交部门', '发起人', '发起人部门', '发起人职务']

/** The node passes or rejects every document by itself, and so needs nobody. */
export const decidesItself = (node: FlowNode) => stopsAt(node) && (node.approveType ?? 'manual') !== 'manual'

type Form = readonly Pick<Field, 'l' | 't'>[]

/**
 * Why documents wouldn't take the way that these nodes show, as a text for the designer. `fields` is missing for a
 * flow without a template, whose documents another subsystem files.
 */
export function flowFault(nodes: readonly FlowNode[], fields?: Form) {
  for (const [at, node] of nodes.entries()) {
    const fault = nodeFault(node, fields) ?? jumpFault(nodes, at)
    if (fault) return `节点「${node.name}」：${fault}`
  }
  return undefined
}

export function nodeFault(node: FlowNode, fields?: Form) {
  return (
    approverFault(node, fields) ??
    conditionsOf(node)
      .map((each) => conditionFault(each, fields))
      .find(Boolean)
  )
}

/** A document jumps when somebody approves it on the main line, and at no other moment. */
function jumpFault(nodes: readonly FlowNode[], at: number) {
  const node = nodes[at]!
  if (!node.branch) return undefined
  if (node.branch.target >= nodes.length) return '分支跳转的目标节点已不存在'
  if (!stopsAt(node) || decidesItself(node)) return '只有人工审批的节点可以分支跳转'
  const isBeside = (at > 0 && node.parallel) || nodes[at + 1]?.parallel
  return node.lanes?.length || isBeside ? '分支或并行里的节点不能再跳转' : undefined
}

function approverFault(node: FlowNode, fields?: Form) {
  const { atype = 'member', users, mode } = node
  const lacks = (type: Field['t']) => fields && !fields.some(({ t }) => t === type)
  if (decidesItself(node)) return undefined
  if (atype === 'member' && !users.length) return '还没有选择人员'
  if (atype === 'member' && mode === '单人' && users.length > 1) return '单人模式只能选 1 人'
  if (atype === 'role' && !node.posts?.length) return '还没有选择角色'
  if (atype === 'formDept' && lacks('部门')) return '表单里没有部门控件'
  if (atype === 'formPerson' && lacks('人员')) return '表单里没有人员控件'
  return undefined
}

const MAY_HOLD_FIGURE: Field['t'][] = ['数字', '金额', '单行文本', '多行文本', '下拉', '单选']

/** Each of these conditions would never hold, and every document would pass the node's approvers by. */
function conditionFault(condition: Condition, fields?: Form) {
  const { field, op, val } = condition
  const type = fields?.find(({ l }) => l === field)?.t
  if (fields && !FILER_FIELDS.includes(field) && !type) return `条件里的字段「${field}」不在表单中`
  if (!String(val).trim()) return `条件「${field}」还没有填写值`
  if (!needsFigure(condition)) return undefined
  if (Number.isNaN(Number(val))) return `条件「${field} ${op} ${val}」只能和数字比较，请不要带单位或逗号`
  if (FILER_FIELDS.includes(field) || (type && !MAY_HOLD_FIGURE.includes(type)))
    return `「${field}」不是数字，不能比较大小`
  return undefined
}

/** The first entry condition of the nodes, with the people whom it brings in. */
export function summaryOf(nodes: readonly FlowNode[]): Flow['cond'] {
  const node = nodes.find(({ conds }) => conds?.length)
  return node ? { ...node.conds![0]!, l2: namesOf(node.users) } : null
}

/**
 * The flow that belongs to this template alone, or bears its very name. Any other flow that serves it by prefix also
 * serves others, whose approvers must stay as they are when this template changes.
 */
export function ownFlowOf<Each extends Pick<Flow, 'type'>>(
  flows: readonly Each[],
  templates: readonly Pick<Template, 'name'>[],
  name: string,
) {
  const flow = flowOf(flows, name)
  const served = templates.filter((template) => flowOf(flows, template.name) === flow)
  return flow?.type === name || (served.length === 1 && served[0]!.name === name) ? flow : undefined
}
