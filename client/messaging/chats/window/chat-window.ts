/**
 * The chat window. Its element lives as long as its chat is shown, whatever draws the view again: a draft, an
 * unfinished Chinese word and the place where the user reads stay as they are.
 */
import { drawAgain } from '../../../kit/following'
import { render } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { html, button, link, backLink, empty } from '../../../kit/page'
import { sheet } from '../../../kit/dialogs'
import { typed } from '../../../kit/drawing'
import { tiles } from '../../../kit/records'
import { callColleague, calledIn, startCall } from '../../../meetings/chat-calls/start'
import { may } from '../../../shell/session/user'
import { drawGone, drawScreen, here, leaving, screenNow, show } from '../../../shell/routing/routing'
import { bubble } from './bubbles'
import { vChatFiles } from './chat-files'
import { type Chat, chatOnScreen, CHATS, markRead, mentionIn, type Sought } from '../chats'
import { wayOf } from '../delivery'
import { fetchNews, fetchOlder } from '../receiving'
import { endChoosing, forwardChosen, toggleChoosing, selection } from './forwarding'
import { isOwn, contentsRestored, type Message, MESSAGES, openMessages } from '../messages'
import { loadListedWords } from '../screening/listed-words'
import { remindUnread } from '../receipts/readers'
import { isSendKey } from './send-key'
import { chooseMention, pickFiles, sendPlace, sendText, setDraft } from './sending'
import { holdToSpeak } from '../voice/recording'
import './chat.css'
import '../voice/voice.css'

/** How many messages are drawn at first, and more each time that the user reaches the top. */
const SPAN = 30

const chatWindow = document.createElement('main')
chatWindow.className = 'chat'
let shown: Chat | undefined
/** The first message drawn. */
let first: Message | undefined
/** The last message drawn, while those after it are left out: the user reads what was said long ago. */
let last: Message | undefined
/** What a search has led to. */
let found: Message | undefined
/** The very first one, once it is known that nothing was said before. */
let oldest: Message | undefined
/** The newest one that was drawn. */
let newest: Message | undefined
/** The user reads the newest messages, and sees each that comes. */
let atEnd = true
let isTakingOlder = false
/** Where the messages were last scrolled to. */
let lastTop = 0

/** Where the link at the head of the window leads. */
let back: [text: string, screen: 'vChatList' | 'vCorpChats']

export async function renderChat(chatId: string, sought?: Sought) {
  const chat = CHATS.find(({ id }) => id === chatId)
  if (chat) await showWindow(chat, ['消息', 'vChatList'], sought)
}

/** The same window for a chat that was chosen in "同事聊天", to which it leads back. */
export async function vCorpChat(chatId: string) {
  const chat = CHATS.find(({ id }) => id === chatId)
  if (!chat) return drawGone('会话')
  const mention = mentionIn(chat)
  markRead(chat)
  await showWindow(chat, ['返回', 'vCorpChats'], mention)
}

async function showWindow(chat: Chat, from: typeof back, sought?: Sought) {
  back = from
  const isOpen = chatWindow.isConnected && shown === chat
  if (!isOpen) {
    shown = chat
    atEnd = true
    if (selection) endChoosing()
    first = last = found = oldest = newest = undefined
    // What it announces is read here, and it would cover the way back.
    document.querySelector('.new-message')?.remove()
  }
  leaving(() => observer.disconnect())
  await here(openMessages(chat.id))
  if (!isOpen) drawScreen(() => (draw(), chatWindow))
  const log = logOf()
  observer.observe(log)
  observer.observe(log.firstElementChild!)
  if (atEnd) toEnd()
  if (!isOpen && sought) void leadTo(chat, sought)
  // A touch keyboard would cover half of what was said.
  if (!isOpen && matchMedia('(pointer: fine)').matches) chatWindow.querySelector('textarea')!.focus()
  void contentsRestored().then(drawAgain)
  void loadListedWords()
  void fetchNews()
}

/** Enter or the space bar on a message opens its menu, as a tap does. */
function openByKey(event: KeyboardEvent) {
  const message = event.target as HTMLElement
  if (!['Enter', ' '].includes(event.key) || !message.matches('.said [tabindex]')) return
  event.preventDefault()
  message.click()
}

const logOf = () => chatWindow.querySelector<HTMLElement>('.log')!

