import { type Static, Type } from '@sinclair/typebox'
import { OneOf } from '../schemas'
import { EMPLOYEE_STATUSES, type EmployeeState } from './employee-rules'

export const StateChange = Type.Object({
  /** The employee's number. */
  no: Type.String({ minLength: 1, maxLength: 20, title: '工号' }),
  st: OneOf('状态', EMPLOYEE_STATUSES),
  /** The last day of who leaves, or the first of who comes back: today where it is missing. */
  day: Type.Optional(Type.String({ maxLength: 10, title: '日期' })),
  /** Also disables the account, or enables it again. */
  account: Type.Boolean(),
  /** The user id of the colleague who takes over from somebody who leaves. */
  to: Type.Optional(Type.Integer()),
})
export type StateChange = Static<typeof StateChange>

/** What somebody would leave behind. Without a record there is nothing but the account. */
export interface Leaving {
  no?: string
  st?: EmployeeState
  /** Whether the person's account is enabled; missing where the caller may not switch it. */
  hasAccount?: boolean
  /** The first few names of each kind, how many there are, and whether the caller may pass them to a colleague. */
  duties: { what: string; names: string[]; count: number; passes: boolean }[]
}

export interface LeavingApi {
  /** `?no=` names the employee, `?user=` the account. */
  'GET /hr/emp/duties': { data: Leaving }
  'POST /hr/emp/state': { body: StateChange; data: null }
}
