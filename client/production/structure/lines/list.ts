/** The lines as they run: status, load, and the work order of each. */
import { windowOf, rowOf } from '../../../shell/requests/mirrors'
import { together } from '../../../../api/warehouse/units'
import { kpiOf } from '../../../kit/amounts'
import { PLANNING } from '../../../../api/production/duties'
import { round, sum } from '../../../../api/money'
import { percentDone } from '../../../../api/production/orders/rules'
import type { Operation } from '../../../../api/production/orders/work-orders'
import { LINE_STATES, OPERATION_STATES, WORK_ORDER_STATES } from '../../../../api/production/states'
import type { Line } from '../../../../api/production/structure/lines'
import {
  html,
  actionBar,
  actions,
  adding,
  button,
  card,
  empty,
  facts,
  heading,
  dotted,
} from '../../../kit/page'
import { askWhich, say } from '../../../kit/dialogs'
import { barRow, fmt, kpi, kpis, tag, percentBar, row, rows } from '../../../kit/records'
import { table } from '../../../kit/table'
import { inTrade, worded } from '../../../shell/words/industry-words'
import { begunBy, may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, here, show, to } from '../../../shell/routing/routing'
import { simulated } from '../../../shell/session/simulated'
import { isDemoCompany } from '../../../shell/storage/lists'
import { DEVICES } from '../../../equipment/devices/records'
import { loadWorkers, nameNow } from '../../floor/people'
import { drawGone } from '../layout'
import { lineOf, LINES } from '../records'

/**
 * LINES and DEVICES are read directly once ready() has finished; the schedule is the one answer
 * taken from it by position, so the order of its arguments matters.
 */
export async function vLines() {
  const [occupied] = await ready([LINES, DEVICES], apiGet('/prod/gantt'), loadWorkers())
  // Numbers of the work orders on the schedule. A line's own wo is not enough to show it as busy,
  // so a row prints the number when it is also in this set. A set keeps that test quick and takes
  // repeated orders without harm.
  const unfinished = new Set(occupied.map(({ workOrder }) => workOrder.no))
  drawPage(
    {
      back: backTo('返回生产工单', 'vWorkOrders'),
      title: '🏗 生产流水线',
      sub: inTrade('产线 · 机台 · 产能 · 利用率', '产线 · 设备 · 产能 · 利用率'),
    },
    kpis(
      kpi('产线总数', LINES.length, '条', '含待机与维护'),
      kpi('运行中', LINES.filter(({ st }) => LINE_STATES[st].runs).length, '条', '正在生产'),
      isDemoCompany()
        ? kpi('日产能', fmt(sum(LINES, ({ cap }) => cap)), '万印', '合计理论产能')
        : kpiOf('日产能', together(LINES.map(dailyCapacity)), '合计理论产能'),
      outputFigure(
        round(
          sum(LINES, ({ out }) => out),
          1,
        ).toFixed(1),
        worded('万印'),
        '实际完成量',
      ),
    ),
    heading('产线列表'),
    rows([
      row({
        icon: '🏭',
        title: '生产线派工看板',
        text: '哪条线做什么 · 今日派工 · 人员工序',
        open: to('vLineDispatch'),
      }),
    ]),
    rows(LINES, (line) => lineRow(line, unfinished.has(line.wo)), empty('还没有生产线', begunBy(PLANNING))),
    may(PLANNING) && adding('＋ 新增产线', to('vLineNew')),
    actions(button('📅 排程甘特图', to('vGantt'))),
    button(`🔧 设备点检与故障（${DEVICES.length} 台）`, () => show('vDevices')),
  )
}

/**
 * Takes '/日' off the unit, so that together() receives plain amounts: a cap of 10 in '万印/日'
 * becomes {qty: 10, unit: '万印'}. Lines may differ in unit, which is why the caller does not simply
 * sum the caps outside the demonstration.
 */
const dailyCapacity = ({ cap, unit }: Line) => ({ qty: cap, unit: unit.replace('/日', '') })

/** Only the demonstration's lines have an output of their own. */
function outputFigure(out: string | number, unit: string, note: string) {
  // Outside the demonstration the output, unit and note passed in are all ignored, and a dash with
  // a pointer to the production board stands in their place.
  return isDemoCompany() ? kpi('今日产出', out, unit, note) : kpi('今日产出', '—', '', '产量见生产看板')
}

/**
 * isOccupied comes from the schedule and decides whether the work order's number or a dash is
 * shown. The load bar appears in the demonstration alone: 80 and above is green, 50 up to 80 is
 * blue, and below 50 is gray, so 79 is still blue.
 */
function lineRow(line: Line, isOccupied: boolean) {
  const { id, name, type, leader, team, machines, st, util, cap, unit, out, wo } = line
  return row({
    title: name,
    mark: [tag(dotted(id, type)), tag(st, LINE_STATES[st].tone)],
    text: [
      `👤 ${dotted(nameNow(leader), team)} ｜ ${inTrade('🖨', '⚙️')} ${machines.join(' / ') || '—'}`,
      isDemoCompany() &&
        barRow('利用率', util, 100, util >= 80 ? 'green' : util >= 50 ? 'blue' : 'gray', `${util}%`),
      `产能 ${cap} ${worded(unit)} ｜ 今日产出 ${simulated(`${out} 万`)} ｜ 工单 ${isOccupied ? wo : '—'}`,
    ],
    open: () => show('vLineDetail', id),
  })
}

