/** The community's sections, as the administrator arranges them. */
import type { Section } from '../../../api/messaging/community'
import { adding, button, notes } from '../../kit/page'
import { ask, say } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { mirror } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, show } from '../../shell/routing/routing'

/**
 * Holds the shared list of sections and the two pages on which an administrator arranges them. The
 * feed and the posting page read the same list and leave out sections that are switched off. Both
 * pages here check the role before they load or draw anything. Switching, deleting and saving go
 * to the back end through saved; this code does not change the list itself.
 */
export const SECTIONS = mirror('commSections')

/**
 * Exactly one space stands between two icons; a double one would add an empty choice to the form.
 */
const ICONS = '💬 🔧 🦺 🎉 💡 📢 📚 🏆 🍜 ⚽ 🎨 🚗'.split(' ')
const ADMIN_ONLY = '仅管理员可设置社区板块'

export async function vCommSections() {
  if (!may({ role: 'admin', module: 'chat', edit: true })) return say(ADMIN_ONLY)
  await ready([SECTIONS])
  drawPage(
    {
      back: ['返回社区', () => show('vCommunity')],
      title: '⚙️ 社区板块设置',
      sub: `${SECTIONS.length} 个板块 · 仅管理员可改`,
    },
    rows(SECTIONS, sectionRow, '还没有板块'),
    notes(
      '板块用于给社区动态分类，发布时必选一个',
      '停用后该板块不再出现在发布选项，历史动态保留',
      '仅管理员可进入本页设置',
    ),
    adding('+ 新增板块', () => show('vCommSecEdit')),
  )
}

/**
 * Sections that are switched off stay in this list with a mark in the title, since this is where
 * they can be switched on again.
 */
function sectionRow(section: Section) {
  const { id, icon, name, desc, on } = section
  return row({
    title: `${icon} ${name}${on ? '' : '（已停用）'}`,
    text: desc || '—',
    buttons: [
      button(on ? '停用' : '启用', () => toggleSection(section), 'small'),
      button('编辑', () => show('vCommSecEdit', id), 'small'),
      button('删除', () => deleteSection(section), 'small danger'),
    ],
  })
}

/**
 * Sends the opposite of the state shown, so a section that is on goes out with on: false.
 */
const toggleSection = ({ id, on }: Section) => saved(apiPost('/comm/section/switch', { id, on: !on }))

async function deleteSection({ id, name }: Section) {
  // Nothing is sent unless the user agrees.
  if (await ask(`删除板块「${name}」？\n已有动态保留，但不再显示分类`))
    await saved(apiPost('/comm/section/del', { id }))
}

/**
 * One form serves for adding and editing. Without an id, or with one that is not in the list, old
 * is undefined: the fields start empty, the icon is the speech bubble and the title speaks of a
 * new section.
 */
export async function vCommSecEdit(id?: number) {
  if (!may({ role: 'admin', module: 'chat', edit: true })) return say(ADMIN_ONLY)
  await ready([SECTIONS])
  const old = SECTIONS.find((each) => each.id === id)
  const toSections = (): Promise<void> => show('vCommSections')
  const fields = form({
    name: field.text('板块名称', {
      required: '请填写板块名称',
      hint: '如 技术交流',
      value: old?.name,
      max: 30,
    }),
    icon: field.one('图标', ICONS, { value: old?.icon ?? '💬' }),
    desc: field.text('板块说明', { hint: '这个板块发什么内容', value: old?.desc, max: 200 }),
  })
  // A function, so that the fields are read at the moment of saving and not when the page is
  // drawn. The id goes along for an existing section alone; that is what tells a change from an
  // addition.
  const body = () => fields.body(old && { id: old.id }, ({ icon = '💬', ...texts }) => ({ ...texts, icon }))
  drawPage(
    { back: ['返回板块设置', toSections], title: old ? '编辑板块' : '新增板块' },
    fields.panel('保存板块', ({ name, icon = '💬' }) =>
      saved(apiPost('/comm/section/save', body()), {
        alert: true,
        done: `板块已保存：${icon} ${name}`,
        next: toSections,
      }),
    ),
  )
}
