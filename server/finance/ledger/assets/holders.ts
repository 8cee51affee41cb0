/** Who has an asset: a department and a keeper, typed or chosen by name, and known by their ids from then on. */
import type { AssetRecord } from '../../../../api/finance/ledger/assets'
import { toldApart } from '../../../../api/namesakes'
import { isWorking } from '../../../../api/org/employee-rules'
import { type Who, whoIs } from '../../../../api/org/who'
import type { InCompany } from '../../../base/lists'
import { departmentNames } from '../../../org/department-ids'
import { employeesOf } from '../../../org/employees'
import { theOneCalled } from '../../../org/typed-names'

type Holders = Pick<AssetRecord, 'use_dept' | 'deptId' | 'keeper' | 'keeperIs'>

export async function holdersOf(reading: InCompany) {
  const depts = await departmentNames(reading)
  const employees = (await employeesOf(reading.sql, reading.session.company)).filter(isWorking)
  const people = toldApart(
    employees,
    ({ name }) => name,
    ({ dept, no }) => `${dept} ${no}`,
  )
  const keyOf = ({ id, emp }: Pick<Who, 'id' | 'emp'>) => id || emp
  const names = new Map([...people].map(([employee, name]) => [keyOf(whoIs(employee)), name]))

  return {
    depts: [...depts.values()],
    people: [...people.values()],
    /** The record with the names that its holders have today. */
    shown<Asset extends Holders>(asset: Asset): Asset {
      const { deptId = 0, use_dept, keeperIs, keeper } = asset
      const keeperNow = (keeperIs && names.get(keyOf(keeperIs))) ?? keeper
      return { ...asset, use_dept: depts.get(deptId) ?? use_dept, keeper: keeperNow }
    },
    department(use_dept: string) {
      const [deptId] = [...depts].find(([, name]) => name === use_dept) ?? []
      return { use_dept, deptId }
    },
    /** Of two colleagues with the typed name, the user is asked to choose. */
    keeper(typed: string) {
      const chosen = [...people].find(([, name]) => name === typed)?.[0]
      const who = chosen ? whoIs(chosen) : theOneCalled(employees.map(whoIs), typed)
      return { keeper: who?.name ?? typed, keeperIs: who && { id: who.id, emp: who.emp } }
    },
  }
}
