/** Finds the people of a flow's nodes for one document, at the moment at which it is filed. */
import { isWorking } from '../../../api/org/employee-rules'
import type { Condition, Field, FlowNode, Template } from '../../../api/approval/model'
import { isPayout, stopsAt } from '../../../api/approval/flows'
import type { Who } from '../../../api/org/who'
import { isBelow, type Placed } from '../../../api/org/departments'
import { refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { employeesOf } from '../../org/employees'
import { activeMembers, headsOf, membersMeant, ownerOf, postOf } from '../../org/people'

/** The user ids that the filer chose, by the node's position in the flow. */
export type Picks = { node: number; users: number[] }[]

/** Stands for somebody who would be asked, but can't sign in. */
const NO_ACCOUNT: Who = { id: 0, name: '' }

export const whoOf = ({ id, name }: Who): Who => ({ id, name })

/** The departments on the chart. */
export function departmentTree({ sql, session }: InCompany) {
  return sql<Placed<number> & { name: string; heads: string }>`
    select id, name, parent_id as parent, heads from departments where company = ${session.company} and on_chart = 1`
}

export async function peopleFor(
  change: Acting,
  form: { deptId: number; means: Record<string, Who>; fields: Pick<Field, 'l' | 't'>[] },
) {
  const members = await activeMembers(change)
  const memberOf = await membersMeant(change)
  /** Read only where a node finds no member: they tell whether it means somebody without an account. */
  const records = async () => (await employeesOf(change.sql, change.session.company)).filter(isWorking)
  const owner = whoOf(await ownerOf(change))
  const filer = { id: change.session.user, name: change.session.name }
  const own = members.find(({ id }) => id === filer.id)
  const { deptId } = form

  const distinct = (people: Who[]) => [...new Map(people.map((who) => [who.id, whoOf(who)])).values()]
  const present = (people: Who[] = []) => distinct(people.flatMap((who) => memberOf(who) ?? []))
  /** Whom the form's first field of this type names. */
  const meantIn = (type: Field['t']) =>
    form.fields.flatMap(({ l, t }) => (t === type && form.means[l] ? form.means[l] : []))[0]

  /** A head who has no account is still a head, for whom the owner stands in. */
  async function headOf(id: number): Promise<Who[]> {
    const [head] = await headsOf(change, id)
    if (head) return [head]
    const row = (await departmentTree(change)).find((each) => each.id === id)
    const hasHead =
      JSON.parse(row?.heads ?? '[]').length ||
      (await records()).some(({ deptId, isHead }) => deptId === id && isHead)
    return hasHead ? [NO_ACCOUNT] : []
  }

  /** The heads of the filer's department and of those above it, without the filer. */
  async function superiors() {
    // The people of a department that was taken off the chart are led from above.
    const depts = await change.sql<{ id: number; parent: number }>`
      select id, parent_id as parent from departments where company = ${change.session.company}`
    const parents = new Map(depts.map(({ id, parent }) => [id, parent]))
    const line = new Set([deptId])
    for (const id of line) if (parents.get(id)) line.add(parents.get(id)!)
    const heads: Who[] = []
    for (const id of line) heads.push(...(await headOf(id)))
    return heads.filter(({ id }) => id !== filer.id)
  }

  async function holdersOf(posts: string[]) {
    const holders = members.filter((member) => posts.includes(postOf(member)))
    return !holders.length && (await records()).some(({ pos }) => posts.includes(pos))
      ? [NO_ACCOUNT]
      : holders
  }

  async function named(
    { name, atype = 'member', users, posts = [] }: FlowNode,
    picked: number[],
  ): Promise<Who[]> {
    const [formDept, formPerson] = [meantIn('部门'), meantIn('人员')]
    switch (atype) {
      case 'self':
        return [filer]
      // A filer can't get past a node by choosing nobody, or themselves.
      case 'pick':
        if (picked.includes(filer.id) && filer.id !== owner.id) refuse(`「${name}」不能选自己作为审批人`)
        return picked.length ? picked.map((id) => ({ id, name: '' })) : [NO_ACCOUNT]
      case 'role':
        return holdersOf(posts)
      // No connector names anybody, and the node mustn't pass as an empty one.
      case 'connector':
        return [NO_ACCOUNT]
      case 'deptHead':
        return (await superiors()).slice(0, 1)
      case 'multiHead':
        return superiors()
      case 'deptHead2':
        return headOf(deptId)
      case 'formDept':
        return formDept ? headOf(formDept.id) : [NO_ACCOUNT]
      // Who leaves the field empty doesn't get past its node.
      case 'formPerson':
        return [formPerson ?? NO_ACCOUNT]
      default:
        return users
    }
  }

  /** The conditions' people with the accounts that they have got since. */
  const withAccounts = (conds?: Condition[]) =>
    conds?.map((each) => ({
      ...each,
      people: each.people?.map((who) => ({ ...who, id: who.id || (memberOf(who)?.id ?? 0) })),
    }))

  /** The owner stands in for an approver who has left or has no account, so that their node is never just passed. */
  async function atNodes(nodes: readonly FlowNode[], picks: Picks = []) {
    const filled: FlowNode[] = []
    for (const [place, node] of nodes.entries()) {
      const people = await named(node, picks.find((pick) => pick.node === place)?.users ?? [])
      const found = present(people)
      const users = stopsAt(node) ? distinct(people.map((who) => memberOf(who) ?? owner)) : found
      if (stopsAt(node) && !users.length && (node.emptyAction !== 'auto' || isPayout(node))) users.push(owner)
      const isStandIn = ({ id }: Who) => node.standIns?.includes(id) || !found.some((who) => who.id === id)
      filled.push({
        ...node,
        users,
        standIns: users.filter(isStandIn).map(({ id }) => id),
        // An approver who has left was drawn all the same.
        undrawn: people.every(({ id }) => node.standIns?.includes(id)) || undefined,
        mode: node.atype === 'multiHead' ? '依次审批' : node.mode,
        conds: withAccounts(node.conds),
        bconds: withAccounts(node.bconds),
      })
    }
    return filled
  }

  /** Those who see all documents of the template, and the members of its permission groups whose range holds this one. */
  async function viewersOf({ viewers = [], settings }: Partial<Template> = {}) {
    const groups = settings?.perm.groups.filter(({ perms }) => perms.includes('view')) ?? []
    const tree = groups.some(({ scope }) => scope === 'sub') ? await departmentTree(change) : []
    const overseers = groups.flatMap(({ members: entries, scope }) =>
      members.filter((member) => {
        const isIn = entries.some((entry) =>
          entry.dept ? entry.dept === member.deptId : memberOf(entry)?.id === member.id,
        )
        const isOwn = deptId !== 0 && member.deptId === deptId
        const isUnder = isOwn || isBelow(tree, deptId, member.deptId)
        return isIn && { all: true, dept: isOwn, sub: isUnder, self: false, custom: false }[scope]
      }),
    )
    return present([...viewers, ...overseers]).filter(({ id }) => id !== filer.id)
  }

  return { owner, pos: own ? postOf(own) : '', present, atNodes, viewersOf }
}
