/** Whom a document asks, informs and shows itself to, as the company stands at the moment at which it is filed. */
import type { Condition, FlowNode, Template } from '../../../api/approval/model'
import { isPayout, stopsAt } from '../../../api/approval/flows'
import { isBelow } from '../../../api/org/departments'
import type { Who } from '../../../api/org/who'
import type { Acting } from '../../base/lists'
import { departmentsOf } from '../../org/departments'
import { activeMembers, membersMeant, ownerOf, postOf } from '../../org/people'
import { type Filing, whomNodesMean } from './node-people'

/** The user ids that the filer chose, by the node's position in the flow. */
export type Picks = { node: number; users: number[] }[]

export const whoOf = ({ id, name }: Who): Who => ({ id, name })

const distinct = (people: Who[]) => [...new Map(people.map((who) => [who.id, whoOf(who)])).values()]

/** Nobody decides on their own paper, unless they own the company or the node asks for the filer. */
const decidesAlone = (node: FlowNode, user: number, filer: number, owner: number) =>
  stopsAt(node) && user === filer && user !== owner && node.atype !== 'self'

export async function peopleFor(change: Acting, filing: Filing) {
  const { deptId } = filing
  const { sql, session } = change
  const asked = activeMembers(change)
  const [members, memberOf, owned] = await Promise.all([asked, membersMeant(change, asked), ownerOf(change)])
  const owner = whoOf(owned)
  const filer = members.find(({ id }) => id === session.user)
  const meantBy = whomNodesMean(change, filing, members, owner)

  const present = (people: Who[] = []) => distinct(people.flatMap((who) => memberOf(who) ?? []))

  /** The conditions' people with the accounts that they have got since. */
  const withAccounts = (conds?: Condition[]) =>
    conds?.map((each) => ({
      ...each,
      people: each.people?.map((who) => ({ ...who, id: who.id || (memberOf(who)?.id ?? 0) })),
    }))

  /** Where nobody was chosen yet, the flow names who owned the company when it was made. Today's owner stands there. */
  function ownedToday(node: FlowNode): FlowNode {
    if (!node.standIns?.length) return node
    const users = node.users.map((who) => (node.standIns!.includes(who.id) ? owner : who))
    return { ...node, users, standIns: [owner.id] }
  }

  /** The owner stands in for an approver who has left or has no account, so that their node is never just passed. */
  async function filled(drawn: FlowNode, picked: number[]): Promise<FlowNode> {
    const node = ownedToday(drawn)
    const people = await meantBy(node, picked)
    const found = present(people)
    const asked = stopsAt(node) ? distinct(people.map((who) => memberOf(who) ?? owner)) : found
    const users = asked.filter((who) => !decidesAlone(node, who.id, session.user, owner.id))
    if (stopsAt(node) && !users.length && (asked.length || node.emptyAction !== 'auto' || isPayout(node)))
      users.push(owner)
    const isStandIn = ({ id }: Who) => node.standIns?.includes(id) || !found.some((who) => who.id === id)
    return {
      ...node,
      users,
      standIns: users.filter(isStandIn).map(({ id }) => id),
      // An approver who has left was drawn all the same.
      undrawn: people.every(({ id }) => node.standIns?.includes(id)) || undefined,
      mode: node.atype === 'multiHead' ? '依次审批' : node.mode,
      conds: withAccounts(node.conds),
      bconds: withAccounts(node.bconds),
    }
  }

  async function atNodes(nodes: readonly FlowNode[], picks: Picks = []) {
    const all: FlowNode[] = []
    for (const [place, node] of nodes.entries())
      all.push(await filled(node, picks.find((pick) => pick.node === place)?.users ?? []))
    return all
  }

  /**
   * Those who see all documents of the template, the members of its permission groups whose range holds this one, and,
   * where the template lets them, everyone who is in no group.
   */
  async function viewersOf({ viewers = [], settings }: Partial<Template> = {}) {
    const { groups = [], outsider = 'none' } = settings?.perm ?? {}
    const tree = groups.some(({ scope }) => scope === 'sub') ? await departmentsOf(sql, session.company) : []
    const others = members.filter((member) => {
      const own = groups.filter((group) =>
        group.members.some((entry) =>
          entry.dept ? entry.dept === member.deptId : memberOf(entry)?.id === member.id,
        ),
      )
      const isOwn = deptId !== 0 && member.deptId === deptId
      const isUnder = isOwn || isBelow(tree, deptId, member.deptId)
      const reach = { all: true, dept: isOwn, sub: isUnder, self: false, custom: false }
      return own.length
        ? own.some(({ perms, scope }) => perms.includes('view') && reach[scope])
        : outsider === 'view'
    })
    return present([...viewers, ...others]).filter(({ id }) => id !== session.user)
  }

  return { owner, pos: filer ? postOf(filer) : '', present, atNodes, viewersOf }
}
