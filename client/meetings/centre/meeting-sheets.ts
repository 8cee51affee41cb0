/** What the tabs and sheets of the meeting centre share. */
import { groupBy } from '../../../api/groups'
import type { Booking, RoomInUse } from '../../../api/meetings/bookings'
import type { Room, Seat } from '../../../api/meetings/rooms'
import type { Person, Session } from '../../../api/meetings/sessions'
import { dataAddress } from '../../kit/files'
import { html, type View, dotted, toast } from '../../kit/page'
import { row, rows } from '../../kit/records'
import { apiPost, settled } from '../../shell/requests/rest'
import { roleName } from '../../shell/session/user'
import './centre.css'

/** The lists of the last load. Every change is one request, after which they are loaded again. */
export interface Centre {
  /** Today in UTC+8, as it was when the screen opened. */
  date: string
  uid: number
  rooms: Room[]
  /** Everybody's bookings of that day. */
  books: Booking[]
  /** The user's bookings from that day on. */
  mine: Booking[]
  inUse: RoomInUse[]
  pending: Booking[]
  sessions: Session[]
  /** How many past meetings `sessions` leaves out. */
  older: number
}

export const names = (people: { name: string }[]) => people.map(({ name }) => name).join('、')

/** A scrolling list of people or devices. A tap adds the id to `chosen` or takes it out, and `changed` hears of it. */
export function ticks<Item extends { id: number; name: string }>(
  items: Item[],
  chosen: Set<number>,
  about: (item: Item) => string,
  none: View,
  changed?: () => void,
) {
  const tick = (item: Item) =>
    row({
      title: item.name,
      text: about(item),
      ticked: chosen.has(item.id),
      open() {
        if (!chosen.delete(item.id)) chosen.add(item.id)
        changed?.()
      },
    })
  return items.length ? html`<div class="meet-ticks">${rows(items, tick)}</div>` : none
}

/** What tells a person from a namesake. */
export const whereabouts = ({ dept, pos, role }: Person) => dotted(dept, pos || roleName(role))

/** Seats as the room has them, the first row at the top. The seats are in order of row and column. */
export function seatGrid(seats: Seat[], seatView: (seat: Seat) => View) {
  return html`<div class="meet-seats">
    <div>
      <p>屏幕 / 主持人方向</p>
      ${[...groupBy(seats, ({ r }) => r).values()].map((each) => html`<div>${each.map(seatView)}</div>`)}
    </div>
  </div>`
}

/** Stores a file on the back end. What goes wrong is told, and then nothing comes back. */
export async function upload(file: File) {
  const data = await dataAddress(file)
  if (!data) return void toast('读取文件失败', false)
  const reply = await settled(apiPost('/meet/file/upload', { name: file.name.slice(-200), data }))
  if (!reply.ok) toast((!reply.offline && reply.msg) || '上传失败', false)
  return reply.data
}

export function sizeText(bytes = 0) {
  if (bytes < 1024) return `${bytes}B`
  return bytes < 1048576 ? `${Math.round(bytes / 1024)}KB` : `${(bytes / 1048576).toFixed(1)}MB`
}

export function removeButton(name: string, remove: () => unknown) {
  return html`<button type="button" class="icon" aria-label="删除${name}" @click=${remove}>×</button>`
}
