/** All that the meeting centre needs of the smart park: office devices for its rooms, doors for its check-in. */
import type { Door } from '../../../api/meetings/attendance'
import type { DeviceCommand, RoomDevice } from '../../../api/meetings/rooms'
import { instantOf, timeText } from '../../../api/times'
import type { Database, Sql } from '../../base/database'
import { refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { firstArrivals as arrivalsOf } from '../../park/access/passages'
import { controlDevice } from '../../park/office/control'
import { devicesSeenBy, findDevice } from '../../park/office/devices'

/** The devices that a room can lend, with their last known state. Somebody's personal device is not among them. */
export async function officeDevices({ sql, session }: Acting): Promise<RoomDevice[]> {
  return (await devicesSeenBy(sql, session))
    .filter(({ owner_id }) => !owner_id)
    .map(({ id, name, type, online, state }) => ({
      id,
      name,
      type,
      online: online === 1,
      state: JSON.parse(state),
    }))
}

/** The ids of the simulated devices that belong into a sample room. */
export async function sampleDevices({ sql, session }: Acting) {
  return (await devicesSeenBy(sql, session))
    .filter(({ protocol, room, type }) => protocol === 'demo' && room === '会议室' && type !== 'lock')
    .map(({ id }) => id)
}

/** Sends a command to a device. It reaches outside, so it runs outside a transaction. */
export async function switchDevice(
  request: Acting & Pick<Database, 'change'>,
  id: number,
  { on, temp, pos }: DeviceCommand['action'],
) {
  const find = async () =>
    (await findDevice(request.sql, request.session.company, id)) ?? refuse('设备不存在')
  if (on !== undefined) await controlDevice(request, await find(), { action: on ? 'on' : 'off' })
  if (temp !== undefined) await controlDevice(request, await find(), { action: 'temp', value: temp })
  // The meeting centre says how far a curtain is closed, the smart office how far it is open.
  if (pos !== undefined) await controlDevice(request, await find(), { action: 'pos', value: 100 - pos })
}

export function doorsOf({ sql, session }: Acting) {
  return sql<Door>`select id, name, location from access_doors where company = ${session.company} order by id`
}

/** When each member came in by a door to something that begins at `start`, by user id. All of them are instants. */
export async function firstArrivals(
  sql: Sql,
  company: number,
  door: number,
  { from, start, to }: Record<'from' | 'start' | 'to', number>,
) {
  const times = { from: timeText(from), start: timeText(start), to: timeText(to) }
  const arrivals = await arrivalsOf(sql, company, door, times)
  return new Map(arrivals.map(({ user, at }) => [user, instantOf(at)]))
}
