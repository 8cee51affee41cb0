/** The designer's tab "表单设计": the palette of controls, the form's fields, and the editor of one field. */
import type { Field, FieldType } from '../../../../api/approval/model'
import { isChoice, optionsOfField } from '../../../../api/approval/templates'
import { html, actions, button, link, moveButtons, card, panel, empty, note, toast } from '../../../kit/page'
import { askText, say, sheet } from '../../../kit/dialogs'
import { typing } from '../../../kit/half-written'
import { rows } from '../../../kit/records'
import { device } from '../../../shell/storage/device'
import { captioned, textBox, textField } from '../controls'
import { formNotice } from '../form-notices'
import { change, FREE_DOC, relabel, renameOptions } from './draft'
import { fieldStack } from '../../../kit/form'

/**
 * Draws the form tab from FREE_DOC and turns clicks into edits of it, which all go through
 * `change`. A palette button asks for a name, and for options or wording where the type has them,
 * before the new field is pushed. Moving and deleting act on the list at once, while the field
 * editor works on a draft of its own and writes to the field on saving, so cancelling leaves the
 * field as it was. Saving also passes the new label and option names to the draft module before
 * the field itself is overwritten.
 */
const PALETTE = {
  单行文本: '📝',
  多行文本: '📄',
  数字: '🔢',
  金额: '💰',
  单选: '🔘',
  多选: '☑️',
  下拉: '📋',
  日期: '📅',
  日期区间: '📆',
  图片: '🖼️',
  附件: '📎',
  人员: '👤',
  部门: '🏢',
  位置: '📍',
  说明文字: 'ℹ️',
}
/**
 * The four added types have an icon but no palette button: a field that already has such a type is
 * shown properly, yet can't be added here.
 */
const ICONS: Record<string, string> = { ...PALETTE, 明细: '📊', 客户: '🏬', 供应商: '🏭', 订单: '🧾' }
const FOLDED_OPTIONS = 3

/**
 * Kept outside the editor, so the choice to fold carries over from one field to the next. With 5
 * options, folding shows 3 and a note about the other 2.
 */
let optionsFolded = false

export function formTab() {
  const { name, fields } = FREE_DOC
  const folded = device.get('ly_ctrlside') === '1'
  const togglePalette = () => device.set('ly_ctrlside', folded ? '0' : '1')
  return html`<div class="form-design ${folded ? 'folded' : ''}">
    <section class="card palette">
      <button type="button" title="折叠/展开" aria-expanded=${!folded} @click=${togglePalette}>
        <b>控件库</b>${folded ? '»' : '«'}
      </button>
      <div>
        ${Object.entries(PALETTE).map(
          ([type, icon]) =>
            html`<button type="button" title=${type} @click=${() => addField(type as FieldType)}>
              <span aria-hidden="true">${icon}</span><small>${type}</small>
            </button>`,
        )}
      </div>
    </section>
    ${fieldStack(
      panel(
        captioned(
          html`<span class="must">模板名称</span>`,
          textBox('模板名称', name, (text) => change(() => (FREE_DOC.name = text)), {
            hint: '如 采购申请单',
          }),
        ),
      ),
      fields.length > 0 && formNotice(name, fields),
      card(
        `表单内容 · ${fields.length}`,
        rows(fields, fieldRow, empty('还没有控件，点击控件库中的控件即可添加')),
      ),
    )}
  </div>`
}

function fieldRow(field: Field, at: number) {
  const { fields } = FREE_DOC
  const { l, t, req, opt } = field
  const remove = () => change(() => fields.splice(at, 1))
  return html`<div class="row field-row">
    <span class="lead">${ICONS[t] ?? '▪'}</span>
    <div class="main">
      <b class=${req ? 'must' : ''}>${l}</b>
      <p>${t}${opt ? ` · ${isChoice(field) ? optionsOfField(field).join(' / ') : opt}` : ''}</p>
    </div>
    ${moveButtons(fields, at, l, change)}
    <button class="icon" title="编辑" aria-label="编辑${l}" @click=${() => editField(field)}>✎</button>
    <button class="icon" title="删除" aria-label="删除${l}" @click=${remove}>✕</button>
  </div>`
}

