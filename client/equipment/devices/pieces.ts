/** What the screens about devices share: the way back, and small parts of pages and tables. */
import './devices.css'
import { html } from 'lit-html'
import type { Reported } from '../../../api/equipment/devices'
import { button } from '../../kit/buttons'
import { empty } from '../../kit/page'
import { begunBy } from '../../shell/may'
import { backTo, drawPage, to } from '../../shell/routing'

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

/** A sentence in a table's cell. */
export const wrapped = (text: string) => html`<span class="dev-text">${text}</span>`
