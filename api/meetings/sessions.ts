/** A session is a meeting as the meeting centre keeps it. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Id, OneOf, type Saving, Text } from '../schemas'
import type { ServerRole } from '../shell/session'
import type { Booking } from './bookings'
import { FileAddress } from '../messaging/attachments'
import { Ids } from './fields'
import { MOST_AGENDA_ITEMS } from './limits'
import { SESSION, type SessionStatus } from './states'

const AgendaFields = Type.Object({
  /** The back end numbers the items from 1. */
  seq: Type.Optional(Type.Integer()),
  title: Text('议程标题', 100),
  /** Times of day as they were typed. */
  start: Text('议程开始时间', 20),
  end: Text('议程结束时间', 20),
  attendees: Type.Array(Type.Object({ id: Id }), { maxItems: 2000 }),
  /** Seat labels by user id. */
  seats: Type.Record(Type.String(), Text('座位', 24)),
})
export interface AgendaItem extends Static<typeof AgendaFields> {
  attendees: { id: number; name: string }[]
}

const Material = Type.Object({
  name: Text('文件名', 200),
  url: FileAddress,
  size: Type.Integer({ minimum: 0 }),
})
export type Material = Static<typeof Material>

export const SessionFields = Type.Object({
  title: Text('会议主题', 100),
  mtype: Text('会议类型', 20),
  mform: OneOf('会议形式', ['offline', 'online', 'hybrid']),
  location: Text('参会地点', 200),
  online_url: Text('线上会议链接', 1000),
  /** 0 for none. */
  booking_id: { ...Id, title: '关联会议室预约' },
  /** YYYY-MM-DD HH:MM in UTC+8. The end may be empty. */
  start_at: Text('开始时间', 16),
  end_at: Text('结束时间', 16),
  /** Of several people who change them at once, each adds some and takes some out. */
  attendees: Ids,
  /** A free text beside the items, which no form asks for any more. */
  agenda: Text('会议议程', 5000),
  agenda_items: Type.Array(AgendaFields, { maxItems: MOST_AGENDA_ITEMS, title: '议程' }),
  seat_mode: OneOf('座位安排', ['free', 'seat']),
  materials: Type.Array(Material, { maxItems: 100, title: '会议材料' }),
  note: Text('备注', 1000),
})
export type SessionFields = Static<typeof SessionFields>

const Status = Type.Unsafe<SessionStatus>({ enum: Object.values(SESSION) })
export const StatusChange = Type.Object({ id: Id, status: Status })

export interface Session extends Omit<SessionFields, 'attendees' | 'agenda_items'> {
  id: number
  status: SessionStatus
  host_id: number
  host_name: string
  attendees: { id: number; name: string }[]
  agenda_items: AgendaItem[]
}

export interface Person {
  id: number
  name: string
  dept: string
  role: ServerRole
  pos: string
}

export interface SessionsApi {
  /** Every meeting that isn't over, and the latest of the others. `older` counts those left out. */
  'GET /meet/sessions': { data: { list: Session[]; older: number; uid: number } }
  /** `?id=` */
  'GET /meet/session': { data: Session & { booking?: Booking } }
  'GET /meet/users': { data: { users: Person[] } }
  'POST /meet/session/save': { body: Saving<ById, SessionFields>; data: { id: number } }
  'POST /meet/session/status': { body: Static<typeof StatusChange>; data: null }
  'POST /meet/session/del': { body: Static<typeof ById>; data: null }
}
