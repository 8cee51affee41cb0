/** The control of each type of field, and the text that a document keeps of it. */
import type { Field as TemplateField } from '../../../../../api/approval/model'
import { choicesOf } from '../../../../../api/approval/templates'
import { unitOf } from '../../../../../api/measures'
import { ymd } from '../../../../kit/dates'
import type { Field } from '../../../../kit/fieldset'
import { field } from '../../../../kit/form'
import { html, callout } from '../../../../kit/page'
import { orderChoices, pickEntity } from './archives'
import { amountFault, bareFigure, detailTable, tableText } from './detail-table'
import type { Control, Entry } from './entry'
import { fileChooser } from './file-chooser'
import { locationControl } from './location'
import { pickDept, pickPerson } from './pickers'

/**
 * Turns a template's field into a control that works on an `Entry`, and an entry back into the
 * text that the document keeps. `formFieldOf` joins the two: `controlOf` chooses the control by
 * the field's type, and `valueText` tells `problem` whether anything was entered. `ofText` and
 * `manyOf` adapt controls of the kit, while the pickers wait for a dialog first. A change hands
 * `hold` a whole new entry, so whatever isn't passed along is gone.
 */
const NO_ORDER = '（公共费用 · 不归属订单）'

/** A template's field as a field of the kit's forms. `details` are the last two parameters of a detail table. */
export function formFieldOf(each: TemplateField, ...details: Details): Field<Entry> {
  const { l: label, t: type } = each
  // `start` is taken out of the look because it is plain text there, while the form's field starts
  // with an entry.
  const { start = '', ...look } = controlOf(each, details)
  // Nothing can be entered into a note, so it never holds up the filing.
  const required = each.req && type !== '说明文字'
  return {
    ...look,
    label,
    required,
    start: { text: start },
    // The controls already deal in entries, so nothing needs converting on the way in or out.
    hold: (entry) => entry,
    read: (entry) => entry,
    problem(entry: Entry, id) {
      // Goes by `valueText` and not by `entry.text`, because tables, files and multiple choices
      // keep their values elsewhere in the entry. An empty optional field passes here and never
      // reaches the checks of its format.
      if (!valueText(each, entry)) return required ? { text: `请填写必填项：${label}`, id } : undefined
      if (type === '明细') return amountFault(each, entry, id)
      // The kit's field is made just for its check; the control on the screen comes from
      // `controlOf`.
      if (type === '金额') return field.amount(label).problem(entry.text, id)
      return type === '数字' ? field.number(label).problem(entry.text, id) : undefined
    },
  }
}

/** The control's value as one text; empty when nothing was entered. */
export function valueText(
  { l: label, t: type }: TemplateField,
  { text, parts = [], rows = [], files = [] }: Entry,
) {
  switch (type) {
    case '数字':
      return bareFigure(text, unitOf(label))
    case '金额':
      return bareFigure(text)
    case '多选':
      return parts.join('、')
    case '日期区间':
      // Two days give "2026-03-01 至 2026-03-05"; with one end still open, the other day stands
      // alone without the separator.
      return parts.filter(Boolean).join(' 至 ')
    case '明细':
      return tableText(rows)
    case '图片':
    case '附件':
      return files.map(({ name }) => name).join('、')
    case '位置':
      // A photo is enough to make the field count as filled, even with no text. Only the first
      // file is named.
      return [text.trim(), files[0] && `照片：${files[0].name}`].filter(Boolean).join(' ｜ ')
    default:
      // Choices from a picker end here too, so the document's text has the name without `about` or
      // `who`.
      return text.trim()
  }
}

interface Look extends Pick<Field<Entry>, 'kind' | 'note'> {
  control: Control
  start?: string
}

type Details = [totalled: (total: string) => void, amounts: string[]]

