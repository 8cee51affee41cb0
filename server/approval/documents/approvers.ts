/** Finds the people of a flow's nodes for one document, at the moment at which it is filed. */
import { type FlowNode, isPayout, stopsAt, type Who } from '../../../api/approval/flows'
import { EMPTY, type Field } from '../../../api/approval/templates'
import { bareName } from '../../../api/names'
import type { Placed } from '../../../api/org/departments'
import type { Acting, InCompany } from '../../base/lists'
import { activeMembers, headsOf, ownerOf } from '../../org/people'

/** The user ids that the filer chose, by the node's position in the flow. */
export type Picks = { node: number; users: number[] }[]

export const whoOf = ({ id, name }: Who): Who => ({ id, name })

export function departmentTree({ sql, session }: InCompany) {
  return sql<Placed>`select name, parent from departments where company = ${session.company}`
}

export async function peopleFor(
  change: Acting,
  form: { dept?: string; vals: Record<string, string>; fields: Field[] },
) {
  const members = await activeMembers(change)
  const owner = whoOf(await ownerOf(change))
  const filer = { id: change.session.user, name: change.session.name }
  const dept = form.dept || change.session.dept

  /** An employee who had no account when the flow was drawn may have one now. */
  function memberOf({ id, name }: Who) {
    const found = members.filter((member) =>
      id ? member.id === id : bareName(member.name) === bareName(name),
    )
    return found.length === 1 ? found[0] : undefined
  }
  const distinct = (people: Who[]) => [...new Map(people.map((who) => [who.id, whoOf(who)])).values()]
  const present = (people: Who[] = []) => distinct(people.flatMap((who) => memberOf(who) ?? []))
  const headOf = async (name: string) => (await headsOf(change, name)).slice(0, 1)
  const valueOf = (type: Field['t']) =>
    form.fields.flatMap(({ l, t }) =>
      t === type && form.vals[l] && form.vals[l] !== EMPTY ? form.vals[l] : [],
    )[0]

  /** The heads of the filer's department and of those above it, without the filer. */
  async function superiors() {
    const parents = new Map((await departmentTree(change)).map(({ name, parent }) => [name, parent]))
    const line = new Set([dept])
    for (const name of line) if (parents.get(name)) line.add(parents.get(name)!)
    const heads: Who[] = []
    for (const name of line) heads.push(...(await headOf(name)))
    return heads.filter(({ id }) => id !== filer.id)
  }

  async function named({ atype = 'member', users }: FlowNode, picked: number[]): Promise<Who[]> {
    const [formDept, formPerson] = [valueOf('部门'), valueOf('人员')]
    switch (atype) {
      case 'self':
        return [filer]
      // A filer can't get past a node by choosing nobody.
      case 'pick':
        return picked.length ? picked.map((id) => ({ id, name: '' })) : [owner]
      case 'deptHead':
        return (await superiors()).slice(0, 1)
      case 'multiHead':
        return superiors()
      case 'deptHead2':
        return headOf(dept)
      case 'formDept':
        return formDept ? headOf(formDept) : []
      case 'formPerson':
        return formPerson ? [{ id: 0, name: formPerson }] : []
      default:
        return users
    }
  }

  /** The owner stands in for an approver who has left or has no account, so that their node is never just passed. */
  async function atNodes(nodes: readonly FlowNode[], picks: Picks = []) {
    const filled: FlowNode[] = []
    for (const [place, node] of nodes.entries()) {
      const people = await named(node, picks.find((pick) => pick.node === place)?.users ?? [])
      const users = stopsAt(node) ? distinct(people.map((who) => memberOf(who) ?? owner)) : present(people)
      if (stopsAt(node) && !users.length && (node.emptyAction !== 'auto' || isPayout(node))) users.push(owner)
      filled.push({ ...node, users, mode: node.atype === 'multiHead' ? '依次审批' : node.mode })
    }
    return filled
  }

  return { owner, dept, pos: members.find(({ id }) => id === filer.id)?.pos ?? '', present, atNodes }
}
