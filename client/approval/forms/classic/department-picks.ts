/** Choosing a whole department, or its heads, with one tap. */
import type { Who } from '../../../../api/approval/flows'
import { say } from '../../../kit/dialogs'
import { deptHeadsOf } from '../../../org/people/departments'
import { activeEmps } from '../../../org/people/employees'
import { captioned, chipRow } from '../controls'
import { activeDepts, whoOf } from '../people'

/** `add` gets the people of the tapped chip, and a remark when the department has no head and its first member stands in. */
export function departmentChips(
  caption: string,
  onlyHead: boolean,
  add: (people: Who[], remark?: string) => unknown,
) {
  function tap(dept: string) {
    const members = activeEmps().filter((employee) => employee.dept === dept)
    const [first] = members
    if (!first) return say(`${dept} 没有人员`)
    if (!onlyHead) return add(members.map(whoOf))
    const named = deptHeadsOf(dept)
    const heads = [
      members.filter(({ name }) => named.includes(name)),
      members.filter(({ isHead, pos }) => isHead || /主管|经理|厂长|主任|组长/.test(pos)),
    ].find((found) => found.length)
    if (heads) return add(heads.map(whoOf))
    return add([whoOf(first)], `${dept}（该部门无主管，已加入负责人）：${first.name}（${first.pos}）`)
  }
  const options = activeDepts().map((dept) => [dept, onlyHead ? `${dept}主管` : dept] as const)
  return captioned(caption, chipRow(caption, options, tap))
}
