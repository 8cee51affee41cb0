/** The message tab: notices, the chats, and a search through all that was said. */
import { sum } from '../../../../api/money'
import { approvalChatItem, circulatedCards, loadInbox } from '../../../approval/documents/centre/inbox'
import {
  html,
  button,
  link,
  callout,
  card,
  empty,
  fold,
  locked,
  page,
  panel,
  type View,
  toast,
} from '../../../kit/page'
import { search } from '../../../kit/choices'
import { type Layer, layer, menu } from '../../../kit/dialogs'
import { upTo99, tag, tinted, row, tapped, tiles } from '../../../kit/records'
import { loadWaitingVisits, visitsToDecide } from '../../../park/access/host'
import { leading } from '../../../shell/words/hints'
import { may, whyNot } from '../../../shell/session/user'
import { device } from '../../../shell/storage/device'
import { chosenHere, drawScreen, here, newest, show, to } from '../../../shell/routing/routing'
import { avatar } from '../../avatar'
import { type Chat, CHATS, loadChats, markRead, openChat, saveChats } from '../chats'
import { dayText } from '../days'
import { fetchNews, clearChat, fault, findEverywhere, fetchMessages } from '../receiving'
import { loadAllMessages, type Message, MESSAGES } from '../messages'
import { newestNotices } from '../../notices/notice-lists'
import { loadServerNotices } from '../../notices/notices'
import './chat-list.css'

/** What the user looks for. Who comes back from a message that was found goes on with the others. */
let sought = { query: '' }
/** What the back end has found for the query: nothing until it has answered, and `null` when it couldn't. */
let elsewhere: Hit[] | null | undefined

/**
 * Draws from what the device holds before any news is asked for, so the tab shows without waiting
 * for the network. `fetchNews` isn't awaited, so notices, visits and the inbox are asked for at
 * the same time.
 */
export async function vChatList() {
  sought = chosenHere({ query: '' })
  await here(loadChats())
  drawScreen(messageTab)
  void fetchNews()
  await here(Promise.all([loadServerNotices(), loadWaitingVisits(), loadInbox()]))
}

/**
 * Without the right to read chats, the search, the unread count and the network warning are left
 * out and a locked panel stands in for the list; the notices and approvals remain. A query of
 * nothing but spaces counts as none.
 */
function messageTab() {
  const mayRead = may('chat.view')
  const unread = mayRead ? sum(CHATS, (chat) => chat.unread) : 0
  return page(
    { title: '💬 消息', sub: unread ? `${unread} 条未读` : undefined },
    fault && mayRead && callout(html`${fault}，显示的是本机保存的消息 ${link('重试', fetchNews)}`, 'amber'),
    mayRead && search(sought.query, '搜索消息 / 文件', searchFor),
    mayRead && sought.query.trim()
      ? found(sought.query.trim())
      : [
          ways(),
          visitsToDecide(),
          newestNotices(),
          circulatedCards(),
          approvalChatItem(),
          mayRead ? chatList() : locked(whyNot('chat.view')),
        ],
  )
}

function ways() {
  return panel(
    tiles([
      { icon: '📞', label: '通话', open: () => show('vCallLog') },
      { icon: '📺', label: '直播记录', open: () => show('vLiveLog') },
      { icon: '📅', label: '视频会议', open: () => show('vMeeting') },
      { icon: '🔴', label: '发起直播', open: () => show('vLive') },
      { icon: '🏢', label: '同事聊天', open: to('vCorpChats'), module: 'chat' },
      { icon: '🎙', label: '多人会议', open: () => show('vMeetHome') },
      { icon: '🏛', label: '会议中心', open: () => show('vMeet') },
    ]),
  )
}

/**
 * The tests exclude one another, so a chat is listed once: a pinned group stands under "pin"
 * alone. Whatever isn't "单聊" counts as a group, "部门" included. The keys are also what the device
 * stores for folded sections, so renaming one forgets its state.
 */
const SECTIONS = [
  ['pin', '置顶', ({ pinned }: Chat) => pinned],
  ['group', '群聊', ({ pinned, type }: Chat) => !pinned && type !== '单聊'],
  ['dm', '单聊', ({ pinned, type }: Chat) => !pinned && type === '单聊'],
] as const
type Section = (typeof SECTIONS)[number][0]

/**
 * A section missing here is open, which is why `chatList` passes `!folded[key]`.
 */
const folded = device.read<Partial<Record<Section, boolean>>>('ly_chatfold', {})

