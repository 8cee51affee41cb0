/** What both designers and the chart draw alike. */
import { html, nothing } from 'lit-html'
import type { Field } from '../../../api/approval/model'
import { BUILT_IN, HR_FIELDS, isClaim, templateOf } from '../../../api/approval/templates'
import { callout } from '../../kit/page'
import { TEMPLATES } from './records'

/** The sign of parallel columns. It is drawn, because many devices have no font with "⑂". */
export const FORK = html`<svg class="fork" viewBox="0 0 16 16" aria-hidden="true">
  <path d="M3 2v3a3 3 0 0 0 3 3h4a3 3 0 0 0 3-3V2M8 8v6" />
</svg>`

/** A claim's chain follows rules of its own, which the drawing doesn't show. */
export function claimNotice(name: string) {
  if (!isClaim({ id: templateOf(TEMPLATES, name)?.id ?? '', name })) return nothing
  return callout(
    '报销单另按金额分级：没有设置条件的「车间主任审核」「厂长审核」只审 ¥500 以上，「总经理审批」只审 ¥1万 以上；无票报销总要总经理特批',
  )
}

/** HR reads leave, overtime and transfers out of their documents, which it can't when the form has lost a field. */
export function hrNotice(name: string, fields: readonly Field[]) {
  const builtIn = Object.entries(BUILT_IN).find(([, each]) => each === name)
  const id = TEMPLATES.find((each) => each.name === name)?.id ?? builtIn?.[0]
  const [, needed = []] = Object.entries(HR_FIELDS).find(([key]) => key === id) ?? []
  const missing = needed.filter((label) => !fields.some(({ l }) => l === label))
  return missing.length
    ? callout(`表单缺少字段「${missing.join('、')}」，提交的单据只走审批，不会记入人事记录`, 'amber')
    : nothing
}
