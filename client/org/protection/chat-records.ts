/** What the chats have brought together: their files, and their records to export or clear. */
import { sum } from '../../../api/money'
import { isEmployee } from '../../../api/org/who'
import { button, card, empty, note, notes, toast } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { downloadContent, FILE_KINDS, fileKind, fileMeta } from '../../kit/file-kinds'
import { saveFile } from '../../kit/files'
import { kpi, kpis, tag, row, rows } from '../../kit/records'
import { type Chat, CHATS, peerOf } from '../../messaging/chats/chats'
import { clearChat } from '../../messaging/chats/receiving'
import { type Attachment, loadAllMessages, MESSAGES } from '../../messaging/chats/messages'
import { drawPage, here, screenNow, to, show } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { deptHeadsOf, DEPTS } from '../departments/departments'
import { type Employee, EMPLOYEES } from '../people/employees'
import { filters, matches } from './my-files'
import { myRecord } from '../people/myself'

/** The chats that the user may see, by their ids. */
export function myChatIds(): string[] {
  // Empty for a user without an employee record, who then sees nothing but the chat `all`, unless
  // the role is admin.
  const { dept } = myRecord()
  const heads = DEPTS.find(({ n }) => n === dept)?.heads ?? []
  // Near are the people of the user's own department and its heads, who may themselves be in
  // another one.
  const isNear = (employee: Employee) =>
    employee.dept === dept || heads.some((head) => isEmployee(head, employee))
  const isSeen = ({ id, name, type, ckey }: Pick<Chat, 'id' | 'name' | 'type' | 'ckey'>) => {
    if (state.role === 'admin' || id === 'all') return true
    if (!dept) return false
    // 生产部群 becomes 生产部. The names are compared both ways, so 生产群 also fits the department 生产部. A
    // chat called just 群 leaves an empty text, which is part of every name and therefore has to be
    // ruled out.
    const group = name.replace('群', '')
    if (type === '部门') return group.includes(dept) || (group !== '' && dept.includes(group))
    if (type !== '单聊') return false
    const peer = peerOf({ ckey })
    // Once the chat names its peer by id, that alone decides; the name is not tried afterwards,
    // since two people may share one.
    if (peer) return EMPLOYEES.some((each) => each.userId === peer && isNear(each))
    // The demonstration's chats know their people by name.
    return EMPLOYEES.some((each) => each.name === name && isNear(each)) || deptHeadsOf(dept).includes(name)
  }
  return CHATS.filter(isSeen).map(({ id }) => id)
}

function myChats() {
  const ids = new Set(myChatIds())
  return CHATS.filter(({ id }) => ids.has(id))
}

interface ChatFile {
  chat: string
  file: Attachment
  time: string
}

/**
 * The filters live outside the page function, because a change of filter draws the whole page
 * again and they must outlast that.
 */
let searched = ''
let shownKind = '全部'
/** The files that are shown, as `downloadShown` counts them. */
let shown: ChatFile[] = []

export async function vFileCenter() {
  // The files are read out of `MESSAGES`, so the messages have to be loaded before the next step.
  await here(loadAllMessages(myChatIds()))
  // All files that have a name, before filtering. The figures by kind are counted from this list
  // and so stay the same while the user searches.
  const files = myChats().flatMap(({ id, name }) =>
    (MESSAGES[id] ?? []).flatMap(({ file, time = '' }) => (file?.name ? [{ chat: name, file, time }] : [])),
  )
  // The order is turned round after filtering, and this same array feeds the rows. A row's index
  // is what its button hands to `downloadShown`, so the array must not be reordered without
  // drawing again.
  shown = files.filter(({ file }) => matches(file.name, searched, shownKind)).toReversed()
  const filtered = searched || shownKind !== '全部'
  drawPage(
    { back: ['返回', () => show('vMine')], title: '📂 文件中心', sub: '全部聊天文件汇总' },
    kpis(
      FILE_KINDS.map((kind) => kpi(kind, files.filter(({ file }) => fileKind(file.name) === kind).length)),
    ),
    ...filters(searched, shownKind, (query, kind) => {
      ;[searched, shownKind] = [query, kind]
      // The new filters are already stored, so this call picks them up by itself.
      vFileCenter()
    }),
    card(
      `文件（${shown.length}）`,
      rows(
        shown.map(fileRow),
        empty(
          filtered ? '无匹配文件' : '暂无聊天文件',
          !filtered && [
            note('聊天里收发的文件会汇总到这里'),
            button('去聊天', to('vChatList'), 'small main'),
          ],
          '📂',
        ),
      ),
    ),
  )
}

function fileRow({ chat, file, time }: ChatFile, at: number) {
  return row({
    icon: fileMeta(file.name)[0],
    title: file.name,
    text: `${chat} · ${file.size} · ${time}`,
    end: button('下载', () => downloadShown(at), 'small'),
  })
}

export function downloadShown(at: number) {
  // An index beyond the list passes an empty attachment on instead of throwing.
  downloadContent(shown[at]?.file ?? {})
}

export async function vChatRecords() {
  await here(loadAllMessages(myChatIds()))
  const chats = myChats()
  // A chat with no entry in `MESSAGES` counts as 0.
  const total = sum(chats, ({ id }) => MESSAGES[id]?.length ?? 0)
  drawPage(
    { back: ['返回', () => show('vMine')], title: '💾 聊天记录', sub: '全局保存 · 本地持久化' },
    card(
      `会话记录（${chats.length}）`,
      rows(
        chats.map(({ id, name, type }) =>
          row({
            icon: '💬',
            title: name,
            mark: tag(type),
            text: `${MESSAGES[id]?.length ?? 0} 条消息 · 已本地保存`,
            buttons: [
              button('导出', () => exportChat(id), 'small'),
              button('清空', () => emptyChat(id), 'small danger'),
            ],
          }),
        ),
        empty('暂无会话', undefined, '💬'),
      ),
    ),
    notes(
      '聊天记录保存在本机，重启 App 后仍然保留',
      '文本/图片/视频/文件消息均保存',
      `共 ${chats.length} 个会话 · ${total} 条消息`,
      '可导出单会话为 JSON（不含文件内容）',
    ),
  )
}

export function exportChat(id: string) {
  const name = CHATS.find((chat) => chat.id === id)?.name
  // Takes the messages as they are in memory and loads none. Of a file just its name goes along,
  // and a message without one gets null, since JSON would drop an undefined field.
  const messages = (MESSAGES[id] ?? []).map(({ n, t, time, file }) => ({
    who: n,
    text: t,
    time,
    file: file?.name ?? null,
  }))
  const text = JSON.stringify({ chat: name ?? id, messages }, null, 2)
  saveFile(`${name ?? 'chat'}-记录.json`, new Blob([text], { type: 'application/json' }))
  toast('已导出')
}

export async function emptyChat(id: string) {
  // The question comes before anything is looked up or changed, so declining leaves the chat as it
  // is.
  if (!(await ask('清空该会话的全部消息？不可恢复', '清空'))) return
  const chat = CHATS.find((each) => each.id === id)
  // Remembered before the clearing, which takes time: a user who has moved on meanwhile is not
  // brought back to this page.
  const stillShown = screenNow()
  // Ends without a message when the chat is no longer in the list or `clearChat` answers that it
  // did not clear.
  if (!chat || !(await clearChat(chat))) return
  toast('已清空')
  if (stillShown()) await vChatRecords()
}
