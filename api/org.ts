/*
 * Describes employee records and the calls that carry them. The schemas exist at run time, and the
 * types of the same names are derived from them with `Static`, so a changed field alters both at
 * once. `OrgApi` then ties these types to the routes.
 */
import { type Static, Type } from '@sinclair/typebox'
import type { Permission } from './modules'

/** An employee as kept and sent: these fields, and any others that a screen adds. */
export const Employee = Type.Object({
  no: Type.String({ minLength: 1, maxLength: 20, title: '工号' }),
  name: Type.String({ minLength: 1, maxLength: 50, title: '姓名' }),
  dept: Type.String({ maxLength: 50, title: '部门' }),
  pos: Type.String({ maxLength: 50, title: '岗位' }),
  tags: Type.Optional(Type.Array(Type.String({ maxLength: 50 }))),
  isHead: Type.Optional(Type.Boolean()),
  join: Type.Optional(Type.String({ maxLength: 20 })),
  ph: Type.Optional(Type.String({ maxLength: 30 })),
  id: Type.Optional(Type.Union([Type.String({ maxLength: 30 }), Type.Number()])),
  cno: Type.Optional(Type.String({ maxLength: 50 })),
  cs: Type.Optional(Type.String({ maxLength: 20 })),
  ce: Type.Optional(Type.String({ maxLength: 20 })),
  cst: Type.Optional(Type.String({ maxLength: 20 })),
  salary: Type.Optional(Type.Number({ title: '月薪' })),
  emg: Type.Optional(Type.String({ maxLength: 100 })),
  st: Type.Optional(Type.String({ maxLength: 10 })),
  avatar: Type.Optional(Type.String({ maxLength: 400_000 })),
})
/**
 * Shares its name with the schema: used as a value, `Employee` is the schema, and used as a type,
 * one record.
 */
export type Employee = Static<typeof Employee>

/**
 * An empty list passes, and one of more than 5000 fails.
 */
export const EmployeeList = Type.Object({ items: Type.Array(Employee, { maxItems: 5000 }) })
export type EmployeeList = Static<typeof EmployeeList>

/** A member of the company as the sign-in sync sees it. */
export interface Member {
  name: string
  dept_name: string
  role: string
  phone: string
}

/**
 * Each key joins the HTTP method and the path; the POST routes also state their `body`.
 */
export interface OrgApi {
  'GET /hr/emps': { data: Employee[] }
  'POST /hr/emp/save': { body: Employee; data: { id: number } }
  'POST /hr/emp/bulk': { body: EmployeeList; data: null }
  'GET /company/employees': { data: Member[] }
  'GET /perm/my': { data: { perms: Permission[]; isOwner: boolean; roleName: string } }
}
