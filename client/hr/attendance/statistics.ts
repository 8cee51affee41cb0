/** The day's attendance, and the month's report. */
import type { Anomaly, DayStatistics } from '../../../api/hr/statistics'
import { monthBefore, monthDay, thisMonth } from '../../../api/times'
import { percent } from '../../../api/money'
import { actions, button, card, stack, twoLines } from '../../kit/page'
import { asOptions, chips } from '../../kit/choices'
import type { Colour } from '../../kit/colours'
import { today } from '../../kit/dates'
import { menu, say } from '../../kit/dialogs'
import { barRow, columns, kpi, kpis, tag, toned } from '../../kit/records'
import { table } from '../../kit/table'
import { loadEmployees } from '../../org/people/choices'
import { myRecord } from '../../org/people/myself'
import { windowOf } from '../../shell/requests/mirrors'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { backTo, chosenHere, drawPage, here, show } from '../../shell/routing/routing'
import { distinct, myScope, saveTable, scopeNotice, waitingAmong } from '../employees-in-sight'

/**
 * Presents the day's attendance for the employees the user may see, and exports a month's report
 * as a table file. The day's figures arrive in one reply and are spread over tiles, tables and
 * bars, while the chosen anomaly type is the one piece of state that changes the page. The export
 * stands apart: it fetches its own month only when one is picked.
 */
const TYPE_COLOURS: Record<string, Colour> = { 迟到: 'amber', 请假: 'blue', 缺卡: 'red' }
/**
 * Raising the divisor to at least 1 avoids dividing by zero when nobody is expected.
 */
const rateOf = ({ came, expected }: { came: number; expected: number }) =>
  percent(came, Math.max(expected, 1))

export async function vAttStat() {
  await ready([], loadEmployees())
  const [day, cards] = await ready([], apiGet('/att/stats'), windowOf('fixCards', { newest: 1 }))
  const { all } = myScope()
  const { dept = '' } = myRecord()
  // Puts 事假 and 病假 first and lists them even at zero; other kinds appear only when someone has
  // them. Leave of 年假 and 事假 reads 事假 1, 病假 0, 年假 1.
  const kinds = distinct(['事假', '病假', ...day.leave]).map(
    (kind) => `${kind} ${day.leave.filter((each) => each === kind).length}`,
  )
  // A negative difference brings its own minus sign, so only the others get a plus: 5 after 3
  // shows +2, 2 after 4 shows -2, and no change shows +0.
  const more = day.late - day.lateYesterday
  const view = chosenHere({ type: '全部' })
  // The function reads view.type at each draw, so the anomaly table follows the chip. The number
  // in that card's title ignores the filter and counts people, not rows: someone both late and
  // leaving early is two rows but one person.
  drawPage(() => [
    {
      back: backTo('返回', 'vMine'),
      title: '考勤统计',
      sub: all ? today() : `${today()} · ${dept}`,
    },
    scopeNotice((dept) => `仅显示【${dept}】考勤数据（${day.expected} 人）`),
    kpis(
      kpi('应到', day.expected, '人', all ? '在职全员（不含离职）' : `${dept}在职`),
      kpi('实到', day.came, '人', day.expected ? `到岗率 ${rateOf(day)}%` : ''),
      kpi('迟到', day.late, '人', `较昨日 ${more < 0 ? more : `+${more}`}`, 'wn'),
      kpi('请假', day.leave.length, '人', kinds.join(' · ')),
    ),
    card('按考勤组统计', groupTable(day.groups)),
    actions(
      button(`🩹 补卡审批 ${waitingAmong(cards.rows)} 单`, () => show('vFixApprove')),
      button('📤 导出考勤月报', chooseMonth),
    ),
    card(
      '部门到岗率',
      day.depts.map((each) => barRow(each.name.slice(0, 4), rateOf(each), 100, 'blue', `${rateOf(each)}%`)),
    ),
    card(
      `今日异常名单（${distinct(day.abnormal.map(({ emp }) => emp)).length} 人）`,
      stack(
        chips(
          asOptions(['全部', '迟到', '缺卡', '早退', '请假']),
          view.type,
          (chosen) => (view.type = chosen),
        ),
        anomalyTable(day.abnormal.filter((each) => view.type === '全部' || each.type === view.type)),
      ),
    ),
    card('近 7 日出勤趋势', columns(day.trend.map(({ day, came }) => [monthDay(day), came]))),
  ])
}

/**
 * A group with nobody expected gets an empty rate, since 0% would look like full absence.
 */
function groupTable(groups: DayStatistics['groups']) {
  // Both limits belong to the better colour: 95 is green, 94 and 85 are amber, 84 is red.
  const rated = (rate: number) => toned(`${rate}%`, rate >= 95 ? 'green' : rate >= 85 ? 'amber' : 'red')
  return table(groups, [
    ['考勤组', ({ name, on }) => (on ? name : `${name}（停用）`)],
    ['时间', (group) => `${group.in}-${group.out}`],
    ['应到', ({ expected }) => expected, 'n'],
    ['实到', ({ came }) => came, 'n'],
    ['到岗率', (group) => (group.expected ? rated(rateOf(group)) : ''), 'n'],
  ])
}

/**
 * A type without an entry in TYPE_COLOURS, such as 早退, falls back to pur.
 */
function anomalyTable(anomalies: Anomaly[]) {
  return table(
    anomalies,
    [
      ['姓名 / 部门', ({ name, dept }) => twoLines(name, dept)],
      ['异常类型', ({ type }) => tag(type, TYPE_COLOURS[type] ?? 'pur'), 'state'],
      ['详情', ({ detail }) => detail],
      ['处理', ({ done }) => (done ? toned('已处理', 'green') : '待处理')],
    ],
    { none: '暂无异常' },
  )
}

/** A month's report is mostly wanted once the month is over. */
const chooseMonth = () =>
  menu(
    '导出考勤月报',
    [0, 1, 2].map((back) => {
      const month = monthBefore(thisMonth(), back)
      return [month, () => exportAttendance(month)] as const
    }),
  )

/**
 * One object gives both the headings and the fields, so the two cannot drift out of order. To add
 * a column, add an entry whose value is a field of the person record.
 */
const COLUMNS = {
  姓名: 'name',
  部门: 'dept',
  应出勤: 'expected',
  实出勤: 'days',
  迟到: 'late',
  早退: 'early',
  旷工: 'absent',
  请假: 'leave',
  '加班(h)': 'otH',
} as const

/**
 * The request does not pass through ready, so a failed reply is checked and reported here, before
 * its data is touched.
 */
async function exportAttendance(month: string) {
  const reply = await here(apiGet(`/att/month?month=${month}`))
  if (!reply.ok) return say(`导出失败：${reply.msg}`)
  const { people } = reply.data
  const file = `考勤月报_${month}.csv`
  // Each person becomes a row of values in the order of COLUMNS, matching the heading row put in
  // front when the table is saved.
  const lines = people.map((person) => Object.values(COLUMNS).map((field) => person[field]))
  saveTable(file, [Object.keys(COLUMNS), ...lines])
  return say(`考勤月报已导出\n文件：${file}\n含 ${people.length} 名在职员工`)
}
