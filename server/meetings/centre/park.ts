/** All that the meeting centre needs of the smart park: office devices for its rooms, doors for its check-in. */
import type { Door } from '../../../api/meetings/attendance'
import type { DeviceCommand, RoomDevice } from '../../../api/meetings/rooms'
import { instantOf, timeText } from '../../../api/times'
import type { Database, Sql } from '../../base/database'
import { refuse } from '../../base/endpoints'
import { memberByName } from '../../org/people'
import type { Asking } from './people'

/** The devices that a room can lend. The smart office isn't connected yet, so there are none. */
export async function officeDevices(_asking: Asking): Promise<RoomDevice[]> {
  return []
}

/** Sends a command to a device. It reaches outside, so it runs outside a transaction. */
export async function switchDevice(
  _asking: Asking & Pick<Database, 'change'>,
  _id: number,
  _action: DeviceCommand['action'],
): Promise<void> {
  refuse('智能办公设备暂未开放')
}

export function doorsOf({ sql, session }: Asking) {
  return sql<Door>`select id, name, location from access_doors where company = ${session.company} order by id`
}

/**
 * When each member was first let through a door between two instants, by user id. Access control knows people by
 * name, so two members of one name check in by the QR code.
 */
export async function firstPasses(sql: Sql, company: number, door: number, from: number, to: number) {
  const passes = await sql<{ name: string; at: string }>`
    select person_name as name, min(at) as at from access_passages
    where company = ${company} and at >= ${timeText(from)} and at <= ${timeText(to)} and door_id = ${door}
      and result = 'pass' and person_id <> 0 and person_type <> '访客'
    group by person_name`
  const first = new Map<number, number>()
  for (const { name, at } of passes) {
    const member = await memberByName({ sql, session: { company } }, name)
    if (member) first.set(member.id, instantOf(at))
  }
  return first
}
