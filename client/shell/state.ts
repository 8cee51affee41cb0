import type { Permission } from '../../api/modules'
import { ROLE_NAMES } from '../../api/rights'
import type { Company, ServerRole, User } from '../../api/shell/session'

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
  /** Key of the current view. */
  v: string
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
  /** The records that the views of the same names show. */
  order: string
  emp?: string
  chat?: string
  bd?: { dept: string; item: string }
  po?: string
  dc?: string
}

export const state: State = { v: 'dashboard', tab: 'wk', user: '', role: 'admin', order: '' }

export const ROLES: Record<Role, { name: string; short: string; views: [string, ...string[]] }> = {
  admin: {
    name: '管理层 · 总经理',
    short: '管理层',
    views: ['dashboard', 'erp', 'mes', 'wms', 'park', 'hr'],
  },
  manager: { name: '中层 · 生产主管', short: '中层', views: ['dashboard', 'erp', 'mes', 'wms', 'hr'] },
  staff: { name: '员工 · 车间操作', short: '员工', views: ['mytask', 'att', 'leave', 'ot', 'salary'] },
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
