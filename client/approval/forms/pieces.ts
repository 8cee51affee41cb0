/** What both designers and the chart draw alike. */
import { html, nothing } from 'lit-html'
import { isClaim, templateOf } from '../../../api/approval/templates'
import { callout } from '../../kit/page'
import { FTEMPLATES } from './records'

/** The sign of parallel columns. It is drawn, because many devices have no font with "⑂". */
export const FORK = html`<svg class="fork" viewBox="0 0 16 16" aria-hidden="true">
  <path d="M3 2v3a3 3 0 0 0 3 3h4a3 3 0 0 0 3-3V2M8 8v6" />
</svg>`

/** A claim's chain follows rules of its own, which the drawing doesn't show. */
export function claimNotice(name: string) {
  if (!isClaim({ id: templateOf(FTEMPLATES, name)?.id ?? '', name })) return nothing
  return callout(
    '报销单另按金额分级：没有设置条件的「车间主任审核」「厂长审核」只审 ¥500 以上，「总经理审批」只审 ¥1万 以上；无票报销总要总经理特批',
  )
}
