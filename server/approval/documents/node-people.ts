/** Whom the nodes of a flow mean: people by name, or those whom the filer, their post or the form decides. */
import { isWorking } from '../../../api/org/employee-rules'
import type { Field, FlowNode } from '../../../api/approval/model'
import type { Who } from '../../../api/org/who'
import { refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { departmentsOf } from '../../org/departments'
import { employeesOf } from '../../org/employees'
import { headsOf, type Person, postOf } from '../../org/people'

/** What the nodes' people depend on: the filer's department, and whom the form's fields mean, by label. */
export interface Filing {
  deptId: number
  means: Record<string, Who>
  fields: Pick<Field, 'l' | 't'>[]
}

/** Stands for somebody who would be asked, but can't sign in. */
const NO_ACCOUNT: Who = { id: 0, name: '' }

/** Answers what finds a node's people. `picked` are those whom the filer chose for it. */
export function whomNodesMean(change: Acting, filing: Filing, members: Person[], owner: Who) {
  const { deptId } = filing
  const filer = { id: change.session.user, name: change.session.name }
  const notFiler = (who: Who) => (who.id === filer.id ? NO_ACCOUNT : who)
  /** The heads of the filer's department and of those above it. */
  const superiors = async () => (await headsUpFrom(change, deptId)).filter(({ id }) => id !== filer.id)

  return async (
    { name, atype = 'member', users, posts = [] }: FlowNode,
    picked: number[],
  ): Promise<Who[]> => {
    switch (atype) {
      case 'self':
        return [filer]
      // A filer can't get past a node by choosing nobody, or themselves.
      case 'pick':
        if (picked.includes(filer.id) && filer.id !== owner.id) refuse(`「${name}」不能选自己作为审批人`)
        return picked.length ? picked.map((id) => ({ id, name: '' })) : [NO_ACCOUNT]
      case 'role':
        return holdersOf(change, posts, members)
      // No connector names anybody, and the node mustn't pass as an empty one.
      case 'connector':
        return [NO_ACCOUNT]
      case 'deptHead':
        return (await superiors()).slice(0, 1)
      case 'multiHead':
        return superiors()
      case 'deptHead2':
        return headOf(change, deptId)
      // Who leaves the form's field empty, or enters themselves or their own department there, doesn't get past its node.
      case 'formDept': {
        const dept = firstMeant(filing, '部门')
        return dept ? (await headOf(change, dept.id)).map(notFiler) : [NO_ACCOUNT]
      }
      case 'formPerson':
        return [notFiler(firstMeant(filing, '人员') ?? NO_ACCOUNT)]
      default:
        return users
    }
  }
}

/** Whom the form's first filled field of this type means. */
const firstMeant = ({ fields, means }: Filing, type: Field['t']) =>
  fields.flatMap(({ l, t }) => (t === type && means[l] ? means[l] : []))[0]

async function headsUpFrom(change: Acting, deptId: number) {
  // The people of a department that was taken off the chart are led from above.
  const depts = await change.sql<{ id: number; parent: number }>`
    select id, parent_id as parent from departments where company = ${change.session.company}`
  const parents = new Map(depts.map(({ id, parent }) => [id, parent]))
  const line = new Set([deptId])
  for (const id of line) if (parents.get(id)) line.add(parents.get(id)!)
  const heads: Who[] = []
  for (const id of line) heads.push(...(await headOf(change, id)))
  return heads
}

/** A head who has no account is still a head, for whom the owner stands in. */
async function headOf(change: Acting, dept: number): Promise<Who[]> {
  const [head] = await headsOf(change, dept)
  if (head) return [head]
  const chart = await departmentsOf(change.sql, change.session.company)
  const hasHead =
    chart.find(({ id }) => id === dept)?.heads.length ||
    (await workingRecords(change)).some(({ deptId, isHead }) => deptId === dept && isHead)
  return hasHead ? [NO_ACCOUNT] : []
}

async function holdersOf(change: Acting, posts: string[], members: Person[]): Promise<Who[]> {
  const holders = members.filter((member) => posts.includes(postOf(member)))
  if (holders.length) return holders
  return (await workingRecords(change)).some(({ pos }) => posts.includes(pos)) ? [NO_ACCOUNT] : []
}

/** The records of all who work here, also without an account. */
const workingRecords = async ({ sql, session }: Acting) =>
  (await employeesOf(sql, session.company)).filter(isWorking)
