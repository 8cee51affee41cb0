/** Form templates, and who may design them. */
import type { ServerRole } from '../shell/session'
import type { Who } from '../org/who'
import type { TemplateSettings } from './forms/settings'

declare module '../lists' {
  interface Lists {
    templates: Template
    approvalRights: ApprovalRights
  }
}

export interface Template {
  /** Stays when the template is renamed or published again, so other subsystems file by it. */
  id: string
  /** Unique in the company. Documents carry it as their type. */
  name: string
  /** Templates are shown by rising order. */
  order: number
  fields: Field[]
  adv?: Partial<TemplateRules>
  /** Who may file it: whoever matches one entry. Everyone when it is missing. */
  filers?: { users: Who[]; depts: number[]; positions: string[] }
  /** Who sees every document that is filed from it, beside those who take part. */
  viewers?: Who[]
  /** The free designer's settings as they were published. `adv`, `filers` and `viewers` are made from them. */
  settings?: TemplateSettings
}

/** The templates with which every company begins. Other subsystems know them by these ids. */
export const BUILT_IN = {
  leave: '请假申请',
  overtime: '加班申请',
  transfer: '调岗申请',
  claim: '费用报销',
  quote: '报价审批',
  purchase: '原材料采购',
  circular: '来往传阅',
}
export type BuiltInTemplate = keyof typeof BUILT_IN

/** The types that the designers offer. */
export const FTYPES = [
  '单行文本',
  '多行文本',
  '数字',
  '日期',
  '日期区间',
  '下拉',
  '单选',
  '多选',
  '金额',
  '人员',
  '部门',
  '位置',
  '图片',
  '附件',
  '说明文字',
] as const
export type FieldType = (typeof FTYPES)[number] | '订单' | '客户' | '供应商' | '明细'

export interface Field {
  /** The label. A document keeps the value under it, and conditions name the field by it. */
  l: string
  t: FieldType
  req: boolean
  /** The options, separated by "/", or the text of a 说明文字 field. */
  opt?: string
  /** For 附件: the extensions separated by ",", the largest file in MB, and the most files. */
  acc?: string
  size?: number
  max?: number
  /** For 明细: the column titles. The last column holds amounts. */
  cols?: string[]
}

/** The advanced settings that the engine applies. A document keeps those of the day on which it was filed. */
export interface TemplateRules {
  allowRevoke: boolean
  revokeDays: number
  /** Who has agreed once isn't asked again. */
  dedupSelf: boolean
  /** Who has agreed at the node before isn't asked again. */
  dedupPrev: boolean
  commentMode: 'optional' | 'required' | 'none'
}

/** What a document keeps for a field that was left empty. */
export const EMPTY = '—'

export const isChoice = ({ t }: Pick<Field, 't'>) => t === '单选' || t === '多选' || t === '下拉'

/** The options that were entered for a field, without blanks around them. */
export function optionsOfField({ opt = '' }: Pick<Field, 'opt'>) {
  return opt
    .split('/')
    .map((option) => option.trim())
    .filter(Boolean)
}

/** What a filer can choose from. Chips without options get two. */
export function choicesOf(field: Pick<Field, 't' | 'opt'>) {
  const options = optionsOfField(field)
  return options.length || field.t === '下拉' ? options : ['选项1', '选项2']
}

export function attachmentLimits({ acc, size, max }: Field) {
  return { acc: acc || 'jpg,png,pdf,doc,docx,xls,xlsx', size: size || 10, max: max || 5 }
}

/** An expense claim needs an invoice, and its route depends on its amount. */
export function isClaim({ id, name }: Pick<Template, 'id' | 'name'>) {
  return id === 'claim' || name.startsWith('费用报销')
}

/** The template that a flow of this type serves. */
export function templateOf<Each extends Pick<Template, 'name'>>(templates: readonly Each[], type: string) {
  return (
    templates.find(({ name }) => name === type) ??
    templates.find(({ name }) => type.startsWith(name)) ??
    templates.find(({ name }) => name.startsWith(type))
  )
}

/** The one row of its list. */
export interface ApprovalRights {
  id: 'rights'
  /** Who may design templates and flows. */
  roles: ServerRole[]
  users: Who[]
  /** Who sees every document. */
  viewRoles: ServerRole[]
  /** The user whose feed shows every pending document. That person still decides only at their own nodes. */
  onBehalf?: number
}

interface Someone {
  user: number
  role: ServerRole
}

export function mayDesign({ roles, users }: ApprovalRights, { user, role }: Someone) {
  return roles.includes(role) || users.some(({ id }) => id === user)
}

export function seesAllDocuments(rights: ApprovalRights, someone: Someone) {
  return rights.viewRoles.includes(someone.role) || mayDesign(rights, someone)
}
