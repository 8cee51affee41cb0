/** The devices of a booked room, which its booker switches while they use it. */
import type { RoomsInUseApi } from '../../../api/meetings/bookings'
import { DeviceCommand } from '../../../api/meetings/rooms'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { type BookingRow, mustFindBooking, isRunning, ownBookings } from './booking-records'
import { officeDevices, switchDevice } from './park'
import { findRoom } from './rooms'

/**
 * Shows members the devices of rooms they have booked and passes on their commands while the
 * booking runs. Listing and switching both rely on isRunning and devicesOf, so a command is held
 * to the same time and devices as the list.
 */
export const roomsInUse: Endpoints<RoomsInUseApi> = {
  'GET /meet/now': {
    right: 'member',
    async run(reading) {
      const active = []
      for (const row of await ownBookings(reading)) {
        if (!isRunning(row)) continue
        const { id, room_name, title, starts, ends } = row
        active.push({
          booking_id: id,
          room_name,
          title,
          start: starts,
          end: ends,
          devices: await devicesOf(reading, row),
        })
      }
      return { active }
    },
  },

  'POST /meet/ctrl': {
    right: 'member',
    body: DeviceCommand,
    // Uses steps instead of run because switchDevice reaches outside and must not sit in a
    // transaction. All checks come before it, as a sent command can't be rolled back.
    async steps(reading, { booking_id, device_id, action }) {
      const row = await mustFindBooking(reading, booking_id)
      if (row.user_id !== reading.session.user) refuse('只有预约人可以控制会议室设备')
      if (!isRunning(row)) refuse('设备控制权限在预约开始前 10 分钟自动开启，结束后关闭')
      if (!(await devicesOf(reading, row)).some(({ id }) => id === device_id))
        refuse('该设备不属于这个会议室')
      await switchDevice(reading, device_id, action)
    },
  },
}

async function devicesOf(reading: Acting, { room_id }: BookingRow) {
  const room = await findRoom(reading, room_id)
  // A room that is gone yields no devices, so every command for it is refused.
  return (await officeDevices(reading)).filter(({ id }) => room?.device_ids.includes(id))
}
