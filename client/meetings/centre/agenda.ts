/** The agenda in the meeting's editor: its items, their timeline, and each item's participants and seat plan. */
import type { Seat } from '../../../api/meetings/rooms'
import { MOST_AGENDA_ITEMS } from '../../../api/meetings/limits'
import {
  agendaTimeline,
  plusMinutes,
  seatEverybody,
  seatsOfParticipants,
  usableSeats,
} from '../../../api/meetings/rules'
import type { AgendaItem, Person } from '../../../api/meetings/sessions'
import { firstLetters } from '../../../api/texts'
import { instantOf } from '../../../api/times'
import { html, actionBar, button, link, note, dotted, toast, card, spread, stack } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { typed } from '../../kit/drawing'
import { row, rows, tinted } from '../../kit/records'
import { names, removeButton, seatGrid, ticks, whereabouts } from './meeting-sheets'

/**
 * Shared with the owner of the editor: edits go straight into `items`, and `changed` then tells
 * the owner, who is not handed a new list.
 */
interface Agenda {
  /** Changed in place. */
  items: AgendaItem[]
  /**
   * Those who can be chosen as participants. Their order is also the order in which an item keeps
   * its attendees.
   */
  people: Person[]
  /** The meeting's start and end as they stand in the editor. */
  start: string
  end: string
  /** The seats of the booked room; missing while no booking is linked. */
  layout?: Seat[]
  changed(): void
}

export function agendaEditor(agenda: Agenda) {
  const { items, changed } = agenda
  const add = () => {
    // Checked before the push, so the limit itself can be reached but not passed. The message
    // spells the number out and has to follow the constant.
    if (items.length >= MOST_AGENDA_ITEMS) return toast('最多 20 项议程', false)
    // The times start as empty strings, which `startAfterPrevious` takes as not filled in. Each
    // item gets an array and a seat object of its own.
    items.push({ title: '', start: '', end: '', attendees: [], seats: {} })
    changed()
  }
  return card(
    `会议议程（${items.length} 项）`,
    items.length
      ? stack(...items.map((item, at) => itemEditor(agenda, item, at)), timeline(agenda))
      : note('还没有议程，点右上角「＋ 添加议程」'),
    link('＋ 添加议程', add),
  )
}

/**
 * `at` is fixed when the row is drawn. After a removal the rows must be drawn again, or the
 * handlers would reach for the wrong item.
 */
function itemEditor(agenda: Agenda, item: AgendaItem, at: number) {
  const { items, changed } = agenda
  // Each keystroke is stored as typed, so a half-written time such as "09:" can stand in the item
  // for a while.
  const input = (name: 'title' | 'start' | 'end', hint: string) =>
    html`<input
      placeholder=${hint}
      aria-label=${hint}
      maxlength=${name === 'title' ? 100 : 20}
      .value=${typed(item[name])}
      @input=${({ target }: Event) => ((item[name] = (target as HTMLInputElement).value), changed())}
    />`
  // Offered from the second item on, so `items[at - 1]` exists. If the previous item ends at
  // 09:20, this one starts then and an empty end becomes 09:40; an end that is already filled in
  // is kept.
  const startAfterPrevious = () => {
    const { end } = items[at - 1]!
    if (!end) return toast('上一项还没填结束时间', false)
    item.start = end
    item.end ||= plusMinutes(end, 20)
    changed()
  }
  // `seats` maps a person's id to a seat label, so its keys count the people seated: `{ 7: 'A1',
  // 9: 'A2' }` gives 2.
  const seated = Object.keys(item.seats).length
  return html`<div class="meet-item-editor field" role="group" aria-label="第 ${at + 1} 项议程">
    <div class="search-line">
      ${at + 1}. ${input('title', '议程标题，如：上周产量回顾')}
      ${removeButton(`第 ${at + 1} 项议程`, () => (items.splice(at, 1), changed()))}
    </div>
    <div class="search-line">
      ${input('start', '开始 09:00')}${input('end', '结束 09:20')}${!!at && button('接上项', startAfterPrevious, 'small')}
    </div>
    ${spread(
      note(dotted(`参与 ${item.attendees.length} 人`, seated > 0 && `已排座 ${seated}`)),
      html`<span class="buttons">
        ${button('👥 选人', () => chooseParticipants(agenda, item, at), 'small')}
        ${button('🪑 排座', () => arrangeSeats(agenda, item, at), 'small')}
      </span>`,
    )}
    ${item.attendees.length > 0 && note(names(item.attendees))}
  </div>`
}

const COLOURS = ['#3b82f6', '#0ea5e9', '#22c55e', '#f59e0b', '#8b5cf6', '#ec4899']

/**
 * The length is in minutes: 09:00 to 10:30 gives 90. Written as `!(span > 0)`, the test also stops
 * on NaN, which `span <= 0` would let through.
 */
