/** Turns the draft into a template and a flow. Whatever goes wrong, the draft stays. */
import type { FlowNode } from '../../../../api/approval/model'
import { flowOf } from '../../../../api/approval/flows'
import { flowFault, openGroups } from '../../../../api/approval/forms/rules'
import { ask, say } from '../../../kit/dialogs'
import { loadLists } from '../../../shell/requests/mirrors'
import { apiPost, settled } from '../../../shell/requests/rest'
import { screenNow, show } from '../../../shell/routing/routing'
import { DESIGN_LISTS } from '../designing'
import { FLOWS, TEMPLATES } from '../records'
import { FREE_DOC, useDraft } from './draft'

/** `showFlow` brings the canvas into sight, which marks the nodes that keep the flow from being published. */
export async function publishTemplate(showFlow: () => void) {
  const { fields, nodes } = FREE_DOC
  const name = FREE_DOC.name.trim()
  if (!name) return say('请先填写单据名称')
  if (!fields.length) return say('请至少添加 1 个字段')
  const fault = draftFault()
  if (fault) return (showFlow(), say(fault))
  const stillShown = screenNow()
  if (!(await loadDesigns()) || !(await publish(nodes))) return
  const counts = `字段 ${fields.length} 个${nodes.length ? ` ｜ 审批节点 ${nodes.length} 个` : ''}`
  await say(`已存为模板：${name}\n${counts}\n🚀 已发布到审批，可直接发起`)
  if (stillShown()) await show('vNewDoc')
}

export function draftFault() {
  const fault = flowFault(FREE_DOC.nodes, FREE_DOC.fields)
  return fault && `流程无法按设计流转\n${fault}`
}

/** Publishing asks about what stands on the back end now. False when that can't be learnt, and the user was told so. */
export async function loadDesigns() {
  const reply = await loadLists(...DESIGN_LISTS)
  if (!reply.ok || reply.data.stale) await say(`${(!reply.ok && reply.msg) || '网络错误'}\n草稿已保留`)
  return reply.ok && !reply.data.stale
}

/** Publishes the draft with these nodes and answers the template's id; nothing when the user or the back end declines. */
export async function publish(nodes: FlowNode[]) {
  const draft = FREE_DOC
  const { fields, limit, perm, adv } = draft
  const name = draft.name.trim()
  const flow = flowOf(FLOWS, name)
  const now = { templateRev: TEMPLATES.by('name').get(name)?.rev ?? 0, flowRev: flow?.rev ?? 0 }
  const base = draft.base?.name === name ? draft.base : undefined
  const isStale = base && (base.templateRev !== now.templateRev || base.flowRev !== now.flowRev)
  // A last column without a condition would take whatever fits no other one.
  const gap =
    openGroups(nodes).length > 0 &&
    '⚠ 有条件分支的每一路都设了条件，都不符合的单据不会经过其中任何审批人\n把最后一路的条件留空，即为「其他情况」'
  const question = now.templateRev
    ? `已存在同名模板「${name}」\n${isStale ? '⚠ 它在你编辑期间被其他人修改过，覆盖会替换对方的修改\n' : ''}是否覆盖？`
    : nodes.length > 0 && flow?.type === name && `已存在同名审批流程「${name}」\n是否覆盖？`
  if (gap && !(await ask(`${gap}\n仍要发布？`, '仍要发布'))) return undefined
  if (question && !(await ask(question))) return undefined

  // An empty canvas empties the flow only when the draft was opened with that flow.
  const drawn = nodes.length || base?.flowRev ? nodes : undefined
  const body = { name, fields, nodes: drawn, limit, settings: { perm, adv }, ...now }
  const sent = JSON.stringify(draft)
  const reply = await settled(apiPost('/approval/template/publish', body))
  if (!reply.ok) return void (await say(reply.msg || '发布失败'))
  const { id, ...revs } = reply.data
  // The user may have gone on editing while the request was under way.
  const isChanged = JSON.stringify(draft) !== sent
  if (FREE_DOC === draft) useDraft(Object.assign(draft, { base: { name, ...revs }, isChanged }))
  return id
}
