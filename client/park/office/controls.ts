/** What the office's and the store's cards operate a device with. Nothing changes before the back end has answered. */
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type { Control, OfficeDevice } from '../../../api/park/office'
import { toggle } from '../../kit/choices'
import { html, toast, card, type View } from '../../kit/page'
import { apiPost, settled } from '../../shell/requests/rest'
import { tag } from '../../kit/records'

type Order = Omit<Control, 'id'>
export type Send = (order: Order) => Promise<void>

const PROTOCOL_LABELS: Record<string, string> = {
  tuya: '涂鸦',
  ewelink: '易微联',
  hass: 'HA',
  mqtt: 'MQTT',
  modbus_tcp: 'Modbus',
  http_gw: 'HTTP网关',
  demo: '演示',
}

export const protocolName = (key: string) => PROTOCOL_LABELS[key || 'demo'] ?? key

/**
 * Sends an order, and takes the answered state into the record. `tell` hears of the back end's warning, if there is one.
 */
export const sender =
  (device: OfficeDevice, failed: string, tell: (warn: string, order: Order) => unknown): Send =>
  async (order) => {
    const reply = await settled(apiPost('/home/ctrl', { id: device.id, ...order }))
    if (reply.ok) {
      const { warn, ...now } = reply.data
      Object.assign(device, now)
      if (warn) tell(warn, order)
    } else toast(reply.msg || failed, false)
  }

export const powerSwitch = ({ name, state }: OfficeDevice, send: Send) =>
  toggle(name, state.on === true, () => send({ action: state.on ? 'off' : 'on' }))

/** Where a finger has put a device's slider, until the device has answered. */
const moved = new WeakMap<OfficeDevice, string>()
export const levelOf = (device: OfficeDevice, level: number) => moved.get(device) ?? String(level)

/** Sends its value on release, and goes back where the device doesn't follow. */
export function slider(
  label: string,
  action: 'bright' | 'pos',
  device: OfficeDevice,
  level: number,
  send: Send,
) {
  const move = ({ target }: Event) => moved.set(device, (target as HTMLInputElement).value)
  async function release(event: Event) {
    move(event)
    await send({ action, value: moved.get(device) })
    moved.delete(device)
  }
  return html`<input
    type="range"
    aria-label=${label}
    min=${action === 'bright' ? 1 : 0}
    max="100"
    .value=${live(levelOf(device, level))}
    @input=${move}
    @change=${release}
  />`
}

/** A device's card, which stands out while the device is on. */
export const cardOf = ({ id, state }: OfficeDevice, title: View[], body: View, corner: View) =>
  html`<div class="device ${state.on ? 'on' : ''}">
    ${card([...title, state.unconfirmed && tag('未确认', 'amber')], body, corner, id)}
  </div>`

export const deviceGrid = (devices: readonly OfficeDevice[], card: (device: OfficeDevice) => View) =>
  html`<div class="devices">${repeat(devices, ({ id }) => id, card)}</div>`
