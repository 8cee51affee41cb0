/** "通话记录": the calls and meetings that ended on this device. */
import { html, nothing } from 'lit-html'
import { sum } from '../../../api/money'
import { chips } from '../../kit/choices'
import type { Colour } from '../../kit/colours'
import { say } from '../../kit/dialogs'
import { kpi, kpisInLine, tag } from '../../kit/figures'
import { empty, notes, page } from '../../kit/page'
import { row, rows, tintedIcon } from '../../kit/rows'
import { CHATS, chatPersistInit } from '../../messaging/chats'
import { c, here } from '../../shell/routing'
import { followWindows, showsDemo } from '../../shell/storage/lists'
import { startCall } from '../chat-calls/start'
import { fmtDur } from '../duration'
import { BACK_TO_MESSAGES, underMessages } from '../on-device/message-tab'
import { ctrBtn } from '../on-device/pieces'
import { remove } from '../on-device/records'
import { CALL_LOG, type CallRecord } from './logs'

const FILTERS = [
  ['all', '全部'],
  ['video', '视频'],
  ['voice', '语音'],
  ['miss', '未接'],
] as const

let _callFilter: (typeof FILTERS)[number][0] = 'all'

export function vCallLog() {
  underMessages('calllog')
  draw()
  followWindows(draw)
}

function draw() {
  const count = CALL_LOG.length
  const video = CALL_LOG.filter(({ mode }) => mode === 'video').length
  const talked = CALL_LOG.filter(({ miss }) => !miss)
  const total = fmtDur(sum(talked, ({ dur }) => dur))
  const shown = CALL_LOG.filter(
    ({ mode, miss }) => _callFilter === 'all' || (_callFilter === 'miss' ? miss : mode === _callFilter),
  )
  c(
    page(
      { back: BACK_TO_MESSAGES, title: '通话记录', sub: `${count} 条 ｜ 通话时长 ${total}` },
      kpisInLine(
        kpi('通话次数', count, '次', `含未接 ${count - talked.length}`),
        kpi('视频通话', video, '次', `语音 ${count - video}`),
        kpi('通话时长', total, '', '未接不计'),
      ),
      chips(FILTERS, _callFilter, (filter) => ((_callFilter = filter), draw())),
      html`<div class="log-rows">
        ${rows(shown, callRow, empty('暂无记录', html`<p>在聊天窗口点 📞 或 📹 发起通话</p>`, '📞'))}
      </div>`,
      showsDemo() ? nothing : notes('这里记录在本机开过的会议，与同事的实时通话不留记录'),
    ),
  )
}

function callRow(call: CallRecord) {
  const { name, mode, dur, group, at, miss } = call
  const [icon, colour]: [string, Colour] = miss
    ? ['📵', 'red']
    : mode === 'video'
      ? ['📹', 'blue']
      : ['📞', 'green']
  return row({
    icon: tintedIcon(icon, colour),
    title: name,
    mark: [group ? tag('多人') : nothing, miss ? tag('未接通', 'red') : nothing],
    text: `${at} ｜ ${mode === 'video' ? '视频' : '语音'} ｜ ${miss ? '未接通' : `时长 ${fmtDur(dur)}`}`,
    end: [
      ctrBtn('📞', `再次呼叫${name}`, () => redial(call), { look: 'small' }),
      ctrBtn('✕', `删除与${name}的记录`, () => (remove(CALL_LOG, call, '已删除该记录'), draw()), {
        look: 'small',
      }),
    ],
  })
}

async function redial({ chatId, mode }: CallRecord) {
  await here(chatPersistInit())
  return CHATS.some(({ id }) => id === chatId) ? startCall(chatId, mode) : say('会话不存在')
}
