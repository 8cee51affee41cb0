import { type Static, Type } from '@sinclair/typebox'
import { WAGE_SUBJECTS, type WageSubject } from '../finance/ledger/subjects'
import { type ById, type Editing, FromDay, Mobile, OneOf, Saving } from '../schemas'
import type { ServerRole } from '../shell/session'
import { EMPLOYEE_STATUSES, type Stay } from './employee-rules'
import type { Who } from './who'

const fields = {
  name: Type.String({ minLength: 1, maxLength: 50, title: '姓名' }),
  /** 0 for none. */
  deptId: Type.Optional(Type.Integer({ minimum: 0, title: '部门' })),
  pos: Type.String({ maxLength: 50, title: '岗位' }),
  tags: Type.Optional(Type.Array(Type.String({ maxLength: 50 }), { title: '标签' })),
  isHead: Type.Optional(Type.Boolean({ title: '部门主管' })),
  join: Type.Optional(Type.String({ maxLength: 20, title: '入职日期' })),
  ph: Type.Optional(Type.String({ maxLength: 30, title: '手机号' })),
  id: Type.Optional(Type.Union([Type.String({ maxLength: 30 }), Type.Number()], { title: '身份证号' })),
  cno: Type.Optional(Type.String({ maxLength: 50, title: '合同编号' })),
  cs: Type.Optional(Type.String({ maxLength: 20, title: '合同开始' })),
  ce: Type.Optional(Type.String({ maxLength: 20, title: '合同结束' })),
  cst: Type.Optional(Type.String({ maxLength: 20, title: '合同状态' })),
  salary: Type.Optional(Type.Number({ title: '月薪' })),
  emg: Type.Optional(Type.String({ maxLength: 100, title: '紧急联系人' })),
  st: Type.Optional(OneOf('状态', EMPLOYEE_STATUSES)),
  avatar: Type.Optional(Type.String({ maxLength: 400_000, title: '头像' })),
  /** The user id, where the employee is a member. Pickers send this, never the name. Saving can't move it. */
  userId: Type.Optional(Type.Integer({ title: '账号' })),
}
/** What an edit of a record may change. */
export const EmployeeFields = Type.Object(fields)
export type EmployeeFields = Static<typeof EmployeeFields>

const EmployeeNo = Type.String({ minLength: 1, maxLength: 20, title: '工号' })

/** An employee as kept and sent: these fields, and any others that a screen adds. */
export const Employee = Type.Object({
  no: EmployeeNo,
  ...fields,
  /** The department's name today. Of a new record it finds or makes the department. */
  dept: Type.String({ maxLength: 50, title: '部门' }),
})
export type Employee = Static<typeof Employee> & {
  /** The day on which an account brought the record. */
  enrolled?: Stay['enrolled']
  /** The day on which who has left did so. Older records lack it. */
  left?: string
  /** The times between leaving and coming back. */
  away?: Stay['away']
  /** What held before today's salary, post and department, oldest first. Only the back end reads it. */
  past?: Former[]
  /** The account is disabled, so nothing that somebody must do on a device of their own can be given to them. */
  barred?: true
}

/** What a record said until the last day on which it held: the facts that have changed since. */
export interface Former extends Partial<Pick<Employee, 'salary' | 'pos' | 'deptId'>> {
  until: string
}

/** `from` is the first day of a changed salary, post or department: today where it is missing. */
const key = { no: EmployeeNo, from: FromDay }

/** A new record by all its fields, or an edit of the one with that number. */
export const EmployeeSaving = Saving<typeof key, typeof EmployeeFields, typeof Employee>(
  key,
  EmployeeFields,
  Employee,
)

export const EmployeeList = Type.Object({ items: Type.Array(Employee, { maxItems: 5000 }) })
export type EmployeeList = Static<typeof EmployeeList>

export interface EmployeesApi {
  'GET /hr/emps': { data: Employee[] }
  /** Answers the department's name, since an edit names it by its id. */
  'POST /hr/emp/save': {
    body: Employee | Editing<{ no: string; from?: string }, EmployeeFields>
    data: { id: number; userId?: number; dept: string }
  }
  /** Gives every member who has no record yet one of their own. */
  'POST /hr/emp/enrol': { data: null }
  /** Adds those whose number isn't kept yet. */
  'POST /hr/emp/bulk': { body: EmployeeList; data: null }
}

export interface ServerDept {
  id: number
  name: string
  posts: string[]
  /** The first is the head, the others are deputies. */
  heads: Who[]
  /** The department above it; 0 at the top. */
  parent: number
  /** The account of its wages; '' where that follows from who reports work there. */
  wages: WageSubject | ''
}

const Name = (title: string) => Type.String({ minLength: 1, maxLength: 50, pattern: '\\S', title })

