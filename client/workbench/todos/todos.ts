/** The to-do centre: what waits for the user, as the back end counts it, and the user's own reminders. */
import { html, nothing } from 'lit-html'
import { DISPATCHING } from '../../../api/production/duties'
import type { TodoBoard, TodoGroup, TodoItems } from '../../../api/workbench/todos'
import { button, link } from '../../kit/buttons'
import { chips } from '../../kit/choices'
import { type Colour, hue } from '../../kit/colours'
import { type Layer, sheet } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { fmt, tag } from '../../kit/figures'
import { card, empty, page } from '../../kit/page'
import { row, rows } from '../../kit/rows'
import { service } from '../../shell/service'
import { paintCount } from '../../shell/frame/frame'
import { bringIntoSight } from '../../shell/in-sight'
import { may } from '../../shell/may'
import { apiGet, settled } from '../../shell/rest'
import { chosenHere, doNav, leaving, show } from '../../shell/routing'
import { state } from '../../shell/state'
import { followWindows } from '../../shell/storage/lists'
import { onlyHere } from '../../shell/storage/only-here'
import {
  APPROVAL_REMINDERS,
  deleteApprovalReminder,
  deleteMeetingReminder,
  MEETING_REMINDERS,
  type OwnReminder,
  toggleApprovalReminder,
  toggleMeetingReminder,
} from './own-reminders'
import './todos.css'

export function vTodo() {
  state.v = 'todo'
  state.tab = 'todo'
  const view = chosenHere({ tab: 'all' })
  let sub = ''
  let next: ReturnType<typeof setTimeout>
  leaving(() => clearTimeout(next))
  return service({
    frame: (content, { redraw }) =>
      page(
        {
          back: ['返回工作台', () => doNav('wk')],
          title: '📋 待办中心',
          sub,
          tools: html`<button class="start-approval" aria-label="发起审批" @click=${() => show('vNewDoc')}>
            ＋
          </button>`,
        },
        content,
        ownReminders(redraw),
      ),
    async load() {
      const reply = await settled(apiGet('/todo/board'))
      if (reply.ok) paintCount('todo', reply.data.total)
      return reply
    },
    content(data, { redraw, reload }) {
      // What a colleague settles meanwhile goes away by itself.
      clearTimeout(next)
      next = setTimeout(reload, 30_000)
      sub = `${data.total} 项待处理`
      return boardView(data, view.tab, (chosen) => {
        view.tab = chosen
        redraw()
      })
    },
  })
}

function boardView({ total, groups }: TodoBoard, tab: string, choose: (tab: string) => void) {
  const shown = groups.filter(({ type }) => tab === 'all' || type === tab)
  return [
    chips(
      [
        ['all', `全部 ${total}`],
        ...groups.map(({ type, name, count }) => [type, `${name} ${count}`] as const),
      ],
      tab,
      choose,
    ),
    shown.length
      ? shown.map(groupCard)
      : card('', empty('暂无待办', html`<p>处理完的事项会自动消失</p>`, '✅')),
  ]
}

function groupCard(group: TodoGroup) {
  const { type, icon, name, count, items } = group
  const colour = colourOf(type)
  const more = items.length - 3
  return html`<div class="todos ${hue(colour)}">
    ${card(
      html`${icon} ${name}${tag(count, colour)}`,
      [
        itemRows(group, items.slice(0, 3)),
        more > 0 ? html`<p class="note">还有 ${more} 项</p>` : nothing,
        items.length ? nothing : button('去处理', () => openKind(type)),
      ],
      count > 3 ? link('查看全部 ›', () => openGroup(group)) : nothing,
    )}
  </div>`
}

function itemRows({ type, sub }: TodoGroup, items: TodoGroup['items'], box?: Layer) {
  if (!items.length) return html`<p class="note">${sub}</p>`
  return rows(
    items.map((item) => {
      const { main, sub } = itemText(type, item)
      const settle = () => (box?.close(), kindOf(type).open(item as never))
      return row({ title: main, text: sub, end: button(box ? '去处理' : '处理', settle, 'small') })
    }),
  )
}

