/** Rules of form templates, and who may design them. */
import { type Holder, mayUse, RUNS_COMPANY } from '../rights'
import type { ServerRole } from '../shell/session'
import type { ApprovalRights, Field, Template } from './model'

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

/** HR enters a document of these templates in its records where the form has these fields. */
export const HR_FIELDS = {
  leave: ['请假类型', '开始日期', '结束日期'],
  overtime: ['加班时长'],
  transfer: ['调岗员工', '调入部门岗位'],
} satisfies Partial<Record<BuiltInTemplate, string[]>>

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

/** Whether the document is such a claim. */
export const isClaimDocument = ({ template = '', type }: { template?: string; type: string }) =>
  isClaim({ id: template, name: type })

const CLAIMED: Field = { l: '报销金额', t: '金额', req: true }

export const firstFields = (template: Pick<Template, 'id' | 'name'>): Field[] => [
  { l: '申请事由', t: '多行文本', req: true },
  ...(isClaim(template) ? [CLAIMED] : []),
]

/** Approvers, budgets and books all go by the amount that a claim names, so its form can't do without it. */
export function claimFormFault(template: Pick<Template, 'id' | 'name'>, fields: readonly Field[]) {
  const has = fields.some(({ l, t, req }) => l === CLAIMED.l && req && (t === '金额' || t === '数字'))
  return isClaim(template) && !has
    ? `报销单要有必填的金额字段「${CLAIMED.l}」\n审批分级、费用汇总、预算和打款都按它计算`
    : undefined
}

/** The template that a flow of this type serves. */
export function templateOf<Each extends Pick<Template, 'name'>>(templates: readonly Each[], type: string) {
  return (
    templates.find(({ name }) => name === type) ??
    templates.find(({ name }) => type.startsWith(name)) ??
    templates.find(({ name }) => name.startsWith(type))
  )
}

/** The field that tells how urgent a document is. Its approvers read that among their to-dos. */
export const URGENCY = '优先级'

/** Stands among a permission group's members for all who may design. */
export const ALL_DESIGNERS = '所有审批管理员'

type Someone = Holder & { user: number }

export function mayDesign({ roles, users }: ApprovalRights, someone: Someone) {
  return hasLevel(roles, someone) || users.some(({ id }) => id === someone.user)
}

export function seesAllDocuments(rights: ApprovalRights, someone: Someone) {
  return hasLevel(rights.viewRoles, someone) || mayDesign(rights, someone)
}

/** What colleagues claim is for who works with expenses or reports, and for who runs the company. */
export const seesAllClaims = (rights: ApprovalRights, someone: Someone) =>
  seesAllDocuments(rights, someone) && mayUse(someone, { module: ['fin', 'report', 'company'] })

/** A level counts where its member also runs the company or, below the administrators, works with approvals. */
function hasLevel(levels: ServerRole[], someone: Someone) {
  return (
    levels.includes(someone.role) && mayUse(someone, someone.role === 'admin' ? RUNS_COMPANY : 'appr.edit')
  )
}
