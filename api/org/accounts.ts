import { type Static, Type } from '@sinclair/typebox'
import { type ById, Mobile, OneOf } from '../schemas'
import type { AccountState } from './states'

/** What a member of each role is called. */
export type RoleText = '管理层' | '中层' | '员工'
const RoleText = OneOf('角色', ['管理层', '中层', '员工'])

export interface AccountRow extends Omit<NewAccount, 'st' | 'password'> {
  /** The user's id; of an account that waits for approval, the application's. */
  id: number
  st: AccountState
  /** When they last signed in, as `shortTime` writes it, or "—". */
  last: string
  isOwner: boolean
}

const login = Type.String({ minLength: 1, maxLength: 50, title: '登录账号' })
const name = Type.String({ minLength: 1, maxLength: 50, title: '姓名' })
const dept = Type.String({ maxLength: 50, title: '部门' })

export const NewAccount = Type.Object({
  u: login,
  n: name,
  r: RoleText,
  st: OneOf('状态', ['启用', '禁用']),
  ph: Type.String({ maxLength: 30, title: '手机号' }),
  dept,
  /** Empty: the back end makes one. */
  password: Type.String({ maxLength: 200, title: '密码' }),
})
export type NewAccount = Static<typeof NewAccount>

export const AccountStatus = Type.Object({
  id: Type.Integer(),
  st: OneOf('状态', ['启用', '禁用']),
})
export type AccountStatus = Static<typeof AccountStatus>

export const AccountRole = Type.Object({ id: Type.Integer(), r: RoleText })
export type AccountRole = Static<typeof AccountRole>

export const AccountEnd = Type.Object({
  id: Type.Integer(),
  /** The person also leaves the company. */
  leaves: Type.Optional(Type.Boolean()),
  /** Their last day there: today where it is missing. */
  day: Type.Optional(Type.String({ maxLength: 10 })),
  /** The user id of the colleague who then takes over. */
  to: Type.Optional(Type.Integer()),
})
export type AccountEnd = Static<typeof AccountEnd>

/** What someone without an account sends from the sign-in card. */
export const Application = Type.Object({
  company: Type.Integer(),
  u: Type.String({ pattern: '^\\w{3,20}$', title: '登录账号' }),
  n: name,
  r: RoleText,
  ph: Mobile,
  code: Type.String({ maxLength: 10, title: '短信验证码' }),
  dept,
  password: Type.String({ minLength: 6, maxLength: 200, title: '密码' }),
})
export type Application = Static<typeof Application>

export const PasswordChange = Type.Object({
  oldPwd: Type.String({ minLength: 1, maxLength: 200, title: '原密码' }),
  newPwd: Type.String({ minLength: 6, maxLength: 200, title: '新密码' }),
})
export type PasswordChange = Static<typeof PasswordChange>

/** An initial password. It is told this once, and kept only as a hash. */
interface InitialPassword {
  password: string
}

export interface AccountsApi {
  'GET /account/list': { data: AccountRow[] }
  /** Enabled administrators, and applications that wait. */
  'GET /account/counts': { data: { admins: number; waiting: number } }
  'POST /account/save': { body: NewAccount; data: InitialPassword }
  'POST /account/status': { body: AccountStatus; data: null }
  'POST /account/role': { body: AccountRole; data: null }
  'POST /account/reset': { body: ById; data: InitialPassword }
  'POST /account/delete': { body: AccountEnd; data: null }
  'POST /account/apply': { open: true; body: Application; data: null }
  'POST /account/approve': { body: ById; data: null }
  'POST /account/reject': { body: ById; data: null }
  'POST /auth/change-pwd': { body: PasswordChange; data: null }
}
