import { type Static, Type } from '@sinclair/typebox'
import type { Question } from '../question'
import { type ById, Flag, Id, type Saving, Text } from '../schemas'
import { StoredFile } from '../shell/files'
import { FileAddress } from '../messaging/attachments'
import { Ids, MinutesBefore } from './fields'
import { MOST_PHOTOS, MOST_ROWS } from './limits'

const Place = Type.Integer({ minimum: 1, maximum: MOST_ROWS, title: '座位' })

/** Row 1 is nearest the screen. Seat plans know a seat by its label. `off` marks an aisle. */
const Seat = Type.Object({ r: Place, c: Place, label: Text('座位标注', 24), off: Flag })
export type Seat = Static<typeof Seat>

export const RoomFields = Type.Object({
  name: Text('名称', 50),
  location: Text('位置', 100),
  capacity: Type.Integer({ minimum: 1, maximum: 10_000, title: '容纳人数' }),
  open_h: Type.Integer({ minimum: 0, maximum: 23, title: '开放起' }),
  close_h: Type.Integer({ minimum: 1, maximum: 24, title: '开放止' }),
  note: Text('备注', 500),
  device_ids: { ...Ids, title: '绑定设备' },
  admin_ids: { ...Ids, title: '会议室管理员' },
  need_approve: { ...Flag, title: '预约需要管理员审批' },
  remind_min: MinutesBefore,
  seat_layout: Type.Array(Seat, { maxItems: MOST_ROWS ** 2, title: '座位' }),
  photos: Type.Array(Type.Object({ url: FileAddress, name: Text('文件名', 200) }), {
    maxItems: MOST_PHOTOS,
    title: '照片',
  }),
})
export type RoomFields = Static<typeof RoomFields>

export interface Room extends RoomFields {
  id: number
  color: `#${string}`
  devices: RoomDevice[]
  admins: { name: string }[]
}

export interface RoomDevice {
  id: number
  name: string
  /** `light`, `ac`, `projector`, `curtain` or `fan`; anything else is a plain switch. */
  type: string
  online: boolean
  state?: { on?: boolean; temp?: number; bright?: number }
}

/** `confirmed`: the user has read who has booked the room. */
export const RoomRemoval = Type.Object({ id: Id, confirmed: Type.Optional(Type.Boolean()) })

export const DeviceCommand = Type.Object({
  booking_id: Id,
  device_id: Id,
  action: Type.Object({
    on: Type.Optional(Type.Boolean()),
    temp: Type.Optional(Type.Number({ minimum: 16, maximum: 30, title: '温度' })),
    pos: Type.Optional(Type.Integer({ minimum: 0, maximum: 100, title: '窗帘位置' })),
  }),
})
export type DeviceCommand = Static<typeof DeviceCommand>

export const Upload = Type.Object({ name: Text('文件名', 200), data: StoredFile.properties.data })

export interface RoomsApi {
  'GET /meet/rooms': { data: { rooms: Room[] } }
  'POST /meet/room/save': { body: Saving<ById, RoomFields>; data: { id: number } }
  'POST /meet/room/del': { body: Static<typeof RoomRemoval>; data: null | Question }
  /** Adds the sample rooms that the company doesn't have yet. */
  'POST /meet/demo': { data: null }
  /** Stores a room's photo or a meeting's material. */
  'POST /meet/file/upload': { body: Static<typeof Upload>; data: { name: string; url: string; size: number } }
}
