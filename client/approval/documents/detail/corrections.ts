/** The values of a document that its approver may correct. */
import { html, nothing } from 'lit-html'
import {
  type ApprovalDocument,
  type DocumentNode,
  editableAt,
} from '../../../../api/approval/documents/record'
import { choicesOf, isChoice } from '../../../../api/approval/templates'
import { field, form } from '../../../kit/form'

export function corrections(doc: ApprovalDocument, node: DocumentNode) {
  const labels = editableAt(doc, node)
  const inputs = form(Object.fromEntries(labels.map((label, at) => [`value${at}`, inputFor(doc, label)])))
  return {
    view: () =>
      labels.length
        ? [html`<h3 class="appr-heading">✎ 本节点可修改字段（审批人权限）</h3>`, inputs.fields()]
        : nothing,
    changed() {
      const typed = labels.map(
        (label, at) => [label, [inputs.draft[`value${at}`] ?? ''].flat().join('、')] as const,
      )
      return Object.fromEntries(typed.filter(([label, value]) => value !== doc.vals[label]))
    },
  }
}

function inputFor({ form: fields, vals }: ApprovalDocument, label: string) {
  const value = vals[label] ?? ''
  const formField = fields?.find(({ l }) => l === label)
  if (!formField || !isChoice(formField))
    return field.text(label, { value, hint: '可修改', lines: value.includes('\n') ? 3 : 1 })
  const options = choicesOf(formField)
  return formField.t === '多选'
    ? field.many(label, options, { value: options.filter((option) => value.split('、').includes(option)) })
    : field.select(label, options, { value: options.includes(value) ? value : undefined })
}
