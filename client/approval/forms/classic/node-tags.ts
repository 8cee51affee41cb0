/** The kinds and modes that the classic designer offers, and how it and the chart mark them. */
import { html } from '../../../kit/page'
import type { FlowNode, NodeKind, NodeMode } from '../../../../api/approval/model'
import { isPayout, stopsAt } from '../../../../api/approval/flows'
import { tag } from '../../../kit/records'

export const KINDS: NodeKind[] = ['审批', '传阅', '抄送']
export const MODES: NodeMode[] = ['单人', '多人会签', '多人或签']

export const kindColour = (kind: NodeKind) =>
  stopsAt({ kind }) ? 'blue' : kind === '传阅' ? 'gray' : 'amber'

export function nodeTags(node: FlowNode) {
  const { kind, mode } = node
  return html`${tag(kind, kindColour(kind))} ${tag(mode, mode === '单人' ? 'blue' : 'amber')}
  ${isPayout(node) && tag('打款', 'green')}`
}
