/** The company's people in forms. */
import type { Reply } from '../../../api/contract'
import { nameFault } from '../../../api/names'
import { toldApart } from '../../../api/namesakes'
import { field } from '../../kit/form'
import { myUser } from '../../shell/session/user'
import { workingEmployees, type Employee, syncEmployees } from './employees'

/** For `ready`, on a screen that offers people: they may not have loaded yet, or somebody may have joined since. */
export async function loadEmployees(): Promise<Reply<null>> {
  await syncEmployees()
  return { ok: true, data: null }
}

/** Whether somebody can be told of a task, and do it on a device of their own. */
export const canBeAsked = ({ userId, barred }: Employee) => userId !== undefined && !barred

/** A name as pickers show it: namesakes with their department and the end of their phone number, else their number. */
export function namesOfEmployees(people: readonly Employee[] = workingEmployees()) {
  const names = toldApart(
    people,
    ({ name }) => name,
    ({ dept }) => dept,
    ({ ph = '', no }) => (ph ? `尾号 ${ph.slice(-4)}` : no),
  )
  return (employee: Employee) => names.get(employee) ?? employee.name
}

/** Somebody's name, as it can be found again everywhere. */
export const nameField = (label: string, options: Partial<Parameters<typeof field.text>[1]> = {}) =>
  field.text(label, { required: `请填写${label}`, max: 50, ...options, check: (name) => nameFault(name) })

/** Who did something, by name, among the employees who haven't left. The user is chosen at first. */
export function handlerField(label: string) {
  const people = workingEmployees()
  const chosen = people.find(({ userId }) => userId === myUser().id) ?? people[0]
  return field.select(label, [...new Set(people.map(({ name }) => name))], {
    value: chosen?.name,
    required: true,
  })
}
