/** All that the meeting centre needs of the smart park: office devices for its rooms, doors for its check-in. */
import type { Door } from '../../../api/meetings/attendance'
import type { DeviceCommand, RoomDevice } from '../../../api/meetings/rooms'
import type { Database } from '../../base/database'
import { refuse } from '../../base/endpoints'
import type { Asking } from './people'

/** The devices that can be bound to a room, with their last known state. */
export async function officeDevices(_asking: Asking): Promise<RoomDevice[]> {
  return []
}

/** Sends a command to a device. It reaches outside, so it runs outside a transaction. */
export async function switchDevice(
  _asking: Asking & Pick<Database, 'change'>,
  _device: number,
  _action: DeviceCommand['action'],
): Promise<void> {
  refuse('智能办公设备暂未开放')
}

export async function doorsOf(_asking: Asking): Promise<Door[]> {
  return []
}

/** When each member first passed a door between two instants, by user id. */
export async function firstPasses(
  _sql: Asking['sql'],
  _company: number,
  _door: number,
  _from: number,
  _to: number,
) {
  return new Map<number, number>()
}
