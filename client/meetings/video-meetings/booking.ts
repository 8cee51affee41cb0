/** "预约会议". The booking stays on this device: nobody is told of it. */
import { html, actionBar, actions, button, callout, dotted } from '../../kit/page'
import { ymdHM } from '../../kit/dates'
import { layer, sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { workingEmployees } from '../../org/people/employees'
import { worded } from '../../shell/words/industry-words'
import { formSaved } from '../../shell/routing/giving-way'
import { drawPage, show } from '../../shell/routing/routing'
import { BRAND, state } from '../../shell/session/user'
import { showsDemo } from '../../shell/storage/lists'
import { reportHead } from '../on-device/call-controls'
import { store } from '../../shell/storage/only-here'
import { type Meeting, MEETINGS, newMeetingCode } from './meetings'
import { looseDate, looseTime, nextQuarter } from './schedule'

/**
 * The first of each pair is the value that is kept, a number, and the second its label: 30 becomes
 * [30, "30分钟"].
 */
const LENGTHS = [15, 30, 45, 60, 90, 120].map((minutes) => [minutes, `${minutes}分钟`] as const)
const MODES = [
  ['video', '📹 视频会议'],
  ['voice', '📞 语音会议'],
] as const

export function vMeetNew() {
  const { date, time } = nextQuarter()
  // The keys are the field names of Meeting, because saveMeeting spreads the typed values straight
  // into the new entry. It adds only code, by and at itself.
  const booking = form({
    title: field.text('会议主题', { required: '请填写会议主题', hint: worded('如 春联订单生产协调会') }),
    date: field.text('日期（YYYY-MM-DD）', {
      value: date,
      hint: '2026-11-27',
      keys: 'numeric',
      required: true,
    }),
    time: field.text('开始时间（HH:MM）', { value: time, hint: '14:30', keys: 'numeric', required: true }),
    dur: field.one('时长', LENGTHS, { value: 30, required: true }),
    mode: field.one('会议类型', MODES, { value: 'video', required: true }),
    members: field.custom<string[]>('参会人', [], picked, {
      note: showsDemo() ? undefined : '名单只写入纪要，对方不会收到通知，也无法从别处入会',
    }),
    note: field.text('备注（可选）', { hint: '如 讨论下周排产与交期' }),
  })
  drawPage(
    { back: ['返回会议', () => show('vMeeting')], title: '预约会议', sub: '创建后可在会议列表一键入会' },
    booking.panel('创建会议', saveMeeting, {
      live: () => callout('预约成功后，会议会出现在「视频会议」列表；到时间点「进入会议」即可。'),
    }),
  )
}

const without = (names: string[], name: string) => names.filter((each) => each !== name)

/**
 * Keeps no list of its own: the chips and the sheet both hand a whole new list to `change`, and
 * never alter `names` in place.
 */
function picked(names: string[], change: (names: string[]) => void) {
  const chip = (name: string) =>
    html`<button
      type="button"
      class="chip"
      aria-label="移除${name}"
      @click=${() => change(without(names, name))}
    >
      ${name} ×
    </button>`
  return [
    names.length
      ? html`<div class="chips wrap">${names.map(chip)}</div>`
      : html`<p class="note">未选择参会人</p>`,
    button('👥 从通讯录选择', () => choosePeople(names, change), 'small'),
  ]
}

/** A pick counts at once, however the sheet is closed. */
function choosePeople(names: string[], change: (names: string[]) => void) {
  // `names` is reassigned as well as reported, since the open sheet reads it for its ticks and
  // count, and the next pick builds on it. Starting from none, picking A and then B gives [A] and
  // then [A, B]; without the assignment the second pick would report [B] alone.
  const toggleMeet = (name: string) =>
    change((names = names.includes(name) ? without(names, name) : [...names, name]))
  sheet('选择参会人', (self) => [
    html`<p class="note">可多选 · 已选 ${names.length} 人</p>`,
    html`<div>
      ${rows(
        workingEmployees(),
        ({ name, dept, pos }) =>
          row({
            title: name,
            text: dotted(dept, pos),
            ticked: names.includes(name),
            open: () => toggleMeet(name),
          }),
        '通讯录里还没有人',
      )}
    </div>`,
    actionBar(button('取消', self.close), button('确定', self.close, 'main')),
  ])
}

async function saveMeeting(typed: Omit<Meeting, 'code' | 'by' | 'at'>) {
  // The spread stands first, so that the date and time read by looseDate and looseTime replace the
  // typed ones.
  const meeting: Meeting = {
    ...typed,
    date: looseDate(typed.date),
    time: looseTime(typed.time),
    code: newMeetingCode(),
    by: state.user || BRAND,
    at: ymdHM(),
  }
  // Compares as text, which follows the clock only while the parts are zero-padded: "09:30" sorts
  // before "14:30", but "9:30" would sort after it.
  const start = ({ date, time }: Meeting) => `${date} ${time}`
  MEETINGS.unshift(meeting)
  // An earlier start yields 1 and moves back, so the latest comes first. Equal starts yield 0 and
  // keep their order, which leaves the new meeting ahead because it was put in front.
  MEETINGS.sort((a, b) => Number(start(a) < start(b)) - Number(start(a) > start(b)))
  store(MEETINGS, `会议已创建：${meeting.title}`)
  formSaved()
  // The offer waits until the list is shown, so that its box opens over that page and not over the
  // form.
  await show('vMeeting')
  offerStart(meeting)
}

/**
 * The meeting is stored by now, so closing the box loses nothing, and vMeetRoom can find it by its
 * code.
 */
function offerStart({ title, date, time, dur, code }: Meeting) {
  layer(
    (box) => [
      reportHead('📅', '会议已创建', title),
      callout(`${date} ${time} · ${dur}分钟 · 会议号 ${code}`, 'gray'),
      actions(
        button('稍后开始', box.close),
        button('立即发起', () => show('vMeetRoom', code), 'main'),
      ),
    ],
    { id: 'meetStart', as: 'box' },
  )
}
