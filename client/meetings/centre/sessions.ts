/** The tab "会议", and the sheet that shows one meeting. */
import { HISTORY } from '../../../api/meetings/limits'
import { sessionState, type SessionState } from '../../../api/meetings/rules'
import { SESSION } from '../../../api/meetings/states'
import type { AgendaItem, Material, Session } from '../../../api/meetings/sessions'
import { backend } from '../../kit/backend'
import {
  html,
  actions,
  adding,
  button,
  link,
  callout,
  card,
  panel,
  empty,
  note,
  toast,
  dotted,
} from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { ask, type Layer, sheet } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { redraw } from '../../shell/routing/routing'
import { saved, loaded } from '../../shell/requests/service'
import { checkinBlock, replyBlock } from './attendance'
import { editSession } from './editor'
import { type Centre, sizeText, names } from './meeting-sheets'
import { section } from '../../kit/form'

/**
 * Shows the meetings in three groups, running, coming and past, and opens a single one in a sheet.
 * `sessionState` decides a meeting's group and tag, while the buttons that end, cancel or restore
 * it go by its stored `status`. A row hands on just the id, and the sheet loads the meeting again,
 * so it does not rest on the list's copy. The reply block and the editor receive a function that
 * reopens the sheet and redraws the page; changing the status or deleting closes the sheet
 * instead.
 */
const STATES: Record<SessionState, [label: string, colour: Colour]> = {
  cancel: ['已取消', 'gray'],
  done: ['已结束', 'gray'],
  live: ['进行中', 'blue'],
  over: ['待结束', 'amber'],
  todo: ['未开始', 'gray'],
}

/**
 * The pair is spread into label and colour: `live` becomes a blue "进行中".
 */
const stateTag = (session: Session) => tag(...STATES[sessionState(session)])
/**
 * An online meeting shows no location even if one is stored. A hybrid one shows its location, to
 * which the sheet adds that it is both.
 */
const placeOf = ({ mform, location }: Session) => (mform === 'online' ? '线上会议' : location || '地点待定')

export function sessionsTab(centre: Centre) {
  // The back end sends them in the order of their starts.
  const inState = (...states: SessionState[]) =>
    centre.sessions.filter((each) => states.includes(sessionState(each)))
  // The three groups cover all five states, so no meeting drops out. Past ones are reversed to put
  // the latest start first.
  const [running, coming, past] = [
    inState('live', 'over'),
    inState('todo'),
    inState('done', 'cancel').toReversed(),
  ]
  // An empty list gives `false`, so no card with a bare title appears.
  const group = (title: string, list: Session[]) =>
    list.length > 0 && card(title, rows(list.map((session) => sessionRow(centre, session))))
  // The history's title counts more than it lists: with 30 past meetings here and `older` at 12 it
  // says 42, while the rows stop at `HISTORY`.
  return [
    adding('＋ 发起会议', () => editSession(centre)),
    group('进行中 / 待结束', running),
    group('即将开始', coming),
    !running.length &&
      !coming.length &&
      panel(empty('还没有进行中的会议', note('点上面「＋ 发起会议」开始'), '📅')),
    group(`历史会议（${past.length + centre.older}）`, past.slice(0, HISTORY)),
  ]
}

function sessionRow(centre: Centre, session: Session) {
  // The end is cut to what follows its first 11 characters, the date and the separator, so
  // "YYYY-MM-DD 15:30" is shown as "15:30". Without an end, the start stands alone.
  const { id, title, start_at, end_at, attendees, materials, mtype } = session
  return row({
    title,
    mark: stateTag(session),
    text: [
      end_at ? `${start_at} ~ ${end_at.slice(11)}` : start_at,
      dotted(
        `📍 ${placeOf(session)}`,
        `👥 ${attendees.length} 人`,
        materials.length && `📎 ${materials.length} 个材料`,
        mtype,
      ),
    ],
    open: () => openSession(centre, id),
  })
}

