/** Meeting rooms, and the files of the meeting centre. */
import { isEdit } from '../../../api/edits'
import { groupBy } from '../../../api/groups'
import { type Room, RoomFields, RoomRemoval, type RoomsApi, Upload } from '../../../api/meetings/rooms'
import { MOST_FILE_BYTES } from '../../../api/meetings/limits'
import { gridOfSeats, minuteText, seatLabel } from '../../../api/meetings/rules'
import { BOOKING } from '../../../api/meetings/states'
import { type ById, type Editing, Id, Saving } from '../../../api/schemas'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { Acting } from '../../base/lists'
import { notify } from '../../messaging/notices'
import { checkedName } from '../../org/people'
import { keepFile } from '../../base/files'
import { putRow } from '../../base/rows'
import { officeDevices, sampleDevices } from './park'
import { withNames, peopleOf } from './people'

export const roomsTables = [
  `create table meet_rooms (company bigint not null, id bigint not null, data text not null, primary key (company, id));
  create table meet_room_admins (
    company bigint not null, room bigint not null, user_id bigint not null, primary key (company, room, user_id))`,
]

/** Who keeps the rooms: managers, and members whose role has the right to the smart office. */
export const KEEPS_ROOMS = { module: 'office', edit: true } as const

const COLOURS = ['#3b82f6', '#059669', '#8b5cf6', '#d97706', '#0891b2', '#db2777'] as const

export type StoredRoom = Omit<Room, 'devices' | 'admins' | 'admin_ids'>

export const rooms: Endpoints<RoomsApi> = {
  'GET /meet/rooms': {
    right: 'member',
    async run(reading) {
      const devices = await officeDevices(reading)
      const admins = await adminsOf(reading)
      const whole = (room: StoredRoom): Room => {
        const ofRoom = admins.filter((admin) => admin.room === room.id)
        return {
          ...room,
          devices: devices.filter(({ id }) => room.device_ids.includes(id)),
          admins: ofRoom.map(({ name }) => ({ name })),
          admin_ids: ofRoom.map(({ id }) => id),
        }
      }
      return { rooms: (await roomsOf(reading)).map(whole) }
    },
  },

  'POST /meet/room/save': {
    right: KEEPS_ROOMS,
    body: Saving({ id: Id }, RoomFields),
    async run(change, body) {
      return { id: await saveRoom(change, isEdit(body) ? await editedRoom(change, body) : body) }
    },
  },

  'POST /meet/room/del': {
    right: KEEPS_ROOMS,
    body: RoomRemoval,
    async run(change, body) {
      const { sql, session } = change
      const { id, name } = (await findRoom(change, body.id)) ?? refuse('会议室不存在或已删除')
      const coming = await comingTo(change, id)
      if (coming.length && !body.confirmed) return { question: askAbout(name, coming) }
      await sql`delete from meet_rooms where company = ${session.company} and id = ${id}`
      await sql`delete from meet_room_admins where company = ${session.company} and room = ${id}`
      for (const [user, own] of groupBy(coming, ({ user_id }) => user_id)) {
        const lines = own.map(({ time, title }) => `${time} ${title}`)
        const text = `${name}：${lines.join('；')}\n请另订会议室，并取消原预约`
        if (user !== session.user) await notify(change, user, '🏛 你预约的会议室已停用', text, '会议室')
      }
    },
  },

  'POST /meet/demo': {
    right: KEEPS_ROOMS,
    async run(change) {
      if (!(await addSampleRooms(change)).length) refuse('演示会议室已经生成过了')
    },
  },

  'POST /meet/file/upload': {
    right: 'member',
    body: Upload,
    limit: 28_100_000,
    async run({ sql, session }, body) {
      const size = Buffer.byteLength(body.data.slice(body.data.indexOf(',') + 1), 'base64')
      if (size > MOST_FILE_BYTES) refuse('文件不能超过 20MB')
      return { name: body.name, size, url: await keepFile(sql, session, body) }
    },
  },
}

async function roomsOf({ sql, session }: Acting) {
  const rows = await sql<{ data: string }>`
    select data from meet_rooms where company = ${session.company} order by id`
  return rows.map(({ data }): StoredRoom => JSON.parse(data))
}

export async function findRoom({ sql, session }: Acting, id: number): Promise<StoredRoom | undefined> {
  const [row] = await sql<{ data: string }>`
    select data from meet_rooms where company = ${session.company} and id = ${id}`
  return row && JSON.parse(row.data)
}

