/** How the canvas, the node editor and the preview show a node. */
import type { FlowNode, NodeKind, NodeMode } from '../../../../api/approval/model'
import { approverText } from '../texts'

/**
 * Holds the icon, colour and wording by which nodes are shown, and joins approver, mode and extras
 * into one line of text.
 */
export const ROLE_LOOKS: Record<NodeKind, { icon: string; colour: string }> = {
  审批: { icon: '👤', colour: '#ff8f1f' },
  抄送: { icon: '📢', colour: '#3b9eff' },
  处理: { icon: '🛠', colour: '#10b981' },
  传阅: { icon: '📖', colour: '#8b5cf6' },
}

export const MODE_LABELS: Record<NodeMode, string> = {
  单人: '依次审批',
  依次审批: '依次审批',
  多人会签: '会签',
  多人或签: '或签',
}

/**
 * Without a known approver, a node might read "未指定 · 会签 · 可指定下级".
 */
export function nodeLine(node: FlowNode) {
  return `${approverText(node) || '未指定'} · ${MODE_LABELS[node.mode]}${node.pickNext ? ' · 可指定下级' : ''}`
}
