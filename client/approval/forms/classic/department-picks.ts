/** Choosing a whole department, or its heads, with one tap. */
import { isEmployee, type Who, whoIs } from '../../../../api/org/who'
import { say } from '../../../kit/dialogs'
import { DEPTS } from '../../../org/departments/departments'
import { workingEmployees } from '../../../org/people/employees'
import { captioned, chipRow } from '../controls'
import { activeDepts } from '../people'

/** `add` gets the people of the tapped chip, and a remark when the department has no head and its first member stands in. */
export function departmentChips(
  caption: string,
  onlyHead: boolean,
  add: (people: Who[], remark?: string) => unknown,
) {
  function tap({ id, name: dept }: { id: number; name: string }) {
    const members = workingEmployees().filter((employee) => employee.deptId === id)
    const [first] = members
    if (!first) return say(`${dept} 没有人员`)
    if (!onlyHead) return add(members.map(whoIs))
    const named = DEPTS.find((each) => each.id === id)?.heads ?? []
    const heads = [
      members.filter((each) => named.some((head) => isEmployee(head, each))),
      members.filter(({ isHead, pos }) => isHead || /主管|经理|厂长|主任|组长/.test(pos)),
    ].find((found) => found.length)
    if (heads) return add(heads.map(whoIs))
    return add([whoIs(first)], `${dept}（该部门无主管，已加入负责人）：${first.name}（${first.pos}）`)
  }
  const options = activeDepts().map((dept) => [dept, onlyHead ? `${dept.name}主管` : dept.name] as const)
  return captioned(caption, chipRow(caption, options, tap))
}
