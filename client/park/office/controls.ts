/** What the office's and the store's cards operate a device with. Nothing changes before the back end has answered. */
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type { Control, OfficeDevice } from '../../../api/park/office'
import { toggle } from '../../kit/choices'
import { html, toast, card, type View } from '../../kit/page'
import { apiPost, settled } from '../../shell/requests/rest'
import { tag } from '../../kit/records'
import { screenNow } from '../../shell/routing/routing'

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
 * Sends an order, takes the answered state into the record, and draws its card again. `tell` hears of the back end's warning,
 * if there is one.
 */
export const sender =
  (
    device: OfficeDevice,
    draw: () => void,
    failed: string,
    tell: (warn: string, order: Order) => unknown,
  ): Send =>
  async (order) => {
    const stillShown = screenNow()
    const reply = await settled(apiPost('/home/ctrl', { id: device.id, ...order }))
    if (reply.ok) {
      const { warn, ...now } = reply.data
      Object.assign(device, now)
      if (warn) tell(warn, order)
    } else toast(reply.msg || failed, false)
    if (stillShown()) draw()
  }

export const powerSwitch = ({ name, state }: OfficeDevice, send: Send) =>
  toggle(name, state.on === true, () => send({ action: state.on ? 'off' : 'on' }))

/** Sends its value on release. The next drawing puts it back where the device didn't follow. */
export function slider(
  label: string,
  action: 'bright' | 'pos',
  value: number,
  send: Send,
  moving?: (input: HTMLInputElement) => void,
) {
  return html`<input
    type="range"
    aria-label=${label}
    min=${action === 'bright' ? 1 : 0}
    max="100"
    .value=${live(String(value))}
    @input=${(event: Event) => moving?.(event.target as HTMLInputElement)}
    @change=${(event: Event) => send({ action, value: (event.target as HTMLInputElement).value })}
  />`
}

/** A device's card, which stands out while the device is on. */
export const cardOf = ({ id, state }: OfficeDevice, title: View[], body: View, corner: View) =>
  html`<div class="device ${state.on ? 'on' : ''}">
    ${card([...title, state.unconfirmed && tag('未确认', 'amber')], body, corner, id)}
  </div>`

export const deviceGrid = (devices: readonly OfficeDevice[], card: (device: OfficeDevice) => View) =>
  html`<div class="devices">${repeat(devices, ({ id }) => id, card)}</div>`