function toEnd() {
  const log = logOf()
  log.scrollTop = log.scrollHeight
  lastTop = log.scrollTop
}

/** A picture that has loaded, a new message or the keyboard moves the end: who was there stays there. */
const observer = new ResizeObserver(() => atEnd && toEnd())

function draw() {
  const chat = shown
  const list = chat && MESSAGES[chat.id]
  if (!list) return
  const latest = list.at(-1)
  if (latest && latest !== newest && isOwn(latest)) goToEnd()
  newest = latest
  const start = first ? list.indexOf(first) : -1
  const end = last ? list.indexOf(last) + 1 : 0
  const drawn = list.slice(start < 0 ? -SPAN : start, end || undefined)
  first = drawn[0]
  render(
    keyed(
      chat,
      html`<header>
          ${backLink([back[0], () => show(back[1])])}
          <div>
            <h1 class="one-line">${chat.name}</h1>
            <p>
              ${chat.type === '单聊' ? '单聊' : link(`${chat.members} 人 ›`, () => show('vMembers', chat.id))}
            </p>
          </div>
          <span class="ring-up"
            >${callButtons(chat)} ${chat.ckey && may('chat.edit') && link('多选', toggleChoosing)}</span
          >
        </header>
        ${unread(chat, list)}
        <div
          class="log"
          role="log"
          tabindex="0"
          @keydown=${openByKey}
          @scroll=${scrolled}
          @touchstart=${swipeStart}
          @touchend=${swipeEnd}
        >
          <div>
            ${
              drawn.length
                ? repeat(
                    drawn,
                    (message) => message,
                    (message, at) => bubble(chat, message, drawn[at - 1], message === found),
                  )
                : empty('还没有消息，说句话吧 👋', undefined, '💬')
            }
          </div>
        </div>
        <button class="to-end" aria-label="回到最新消息" ?hidden=${atEnd} @click=${backToEnd}>↓</button>
        ${wayOf(chat) === 'nobody' && html`<p class="hint">${chat.name}还没有登录账号，暂时收不到消息</p>`}
        ${selection ? selectionBar(chat, selection) : (!chat.ckey || may('chat.edit')) && inputRow(chat)}`,
    ),
    chatWindow,
  )
}

function selectionBar(chat: Chat, chosen: Set<Message>) {
  return html`<footer class="choosing">
    <span>已选 ${chosen.size} 条</span>
    ${button('转发', () => forwardChosen(chat, [...chosen]), 'main')} ${button('取消', endChoosing)}
  </footer>`
}

function inputRow(chat: Chat) {
  return html`<footer>
    <button class="icon" aria-label="更多功能" @click=${() => openTools(chat)}>＋</button>
    <textarea
      rows="1"
      placeholder="发消息或按住说话"
      aria-label="发消息"
      enterkeyhint="send"
      .value=${typed(chat.draft ?? '')}
      @input=${({ target }: Event) => setDraft(chat, (target as HTMLTextAreaElement).value)}
      @pointerdown=${(event: PointerEvent) => holdToSpeak(event, chat)}
      @keydown=${(event: KeyboardEvent) => pressed(event, chat)}
    ></textarea>
    <button class="btn main" @click=${() => sendText(chat)}>发送</button>
  </footer>`
}

/** A colleague with an account can be rung. */
function callButtons(chat: Chat) {
  if (!calledIn(chat)) return false
  return html`<button class="icon" aria-label="拨打语音通话" @click=${() => callColleague(chat, 'voice')}>
      📞
    </button>
    <button class="icon" aria-label="拨打视频通话" @click=${() => callColleague(chat, 'video')}>📹</button>`
}

/** The newest of the user's messages that somebody hasn't read. */
function unread(chat: Chat, list: Message[]) {
  const { type, name } = chat
  const open = list.findLast(
    ({ readN, total, waits, refused }) => total && readN! < total && !waits && !refused,
  )
  if (!open) return false
  const left = open.total! - open.readN!
  return html`<p class="hint">
    <span
      >📨 消息已发送 · 共 ${open.total} 人，仍有 ${left} 人未读
      <small>${type === '单聊' ? '给对方发了消息' : `发送给${name}（群）`}</small></span
    >
    ${may('chat.edit') && button(`⏰ 提醒未读 ${left}`, () => remindUnread(chat, open), 'small')}
  </p>`
}