/**
 * Draws one line with its current work order, and offers to stop, start or assign to those who may
 * edit production.
 */
export async function vLineDetail(id: string) {
  await ready([LINES], loadWorkers())
  const line = lineOf(id)
  if (!line) return drawGone('产线')
  // A second wait is needed because the number of the work order is known only once the line
  // itself has been found.
  const [order] = await ready([], rowOf('workOrders', line.wo))
  // A line can still name an order that is no longer open. Such an order counts as none here: the
  // facts show a dash, the card of operations is left out, and assigning is offered as on a free
  // line.
  const running = order && WORK_ORDER_STATES[order.st].open ? order : undefined
  const { name, type, leader, team, machines, st, util, cap, unit, out, wo } = line
  // Together with running this decides which button stands out. A stopped line stresses starting,
  // a running line without an open order stresses assigning, and a running line with one stresses
  // neither.
  const { runs } = LINE_STATES[st]
  drawPage(
    {
      back: backTo('返回产线', 'vLines'),
      title: name,
      sub: html`${dotted(id, type && `${type}线`, team)}`,
      tools: may(PLANNING) && button('✏ 编辑产线', () => show('vLineEdit', id), 'small'),
    },
    kpis(
      kpi('状态', st, '', '设备运行状态'),
      isDemoCompany()
        ? kpi('利用率', util, '%', '当前负荷', util < 80 ? 'wn' : '')
        : kpi('利用率', '—', '', '系统不采集产线负荷'),
      kpi('日产能', cap, worded(unit.replace('/日', '')), '理论产能'),
      outputFigure(out, '万', '实际完成'),
    ),
    card(
      '产线信息',
      facts(
        ['产线编号', id],
        ['产线名称', name],
        ['产线类型', type && `${type}线`],
        ['班组长', team ? `${nameNow(leader)}（${team}）` : nameNow(leader)],
        [worded('配置机台'), machines.join('、')],
        ['日产能', `${cap} ${worded(unit)}`],
        ['当前工单', running ? `${wo} · ${running.prod}` : '—'],
      ),
    ),
    running && card('当前工单工序', operations(running.ops)),
    may('mes.edit') &&
      actionBar(
        button(runs ? '⏸ 停机' : '▶ 启动', () => switchLine(line), runs ? '' : 'main'),
        button('📋 分配工单', () => assignWorkOrder(line), runs && !running ? 'main' : ''),
      ),
  )
}

/**
 * The whole operation is handed to percentDone, so the progress shown here follows the shared rule
 * for orders and is not reckoned on this page.
 */
function operations(ops: Operation[]) {
  return table(ops, [
    ['序', ({ seq }) => seq],
    ['工序', ({ name }) => name, 'name'],
    [worded('机台'), ({ machine }) => machine],
    ['负责人', ({ owner }) => owner],
    ['进度', (op) => percentBar(percentDone(op)), 'n'],
    ['状态', ({ st }) => tag(st, OPERATION_STATES[st].tone)],
  ])
}

/**
 * Sends the wanted state, the opposite of the one drawn, and not a bare request to toggle. Sending
 * the same request twice therefore asks for the same state twice.
 */
function switchLine({ id, name, st }: Line) {
  return saved(apiPost('/line/switch', { id, run: !LINE_STATES[st].runs }), {
    alert: true,
    // The state named is the one the back end answered with, not the one that was asked for.
    done: (now) => `${name} 状态：${now.st}`,
  })
}

/**
 * Fetches work orders afresh when the button is pressed, lets the user pick an open one, and then
 * assigns it. A failed request, no open order and a dismissed choice each end it before anything
 * is saved.
 */
async function assignWorkOrder({ id, name }: Line) {
  const reply = await here(windowOf('workOrders', { newest: 1 }))
  if (!reply.ok) return say(reply.msg || '加载失败')
  // The filter works on the rows this one request returned, so the choice is limited to the open
  // orders among them.
  const open = reply.data.rows.filter(({ st }) => WORK_ORDER_STATES[st].open)
  if (!open.length) return say('暂无待分配工单\n请先在 ERP 派工生成工单')
  // Each choice pairs the whole order with its label, so the answer still carries the number to
  // send and the product for the closing message.
  const chosen = await askWhich(
    '选择工单',
    open.map((order) => [order, `${order.no} · ${order.prod}`] as const),
  )
  // Closing the dialog without a choice leaves the line as it was.
  if (!chosen) return undefined
  return saved(apiPost('/line/assign', { id, wo: chosen.no }), {
    alert: true,
    done: `已分配\n产线：${name}\n工单：${chosen.no}\n产品：${chosen.prod}`,
  })
}
