/** The to-do centre: what waits for the user, as the back end counts it, and the user's own reminders. */
import { html, nothing } from 'lit-html'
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
import { inIndustryWords, toldInIndustryWords } from '../../shell/mirrors'
import { apiGet, settled } from '../../shell/rest'
import { doNav, nav, show } from '../../shell/routing'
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
  let tab = 'all'
  let sub = ''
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
    content(data, { redraw }) {
      toldInIndustryWords(data.groups)
      sub = `${data.total} 项待处理`
      return boardView(data, tab, (chosen) => {
        tab = chosen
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
      html`${itemRows(group, items.slice(0, 3))}
      ${more > 0 ? html`<p class="note">还有 ${more} 项</p>` : nothing}
      ${button('去处理', () => openKind(type))}`,
      link('查看全部 ›', () => openGroup(group)),
    )}
  </div>`
}

function itemRows({ type, sub }: TodoGroup, items: TodoGroup['items'], box?: Layer) {
  if (!items.length) return html`<p class="note">${sub}</p>`
  const settle = () => openKind(type, box)
  return rows(
    items.map((item) => {
      const { main, sub } = itemText(type, item)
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
        ${itemRows(group, items, box)} ${button(`进入${name}处理`, () => openKind(type, box))}
        <p class="note">处理完成后，这条待办会自动从这里消失</p>
      </div>`,
  )
}

/** Opens the screen where such things are settled. */
export function openKind(type: string, box?: Layer) {
  box?.close()
  return kindOf(type).open()
}

export const colourOf = (type: string) => kindOf(type).colour

export function itemText(type: string, item: TodoGroup['items'][number]) {
  const [main, ...sub] = kindOf(type).text(item as never)
  return { main: main ?? '', sub: sub.filter(Boolean).join(' · ') }
}

interface Kind<Item> {
  colour: Colour
  open(): unknown
  /** The main line, then the parts of the line under it, of which those without a text are left out. */
  text(item: Item): (string | undefined)[]
}

/** On these screens, what waits stands below the form for one's own records. */
async function toWaiting(screen: 'vReport' | 'vFieldOps') {
  await show(screen)
  $('.floor-waiting')?.scrollIntoView({ block: 'center' })
}

const given = (label: string, value: unknown) => (value ? `${label} ${value}` : '')

const KINDS: { [Type in keyof TodoItems]: Kind<TodoItems[Type]> } = {
  qc: {
    colour: 'blue',
    open: () => show('vQCHome'),
    text: ({ name, no, batch, qty = '', unit = '' }) => [
      name || no,
      no,
      given('批次', batch),
      `${qty}${unit}`,
    ],
  },
  stock: {
    colour: 'red',
    open: () => show('vReplenish'),
    text: ({ name, qty = '', unit = '', safe = '', loc }) => [
      name,
      `当前 ${qty}${unit} / 安全线 ${safe}`,
      given('库位', loc),
    ],
  },
  wo: {
    colour: 'pur',
    open: () => show('vWorkOrders'),
    text: ({ no = '', name = '', qty = '', due, status }) => [
      `${no} · ${name}`,
      `数量 ${qty}`,
      given('交期', due),
      status === 0 ? '待开工' : '已派工',
    ],
  },
  appr: {
    colour: 'amber',
    open: () => show('vApprovalCenter'),
    text: ({ type = '', by = '', no, dept, date }) => [`${type} · ${by}`, no, dept, date],
  },
  camera: { colour: 'red', open: () => nav('parkcam'), text: ({ name }) => [name] },
  alarm: { colour: 'red', open: () => nav('park'), text: ({ name }) => [name] },
  rectify: {
    colour: 'amber',
    open: () => show('vRectify'),
    text(order) {
      const { no, point, item, owner, due } = inIndustryWords({ ...order })
      return [`${point} · ${item}`, no, owner, given('期限', due)]
    },
  },
  purchase: {
    colour: 'amber',
    open: () => show('vPurchases'),
    text: ({ no, vendor, amt, date }) => [
      `${vendor || '未指定供应商'} · ${amt ? `¥${fmt(amt)}` : '有物料未定价'}`,
      no,
      date,
    ],
  },
  payment: {
    colour: 'amber',
    open: () => show('vPurchase', '付款单'),
    text: ({ no, sup, amt, due }) => [`${sup} · ¥${fmt(amt)}`, no, given('计划付款', due)],
  },
  invoice: {
    colour: 'amber',
    open: () => show('vInvoices'),
    text: ({ no, customer, total }) => [`${customer} · ¥${fmt(total)}`, no],
  },
  count: {
    colour: 'blue',
    open: () => show('vWhCheck'),
    text: ({ no, store, items, by }) => [`${store} · ${items} 项差异`, no, by],
  },
  report: {
    colour: 'pur',
    open: () => toWaiting('vReport'),
    text: ({ no, op, qty, by }) => [op ? `${no} · ${op}` : no, `完成 ${qty}`, by],
  },
  record: {
    colour: 'pur',
    open: () => toWaiting('vFieldOps'),
    text: ({ kind, name, qty, unit, by }) => [`${kind} · ${name}`, `${qty}${unit}`, by],
  },
  review: {
    colour: 'amber',
    open: () => show('vCtrReviewList'),
    text: ({ title, by }) => [title, by],
  },
  pick: {
    colour: 'blue',
    open: () => show('vPickAdmin'),
    text: ({ no, step, by, time }) => [`${step} · ${by}`, no, time],
  },
  field: {
    colour: 'amber',
    open: () => show('vApprovalCenter'),
    text: ({ no, name, reason, time }) => [`${name} · ${reason}`, no, time],
  },
  fix: {
    colour: 'amber',
    open: () => show('vFixApprove'),
    text: ({ name, reason, date, period }) => [`${name} · ${reason}`, date, period],
  },
  visitor: {
    colour: 'green',
    open: () => show('vVisitorApprove'),
    text: ({ name, org, time }) => [name, org, time],
  },
  release: { colour: 'red', open: () => show('vReleases'), text: ({ by, time }) => [by, time] },
  join: {
    colour: 'green',
    open: () => show('vPendingPage'),
    text: ({ name, dept, date }) => [name, dept, date],
  },
  booking: {
    colour: 'blue',
    open: () => show('vMeet'),
    text: ({ name, room, time, by }) => [name, room, time, by],
  },
  repair: {
    colour: 'red',
    open: () => show('vDevices'),
    text: ({ no, dev, fault, level }) => [no, dev, fault, `${level}级`],
  },
  expense: {
    colour: 'amber',
    open: () => show('vCost', '待审批'),
    text: ({ no, dept, item, amt, by }) => [`${item} · ¥${fmt(amt)}`, no, dept, by],
  },
  budget: {
    colour: 'pur',
    open: () => show('vBudgetReq'),
    text: ({ dept, item, oldV, newV, by }) => [`${dept} · ${item}`, `¥${fmt(oldV)} → ¥${fmt(newV)}`, by],
  },
  shop: {
    colour: 'red',
    open: () => show('vShop', 'orders'),
    text: ({ customer, items, no, time }) => [`${customer} · ${items}`, no, time],
  },
  inquiry: {
    colour: 'blue',
    open: () => show('vPortal'),
    text: ({ customer, product, qty, time }) => [`${customer} · ${product}`, qty, time],
  },
  case: {
    colour: 'amber',
    open: () => show('vPlatReview'),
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
