/** What makes a design sound. The designers mark faults with these rules, and the back end refuses by them. */
import {
  type ApproverType,
  type Condition,
  type Field,
  type Flow,
  type FlowNode,
  type FormField,
  FTYPES,
  type Group,
  type Step,
  type Template,
} from '../model'
import { conditionsOf, isMeasured, isOfFiler, missingOption, namedBy, needsFigure } from '../conditions'
import { flowOf, headOf, isConditional, namesOf, otherwiseOf, stopsAt, treeOf } from '../flows'
import { choicesOf, EMPTY, isChoice } from '../templates'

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

/** The node passes or rejects every document by itself, and so needs nobody. */
export const decidesItself = (node: FlowNode) => stopsAt(node) && (node.approveType ?? 'manual') !== 'manual'

type Form = readonly FormField[]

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

/** The condition groups that a document may fit in none of its columns. */
export function openGroups(nodes: readonly FlowNode[]): Group[] {
  const groupsIn = (steps: readonly Step[]): Group[] =>
    steps.flatMap((step) =>
      typeof step === 'number' ? [] : [step, ...step.columns.flatMap((column) => groupsIn(column))],
    )
  return groupsIn(treeOf(nodes)).filter(
    (group) =>
      !group.parallel &&
      !otherwiseOf(nodes, group) &&
      group.columns.every((column) => isConditional(headOf(nodes, column))),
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

/** Each of these conditions could never be decided, or would never hold and pass the node's approvers by. */
function conditionFault(condition: Condition, fields?: Form) {
  const { field, val } = condition
  const formField = fields?.find(({ l }) => l === field)
  if (fields && !isOfFiler(condition) && !formField) return `条件里的字段「${field}」不在表单中`
  const wanted = String(val).trim()
  if (!wanted) return `条件「${field}」还没有填写值`
  if (!needsFigure(condition))
    return formField && wanted !== EMPTY ? valueFault(condition, formField) : undefined
  if (Number.isNaN(Number(val))) return figureFault(condition)
  if (formField && isChoice(formField) && !isMeasured(formField))
    return `「${field}」的选项不是数字或单位不同，不能比较大小`
  if (isOfFiler(condition) || (formField && !MAY_HOLD_FIGURE.includes(formField.t)))
    return `「${field}」不是数字，不能比较大小`
  return undefined
}

const figureFault = ({ field, op, val }: Condition) =>
  `条件「${field} ${op} ${val}」只能和数字比较，请不要带单位或逗号`

/** A value that nobody can enter into the field. */
function valueFault(condition: Condition, formField: FormField) {
  const { l: field, t: type } = formField
  const isWithin = condition.op === '包含'
  if (type === '说明文字') return `「${field}」只是说明文字，不能作为条件`
  if (isChoice(formField)) {
    if (type === '多选' && choicesOf(formField).some((option) => option.includes('、')))
      return `「${field}」的选项里有「、」，不能作为条件`
    const missing = missingOption(condition, formField)
    return missing === undefined ? undefined : `「${field}」没有选项「${missing}」`
  }
  if (type === '数字' || type === '金额') {
    const isGrouped = /\d[,，]\d{3}(?!\d)/.test(String(condition.val))
    return isGrouped || namedBy(condition).some((each) => Number.isNaN(Number(each)))
      ? figureFault(condition)
      : undefined
  }
  if (type === '日期' || type === '日期区间') {
    const isDay = (text: string) => (isWithin ? /^[\d-]+$/ : /^\d{4}-\d\d-\d\d$/).test(text)
    if (!namedBy(condition).every(isDay)) return `「${field}」只能和「2026-03-05」这样的日期比较`
  }
  return !isWithin && ['日期区间', '明细', '位置'].includes(type)
    ? `「${field}」只能用「包含」比较`
    : undefined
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
