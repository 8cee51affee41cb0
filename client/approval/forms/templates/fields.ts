/** The fields of one template, added and deleted one at a time. */
import { type Field, FTYPES } from '../../../../api/approval/model'
import { attachmentLimits } from '../../../../api/approval/templates'
import { html, button, link, card, empty } from '../../../kit/page'
import { say } from '../../../kit/dialogs'
import { addingBelow, field, form, type Values } from '../../../kit/form'
import { row, rows } from '../../../kit/records'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { gotoFlowForType } from '../classic/draft'
import { confirmSheet } from '../controls'
import { openDesign, saveDesign } from '../designing'
import { formNotice } from '../form-notices'
import { TEMPLATES } from '../records'

/**
 * The inputs stay the same whatever type is chosen; `fieldOf` later drops those that don't belong
 * to it. The keys are those of a Field except `need`, which becomes `req` there.
 */
const NEW_FIELD = {
  l: field.text('字段名称', { hint: '如 申请事由', required: true, max: 40 }),
  t: field.select('控件类型', FTYPES, { value: FTYPES[0], required: true }),
  need: field.select('是否必填', ['必填', '选填'], { value: '必填', required: true }),
  opt: field.text('下拉选项（仅下拉类型填）', { hint: '如 事假/病假/年假' }),
  acc: field.text('允许格式（仅附件类型）', {
    value: 'jpg,png,pdf,doc,docx,xls,xlsx',
    hint: '如 jpg,png,pdf',
  }),
  size: field.number('单文件上限 MB', { value: 10, min: 1 }),
  max: field.number('最多上传文件数（仅附件类型）', { value: 5, min: 1, whole: true }),
}

/**
 * Nothing is drawn unless `openDesign` gives its consent. The form is made once, outside the
 * drawing function, so that drawing the page again doesn't replace it and lose what was typed.
 */
export async function vFTplEdit(id: string) {
  if (!(await openDesign())) return
  const entry = form(NEW_FIELD)
  const back = ['返回模板列表', () => show('vFTpl')] as const

  // Compares with the fields of the page as drawn, since a label is what a field is deleted by and
  // two alike couldn't be told apart. The inputs are emptied after a successful save; a failed one
  // leaves them for another try.
  function addField(values: Values<typeof NEW_FIELD>, fields: readonly Field[]) {
    if (fields.some(({ l }) => l === values.l)) return say('字段已存在')
    return saveDesign(
      apiPost('/approval/field/add', { id, field: fieldOf(values) }),
      `已添加字段：${values.l}（${values.t}）`,
      (ok) => ok && entry.reset(),
    )
  }

  const delField = async (label: string) =>
    (await confirmSheet(`确定删除字段「${label}」？`, ['已提交的审批单记录不受影响'])) &&
    saveDesign(apiPost('/approval/field/delete', { id, label }), `已删除字段：${label}`)

  const fieldRow = (each: Field) =>
    row({
      title: html`<span class=${each.req ? 'must' : ''}>${each.l}</span>`,
      text: html`<span class="lines">${fieldText(each)}</span>`,
      end: link('删除', () => delField(each.l)),
    })

  // The template is looked up by its id at each drawing and not kept from the first, so the list
  // follows TEMPLATES, and a template that has gone meanwhile gives the empty page instead of an
  // error.
  drawPage(() => {
    const template = TEMPLATES.by('id').get(id)
    if (!template) return [{ back }, empty('模板不存在，可能已被删除')]
    const { name, fields } = template
    return [
      { back, title: name, sub: `${fields.length} 个字段` },
      addingBelow('＋ 添加字段'),
      formNotice(name, fields),
      html`<div class="two">
        ${card('字段列表', rows(fields, fieldRow))}
        ${card(
          '添加字段',
          entry.view('+ 添加字段', (values) => addField(values, fields)),
        )}
      </div>`,
      button('⚙️ 配置此单据的审批流程（审批人/传阅/抄送）', () => gotoFlowForType(name)),
    ]
  })
}

/**
 * Turns the inputs into a stored field. An attachment with its formats cleared gets "jpg,png,pdf";
 * a number field gets no formats and 0 for both limits, although the form held 10 and 5. A
 * dropdown without options gets two sample ones.
 */
function fieldOf({ l, t, need, opt, acc, size = 10, max = 5 }: Values<typeof NEW_FIELD>): Field {
  const limits = t === '附件' ? { acc: acc || 'jpg,png,pdf', size, max } : { acc: '', size: 0, max: 0 }
  return { l, t, req: need === '必填', opt: t === '下拉' ? opt || '选项1/选项2' : '', ...limits }
}

function fieldText(each: Field) {
  const { acc, size, max } = attachmentLimits(each)
  const limits = each.t === '附件' ? ` ｜ 允许 ${acc} ｜ ≤${size}MB ｜ 最多 ${max} 个` : ''
  return `控件：${each.t}${each.opt ? ` ｜ 选项：${each.opt}` : ''}${limits}`
}
