/** "直播记录": the streams that ended on this device. */
import { sum } from '../../../api/money'
import { adding, button, empty, note } from '../../kit/page'
import { myConfirm } from '../../kit/dialogs'
import { kpi, kpisInLine, tag, row, rows } from '../../kit/records'
import { drawPage, show } from '../../shell/routing/routing'
import { onlyHere, remove } from '../../shell/storage/only-here'
import { clockText } from '../../../api/times'
import { figuresOf, LIVE_LOG, type LiveRecord } from './logs'

export function vLiveLog() {
  drawPage(() => {
    // The log holds up to 50 streams, newest first, and the page takes the first 40. Count, total
    // time and highest audience cover those 40 only. The 0 in the `Math.max` below keeps an empty
    // list from giving -Infinity. All of this sits inside the draw function, so a redraw after a
    // deletion counts afresh.
    const streams = LIVE_LOG.slice(0, 40)
    const total = clockText(sum(streams, ({ dur }) => dur))
    return [
      {
        back: ['返回消息', () => show('vChatList')],
        title: '直播记录',
        sub: `${streams.length} 场 ｜ 累计 ${total}`,
        tools: onlyHere(),
      },
      kpisInLine(
        kpi('直播场次', streams.length, '场', '已结束'),
        kpi('累计时长', total),
        kpi('峰值观众', Math.max(0, ...streams.map(({ viewers = 0 }) => viewers)), '人', '历史最高'),
      ),
      adding('＋ 发起新直播', () => show('vLive')),
      rows(streams, streamRow, empty('暂无直播记录', note('点上方按钮发起第一场直播'), '📺')),
    ]
  })
}

function streamRow(stream: LiveRecord) {
  // `figuresOf` supplies a title for an untitled stream and 0 for a missing audience, so the row
  // and the question before deleting never show a blank.
  const { title, viewers } = figuresOf(stream)
  const forget = () => myConfirm('删除直播记录？', title, '确认删除', () => remove(LIVE_LOG, stream))
  return row({
    title,
    text: `${stream.at} ｜ 时长 ${clockText(stream.dur)} ｜ 观众 ${viewers} 人`,
    mark: tag('已结束'),
    buttons: [
      button('▶ 查看回放', () => show('replayLive', stream.id), 'small'),
      button('删除', forget, 'small danger'),
    ],
  })
}
