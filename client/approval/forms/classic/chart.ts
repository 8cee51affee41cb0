/** A saved flow as a chart, for everyone who files or follows a document. */
import type { Flow, FlowNode, Step } from '../../../../api/approval/model'
import { flowOf, treeOf } from '../../../../api/approval/flows'
import { say } from '../../../kit/dialogs'
import { html, card, panel, note, type View } from '../../../kit/page'
import { ready } from '../../../shell/requests/service'
import { drawPage, goBack, show } from '../../../shell/routing/routing'
import { chipRow, optionsOf } from '../controls'
import { DESIGN_LISTS } from '../designing'
import { FORK } from '../form-notices'
import { FLOWS, isFlowAdmin } from '../records'
import { approverText, conditionText, joinedText, namesToday, onlyEnters } from '../texts'
import { hasDraft } from './draft'
import { kindColour, nodeTags } from './node-tags'
import './chart.css'

/**
 * Kept outside the screen function, so the chosen direction also holds for the next flow that is
 * opened.
 */
let layout: 'v' | 'h' = 'v'

/** The chart of the flow that serves this document type. Its back link leads to the screen that opened it. */
export async function vFlowChartByType(typeName: string) {
  // The flow is looked up right after this, so the lists must have arrived.
  await ready(DESIGN_LISTS)
  const flow = flowOf(FLOWS, typeName)
  // Only the message appears and no page is drawn, so the user stays on the screen that they came
  // from.
  if (!flow) return void say('该单据类型暂无审批流程配置')
  const { type, nodes, limit, readers, ccs } = flow
  // Decides whether the hint about swiping shows in the vertical layout as well. One lane with
  // `col` 0 or 1 isn't broad, whereas `col` 2 or a second, nested lane is.
  const isBroad = nodes.some(({ lanes = [] }) => lanes.length > 1 || lanes.some(({ col }) => col > 1))
  // 变更历史 sits among the layout chips but opens another screen. It is never stored in `layout`, so
  // it is never the selected chip.
  const tap = (key: 'v' | 'h' | 'history') =>
    key === 'history' ? show('vFlowHistory', type) : (layout = key)
  // The layout is read inside this function, so a redraw after a tap turns the arrows and the
  // line. The flow was read once, outside it.
  drawPage(() => {
    const isWide = layout === 'h'
    const arrow = html`<i aria-hidden="true">${isWide ? '→' : '↓'}</i>`
    return [
      {
        back: ['返回', goBack],
        title: '🗺 流程图',
        sub: html`${type} · ${nodes.length} 个节点 · 时限 ${limit}h`,
      },
      chipRow(
        '视图',
        optionsOf({ v: '↕ 纵向', h: '↔ 横向', history: '🕘 变更历史' }),
        tap,
        (key) => key === layout,
      ),
      html`<section class="card flow-chart ${isWide ? 'across' : ''}" tabindex="0" aria-label="流程图">
        <div class="chart-line">
          <span class="chart-end blue">📄 ${isWide ? '' : `${type} `}提交</span>
          ${treeOf(nodes).map((step) => [arrow, stepView(flow, step, arrow)])} ${arrow}
          <span class="chart-end green">✅ ${isWide ? '结束' : '流程结束 · 归档'}</span>
        </div>
      </section>`,
      (isWide || isBroad) && note('← 左右滑动查看完整流程 →'),
      isFlowAdmin() && note('💡 点击任意节点可直接编辑'),
      card(
        '图例',
        html`<div class="chart-legend">
          <span class="chart-box blue">审批节点（实线）</span>
          <span class="chart-box gray">传阅（虚线·需确认已阅）</span>
          <span class="chart-box amber">抄送（虚线·仅知会）</span>
          <span>⚡ 进入条件</span><span>🔀 分支跳转</span>
        </div>`,
      ),
      !!(readers.length || ccs.length) &&
        panel([
          readers.length > 0 && note(`📖 传阅人：${namesToday(readers)}`),
          ccs.length > 0 && note(`📨 抄送人：${namesToday(ccs)}`),
        ]),
    ]
  })
}

/**
 * Draws one step of the tree. A number is a position in `flow.nodes`, and anything else is a group
 * whose columns hold steps again, so the function calls itself for forks within forks.
 */
function stepView(flow: Flow, step: Step, arrow: View): View {
  // The position is passed on unchanged, so a node inside a column keeps its number from the whole
  // flow.
  if (typeof step === 'number') return nodeBox(flow.type, flow.nodes[step]!, step)
  return html`<div class="chart-group">
    ${step.columns.map(
      (column, at) =>
        html`<div class="chart-line">
          <small>${step.parallel ? html`${FORK} 并行 ${at + 1}` : `条件${at + 1}`}</small>
          ${column.map((each) => [arrow, stepView(flow, each, arrow)])}
        </div>`,
    )}
  </div>`
}

/**
 * `at` counts from 0 and goes to the node editor as it is, while the box shows `at + 1`.
 */
function nodeBox(type: string, node: FlowNode, at: number) {
  const { name, kind, conds, logic, branch, bconds, blogic, parallel, lanes } = node
  // A draft's nodes may stand in another order than the chart's, so the user picks the node there.
  const edit = () => (hasDraft(type) ? show('vFlowDesign', type) : show('vNodeEdit', type, at))
  // Worked out for each node, but shown only if the node has conditions.
  const entry = onlyEnters(node) ? `进入${joinedText(conds, logic)}` : conditionText(node)
  // The jump's target also counts from 0: a target of 3 reads as 第 4 个节点. The note on running
  // beside the previous node appears only for a parallel node without lanes, since lanes are drawn
  // as columns.
  const content = html`<b><span class="chart-number">${at + 1}</span>${name} ${nodeTags(node)}</b>
    <span>👤 ${approverText(node)}</span>
    ${parallel && !lanes?.length && html`<span>${FORK} 与上一节点并行</span>`}
    ${!!conds?.length && html`<span>⚡ ${entry}</span>`}
    ${branch && html`<span>🔀 满足${joinedText(bconds, blogic)} → 跳到第 ${branch.target + 1} 个节点</span>`}`
  const looks = `chart-box chart-node ${kindColour(kind)}`
  // Only a flow administrator gets a real button, which the keyboard can reach too. Everyone else
  // sees the same content in a plain box.
  return isFlowAdmin()
    ? html`<button type="button" class=${looks} @click=${edit}>${content}</button>`
    : html`<div class=${looks}>${content}</div>`
}
