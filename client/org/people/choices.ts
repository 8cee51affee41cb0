/** The company's people in forms. */
import type { Reply } from '../../../api/contract'
import { field } from '../../kit/form'
import { myUser } from '../../shell/company'
import { activeEmps, syncEmployees } from './employees'

/** For `ready`, on a screen that offers people: they may not have loaded yet, or somebody may have joined since. */
export async function loadEmployees(): Promise<Reply<null>> {
  await syncEmployees()
  return { ok: true, data: null }
}

/** Who did something, by name, among the employees who haven't left. The user is chosen at first. */
export function handlerField(label: string) {
  const people = activeEmps()
  const own = people.find(({ userId }) => userId === myUser().id) ?? people[0]
  return field.select(label, [...new Set(people.map(({ name }) => name))], {
    value: own?.name,
    required: true,
  })
}
