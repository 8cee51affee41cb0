/** The last week's punches as DingTalk has them, by person and day. */
import type { DingPunch } from '../../../api/enterprise/dingtalk'
import { html, empty } from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { nowHM } from '../../kit/dates'
import { tag, row, rows } from '../../kit/records'
import { apiGet } from '../../shell/requests/rest'
import { service } from '../../shell/requests/service'
import { placeOf, punchDays } from './records'
import { syncAttendance, copiedPage } from './sync'

/**
 * An empty checkType is a case of its own and is shown as field work, so the empty key is needed.
 * A type that isn't listed leaves its place blank.
 */
const TYPES: Record<string, string> = { OnDuty: '上班', OffDuty: '下班', '': '外勤' }
const RESULTS: Record<string, [text: string, colour: Colour]> = {
  Normal: ['正常', 'green'],
  Late: ['迟到', 'amber'],
  Early: ['早退', 'amber'],
  SeriousLate: ['严重迟到', 'red'],
  Absenteeism: ['旷工', 'red'],
}

/**
 * Loading the page only reads stored punches; a fresh copy comes from the button in the frame.
 */
export function vDingAttendance() {
  return service({
    frame: copiedPage('📊 钉钉考勤', '近 7 天打卡记录', [
      '⏰ 同步钉钉考勤',
      syncAttendance,
      '正在同步考勤，请稍候…',
    ]),
    load: () => apiGet('/biz/attendance'),
    // A row stands for one person on one day, not for one punch. punchDays does the grouping and
    // puts the punches of a day in order of time.
    content: (all) =>
      rows(
        punchDays(all),
        ({ name, day, punches }) => row({ title: name, mark: tag(day), text: punches.map(punchLine) }),
        empty('暂无打卡记录', html`<p>点上方「同步钉钉考勤」拉取</p>`),
      ),
  })
}

function punchLine(punch: DingPunch) {
  const { checkType, userCheckTime, timeResult } = punch
  // An unknown result is shown by its own code in grey. An empty one stays empty, and then no tag
  // is drawn at all.
  const [result, colour] = RESULTS[timeResult] ?? [timeResult, 'gray']
  return html`${TYPES[checkType]}
    <strong>${userCheckTime ? nowHM(new Date(userCheckTime)) : ''}</strong>
    ${result && tag(result, colour)} ${placeOf(punch)}`
}
