import { type Static, Type } from '@sinclair/typebox'
import { type ById, Id, Text } from '../schemas'
import { type Decision, MinutesBefore } from './fields'
import type { DeviceCommand, RoomDevice } from './rooms'
import type { BookingStatus } from './states'

export const NewBooking = Type.Object({
  room_id: Id,
  title: Text('会议主题', 100),
  date: Type.String({ pattern: '^\\d{4}-\\d\\d-\\d\\d$', title: '日期' }),
  start: Type.String({ pattern: '^([01]\\d|2[0-3]):[0-5]\\d$', title: '开始时间' }),
  /** An empty end, or one that equals the start, books one hour. That is how a room's last hour is booked. */
  end: Type.String({ pattern: '^(([01]\\d|2[0-3]):[0-5]\\d|24:00)?$', title: '结束时间' }),
  attendees: Type.Integer({ minimum: 1, maximum: 10_000, title: '参会人数' }),
  dept: Text('部门', 50),
  note: Text('备注', 500),
  /** Minutes before the start; 0 for no reminder. */
  remind_min: MinutesBefore,
})
export type NewBooking = Static<typeof NewBooking>

export interface Booking extends Omit<NewBooking, 'dept' | 'note' | 'remind_min'> {
  id: number
  /** A booking keeps its room's name and place when the room is deleted. */
  room_name: string
  room_loc: string
  user_id: number
  user_name: string
  status: BookingStatus
  /** The caller may switch the room's devices now. */
  can_ctrl: boolean
  can_approve: boolean
}

export interface RoomInUse extends Pick<Booking, 'room_name' | 'title' | 'start' | 'end'> {
  booking_id: number
  devices: RoomDevice[]
}

export interface BookingsApi {
  /** `?date=` asks for everybody's bookings of a day, `?mine=1` for the caller's from today on. */
  'GET /meet/bookings': { data: { list: Booking[] } }
  /** The caller's confirmed bookings from today on, to which a meeting can be linked. */
  'GET /meet/mybookings': { data: { list: Booking[] } }
  /** The bookings that wait for the caller's approval, the earliest first. */
  'GET /meet/pending': { data: { list: Booking[] } }
  'POST /meet/book': { body: NewBooking; data: { id: number; need_approve: boolean } }
  'POST /meet/approve': { body: Static<typeof Decision>; data: null }
  'POST /meet/cancel': { body: Static<typeof ById>; data: null }
}

export interface RoomsInUseApi {
  /** The rooms that the caller has booked for now. */
  'GET /meet/now': { data: { active: RoomInUse[] } }
  'POST /meet/ctrl': { body: DeviceCommand; data: null }
}