interface Coming {
  user_id: number
  user_name: string
  title: string
  time: string
}

/** The room's bookings that aren't over, the next one first. */
function comingTo({ sql, session }: Acting, room: number) {
  return sql<Coming>`
    select b.user_id, coalesce(m.name, b.user_name) as user_name, b.title,
      b.day || ' ' || b.starts || '-' || b.ends as time
    from meet_bookings b left join members m on m.company = b.company and m.user_id = b.user_id and m.status = 1
    where b.company = ${session.company} and b.room_id = ${room} and b.status <= ${BOOKING.confirmed}
      and b.day || ' ' || b.ends > ${minuteText()} order by b.day, b.starts`
}

/** So many bookings are named. */
const NAMED = 5

function askAbout(room: string, coming: Coming[]) {
  const lines = coming.slice(0, NAMED).map(({ time, title, user_name }) => `${time} ${title}（${user_name}）`)
  if (coming.length > NAMED) lines.push(`等 ${coming.length} 个`)
  return `${room}还有预约没有结束：\n${lines.join('\n')}\n\n删除后会通知预约人另订会议室。仍要删除？`
}

/** The rooms' administrators who still work here. */
function adminsOf({ sql, session }: Acting) {
  return sql<{ room: number; id: number; name: string }>`
    select a.room, a.user_id as id, m.name from meet_room_admins a
    join members m on m.company = a.company and m.user_id = a.user_id and m.status = 1 and m.works = 1
    where a.company = ${session.company} order by a.user_id`
}

async function editedRoom(change: Acting, edit: Editing<ById, RoomFields>) {
  const room = (await findRoom(change, edit.id)) ?? refuse('会议室不存在或已删除')
  const admins = (await adminsOf(change)).filter((admin) => admin.room === room.id)
  return edited(RoomFields, { ...room, admin_ids: admins.map(({ id }) => id) }, edit)
}

/** Adds the room, or replaces the one with its id. */
async function saveRoom(change: Acting, edit: RoomFields & Partial<Pick<Room, 'id' | 'color'>>) {
  const { sql } = change
  const { company } = change.session
  const { admin_ids, ...fields } = declared(RoomFields, edit)
  // A page may send 0 for a new room.
  const id = edit.id || newId()
  const name = checkedName(fields.name.trim() || refuse('请填名称'), '名称')
  if (fields.open_h >= fields.close_h) refuse('开放止必须晚于开放起')
  const devices = await officeDevices(change)
  const room: StoredRoom = {
    ...fields,
    id,
    name,
    color: edit.color ?? COLOURS[(await roomsOf(change)).length % COLOURS.length]!,
    device_ids: devices.map(({ id }) => id).filter((id) => fields.device_ids.includes(id)),
    seat_layout: fields.seat_layout.map((seat) => ({ ...seat, label: seat.label || seatLabel(seat) })),
  }
  await putRow(sql, 'meet_rooms', { company, id }, { data: JSON.stringify(room) })
  await sql`update meet_bookings set room_name = ${name}, room_loc = ${fields.location}
    where company = ${company} and room_id = ${id}`
  await sql`delete from meet_room_admins where company = ${company} and room = ${id}`
  for (const admin of withNames(await peopleOf(change), admin_ids))
    await sql`insert into meet_room_admins (company, room, user_id) values (${company}, ${id}, ${admin.id})`
  return id
}

const SAMPLES = [
  { name: '一号会议室', location: '办公楼 3F', rows: 2, columns: 6, need_approve: 0, note: '有投影和白板' },
  { name: '多功能厅', location: '办公楼 1F', rows: 5, columns: 8, need_approve: 1, note: '培训、全员大会' },
  { name: '洽谈室', location: '办公楼 2F', rows: 2, columns: 3, need_approve: 0, note: '接待客户优先' },
] as const

/** Adds the sample rooms that are missing, with the caller as their administrator, and answers their ids. */
export async function addSampleRooms(change: Acting) {
  const existing = await roomsOf(change)
  const ids = []
  for (const { rows, columns, ...sample } of SAMPLES) {
    if (existing.some(({ name }) => name === sample.name)) continue
    ids.push(
      await saveRoom(change, {
        ...sample,
        capacity: rows * columns,
        open_h: 8,
        close_h: 20,
        remind_min: 15,
        device_ids: sample.name === SAMPLES[0].name ? await sampleDevices(change) : [],
        admin_ids: [change.session.user],
        seat_layout: gridOfSeats([], rows, columns),
        photos: [],
      }),
    )
  }
  return ids
}