function chatList(): View {
  if (!CHATS.length)
    return empty(
      '暂无会话',
      html`<p>${leading('去「同事聊天」或「好友」发起聊天', 'vCorpChats', 'vFriendList')}</p>`,
      '💬',
    )
  // A sorted copy, so that `CHATS` keeps its own order. The sort is stable: with 0, 3 and 0
  // unread, the second chat moves to the top and the other two stay as they were.
  const ordered = CHATS.toSorted((a, b) => b.unread - a.unread)
  return SECTIONS.map(([key, title, isIn]) => {
    const chats = ordered.filter(isIn)
    if (!chats.length) return false
    const unread = sum(chats, (chat) => chat.unread)
    return fold(
      html`${title} ${chats.length} ${!!unread && tag(`${upTo99(unread)} 条未读`, 'red')}`,
      html`<div class="rows">${chats.map(chatRow)}</div>`,
      !folded[key],
      (isOpen) => {
        folded[key] = !isOpen
        device.write('ly_chatfold', folded)
      },
    )
  })
}

/**
 * Tried on the preview text alone, wherever in it the words occur; such a preview is drawn in red.
 */
const MISSED = /未接来电|对方已拒绝|无人接听|已挂断/

/**
 * A draft takes the place of the last message, unless it is only spaces. A muted chat with unread
 * messages gets a quiet dot without a number.
 */
function chatRow(chat: Chat) {
  const { id, name, type, members, unread, last, pinned, muted, atMe, draft } = chat
  return html`<div class="row taps chat-row" @click=${tapped(() => openChat(id))}>
    ${avatar(chat, pinned && html`<i class="pin">📌</i>`)}
    <div class="main">
      <b
        ><button type="button" class="opens">${name}</button>
        <small>${type === '单聊' ? type : `${type} · ${members}人`}</small>
        ${!!atMe && tag('@我', 'red')}${!!unread && tag('新消息', 'blue')}${muted && '🔕'}</b
      >
      <p>
        ${draft?.trim() ? html`<span class="bad">[草稿]</span> ${draft}` : MISSED.test(last) ? tinted(last, 'red') : last}
      </p>
    </div>
    <span class="end num">
      ${whenText(chat)}
      ${!!unread && (muted ? html`<i class="unread quiet"></i>` : html`<i class="unread">${upTo99(unread)}</i>`)}
    </span>
    <button class="icon" aria-label="${name}：更多" @click=${() => chatMenu(chat)}>⋯</button>
  </div>`
}

/** The time of today's messages, and the day of those before. */
function whenText({ ts, time }: Pick<Message, 'ts' | 'time'>) {
  // A chat or message without `ts` is treated as today's, so its stored `time` is shown as it is.
  // One written yesterday shows "昨天" in place of its time.
  const day = ts === undefined ? '今天' : dayText(ts)
  return day === '今天' ? time : day
}

export function chatMenu(chat: Chat) {
  const { name, pinned, muted, unread } = chat
  // Returns the action for the menu, so the change is made when the entry is chosen and not while
  // the menu is built. The toast doesn't wait for the saving.
  const set = (change: Partial<Chat>, done: string) => () => {
    Object.assign(chat, change)
    void saveChats()
    toast(done)
  }
  menu(name, [
    pinned
      ? ['📌 取消置顶', set({ pinned: false }, '已取消置顶')]
      : ['📍 置顶会话', set({ pinned: true }, '已置顶')],
    muted
      ? ['🔔 开启提醒', set({ muted: false }, '已开启提醒')]
      : ['🔕 消息免打扰', set({ muted: true }, '已开启免打扰')],
    ...(unread ? [['✅ 标为已读', () => readHere(chat)] as const] : []),
    ['🗑 删除会话', () => confirmDelete(chat), 'danger'],
  ])
}

/**
 * For a chat that the back end carries, its answer comes first: when it fails, the chat stays
 * unread here too, and the user is told. Other chats are marked at once.
 */
async function readHere(chat: Chat) {
  if (chat.ckey) {
    const reply = await fetchMessages(chat, true)
    if (!reply.ok) return toast(reply.msg || '操作失败', false)
  }
  markRead(chat)
  toast('已标为已读')
}

function confirmDelete(chat: Chat) {
  layer(
    (box) =>
      html`<h2>删除会话「${chat.name}」？</h2>
        <p class="note">聊天记录将一并清除</p>
        ${button('确认删除', () => deleteChat(chat, box), 'danger')} ${button('取消', box.close)}`,
  )
}

async function deleteChat(chat: Chat, box: Layer) {
  // Unless the messages could be cleared, the chat stays in the list and the dialog stays open.
  if (!(await clearChat(chat))) return
  // Looked up only now, because the list may have changed during the wait. The test for -1
  // matters: `splice(-1, 1)` would take out the last chat instead.
  const at = CHATS.indexOf(chat)
  if (at >= 0) CHATS.splice(at, 1)
  void saveChats()
  box.close()
  toast('已删除会话')
}

