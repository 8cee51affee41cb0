/** The departments, and the rules that other subsystems ask: who heads one, and what stands above it. */
import { DEMO_DEPTS, isBelow } from '../../../api/org/departments'
import type { Reply } from '../../../api/contract'
import type { ServerDept } from '../../../api/org/people'
import type { Who } from '../../../api/org/who'
import { dotted } from '../../kit/page'
import { firstRows, onReload, refill } from '../../shell/storage/lists'
import { apiGet, settled } from '../../shell/requests/rest'
import { workingEmployees } from '../people/employees'

export interface Dept {
  /** On the back end; missing on a device without a company. */
  id?: number
  n: string
  /** Posts. */
  p: string[]
  /** The names of its heads, and who they are. The first is the head, the others are deputies. */
  head?: string[]
  heads?: Who[]
  /** The name that the department above it has today. */
  parent?: string | null
  wages?: ServerDept['wages']
}

/** In the order in which they were added. Refilled in place, never replaced. */
export const DEPTS: Dept[] = []

function firstDepts() {
  const demo = () =>
    DEMO_DEPTS.map(([n, parent, head, ...p]) => ({ n, p, head: head ? [head] : [], parent: parent || null }))
  refill(DEPTS, firstRows<Dept>({ demo }))
}
firstDepts()
onReload(firstDepts)

/** "印刷车间 · 机长", or only the department of somebody without a post. */
export const placeOf = ({ dept, pos }: { dept: string; pos: string }) => dotted(dept, pos)

export async function loadDepts() {
  const reply = await settled(apiGet('/dept/list'))
  takeDepts(reply)
  return reply
}

/** Every change answers the departments as they now stand. */
export function takeDepts(reply: Reply<ServerDept[]>) {
  if (!reply.ok) return
  const names = new Map(reply.data.map(({ id, name }) => [id, name]))
  refill(
    DEPTS,
    reply.data.map(({ id, name, posts, heads, parent, wages }) => ({
      id,
      n: name,
      p: posts,
      head: heads.map((head) => head.name),
      heads,
      parent: names.get(parent) ?? null,
      wages,
    })),
  )
}

/** The heads that the department names, else those whose own record marks them as its head. */
export function deptHeadsOf(dept: string): string[] {
  const { head = [] } = DEPTS.find((each) => each.n === dept) ?? {}
  if (head.length) return head
  return workingEmployees()
    .filter((employee) => employee.dept === dept && employee.isHead)
    .map((employee) => employee.name)
}

/** How many departments stand above it. */
export function deptLevel({ parent }: Dept): number {
  const parentOf = new Map(DEPTS.map((dept) => [dept.n, dept.parent]))
  let steps = 0
  for (let above = parent; above && steps < 50; steps++) above = parentOf.get(above)
  return steps
}

export function isDescendant(name: string, ancestor: string): boolean {
  const placed = DEPTS.map((dept) => ({ id: dept.n, parent: dept.parent ?? '' }))
  return isBelow(placed, name, ancestor)
}

export const TOP = '（无上级 / 顶级）'

/** The departments that can stand above this one. */
export function possibleParents({ n }: Dept): string[] {
  return DEPTS.map((dept) => dept.n).filter((name) => name !== n && !isDescendant(name, n))
}
