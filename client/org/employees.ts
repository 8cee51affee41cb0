/** The company's people: the one list that every picker, chart and document works with. */
import type { Employee } from '../../api/org'
import { ymd } from '../kit/dates'
import { say } from '../kit/dialogs'
import { myCompany } from '../shell/company'
import { companyKey, device } from '../shell/device'
import { isDemoCo, onReload, refill } from '../shell/lists'
import { apiGet, apiPost, lyToken, settled } from '../shell/rest'
import { DEMO_EMPLOYEES } from './demo-employees'

export type { Employee }

/** Refilled in place, never replaced: whoever holds the list sees the change. */
export const EMPLOYEES: Employee[] = []

export let _empsLoaded = false

function firstEmployees() {
  const people: Employee[] = isDemoCo() || myCompany().id === undefined ? structuredClone(DEMO_EMPLOYEES) : []
  // Members that joined since the records were last kept; they belong to the company in which they were seen.
  for (const member of device.read<Employee[]>(companyKey('ly_emp_sync'), [])) {
    if (!people.some((each) => each.name === member.name)) people.push(member)
  }
  for (const { no, avatar } of device.read<Pick<Employee, 'no' | 'avatar'>[]>(companyKey('ly_emps_v1'), [])) {
    const employee = avatar && people.find((each) => each.no === no)
    if (employee) employee.avatar = avatar
  }
  refill(EMPLOYEES, people)
  _empsLoaded = false
}
firstEmployees()
onReload(firstEmployees)

/** Everyone who hasn't left. */
export function activeEmps() {
  return EMPLOYEES.filter((employee) => employee.st !== '离职')
}

/** Loads the records from the back end. The demonstration company's first load stores its people there. */
export async function empsReload(done?: () => void) {
  const reply = await settled(apiGet('/hr/emps'))
  if (reply.ok && Array.isArray(reply.data)) {
    if (reply.data.length || !isDemoCo()) refill(EMPLOYEES, reply.data)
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
  const reply = await settled(apiPost('/hr/emp/save', { ...employee }))
  if (reply.ok && !employee.id) employee.id = reply.data.id
  if (!reply.ok) await say(reply.offline ? '网络错误，请稍后重试' : `保存失败：${reply.msg || '未知错误'}`)
  done?.(reply.ok)
}

/** Adds the members of the company that no record names yet. */
export async function syncEmployees() {
  if (!lyToken()) return
  const reply = await apiGet('/company/employees')
  if (!reply.ok) return
  const names = new Set(EMPLOYEES.map((employee) => employee.name))
  const added: Employee[] = []
  for (const member of reply.data) {
    if (names.has(member.name)) continue
    names.add(member.name)
    const employee: Employee = {
      no: nextNumber(),
      name: member.name,
      dept: member.dept_name || '未分组',
      pos: member.role === 'admin' ? '管理员' : '员工',
      tags: ['扫码加入'],
      join: ymd(),
      ph: member.phone || '',
      id: '',
      cno: '',
      cs: '',
      ce: '',
      cst: '',
      emg: '',
      salary: 0,
    }
    EMPLOYEES.push(employee)
    added.push(employee)
  }
  if (!added.length) return
  const key = companyKey('ly_emp_sync')
  device.write(key, [...device.read<Employee[]>(key, []), ...added])
}

/** "E" and one more than the highest number in use. */
export function nextNumber() {
  const highest = Math.max(0, ...EMPLOYEES.map(({ no }) => Number.parseInt(no.slice(1), 10) || 0))
  return `E${String(highest + 1).padStart(3, '0')}`
}