/** Every item of one group. */
export function openGroup(group: TodoGroup) {
  const { type, icon, name, title, count, items } = group
  sheet(
    `${icon} ${name}（${count}）`,
    (box) =>
      html`<div class="todos ${hue(colourOf(type))}">
        <p class="note">${title}</p>
        ${itemRows(group, items, box)} ${button(`进入${name}处理`, () => (box.close(), openKind(type)))}
        <p class="note">处理完成后，这条待办会自动从这里消失</p>
      </div>`,
  )
}

/** Opens the screen where such things are settled. */
export const openKind = (type: string) => kindOf(type).open()

export const colourOf = (type: string) => kindOf(type).colour

export function itemText(type: string, item: TodoGroup['items'][number]) {
  const [main, ...sub] = kindOf(type).text(item as never)
  return { main: main ?? '', sub: sub.filter(Boolean).join(' · ') }
}

interface Kind<Item> {
  colour: Colour
  /** Opens the item itself, or without one the list in which such things stand. */
  open(item?: Item): unknown
  /** The main line, then the parts of the line under it, of which those without a text are left out. */
  text(item: Item): (string | undefined)[]
}

/** On these screens, what waits stands below the form for one's own records. */
async function toWaiting(screen: 'vReport' | 'vFieldOps', ...words: string[]) {
  await show(screen)
  if (words.length) return bringIntoSight(undefined, ...words)
  $('.floor-waiting')?.scrollIntoView({ block: 'center' })
}

const given = (label: string, value: unknown) => (value ? `${label} ${value}` : '')

