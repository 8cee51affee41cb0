/** "通话记录": the user's calls with colleagues, and the meetings that ended on this device. */
import { sum } from '../../../api/money'
import { button, empty, links, note, page, toast } from '../../kit/page'
import { chips } from '../../kit/choices'
import type { Colour } from '../../kit/colours'
import { say } from '../../kit/dialogs'
import { kpi, kpisInLine, tag, row, rows, tintedIcon } from '../../kit/records'
import { CHATS, loadChats } from '../../messaging/chats/chats'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawScreen, here, to, show } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { showsDemo } from '../../shell/storage/lists'
import { onlyHere, remove } from '../../shell/storage/only-here'
import { callUser } from '../calls/call'
import { startCall } from '../chat-calls/start'
import { clockText } from '../../../api/times'
import { roundButton } from '../on-device/call-controls'
import { CALL_LOG, type CallRecord } from './logs'

const FILTERS = [
  ['all', '全部'],
  ['video', '视频'],
  ['voice', '语音'],
  ['miss', '未接'],
] as const

/**
 * Kept outside the screen, so the chosen filter is still set when the user comes back.
 */
let shownKind: (typeof FILTERS)[number][0] = 'all'

/** The user's calls with colleagues, as last loaded. */
let calls: CallRecord[] = []

/**
 * Draws first, so the records of this device show while the back end's are on their way. The
 * demonstration never asks the back end. A failed load leaves `calls` as it was.
 */
export async function vCallLog(): Promise<void> {
  drawScreen(records)
  if (showsDemo()) return
  const reply = await here(apiGet('/call/records'))
  if (!reply.ok) return toast(reply.msg || '通话记录加载失败', false)
  // Brings the back end's records into the shape of the local ones. They name no chat, so `redial`
  // relies on their `peer`. `miss` is added only when true, since its type allows no false.
  calls = reply.data.map(({ mode, missed, ...call }) => ({
    ...call,
    chatId: '',
    mode: mode === 'video' ? 'video' : 'voice',
    group: false,
    ...(missed && { miss: true }),
  }))
}

function records() {
  // The spread makes a new array, so sorting leaves CALL_LOG in its own order. `at` is compared as
  // text, which gives newest first only while both sources write the year first and pad the
  // numbers.
  const all = [...(showsDemo() ? [] : calls), ...CALL_LOG].sort((a, b) => b.at.localeCompare(a.at))
  const count = all.length
  const video = all.filter(({ mode }) => mode === 'video').length
  // Missed calls count as calls but not as talk time, and the number of missed ones is the
  // difference between the two lists.
  const talked = all.filter(({ miss }) => !miss)
  const total = clockText(sum(talked, ({ dur }) => dur))
  // "miss" cuts across the modes: a missed video call shows under 视频 as well as under 未接. The
  // figures above the list come from `all`, so a filter does not change them.
  const shown = all.filter(
    ({ mode, miss }) => shownKind === 'all' || (shownKind === 'miss' ? miss : mode === shownKind),
  )
  return page(
    {
      back: ['返回消息', () => show('vChatList')],
      title: '通话记录',
      sub: `${count} 条 ｜ 通话时长 ${total}`,
      tools: showsDemo() && onlyHere(),
    },
    kpisInLine(
      kpi('通话次数', count, '次', `含未接 ${count - talked.length}`),
      kpi('视频通话', video, '次', `语音 ${count - video}`),
      kpi('通话时长', total, '', '未接不计'),
    ),
    chips(FILTERS, shownKind, (filter) => (shownKind = filter)),
    rows(
      shown,
      callRow,
      empty(
        '暂无记录',
        [note('在聊天窗口点 📞 或 📹 发起通话'), button('同事聊天', to('vCorpChats'), 'small main')],
        '📞',
      ),
    ),
  )
}

function callRow(call: CallRecord) {
  const { id, name, mode, dur, group, at, miss } = call
  // Being missed wins over the mode, so a missed video call gets the red icon and not the blue
  // one.
  const [icon, colour]: [string, Colour] = miss
    ? ['📵', 'red']
    : mode === 'video'
      ? ['📹', 'blue']
      : ['📞', 'green']
  // A record without an `id` lives on this device alone and is marked so. In the demonstration the
  // page head carries that mark instead, and the rows leave it out.
  return row({
    icon: tintedIcon(icon, colour),
    title: name,
    mark: [group && tag('多人'), miss && tag('未接通', 'red'), !id && !showsDemo() && onlyHere()],
    text: `${at} ｜ ${mode === 'video' ? '视频' : '语音'} ｜ ${miss ? '未接通' : `时长 ${clockText(dur)}`}`,
    end: links(
      roundButton('📞', `再次呼叫${name}`, () => redial(call), { look: 'small' }),
      roundButton('✕', `删除与${name}的记录`, () => forget(call), { look: 'small' }),
    ),
  })
}

async function forget(call: CallRecord) {
  // No `id` means that the back end knows nothing of the call, so it is removed from the local log
  // only.
  if (!call.id) return remove(CALL_LOG, call, '已删除该记录')
  // Handed to `saved` along with the request, to take the record out of the loaded list without
  // fetching the list again.
  const next = () => (calls = calls.filter(({ id }) => id !== call.id))
  await here(saved(apiPost('/call/records/del', { id: call.id }), { done: '已删除该记录', next }))
}

async function redial({ chatId, mode, peer, name }: CallRecord) {
  // A colleague's record holds the user id and needs no chat. Other records lead back through
  // their chat, so the chats are loaded before the id is looked up; an id that matches none, such
  // as the empty one of a meeting, ends in the message.
  if (peer) return callUser(peer, name, mode === 'video' ? 'video' : 'audio')
  await here(loadChats())
  return CHATS.some(({ id }) => id === chatId) ? startCall(chatId, mode) : say('会话不存在')
}