async function searchFor(text: string) {
  sought.query = text
  // Hits of the query before must not show under the new one.
  elsewhere = undefined
  const wanted = text.trim()
  if (!wanted) return
  // `findMessages` looks only through messages in memory, so older ones have to be read from the
  // device first.
  await here(loadAllMessages(CHATS.map(({ id }) => id)))
  // With no chat on the back end there is nothing to ask. `elsewhere` stays undefined, and so no
  // network warning appears.
  if (!CHATS.some(({ ckey }) => ckey)) return
  const found = await newest('messages', findEverywhere(wanted))
  // An answer counts only while its query still stands in the field. A missing answer becomes
  // `null`, which `found` turns into the warning.
  if (sought.query === text) elsewhere = found ?? null
}

/** As many of each kind are drawn. */
const MOST = 100

/**
 * While the back end hasn't answered, and also when it couldn't, the device's own hits are shown;
 * only `null` adds the warning above them.
 */
function found(query: string) {
  const { chats, files, messages } = findMessages(query, elsewhere ?? [])
  const onlyHere = elsewhere === null && callout('网络错误，只搜索了本机保存的消息', 'amber')
  if (!chats.length && !files.length && !messages.length)
    return [
      onlyHere,
      empty(`没有找到「${query}」相关内容`, html`<p>可搜索会话名、消息内容、文件名</p>`, '🔍'),
    ]
  // The tag gives the full number, not the number drawn: of 250 hits, 100 rows appear under a tag
  // of 250. A kind without hits gets no card.
  const part = (title: string, hits: View[], all: number) =>
    hits.length > 0 && card(html`${title}${tag(all)}`, html`<div class="rows">${hits}</div>`)
  return [
    onlyHere,
    part(
      '会话',
      chats.slice(0, MOST).map((chat) =>
        row({
          icon: avatar(chat),
          title: marked(chat.name, query),
          mark: tag(chat.type),
          text: chat.last,
          end: whenText(chat),
          open: () => openChat(chat.id),
        }),
      ),
      chats.length,
    ),
    part(
      '文件',
      files.slice(0, MOST).map(({ chat, message }) =>
        row({
          icon: '📎',
          title: marked(message.file!.name, query),
          mark: tag(chat.name),
          text: `${message.file!.size} · ${whenText(message)}`,
          open: () => openChat(chat.id, message),
        }),
      ),
      files.length,
    ),
    part(
      '聊天记录',
      messages.slice(0, MOST).map(({ chat, message }) =>
        row({
          icon: avatar(chat),
          title: chat.name,
          mark: tag(message.n),
          text: message.t ? marked(message.t, query) : html`[文件] ${marked(message.file!.name, query)}`,
          end: whenText(message),
          open: () => openChat(chat.id, message),
        }),
      ),
      messages.length,
    ),
  ]
}

/** Finds chats, files and messages that hold a text. */
interface Hit {
  /**
   * The very object from `CHATS`, since `findMessages` compares chats by identity when it drops
   * doubles.
   */
  chat: Chat
  message: Message
}

/**
 * What this device has, and what the back end has `elsewhere`, newest first. A file found by its name is listed among the files
 * and among the messages.
 */
function findMessages(query: string, elsewhere: readonly Hit[] = []) {
  const wanted = query.toLowerCase()
  const holds = (text: string) => text.toLowerCase().includes(wanted)
  const messages: Hit[] = []
  for (const chat of CHATS) {
    // A chat whose messages aren't loaded adds nothing. A file's name is searched only where the
    // message has no text.
    for (const message of MESSAGES[chat.id] ?? [])
      if (holds(message.t || message.file?.name || '')) messages.push({ chat, message })
  }
  // These hits are taken as they come, without testing them against the query again. Each is
  // compared with the growing list, so one that the device has, or that comes twice, is entered
  // once.
  for (const hit of elsewhere)
    if (!messages.some(({ chat, message }) => chat === hit.chat && message.id === hit.message.id))
      messages.push(hit)
  // Messages without a time count as 0 and sink to the end. `files` is filtered from this list
  // afterwards and so has the same order.
  messages.sort((a, b) => (b.message.ts ?? 0) - (a.message.ts ?? 0))
  return {
    chats: CHATS.filter(({ name }) => holds(name)),
    files: messages.filter(({ message: { file } }) => file && holds(file.name)),
    messages,
  }
}

/** The text with every occurrence of the query marked. */
function marked(text: string, query: string): View {
  // Positions are found in the lower-case text and cut from the original, which keeps its
  // capitals: "Abcab" searched for "AB" gives a marked "Ab", a plain "c" and a marked "ab".
  const parts: View[] = []
  const [lower, wanted] = [text.toLowerCase(), query.toLowerCase()]
  let from = 0
  // The query must not be empty: `indexOf('')` finds a match without moving on, and the loop
  // wouldn't end. `messageTab` calls `found` only with a trimmed query that has something in it.
  for (let at; (at = lower.indexOf(wanted, from)) >= 0; from = at + wanted.length)
    parts.push(text.slice(from, at), html`<mark>${text.slice(at, at + wanted.length)}</mark>`)
  return html`${parts}${text.slice(from)}`
}
