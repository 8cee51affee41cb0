/** The smart park's office devices, as a meeting room lends them, and its doors. */
import type { Door } from '../../../api/meetings/attendance'
import type { DeviceCommand, RoomDevice } from '../../../api/meetings/rooms'
import type { Database } from '../../base/database'
import { refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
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
