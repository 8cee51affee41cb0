/** The icon and the category of a template or a type of document. Both follow from its name. */

const ICONS = { 请假: '🏖', 报销: '💰', 报价: '📊', 加班: '⏰', 调岗: '🔄', 采购: '📦', 外出: '🚗' }

export const templateIcon = (name: string) =>
  Object.entries(ICONS).find(([word]) => name.includes(word))?.[1] ?? '📄'

export const CATEGORIES = [
  { name: '人事行政', words: /请假|加班|调岗|外出|出差/, tint: '#3b82f6' },
  { name: '财务报销', words: /报销|付款|采购|借款|费用/, tint: '#10b981' },
  { name: '业务审批', words: /报价|合同|用印/, tint: '#f59e0b' },
  { name: '其他', words: /^/, tint: '#8b5cf6' },
] as const

export const categoryOf = (name: string) => CATEGORIES.find(({ words }) => words.test(name))!
