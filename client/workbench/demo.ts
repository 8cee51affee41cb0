/** Figures and tasks of the demonstration company. Nobody counted them, so no other company sees them. */
import { html, card, type View, button } from '../kit/page'
import { barRow, kpi, kpis, tag, row, rows } from '../kit/records'
import { show, to } from '../shell/routing/routing'

/**
 * The figures are literals and the same at each draw; nothing is loaded. The label 演示数据 goes along
 * as the card's last argument, here as in the other demonstration cards.
 */
export function demoFigures(): View {
  return card(
    '经营概览',
    kpis(
      kpi('今日订单', 18, '单', '较昨日 +3'),
      kpi('待派工单', 6, '单', '含 2 单急单', 'wn'),
      kpi('库存预警', 5, '项', '纸张 / 油墨', 'wn'),
      kpi('本月能耗', 86.4, '万kWh', '环比 −11%'),
      kpi('在产工单', 23, '单', '完成率 72%'),
      kpi('设备在线', '41/45', '台', '在线率 91%'),
    ),
    '演示数据',
  )
}

/**
 * The days appear in the order written here, since an object keeps the order in which such text
 * keys were added.
 */
const ORDERS = { 周一: 128, 周二: 146, 周三: 132, 周四: 168, 周五: 172, 周六: 98 }

export function demoCharts(): View {
  return html`<div class="two">
    ${card(
      '本周订单额（万元）',
      Object.entries(ORDERS).map(([day, value]) => barRow(day, value, 180)),
      '演示数据',
    )}
    ${card(
      '产能负荷',
      kpis(kpi('旺季产能利用率', 89, '%', '九月起进入旺季'), kpi('淡季利用率', 51, '%', '建议承接外单')),
      '演示数据',
    )}
  </div>`
}

/**
 * The 2 个 here and the 待报工 figure in demoTasks are separate literals, so a change to one has to be
 * made in the other too.
 */
export function demoTodos(): View {
  return card(
    '我的待办',
    rows([
      row({
        icon: '✍️',
        title: '今日待报工',
        mark: tag('2 个', 'amber'),
        text: '请及时提交，以免影响工时统计',
        open: to('vReport'),
      }),
      row({
        icon: '🧭',
        title: '待我巡检',
        mark: tag('1 项', 'blue'),
        text: '印刷车间 A 区 · 计划 09:00',
        // Wrapped in a function so that the screen opens on a tap; a bare call would run while the
        // card is being built.
        open: () => show('vInspect'),
      }),
    ]),
    '演示数据',
  )
}

/**
 * Quantities are finished texts with separators and units, so they can be printed but not
 * calculated with.
 */
const TASKS = [
  {
    id: 'MO-2411-88',
    p: '宣传画册 · 装订',
    mc: '胶装线 02',
    qty: '5,000 本',
    done: '3,200 本',
    st: '进行中',
  },
  { id: 'MO-2411-91', p: '礼品包装盒 · 模切', mc: '模切机 01', qty: '8,000 个', done: '0 个', st: '待开工' },
  { id: 'MO-2411-93', p: '产品手册 · 折页', mc: '折页机 03', qty: '12,000 份', done: '0 份', st: '待开工' },
]

/**
 * The figure 3 for today's tasks isn't counted from TASKS and has to follow its length by hand. A
 * tag is green only where st is exactly 进行中, as for MO-2411-88; other wording turns it amber.
 */
export function demoTasks(): View {
  return [
    card(
      '我的任务',
      kpis(
        kpi('今日任务', 3, '个', '已完成 1 个'),
        kpi('待报工', 2, '个', '请及时提交'),
        kpi('本月工时', 168, 'h', '正常'),
      ),
      '演示数据',
    ),
    card(
      '生产任务列表',
      rows(
        TASKS.map(({ id, p, mc, qty, done, st }) =>
          row({
            title: id,
            mark: tag(st, st === '进行中' ? 'green' : 'amber'),
            text: [p, `机台：${mc} ｜ 计划 ${qty} ｜ 已完成 ${done}`],
            buttons: button('去报工', () => show('vReport'), 'small main'),
          }),
        ),
      ),
      '演示数据',
    ),
  ]
}
