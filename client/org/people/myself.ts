/** Who the signed-in user is, in the company's records and on this device. */
import { state } from '../../shell/state'
import { type Employee, EMPLOYEES } from './employees'

/** What the user signs in with: it marks what is theirs on a device that several people use. */
export function curUid() {
  return state.auth?.u || state.auth?.n || state.user
}

/** The user's employee record; empty when there is none. */
export function myEmp(): Partial<Employee> {
  return EMPLOYEES.find(({ name }) => name !== '' && name === state.user) ?? {}
}