export const DeptFields = Type.Object({
  name: Name('部门名称'),
  /** Employee numbers. */
  heads: Type.Optional(Type.Array(Type.String({ maxLength: 20 }), { maxItems: 200, title: '部门主管' })),
  parent: Type.Optional(Type.Integer({ minimum: 0, title: '上级部门' })),
  wages: Type.Optional(OneOf('工资计入', ['', ...WAGE_SUBJECTS])),
})
export type DeptFields = Static<typeof DeptFields>

/** Without `old` a post is added, without `name` the old one is removed, with both it is renamed. */
export const PostEdit = Type.Object({
  dept: Type.Integer(),
  old: Type.Optional(Type.String()),
  name: Type.Optional(Name('岗位名称')),
})
export type PostEdit = Static<typeof PostEdit>

/** Each change answers all departments as they now stand. */
export interface DepartmentsApi {
  'GET /dept/list': { data: ServerDept[] }
  'POST /dept/save': { body: Saving<ById, DeptFields>; data: ServerDept[] }
  'POST /dept/post': { body: PostEdit; data: ServerDept[] }
  'POST /dept/del': { body: ById; data: ServerDept[] }
}

/** A member of the company, with the account behind it. */
export interface Member extends MemberFields {
  id: number
  dept: string
  pos: string
  account: string
  /** 0 for who has left, who may still have an account. */
  works: number
  /** Whether the caller may change this member. */
  mayEdit: boolean
}

/** A member as the sign-in sync sees it, which needs no phone number. */
interface NewColleague {
  /** The user id. */
  id: number
  name: string
  dept_name: string
  role: ServerRole
}

const Role = OneOf('角色', ['staff', 'manager', 'admin'])

export const MemberFields = Type.Object({
  name: Name('姓名'),
  phone: Type.Union([Mobile, Type.Literal('')], { title: '手机号' }),
  role: Role,
  /** 0 for none. */
  deptId: Type.Integer({ minimum: 0, title: '部门' }),
  /** 0 for a member who can no longer enter. */
  status: Type.Union([Type.Literal(0), Type.Literal(1)], { title: '状态' }),
})
export type MemberFields = Static<typeof MemberFields>

export interface MembersApi {
  'GET /member/list': { data: Member[] }
  'PUT /member/:id': { body: Editing<object, MemberFields>; data: null }
  'GET /company/employees': { data: NewColleague[] }
}

export const NewCode = Type.Object({
  deptName: Type.String({ maxLength: 50 }),
  expireDays: Type.Union([Type.Literal(1), Type.Literal(7), Type.Literal(30)], { title: '邀请有效期' }),
})
export type NewCode = Static<typeof NewCode>

const newcomer = {
  name: Name('姓名'),
  phone: Mobile,
  deptName: Type.String({ maxLength: 50, title: '部门' }),
  pos: Type.String({ maxLength: 50, title: '职务' }),
  role: Role,
}
export const DirectInvite = Type.Object(newcomer)
export type DirectInvite = Static<typeof DirectInvite>

export const Application = Type.Object({
  code: Type.String({ maxLength: 200 }),
  name: Name('姓名'),
  phone: Mobile,
  password: Type.String({ minLength: 6, maxLength: 200, title: '密码' }),
})
export type Application = Static<typeof Application>

/** Approving stands first in the union, so that the message about bad input speaks of its fields. */
export const Decision = Type.Union([
  Type.Object({ id: Type.Integer(), action: Type.Literal('approve'), ...newcomer }),
  Type.Object({ id: Type.Integer(), action: Type.Literal('reject') }),
])
export type Decision = Static<typeof Decision>

export interface Applicant {
  id: number
  name: string
  phone: string
  created_at: string
  dept_name: string
  pos: string
  role: ServerRole
}

/** An invitation by phone that waits for its guest. */
export interface SentInvite {
  name: string
  phone: string
  dept: string
  pos: string
  role: ServerRole
  by: string
  created_at: string
}

export const ByPhone = Type.Object({ phone: Mobile })

export interface InvitationsApi {
  'POST /company/invite/create': { body: NewCode; data: { code: string } }
  'POST /company/invite/direct': { body: DirectInvite; data: null }
  'GET /company/invite/pending': { data: Applicant[] }
  /** Those by phone that nobody has accepted yet, newest first. */
  'GET /company/invite/sent': { data: SentInvite[] }
  'POST /company/invite/withdraw': { body: Static<typeof ByPhone>; data: null }
  'POST /company/invite/approve': { body: Decision; data: null }
  /** `?code=` */
  'GET /company/invite/info': { open: true; data: { companyName: string; deptName: string } }
  'POST /company/invite/join': { open: true; body: Application; data: { account: string } }
}
