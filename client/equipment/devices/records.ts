/** The company's lists about devices, as this page sees them. */
import type { Device } from '../../../api/equipment/devices/records'
import { DEVICE_CATEGORIES } from '../../../api/equipment/devices/rules'
import { REPAIR_STATES } from '../../../api/equipment/states'
import { ask } from '../../kit/dialogs'
import { lineOf, LINES } from '../../production/structure/records'
import { worded } from '../../shell/words/industry-words'
import { mirror, windowOf } from '../../shell/requests/mirrors'

// With the copy, a scanned label still finds its device's name without a network.
export const DEVICES = mirror('devices', { copy: 'ly_dev_v1' })
export const SPARES = mirror('spares')
export const MAINTENANCE_PLANS = mirror('maintenancePlans')
// Only files hold all of these.
export const REPAIRS = mirror('repairs')
export const MAINTENANCE_LOG = mirror('maintenanceLog')
export const FAULT_KNOWLEDGE = mirror('faultKnowledge')

/** An id that the ledger lacks stands for its own name. */
export function deviceOf(id: string): Pick<Device, 'name'> {
  return DEVICES.by('id').get(id) ?? { name: id }
}

export const deviceName = ({ dev }: { dev: string }) => deviceOf(dev).name
export const categoryName = ({ cat }: Pick<Device, 'cat'>) => worded(cat)
/** A device keeps its line's id, or the words for one that doesn't exist. */
export const lineName = ({ line }: Pick<Device, 'line'>) => lineOf(line)?.name ?? line
export const brandAndModel = ({ brand, model }: Device) => `${brand} ${model}`.trim()

/** The categories that have devices, in their fixed order. */
export function categories() {
  return DEVICE_CATEGORIES.map((cat) => ({
    cat,
    devices: DEVICES.filter((device) => device.cat === cat),
  })).filter(({ devices }) => devices.length)
}

/** Those that aren't finished, however old they are: they come with the newest. */
export async function loadOpenRepairs() {
  const reply = await windowOf('repairs', { newest: 1 })
  return reply.ok ? { ...reply, data: reply.data.rows.filter(({ st }) => REPAIR_STATES[st].open) } : reply
}

/** A fault stops the line that its device stands in. So whoever types a line that doesn't exist is asked first. */
export async function isLineMeant(typed: string) {
  const isKnown = !typed || LINES.some(({ id, name }) => [id, name].includes(typed))
  return isKnown || ask(`没有叫「${typed}」的产线，仍要这样保存吗？\n设备故障时，不会有产线随之停机`)
}
