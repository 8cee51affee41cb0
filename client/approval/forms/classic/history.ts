/** How a flow was saved over time, and what has changed since one of those saves. */
import type { FlowNode } from '../../../../api/approval/model'
import { namesOf } from '../../../../api/approval/flows'
import type { Snapshot } from '../../../../api/approval/forms/flows'
import { instantOf } from '../../../../api/times'
import { html, button, card, panel, empty, note } from '../../../kit/page'
import { todayHM } from '../../../kit/dates'
import { tag } from '../../../kit/records'
import { mirror } from '../../../shell/requests/mirrors'
import { ready } from '../../../shell/requests/service'
import { drawGone, drawPage, goBack, show } from '../../../shell/routing/routing'
import { FLOWS } from '../records'
import { approverText, laneText } from '../texts'
import { fieldStack } from '../../../kit/form'
import '../forms.css'

/**
 * Shows the recorded saves of a flow and compares one of them with the flow as it is now.
 * `vFlowHistory` lists the snapshots and opens `vFlowDiff` with a snapshot's id. That page pairs
 * old and current nodes by position and lets `nodeChange` put each pair into words. Both pages
 * first wait for the flows and their history, because they look things up in the two lists.
 */
const FLOW_HISTORY = mirror('flowHistory')

/**
 * The keys are also the statuses that `nodeChange` may return, so a new status needs a colour here
 * to compile.
 */
const COLOURS = { 新增: 'green', 删除: 'red', 修改: 'amber', 未变: 'gray' } as const

const timeOf = ({ at }: Snapshot) => todayHM(new Date(instantOf(at)))

export async function vFlowHistory(type: string) {
  await ready([FLOWS, FLOW_HISTORY])
  // Snapshots refer to a flow by id, while the page is opened by type, so the type is translated
  // first.
  const id = FLOWS.by('type').get(type)?.id
  const snapshots = FLOW_HISTORY.filter(({ flow }) => flow === id)
  // `at` counts in the list's order before the cards are reversed, so with three snapshots the
  // page shows numbers 3, 2, 1 from the top.
  const snapshotCard = (snapshot: Snapshot, at: number) =>
    card(
      `第 ${at + 1} 次变更`,
      fieldStack(
        note(`操作人：${snapshot.by} ｜ ${snapshot.nodes.length} 节点 ｜ 时限 ${snapshot.limit}h`),
        html`<div>
          ${snapshot.nodes.map(
            (node, k) =>
              html`<div>${k + 1}. ${node.name}（${node.kind}·${node.mode}：${approverText(node)}）</div>`,
          )}
        </div>`,
        button('🔍 与当前对比', () => show('vFlowDiff', type, snapshot.id), 'small'),
      ),
      timeOf(snapshot),
    )
  drawPage(
    {
      back: ['返回流程图', goBack],
      title: '🕘 流程变更历史',
      sub: html`${type} · ${snapshots.length} 次变更`,
    },
    snapshots.length
      ? snapshots.map(snapshotCard).toReversed()
      : panel(empty('暂无变更记录', note('保存一次流程后即开始记录'))),
  )
}

export async function vFlowDiff(type: string, snapshotId: number) {
  await ready([FLOWS, FLOW_HISTORY])
  const [old, now] = [FLOW_HISTORY.by('id').get(snapshotId), FLOWS.by('type').get(type)]
  if (!old || !now) return drawGone('流程版本')
  const people = (key: 'readers' | 'ccs') => `${namesOf(old[key]) || '无'} → ${namesOf(now[key]) || '无'}`
  // Runs to the longer of the two node lists. With three old nodes and two current ones, the third
  // pair has no current node and is reported as deleted. A node inserted at the front shifts the
  // others, so they show up as changed, not as moved.
  drawPage(
    { back: ['返回历史', goBack], title: '🔍 流程对比', sub: html`${type} · ${timeOf(old)} → 当前` },
    Array.from({ length: Math.max(old.nodes.length, now.nodes.length) }, (_, at) => {
      const [status, text] = nodeChange(old.nodes[at], now.nodes[at])
      return card(html`节点 ${at + 1} ${tag(status, COLOURS[status])}`, html`<p class="lines">${text}</p>`)
    }),
    panel([
      note(`时限：${old.limit}h → ${now.limit}h${old.limit === now.limit ? '' : '（已变更）'}`),
      note(`传阅人：${people('readers')}`),
      note(`抄送人：${people('ccs')}`),
    ]),
  )
}

/** What became of the node at one position. At least one of the two exists. */
export function nodeChange(old?: FlowNode, now?: FlowNode): [status: keyof typeof COLOURS, text: string] {
  if (!old || !now) {
    // The assertion relies on the caller passing at least one node, which the loop up to the
    // longer list ensures.
    const node = (old ?? now)!
    return [old ? '删除' : '新增', `${node.name}（${approverText(node)}）`]
  }
  const change = (what: string, read: (node: FlowNode) => string) =>
    read(old) !== read(now) && `${what} ${read(old)} → ${read(now)}`
  // Compares structures by their JSON text. The readers passed in fill in defaults first, so a
  // missing `logic` equals an explicit 'and', and they return null where there are no conditions
  // or no branch, so leftover settings do not count as a change.
  const differs = (read: (node: FlowNode) => unknown) =>
    JSON.stringify(read(old)) !== JSON.stringify(read(now))
  const changes = [
    change('名称', ({ name }) => name),
    change('类型', ({ kind }) => kind),
    change('模式', ({ mode }) => mode),
    change('人员', approverText),
    differs(({ conds = [], logic = 'and', action = 'enter', elseAction = 'skip' }) =>
      conds.length ? [conds, logic, action, elseAction] : null,
    ) && '条件已调整',
    differs((node) => [
      laneText(node),
      node.branch ? [node.branch, node.bconds, node.blogic ?? 'and'] : null,
    ]) && '分支已调整',
  ].filter(Boolean)
  // Unchanged aspects yielded false and were filtered out, so an empty list means that nothing
  // compared here differs.
  return changes.length ? ['修改', changes.join('；')] : ['未变', now.name]
}
