/** The schedule: its orders, a board by device, and its figures. */
import { groupBy } from '../../../../api/groups'
import { percent, sum } from '../../../../api/money'
import { shortDay, wholeDate } from '../../../../api/times'
import { html, adding, button, card, panel, empty, heading, notes } from '../../../kit/page'
import { tabs } from '../../../kit/choices'
import { fmt, kpi, kpis, percentBar, progress, tag, row, rows } from '../../../kit/records'
import { backTo, to } from '../../../shell/routing/routing'
import { companysOwn } from '../../../shell/storage/only-here'
import { withWeekday } from '../../../kit/dates'
import { advance, askReason, deleteOrder, NEXT_STATUS, openOrderForm, openReport } from './orders'
import { drawUnlocked } from './on-this-device'
import { PLANNED_ORDERS } from './records'
import type { PlannedOrder } from './types'

/**
 * The keys also form the type of `openTab`, so a new tab needs its view in the object inside
 * `vSchedHome` as well.
 */
const TABS = [
  ['order', '📝 工单'],
  ['board', '📅 看板'],
  ['stat', '📊 统计'],
] as const
/**
 * Kept outside the page function, so the schedule opens again on the tab that was used last.
 */
let openTab: (typeof TABS)[number][0] = 'order'

export function vSchedHome() {
  drawUnlocked(() => [
    { back: backTo('返回', 'vMine'), title: '📋 生产排程', sub: '工单 · 排产 · 进度 · 产能' },
    companysOwn('🏭 公司生产工单', to('vWorkOrders')),
    tabs(TABS, openTab, (tab) => (openTab = tab)),
    { order: ordersView, board: boardView, stat: figuresView }[openTab](),
  ])
}

function ordersView() {
  return [
    adding('＋ 新建工单', openOrderForm),
    card(`全部工单（${PLANNED_ORDERS.length}）`, rows(PLANNED_ORDERS, orderCard, '暂无工单')),
  ]
}

function orderCard(order: PlannedOrder) {
  const { product, code, done, qty, dev, line, mat, outputType, created, note, st } = order
  // Empty parts are dropped before joining, so that no separators stand next to each other.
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
    mark: tag(st, toneOf(st)),
    text: [
      `${code} · 交期 ${dueOf(order)}`,
      progress(percentOf(order), 100, toneOf(st)),
      `${fmt(done)} / ${fmt(qty)}`,
      about.join(' · '),
    ],
    buttons: [
      nextStep(order),
      st !== '排产中' && button(`转为${NEXT_STATUS[st] ?? '生产中'}`, () => advance(order), 'small'),
      button('删除', () => deleteOrder(order), 'small danger'),
    ],
  })
}

/** A due date is typed without its year, which follows from the day on which the order was entered. */
const dueOf = ({ due, created }: PlannedOrder) => shortDay(wholeDate(due, created))

/**
 * Orders being scheduled or produced get their next action, and delayed ones ask for a reason or
 * show the one given, which can still be changed. Any other state counts as ended.
 */
function nextStep(order: PlannedOrder) {
  if (order.st === '排产中') return button('▶ 开始生产', () => advance(order), 'small main')
  if (order.st === '生产中') return button('✔ 完成报工', () => openReport(order), 'small main')
  if (order.st !== '已延期') return html`<span class="note">已结束</span>`
  const text = order.delayReason ? `⚠ 原因: ${order.delayReason}` : '⚠ 填延期原因'
  return button(text, () => askReason(order), 'small')
}

function boardView() {
  const line = (order: PlannedOrder) =>
    row({
      title: order.product,
      text: `${order.code} · 交期 ${dueOf(order)}`,
      end: percentBar(percentOf(order)),
    })
  // Devices come from the orders themselves, so one without orders has no panel, and with no
  // orders at all the empty notice appears instead.
  const panels = byDevice().map(([dev, orders]) =>
    card(html`🖥 ${dev}`, rows(orders, line), `${orders.length} 个工单`),
  )
  return [
    heading('排产看板（按设备）'),
    panels.length ? panels : panel(empty('暂无排产', button('＋ 新建工单', openOrderForm, 'small main'))),
  ]
}

function figuresView() {
  // Delayed orders are neither among those in progress nor among the finished, so these two
  // figures may add up to less than the total.
  const having = (...states: string[]) => PLANNED_ORDERS.filter(({ st }) => states.includes(st))
  const delayed = having('已延期')
  const load = ([dev, orders]: [string, PlannedOrder[]]) => {
    // A device whose orders plan nothing shows 0%, while the overall rate further down shows 100%
    // in that case.
    const percent = completion(orders) ?? 0
    return row({ title: dev, text: progress(percent, 100, 'blue'), end: `${orders.length}单 · ${percent}%` })
  }
  const late = (order: PlannedOrder) =>
    row({
      title: `${order.product} · ${order.delayReason || '未填原因'}`,
      text: `${order.code} · 交期 ${dueOf(order)}`,
      edge: 'red',
    })
  return [
    kpis(
      kpi('工单总数', PLANNED_ORDERS.length),
      kpi('进行中', having('排产中', '生产中').length),
      kpi('已完成', having('已完成').length),
      kpi('整体完成率', `${completion(PLANNED_ORDERS) ?? 100}%`),
    ),
    delayed.length > 0 && card(`⚠ 延期工单（${delayed.length}）`, rows(delayed, late)),
    card('设备负荷', rows(byDevice(), load)),
    card(
      '说明',
      notes(
        '整体完成率按「已完成数量 ÷ 工单总数量」计算',
        '设备负荷显示各设备承接工单数与累计产出进度',
        '生产排程数据只保存在本机',
      ),
    ),
  ]
}

/**
 * Grouping gives pairs of a device and its orders, spread into an array so that the board and the
 * load figures can map over them.
 */
const byDevice = () => [...groupBy(PLANNED_ORDERS, ({ dev }) => dev)]

/** The percentage that is done of these orders together, not capped; none when nothing is planned. */
function completion(orders: readonly PlannedOrder[]) {
  // Quantities are added before dividing, so large orders weigh more: 10 of 10 and 0 of 90 make
  // 10%, not the 50% that an average of both would give. A planned total of 0 must not reach the
  // division.
  const planned = sum(orders, ({ qty }) => qty)
  return planned
    ? percent(
        sum(orders, ({ done }) => done),
        planned,
      )
    : undefined
}

/**
 * A single order's bar stops at 100, even when 120 of 100 were made. The combined rate above would
 * show 120.
 */
const percentOf = ({ done, qty }: PlannedOrder) => Math.min(percent(done, qty), 100)

/**
 * Grey covers orders still being scheduled and any state not named here.
 */
function toneOf(st: string) {
  return st === '已完成' ? 'green' : st === '已延期' ? 'red' : st === '生产中' ? 'blue' : 'gray'
}
