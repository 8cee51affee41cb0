/** Access control: today's figures, and six tabs. */
import type { AccessStats, Passage } from '../../../api/park/access/doors'
import { withoutThisYear } from '../../../api/times'
import { html, button, ways, panel, empty, type View, loading } from '../../kit/page'
import { tabs } from '../../kit/choices'
import { kpi, kpisInLine, tag } from '../../kit/records'
import { table } from '../../kit/table'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { may } from '../../shell/session/user'
import { to, redraw } from '../../shell/routing/routing'
import { saved, service, together } from '../../shell/requests/service'
import { demoMark, demoNotice, toPark, skipped } from '../park-screens'
import { attendanceTab } from './attendance'
import { doorsTab } from './doors'
import { integrationTab } from './integration'
import { personsTab } from './persons'
import { visitorsTab } from './visitors'

/**
 * Draws the access screen from one combined load: the figures on top, a notice about demo records,
 * the tab strip and the body of the open tab. The loaded lists are handed to the tab functions as
 * arguments, while the choice of tab sits in a module variable that both the load and the drawing
 * read. Attendance and integration are requested only when their tab is the open one, so their
 * place shows a loading sign as long as nothing has come for them.
 */
const TABS = [
  ['rec', '通行记录'],
  ['door', '门禁设备'],
  ['att', '考勤打卡'],
  ['per', '人员授权'],
  ['vis', '访客管理'],
  ['int', '对接设置'],
] as const
/**
 * Taken from the keys in TABS, so a tab added there without an entry in `views` doesn't compile.
 */
type Tab = (typeof TABS)[number][0]

/**
 * Lives outside the function, so the choice survives leaving the screen and coming back; a page
 * reload starts again at 'rec'.
 */
let openTab: Tab = 'rec'

/** With a tab it opens there; otherwise as it was left. */
export function vAccess(tab = openTab) {
  // Must be set before the load runs, because the load reads it to decide on the last two
  // requests.
  openTab = tab
  return service({
    head: { back: toPark(), title: '🚪 门禁通行', sub: '通行记录 · 门禁设备 · 人员授权 · 访客出入' },
    // The order here is the order in which `content` takes the answers apart, so change both
    // together.
    load: () =>
      together(
        apiGet('/park/access/stats'),
        apiGet('/park/access/doors'),
        apiGet('/park/access/logs?limit=80'),
        apiGet('/park/access/persons'),
        apiGet('/park/access/visitors'),
        openTab === 'att' ? apiGet('/park/access/att/list') : skipped,
        openTab === 'int' ? apiGet('/park/access/integration') : skipped,
      ),
    content([stats, doors, passages, persons, visitors, day, gateways]) {
      // What is typed into their forms stays until the next load.
      const attendance = day && attendanceTab(day)
      // Only the first gateway's key is passed on; an empty list gives undefined.
      const integration = gateways && integrationTab(gateways[0]?.push_key)
      return () => {
        // Each entry is a function, so a drawing builds just the open tab's body.
        const views: Record<Tab, () => View> = {
          rec: () => passagesTab(passages, doors.length > 0),
          door: () => doorsTab(doors),
          att: () => attendance,
          per: () => personsTab(persons),
          vis: () => visitorsTab(visitors),
          int: () => integration,
        }
        return [
          figures(stats),
          demoNotice(stats.demo === 1, '标有「演示」的记录是模拟的，不计入考勤。', () =>
            saved(apiPost('/park/access/demo/clear'), { done: '已清除' }),
          ),
          tabs(
            // The gateways' key is for whoever runs the park.
            TABS.filter(([key]) => key !== 'int' || may('park.edit')),
            openTab,
            (tab) => ((openTab = tab), redraw()),
          ),
          views[openTab]() ?? loading(),
        ]
      }
    },
  })
}

/**
 * A count above zero turns its figure into a warning: `deny` of 3 gives 'wn', 0 gives ''.
 */
function figures({ today, doors, online, inFactory, deny }: AccessStats) {
  return kpisInLine(
    kpi('今日通行', today, '人次', `门禁点 ${doors} 个 · 在线 ${online}`),
    kpi('在厂访客', inFactory, '人', '需关注离场', inFactory ? 'wn' : ''),
    kpi('异常拒绝', deny, '次', '无权限 / 黑名单', deny ? 'wn' : ''),
  )
}

/**
 * Without doors there is nothing to refresh, so that button is left out. The empty list then
 * explains that a door comes first and, for those who may edit, leads to the door tab, whose key
 * 'door' arrives in vAccess as `tab`.
 */
function passagesTab(passages: Passage[], hasDoors: boolean) {
  const next = hasDoors
    ? html`<p>设备上报或主动同步后会实时显示</p>`
    : html`<p>接入门禁点后，设备上报的通行会实时显示</p>
        ${may('park.edit') && button('门禁设备', to('vAccess', 'door'), 'small main')}`
  return [
    hasDoors && ways(button('↻ 刷新', redraw)),
    panel(
      passages.length
        ? table(
            passages,
            [
              ['时间', ({ at }) => withoutThisYear(at)],
              ['人员', who, 'name'],
              ['门禁点', ({ door_name }) => door_name],
              ['方向', ({ direction }) => tag(direction === 'out' ? '出' : '进', 'blue'), 'state'],
              ['结果', result, 'state'],
            ],
            { key: ({ id }) => id },
          )
        : empty('暂无通行记录', next, '🚪'),
    ),
  ]
}

/**
 * `||` also passes over empty strings: a passage without a name reads 未知, and one without a
 * department shows its card number.
 */
function who(passage: Passage) {
  const { person_name, dept, card_no } = passage
  return html`${person_name || '未知'} ${demoMark(passage)}<small class="under">${dept || card_no}</small>`
}

/**
 * Everything but 'deny' counts as let through, and only then does the visitor tag replace the
 * green one. The amber mark stands beside either outcome: 'deny' with a `stopped` of 1 gives 拒绝
 * and 已停用.
 */
function result({ result, person_type, stopped }: Passage) {
  const ended = !!stopped && tag('已停用', 'amber')
  if (result === 'deny') return [tag('拒绝', 'red'), ended]
  return [person_type === '访客' ? tag('访客', 'pur') : tag('通过', 'green'), ended]
}