function timeline({ items, start, end }: Agenda) {
  const span = (instantOf(end) - instantOf(start)) / 60_000
  if (!(span > 0)) return false
  // `slice(11)` drops the date and its separator: "2030-01-01 09:00" leaves "09:00".
  const { segments, warnings } = agendaTimeline(items, start.slice(11), span)
  if (!segments.length) return note('填写议程起止时间后，这里显示时间轴')
  // A segment names its item by index, so title and colour belong to the item and not to the
  // segment's own position. The third item, while untitled, shows 3; the seventh has the first
  // one's colour again.
  const segment = ({ at, left, width }: (typeof segments)[number]) => {
    const { title } = items[at]!
    const style = `left: ${left}%; width: ${width}%; background: ${COLOURS[at % COLOURS.length]}`
    return html`<span .style=${style} title=${title || `第${at + 1}项`}
      >${firstLetters(title, 4) || at + 1}</span
    >`
  }
  return [
    spread(note('议程时间轴'), note(`${start.slice(11)} — ${end.slice(11)}`)),
    html`<div class="meet-timeline">${segments.map(segment)}</div>`,
    warnings.length > 0 && note(tinted(`⚠ ${warnings.slice(0, 2).join('；')}`, 'amber')),
  ]
}

/**
 * The ticks work on a set apart from the item, so cancelling leaves the item as it was.
 */
function chooseParticipants(agenda: Agenda, item: AgendaItem, at: number) {
  const chosen = new Set(item.attendees.map(({ id }) => id))
  const confirm = () => {
    // Built from `people`, so an earlier attendee who is no longer among them is dropped here.
    item.attendees = agenda.people.filter(({ id }) => chosen.has(id)).map(({ id, name }) => ({ id, name }))
    // Has to follow the line above, since the seats are worked out from the item's new attendees.
    item.seats = seatsOfParticipants(item)
    box.close()
    agenda.changed()
  }
  const box = sheet(
    `第 ${at + 1} 项议程 · 选择参与人`,
    ({ close }) => [
      note('每个议程的参与人可以不同'),
      ticks(agenda.people, chosen, whereabouts, note('没有可选人员')),
      actionBar(button('取消', close), button('确定', confirm, 'main')),
    ],
    { id: 'meetAgPick' },
  )
}

function arrangeSeats({ layout, changed }: Agenda, item: AgendaItem, at: number) {
  if (!item.attendees.length) return toast('先选参与人', false)
  // An empty layout belongs to a linked room without seats, a missing one to no linked room.
  // Neither can be planned, but the user needs to do something different in each case.
  if (!layout?.length) return toast(layout ? '该会议室还没设置座位布局' : '请先关联会议室', false)
  const seats = usableSeats(layout)
  // A seat that was given in another room, or has been switched off since, can't be seen and so can't be freed.
  for (const [id, label] of Object.entries(item.seats))
    if (!seats.some((seat) => seat.label === label)) delete item.seats[id]

  // A function, as is `holderOf`, so that each drawing and each click reads the seats as they are
  // by then.
  const standing = () => item.attendees.filter(({ id }) => !item.seats[id])
  const holderOf = (label: string) => item.attendees.find(({ id }) => item.seats[id] === label)
  const plan = (next: AgendaItem['seats']) => (item.seats = next)

  // A click on a taken seat frees it; a click on a free one asks who gets it. Only people without
  // a seat are offered, so nobody ends up with two.
  function chooseSeat(label: string) {
    const holder = holderOf(label)
    if (holder) return delete item.seats[holder.id]
    if (!standing().length) return toast('没有待排座的人', false)
    sheet(
      `${label} 安排给`,
      ({ close }) =>
        rows(
          standing().map(({ id, name }) =>
            row({ title: name, open: () => (close(), plan({ ...item.seats, [id]: label })) }),
          ),
        ),
      { id: 'meetAgWho', as: 'box' },
    )
  }

  const seatButton = ({ label }: Seat) => {
    const holder = holderOf(label)
    return html`<button type="button" class=${holder ? 'green' : 'blue'} @click=${() => chooseSeat(label)}>
      ${label}${holder && html`<b>${firstLetters(holder.name, 3)}</b>`}
    </button>`
  }

  // Seats are written to the item at once, so there is no cancelling here. `changed` is handed
  // over as `closed` instead of being called for each seat.
  sheet(
    `第 ${at + 1} 项 · 安排座位`,
    ({ close }) => [
      note('点空座位选人，点已占座位取消'),
      standing().length
        ? note(tinted(`未排座 ${standing().length} 人：${names(standing())}`, 'amber'))
        : note(tinted('全部已排座', 'green')),
      seatGrid(seats, seatButton),
      actionBar(
        button('⚡ 自动排座', () => plan(seatEverybody(item, layout))),
        button('清空', () => plan({})),
        button('完成', close, 'main'),
      ),
    ],
    { id: 'meetAgSeat', closed: changed },
  )
}