const KINDS: { [Type in keyof TodoItems]: Kind<TodoItems[Type]> } = {
  qc: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vQCInsp', true), item?.no ?? ''),
    text: ({ name, no, batch, qty = '', unit = '' }) => [
      name || no,
      no,
      given('批次', batch),
      `${qty}${unit}`,
    ],
  },
  stock: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vReplenish'), item?.name ?? ''),
    text: ({ name, qty = '', unit = '', safe = '', loc }) => [
      name,
      `当前 ${qty}${unit} / 安全线 ${safe}`,
      given('库位', loc),
    ],
  },
  wo: {
    colour: 'pur',
    open: (item) =>
      item?.chained
        ? bringIntoSight(show('vChain', 'wo'), item.no)
        : item
          ? show('vWoOps', item.no)
          : show('vWorkOrders'),
    text: ({ no = '', name = '', qty = '', due, status }) => [
      `${no} · ${name}`,
      `数量 ${qty}`,
      given('交期', due),
      status === 0 ? '待开工' : '已派工',
    ],
  },
  order: {
    colour: 'blue',
    open(item) {
      if (!may(DISPATCHING)) return bringIntoSight(show('vChain', 'so'), item?.no ?? '')
      return item ? show('vDispatch', item.no) : show('vWorkOrders')
    },
    text: ({ no, customer, due }) => [`${customer || '—'} · ${no}`, given('交期', due)],
  },
  ship: {
    colour: 'green',
    open: (item) => bringIntoSight(show('vChain', 'so'), item?.no ?? ''),
    text: ({ no, customer, due }) => [`${customer || '—'} · ${no}`, given('交期', due)],
  },
  receive: {
    colour: 'green',
    open: (item) => (item ? show('vFinishIn', item.no) : show('vWorkOrders')),
    text: ({ no, name, qty, unit }) => [name, no, `待入库 ${fmt(qty)} ${unit}`],
  },
  transit: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vWMove'), item?.no ?? ''),
    text: ({ no, name, qty, unit, to }) => [`${name} ${fmt(qty)} ${unit}`, no, `发往 ${to}`],
  },
  lot: {
    colour: 'amber',
    open: (item) => (item ? show('vLotDeal', item.id) : show('vLotExpiry')),
    text: ({ no, name, left }) => [name, no, left < 0 ? `已过期 ${-left} 天` : `还剩 ${left} 天`],
  },
  return: {
    colour: 'red',
    open: (item) => (item ? show('vReturnDeal', item.no) : show('vPurchases')),
    text: ({ no, name, qty, unit, vendor }) => [`${name} ${fmt(qty)} ${unit}`, no, vendor],
  },
  payable: {
    colour: 'amber',
    open: (item) => (item ? show('vPoDetail', item.no) : show('vPurchase')),
    text: ({ no, sup, amt }) => [`${sup} · ¥${fmt(amt)}`, no],
  },
  overdue: {
    colour: 'red',
    open: ({ no, customer } = { no: '', customer: '', amt: 0, due: '' }) =>
      may('fin.view')
        ? bringIntoSight(show('vAR', 300), no || customer)
        : bringIntoSight(show('vAging'), customer),
    text: ({ no, customer, amt, due }) => [`${customer} · ¥${fmt(amt)}`, no, `${due} 到期`],
  },
  appr: {
    colour: 'amber',
    open: (item) => (item ? show('vTodoDetail', item.no) : show('vApprovalCenter')),
    text: ({ type = '', by = '', no, dept, date }) => [`${type} · ${by}`, no, dept, date],
  },
  camera: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vParkCam', 'alm'), item?.name ?? ''),
    text: ({ name }) => [name],
  },
  alarm: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vParkFire', 'alm'), item?.name ?? ''),
    text: ({ name }) => [name],
  },
  rectify: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vRectify'), item?.no ?? ''),
    text(order) {
      const { no, point, item, owner, due } = order
      return [`${point} · ${item}`, no, owner, given('期限', due)]
    },
  },
  task: {
    colour: 'pur',
    open: (item) =>
      item?.code && may('mes.view')
        ? show('vStepScan', item.code)
        : bringIntoSight(show('vReport'), ...(item ? [item.no, item.step] : [])),
    text(task) {
      const { no, prod, step, left, unit } = task
      return [`${prod} · ${step}`, no, left ? `还要做 ${fmt(left)} ${unit}` : '已报完，还没下班打卡']
    },
  },
  mend: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vDevices'), item?.no ?? ''),
    text: ({ no, dev, fault }) => [`${dev} · ${fault}`, no],
  },
  upkeep: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vMaintPlans'), ...(item ? [item.dev, item.type] : [])),
    text: ({ dev, type, next }) => [`${dev} · ${type}`, given('应保养', next)],
  },
  patrol: {
    colour: 'blue',
    open: (item) => (item ? show('vInspectDetail', item.id) : show('vInspect')),
    text(task) {
      const { point, time } = task
      return [point, time]
    },
  },
  ann: {
    colour: 'amber',
    open: (item) => (item ? show('vAnnDetail', item.id) : show('vAnnList')),
    text: ({ title, date }) => [title, date],
  },
  guest: {
    colour: 'blue',
    open: (item) => (item ? show('vMeet', item.meeting) : show('vMeet')),
    text: ({ title, name, by }) => [`${title} · ${name}`, given('邀请人', by)],
  },
  purchase: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vPurchases'), item?.no ?? ''),
    text: ({ no, vendor, amt, date }) => [
      `${vendor || '未指定供应商'} · ${amt ? `¥${fmt(amt)}` : '有物料未定价'}`,
      no,
      date,
    ],
  },
  payment: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vPurchase', '付款单'), item?.no ?? ''),
    text: ({ no, sup, amt, due }) => [`${sup} · ¥${fmt(amt)}`, no, given('计划付款', due)],
  },
  invoice: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vInvoices'), item?.no ?? ''),
    text: ({ no, customer, total }) => [`${customer} · ¥${fmt(total)}`, no],
  },
  count: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vWhCheck'), item?.no ?? ''),
    text: ({ no, store, items, by }) => [`${store} · ${items} 项差异`, no, by],
  },
  report: {
    colour: 'pur',
    open: (item) => toWaiting('vReport', ...(item ? [item.no, item.by] : [])),
    text: ({ no, op, qty, by }) => [op ? `${no} · ${op}` : no, `完成 ${qty}`, by],
  },
  record: {
    colour: 'pur',
    open: (item) => toWaiting('vFieldOps', ...(item ? [item.name, item.by] : [])),
    text: ({ kind, name, qty, unit, by }) => [`${kind} · ${name}`, `${qty}${unit}`, by],
  },
  review: {
    colour: 'amber',
    open: (item) => (item ? show('vCtrReviewDetail', item.id) : show('vCtrReviewList')),
    text: ({ title, by }) => [title, by],
  },
  pick: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vPickAdmin'), item?.no ?? ''),
    text: ({ no, step, by, time }) => [`${step} · ${by}`, no, time],
  },
  field: {
    colour: 'amber',
    open: (item) => (item ? show('vFieldConfirm', item.no) : show('vApprovalCenter')),
    text: ({ no, name, reason, time }) => [`${name} · ${reason}`, no, time],
  },
  fix: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vFixApprove'), ...(item ? [item.name, item.date] : [])),
    text: ({ name, reason, date, period }) => [`${name} · ${reason}`, date, period],
  },
  visitor: {
    colour: 'green',
    open: (item) => bringIntoSight(show('vVisitorApprove'), item?.name ?? ''),
    text: ({ name, org, time }) => [name, org, time],
  },
  release: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vReleases'), item?.by ?? ''),
    text: ({ by, time }) => [by, time],
  },
  join: {
    colour: 'green',
    open: (item) => bringIntoSight(show('vPendingPage'), item?.name ?? ''),
    text: ({ name, dept, date }) => [name, dept, date],
  },
  booking: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vMeet'), item?.name ?? ''),
    text: ({ name, room, time, by }) => [name, room, time, by],
  },
  repair: {
    colour: 'red',
    open: (item) => (item ? show('vFixAssign', item.no) : show('vDevices')),
    text: ({ no, dev, fault, level }) => [no, dev, fault, `${level}级`],
  },
  expense: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vCost', '待审批'), item?.no ?? ''),
    text: ({ no, dept, item, amt, by }) => [`${item} · ¥${fmt(amt)}`, no, dept, by],
  },
  budget: {
    colour: 'pur',
    open: (item) => bringIntoSight(show('vBudgetReq'), ...(item ? [item.dept, item.item] : [])),
    text: ({ dept, item, oldV, newV, by }) => [`${dept} · ${item}`, `¥${fmt(oldV)} → ¥${fmt(newV)}`, by],
  },
  shop: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vShop', 'orders'), item?.no ?? ''),
    text: ({ customer, items, no, time }) => [`${customer} · ${items}`, no, time],
  },
  inquiry: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vPortal'), ...(item ? [item.customer, item.product] : [])),
    text: ({ customer, product, qty, time }) => [`${customer} · ${product}`, qty, time],
  },
  case: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vPlatReview'), item?.name ?? ''),
    text: ({ kind, name, time }) => [`${kind} · ${name}`, time],
  },
}

