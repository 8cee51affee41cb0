/** What the screens about devices share. */
import './devices.css'
import { html } from 'lit-html'
import type { Reported } from '../../../api/equipment/devices'
import type { Device, MaintenancePlan, Repair, SpareUse } from '../../../api/equipment/devices/records'
import { DEV_CATS, planStatus } from '../../../api/equipment/devices/rules'
import { round, roundedYuan, sum } from '../../../api/money'
import { tag, toned } from '../../kit/figures'
import { empty, page } from '../../kit/page'
import { table } from '../../kit/table'
import { _indT } from '../../shell/industry-words'
import { backTo, c } from '../../shell/routing'
import { simulated } from '../../shell/simulated'
import { DEVICES, devOf, SPARE_USE } from './records'
import { DEVICE_STATES, REPAIR_STATES } from '../../../api/equipment/states'

export const toLedger = () => backTo('返回设备', 'vDevices')
export const toHome = () => backTo('返回设备', 'vEquipHome')

/** Stands in place of a screen whose record doesn't exist. */
export const missing = (text: string) =>
  c(page({ back: toLedger(), title: text }, empty('它可能属于另一家企业，或编号有误')))

/** The last line of the message about a fault, where the fault has stopped a line. */
export const lineNote = ({ stoppedLine }: Reported, before: string) =>
  stoppedLine ? `${before}产线 ${stoppedLine} 已转停机维护` : ''

/** Yuan in whole ten thousands. */
export const wan = (amount: number) => round(amount / 10_000, 0)
/** MM-DD of a whole date. */
export const short = (date: string) => date.slice(5)

/** A sentence in a table's cell. */
export const wrapped = (text: string) => html`<span class="dev-text">${text}</span>`

export const devStTag = (st: Device['st']) => tag(st, DEVICE_STATES[st].tone)
export const repairTag = ({ st }: Repair) => tag(st, REPAIR_STATES[st].tone)
export const resultTag = (result: string) => tag(result, result === '合格' ? 'green' : 'red')
export const planColour = (plan: MaintenancePlan) =>
  (({ 正常: 'green', 即将到期: 'amber', 已逾期: 'red' }) as const)[planStatus(plan)]
export const planTag = (plan: MaintenancePlan) => tag(planStatus(plan), planColour(plan))
export const utilisation = ({ util }: Device) =>
  toned(simulated(`${util}%`), util >= 80 ? 'green' : util >= 50 ? 'blue' : 'gray')

export const deviceName = ({ dev }: { dev: string }) => devOf(dev).name
export const catName = ({ cat }: Pick<Device, 'cat'>) => _indT(cat)
export const brandAndModel = ({ brand, model }: Device) => `${brand} ${model}`.trim()
export const powerOf = (devices: readonly Device[]) => sum(devices, ({ kw }) => kw)
export const valueOf = (devices: readonly Device[]) => sum(devices, ({ val }) => val)

/** The categories that have devices, in their fixed order. */
export function categories() {
  return DEV_CATS.map((cat) => ({ cat, devices: DEVICES.filter((device) => device.cat === cat) })).filter(
    ({ devices }) => devices.length,
  )
}

const amountOf = ({ qty, price }: SpareUse) => qty * price

export function spareUseTable(none: string, withTotal = false) {
  return table(
    SPARE_USE.toReversed(),
    [
      ['维修单', ({ fid }) => fid],
      ['备件', ({ name }) => name, 'name'],
      ['数量', ({ qty }) => qty, 'n'],
      ['金额', (use) => roundedYuan(amountOf(use)), 'sum'],
      ['日期', ({ at }) => short(at)],
    ],
    { none, total: withTotal ? ['合计', '', '', roundedYuan(sum(SPARE_USE, amountOf)), ''] : undefined },
  )
}
