/** Whom an approver may name as the people of the following node. */
import { isBelow, type Placed } from '../org/departments'
import type { FlowNode, NextScope } from './model'
import type { Who } from '../org/who'

export interface Candidate extends Who {
  dept: string
  deptId: number
  pos: string
}

export const SCOPE_NAMES: Record<NextScope, string> = {
  all: '全部人员',
  dept: '仅本部门',
  sub: '本部门及下级部门',
  list: '仅指定人员',
  role_admin: '仅管理层',
  role_manager: '仅中层及以上',
}

/** `dept` is the id of the document's department. When nobody works there, everyone may be named. */
export function nextCandidates(
  people: readonly Candidate[],
  { nextScope = 'all', nextUsers = [] }: Pick<FlowNode, 'nextScope' | 'nextUsers'>,
  dept: number,
  depts: readonly Placed<number>[],
) {
  const isIn: Record<NextScope, (person: Candidate) => boolean> = {
    all: () => true,
    dept: (person) => person.deptId === dept,
    sub: (person) => person.deptId === dept || isBelow(depts, person.deptId, dept),
    list: (person) => nextUsers.some(({ id }) => id === person.id),
    role_admin: ({ pos }) => /主管|厂长|经理/.test(pos),
    role_manager: ({ pos }) => /主管|厂长|经理|机长|会计/.test(pos),
  }
  const found = people.filter(isIn[nextScope])
  return (nextScope === 'dept' || nextScope === 'sub') && !(dept && found.length) ? [...people] : found
}
