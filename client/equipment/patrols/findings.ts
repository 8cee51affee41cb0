/** What patrols leave behind: the rectification orders, and the log. */
import type { PatrolLine, Rectification } from '../../../api/equipment/patrols'
import { tally } from '../../../api/equipment/patrols/rules'
import { RECTIFICATION_STATES } from '../../../api/equipment/states'
import { daysBetween, dayText } from '../../../api/times'
import { button, card, panel, empty, facts, minuteOf } from '../../kit/page'
import { say, sheet } from '../../kit/dialogs'
import { kpi, kpis, kpisInLine, rateText, tag, toned, row, rows } from '../../kit/records'
import { saveCsv } from '../../kit/files'
import { photoRow } from '../../kit/pictures'
import { table } from '../../kit/table'
import { may, myUser } from '../../shell/session/user'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { act } from '../actions-and-people'
import { MANAGING, TO_TASKS, whereText } from './patrol-places'

/**
 * Counts how far back the list of orders goes. The request in vRectify reads it, and the control
 * under the list extends it.
 */
const ordersReach = reach()
const toTasks = () => button('日常巡检', to('vInspect'), 'small main')

/**
 * Draws the orders that were fetched, with tiles above them. The total and the month's number come
 * with the answer, while the waiting and overdue numbers are counted from the fetched orders.
 */
export async function vRectify() {
  const [{ rows: orders, count, month }] = await ready(
    [],
    apiGet(`/patrol/rectifications?newest=${ordersReach.newest}`),
  )
  // An order is open as long as its state has a next step. The same test decides in daysLate
  // whether it can be late, and in orderRow whether it gets a button.
  const open = orders.filter(({ st }) => RECTIFICATION_STATES[st].next)
  // Waiting orders are the open ones on which work hasn't begun, so an order in progress counts as
  // open but not as waiting.
  const waiting = open.filter(({ st }) => RECTIFICATION_STATES[st].unbegun).length
  const overdue = open.filter((order) => daysLate(order) > 0).length
  drawPage(
    {
      back: backTo(...TO_TASKS),
      title: '整改单跟踪',
      tools: open.length ? tag(`${open.length} 单待整改`, 'amber') : tag('全部完成', 'green'),
    },
    kpis(
      kpi('整改单', count, '单', month === count ? '本月' : `本月 ${month} 单`),
      kpi('待整改', waiting, '单', '需跟进', waiting ? 'wn' : ''),
      kpi('已完成', count - open.length, '单', '已闭环'),
      kpi('已超期', overdue, '单', '需催办', overdue ? 'wn' : ''),
    ),
    rows(orders, orderRow, empty('暂无整改单，巡检发现异常后会自动生成', toTasks())),
    ordersReach.more('查看更早的整改单', orders.length < count),
  )
}

/**
 * A finished order gives 0, however long ago it was due. An open one due on the 1st is 3 days late
 * on the 4th. On the due day itself the result is 0, and the callers, which test for more than 0,
 * don't call it late.
 */
const daysLate = ({ st, due }: Rectification) =>
  RECTIFICATION_STATES[st].next ? daysBetween(due, dayText()) : 0

/**
 * The button needs two things: a next step in the order's state, and a user who either manages
 * patrols or is the person responsible for this order.
 */
function orderRow(order: Rectification) {
  const { no, point, item, owner, ownerId, due, level, st } = order
  const late = daysLate(order)
  const { tone, next } = RECTIFICATION_STATES[st]
  return row({
    key: no,
    title: point,
    mark: tag(st, tone),
    text: [
      `问题：${item}`,
      `责任人 ${owner} ｜ 期限 ${due} ｜ 风险等级 ${level}`,
      ...(late > 0 ? [toned(`⚠ 已超期 ${late} 天，请立即处理`, 'red')] : []),
      `单号 ${no}`,
    ],
    buttons:
      next &&
      (may(MANAGING) || ownerId === myUser().id) &&
      button(next.step, () => rectifyNext(no, st, next.message), 'small main'),
  })
}