function pressed(event: KeyboardEvent, chat: Chat) {
  if (!isSendKey(event)) return
  event.preventDefault()
  void sendText(chat)
}

/** Only who scrolls up leaves the end: what grows below does not. */
function scrolled() {
  const log = logOf()
  const was = atEnd
  const below = log.scrollHeight - log.scrollTop - log.clientHeight
  if (last && below < 600) drawNewer()
  else if (!last && below < 60) atEnd = true
  else if (log.scrollTop < lastTop) atEnd = false
  lastTop = log.scrollTop
  if (was !== atEnd) draw()
  if (log.scrollTop < 600) void drawOlder()
}

function backToEnd() {
  goToEnd()
  draw()
  toEnd()
}

function goToEnd() {
  atEnd = true
  // Everything between would have to be drawn, too.
  if (last) first = last = undefined
}

function drawNewer() {
  const list = MESSAGES[shown!.id]!
  last = list[list.indexOf(last!) + SPAN]
  draw()
}

/** Shows a message from before with what was said around it, however long ago that was. */
async function leadTo(chat: Chat, sought: Sought) {
  const stillShown = screenNow()
  const find = () =>
    MESSAGES[chat.id]?.findIndex((each) => each === sought || (each.id && each.id === sought.id)) ?? -1
  while (find() < 0) if (!(await fetchOlder(chat)) || !stillShown()) return
  const list = MESSAGES[chat.id]!
  const at = find()
  found = list[at]
  atEnd = false
  first = list[Math.max(0, at - SPAN)]
  last = list[at + SPAN]
  draw()
  chatWindow.querySelector('.found')?.scrollIntoView({ block: 'center' })
  // Where all of it fits on the screen, nothing scrolls, and its end is in sight.
  scrolled()
}

/** Draws what was said before, without moving what the user reads. */
async function drawOlder() {
  const chat = shown
  if (!chat || isTakingOlder || first === oldest) return
  isTakingOlder = true
  try {
    const isFirst = MESSAGES[chat.id]?.[0] === first
    if (isFirst && !(await fetchOlder(chat))) return void (oldest = first)
    const list = MESSAGES[chat.id]
    if (shown !== chat || !list) return
    first = list[Math.max(0, list.indexOf(first!) - SPAN)]
    const log = logOf()
    const below = log.scrollHeight - log.scrollTop
    draw()
    log.scrollTop = log.scrollHeight - below
  } finally {
    isTakingOlder = false
  }
}

export function openTools(chat: Chat) {
  sheet(
    '更多功能',
    (panel) => {
      const tool = (icon: string, label: string, act: () => unknown) => ({
        icon,
        label,
        open: () => (panel.close(), act()),
      })
      return tiles([
        tool('📁', '群文件', () => vChatFiles(chat)),
        tool('📞', '语音通话', () => startCall(chat.id, 'voice')),
        tool('📹', '视频通话', () => startCall(chat.id, 'video')),
        tool('🖼', '图片', () => pickFiles(chat, 'image')),
        tool('🎬', '视频', () => pickFiles(chat, 'video')),
        tool('📎', '文件', () => pickFiles(chat, 'file')),
        tool('📍', '位置', () => sendPlace(chat)),
        tool('</>', '代码', async () => (await import('./code')).sendCode(chat)),
        tool('@', '提醒', () => chooseMention(chat)),
      ])
    },
    { id: 'chatTools' },
  )
}

let swipeX = 0
let swipeY = 0

function swipeStart({ touches: [finger], target }: TouchEvent) {
  // What scrolls sideways itself is no way back.
  const isOwn = (target as Element).closest('pre, video')
  ;[swipeX, swipeY] = finger && !isOwn ? [finger.clientX, finger.clientY] : [NaN, NaN]
}

/** A sideways swipe leads back, as the link at the head does. */
function swipeEnd({ changedTouches: [finger] }: TouchEvent) {
  // A swipe from the edge has gone back already.
  if (!chatOnScreen()) return
  const across = Math.abs(finger!.clientX - swipeX)
  const along = Math.abs(finger!.clientY - swipeY)
  if (across > 70 && along < 80 && across > along && getSelection()?.isCollapsed !== false)
    chatWindow.querySelector<HTMLElement>('.back')!.click()
}
