/**
 * Who may do what. The back end binds by these rules, and the screens draw by them only what their user may do.
 *
 * A member's rights are the permissions of the role that the company has given them or, without one, of their level. The
 * level alone opens nothing: it only says how far they go in the modules that they have. So every right names a module.
 */
import { NO_RIGHT } from './refusals'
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
  | { module: Module | readonly Module[]; edit?: true; role?: Leader; prices?: true }

/** What users call the roles. */
export const ROLE_NAMES = { staff: '员工', manager: '中层', admin: '管理层' } as const satisfies Record<
  ServerRole,
  string
>

type Leader = Exclude<ServerRole, 'staff'>

/** Administrators who keep the company's accounts, roles and settings. */
export const RUNS_COMPANY = { role: 'admin', module: 'company', edit: true } as const

/** What decides about a member's rights. */
export interface Holder {
  role: ServerRole
  owner: boolean
  /** May see prices, costs and amounts. */
  seesPrices: boolean
  perms: Permission[]
  /** The company has given them a role of its own. Without one, they have what their level brings. */
  hasOwnRole: boolean
}

/** What a level may do while the company has given the member no role of its own. */
const all = Object.keys(MODULES) as Module[]
export const ROLE_PERMS: Record<ServerRole, Permission[]> = {
  admin: ['*'],
  manager: all
    .filter((module) => module !== 'company' && module !== 'park')
    .map((module): Permission => `${module}.edit`),
  staff: ['notice.view', 'chat.edit', 'appr.edit', 'inspect.edit', 'device.view', 'mes.edit', 'wms.view'],
}

/** Where there are prices, costs and amounts. Who may see none of these modules sees no prices either. */
const PRICED = ['erp.view', 'wms.view', 'fin.view', 'mes.view', 'chain.view'] as const

/** A member's rights, by what is known of them. `perms` are those of the role that the company has given them, if any. */
export function holderOf({
  role,
  owner,
  see_price,
  perms,
}: {
  role: ServerRole
  owner: number | boolean
  /** An administrator has let them see prices. */
  see_price: number | boolean
  perms: string | readonly Permission[] | null
}): Holder {
  const own: Permission[] | null = typeof perms === 'string' ? JSON.parse(perms) : perms
  const holder = { role, owner: Boolean(owner), perms: own ?? ROLE_PERMS[role], hasOwnRole: own !== null }
  const isTrusted = role === 'admin' || Boolean(see_price)
  return { ...holder, seesPrices: isTrusted && PRICED.some((permission) => holds(holder, permission)) }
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

/** For what takes more than one right, such as seeing what one may change: whether somebody has them all. */
export const mayAll = (holder: Holder, rights: Right | readonly Right[]) =>
  [rights].flat().every((right) => mayUse(holder, right))

function hasRole(holder: Holder, right: Right) {
  return typeof right === 'string' || !right.role || !isHigher(right, holder)
}

const LEVELS: readonly ServerRole[] = ['staff', 'manager', 'admin']

/** Whether the one's level is above the other's. */
export function isHigher(one: { role?: ServerRole }, other: { role: ServerRole }) {
  return LEVELS.indexOf(one.role ?? 'staff') > LEVELS.indexOf(other.role)
}

function needsPrices(right: Right) {
  return typeof right === 'string' ? right === 'prices' : right.prices === true
}

/** What a refusal says to who lacks this right: what it takes, and who gives it where. */
export function whatItTakes(holder: Holder, right: Right) {
  if (needsPrices(right) && !holder.seesPrices) return `${NO_RIGHT}，请联系管理员开通「金额权限」`
  if (right === 'owner') return `${NO_RIGHT}：只有主管理员可以这样做`
  if (typeof right !== 'string' && !hasRole(holder, right)) {
    const level = `「${ROLE_NAMES[right.role!]}」${right.role === 'admin' ? '' : '及以上'}`
    return `${NO_RIGHT}：需要${level}的账号，由管理层在「人员账户管理」中设置`
  }
  const needed = permissionsFor(right).map((permission) => {
    const [module, kind] = permission.split('.')
    return `「${MODULES[module as Module]}」的${kind === 'edit' ? '编辑' : '查看'}权限`
  })
  return `${NO_RIGHT}：需要${needed.join('或')}，由主管理员在「角色与权限」中分配`
}

/** Who has a right that the user lacks, as one would say it to a colleague. */
export function whoHas(holder: Holder, right: Right) {
  if (typeof right !== 'string' && !hasRole(holder, right)) return right.role === 'admin' ? '管理层' : '主管'
  const [needed] = permissionsFor(right)
  return needed ? `管理「${MODULES[needed.split('.')[0] as Module]}」的同事` : '主管理员'
}

/** Any one of these will do. A right that asks for no module has none. */
export function permissionsFor(right: Right): Permission[] {
  if (typeof right === 'string') return right.includes('.') ? [right as Permission] : []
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

/** Somebody else decides on what one has entered. Only the owner may have nobody else. */
export const mayDecideOn = (
  { owner, user }: { owner: boolean; user: number },
  ...enteredBy: (number | undefined)[]
) => owner || !enteredBy.includes(user)

/** Nobody makes a colleague more than they are themselves. What everyone has is anyone's to give. */
export function mayGiveRole(holder: Holder, role: ServerRole) {
  return mayManage(holder, { role, perms: null })
}

/** Nobody changes a colleague who may do more, by the role or by the company's own role that they have. */
export function mayManage(holder: Holder, { role, perms }: { role: ServerRole; perms: string | null }) {
  const theirs: Permission[] = perms ? JSON.parse(perms) : role === 'staff' ? [] : ROLE_PERMS[role]
  return (
    holder.owner || (!isHigher({ role }, holder) && theirs.every((permission) => holds(holder, permission)))
  )
}