/**
 * The state shown on the screen is sent with the number, so the request says from which state the
 * order is to move on. In the demo company the message is marked as a demonstration.
 */
function rectifyNext(no: string, st: Rectification['st'], message: string) {
  return act(
    apiPost('/patrol/rectify/next', { no, st }),
    `${isDemoCompany() ? '演示：' : ''}${no} ${message}`,
  )
}

/**
 * The log has a reach of its own, so looking further back in it doesn't lengthen the list of
 * orders.
 */
const shown = reach()

/**
 * The rows and the figures are separate requests. The statistics for the month therefore don't
 * depend on how many rows are on the screen.
 */
export async function vInspectLog() {
  const [{ lines, more }, { open, month }] = await ready(
    [],
    apiGet(`/patrol/log?limit=${shown.newest}`),
    apiGet('/patrol/figures'),
  )
  drawPage(
    {
      back: backTo(...TO_TASKS),
      title: '巡检记录',
      sub: '可追溯到人 · 时间 · 结果',
      tools: open ? button(`${open} 单待整改`, to('vRectify'), 'small main') : undefined,
    },
    panel(
      table(
        lines,
        [
          ['时间', ({ time }) => minuteOf(time)],
          ['巡检点', ({ point }) => point, 'name'],
          ['负责人', ({ owner }) => owner],
          ['结果', (line) => tag(resultOf(line), tally(line.items).bad ? 'amber' : 'green')],
        ],
        { open: showEvidence, none: empty('暂无巡检记录', toTasks()) },
      ),
    ),
    shown.more('更早的记录', more),
    card(
      '本月统计',
      kpisInLine(
        kpi('巡检次数', month.count, '次', '本月累计'),
        kpi('合格率', rateText(month.rate, month.count), '', '正常项占比'),
        kpi('异常项', month.abnormal, '项', month.open ? `${month.open} 项未闭环` : '已全部闭环'),
      ),
    ),
    button('📤 导出巡检报表（CSV）', exportLog),
  )
}

/**
 * The table and the export both take their wording from here. Two bad items give 异常 2 项, and none
 * gives 正常.
 */
function resultOf({ items }: PatrolLine) {
  const { bad } = tally(items)
  return bad ? `异常 ${bad} 项` : '正常'
}

/**
 * Opens the details of one patrol from its row. An item without a result is listed with no tag,
 * and the photos are left out if there are none.
 */
function showEvidence({ point, time, by, items, photos, loc }: PatrolLine) {
  sheet(point, () => [
    facts(
      ['时间', minuteOf(time)],
      ['提交人', by],
      ['巡检定位', whereText(loc)],
      ...items.map(({ n, r }) => [n, r && tag(r, r === '异常' ? 'red' : 'green')] as const),
    ),
    photos.length > 0 && photoRow(photos),
  ])
}

/**
 * Fetches the log anew with a limit of 20000 rows, so the export isn't confined to the rows shown
 * on the screen.
 */
function exportLog() {
  return saved(apiGet('/patrol/log?limit=20000'), {
    next({ lines, more }) {
      const cells = lines.map((line) => {
        // The last column sets the items that have a result against all items: 6 good and 1 bad
        // out of 8 give 7/8.
        const { ok, bad } = tally(line.items)
        return [
          minuteOf(line.time),
          line.point,
          line.owner,
          resultOf(line),
          `${ok + bad}/${line.items.length}`,
        ]
      })
      // The first seven characters of the day are its year and month, so the file is named after
      // the month of the export.
      saveCsv(
        `巡检记录_${dayText().slice(0, 7)}.csv`,
        [['时间', '巡检点', '负责人', '结果', '检查项'], ...cells],
        {
          quotes: 'needed',
          lineEnd: '\n',
        },
      )
      // If the limit cut the log short, the message says how many rows the file holds, so that it
      // isn't taken for the complete log.
      return say(`巡检报表已导出（CSV，可用 Excel 打开）${more ? `\n只含最近 ${lines.length} 条` : ''}`)
    },
  })
}
