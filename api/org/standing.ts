/** Who may change somebody's role, post and department, by which approval flows, lists and rights find people. */
import { type Holder, holds, isHigher, mayGiveRole, mayManage, mayUse, RUNS_COMPANY } from '../rights'
import type { ServerRole } from '../shell/session'
import { inScope, type Scope } from './employee-rules'

export interface Standing {
  role: ServerRole
  works: boolean
  /** 0 for none. */
  deptId: number
  pos: string
  /** The ids of the departments that they head. */
  heads: readonly number[]
}

/** Whose standing it is. `perms` are those of the role that the company has given them. */
interface Person {
  id: number
  owner: boolean
  role: ServerRole
  perms: string | null
}

/**
 * Nobody changes their own standing, or gives a colleague what isn't theirs to give: whoever heads a department sees its
 * pay and passes its papers, and a flow may ask for a post. `asked` are the posts for which flows ask.
 */
export function standingFault(
  by: Holder & { user: number; scope: Scope },
  who: Person,
  was: Standing,
  now: Standing,
  asked: readonly string[],
): string | undefined {
  const changes = (...keys: (keyof Standing)[]) => keys.some((key) => String(was[key]) !== String(now[key]))
  if (!changes('role', 'works', 'deptId', 'pos', 'heads')) return undefined
  if (who.owner && !by.owner) return '主管理员的资料只能由本人修改'
  if (holds(by, '*')) return undefined
  if (who.id && who.id === by.user) return '自己的部门和岗位请联系管理层调整'
  if (isHigher(who, by)) return '不能修改权限高于自己的成员'
  if (changes('role') && !(mayManage(by, who) && mayGiveRole(by, now.role)))
    return '不能设置或修改高于自己的角色'
  if (mayUse(by, RUNS_COMPANY)) return undefined
  if (changes('deptId') && ![was, now].every((each) => inScope(by.scope, each)))
    return '其他部门的人员请联系管理层调整'
  // Whoever comes back to the company approves again what their post, or the departments that they head, have to
  // approve.
  const returns = now.works && !was.works
  const approves = [was, now].some(({ pos }) => asked.includes(pos))
  if (changes('heads') || (returns && now.heads.length) || ((changes('pos') || returns) && approves))
    return '部门主管和有审批权限的岗位，请联系有「企业设置」权限的管理层设置'
  return undefined
}
