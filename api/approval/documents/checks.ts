/** What a filled-in form has to meet. The form and the back end refuse with the same words. */
import { attachmentLimits, EMPTY, type Field } from '../templates'
import type { Attachment } from './record'

/** What is wrong with the first field that is wrong. */
export function valuesFault(fields: readonly Field[], vals: Record<string, string>) {
  for (const { l, t, req } of fields) {
    const value = Object.hasOwn(vals, l) ? vals[l]!.trim() : ''
    if (!value || value === EMPTY) {
      if (req && t !== '说明文字') return `请填写必填项：${l}`
    } else if ((t === '数字' || t === '金额') && !Number.isFinite(Number(value))) {
      // "60,000" is no number to a condition, and would pass the approver of large amounts.
      return `${l}请填数字`
    }
  }
  return undefined
}

export function attachmentsFault(field: Field, files: readonly Pick<Attachment, 'name' | 'size'>[]) {
  const { acc, size, max } = attachmentLimits(field)
  if (files.length > max) return `附件数量超出上限\n最多 ${max} 个文件，当前选择 ${files.length} 个`
  const allowed = acc
    .toLowerCase()
    .split(',')
    .map((each) => each.trim())
  const foreign = files.find(({ name }) => !allowed.includes(name.toLowerCase().split('.').at(-1)!))
  if (foreign) return `附件不符合要求\n格式不支持：${foreign.name}`
  const large = files.find((file) => file.size > size * 1_048_576)
  return large && `附件不符合要求\n超出大小上限（${size}MB）：${large.name}`
}