async function addField(t: FieldType) {
  const l = (await askText(`「${t}」字段名称：`))?.trim()
  if (!l) return
  // Conditions and node rights refer to a field by its label, so two fields with the same label
  // could not be told apart.
  if (FREE_DOC.fields.some((field) => field.l === l)) return say('字段已存在')
  let opt = ''
  if (isChoice({ t })) {
    const typed = (await askText('选项（用 / 分隔）', '选项1/选项2')) ?? ''
    // The answer is parsed and joined again; if no option comes out of it, the two samples are
    // used, so a choice field never starts without options.
    opt = optionsOfField({ opt: typed }).join('/') || '选项1/选项2'
  }
  if (t === '说明文字') opt = (await askText('说明内容', '请阅读以下说明后再提交'))?.trim() ?? ''
  change(() => FREE_DOC.fields.push({ l, t, req: t !== '说明文字', opt }))
}

function editField(field: Field) {
  // `was` keeps the name an option had at opening, by which saving tells a renamed option from an
  // added one.
  const options: Option[] = optionsOfField(field).map((text) => ({ text, was: text }))
  if (!options.length) options.push({ text: '选项1' }, { text: '选项2' })
  const draft = { label: field.l, wording: field.opt ?? '', options }
  const entry = typing(
    () => draft,
    (before) => Object.assign(draft, before),
  )

  sheet(`编辑字段 · ${field.t}`, (box) => {
    const saveField = () => {
      // Read at saving and not earlier, because the restoring callback above can put another
      // `options` array into the draft.
      const { label, wording, options } = draft
      const l = label.trim()
      if (!l) return say('请填写字段名称')
      // The field itself is left out of the comparison, or saving without a new label would be
      // refused.
      if (FREE_DOC.fields.some((other) => other !== field && other.l === l)) return say('字段已存在')
      const opt = isChoice(field)
        ? optionsOfField({ opt: options.map(({ text }) => text).join('/') }).join('/')
        : wording
      if (isChoice(field) && !opt) return say('请至少填写 1 个选项')
      box.close()
      return change(() => {
        // An option opened as "A" and now "B " gives the pair A, B. An added option has no `was`
        // and an emptied one no text, so neither gives a pair.
        const renamed = options.flatMap(({ was, text }) =>
          was && text.trim() ? [[was, text.trim()] as const] : [],
        )
        if (isChoice(field)) renameOptions(field, new Map(renamed))
        // Has to run before the assignment below: afterwards `field.l` would already be the new
        // label and the old one would be lost.
        relabel(field.l, l)
        Object.assign(field, { l, opt })
      })
    }
    return html`<div id="${entry.id}-field" @input=${entry.touch}>
      ${fieldStack(
        textField('字段名称', draft.label, (text) => (draft.label = text)),
        isChoice(field) && optionList(draft.options, entry.touch),
        field.t === '说明文字' &&
          textField('说明内容', draft.wording, (text) => (draft.wording = text), { lines: 4 }),
        actions(button('取消', box.close), button('保存', saveField, 'main')),
      )}
    </div>`
  })
}

interface Option {
  text: string
  /** What it was called when the editor was opened. */
  was?: string
}

/**
 * Works on the draft's own array, in place. Adding and removing call `changed` themselves, since a
 * click on a button raises no input event for the surrounding element to catch.
 */
function optionList(options: Option[], changed: () => void) {
  // Cut from the front, so a position among the shown options is also the position in the full
  // list, which `removeOption` relies on.
  const shown = optionsFolded ? options.slice(0, FOLDED_OPTIONS) : options
  const addOption = () => {
    options.push({ text: `选项${options.length + 1}` })
    // With three options and the list folded, the new fourth one would otherwise be hidden.
    optionsFolded = false
    changed()
  }
  const removeOption = (at: number) => {
    if (options.length === 1) return toast('至少保留 1 个选项', false)
    options.splice(at, 1)
    changed()
  }
  return captioned(
    `选项（${options.length}）`,
    [
      shown.map(
        (option, at) =>
          html`<div class="in-line">
            <span>${at + 1}</span>${textBox(`选项 ${at + 1}`, option.text, (text) => (option.text = text))}
            <button class="icon" aria-label="删除选项 ${at + 1}" @click=${() => removeOption(at)}>✕</button>
          </div>`,
      ),
      shown.length < options.length && note(`还有 ${options.length - shown.length} 个选项已折叠`),
      button('＋ 添加选项', addOption, 'small'),
    ],
    link(optionsFolded ? '展开全部 ▾' : '折叠 ▴', () => (optionsFolded = !optionsFolded)),
  )
}
