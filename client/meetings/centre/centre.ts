/** The meeting centre's screen: its lists, the banner of what needs the user now, and the four tabs. */
import type { Booking, RoomInUse } from '../../../api/meetings/bookings'
import { dayText } from '../../../api/times'
import { button, link, note, page, type View, dotted, card } from '../../kit/page'
import { tabs } from '../../kit/choices'
import { tag, row, rows, tinted } from '../../kit/records'
import { apiGet } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'
import { service, together } from '../../shell/requests/service'
import { approvalButtons, roomsToBook, ownBookings } from './bookings'
import { controlDevices } from './devices'
import type { Centre } from './meeting-sheets'
import { roomsToManage } from './rooms'
import { sessionsTab, openSession } from './sessions'
import { section } from '../../kit/form'

/**
 * Each tab's value is the function that draws it, so the chosen one can be called with the
 * `Centre` directly.
 */
const TABS = [
  [sessionsTab, '📅 会议'],
  [roomsToBook, '预约会议室'],
  [ownBookings, '我的预约'],
  [roomsToManage, '会议室管理'],
] as const

/**
 * With a meeting's id, that meeting opens above the list; with `bookings`, the user's own are shown, and all that wait for
 * them.
 */
export function vMeet(wanted?: number | 'bookings') {
  // Read once, when the screen opens. The request for the day's bookings and `centre.date` share
  // it, so they still agree when the lists are loaded again after midnight.
  const date = dayText()
  // `tab` and `banner` live outside the callbacks: the chosen tab outlasts a reload of the lists,
  // and the frame can show the banner that `content` has put together.
  let tab: (centre: Centre) => View = wanted === 'bookings' ? ownBookings : sessionsTab
  // With Infinity the slice in `pendingCard` takes the whole list and the link to the rest never
  // appears.
  const asked = wanted === 'bookings' ? Infinity : 3
  let banner: View
  return service({
    frame: (content) =>
      page(
        {
          title: '🏛 会议中心',
          sub: '发起会议 · 预约会议室 · 设备临时控制',
        },
        banner,
        tabs<typeof tab>(TABS, tab, (chosen) => (tab = chosen)),
        content,
      ),
    load: () =>
      together(
        apiGet('/meet/rooms'),
        apiGet(`/meet/bookings?date=${date}`),
        apiGet('/meet/bookings?mine=1'),
        apiGet('/meet/now'),
        apiGet('/meet/sessions'),
        apiGet('/meet/pending'),
      ),
    // The replies come in the order of the requests in `load`, so a request added or moved there
    // has to be matched here.
    content([{ rooms }, books, mine, { active }, { list, older, uid }, pending]) {
      const centre: Centre = {
        date,
        uid,
        rooms,
        books: books.list,
        mine: mine.list,
        inUse: active,
        pending: pending.list,
        sessions: list,
        older,
      }
      banner = [active.map((use) => inUseCard(centre, use)), pendingCard(centre, asked)]
      // Only once: the lists are loaded again after every change.
      if (typeof wanted === 'number') void openSession(centre, wanted)
      // `tab` and `asked` were worked out from `wanted` earlier, so clearing it doesn't change the
      // tab or shorten the banner.
      wanted = undefined
      // A function instead of a finished view, so `tab` is read when the content is drawn and not
      // when the lists arrive.
      return () => tab(centre)
    },
  })
}

function inUseCard(centre: Centre, { booking_id, room_name, title, start, end, devices }: RoomInUse) {
  return section(
    `${room_name} · ${title}`,
    note(tinted(`你正在使用 · ${start} - ${end} · 设备临时控制已开启`, 'green')),
    button(
      `控制会议室设备（${devices.length}）`,
      () => controlDevices(centre, booking_id),
      devices.length ? 'main' : '',
    ),
  )
}

/**
 * The heading counts all that wait, the rows stop at `most`. Five bookings with a limit of three
 * give three rows and a link that tells of 2 more; exactly three give no link.
 */
function pendingCard(centre: Centre, most: number) {
  const { pending } = centre
  if (!pending.length) return false
  const waiting = (booking: Booking) => {
    const { id, title, room_name, date, start, end, user_name, attendees } = booking
    return row({
      key: id,
      title,
      text: dotted(room_name, `${date} ${start}-${end}`, user_name, `${attendees}人`),
      buttons: approvalButtons(centre, booking),
    })
  }
  return card(
    [`📝 待我审批（${pending.length}）`, tag('管理员权限', 'amber')],
    [
      rows(pending.slice(0, most).map(waiting)),
      pending.length > most &&
        link(`还有 ${pending.length - most} 条待审批`, () => show('vMeet', 'bookings')),
    ],
  )
}
