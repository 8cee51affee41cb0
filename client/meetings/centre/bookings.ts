/** The tabs "预约会议室" and "我的预约", and the sheet in which a room is booked. */
import { clockText } from '../../../api/times'
import { groupBy } from '../../../api/groups'
import type { Booking } from '../../../api/meetings/bookings'
import type { Room } from '../../../api/meetings/rooms'
import { coversHour, minuteText, usableSeats } from '../../../api/meetings/rules'
import { BOOKING } from '../../../api/meetings/states'
import { html, button, decision, card, panel, empty, note, dotted, spread, stack } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { tag, row, rows, tinted } from '../../kit/records'
import { field, form } from '../../kit/form'
import { countTodos } from '../../messaging/notices/badges'
import { begunBy, may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { controlDevices } from './devices'
import { photosOfRoom } from './photos'
import { type Centre, names } from './meeting-sheets'
import { addSampleRooms } from './rooms'
import { redraw } from '../../shell/routing/routing'

/**
 * The early return covers a centre without rooms, where there is nothing to make cards from.
 * Otherwise the heading and the cards both draw on `centre`, so the date shown is the day whose
 * bookings colour the hours below it.
 */
export function roomsToBook(centre: Centre) {
  if (!centre.rooms.length) {
    const next = [
      begunBy('office.edit', note('去「会议室管理」添加，或点下面生成演示数据')),
      may('office.edit') && button('生成演示会议室', () => addSampleRooms()),
    ]
    return panel(empty('还没有会议室', next, '🏛'))
  }
  return [
    spread(html`<b>${centre.date} 占用情况</b>`, note('灰=空闲 红=已约')),
    html`<div class="two">${centre.rooms.map((room) => roomCard(centre, room))}</div>`,
  ]
}

/**
 * `centre.books` holds the bookings of the whole centre, so they are cut down to this room first.
 * The hour strip gets all that remain, while the list under it stops at three; a fourth booking
 * shows only as coloured hours.
 */
function roomCard(centre: Centre, room: Room) {
  const { name, location, capacity, devices, open_h, close_h, seat_layout, admins } = room
  const books = centre.books.filter(({ room_id }) => room_id === room.id)
  // The seats are in order of row and column, so the last one gives the size of the layout: a last
  // seat with `r` 5 and `c` 8 reads as 5 rows by 8 columns. Without a layout `last` is undefined
  // and the line about seats is left out.
  const last = seat_layout.at(-1)
  const booked = ({ start, end, title, user_name }: Booking) =>
    spread(`${start}-${end} ${title}`, note(user_name))
  return card(
    [tinted('●', room.color), name],
    stack(
      html`<div>
        ${note(dotted(location, `${capacity} 人`, `${devices.length} 台设备`))}
        ${room.note && note(room.note)}
        ${last && note(`🪑 ${last.r} 排 × ${last.c} 列，${usableSeats(seat_layout).length} 个座位可用`)}
        ${admins.length > 0 && note(dotted(`管理员 ${names(admins)}`, room.need_approve === 1 && '需审批'))}
      </div>`,
      photosOfRoom(room.photos, { most: 8 }),
      hourBlocks(room, books),
      books.length ? books.slice(0, 3).map(booked) : note('今天全天空闲'),
      button('预约这个会议室', () => bookRoom(centre, room), 'main'),
    ),
    `${open_h}:00-${close_h}:00`,
    room.id,
  )
}

/**
 * The hours at which an open hour begins, so the closing hour is not among them: open from 8 to 18
 * gives 8 to 17, ten in all. Both the coloured strip and the start and end choices of the booking
 * sheet are made from this.
 */
const hoursOf = ({ open_h, close_h }: Room) =>
  Array.from({ length: close_h - open_h }, (_, at) => open_h + at)

function hourBlocks(room: Room, books: Booking[]) {
  const { open_h, close_h } = room
  const hourBlock = (hour: number) => {
    // Where several bookings cover one hour, the last in the list supplies the hint. The colour is
    // the same whichever is found.
    const booking = books.findLast((booking) => coversHour(booking, hour))
    const hint = booking ? `${booking.title} ${booking.start}-${booking.end}` : `${hour}:00`
    return html`<i class=${booking ? 'taken' : ''} title=${hint}></i>`
  }
  // The three marks stand under the start, middle and end of the strip. Open from 8 to 18 puts 13
  // in the middle; from 9 to 18 the half, 13.5, is rounded up to 14.
  const marks = [open_h, Math.round((open_h + close_h) / 2), close_h]
  return html`<div class="meet-hours">${hoursOf(room).map(hourBlock)}</div>
    <div class="spread note num">${marks.map((hour) => html`<span>${hour}:00</span>`)}</div>`
}

/**
 * Nothing in `centre` is altered here: the booking goes to the back end, and `changed` then has
 * the lists loaded again. `remind_min` and `capacity` of the room only supply the values the form
 * starts with.
 */
function bookRoom(centre: Centre, room: Room) {
  // `clockText` takes minutes since midnight, so hour 9 goes in as 540. Rooms are offered by whole
  // hours, and the form starts with the first open hour as start and the second as end.
  const hours = hoursOf(room).map((hour) => clockText(hour * 60))
  const usual = [0, 5, 10, 15, 30, 60]
  // A room may have a reminder time that isn't among the usual ones. It is then put in front, so
  // that the field's starting value is one of its choices: 20 gives 20, 0, 5, 10 and so on.
  const reminders = usual.includes(room.remind_min) ? usual : [room.remind_min, ...usual]
  const booking = form({
    title: field.text('会议主题', { required: '请填会议主题', hint: '如：生产周例会', max: 100 }),
    date: field.date('日期', { required: true, value: centre.date }),
    start: field.select('开始', hours, { required: true, value: hours[0] }),
    end: field.select('结束', hours, { value: hours[1], note: '不选结束时间，即预约 1 小时' }),
    attendees: field.number('参会人数', {
      value: Math.min(room.capacity, 8),
      whole: true,
      min: 1,
      required: true,
    }),
    dept: field.text('部门', { hint: '选填', max: 50 }),
    remind_min: field.select(
      '提醒我',
      reminders.map((minutes) => [minutes, minutes ? `提前 ${minutes} 分钟` : '不提醒'] as const),
      { required: true, value: room.remind_min },
    ),
    note: field.text('备注', { hint: '选填', max: 500 }),
  })
  // An `end` missing from the values is sent as an empty text, the case that the field's note
  // describes as one hour. The room's id is added here because the form has no field for it.
  booking.sheet(
    `预约 ${room.name}`,
    '确认预约',
    ({ end = '', ...values }) =>
      saved(apiPost('/meet/book', { ...values, room_id: room.id, end }), {
        // Whether an approval is needed is read from the reply, not from the room as it was last
        // loaded.
        done: ({ need_approve }) => (need_approve ? '已提交，等待管理员审批' : '预约成功'),
        failed: '预约失败',
        next: changed,
      }),
    {
      id: 'meetBook',
      live: () => note(html`预约成功后，开始前 10 分钟至结束期间<br />你会获得该会议室设备的临时开关权限`),
    },
  )
}

/** Today's bookings, then those of each later day that has some. */
export function ownBookings(centre: Centre) {
  // The map starts with today and an empty list. If the user has bookings today, their group
  // replaces that list but keeps its place, because a Map keeps the order in which keys were first
  // set. So today's card comes first and is there even with nothing in it.
  const days = new Map<string, Booking[]>([[centre.date, []], ...groupBy(centre.mine, ({ date }) => date)])
  // This can only appear in today's card, since the other days come from groups with at least one
  // booking.
  const none = empty('今天还没有预约', note('去「预约会议室」创建'))
  return [...days].map(([date, books]) =>
    card(
      `${date} 的预约（${books.length}）`,
      rows(
        books.map((booking) => bookingRow(centre, booking)),
        none,
      ),
    ),
  )
}

/**
 * The order of the cases matters. Waiting is tested first, so such a booking gets neither the
 * device button nor the mark of a finished one; a running booking comes next, and only then does
 * the clock part what is over from what is to come.
 */
function bookingRow(centre: Centre, booking: Booking) {
  const { id, title, room_name, date, start, end, attendees, user_name } = booking
  const about = dotted(room_name || '会议室', `${start}-${end}`, `${attendees} 人`, user_name)
  const cancel = button('取消预约', () => cancelBooking(id), 'small')
  if (booking.status === BOOKING.waiting) {
    return row({
      key: id,
      title,
      edge: 'gray',
      mark: tag('待审批', 'amber'),
      text: [about, '等待会议室管理员审批，通过后才能使用并控制设备'],
      buttons: [booking.can_approve && approvalButtons(centre, booking), cancel],
    })
  }
  if (booking.can_ctrl) {
    const buttons = button('🎛 控制设备（临时权限已开启）', () => controlDevices(centre, id), 'small main')
    return row({ key: id, title, edge: 'green', mark: tag('进行中', 'green'), text: about, buttons })
  }
  // Both sides are texts of date and time with the largest unit first, so comparing them as texts
  // compares the times. A booking counts as over in the very minute it ends. An end of 24:00 sorts
  // after 23:59 and before the next date, so it lasts until midnight.
  if (`${date} ${end}` <= minuteText())
    return row({ key: id, title, edge: 'gray', mark: tag('已结束'), text: about })
  const text = [about, '设备控制权限在预约开始前 10 分钟自动开启，结束后关闭']
  return row({ key: id, title, edge: 'gray', mark: tag('未开始'), text, buttons: cancel })
}

/**
 * Used by the rows of the user's own bookings and by the banner above the tabs. If the room is
 * missing from `centre.rooms`, refusing is the only answer offered.
 */
export function approvalButtons(centre: Centre, { id, room_id }: Booking) {
  const decide = (action: 'ok' | 'no', done: string) =>
    saved(apiPost('/meet/approve', { id, action }), { done, next: changed })
  const refuse = () => decide('no', '已拒绝')
  // Nobody can use a room that has been deleted.
  if (!centre.rooms.some((room) => room.id === room_id)) return button('拒绝', refuse, 'small')
  return decision(['拒绝', refuse], ['同意', () => decide('ok', '已通过')], 'small')
}

/**
 * Nothing is sent unless the question is answered with yes.
 */
async function cancelBooking(id: number) {
  if (!(await ask('确认取消这条预约？\n取消后会通知该会议室管理员'))) return
  await saved(apiPost('/meet/cancel', { id }), {
    done: '已取消',
    failed: '取消失败',
    next: changed,
  })
}

/** A booking that waits for approval is counted on the to-do tab too. */
function changed() {
  // Not waited for, so the count on the tab doesn't hold up the redraw of the screen.
  void countTodos()
  return redraw()
}
