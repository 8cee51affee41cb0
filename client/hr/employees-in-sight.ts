/** What several of this subsystem's screens are made of. */
import { apiPost } from '../shell/requests/rest'
import { saved } from '../shell/requests/service'
import { type Status, stateOf } from '../../api/approval/documents/record'
import type { Reply } from '../../api/contract'
import type { Cell } from '../../api/csv'
import { FIELD_PUNCH_STATES, type FieldPunchState } from '../../api/hr/states'
import { contractOf, contractState, inScope, type Scope } from '../../api/org/employee-rules'
import { html, decision, callout, type View } from '../kit/page'
import { tag } from '../kit/records'
import { saveCsv } from '../kit/files'
import { field } from '../kit/form'
import { workingEmployees, type Employee, EMPLOYEES, syncEmployees } from '../org/people/employees'
import { DEPTS, isDescendant } from '../org/departments/departments'
import { myRecord } from '../org/people/myself'
import { myUser, holder, may } from '../shell/session/user'
import { backTo } from '../shell/routing/routing'
import './hr.css'

export const backToHr = () => backTo('返回智能人事', 'vHr')

/** As the back end reckons it. Here it only decides what is drawn. */
export function myScope(): Scope {
  const { no = '', deptId = 0, dept = '', isHead } = myRecord()
  const keepsRecords = may('hr.view')
  return {
    no,
    all: may({ role: 'admin', module: 'hr' }),
    dept: keepsRecords ? deptId : undefined,
    below: keepsRecords && isHead ? DEPTS.flatMap(({ id = 0, n }) => (isDescendant(n, dept) ? id : [])) : [],
  }
}

export function employeesInSight() {
  const scope = myScope()
  return EMPLOYEES.filter((employee) => inScope(scope, employee))
}

/** For `ready`: the records as they stand now, with every member among them. */
export async function freshEmployees(): Promise<Reply<null>> {
  await syncEmployees({ afresh: true })
  return { ok: true, data: null }
}

export function employeeField(text: (employee: Employee) => string, first?: string) {
  const people = workingEmployees().map((employee) => [employee.no, text(employee)] as const)
  return field.select('选择员工', people, { value: first ?? people[0]?.[0], required: true })
}

export const distinct = <T>(values: readonly T[]) => [...new Set(values)]
export function figure(label: View, value: View, ...below: View[]) {
  return html`<div class="hr-figure">${label}<b>${value}</b>${below}</div>`
}

export const stateTag = (st: Status | FieldPunchState) =>
  tag(
    st,
    st in FIELD_PUNCH_STATES ? FIELD_PUNCH_STATES[st as FieldPunchState].tone : stateOf(st as Status).colour,
  )
export function contractTag(employee: Employee) {
  const state = contractState(employee)
  return state === '未登记' ? tag(state) : tag(state, contractOf(state).colour)
}

export const waitingAmong = (requests: readonly { st: Status }[]) =>
  requests.filter(({ st }) => stateOf(st).waits).length

export const waitingTag = (count: number, words = '单待审批') => !!count && tag(`${count} ${words}`, 'amber')

/**
 * "通过" and "驳回" under a request that waits, and how the decision is told. Whom the flow asks about their own does it in the approval
 * centre.
 */
export function verdictButtons(
  {
    st,
    emp,
    byId,
    ...request
  }: { st: Status; emp?: string; byId?: number } & ({ no: string } | { id: string }),
  road: `/hr/${'leave' | 'ot' | 'transfer'}/decide` | '/att/fix/decide',
  told: (st: Status) => string,
) {
  const isOwn = (emp !== undefined && emp === myRecord().no) || (byId !== undefined && byId === myUser().id)
  if (!stateOf(st).waits || !may('hr.edit') || (isOwn && !holder().owner)) return undefined
  const no = 'no' in request ? request.no : request.id
  const decide = (ok: boolean) =>
    saved(apiPost(road, { no, ok }), { alert: true, done: ({ st }) => told(st) })
  return decision(['驳回', () => decide(false)], ['通过', () => decide(true)], 'small')
}

/** Whether the user may put a passed request right: one of their own people's, but not their own. */
export function mayCorrect({ emp, dept, st }: { emp: string; dept: string; st: Status }) {
  const me = myRecord()
  const leads = myScope().all || dept === me.dept || isDescendant(dept, me.dept ?? '')
  return stateOf(st).passed === true && may('hr.edit') && (emp === me.no ? may('owner') : leads)
}

/** How a decision on a request is told. Its flow may have a further level. */
export const outcome = (what: string, st: Status) =>
  `${what} ${stateOf(st).waits ? '本级已通过，等待下一级审批' : st}`

/** The form of all of this subsystem's files but the pay sheet. */
export const saveTable = (name: string, lines: Cell[][]) =>
  saveCsv(name, lines, { quotes: 'needed', lineEnd: '\n' })

export const scopeNotice = (text: (dept: string) => string) =>
  !myScope().all && callout(`🔒 数据权限：${text(myRecord().dept ?? '')}`, 'amber')
