/** What a filled-in form has to meet. The form and the back end refuse with the same words. */
import type { Condition, Field, FormField, Template } from '../model'
import { needsFigure } from '../conditions'
import { ALL_DESIGNERS, attachmentLimits, choicesOf, EMPTY, isChoice } from '../templates'
import type { Who } from '../../org/who'
import type { Attachment } from './record'

/**
 * What is wrong with the first field that is wrong. A figure such as "60,000", or a choice that the form doesn't offer,
 * meets none of the flow's `conditions`, and would pass their approvers by.
 */
export function valuesFault(
  fields: readonly (FormField & Pick<Field, 'req'>)[],
  vals: Record<string, string>,
  conditions: readonly Condition[],
) {
  for (const field of fields) {
    const { l, t, req } = field
    const isFigure =
      t === '数字' ||
      t === '金额' ||
      (!isChoice(field) && conditions.some((each) => each.field === l && needsFigure(each)))
    const value = Object.hasOwn(vals, l) ? vals[l]!.trim() : ''
    if (!value || value === EMPTY) {
      if (req && t !== '说明文字') return `请填写必填项：${l}`
    } else if (isFigure && !Number.isFinite(Number(value))) return `${l}请填数字`
    else if (isChoice(field) && !isOffered(field, value)) return `「${l}」没有选项「${value}」，请重新选择`
  }
  return undefined
}

function isOffered(field: FormField, value: string) {
  const choices = choicesOf(field)
  if (field.t !== '多选') return choices.includes(value)
  // An option may itself hold the mark that joins the chosen ones.
  const parts = choices.flatMap((choice) => choice.split('、'))
  return value.split('、').every((part) => parts.includes(part))
}

const MB = 1_048_576

/** What is wrong with the files of an attachment field. One fault refuses them all. */
export function attachmentsFault(field: Field, files: readonly Pick<Attachment, 'name' | 'size'>[]) {
  const { acc, size, max } = attachmentLimits(field)
  if (files.length > max) return `附件数量超出上限\n最多 ${max} 个文件，当前选择 ${files.length} 个`
  const allowed = acc
    .toLowerCase()
    .split(',')
    .map((each) => each.trim())
  const foreign = files.filter(({ name }) => !allowed.includes(name.toLowerCase().split('.').at(-1)!))
  const large = files
    .filter((file) => !foreign.includes(file) && file.size > size * MB)
    .map((file) => `${file.name}（${(file.size / MB).toFixed(1)}MB）`)
  const faults = [
    foreign.length && `格式不支持：${foreign.map(({ name }) => name).join('、')}`,
    large.length && `超出大小上限（${size}MB）：${large.join('、')}`,
  ].filter(Boolean)
  return faults.length ? ['附件不符合要求', ...faults].join('\n') : undefined
}

/** Whether the person is among those who may file the template. */
export function mayFile({ filers }: Pick<Template, 'filers'>, filer: Filer) {
  const { id, emp, deptId = 0, pos = '', designs } = filer
  const isFiler = (who: Who) =>
    who.id ? who.id === id : who.emp ? who.emp === emp : designs && who.name === ALL_DESIGNERS
  return (
    !filers || filers.users.some(isFiler) || filers.depts.includes(deptId) || filers.positions.includes(pos)
  )
}

interface Filer {
  id?: number
  /** The employee number. */
  emp?: string
  deptId?: number
  pos?: string
  /** Whether they may design templates. */
  designs: boolean
}
