/** Templates of announcements. */
import { ANNOUNCEMENT_TYPES } from '../../../api/messaging/announcement-rules'
import type { AnnouncementTemplate } from '../../../api/messaging/announcements'
import { adding, button } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { mirror } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, show } from '../../shell/routing/routing'
import { TO_LIST } from './words'

/**
 * Lists the templates of announcements and lets the user apply, edit, add or delete one. Both
 * screens wait for the same mirrored list before they draw from it. Applying a template only
 * passes its id to `vAnnEdit`; saving and deleting go through the back end and name the list as
 * the next screen.
 */
export const ANNOUNCEMENT_TEMPLATES = mirror('annTemplates')

export async function vAnnTpl() {
  await ready([ANNOUNCEMENT_TEMPLATES])
  drawPage(
    { back: TO_LIST, title: '📋 公告模板', sub: `${ANNOUNCEMENT_TEMPLATES.length} 个模板 · 一键套用` },
    rows(
      ANNOUNCEMENT_TEMPLATES,
      ({ id, name, type, title, body }) =>
        row({
          title: name,
          mark: tag(type, 'blue'),
          text: [`标题：${title}`, `${body.slice(0, 50).replaceAll('\n', ' ')}…`],
          buttons: [
            button('✍️ 套用发布', () => show('vAnnEdit', id), 'small main'),
            button('编辑', () => show('vAnnTplEdit', id), 'small'),
          ],
        }),
      '还没有模板',
    ),
    adding('+ 新增模板', () => show('vAnnTplEdit')),
  )
}

/**
 * A function rather than a call, so that the way back, saving and deleting can each open the list
 * when their turn comes.
 */
const toTemplates = (): Promise<void> => show('vAnnTpl')

export async function vAnnTplEdit(id?: number) {
  // The form takes its values from the list once, when it is built, so the list has to be there
  // first.
  await ready([ANNOUNCEMENT_TEMPLATES])
  // Without an id, or with one that the list doesn't have, this is undefined: the form then starts
  // empty with the type 通知, shows no delete button and sends no id.
  const old = ANNOUNCEMENT_TEMPLATES.find((each) => each.id === id)
  const required = '模板名称、标题、正文都要填写'
  const fields = form({
    name: field.text('模板名称', { required, hint: '如 放假通知', value: old?.name, max: 50 }),
    type: field.one('公告类型', ANNOUNCEMENT_TYPES, { required: true, value: old?.type ?? '通知' }),
    title: field.text('标题模板（可用 {变量}）', { required, value: old?.title, max: 200 }),
    body: field.text('正文模板', {
      required,
      lines: 10,
      value: old?.body,
      note: '提示：正文中用 {节日}、{日期} 这类占位符，发布时手动替换即可',
    }),
  })
  drawPage(
    { back: ['返回模板列表', toTemplates], title: old ? '编辑模板' : '新增模板' },
    fields.panel(
      '保存模板',
      (values) =>
        saved(apiPost('/ann/tpl/save', fields.body(old && { id: old.id })), {
          alert: true,
          done: `模板已保存：${values.name}`,
          next: toTemplates,
        }),
      { beside: old && button('删除该模板', () => deleteTemplate(old), 'danger') },
    ),
  )
}

async function deleteTemplate({ id, name }: AnnouncementTemplate) {
  // Nothing is sent unless the user agrees.
  if (await ask(`删除模板「${name}」？`)) await saved(apiPost('/ann/tpl/del', { id }), { next: toTemplates })
}
