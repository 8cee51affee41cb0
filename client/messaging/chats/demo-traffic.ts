/** The demonstration's chats: their people write by themselves. What colleagues carry on is left alone. */
import { drawAgain } from '../../kit/following'
import { showsDemo } from '../../shell/storage/lists'
import { updateBadge } from '../notices/badges'
import { type Chat, CHATS, loadChats, colourOf, touchChat } from './chats'
import { GROUPS } from './demo-groups'
import { saveMessages, type Message, openMessages, writtenAt } from './messages'
import { announceMessage } from './new-message'

const CUSTOMER_DESK = '吴晓燕'

const LINES = [
  ['all', '陈国梁', '@所有人 8:30 生产早会，请各车间负责人准时参加'],
  ['all', '赵永福', '覆膜已完成，半成品转装订，请后道接收'],
  ['print', '周建军', '3 号机快没纸了，请尽快送 157g 铜版纸'],
  [`dm_${CUSTOMER_DESK}`, CUSTOMER_DESK, '@岚峪 客户询 5 万册画册的价格，方便看一下吗？'],
] as const

/**
 * The chats have to exist before anyone speaks in them, because `say` looks its chat up and takes
 * it as found. `begin` passes over a chat that is already there, whereas `say` adds its message
 * with every call.
 */
export async function beginDemoChats() {
  if (!showsDemo()) return
  const ago = (minutes: number) => Date.now() - minutes * 60_000
  for (const [id, { name, type, members }] of Object.entries(GROUPS)) begin(id, name, type, members.length)
  begin(`dm_${CUSTOMER_DESK}`, CUSTOMER_DESK, '单聊', 2)
  // Awaited one after the other, oldest first: `say` appends at the end of the list and doesn't
  // sort by `ts`, so 52 minutes ago has to come before 47.
  await say('print', ago(52), '周建军', '早班已开机，今天先印《年度画册》内页，预计 11 点换版')
  await say('print', ago(47), '王立民', '收到，纸已经送到机台旁')
  await say(`dm_${CUSTOMER_DESK}`, ago(18), CUSTOMER_DESK, '青岛那边的客户下午来看样，样书放会议室了')
}

function begin(id: string, name: string, type: Chat['type'], members: number) {
  if (!CHATS.some((chat) => chat.id === id))
    CHATS.push({ id, name, type, members, unread: 0, last: '', time: '', color: colourOf(name) })
}

async function say(id: string, ts: number, n: string, t: string) {
  const chat = CHATS.find((each) => each.id === id)!
  const message: Message = { n, t, ...writtenAt(ts) }
  ;(await openMessages(id)).push(message)
  // Naming the message lets the store write the record it lies in and leave unchanged ones alone.
  void saveMessages(id, message)
  touchChat(chat, chat.type === '单聊' ? t : `${n}：${t}`, ts)
}

/**
 * Set once and not reset, so a second call of `startDemoTraffic` can't start a second interval
 * beside the first.
 */
let running = false

/** From the first sign-in on, as long as the page lives. */
export function startDemoTraffic() {
  if (running || !showsDemo()) return
  running = true
  setInterval(simulateMessage, 45_000)
}

/** Somebody of the demonstration writes. */
async function simulateMessage(
  line: (typeof LINES)[number] = LINES[Math.floor(Math.random() * LINES.length)]!,
) {
  await loadChats()
  const [id, name, text] = line
  const chat: Chat | undefined = CHATS.find((each) => each.id === id)
  if (!chat || chat.ckey) return
  chat.unread++
  touchChat(chat, `${name}：${text}`)
  if (text.includes('@岚峪')) chat.atMe = true
  ;(await openMessages(id)).push({ n: name, t: text, ...writtenAt() })
  updateBadge()
  announceMessage(name, text, id)
  drawAgain()
}
