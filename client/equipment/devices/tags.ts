/** The coloured words for the states of devices, repairs, checks and maintenance plans. */
import type { Device, MaintenancePlan, Repair } from '../../../api/equipment/devices/records'
import { planStatus } from '../../../api/equipment/devices/rules'
import { DEVICE_STATES, REPAIR_STATES } from '../../../api/equipment/states'
import { tag, toned } from '../../kit/records'
import { simulated } from '../../shell/session/simulated'

/**
 * The tone is looked up by the status itself, so a new status needs an entry in `DEVICE_STATES`
 * first; without one this throws.
 */
export const deviceTag = (st: Device['st']) => tag(st, DEVICE_STATES[st].tone)
export const repairTag = ({ st }: Repair) => tag(st, REPAIR_STATES[st].tone)
/**
 * 合格 alone is green; whatever else a result says is red.
 */
export const resultTag = (result: string) => tag(result, result === '合格' ? 'green' : 'red')
/**
 * The keys have to match the words that `planStatus` returns. `as const` keeps the colours as
 * exact words for the type checker.
 */
export const planColour = (plan: MaintenancePlan) =>
  (({ 正常: 'green', 即将到期: 'amber', 已逾期: 'red' }) as const)[planStatus(plan)]
export const planTag = (plan: MaintenancePlan) => tag(planStatus(plan), planColour(plan))
/**
 * 80 is green, 79 blue and 49 gray: low utilisation isn't red here, unlike on the status board.
 */
export const utilisation = ({ util }: Device) =>
  toned(simulated(`${util}%`), util >= 80 ? 'green' : util >= 50 ? 'blue' : 'gray')
