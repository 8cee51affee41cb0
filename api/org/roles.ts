import { type Static, Type } from '@sinclair/typebox'
import type { Module, Permission } from '../modules'
import type { ById, Saving } from '../schemas'
import type { ServerRole } from '../shell/session'

export interface CompanyRole extends Omit<RoleFields, 'perms'> {
  id: number
  perms: Permission[]
  /** The owner's role, which holds every permission and is no record of its own. */
  isOwner: boolean
}

export interface RoleMember {
  uid: number
  name: string
  dept: string
  account: string
  phone: string
  /** The level of the member's account. */
  role: ServerRole
  /** 0 while the member has no role of the company's own. */
  roleId: number
  isOwner: boolean
}

export const RoleFields = Type.Object({
  name: Type.String({ minLength: 1, maxLength: 30, title: '角色名称' }),
  note: Type.String({ maxLength: 200, title: '说明' }),
  perms: Type.Array(Type.String({ maxLength: 40 }), { maxItems: 100, title: '权限分配' }),
})
export type RoleFields = Static<typeof RoleFields>

/** `roleId` 0 takes the member's role away. */
export const Assignment = Type.Object({ uid: Type.Integer(), roleId: Type.Integer({ minimum: 0 }) })
export type Assignment = Static<typeof Assignment>

export const MemberId = Type.Object({ uid: Type.Integer() })
export type MemberId = Static<typeof MemberId>

export interface RoleChange {
  user_name: string
  /** Empty when the member had none. */
  from_role: string
  to_role: string
  op_name: string
  created_at: string
}

export type OrgLogModule = '部门' | '员工' | '角色'

export interface OrgLogEntry {
  module: OrgLogModule
  action: string
  target: string
  detail: string
  op_name: string
  created_at: string
}

export interface RolesApi {
  'GET /perm/my': { data: { perms: Permission[]; isOwner: boolean; roleName: string } }
  'GET /perm/points': { data: { key: Module; name: string }[] }
  'GET /perm/roles': { data: CompanyRole[] }
  'GET /perm/members': { data: { list: RoleMember[]; roles: { id: number; name: string }[] } }
  'POST /perm/role/save': { body: Saving<ById, RoleFields>; data: null }
  'POST /perm/role/del': { body: ById; data: null }
  'POST /perm/assign': { body: Assignment; data: null }
  'POST /perm/transfer': { body: MemberId; data: null }
  'GET /perm/changes': { data: RoleChange[] }
  /** `?module=` asks for the entries of one module. */
  'GET /org/logs': { data: OrgLogEntry[] }
}
