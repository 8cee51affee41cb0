/** What the forms offer and the back end accepts. */
import type { Template } from '../approval/model'
import { choicesOf, isChoice } from '../approval/templates'

export const CONTRACT_STATES = ['试用', '生效', '30天内到期', '已过期'] as const
export type ContractState = (typeof CONTRACT_STATES)[number]
export const TRANSFER_KINDS = ['平级调动', '晋升', '降级'] as const
export const FILE_KINDS = ['员工档案（纸质全套）', '劳动合同原件', '身份证复印件', '学历证书复印件'] as const
export const FIELD_TYPES = ['客户拜访', '外出采购', '设备外修', '送货', '其他'] as const
export const PUNCH_KINDS = ['上班打卡', '下班打卡'] as const
export const FIX_PERIODS = ['上班卡', '下班卡', '上下班卡'] as const
export const CYCLES = ['月度', '季度', '年度'] as const
export const ROSTER_CLASS = ['早班', '中班', '晚班', '休息'] as const

/** The leave quotas in the order of the screens. */
export const QUOTAS = { annual: '年假', personal: '事假', sick: '病假', comp: '调休' } as const
export type QuotaKey = keyof typeof QUOTAS
export const QUOTA_KEYS = Object.keys(QUOTAS) as QuotaKey[]

/** The quota of a kind of leave, also of a renamed one such as 个人事假. A company's further kinds, such as 婚假, have none. */
export const quotaOfLeave = (type: string) => QUOTA_KEYS.find((key) => type.includes(QUOTAS[key]))
/** The kinds that the company's leave form offers. */
export function leaveKinds(form?: Pick<Template, 'fields'>) {
  const field = form?.fields.find(({ l }) => l === '请假类型')
  return field && isChoice(field) ? choicesOf(field) : Object.values<string>(QUOTAS)
}
export const isPaidLeave = (type: string) => !['personal', 'sick'].includes(quotaOfLeave(type) ?? '')

export const HOURS_A_DAY = 8