/** A kind that this client doesn't know yet. */
const OTHER: Kind<{ name: string }> = {
  colour: 'gray',
  open: () => doNav('wk'),
  text: ({ name }) => [name],
}

function kindOf(type: string): Kind<never> {
  return type in KINDS ? KINDS[type as keyof TodoItems] : OTHER
}

function ownReminders(redraw: () => void) {
  followWindows(redraw)
  const all = [
    ...MEETING_REMINDERS.map((each) => [each, '会议', toggleMeetingReminder, deleteMeetingReminder] as const),
    ...APPROVAL_REMINDERS.map(
      (each) => [each, '审批', toggleApprovalReminder, deleteApprovalReminder] as const,
    ),
  ]
  if (!all.length) return nothing
  const open = all.filter(([{ done }]) => !done).length
  return card(
    `我的个人提醒（${open} 项未完成）`,
    html`<div class="rows">
      ${all.slice(0, 8).map(([reminder, kind, toggle, remove]) =>
        reminderRow(
          reminder,
          kind,
          () => (toggle(reminder.id), redraw()),
          () => (remove(reminder.id), redraw()),
        ),
      )}
    </div>`,
    onlyHere(),
  )
}

function reminderRow(
  { text, owner, when, from, done }: OwnReminder,
  kind: string,
  toggle: () => void,
  remove: () => void,
) {
  const about = [given('负责', owner), when, from && `来自「${from}」`].filter(Boolean).join(' ｜ ')
  return html`<div class="row reminder ${done ? 'done' : ''}">
    <button class="tick" role="checkbox" aria-checked=${done} aria-label=${text} @click=${toggle}>
      ${done ? '✓' : ''}
    </button>
    <div class="main">
      <b><span>${text}</span>${tag(kind, kind === '审批' ? 'amber' : 'blue')}</b>
      <p>${about}</p>
    </div>
    <button class="icon" aria-label="删除：${text}" @click=${remove}>✕</button>
  </div>`
}
