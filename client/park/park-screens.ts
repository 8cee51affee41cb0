/** What the park's screens have in common. */
import type { Flag } from '../../api/schemas'
import { html, link, callout, stack, type View } from '../kit/page'
import { type Layer, sheet } from '../kit/dialogs'
import { field } from '../kit/form'
import { tag } from '../kit/records'
import { may } from '../shell/session/user'
import { backTo } from '../shell/routing/routing'
import { isDemoCompany } from '../shell/storage/lists'
import './park.css'

export const toPark = () => backTo('返回园区', 'vPark')

/** A tick as the park's records keep it. */
export const flag = (isOn: boolean): Flag => (isOn ? 1 : 0)

/** The port of a device that is reached over the network. */
export const portField = (value = 80) =>
  field.number('端口', { value, whole: true, min: 1, max: 65535, required: true })

/** A form that only its close mark or a successful save closes, so that a stray tap loses nothing. */
export function dialog(title: View, view: (box: Layer) => View) {
  return sheet(title, (box) => stack(view(box)), { id: 'parkDialog', firm: true })
}

/** Brings what comes last in the dialog now into sight. */
export function showEnd() {
  setTimeout(() => document.querySelector('#parkDialog .stacked')?.scrollIntoView({ block: 'end' }))
}

/** In place of a request that only another tab needs. */
export const skipped = Promise.resolve({ ok: true, data: undefined } as const)

/** Marks an invented record among a company's real ones. */
export function demoMark({ demo }: { demo: number }) {
  return !!(demo && !isDemoCompany()) && tag('演示')
}

/** Says that a screen holds invented records, and offers to remove them. */
export function demoNotice(hasDemo: boolean, text: string, clear: () => unknown) {
  if (!hasDemo) return false
  return callout(
    isDemoCompany()
      ? '🧪 演示设备由系统模拟，不连接真实硬件'
      : html`🧪 ${text} ${may('park.edit') && link('清除演示数据', clear)}`,
    'gray',
  )
}
