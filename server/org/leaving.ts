/** When somebody leaves: their record, their account, and what depended on them. */
import { type LeavingApi, StateChange } from '../../api/org/leaving'
import { type Endpoints, refuse } from '../base/endpoints'
import { inScope } from '../../api/org/employee-rules'
import type { Employee } from '../../api/org/people'
import type { Acting } from '../base/lists'
import { isSwitchedOn, switchAccount } from './accounts/accounts'
import { changeState, employeeByNo, employeeOf, scopeOf } from './employees'
import { dutiesOf, handOver } from './duties'
import { guarded } from './accounts/standing'

const right = { module: 'hr', edit: true } as const

export const leaving: Endpoints<LeavingApi> = {
  'GET /hr/emp/duties': {
    right,
    async run(reading, { no, user }) {
      // The employee number wins where both are given. With neither, the search is for user 0.
      const person = await (no ? employeeByNo(reading, no) : employeeOf(reading, Number(user ?? 0)))
      // Nobody found is no error: the answer then has an empty list and no `no`, `st` or
      // `hasAccount`.
      if (!person) return { duties: [] }
      await mustKeep(reading, person)
      const duties = await dutiesOf(reading, person)
      const hasAccount = await isSwitchedOn(reading, person.userId)
      return { no: person.no, st: person.st ?? '在职', hasAccount, duties }
    },
  },

  'POST /hr/emp/state': {
    right,
    body: StateChange,
    async run(change, { no, st, day, account, to }) {
      const record = (await employeeByNo(change, no)) ?? refuse('员工不存在')
      await mustKeep(change, record)
      await guarded(change, async () => {
        // Duties pass on before the account and the record change, and only when somebody leaves.
        // `to` is ignored for other states.
        if (to && st === '离职') await handOver(change, record, to)
        // A record without a user has no account to switch. Only `在职` turns it on; other states
        // turn it off.
        if (account && record.userId)
          await switchAccount(change, record.userId, st === '在职' ? '启用' : '禁用')
        await changeState(change, record, st, day)
      })
    },
  },
}

/**
 * Both endpoints call this before they tell or change anything, since holding the right for `hr`
 * doesn't yet cover people of other departments.
 */
async function mustKeep(reading: Acting, person: Employee) {
  if (!inScope(await scopeOf(reading), person)) refuse('只能修改本部门员工的档案')
}
