/** The list of work orders: the hub from which each of them is moved on. */
import { sum } from '../../../api/money'
import { progressOf, spoiltOf, storable } from '../../../api/production/orders/rules'
import type { MaterialPick, WorkOrder } from '../../../api/production/orders/work-orders'
import { LINE_STATES, WORK_ORDER_STATES } from '../../../api/production/states'
import { statesWith } from '../../../api/states'
import { shortTime } from '../../../api/times'
import { html, adding, link, links, step, card, empty } from '../../kit/page'
import { dueDay } from '../../kit/due-day'
import { fmt, kpi, kpis, percentBar, toned } from '../../kit/records'
import { table } from '../../kit/table'
import { worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { backTo, drawPage, show } from '../../shell/routing/routing'
import { amount, named } from '../../warehouse/stock/goods-and-papers'
import { LINES } from '../structure/records'
import { entries, firstStep, ofEachState, statusTag, toDispatching } from './fields-and-marks'

/**
 * Draws the hub of the work orders: tiles, the list with the next steps of each, the material
 * handed out, and ways to neighbouring screens. Each of the two lists has its own reach, so asking
 * for older picks leaves the work orders as they are. The tiles take their numbers from the
 * server's counts and not from the rows, which hold only the newest.
 */
const [ordersReach, picksReach] = [reach(), reach(20)]

export async function vWorkOrders() {
  const [workOrders, counts, picks] = await ready(
    [LINES],
    windowOf('workOrders', { newest: ordersReach.newest }),
    apiGet('/prod/wo/counts'),
    windowOf('picks', { newest: picksReach.newest }),
  )
  // Goes by the runs mark in LINE_STATES and not by the name of a state, so a further state that
  // runs is counted without a change here.
  const running = LINES.filter(({ st }) => LINE_STATES[st].runs).length
  // counts.running takes in the sales chain, counts.生产中 does not: 12 and 9 leave 3 that run in the
  // chain. The tile mentions them only above 0.
  const runningInChain = counts.running - counts.生产中
  // The button to arrange production comes when there are rows but no work order is in an open
  // state. With no rows at all it is left out, because the empty table offers that first step
  // itself.
  drawPage(
    {
      back: may('erp.view') ? backTo('返回 ERP', 'vErp') : backTo('返回 MES 生产', 'vMes'),
      title: '🏭 生产工单',
      sub: '派工 → 领料 → 生产 → 成品入库',
    },
    kpis(
      ...ofEachState({
        待开工: kpi('待开工', fmt(counts.待开工), '单', '已派工未领料'),
        生产中: kpi(
          '生产中',
          fmt(counts.生产中),
          '单',
          runningInChain > 0 ? `另有业务全链路 ${fmt(runningInChain)} 单` : '在产工单',
        ),
        已完工: kpi('已完工', fmt(counts.已完工), '单', '待入库/已入库'),
      }),
      kpi(
        '工单总数',
        fmt(counts.total),
        '单',
        counts.inChain ? `另有业务全链路 ${fmt(counts.inChain)} 单` : '累计',
      ),
    ),
    !!(workOrders.rows.length && !statesWith(WORK_ORDER_STATES, 'open').some((st) => counts[st])) &&
      adding('去安排生产', toDispatching()),
    card('工单列表', workOrderTable(workOrders.rows)),
    ordersReach.more('查看更早的工单', workOrders.more),
    card('领料记录', pickTable(picks.rows)),
    picksReach.more('查看更早的领料', picks.more),
    entries([
      ['🏭', '线边仓作业', '录入半成品产出 · 成品组装入库', 'vLineWork'],
      may('prices') && ['📊', '销售毛利分析', '订单收入 vs 工单成本', 'vProfit'],
      ['🔎', '质量追溯', '订单 → 工单 → 工序 → 原料批次 → 入库', 'vQTrace'],
      ['📺', '全厂生产看板', '产量 · 工单 · 产线 · 异常一屏总览', 'vBoard'],
      ['⏱', '工时异常预警', '实际工时超出标准的工序', 'vHourWarn'],
      ['🏗', '生产流水线', `${LINES.length} 条产线 · ${running} 条运行中 · 产能与利用率`, 'vLines'],
    ]),
  )
}

/**
 * The finished quantity turns green once it reaches the plan, and stays so beyond it. Spoilt
 * pieces are tested with !! so that a count of 0 leaves nothing behind instead of a printed 0.
 */
function workOrderTable(workOrders: WorkOrder[]) {
  return table(
    workOrders,
    [
      ['工单', ({ no }) => no],
      ['订单/产品', ({ order, prod }) => named(order, prod), 'name'],
      ['计划量', amount, 'n'],
      [
        '已完成',
        (each) =>
          named(toned(fmt(each.done), each.done >= each.qty && 'green'), [
            '进度 ',
            percentBar(progressOf(each)),
            !!spoiltOf(each) && ` · 不良 ${fmt(spoiltOf(each))}`,
          ]),
        'n',
      ],
      [worded('机台/班组'), ({ machine, team }) => named(machine, team)],
      ['交期', ({ due, st }) => dueDay(due, !!WORK_ORDER_STATES[st].open)],
      ['状态', statusTag],
      ['操作', nextSteps, 'acts'],
    ],
    { key: ({ no, order }) => [no, order], none: empty('暂无工单', firstStep()) },
  )
}

/**
 * Compares three things: whether the material is out, how much is done and how much the store has
 * received. From these follow the steps on offer and the single one that is stressed. A step may
 * be on offer without being stressed, as with further material for a work order that is already
 * being reported.
 */
function nextSteps(workOrder: WorkOrder) {
  const { no, st, done, matDone, inDone, receipt } = workOrder
  const { open } = WORK_ORDER_STATES[st]
  // Of one that was stopped with its sales order, there may be nothing to receive.
  const isInHand = !inDone && (open || done > 0)
  // Without a receipt nothing has been received, so the first finished piece already makes storing
  // the next step. With 100 done and 60 received, 成品入库 is stressed; once all 100 are received and
  // the material is out, an open work order goes back to 报工.
  const received = receipt?.qty ?? 0
  // What has only begun its way may be stored too, but its next step is to be made.
  const isReady = isInHand && (!open || storable(workOrder) > received)
  // What is made goes to the store before the rest is. One that has ended may wait for what was handed out since.
  const next = done > received ? '成品入库' : matDone || !open ? '报工' : '领料'
  // Handing out material is possible while the work order is in hand, and also after that if it
  // has a receipt but its material was never completed. Reporting needs the material out and an
  // open state. Once nothing is in hand, a note tells one that was received from one that merely
  // ended.
  return links(
    link('工序', () => show('vWoOps', no)),
    may('prices') && link('成本', () => show('vWoCost', no)),
    may('mes.edit') && [
      (isInHand || (receipt && !matDone)) && step('领料', () => show('vPickNew', no), next === '领料'),
      matDone && open && step('报工', () => show('vWoReport', no), next === '报工'),
      isReady && step('成品入库', () => show('vFinishIn', no), next === '成品入库'),
    ],
    !isInHand && html`<span class="note">${receipt ? '已入库' : '已结束'}</span>`,
  )
}

/**
 * One row for each pick, with its items joined in a single cell, such as 纸 5张、胶 2kg. The quantity
 * column sums them up through picked.
 */
function pickTable(picks: MaterialPick[]) {
  return table(
    picks,
    [
      ['单号', ({ no }) => no],
      ['工单', ({ wo }) => wo],
      [
        '物料',
        ({ items }) =>
          html`<span class="wraps"
            >${items.map(({ name, qty, unit }) => `${name} ${qty}${unit}`).join('、')}</span
          >`,
        'name',
      ],
      ['数量', picked, 'n'],
      ['领料人', ({ by }) => by],
      ['时间', ({ at }) => shortTime(at)],
    ],
    { none: '暂无领料' },
  )
}

/** Quantities in different units can't be added up, so the items are counted. */
function picked({ items }: MaterialPick) {
  const units = new Set(items.map(({ unit }) => unit))
  // Items of 3 kg and 2 kg give 5 kg, while 3 kg and 10 张 give 2 项. In the first case the set
  // holds a single unit, so joining it yields just that unit; a pick without items has no unit to
  // show.
  return units.size > 1 ? `${items.length} 项` : `${fmt(sum(items, ({ qty }) => qty))} ${[...units].join('')}`
}
