/** Who may do what. The back end binds by these rules, and the screens draw by them only what their user may do. */
import { MODULES, type Module, type Permission } from './modules'
import type { ServerRole } from './shell/session'

/**
 * What an action asks of its user: nothing, a membership, the ownership, the price right, or a permission such as
 * 'device.edit'. An object asks for all that it names at once: `{ role: 'manager', module: 'wms' }` is a manager or
 * above who may see the warehouse. Of several modules, one is enough.
 */
export type Right =
  | 'everyone'
  | 'member'
  | 'owner'
  | 'prices'
  | Exclude<Permission, '*'>
  | { role: Leader; prices?: true }
  | { module: Module | readonly Module[]; edit?: true; role?: Leader; prices?: true }

/** What users call the roles. */
export const ROLE_NAMES = { staff: '员工', manager: '中层', admin: '管理层' } as const satisfies Record<
  ServerRole,
  string
>

type Leader = Exclude<ServerRole, 'staff'>

/** What decides about a member's rights. */
export interface Holder {
  role: ServerRole
  owner: boolean
  /** May see prices, costs and amounts. */
  seesPrices: boolean
  perms: Permission[]
}

/** What a role may do while the company has given the member no role of its own. */
const all = Object.keys(MODULES) as Module[]
export const ROLE_PERMS: Record<ServerRole, Permission[]> = {
  admin: ['*'],
  manager: all
    .filter((module) => module !== 'company' && module !== 'park')
    .map((module): Permission => `${module}.edit`),
  staff: ['notice.view', 'chat.edit', 'appr.edit', 'inspect.edit', 'device.view', 'mes.edit', 'wms.view'],
}

export function mayUse(holder: Holder, right: Right): boolean {
  if (needsPrices(right) && !holder.seesPrices) return false
  if (right === 'everyone' || right === 'member' || right === 'prices' || holder.owner) return true
  if (right === 'owner') return false
  const permissions = permissionsFor(right)
  return (
    hasRole(holder, right) &&
    (!permissions.length || permissions.some((permission) => holds(holder, permission)))
  )
}

function hasRole({ role }: Holder, right: Right) {
  return typeof right === 'string' || !right.role || role === 'admin' || role === right.role
}

function needsPrices(right: Right) {
  return typeof right === 'string' ? right === 'prices' : right.prices === true
}

/** What a refusal says to who lacks this right: what it takes, and who gives it where. */
export function whatItTakes(holder: Holder, right: Right) {
  if (needsPrices(right) && !holder.seesPrices) return '没有权限，请联系管理员开通「金额权限」'
  if (right === 'owner') return '没有权限：只有主管理员可以这样做'
  if (typeof right !== 'string' && !hasRole(holder, right)) {
    const level = `「${ROLE_NAMES[right.role!]}」${right.role === 'admin' ? '' : '及以上'}`
    return `没有权限：需要${level}的账号，由管理层在「人员账户管理」中设置`
  }
  const needed = permissionsFor(right).map((permission) => {
    const [module, kind] = permission.split('.')
    return `「${MODULES[module as Module]}」的${kind === 'edit' ? '编辑' : '查看'}权限`
  })
  return `没有权限：需要${needed.join('或')}，由主管理员在「角色与权限」中分配`
}

/** Any one of these will do. A right that asks for no module has none. */
export function permissionsFor(right: Right): Permission[] {
  if (typeof right === 'string') return right.includes('.') ? [right as Permission] : []
  if (!('module' in right)) return []
  return [right.module].flat().map((each): Permission => `${each}.${right.edit ? 'edit' : 'view'}`)
}

/** Who may change something may see it too. */
export function holds({ owner, perms }: Pick<Holder, 'owner' | 'perms'>, permission: Permission) {
  return (
    owner ||
    perms.includes('*') ||
    perms.includes(permission) ||
    perms.includes(permission.replace('.view', '.edit') as Permission)
  )
}

/** Nobody makes a colleague more than they are themselves. What everyone has is anyone's to give. */
export function mayGiveRole(holder: Holder, role: ServerRole) {
  return mayManage(holder, { role, perms: null })
}

/** Nobody changes a colleague who may do more, by the role or by the company's own role that they have. */
export function mayManage(holder: Holder, { role, perms }: { role: ServerRole; perms: string | null }) {
  const theirs: Permission[] = perms ? JSON.parse(perms) : role === 'staff' ? [] : ROLE_PERMS[role]
  return (
    (role === 'staff' || mayUse(holder, { role })) && theirs.every((permission) => holds(holder, permission))
  )
}
