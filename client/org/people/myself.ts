/** Who the signed-in user is, in the company's records and on this device. */
import { myUser, state } from '../../shell/session/user'
import { type Employee, EMPLOYEES } from './employees'

/** What the user signs in with: it marks what is theirs on a device that several people use. */
export function signInName() {
  return state.auth?.u || state.auth?.n || state.user
}

/** The user's employee record; empty when there is none. */
export function myRecord(): Partial<Employee> {
  const { id } = myUser()
  const record = id ? EMPLOYEES.find(({ userId }) => userId === id) : undefined
  // The demonstration's rows have no user ids until the members have been loaded.
  return record ?? EMPLOYEES.find(({ name, userId }) => !userId && name !== '' && name === state.user) ?? {}
}
