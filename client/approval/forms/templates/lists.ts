/** The two lists of templates: the manager with export and import, and the list that leads to the fields. */
import { flowOf } from '../../../../api/approval/flows'
import type { Template } from '../../../../api/approval/model'
import { html, actions, adding, button, link, links, card, note, notes } from '../../../kit/page'
import { ask, askText, say } from '../../../kit/dialogs'
import { field, form, section, fieldStack } from '../../../kit/form'
import { apiPost } from '../../../shell/requests/rest'
import { row, rows } from '../../../kit/records'
import { drawPage, show } from '../../../shell/routing/routing'
import { confirmSheet } from '../controls'
import { openDesign, saveDesign, TO_GALLERY } from '../designing'
import { FLOWS, TEMPLATES, templatesInOrder } from '../records'
import { exportTemplates, importTemplates } from './transfer'

/**
 * The pasted text and whether the import is open live as long as this visit to the screen, outside
 * the drawing function, so that they outlast each drawing.
 */
export async function vTplManage() {
  if (!(await openDesign())) return
  const pasted = form({ json: field.text('模板 JSON', { lines: 5, hint: '粘贴模板 JSON（导出的内容）' }) })
  let isImporting = false
  // Runs with the outcome of the save: success empties and closes the import, failure keeps it
  // open with its text. Text that is refused before sending never gets here, so the import stays
  // as it is then too.
  const imported = (ok: boolean) => {
    if (ok) pasted.reset()
    isImporting = !ok
  }

  // The flow is found by the template's name and not by an id, so the number of nodes shown
  // depends on both bearing the same name.
  const templateRow = (template: Template) => {
    const { id, name, fields } = template
    const flow = flowOf(FLOWS, name)
    const rename = () => renameTemplate(template, { question: '重命名模板：', taken: '已存在同名模板' })
    const remove = async () =>
      (await ask(`删除模板「${name}」？\n已有单据与流程配置不受影响`)) &&
      saveDesign(apiPost('/approval/template/delete', { id }), `已删除模板：${name}`)
    return row({
      title: name,
      text: fields.map(({ l }) => l).join('、'),
      end: `${fields.length} 字段 ｜ ${flow ? `${flow.nodes.length} 节点` : '无流程'}`,
      buttons: [
        button('✏️ 编辑字段', () => show('vFTplEdit', id), 'small main'),
        button('🏷 改名', rename, 'small'),
        button('🗑 删除', remove, 'small danger'),
      ],
    })
  }

  drawPage(() => [
    { back: TO_GALLERY, title: '📚 模板管理', sub: `${TEMPLATES.length} 个单据模板` },
    rows(templatesInOrder().map(templateRow)),
    section(
      '备份与迁移',
      actions(
        button('📤 导出模板', exportTemplates),
        button('📥 导入模板', () => (isImporting = !isImporting)),
      ),
      isImporting && pasted.view('确认导入', ({ json }) => importTemplates(json, imported)),
    ),
    notes(
      '删除模板不会删除已有单据与流程配置',
      '改名为同步更新关联流程与历史单据类型',
      '导出内容含字段与审批节点，可迁移到其他设备',
    ),
  ])
}

/**
 * Draws the same templates in the same order as the manager, but as cards that spell out each
 * field's type, with a star on the required ones.
 */
export async function vFTpl() {
  if (!(await openDesign())) return
  drawPage(() => [
    { back: TO_GALLERY, title: '审批单模板', sub: '自定义单据字段 · 控件类型' },
    html`<div class="two">${templatesInOrder().map(listCard)}</div>`,
    adding('+ 新增单据类型', addTemplate),
    note(
      '* 表示必填。字段设计决定审批单提交/审批时展示的表单项与控件类型（单行文本、多行文本、数字、日期、下拉、金额、人员、附件）。',
    ),
  ])
}

/**
 * Renaming and deleting send the same requests as in the manager; just the questions and messages
 * are worded differently.
 */
function listCard(template: Template) {
  const { id, name, fields } = template
  const words = {
    question: '新的单据名称（如 请假单 / 加班单 / 报价单）',
    taken: '名称已存在',
    after: '\n关联审批流程与历史单据已同步',
  }
  const remove = async () =>
    (await confirmSheet(`确定删除单据类型「${name}」？`, [
      `含 ${fields.length} 个字段配置`,
      '已提交的审批单不受影响',
    ])) && saveDesign(apiPost('/approval/template/delete', { id }), `已删除单据类型：${name}`)
  return card(
    name,
    fieldStack(
      note(fields.map(({ l, t, req }) => `${l}(${t}${req ? '*' : ''})`).join(' · ')),
      button('设计字段', () => show('vFTplEdit', id), 'small'),
    ),
    links(
      `${fields.length} 个字段`,
      link('重命名', () => renameTemplate(template, words)),
      link('删除', remove),
    ),
  )
}

/**
 * A cancelled question and a name of nothing but spaces both end here without a request.
 */
async function addTemplate() {
  const name = (await askText('新单据类型名称（如 采购申请）'))?.trim()
  if (name) await saveDesign(apiPost('/approval/template/add', { name }), `已新增单据类型：${name}`)
}

/**
 * What the two lists word differently when renaming. `after` is added to the message of success,
 * and stands for nothing when left out.
 */
interface Words {
  question: string
  taken: string
  after?: string
}

/**
 * The order of the checks matters. The unchanged name has to leave first, because the search for a
 * namesake goes through all templates, this one included, and would report its own name as taken.
 * Spaces are cut before both, so " 请假单 " typed for 请假单 changes nothing.
 */
async function renameTemplate({ id, name: oldName }: Template, { question, taken, after = '' }: Words) {
  const name = (await askText(question, oldName))?.trim()
  if (!name || name === oldName) return
  if (TEMPLATES.some((other) => other.name === name)) return say(taken)
  await saveDesign(apiPost('/approval/template/rename', { id, name }), `已重命名为：${name}${after}`)
}