export async function openSession(centre: Centre, id: number): Promise<void> {
  const session = await loaded(apiGet(`/meet/session?id=${id}`))
  // Without a loaded meeting no sheet opens.
  if (!session) return
  const { title, mtype, mform, start_at, end_at, host_name, online_url, attendees, agenda, materials } =
    session
  // Both run side by side, since neither needs the other's result: the sheet fetches the meeting
  // again while the list behind it is redrawn.
  const reopen = () => Promise.all([openSession(centre, id), redraw()])
  // The two blocks are made once per opening, outside the view, which merely calls them while
  // drawing.
  const replies = replyBlock(session, centre.uid, reopen)
  const checkins = checkinBlock(id)
  // Parts that do not apply become `false`. The actions at the end appear for the host and for
  // managers who may edit the office module.
  sheet(
    html`${title} ${stateTag(session)} <small class="note">${mtype}</small>`,
    (self) => [
      callout(
        [
          `🕒 ${start_at} ~ ${end_at || '未设置'}`,
          `📍 ${placeOf(session)}${mform === 'hybrid' ? '（线上+线下）' : ''}`,
          `👤 发起人：${host_name}`,
        ].join('\n'),
        'gray',
      ),
      mform !== 'offline' &&
        online_url &&
        section(
          '会议链接',
          link(online_url, () => openAddress(online_url)),
        ),
      attendees.length > 0 &&
        section(
          `参会人（${attendees.length}）`,
          html`<div class="buttons">${attendees.map(({ name }) => tag(name, 'blue'))}</div>`,
        ),
      replies(),
      checkins(),
      agendaBlock(session, centre.uid),
      agenda && section('会议议程', html`<p class="lines">${agenda}</p>`),
      materials.length > 0 && card(`会议材料（${materials.length}）`, rows(materials.map(materialRow))),
      session.note && section('备注', html`<p class="lines">${session.note}</p>`),
      (session.host_id === centre.uid || may({ role: 'manager', module: 'office', edit: true })) &&
        sessionActions(centre, session, self, reopen),
    ],
    { id: 'meetSession' },
  )
}

function agendaBlock({ agenda_items: items, seat_mode }: Session, me: number) {
  if (!items.length) return false
  const itemView = ({ seq, title, start, end, attendees, seats }: AgendaItem) => {
    // The keys of `seats` are attendee ids as strings, hence the conversion. An id that is not
    // among this item's attendees is shown as, say, "#17" rather than dropped.
    const holder = (id: string) => attendees.find((each) => each.id === Number(id))?.name ?? `#${id}`
    // Ordered by attendee id as a number, 9 before 10, and not by seat label.
    const seated = Object.entries(seats).sort(([a], [b]) => Number(a) - Number(b))
    return row({
      title: `${seq}. ${title}`,
      end: end ? `${start} ~ ${end}` : start,
      text: [
        attendees.length > 0 && `参与（${attendees.length}）：${names(attendees)}`,
        seated.length > 0 && `座位：${seated.map(([id, label]) => `${label}（${holder(id)}）`).join('、')}`,
        seats[me] && tag(`📍 你的座位：${seats[me]}`, 'green'),
      ],
    })
  }
  return card(
    `会议议程（${items.length} 项） · ${seat_mode === 'seat' ? '按座位号' : '自由入座'}`,
    rows(items.map(itemView)),
  )
}

function materialRow({ name, url, size }: Material) {
  return row({
    icon: '📎',
    title: name,
    end: sizeText(size),
    // Made absolute against the current page, because `openAddress` parses without a base and
    // would reject a bare path.
    open: () => openAddress(new URL(backend(url), location.href).href),
  })
}

/** Opens a web address or another app's link that a colleague typed. One that would run as a script is refused. */
function openAddress(typed: string) {
  try {
    // Without its "https://", an address would be taken for a page of this system.
    const { protocol, href } = new URL(
      /^[\w-]+(\.[\w-]+)+(:\d+)?([/?#]|$)/.test(typed) ? `https://${typed}` : typed,
    )
    // Compares the parsed protocol, which is in lower case whatever was typed. Other schemes pass,
    // so links into apps keep working.
    if (!['javascript:', 'data:', 'vbscript:'].includes(protocol))
      return void open(href, '_blank', 'noopener,noreferrer')
  } catch {
    // It is no address at all.
  }
  // Reached both by a refused protocol and by text that does not parse.
  toast('无法打开链接', false)
}

function sessionActions(centre: Centre, { id, status }: Session, box: Layer, reopen: () => unknown) {
  // The sheet closes first, as it still shows the old status.
  const next = () => (box.close(), redraw())
  const statusButton = (text: string, to: Session['status'], done: string) =>
    button(text, () => saved(apiPost('/meet/session/status', { id, status: to }), { done, next }))
  // Declining the question gives `false`, and nothing is sent.
  const remove = async () =>
    (await ask('删除后不可恢复，确认删除？')) &&
    saved(apiPost('/meet/session/del', { id }), { done: '已删除', next })
  // An open meeting can be ended or cancelled, an ended one cancelled or restored, and a cancelled
  // one restored. Deleting is offered for each.
  return [
    actions(
      button('编辑', () => editSession(centre, id, reopen)),
      status === SESSION.open && statusButton('结束会议', SESSION.ended, '已结束'),
      status !== SESSION.cancelled && statusButton('取消会议', SESSION.cancelled, '已取消'),
      status !== SESSION.open && statusButton('恢复', SESSION.open, '已恢复'),
    ),
    button('删除会议', remove, 'danger'),
  ]
}
