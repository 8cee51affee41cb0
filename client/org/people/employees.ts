/** The company's people: the one list that every picker, chart and document works with. */
import { isWorking } from '../../../api/org/employee-rules'
import type { Reply } from '../../../api/contract'
import { demoEmployees } from '../../../api/org/demo-employees'
import type { Edit } from '../../../api/edits'
import type { Employee, EmployeeFields } from '../../../api/org/people'
import { say } from '../../kit/dialogs'
import { firstRows, isDemoCompany, onReload, refill } from '../../shell/storage/lists'
import { apiGet, apiPost, sessionToken, settled } from '../../shell/requests/rest'

export type { Employee }

/** Refilled in place, never replaced. The row of a member has a `userId`, which is what pickers send. */
export const EMPLOYEES: Employee[] = []

let isLoaded = false
/** The session's start and the first screen ask for the same at once: the two share these. */
let firstRecords: Promise<Reply> | undefined
let firstSync: Promise<void> | undefined
/** The saves sent so far. */
let saving: Promise<unknown> = Promise.resolve()

function firstEmployees() {
  refill(EMPLOYEES, firstRows({ demo: demoEmployees }))
  isLoaded = false
  firstRecords = firstSync = undefined
}
firstEmployees()
onReload(firstEmployees)

/** Everyone who hasn't left. */
export function workingEmployees() {
  return EMPLOYEES.filter(isWorking)
}

/** What somebody in a record is called today. Who isn't among the employees keeps the name that stands there. */
export function calledToday(userId = 0, name = '') {
  return (userId && EMPLOYEES.find((employee) => employee.userId === userId)?.name) || name
}

/** Loads the records from the back end. The demonstration's people stay until the back end has stored them. */
export function reloadEmployees(): Promise<Reply> {
  return isLoaded ? load() : (firstRecords ??= load())
}

async function load(): Promise<Reply> {
  await saving
  const before = saving
  const reply = await settled(apiGet('/hr/emps'))
  // What was saved meanwhile may be missing in this reply.
  if (reply.ok && saving !== before) return load()
  if (reply.ok && Array.isArray(reply.data) && (reply.data.length || !isDemoCompany()))
    refill(EMPLOYEES, reply.data)
  isLoaded = true
  return reply
}

export async function firstLoad() {
  if (!isLoaded && sessionToken()) await reloadEmployees()
}

export function sayNotSaved({ offline, msg }: Extract<Reply, { ok: false }>) {
  // Without an answer, the message says that it may have been saved.
  return say((offline && msg) || `保存失败：${msg || '未知错误'}`)
}

/** Changes some fields of a record, on the page only once they are saved; what a colleague changed elsewhere stays. */
export async function changeEmployee(employee: Employee, edit: Edit<EmployeeFields> & { from?: string }) {
  const sent = settled(apiPost('/hr/emp/save', { no: employee.no, ...edit }))
  saving = saving.then(() => sent)
  const reply = await sent
  if (!reply.ok) await sayNotSaved(reply)
  else {
    const { userId = employee.userId, dept = employee.dept } = reply.data ?? {}
    Object.assign(employee, edit.now, { userId, dept })
  }
  return reply.ok
}

/**
 * Makes sure that every member is in the list: the back end gives those who have no record yet one. With `afresh`, the
 * records that are loaded are brought up to date too.
 */
export function syncEmployees({ afresh = false } = {}): Promise<void> {
  return isLoaded ? sync(afresh) : (firstSync ??= sync(afresh))
}

async function sync(afresh: boolean) {
  if (!sessionToken()) return
  const records = afresh ? reloadEmployees() : firstLoad()
  const [reply] = await Promise.all([settled(apiGet('/company/employees')), records])
  const enrolled = new Set(EMPLOYEES.map(({ userId }) => userId))
  if (!reply.ok || !reply.data?.some(({ id }) => !enrolled.has(id))) return
  if ((await settled(apiPost('/hr/emp/enrol'))).ok) await reloadEmployees()
}

/** The number to dial: the employee's own. Only the demonstration people's masked ones are made up. */
export function telOf(employee: Pick<Employee, 'no' | 'ph'>) {
  return employee.ph?.includes('*') ? fullTel(employee) : (employee.ph ?? '')
}

/** The dialling number of a demonstration person, made from the employee number. */
function fullTel({ no }: Pick<Employee, 'no'>) {
  const n = Number.parseInt(no.slice(1), 10) || 1
  return `1${3 + (n % 7)}9${String(20_000_000 + 731 * n).slice(0, 8)}`
}
