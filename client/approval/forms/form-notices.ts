/** What both designers and the chart draw alike. */
import { isPayout, stopsAt } from '../../../api/approval/flows'
import type { Field, FlowNode } from '../../../api/approval/model'
import { BUILT_IN, claimFormFault, HR_FIELDS, isClaim, templateOf } from '../../../api/approval/templates'
import { html, callout } from '../../kit/page'
import { switchRow } from './controls'
import { TEMPLATES } from './records'

/** The sign of parallel columns. It is drawn, because many devices have no font with "⑂". */
export const FORK = html`<svg class="fork" viewBox="0 0 16 16" aria-hidden="true">
  <path d="M3 2v3a3 3 0 0 0 3 3h4a3 3 0 0 0 3-3V2M8 8v6" />
</svg>`

/** A node that pays goes on doing so when it is renamed. */
export const asPaying = (node: FlowNode): FlowNode => (isPayout(node) ? { ...node, pays: true } : node)

export const payoutSwitch = (node: FlowNode, set: (values: Pick<FlowNode, 'pays'>) => unknown) =>
  stopsAt(node) &&
  switchRow('打款节点（通过时填写实付金额并上传凭证）', isPayout(node), (pays) => set({ pays }))

/** A claim's chain follows rules of its own, which the drawing doesn't show. */
export function claimNotice(name: string) {
  if (!isClaim({ id: templateOf(TEMPLATES, name)?.id ?? '', name })) return false
  return callout(
    '报销单另按金额分级：没有设置条件的「车间主任审核」「厂长审核」只审 ¥500 以上，「总经理审批」只审 ¥1万 以上；无票报销总要总经理特批；没有打款节点时，最后自动增加「财务打款」；打款节点的条件都不满足时，由最后一个打款节点付款',
  )
}

/** HR reads leave, overtime and transfers out of their documents, and finance claims: by fields that the form must have. */
export function formNotice(name: string, fields: readonly Field[]) {
  const builtIn = Object.entries(BUILT_IN).find(([, each]) => each === name)
  const id = TEMPLATES.find((each) => each.name === name)?.id ?? builtIn?.[0] ?? ''
  const fault = claimFormFault({ id, name }, fields)
  if (fault) return callout(fault, 'red')
  const [, needed = []] = Object.entries(HR_FIELDS).find(([key]) => key === id) ?? []
  const missing = needed.filter((label) => !fields.some(({ l }) => l === label))
  return (
    missing.length > 0 &&
    callout(`表单缺少字段「${missing.join('、')}」，提交的单据只走审批，不会记入人事记录`, 'amber')
  )
}
