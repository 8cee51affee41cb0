/** When somebody leaves: their record, their account, and what depended on them. */
import type { Employee } from '../../api/org/people'
import { type LeavingApi, StateChange } from '../../api/org/leaving'
import { isEmployee } from '../../api/org/who'
import { type Endpoints, refuse } from '../base/endpoints'
import type { InCompany } from '../base/lists'
import { inScope } from '../../api/org/employee-rules'
import { switchAccount } from './accounts'
import { changeState, employeeByNo, employeesOf, scopeOf } from './employees'
import { departmentsOf } from './departments'

const right = { module: 'hr', edit: true } as const

type Person = Pick<Employee, 'no' | 'userId' | 'name'>
interface Duty {
  what: string
  /** Names what of this kind depends on the person. */
  find(at: InCompany, person: Person): Promise<string[]>
}

const duties: Duty[] = [
  {
    what: '部门主管',
    find: async ({ sql, session }, person) =>
      (await departmentsOf(sql, session.company))
        .filter(({ heads }) => heads.some((head) => isEmployee(head, person)))
        .map(({ name }) => name),
  },
]

/** A subsystem names what depends on people, so that whoever lets somebody go hands it over. */
export function dependOnPeople(what: string, find: Duty['find']) {
  duties.push({ what, find })
}

export const leaving: Endpoints<LeavingApi> = {
  'GET /hr/emp/duties': {
    right,
    async run(reading) {
      const { no, user } = reading.query
      const { sql, session } = reading
      const person = no
        ? await employeeByNo(reading, no)
        : (await employeesOf(sql, session.company)).find(({ userId }) => userId === Number(user))
      if (!person) return { duties: [] }
      const [account] = await sql<{ status: number }>`
        select status from members where company = ${session.company} and user_id = ${person.userId ?? 0}`
      const found = []
      for (const { what, find } of duties) {
        const names = await find(reading, person)
        if (names.length) found.push({ what, names: names.slice(0, 5), count: names.length })
      }
      return { no: person.no, st: person.st ?? '在职', hasAccount: account?.status === 1, duties: found }
    },
  },

  'POST /hr/emp/state': {
    right,
    body: StateChange,
    async run(change) {
      const { no, st, account } = change.body
      const record = (await employeeByNo(change, no)) ?? refuse('员工不存在')
      if (!inScope(await scopeOf(change), record)) refuse('只能修改本部门员工的档案')
      if (account && record.userId)
        await switchAccount(change, record.userId, st === '在职' ? '启用' : '禁用')
      await changeState(change, record, st)
      return null
    },
  },
}
