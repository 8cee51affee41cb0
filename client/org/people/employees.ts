/** The company's people: the one list that every picker, chart and document works with. */
import type { Reply } from '../../../api/contract'
import type { Employee } from '../../../api/org/people'
import { ymd } from '../../kit/dates'
import { say } from '../../kit/dialogs'
import { companyKey, device, onUnlock } from '../../shell/storage/device'
import { firstRows, isDemoCo, onReload, refill } from '../../shell/storage/lists'
import { apiGet, apiPost, lyToken, settled } from '../../shell/rest'
import { show } from '../../shell/routing'
import { state } from '../../shell/state'
import { demoEmployees } from './demo-employees'

export type { Employee }

/** Refilled in place, never replaced. The row of a member has a `userId`, which is what pickers send. */
export const EMPLOYEES: Employee[] = []

export let _empsLoaded = false
/** The rows came from the back end, which has said whose each one is. */
let areLinked = false
/** The saves sent so far. */
let saving: Promise<unknown> = Promise.resolve()

function firstEmployees() {
  const people = firstRows({ demo: demoEmployees }, { asWritten: true })
  for (const member of joinedMembers())
    if (!people.some(({ name, userId }) => !userId && name === member.name)) people.push(member)
  refill(EMPLOYEES, people)
  restoreAvatars()
  _empsLoaded = areLinked = false
}
firstEmployees()
onReload(firstEmployees)
onUnlock(restoreAvatars)

/** Members without a record, as this device has numbered them. */
function joinedMembers() {
  return device.read<Employee[]>(companyKey('ly_emp_sync'), [])
}

function restoreAvatars() {
  for (const { no, avatar } of device.read<Pick<Employee, 'no' | 'avatar'>[]>(companyKey('ly_emps_v1'), [])) {
    const employee = avatar && EMPLOYEES.find((each) => each.no === no)
    if (employee) employee.avatar = avatar
  }
}

/** Everyone who hasn't left. */
export function activeEmps() {
  return EMPLOYEES.filter((employee) => employee.st !== '离职')
}

/** Loads the records from the back end. The demonstration company's first load stores its people there. */
export async function empsReload(done?: () => void): Promise<void> {
  await saving
  const before = saving
  const reply = await settled(apiGet('/hr/emps'))
  // What was saved meanwhile may be missing in this reply.
  if (reply.ok && saving !== before) return empsReload(done)
  if (reply.ok && Array.isArray(reply.data)) {
    areLinked = reply.data.length > 0 || !isDemoCo()
    if (areLinked) refill(EMPLOYEES, reply.data)
    else if (EMPLOYEES.length) void settled(apiPost('/hr/emp/bulk', { items: EMPLOYEES }))
  }
  _empsLoaded = true
  done?.()
}

export async function bootEmps() {
  if (!_empsLoaded && lyToken()) await empsReload()
}

/** Saves one record that was changed on the page; the change stays there either way. */
export async function empSaveApi(employee: Employee, done?: (saved: boolean) => void) {
  const sent = settled(apiPost('/hr/emp/save', { ...employee }))
  saving = saving.then(() => sent)
  const reply = await sent
  if (reply.ok && !employee.id) employee.id = reply.data?.id
  if (reply.ok && reply.data?.userId) employee.userId = reply.data.userId
  if (!reply.ok) await sayNotSaved(reply)
  done?.(reply.ok)
}

export function sayNotSaved({ offline, msg }: Extract<Reply, { ok: false }>) {
  return say(offline ? '网络错误，请稍后重试' : `保存失败：${msg || '未知错误'}`)
}

/** Changes some fields of a record, on the page only once they are saved; what a colleague changed elsewhere stays. */
export async function changeEmployee(employee: Employee, change: Partial<Employee>) {
  const { no, name, dept, pos } = employee
  const isNew = joinedMembers().some((member) => member.no === no && member.name === name)
  let isSaved = false
  await empSaveApi(
    { ...(isNew ? employee : { no, name, dept, pos }), ...change },
    (saved) => (isSaved = saved),
  )
  if (isSaved) Object.assign(employee, change)
  return isSaved
}

export function openEmployee(no: string) {
  state.emp = no
  return show('openEmp')
}

/**
 * Adds the members of the company who have no record yet. The records come first: a member who has one isn't added,
 * and nobody gets a number that a colleague holds.
 */
export async function syncEmployees() {
  if (!lyToken()) return
  const [reply] = await Promise.all([settled(apiGet('/company/employees')), bootEmps()])
  if (!reply.ok || !reply.data?.length) return
  const joined = joinedMembers()
  const before = JSON.stringify(joined)
  for (const { id: userId, name, dept_name, role, phone } of reply.data) {
    if (EMPLOYEES.some((employee) => employee.userId === userId)) continue
    const isNamed = (row: Employee) => !row.userId && row.name === name
    // The demonstration's rows aren't linked until the back end has stored them; meanwhile the name has to do.
    const unlinked = areLinked ? undefined : EMPLOYEES.find(isNamed)
    if (unlinked) {
      unlinked.userId = userId
      continue
    }
    let member = joined.find((each) => each.userId === userId) ?? joined.find(isNamed)
    if (!member) {
      member = {
        no: '',
        name,
        dept: dept_name || '未分组',
        pos: role === 'admin' ? '管理员' : '员工',
        tags: ['扫码加入'],
        join: ymd(),
        ph: phone || '',
        id: '',
        cno: '',
        cs: '',
        ce: '',
        cst: '',
        emg: '',
        salary: 0,
      }
      joined.push(member)
    }
    Object.assign(member, { userId, name })
    if (!member.no || EMPLOYEES.some(({ no }) => no === member.no)) member.no = nextNumber()
    EMPLOYEES.push(member)
  }
  if (JSON.stringify(joined) !== before) device.write(companyKey('ly_emp_sync'), joined)
}

/** "E" and one more than the highest number in use. */
export function nextNumber() {
  const highest = Math.max(0, ...EMPLOYEES.map(({ no }) => Number.parseInt(no.slice(1), 10) || 0))
  return `E${String(highest + 1).padStart(3, '0')}`
}

/** The number to dial: the employee's own. Only the demonstration people's masked ones are made up. */
export function telOf(employee: Pick<Employee, 'no' | 'ph'>) {
  return employee.ph?.includes('*') ? fullTel(employee) : (employee.ph ?? '')
}

/** The dialling number of a demonstration person, made from the employee number. */
export function fullTel({ no }: Pick<Employee, 'no'>) {
  const n = Number.parseInt(no.slice(1), 10) || 1
  return `1${3 + (n % 7)}9${String(20_000_000 + 731 * n).slice(0, 8)}`
}
