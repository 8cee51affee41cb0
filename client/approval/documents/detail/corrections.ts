/** Inputs for the values of a filed document, for its approvers and its filer. */
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import { choicesOf, EMPTY, isChoice } from '../../../../api/approval/templates'
import { field, form } from '../../../kit/form'

export function corrections(doc: ApprovalDocument, labels: string[]) {
  // The inputs are keyed by position, value0, value1 and so on, and changed() finds them by the
  // same positions. The order of labels must therefore stay the same between the two.
  const inputs = form(Object.fromEntries(labels.map((label, at) => [`value${at}`, inputFor(doc, label)])))
  return {
    inputs,
    // A multiple choice yields an array and the other inputs a text. Wrapping and flattening
    // treats both alike, so 甲 and 乙 ticked become 甲、乙, the form in which inputFor splits a stored
    // value again.
    changed() {
      const typed = labels.map(
        (label, at) => [label, [inputs.draft[`value${at}`] ?? ''].flat().join('、')] as const,
      )
      return Object.fromEntries(typed.filter(([label, value]) => value !== doc.vals[label]))
    },
  }
}

function inputFor({ form: fields, vals }: ApprovalDocument, label: string) {
  const value = vals[label] === EMPTY ? '' : (vals[label] ?? '')
  // The template's field is found by its label. A document without a form, or a label the form
  // lacks, falls through to a plain text input.
  const formField = fields?.find(({ l }) => l === label)
  if (formField?.t === '日期') return field.date(label, { value })
  if (!formField || !isChoice(formField))
    return field.text(label, { value, hint: '可修改', lines: value.includes('\n') ? 3 : 1 })
  // Stored choices that are not among the options cannot be shown: a multiple choice drops them,
  // and a single choice starts with nothing selected.
  const options = choicesOf(formField)
  return formField.t === '多选'
    ? field.many(label, options, { value: options.filter((option) => value.split('、').includes(option)) })
    : field.select(label, options, { value: options.includes(value) ? value : undefined })
}
