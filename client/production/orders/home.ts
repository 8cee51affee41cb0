/** Production's home: the ways into all its screens, one line's steps, and the day's figures. */
import { amountsText } from '../../kit/amounts'
import { DISPATCHING } from '../../../api/production/duties'
import { doneBy } from '../../../api/production/floor/step-codes'
import type { Counts } from '../../../api/production/orders/overviews'
import { isRunning, progressOf } from '../../../api/production/orders/rules'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import { lineCapacity } from '../../../api/production/structure/line-rules'
import type { Line } from '../../../api/production/structure/lines'
import { lineStepOutKind } from '../../../api/production/structure/routing-rules'
import { html, button, link, card, empty, note, stack } from '../../kit/page'
import { chips } from '../../kit/choices'
import { fmt, kpi, kpisInLine, toned, percentBar } from '../../kit/records'
import { table } from '../../kit/table'
import { myUser, may, state } from '../../shell/session/user'
import { worded } from '../../shell/words/industry-words'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { drawPage, show, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { MAPPED, RUN_COLOURS, STEP_RUN_STATE, stepState } from '../materials/records'
import { noLines } from '../structure/layout'
import { lineOf, LINES, routingOf, ROUTINGS } from '../structure/records'
import { demoFigures } from './demo-figures'
import { QUALITY_LOG } from '../../equipment/quality/records'
import { entries, firstStep, ofEachState, statusTag } from './fields-and-marks'
import { loadOpenWorkOrders } from './records'
import { FINISHED_GOODS, LOCAL_MATERIALS, PLANNED_ORDERS, SEMI_FINISHED } from './schedule/records'
import '../materials/materials.css'

/**
 * Draws production's home from records held in memory and three answers of the server. The
 * demonstration company gets its fixed figures, any other those of its work orders; the entries,
 * the panel of one line and the tools follow in both cases. Which line the panel shows is kept in
 * the shared MAPPED record, and its steps are drawn from their current states. If no open work
 * order has begun, the table falls back to those that are waiting.
 */
export async function vMes() {
  // Lines, routings and step states are named first because the panel reads them straight from
  // memory while drawing. The three results come in the order of the requests, so a new request
  // must be added at the same place on both sides.
  const [counts, open, industry] = await ready(
    [LINES, ROUTINGS, STEP_RUN_STATE],
    apiGet('/prod/wo/counts'),
    loadOpenWorkOrders(10),
    apiGet('/ind/my'),
  )
  // While nothing is in production, the work orders that wait for their start are shown.
  const begun = open.filter(({ st }) => WORK_ORDER_STATES[st].begun)
  // For staff the entries that depend on this become false, and entries drops them from the list.
  const leads = state.role !== 'staff'
  // In the demonstration company an admin passes no department and sees the whole floor. Others
  // pass theirs, or an empty string if they have none, which demoFigures still treats as a
  // department.
  drawPage(() => [
    { title: 'MES 生产执行', sub: '工单 → 报工 → 追溯' },
    isDemoCompany()
      ? demoFigures(industry.ops, state.role === 'admin' ? undefined : (myUser().dept ?? ''))
      : ownFigures(counts, begun.length ? begun : open),
    entries([
      ['🏭', '工厂 / 车间 / 产线', '四级架构 · 工序投入产出 · 成本核算', 'vFactories'],
      ['🏭', '生产工单管理', `派工 · 领料 · 报工 · 成品入库 · ${counts.total} 单`, 'vWorkOrders'],
      leads && [
        '📋',
        '生产排程',
        `工单 · 排产看板 · 产能统计 · 本机 ${PLANNED_ORDERS.length} 工单`,
        'vSchedHome',
      ],
      leads && [
        '📦',
        '物料库存',
        `原料管理 · 入出库 · 库存预警 · 本机 ${LOCAL_MATERIALS.length} 种`,
        'vMatHome',
      ],
      leads && ['🔍', '生产质检', `批次 · 合格率 · 返工 · 本机 ${QUALITY_LOG.length} 条`, 'vQCHome'],
      leads && ['📦', '成品库存', `成品入库 · 出库 · 本机 ${FINISHED_GOODS.length} 种`, 'vFinHome'],
      leads && ['🧩', '半成品仓', `线边在制 · 待组装 · 本机 ${SEMI_FINISHED.length} 种`, 'vSemiHome'],
    ]),
    linePanel(),
    tools(),
  ])
}

/**
 * An item whose right is missing turns into false and is filtered out by entries, so a new guarded
 * item needs no handling of its own.
 */
function tools() {
  return entries([
    ['⚙️', '工艺路线', '工序 · 投入产出 · 计件计时', 'vRouting'],
    ['🏭', '生产线派工', '哪条线 · 做什么 · 谁在做', 'vLineDispatch'],
    may(DISPATCHING) && ['⚙️', '车间产线配置', '车间 · 产线 · 工序速度', 'vLineSetup'],
    ['🔍', '全链路追溯', '工单 → 领料 → 工序 → 发货', 'vTrace'],
    ['⚠️', '缺料预警', '断料时间 · 补料建议', 'vMatAlert'],
    ['📋', '报工汇总', '按工序 · 按人 · 工资', 'vProcLogs'],
    may('prices') && ['💰', '原料消耗核算', '单耗 · 消耗速度 · 成本', 'vMatCost'],
    ['🧴', '耗材领用', '原料仓 → 线边仓', 'vMatPick'],
    ['⏱', '开机时长与用料', '按小时 · 按重量核算', 'vMatTime'],
    ['⚖️', '用料核对', '标准 vs 实称 · 超耗', 'vMatAudit'],
    ['⛔', '停机记录', '原因 · 时长 · 影响', 'vDowntime'],
    ['🔌', '能耗与人工', '功率 · 风量 · 人工', 'vLineTotal'],
  ])
}

function linePanel() {
  // The line chosen earlier, or else the first one. With no lines at all the id is an empty
  // string, noLines takes the place of the chips, and no strip is drawn.
  const id = MAPPED.line ?? LINES[0]?.id ?? ''
  const line = lineOf(id)
  // The chips work with the line's id and show its name. The chosen id is written to MAPPED and
  // not to a variable here, so it is still known when the page is drawn anew.
  const choices = LINES.map((each) => [each.id, each.name] as const)
  return card(
    '🗺 产线模拟图',
    stack(
      note('工序 · 流速 · 开机状态'),
      LINES.length ? chips(choices, id, (chosen) => (MAPPED.line = chosen)) : noLines(),
      line && strip(line),
    ),
    link('全屏 ›', () => show('vLineMap')),
  )
}

function strip(line: Line) {
  // Worked out once, in the order of the steps, so states[at] belongs to the step at the same
  // place. Boxes and counts read the same list and therefore agree.
  const states = line.steps.map((step) => stepState(line.id, step))
  const count = (wanted: string) => states.filter((st) => st === wanted).length
  // The unit loses its /小时 because /h is written after it: a speed of 500 with 张/小时 reads 500 张/h.
  const boxes = line.steps.map((step, at) => {
    const st = states[at]!
    // What comes out of a step depends on the routing step that it carries out, which doneBy finds
    // through routingOf. Where there is none, undefined is passed on and lineStepOutKind decides
    // from the line's step alone.
    const kind = lineStepOutKind(step, doneBy(step, routingOf)?.step)
    const output = { none: '仅加工', semi: '→ 半成品', finished: '→ 成品' }[kind]
    return html`<button
      class="mat-station ${RUN_COLOURS[st]}"
      @click=${() => show('vStepAction', line.id, step.id)}
    >
      ${toned(`● ${st}`, RUN_COLOURS[st])}<strong>${at + 1}.${step.name}</strong>
      <span>${fmt(step.speed)} ${step.unit.replace('/小时', '')}/h</span><span>${output}</span>
    </button>`
  })
  // The count of 异常 turns red from 1 upwards. Capacity is given for 8 hours, whereas the boxes
  // above give speeds for one.
  return html`<div class="mat-chain">${boxes}</div>
    <p class="note">
      ${toned(`● 运行 ${count('运行')}`, 'green')}
      ${toned(`● 异常 ${count('异常')}`, count('异常') > 0 && 'red')} 产能
      ${amountsText([lineCapacity(line)])}/8h
    </p>`
}

/** A real company's figures are those of its work orders. */
function ownFigures(counts: Counts, today: WorkOrder[]) {
  // The first operation that is running. When none is, the operation's cell stays empty and the
  // machine is the work order's own.
  const current = ({ ops }: WorkOrder) => ops.find(isRunning)
  // counts.running includes the work orders of the sales chain, so the tile may say 3 while the
  // table has no rows. An empty table then points to the chain; if nothing is running, it names
  // the orders that wait to be dispatched, or says that there is nothing.
  return [
    kpisInLine(
      ...ofEachState({
        生产中: kpi('在产工单', fmt(counts.running), '单', '生产中'),
        待开工: kpi('待开工', fmt(counts.待开工), '单', '已派工未领料'),
        已完工: kpi('已完工', fmt(counts.已完工), '单', '待入库/已入库'),
      }),
    ),
    card(
      '今日排产',
      table(
        today,
        [
          ['工单', ({ no }) => no],
          ['工序', (each) => current(each)?.name],
          [worded('机台'), (each) => current(each)?.machine ?? each.machine],
          ['进度', (each) => percentBar(progressOf(each)), 'n'],
          ['状态', statusTag],
        ],
        {
          // The sales chain's own work orders have no operations that could stand here.
          none: counts.running
            ? empty(
                `${fmt(counts.running)} 单在「业务全链路」生产`,
                button('去领料、完工', to('vChain', 'wo'), 'small main'),
              )
            : empty(
                counts.undispatched ? `${fmt(counts.undispatched)} 张订单待安排生产` : '暂无在产工单',
                firstStep(),
              ),
          // Opens the operations of the work order, where the running one shown in this row can be
          // followed up.
          open: ({ no }) => show('vWoOps', no),
        },
      ),
      link('全部 ›', to('vWorkOrders')),
    ),
  ]
}
