/** The to-do centre: what waits for the user, as the back end counts it, and the user's own reminders. */
import type { TodoBoard, TodoGroup } from '../../../api/workbench/todos'
import { html, button, buttons, link, card, panel, empty, note, page } from '../../kit/page'
import { chips } from '../../kit/choices'
import { type Layer, sheet } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { service } from '../../shell/requests/service'
import { paintCount } from '../../shell/frame/frame'
import { apiGet, settled } from '../../shell/requests/rest'
import { chosenHere, leaving, show, redraw, showTab } from '../../shell/routing/routing'
import { onlyHere, remove } from '../../shell/storage/only-here'
import { colourOf, itemText, openItem, openKind } from './kinds'
import {
  APPROVAL_REMINDERS,
  dueTag,
  forgetDecided,
  MEETING_REMINDERS,
  type OwnReminder,
  toggleReminder,
} from './own-reminders'
import './todos.css'

/**
 * Outlives a redraw and a visit to another screen, so the chosen chip and the place in a sheet are
 * still there on return.
 */
interface Chosen {
  tab: string
  /** The whole list of a group from which the user has opened an item: whoever comes back goes on there. */
  left?: { type: string; scrolled: number }
}

/**
 * Hands service three functions: load fetches the board, content turns a reply into the drawing,
 * and frame puts either that or the loading state between the header and the user's own reminders.
 * Because the reminders sit in the frame, they can be ticked and deleted while the board still
 * loads.
 */
export function vTodo() {
  const view = chosenHere<Chosen>({ tab: 'all' })
  // Shared by content, which sets it, and frame, which reads it. It stays empty until a board has
  // arrived, since the number is not known before.
  let sub = ''
  // What a colleague settles meanwhile goes away by itself.
  const timer = setInterval(redraw, 30_000)
  // Without this the timer would go on calling redraw after the user has moved to another screen.
  leaving(() => clearInterval(timer))
  return service({
    frame: (content) =>
      page(
        {
          back: ['返回工作台', () => showTab('wk')],
          title: '📋 待办中心',
          sub,
          tools: html`<button class="btn main" aria-label="发起审批" @click=${() => show('vNewDoc')}>
            ＋
          </button>`,
        },
        content,
        ownReminders(),
      ),
    // Decided approvals are dropped from the reminders before the reply is handed on, so the
    // drawing that follows no longer has them. A failed request leaves the count and the reminders
    // as they were.
    async load() {
      const reply = await settled(apiGet('/todo/board'))
      if (reply.ok) {
        paintCount('todo', reply.data.total)
        forgetDecided(reply.data)
      }
      return reply
    },
    content(data) {
      sub = `${data.total} 项待处理`
      const { left } = view
      // Looked up in the new board, so items settled meanwhile are missing from the reopened
      // sheet. If the whole group is gone, no sheet opens.
      const again = left && data.groups.find(({ type }) => type === left.type)
      // Forgotten once used, or the redraw every 30 seconds would open the sheet again after the
      // user had closed it.
      view.left = undefined
      // Put off until the running code has finished, so that the sheet does not open in the middle
      // of content.
      if (again) queueMicrotask(() => openGroup(again, view, left.scrolled))
      // A function, so that a later drawing reads view.tab afresh without repeating the steps
      // above.
      return () => boardView(data, view)
    },
  })
}

function boardView({ total, groups }: TodoBoard, view: Chosen) {
  const { tab } = view
  // If the chosen kind is missing from a newer board, this is empty and the panel with 暂无待办
  // appears.
  const shown = groups.filter(({ type }) => tab === 'all' || type === tab)
  return [
    chips(
      [
        ['all', `全部 ${total}`],
        ...groups.map(({ type, name, count }) => [type, `${name} ${count}`] as const),
      ],
      tab,
      (chosen) => (view.tab = chosen),
    ),
    shown.length
      ? shown.map((group) => groupCard(group, view))
      : panel(empty('暂无待办', html`<p>处理完的事项会自动消失</p>`, '✅')),
  ]
}

