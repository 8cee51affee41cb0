/** The lists about devices, and the one way in which an event changes a device's status. */
import type { Device } from '../../../api/equipment/devices/records'
import { type DeviceEvent, statusAfter } from '../../../api/equipment/devices/rules'
import { REPAIR_STATES } from '../../../api/equipment/states'
import { mayUse } from '../../base/caller'
import { refuse } from '../../base/endpoints'
import { type InCompany, list } from '../../base/lists'
import * as demo from './demo'

export const read = { module: 'device' } as const
export const edit = { module: 'device', edit: true } as const

const ofDevice = ({ dev }: { dev: string }) => dev

// Whoever scans a label sees its device, and production's boards and the park count the stopped ones.
export const DEVICES = list('devices', {
  held: true,
  read: 'member',
  seesAll: (caller) => mayUse(caller, read),
  othersSee: 'id name cat brand model kw step line y cycle st last next runH util disposal',
  demo: demo.devices,
})
export const DEVICE_CHECKS = list('deviceChecks', { read, of: ofDevice, demo: demo.checks })
export const DEVICE_EVENTS = list('deviceEvents', { read, of: ofDevice, demo: demo.lifeEvents })
/** Whoever reported a fault or is named for its repair follows it, whatever role they have. */
export const REPAIRS = list('repairs', {
  held: true,
  open: ({ st }) => REPAIR_STATES[st].open === true,
  read: 'member',
  visible: ({ byId, assigneeId }, caller) => [byId, assigneeId].includes(caller.user) || mayUse(caller, read),
  demo: demo.repairs,
})
export const SPARES = list('spares', { key: 'sku', read, demo: demo.spares })
export const SPARE_USES = list('spareUses', { read, demo: demo.spareUses })
/** Whoever is named for a plan sees it, and production's boards count the due ones. */
export const MAINTENANCE_PLANS = list('maintenancePlans', {
  read: 'member',
  visible: ({ ownerId }, caller) =>
    ownerId === caller.user || mayUse(caller, { module: ['device', 'mes', 'dashboard'] }),
  demo: demo.plans,
})
export const MAINTENANCE_LOG = list('maintenanceLog', {
  held: true,
  read,
  demo: demo.maintenanceLog,
})
export const FAULT_KNOWLEDGE = list('faultKnowledge', { read, demo: demo.knownFaults })

export async function deviceOf(reading: InCompany, id: string) {
  return (await DEVICES.get(reading, id)) ?? refuse('设备不存在')
}

/** Answers a function that tells the name of a device, or the code of one that the ledger lacks. */
export async function deviceNames(reading: InCompany) {
  const all = await DEVICES.all(reading)
  return (dev: string) => all.find(({ id }) => id === dev)?.name ?? dev
}

/** Stores the device with the status that the event gives it, and with whatever else changes on the way. */
export function move(change: InCompany, device: Device, event: DeviceEvent, beside: Partial<Device> = {}) {
  const st = statusAfter(device, event) ?? refuse(`设备当前为 ${device.st}，不能执行此操作`)
  return DEVICES.put(change, { ...device, ...beside, st })
}