function controlOf(each: TemplateField, details: Details): Look {
  const { l: label, t: type } = each
  const hint = `请输入${label}`
  switch (type) {
    case '多行文本':
      return ofText(field.text(label, { hint, lines: 3, max: 5000 }))
    case '日期':
      return { ...ofText(field.date(label)), start: ymd() }
    case '数字':
      return ofText(field.number(label, { hint }))
    case '金额':
      return ofText(field.number(label, { hint: '请输入金额' }))
    case '下拉':
      return list(label, choicesOf(each))
    case '订单':
      // The orders are read when the control is made, so they must be loaded by then. `NO_ORDER`
      // comes first and is thus what the field starts with.
      return { ...list(label, [NO_ORDER, ...orderChoices()]), note: '选择订单后，该笔费用计入订单成本核算' }
    case '单选':
      return ofText(field.one(label, choicesOf(each), { required: true }))
    case '多选':
      return { kind: 'group', control: manyOf(field.many(label, choicesOf(each))) }
    case '日期区间':
      return { kind: 'group', control: dayRange }
    case '人员':
      return picker('👤 点击选择人员 ›', async () => {
        const person = await pickPerson()
        // `&&` passes null and undefined through unchanged, as `picker` treats the two
        // differently.
        return person && { text: person.name, about: person.dept, who: { id: person.id, emp: person.emp } }
      })
    case '部门':
      return picker('🏢 点击选择部门 ›', async () => {
        const dept = await pickDept()
        return dept && { text: dept.n, about: '组织架构', who: { id: dept.id ?? 0 } }
      })
    case '客户':
    case '供应商':
      return { control: archiveControl(type) }
    case '位置':
      return { control: locationControl() }
    case '明细':
      return { kind: 'group', control: detailTable(each, ...details) }
    case '图片':
    case '附件':
      return { kind: 'group', control: fileChooser(each) }
    case '说明文字':
      // Shows the first of these that isn't empty.
      return { kind: 'group', control: () => callout(each.opt || label || type) }
    default:
      return ofText(field.text(label, { hint, max: 500 }))
  }
}

/** A field of the kit that holds one text. */
function ofText({ kind, control }: Field<unknown>): Look {
  return {
    kind,
    // A cleared field may answer null or undefined, which becomes an empty text instead of the
    // word "null". A zero stays "0".
    control: ({ text }, hold, id) => control(text, (next) => hold({ text: String(next ?? '') }), id),
  }
}

/**
 * Starting with the first option means the field is filled from the outset. With no options the
 * start is undefined, and `formFieldOf` makes it an empty text.
 */
const list = (label: string, options: string[]): Look => ({
  ...ofText(field.select(label, options, { required: true })),
  start: options[0],
})

function manyOf({ control }: Field<string[]>): Control {
  // The choices live in `parts`; `text` stays empty, and `valueText` doesn't read it for this
  // type.
  return ({ parts = [] }, hold, id) =>
    control(parts, (next) => hold({ text: '', parts: next as string[] }), id)
}

/**
 * One field serves both ends of a range, since value and id are given to its control at each call.
 */
const day = field.date('')

/**
 * Each end passes the other one along when it changes; otherwise choosing one day would erase the
 * other.
 */
const dayRange: Control = ({ parts: [from = '', to = ''] = [] }, hold, id) =>
  html`<div class="day-range" id=${id}>
    <label class="unseen" for="${id}-from">开始日期</label>
    ${day.control(from, (next) => hold({ text: '', parts: [next as string, to] }), `${id}-from`)} 至
    <label class="unseen" for="${id}-to">结束日期</label>
    ${day.control(to, (next) => hold({ text: '', parts: [from, next as string] }), `${id}-to`)}
  </div>`

/** `pick` answers null for "清空", and undefined when the value is to stay. */
function picker(placeholder: string, pick: () => Promise<Entry | null | undefined>): Look {
  const control: Control = ({ text, about }, hold, id) => {
    const choose = async () => {
      const next = await pick()
      // Clearing holds a fresh entry, so `about` and `who` disappear together with the text.
      if (next !== undefined) hold(next ?? { text: '' })
    }
    return html`<button type="button" id=${id} class="btn" @click=${choose}>
      ${text ? `${text}（${about}）` : placeholder}
    </button>`
  }
  return { control }
}

function archiveControl(type: '客户' | '供应商'): Control {
  return ({ text, about }, hold, id) => {
    const choose = async () => {
      const entry = await pickEntity(type)
      // Closing the dialog without a choice keeps the earlier record.
      if (entry) hold(entry)
    }
    // The input is readonly and opens the dialog when clicked, so a name can't be typed in without
    // a record behind it.
    return html`<div class="search-line">
        <input id=${id} readonly placeholder="点击选择${type}" .value=${text} @click=${choose} />
        <button type="button" class="btn small" @click=${choose}>选择${type}</button>
      </div>
      <p class="note">${about || `从${type}档案中选择，自动带出联系人与电话`}</p> `
  }
}
