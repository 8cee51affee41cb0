/** The fields that a work log asks for. */
import { editOf } from '../../../api/edits'
import type { Stored } from '../../../api/records'
import { rowsOf } from '../../../api/messaging/work-log-rules'
import { adding, button, notes } from '../../kit/page'
import { ask, askText, say } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { mirror } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, show } from '../../shell/routing/routing'

/**
 * The screens for reading and writing logs share this list and take their labels and form entries
 * from it. Wait for it with `ready` before reading it.
 */
export const WORK_LOG_FIELDS = mirror('workLogFields')

type LogField = Stored<'workLogFields'>

export async function vWorklogTpl() {
  // The same right decides whether the list of logs offers the template tab. Change both together,
  // or the tab leads to a refusal.
  if (!may({ role: 'manager', module: 'chat', edit: true })) return say('仅管理员/主管可设置日志模板')
  await ready([WORK_LOG_FIELDS])
  drawPage(
    {
      back: ['返回日志', () => show('vWorklog')],
      title: '⚙️ 工作日志模板',
      sub: `${WORK_LOG_FIELDS.length} 个字段 · 可增删改`,
    },
    rows(WORK_LOG_FIELDS, fieldRow, '还没有字段'),
    notes('模板字段决定"写日志"页面显示哪些填写项', '已提交的历史日志内容不受影响', '仅管理员/主管可修改'),
    adding('+ 新增字段', () => editField()),
  )
}

function fieldRow(field: LogField) {
  return row({
    title: field.label,
    mark: field.req && tag('必填', 'red'),
    text: `提示语：${field.ph} · ${field.rows} 行 · ${field.req ? '必填' : '选填'}`,
    buttons: [
      button('编辑', () => editField(field), 'small'),
      button('删除', () => deleteField(field), 'small danger'),
    ],
  })
}

/**
 * Asks for one property after another and saves only at the end, so cancelling any of the first
 * three questions leaves everything as it was. The last question is different: there, cancelling
 * is the answer "optional", and the field is saved.
 */
async function editField(old?: LogField) {
  const label = await askText('字段名称（如 客户拜访记录）', old?.label)
  if (label === null) return
  if (!label.trim()) return say('字段名称不能为空')
  const ph = await askText('提示语（输入框里的灰字提示）', old?.ph)
  if (ph === null) return
  // The answer is text, which `rowsOf` converts before saving. A new field suggests 3.
  const lines = await askText('输入框行数（1 = 单行输入，3-5 = 多行）', String(old?.rows ?? 3))
  if (lines === null) return
  const req = await ask('这个字段是否必填？\n确定=必填，取消=选填')
  const field = { label, ph, rows: rowsOf(lines), req }
  // An existing field is named by its key, beside what `editOf` makes of the old and new values. A
  // new one is sent whole, without a key.
  await saved(apiPost('/worklog/field/save', old ? { key: old.key, ...editOf(old, field) } : field))
}

async function deleteField({ key, label }: LogField) {
  if (await ask(`删除字段「${label}」？`)) await saved(apiPost('/worklog/field/del', { id: key }))
}
