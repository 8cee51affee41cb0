/** The sheet in which the maker of a running booking switches the room's devices. */
import type { DeviceCommand, RoomDevice } from '../../../api/meetings/rooms'
import { html, button, callout, note, dotted } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { row, rows } from '../../kit/records'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import type { Centre } from './meeting-sheets'
import { redraw } from '../../shell/routing/routing'

const SIGNS: Record<string, string> = { light: '💡', ac: '❄️', projector: '📽', curtain: '🪟', fan: '🌀' }

/**
 * Already bound to one device, so the rows and buttons need to know neither its id nor the
 * booking's.
 */
type Command = (action: DeviceCommand['action']) => unknown

/**
 * The devices are looked up in the last load. A booking that isn't in `inUse` yields an empty
 * list, and the sheet then shows the text for a room without devices.
 */
export function controlDevices(centre: Centre, booking_id: number) {
  const devices = centre.inUse.find((use) => use.booking_id === booking_id)?.devices ?? []
  const control = (device_id: number, action: DeviceCommand['action']) =>
    saved(apiPost('/meet/ctrl', { booking_id, device_id, action }), {
      done: '已执行',
      // `box` is declared further down, but this runs only after a tap in the open sheet, when it
      // has been set. The sheet closes because its `devices` still hold the state from before the
      // command; opened again after the redraw, it reads the new lists.
      next: () => (box.close(), redraw()),
    })
  const box = sheet(
    '🎛 会议室设备',
    () => [
      callout('临时控制权限已开启（仅你的预约时段内有效）', 'green'),
      rows(
        devices.map((device) => deviceRow(device, (action) => control(device.id, action))),
        '该会议室还没有绑定设备',
      ),
      note('预约结束后权限自动回收，其他人无法操作'),
    ],
    { id: 'meetCtrl' },
  )
}

/**
 * A temperature or brightness of 0 is left out just like a missing one.
 */
function deviceRow(device: RoomDevice, command: Command) {
  const { name, type, online, state: { temp, bright } = {} } = device
  return row({
    icon: SIGNS[type] ?? '🔌',
    title: name,
    text: dotted(
      online ? '在线' : '离线',
      type === 'ac' && !!temp && `${temp}℃`,
      type === 'light' && !!bright && `亮度${bright}%`,
    ),
    buttons: controlsOf(device, command),
  })
}

/**
 * A device without a known state counts as off and at 26 degrees. From there the minus button
 * sends 25, and either temperature button switches the device on as well.
 */
function controlsOf({ type, state: { on = false, temp = 26 } = {} }: RoomDevice, command: Command) {
  // Sends the opposite of the last loaded state, and the button is highlighted while that state is
  // on.
  const power = (text: string) => button(text, () => command({ on: !on }), on ? 'small main' : 'small')
  // Curtains have a position in place of a switch: 0 is fully open and 100 fully closed.
  if (type === 'curtain')
    return [
      button('全开', () => command({ pos: 0 }), 'small'),
      button('全关', () => command({ pos: 100 }), 'small'),
    ]
  if (type !== 'ac') return power(on ? '已开' : '已关')
  return [
    power(on ? '开' : '关'),
    button('−', () => command({ on: true, temp: temp - 1 }), 'small'),
    html`<span class="num">${temp}℃</span>`,
    button('＋', () => command({ on: true, temp: temp + 1 }), 'small'),
  ]
}
