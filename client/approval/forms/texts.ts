/** How the designers and the chart word a node. */
import type { Condition, FlowNode } from '../../../api/approval/model'
import { condsText, partsOf } from '../../../api/approval/conditions'
import { stopsAt } from '../../../api/approval/flows'
import { APPROVER_TYPES, decidesItself } from '../../../api/approval/forms/rules'
import { isEmployee, type Who } from '../../../api/org/who'
import { isWorking } from '../../../api/org/employee-rules'
import { EMPLOYEES } from '../../org/people/employees'

const employeeOf = (who: Who) => EMPLOYEES.find((each) => isEmployee(who, each))
const hasLeft = (who: Who) => {
  const employee = employeeOf(who)
  return employee !== undefined && !isWorking(employee)
}

const nameToday = (who: Who) => `${employeeOf(who)?.name ?? who.name}${hasLeft(who) ? '（已离职）' : ''}`

export const namesToday = (people: readonly Who[]) => people.map(nameToday).join('、')

/** "请假天数 > 3 且 提交部门 = 生产部", with the names of today. */
export function conditionsToday(conds: readonly Condition[] = [], logic: FlowNode['logic']) {
  return condsText(
    conds.map((each) => ({ ...each, val: valueToday(each) })),
    logic,
  )
}

function valueToday({ val, people = [], depts = [] }: Condition) {
  const deptToday = (id: number) => EMPLOYEES.find(({ deptId }) => deptId === id)?.dept
  const names = new Map([
    ...people.map((who) => [who.name, nameToday(who)] as const),
    ...depts.map(({ id, name }) => [name, deptToday(id) ?? name] as const),
  ])
  if (!names.size) return val
  return partsOf(String(val))
    .map((part) => names.get(part) ?? part)
    .join('、')
}

/** Whom the node asks; empty while nobody is chosen. */
export function approverText(node: FlowNode) {
  const { atype = 'member', approveType, users } = node
  if (decidesItself(node)) return approveType === 'autoPass' ? '自动通过' : '自动拒绝'
  if (atype === 'member') return namesToday(users)
  if (atype === 'role' && node.posts?.length) return `角色：${node.posts.join('、')}`
  return atype === 'deptHead' ? '发起人部门主管' : APPROVER_TYPES[atype]
}

/** What happens at this node beyond what its people show; empty when there is nothing to warn of. */
export function standInText(node: FlowNode) {
  const { atype = 'member', users, emptyAction } = node
  if (!stopsAt(node) || decidesItself(node) || atype === 'self' || atype === 'pick') return ''
  if (atype === 'connector') return '没有连接器，由主管理员代审'
  if (node.standIns?.length) return '还没有指定审批人，暂由主管理员代审'
  if (atype !== 'member') return `找不到审批人时${emptyAction === 'auto' ? '自动通过' : '转交管理员'}`
  if (users.some(hasLeft)) return '离职的审批人由主管理员代审，请改选在职同事'
  const outsiders = namesToday(users.filter(({ id }) => !id))
  return outsiders && `${outsiders} 开通账号前由主管理员代审`
}

/** "当 请假天数 > 3 → 进入本节点"; empty without a condition. */
export function conditionText({ conds, logic, action = 'enter', elseAction }: FlowNode) {
  if (!conds?.length) return ''
  const then = { enter: '进入本节点', approve: '直接通过', reject: '直接驳回' }[action]
  return `当 ${conditionsToday(conds, logic)} → ${then}${elseAction === 'reject' ? '；否则 直接驳回' : ''}`
}

/** Whether a met condition only enters the node and an unmet one only skips it, as the classic designer has it. */
export const onlyEnters = ({ action = 'enter', elseAction = 'skip' }: FlowNode) =>
  action === 'enter' && elseAction === 'skip'

/** "（且）：金额 > 5000 且 提交部门 = 生产部" */
export const joinedText = (conds: FlowNode['conds'], logic: FlowNode['logic']) =>
  `（${logic === 'or' ? '或' : '且'}）：${conditionsToday(conds, logic)}`

/** Where the node stands apart from the main line: "条件2 › 并行 1". */
export function laneText({ lanes = [], parallel }: FlowNode) {
  if (!lanes.length) return parallel ? '与上一节点并行' : ''
  return lanes.map((lane) => (lane.parallel ? `并行 ${lane.col + 1}` : `条件${lane.col + 1}`)).join(' › ')
}
