/** "视频会议": the meetings by when they take place. */
import { groupBy } from '../../../api/groups'
import { numberWithUnit } from '../../../api/money'
import { html, adding, button, link, callout, card, panel, empty, note, toast } from '../../kit/page'
import { ymd } from '../../kit/dates'
import { menu } from '../../kit/dialogs'
import { kpi, kpisInLine, tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { drawPage, show } from '../../shell/routing/routing'
import { showsDemo } from '../../shell/storage/lists'
import { onlyHere, remove, store } from '../../shell/storage/only-here'
import { copyMeetingCode, type Meeting, MEETINGS, startReminding } from './meetings'
import { groupOf, GROUPS, looseDate, looseTime, standingOf } from './schedule'
import { showSummary } from './summary'

/**
 * Keyed by the `key` that standingOf returns; a new standing needs an entry here, or meetingRow
 * has no edge and no button text for it.
 */
const BY_STATE = {
  live: { edge: 'green', start: '进入会议' },
  wait: { edge: 'blue', start: '▶ 发起会议' },
  done: { edge: '#cbd5e1', start: '重新发起' },
} as const

/**
 * Everything shown is worked out inside the function given to drawPage, so each run of it counts
 * and groups the meetings afresh. Reminders start here and not at booking; later visits find the
 * interval already running.
 */
export function vMeeting() {
  startReminding()
  drawPage(() => {
    const groups = groupBy(MEETINGS, (meeting) => groupOf(meeting))
    // The key has to equal the heading that groupOf returns, emoji included. A heading without
    // meetings is missing from the map, hence the 0.
    const live = groups.get('🔴 进行中')?.length ?? 0
    // Gives nothing for a heading without meetings, so no empty card appears. The cards follow the
    // order of GROUPS, not the order in which the map was filled.
    const group = (heading: (typeof GROUPS)[number]) => {
      const meetings = groups.get(heading)
      return meetings && card(heading, rows(meetings, meetingRow), meetings.length)
    }
    return [
      {
        back: ['返回消息', () => show('vChatList')],
        title: '视频会议',
        sub: `${MEETINGS.length} 场会议 ｜ 进行中 ${live}`,
        tools: onlyHere(),
      },
      kpisInLine(
        kpi('今日会议', MEETINGS.filter(({ date }) => date === ymd()).length, '场'),
        kpi('进行中', live, '场'),
        kpi('全部会议', MEETINGS.length, '场', '累计'),
      ),
      !showsDemo() &&
        callout([
          '视频会议仅在本机运行，用于当面开会时展示文件、记录纪要，不会连接或通知其他人。\n',
          link('和同事远程开会，请用多人会议 ›', () => show('vMeetHome')),
        ]),
      adding('＋ 预约会议', () => show('vMeetNew')),
      MEETINGS.length ? GROUPS.map(group) : panel(empty('暂无会议', note('点上方按钮预约第一场会议'), '📅')),
    ]
  })
}

/**
 * The code is spaced for reading only: "012345" shows as "012 345", while copying and entering the
 * room use it unspaced. The minutes button depends on sumAt, not on the standing, so a meeting
 * started again still offers its earlier minutes.
 */
function meetingRow(meeting: Meeting) {
  const { title, date, time, dur, mode, members, code, sumAt } = meeting
  const { key, label, colour } = standingOf(meeting)
  return row({
    title,
    mark: tag(label, colour),
    edge: BY_STATE[key].edge,
    text: [
      `${date} ${time} ｜ ${dur} 分钟 ｜ ${mode === 'video' ? '📹 视频' : '📞 语音'}`,
      `参与：${members.join('、') || '—'}`,
      html`会议号
        <b class="num">${code.slice(0, 3)} ${code.slice(3)}</b> ${link('复制', () => copyMeetingCode(code))}`,
      meeting.note,
    ],
    buttons: [
      button(BY_STATE[key].start, () => show('vMeetRoom', code), key === 'done' ? 'small' : 'small main'),
      sumAt && button('📝 纪要', () => showSummary(meeting), 'small'),
      button('✎ 编辑', () => editMeeting(meeting), 'small'),
      button('删除', () => deleteMeeting(meeting), 'small danger'),
    ],
  })
}

/**
 * Cuts off a fraction: 45.9 becomes 45, and 0.5 becomes 0, which the check in editMeeting refuses.
 */
const minutesIn = (typed: string) => Math.trunc(numberWithUnit(typed))

/** A field left alone keeps what another window has made of it. */
function editMeeting(meeting: Meeting) {
  const { title, date, time, dur } = meeting
  const edit = form({
    title: field.text('主题', { value: title, required: '请填写会议主题' }),
    date: field.text('日期', { value: date, required: true }),
    time: field.text('时间', { value: time, required: true }),
    dur: field.text('时长（分钟）', {
      value: String(dur),
      keys: 'numeric',
      required: true,
      // Written as "not above 0" so that NaN is refused too; `minutesIn(typed) <= 0` would let it
      // pass.
      check: (typed) => !(minutesIn(typed) > 0) && '时长要大于 0 分钟',
    }),
  })
  const box = edit.sheet(
    '编辑会议',
    '保存',
    () => {
      // Turns the typed texts into the form in which a Meeting holds them, so a length of "45" is
      // stored as the number 45.
      const { now: changed } = edit.edit((typed) => ({
        title: typed.title,
        date: looseDate(typed.date),
        time: looseTime(typed.time),
        dur: minutesIn(typed.dur),
      }))
      box.close()
      // The entry is looked up again on saving, because it may have changed or gone while the box
      // was open. If it is gone, nothing is stored.
      const latest = MEETINGS.now(meeting)
      if (latest) {
        // A meeting that was moved reminds of its new start.
        if ('date' in changed || 'time' in changed) delete latest.reminded
        // Copies the changed fields alone, so code, members and sumAt stay as they are.
        Object.assign(latest, changed)
        store(MEETINGS, '会议已更新')
      } else toast('会议已被删除', false)
    },
    { id: 'meetEdit', as: 'box', beside: button('取消', () => box.close()) },
  )
}

/**
 * Nothing is removed until the menu's entry is chosen. Summaries stand in a list of their own, and
 * only MEETINGS is passed here.
 */
function deleteMeeting(meeting: Meeting) {
  menu(html`删除会议？<br />${meeting.title}`, [['确认删除', () => remove(MEETINGS, meeting), 'danger']])
}
