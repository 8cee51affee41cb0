/** What the screens about devices share: the way back, and small parts of pages and tables. */
import type { Reported } from '../../../api/equipment/devices'
import type { Device, Repair } from '../../../api/equipment/devices/records'
import { isStopped } from '../../../api/equipment/devices/rules'
import { REPAIR_STATES } from '../../../api/equipment/states'
import { button, empty } from '../../kit/page'
import { begunBy } from '../../shell/session/user'
import { bringIntoSight } from '../../shell/routing/in-sight'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'

export const toLedger = () => backTo('返回设备', 'vDevices')
export const toHome = () => backTo('返回设备', 'vEquipHome')

/** Stands in place of a screen whose record doesn't exist. */
export const missing = (text: string) =>
  drawPage({ back: toLedger(), title: text }, empty('它可能属于另一家企业，或编号有误'))

export const noDevices = () =>
  empty('还没有登记设备', begunBy('device.edit', button('＋ 新增设备', to('vEquipNew'), 'small main')))

/** The last line of the message about a fault, where the fault has stopped a line. */
export const lineNote = ({ stoppedLine }: Pick<Reported, 'stoppedLine'>, before: string) =>
  stoppedLine ? `${before}产线 ${stoppedLine} 已转停机维护` : ''

/** A device that stands still, and has been reported, is to be repaired next. */
export function wayToRepair(
  device: Device,
  repairs: readonly Repair[],
  look: 'main' | 'small main' = 'small main',
) {
  const repair =
    isStopped(device) && repairs.find(({ dev, st }) => dev === device.id && REPAIR_STATES[st].open)
  return repair ? button('去维修', () => bringIntoSight(show('vDevices'), repair.id), look) : undefined
}
