/** The company in which the user works, and the user as its member. */
import { note, type View } from '../../kit/page'
import {
  ROLE_NAMES,
  type Holder,
  holderOf,
  mayDecideOn,
  mayGiveRole,
  mayUse,
  type Right,
  whatItTakes,
  whoHas,
} from '../../../api/rights'
import type { Permission } from '../../../api/modules'
import type { Company, User, ServerRole } from '../../../api/shell/session'
import { device } from '../storage/device'

/** The stored record of the company in which the user works; empty when there is none. */
export function myCompany(): Partial<Company> {
  return device.read<Partial<Company>>('ly_company', {})
}

/** The edition that was chosen at registration: "shop" for small merchants. */
export function myIndustry() {
  return myCompany().industry ?? ''
}

/** Whether the user administers the company that operates the platform. */
export function runsPlatform() {
  if (state.role !== 'admin') return false
  const { isPlatform, id } = myCompany()
  return state.isPlatform ?? isPlatform ?? Number(id) === 1
}

/** The user as last loaded; until then, as stored at sign-in. */
export function myUser(): Partial<User> {
  const stored = device.read<Partial<User>>('ly_user', {})
  const user = state.me?.user.id ? state.me.user : stored
  return { ...user, avatar: user.avatar || stored.avatar }
}

/** The short name, unless it is only the brand's. */
export function companyName() {
  const { shortName = '', name = '' } = myCompany()
  const short = shortName.trim()
  return (short !== BRAND && short) || name.trim() || short || '当前企业'
}

/** The user's display name without the title that may follow it in brackets. */
export function myName() {
  return state.user.split('（')[0] || BRAND
}

export type Role = 'admin' | 'manager' | 'staff'
export type Tab = 'msg' | 'todo' | 'wk' | 'addr' | 'mine'

/** The account of the running session. */
export interface Account {
  /** What the user signs in with. */
  u: string
  n?: string
  r: string
  companyName?: string
  /** A session of the back end; without it, the account works on this device alone. */
  cloud?: boolean
  last?: string
}

/** The one session and view state. Screens add what they keep between two drawings. */
export interface State {
  /** The tab under which the user works. */
  tab: Tab
  user: string
  role: Role
  auth?: Account
  me?: { user: User; company: Company }
  /** What the back end lets the user do; `may` answers by it. */
  perms?: Permission[]
  permOwner?: boolean
  /** The company's own role that the user has; empty when there is none. */
  permRoleName?: string
  isPlatform?: boolean
  /** The company is a service provider. */
  isAgent?: boolean
}

export const state: State = { tab: 'wk', user: '', role: 'admin' }

export const ROLES: Record<Role, { name: string; short: string }> = {
  admin: { name: '管理层 · 总经理', short: '管理层' },
  manager: { name: '中层 · 生产主管', short: '中层' },
  staff: { name: '员工 · 车间操作', short: '员工' },
}

export function roleName(role = ''): string {
  return ROLE_NAMES[role as Role] ?? role
}

export function roleNamed(text: string): Role {
  return text === ROLE_NAMES.admin ? 'admin' : text === ROLE_NAMES.manager ? 'manager' : 'staff'
}

/** The client's role for what the back end calls the member. */
export function roleOfMember(serverRole: ServerRole | (string & {}) | undefined): Role {
  const role = (serverRole ?? '').toLowerCase()
  if (['admin', 'ceo', 'owner', 'boss', 'super', 'superadmin'].includes(role)) return 'admin'
  return role === 'manager' || role === 'leader' ? 'manager' : 'staff'
}

export const BRAND = '岚峪'
export const VERSION = 'v7.2.3'
/** The product's title, as the splash page shows it. */
export const PRODUCT = '数字工业一体化平台'

/**
 * Whether the user may do what asks for this right: `may('device.edit')`. It answers as the back end would, so ask for
 * the very right of the request that follows (docs/rights.md).
 */
export function may(right: Right): boolean {
  return mayUse(holder(), right)
}

/** What begins an empty list, or who does: nobody looks for a button that isn't there for them. */
export const begunBy = (right: Right, view?: View, begins = '添加') =>
  may(right) ? view : note(`请${whoHas(holder(), right)}${begins}`)

/** Whether the user decides on what these people have entered. */
export const decidesOn = (...enteredBy: (number | undefined)[]) =>
  mayDecideOn({ owner: holder().owner, user: myUser().id ?? 0 }, ...enteredBy)

/** The roles that the user may give a colleague, and the one that the colleague has. */
export const rolesToGive = (present: ServerRole = 'staff') =>
  (Object.entries(ROLE_NAMES) as [ServerRole, string][]).filter(
    ([role]) => role === present || mayGiveRole(holder(), role),
  )

/** What a screen says in place of its content to who lacks this right. */
export const whyNot = (right: Right) => whatItTakes(holder(), right)

/** Changes when `may` answers otherwise. */
export function rightsNow() {
  return JSON.stringify(holder())
}

/** As last loaded. Until then, and on a device that works alone, the user has what the role brings. */
export function holder(): Holder {
  const { role, permOwner: owner = false, perms = null } = state
  return holderOf({ role, owner, perms, see_price: myUser().seePrice === true })
}
