/** The schedule: its orders, a board by device, and its figures. */
import { html, nothing } from 'lit-html'
import { groupBy } from '../../../../api/groups'
import { round, sum } from '../../../../api/money'
import { button } from '../../../kit/buttons'
import { tabs } from '../../../kit/choices'
import { barRow, fmt, kpi, kpis, progress, tag } from '../../../kit/figures'
import { card, empty, notes } from '../../../kit/page'
import { row, rows } from '../../../kit/rows'
import { backTo } from '../../../shell/routing'
import { state } from '../../../shell/state'
import { followWindows } from '../../../shell/storage/lists'
import { withWeekday } from '../../../kit/dates'
import { NEXT_STATUS, schedAdv, schedDel, schedReport, vSchedNew, vSchedReason } from './orders'
import { drawUnlocked } from './pieces'
import { PROD_ORDERS } from './records'
import type { ProdOrder } from './types'

const TABS = [
  ['order', '📝 工单'],
  ['board', '📅 看板'],
  ['stat', '📊 统计'],
] as const
let _schedTab: (typeof TABS)[number][0] = 'order'

export function vSchedHome() {
  state.v = 'sched'
  followWindows(vSchedHome)
  drawUnlocked(
    { back: backTo('返回', 'vMine'), title: '📋 生产排程', sub: '工单 · 排产 · 进度 · 产能' },
    tabs(TABS, _schedTab, (tab) => ((_schedTab = tab), vSchedHome())),
    { order: schedOrderList, board: schedBoard, stat: schedStat }[_schedTab](),
  )
}

function schedOrderList() {
  return card(
    `全部工单（${PROD_ORDERS.length}）`,
    rows(PROD_ORDERS, schedCard, '暂无工单'),
    button('＋ 新建工单', () => vSchedNew(vSchedHome), 'small main'),
  )
}

function schedCard(order: ProdOrder) {
  const { product, code, due, done, qty, dev, line, mat, outputType, created, note, st } = order
  const about = [
    `🖥 ${dev}`,
    line,
    mat && `物料 ${mat}`,
    outputType,
    `创建 ${withWeekday(created)}`,
    note,
  ].filter(Boolean)
  return row({
    title: product,
    mark: tag(st, schedStColor(st)),
    text: [
      `${code} · 交期 ${due}`,
      progress(schedPct(order), 100, schedStColor(st)),
      `${fmt(done)} / ${fmt(qty)}`,
      about.join(' · '),
    ],
    buttons: [
      nextStep(order),
      st === '排产中'
        ? nothing
        : button(`转为${NEXT_STATUS[st] ?? '生产中'}`, () => schedAdv(order, vSchedHome), 'small'),
      button('删除', () => schedDel(order, vSchedHome), 'small danger'),
    ],
  })
}

function nextStep(order: ProdOrder) {
  if (order.st === '排产中') return button('▶ 开始生产', () => schedAdv(order, vSchedHome), 'small main')
  if (order.st === '生产中') return button('✔ 完成报工', () => schedReport(order, vSchedHome), 'small main')
  if (order.st !== '已延期') return html`<span class="note wo-ended">已结束</span>`
  const text = order.delayReason ? `⚠ 原因: ${order.delayReason}` : '⚠ 填延期原因'
  return button(text, () => vSchedReason(order, vSchedHome), 'small')
}

function schedBoard() {
  const line = (order: ProdOrder) =>
    row({
      title: order.product,
      text: `${order.code} · 交期 ${order.due}`,
      end: html`<div class="wo-short">
        ${progress(schedPct(order), 100, schedStColor(order.st))}${schedPct(order)}%
      </div>`,
    })
  const panels = byDevice().map(([dev, orders]) =>
    card(html`🖥 ${dev}`, rows(orders, line), `${orders.length} 个工单`),
  )
  return [
    html`<h2 class="wo-heading">排产看板（按设备）</h2>`,
    panels.length ? panels : card('', empty('暂无排产')),
  ]
}

function schedStat() {
  const having = (...states: string[]) => PROD_ORDERS.filter(({ st }) => states.includes(st))
  const delayed = having('已延期')
  const loads = byDevice().map(([dev, orders]) => {
    const percent = completion(orders) ?? 0
    return barRow(dev, percent, 100, 'blue', `${orders.length}单 · ${percent}%`)
  })
  const late = ({ product, delayReason, code, due }: ProdOrder) =>
    row({ title: `${product} · ${delayReason || '未填原因'}`, text: `${code} · 交期 ${due}`, edge: 'red' })
  return [
    kpis(
      kpi('工单总数', PROD_ORDERS.length),
      kpi('进行中', having('排产中', '生产中').length),
      kpi('已完成', having('已完成').length),
      kpi('整体完成率', `${completion(PROD_ORDERS) ?? 100}%`),
    ),
    delayed.length ? card(`⚠ 延期工单（${delayed.length}）`, rows(delayed, late)) : nothing,
    card('设备负荷', loads.length ? html`<div class="wo-bars">${loads}</div>` : empty('暂无数据')),
    card(
      '说明',
      notes(
        '整体完成率按「已完成数量 ÷ 工单总数量」计算',
        '设备负荷显示各设备承接工单数与累计产出进度',
        '生产排程数据本地保存（ly_prod_v1）',
      ),
    ),
  ]
}

const byDevice = () => [...groupBy(PROD_ORDERS, ({ dev }) => dev)]

/** The percentage that is done of these orders together, not capped; none when nothing is planned. */
function completion(orders: readonly ProdOrder[]) {
  const planned = sum(orders, ({ qty }) => qty)
  return planned ? round((sum(orders, ({ done }) => done) / planned) * 100, 0) : undefined
}

const schedPct = ({ done, qty }: ProdOrder) => (qty > 0 ? Math.min(round((done / qty) * 100, 0), 100) : 0)

function schedStColor(st: string) {
  return st === '已完成' ? 'green' : st === '已延期' ? 'red' : st === '生产中' ? 'amber' : 'gray'
}
