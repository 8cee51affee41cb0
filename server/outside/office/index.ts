/*
 * Maps each protocol to the driver that speaks it; the demo driver touches no device, accepts
 * every command and has no state to read.
 */
import type { Protocol } from '../../../api/park/office/catalogue'
import type { Driver } from './driver'
import { ewelink } from './ewelink'
import { gateway } from './gateway'
import { homeAssistant } from './home-assistant'
import { modbus } from './modbus'
import { mqtt } from './mqtt'
import { tuya } from './tuya'

export const DRIVERS: Record<Protocol, Driver> = {
  tuya,
  ewelink,
  hass: homeAssistant,
  mqtt,
  modbus_tcp: modbus,
  http_gw: gateway,
  demo: { send: async () => {} },
}
