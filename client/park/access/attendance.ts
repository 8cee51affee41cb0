/** Attendance from the access records: today, the rule, and a month's report. The back end reckons every figure. */
import type {
  AttendanceDay,
  AttendanceMonth,
  AttendanceRule,
  ClockRow,
} from '../../../api/park/access/attendance'
import { dayText } from '../../../api/times'
import {
  html,
  button,
  ways,
  card,
  empty,
  notes,
  sideBySide,
  toast,
  loading,
  failed,
  type View,
} from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { kpi, kpis, tag, toned } from '../../kit/records'
import { saveCsv } from '../../kit/files'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { dialog, flag } from '../park-screens'
import { newest } from '../../shell/routing/routing'

/**
 * Builds the tab from one reply of the back end: figures, the way to the monthly report, the rule
 * for those with park.edit, and today's table. An empty table has two explanations, nobody has
 * clocked in yet or the link to the doors is off, and cfg.enabled decides which one is shown.
 */
export function attendanceTab({ date, stats, cfg, list }: AttendanceDay) {
  const { total, present, late, absent } = stats
  const none = cfg.enabled
    ? empty('今日暂无打卡记录', html`<p>员工刷卡/刷脸后自动生成</p>`, '🕗')
    : empty('门禁联动考勤未启用', undefined, '🕗')
  // The warning mark is reversed for those present: there zero is the bad value, while for late
  // and missing any number above zero is. The times are cut out of a full timestamp: characters 11
  // to 16 of "2026-12-01 08:05:00" are "08:05".
  return [
    kpis(
      kpi('应到', total, '人', '在册人员'),
      kpi('实到', present, '人', '门禁打卡', present ? '' : 'wn'),
      kpi('迟到', late, '人', '超时打卡', late ? 'wn' : ''),
      kpi('缺卡', absent, '人', '无打卡记录', absent ? 'wn' : ''),
    ),
    ways(button('📅 考勤月报 / 导出', openMonth)),
    may('park.edit') && card('⚙️ 考勤规则', ruleForm(cfg)),
    card(
      `今日打卡（${date}）`,
      list.length
        ? table(list, [
            ['姓名', ({ person_name }) => person_name],
            ['部门', ({ dept }) => dept],
            ['上班', ({ first_in }) => first_in.slice(11, 16)],
            ['下班', ({ last_out }) => last_out.slice(11, 16)],
            ['状态', statusTag],
          ])
        : none,
    ),
    notes('门禁刷卡/刷脸 → 首次进记上班卡、末次出记下班卡，超时自动判迟到'),
  ]
}

function statusTag({ status, late_min }: ClockRow) {
  // Any status other than late or missing turns green, so a new status that means trouble needs
  // its own case here.
  const colour = status === '迟到' ? 'amber' : status === '缺卡' ? 'red' : 'green'
  // The minutes are added only when there are some: 迟到 with 12 reads "迟到 12分", with 0 just "迟到".
  return tag(late_min ? `${status} ${late_min}分` : status, colour)
}

function ruleForm(rule: AttendanceRule) {
  const entries = form({
    work_in: field.text('上班时间', { value: rule.work_in }),
    work_out: field.text('下班时间', { value: rule.work_out }),
    late_min: field.number('迟到阈值(分)', { value: rule.late_min, whole: true, min: 0 }),
    enabled: field.toggle('启用门禁联动考勤', { value: rule.enabled === 1 }),
  })
  // Turns the entries back into the stored shape: an emptied threshold counts as 0 minutes, and
  // the toggle's boolean goes through flag because the rule keeps enabled as a number.
  const edit = () =>
    entries.edit<AttendanceRule>(({ late_min = 0, enabled, ...times }) => ({
      ...times,
      late_min,
      enabled: flag(enabled),
    }))
  const save = () => saved(apiPost('/park/access/att/save', edit()), { done: '规则已保存' })
  return entries.view('保存规则', save, {
    laidOut: () => [sideBySide(entries.fields('work_in', 'work_out', 'late_min')), entries.fields('enabled')],
  })
}

/**
 * Opens the dialog and starts the first query for the current month. The variables report and body
 * outlive each drawing: query replaces them, and the functions passed to the dialog and the export
 * button read them afresh.
 */
function openMonth() {
  const picker = form({ month: field.month('月份', { value: dayText().slice(0, 7) }) })
  /** The last report that has loaded. */
  let report: AttendanceMonth | undefined
  let body: View = loading()
  async function query() {
    const { month } = picker.draft
    const reply = await newest(
      'attendance month',
      apiGet(`/park/access/att/month?month=${encodeURIComponent(month)}`),
    )
    // A failed query without data leaves the earlier report in place, so it can still be exported
    // while the dialog shows the error with a way to try again.
    report = reply.data ?? report
    body = reply.ok ? monthView(reply.data) : failed(reply.msg || '加载失败', query)
  }
  // The content is a function, so that a redraw picks up the current body; a plain list would keep
  // showing the loading state.
  dialog('📅 考勤月报', () => [
    picker.view('查询', query, {
      beside: button('⬇ 导出 Excel', () => (report ? exportMonth(report) : toast('请先查询', false))),
    }),
    body,
  ])
  // Started after the dialog is open, which shows the loading state meanwhile. Nobody waits for
  // the result, hence void.
  void query()
}

function monthView({ workdays, summary, list }: AttendanceMonth) {
  // Zeros are grey, so that the coloured figures stand out in a long table.
  const count = (value: number, colour: Colour) => toned(value, value ? colour : 'gray')
  return [
    kpis(
      kpi('当月工作日', workdays),
      kpi('有打卡人数', summary.persons),
      kpi('迟到次数', summary.late),
      kpi('缺卡次数', summary.incomplete),
    ),
    list.length
      ? table(list, [
          ['姓名', ({ person_name }) => person_name],
          ['部门', ({ dept }) => dept],
          ['出勤', ({ days }) => count(days, 'green'), 'n'],
          ['缺勤', ({ absent }) => count(absent, 'red'), 'n'],
          ['迟到', ({ late }) => count(late, 'amber'), 'n'],
          ['缺卡', ({ incomplete }) => count(incomplete, 'red'), 'n'],
          ['均工时', ({ avg_hours }) => avg_hours, 'n'],
        ])
      : empty('该月暂无打卡数据'),
  ]
}

/**
 * The order of these keys fixes both the headings and the cells of the exported file. The totals
 * row in exportMonth is written out by position and must be changed along with it.
 */
const COLUMNS = {
  person_name: '姓名',
  dept: '部门',
  days: '出勤天数',
  absent: '缺勤天数',
  late: '迟到次数',
  incomplete: '缺卡次数',
  avg_hours: '平均工时',
  earliest: '最早打卡',
  latest: '最晚下班',
}

/**
 * The file is named after the month in the report, not the one in the picker, which may have been
 * changed since. Nine columns need nine cells in the totals row; the blanks stand under figures
 * that get no total here, such as absences and average hours.
 */
function exportMonth({ month, list, summary }: AttendanceMonth) {
  const names = Object.keys(COLUMNS) as (keyof typeof COLUMNS)[]
  saveCsv(`考勤月报_${month}.csv`, [
    Object.values(COLUMNS),
    ...list.map((person) => names.map((name) => person[name])),
    ['合计', '', summary.days, '', summary.late, summary.incomplete, '', '', ''],
  ])
  toast('已导出 CSV（Excel 可直接打开）')
}