function groupCard(group: TodoGroup, view: Chosen) {
  const { type, icon, name, count, items } = group
  const colour = colourOf(type)
  // Counted from the items that came, not from count: with a count of 12 and five items, the card
  // shows three rows and 还有 2 项. Without items it shows the group's sub text and a button to the
  // place where that kind is settled.
  const more = items.length - 3
  return html`<div class="todos">
    ${card(
      html`${icon} ${name}${tag(count, colour)}`,
      [
        itemRows(group, items.slice(0, 3)),
        more > 0 && note(`还有 ${more} 项`),
        !items.length && buttons(button('去处理', () => openKind(type))),
      ],
      count > 3 && link('查看全部 ›', () => openGroup(group, view)),
    )}
  </div>`
}

function itemRows({ type, sub }: TodoGroup, items: TodoGroup['items'], leave?: () => void) {
  if (!items.length) return note(sub)
  return rows(
    items.map((item) => {
      const { main, sub } = itemText(type, item)
      // In the sheet, leave has to run first: it notes the scroll position and closes the sheet
      // before openItem changes the screen. The cards on the board pass no leave.
      const settle = () => (leave?.(), openItem(type, item))
      return row({
        title: main,
        text: sub,
        edge: colourOf(type),
        end: html`<span class="acts">${button(leave ? '去处理' : '处理', settle, 'small main')}</span>`,
      })
    }),
  )
}

/** Every item of one group. */
function openGroup(group: TodoGroup, view: Chosen, scrolled = 0) {
  const { type, icon, name, title, count, items } = group
  // Looked up at each call, because the element with this id exists only once the sheet below has
  // been opened.
  const list = () => document.querySelector('#todoGroup')!
  const leave = (box: Layer) => {
    // Read while the sheet is still in the page, hence before close.
    view.left = { type, scrolled: list().scrollTop }
    box.close()
  }
  sheet(
    `${icon} ${name}（${count}）`,
    (box) => [
      note(title),
      itemRows(group, items, () => leave(box)),
      button(`进入${name}处理`, () => (box.close(), openKind(type))),
      note('处理完成后，这条待办会自动从这里消失'),
    ],
    { id: 'todoGroup' },
  )
  // Has to come after sheet, as a list without its rows cannot be scrolled. A fresh opening starts
  // at 0.
  list().scrollTop = scrolled
}

/**
 * Each reminder travels with the list it came from, so that ticking or deleting changes the right
 * one. Meeting reminders come first and eight rows are drawn in all, so those of approvals get the
 * rows that are left. The number in the title covers every open reminder, drawn or not.
 */
function ownReminders() {
  const all = [
    ...MEETING_REMINDERS.map((each) => [each, '会议', MEETING_REMINDERS] as const),
    ...APPROVAL_REMINDERS.map((each) => [each, '审批', APPROVAL_REMINDERS] as const),
  ]
  if (!all.length) return false
  const open = all.filter(([{ done }]) => !done).length
  return card(
    `我的个人提醒（${open} 项未完成）`,
    html`<div class="rows">
      ${all.slice(0, 8).map(([reminder, kind, list]) =>
        reminderRow(
          reminder,
          kind,
          () => toggleReminder(list, reminder),
          () => remove(list, reminder),
        ),
      )}
    </div>`,
    onlyHere(),
  )
}

function reminderRow(reminder: OwnReminder, kind: string, toggle: () => void, forget: () => void) {
  const { text, owner, when, from, done } = reminder
  // Empty parts drop out with their separators: without an owner, 周五 and 例会 give 周五 ｜ 来自「例会」.
  const about = [owner && `负责 ${owner}`, when, from && `来自「${from}」`].filter(Boolean).join(' ｜ ')
  return html`<div class="row reminder ${done ? 'done' : ''}">
    <button class="tick" role="checkbox" aria-checked=${done} aria-label=${text} @click=${toggle}>
      ${done ? '✓' : ''}
    </button>
    <div class="main">
      <b><span>${text}</span>${tag(kind, kind === '审批' ? 'amber' : 'blue')}${dueTag(reminder)}</b>
      <p>${about}</p>
    </div>
    <button class="icon" aria-label="删除：${text}" @click=${forget}>✕</button>
  </div>`
}
