/** Whom a request is about, and the checks that all of this subsystem's requests share. */
import type { Personal } from '../../api/hr/requests'
import { inScope, isWorking, type Scope } from '../../api/org/employee-rules'
import type { Employee } from '../../api/org/people'
import { thisMonth } from '../../api/times'
import type { Caller } from '../base/caller'
import { refuse } from '../base/endpoints'
import type { Acting, List } from '../base/lists'
import { employeesOf, enrolMembers, ownRecord, scopeOf } from '../org/employees'

export const READ = { module: 'hr' } as const
export const EDIT = { module: 'hr', edit: true } as const

/** For a list in which workers see their own rows, and whoever keeps personnel records sees all. */
export const PERSONAL = {
  read: 'member',
  sight: scopeOf,
  visible: ({ emp }: Personal, _: Caller, scope: Scope) => scope.dept !== undefined || emp === scope.no,
  of: ({ emp }: Personal) => emp,
} as const

export const personOf = ({ no, name, dept }: Employee): Personal => ({ emp: no, name, dept })

/** The caller's record, for something that only an employee can do. A new member gets theirs here. */
export async function myself(change: Acting) {
  const me = (await ownRecord(change)) ?? (await enrolMembers(change), await ownRecord(change))
  return me && isWorking(me) ? me : refuse('你已办理离职，无法进行此操作；如已复工，请联系管理层办理复职')
}

/** What the caller has in one of these lists, newest first. */
export async function ownRows<Row>(reading: Acting, rows: List<Row>) {
  const me = await ownRecord(reading)
  return me ? (await rows.all(reading, { of: me.no })).toReversed() : []
}

/** The people whose records the caller keeps, without those who have left. */
export async function workingInScope(reading: Acting) {
  const scope = await scopeOf(reading)
  return (await employeesOf(reading.sql, reading.session.company)).filter(
    (each) => isWorking(each) && inScope(scope, each),
  )
}

/** Answers whose pay and score the caller may decide about. Nobody but the owner does that with their own. */
export async function mayTouch(reading: Acting) {
  const me = reading.session.owner ? undefined : await ownRecord(reading)
  return ({ no }: Pick<Employee, 'no'>) => no !== me?.no
}

export function checkedMonth(month = thisMonth()) {
  return /^20\d\d-(0[1-9]|1[0-2])$/.test(month) ? month : refuse('月份格式不正确')
}
