/** The designer's tab "流程设计". The style sheet draws every line between the cards, so nothing is measured. */
import { repeat } from 'lit-html/directives/repeat.js'
import type { Group, Lane, Step } from '../../../../api/approval/model'
import { KIND_LABELS, otherwiseOf, treeOf } from '../../../../api/approval/flows'
import { nodeFault } from '../../../../api/approval/forms/rules'
import { round } from '../../../../api/money'
import { html, type View, toast } from '../../../kit/page'
import { state } from '../../../shell/session/user'
import { claimNotice, FORK } from '../form-notices'
import { conditionText, joinedText, standInText } from '../texts'
import { addColumn, branchAddMenu, nodeAddMenu, openNode } from './add-menus'
import { change, FREE_DOC } from './draft'
import { withoutNode } from './flow-edits'
import { nodeLine, ROLE_LOOKS } from './node-looks'
import './canvas.css'

/**
 * Stands outside flowTab so that the zoom outlives a redraw; 1 is 100%. The drawing is scaled by
 * it, and pan divides by it.
 */
let zoom = 1

function zoomFlow(step: -1 | 0 | 1) {
  // A step of 0 goes straight back to 1. From 1, five steps up lead to 1.75, and the sixth would
  // be 1.9 but stops at 1.8; on the way down the fourth stops at 0.5. Rounding to two places keeps
  // floating-point remainders from piling up.
  zoom = step ? Math.min(1.8, Math.max(0.5, round(zoom + step * 0.15, 2))) : 1
}

export function flowTab() {
  const { nodes } = FREE_DOC
  // A step is either a node's position in `nodes` or a group of columns. The plus in front inserts
  // after position -1 with no lanes, which means the main line. It also shows for an empty flow,
  // but not in front of a group.
  const steps = treeOf(nodes)
  return html`${claimNotice(FREE_DOC.name)}
    <section class="card canvas">
      <header>
        <b>审批流程图 · ${nodes.length} 个节点</b>
        <div class="zoom" role="group" aria-label="缩放">
          <button type="button" aria-label="缩小" @click=${() => zoomFlow(-1)}>−</button>
          <button type="button" title="恢复 100%" @click=${() => zoomFlow(0)}>
            ${Math.round(zoom * 100)}%
          </button>
          <button type="button" aria-label="放大" @click=${() => zoomFlow(1)}>＋</button>
        </div>
      </header>
      <div class="canvas-ground" @pointerdown=${pan}>
        <div class="flow-line" .style=${`zoom: ${zoom}`}>
          <div class="flow-node own-hue start">
            <div><b class="one-line">👤 发起人</b></div>
            <p><span class="one-line">${state.user || '提交人'}</span>›</p>
          </div>
          ${!isGroup(steps[0]) && plus('在最前面添加', () => nodeAddMenu(-1, []))} ${mainLine(steps)}
          <div class="flow-end">流程结束</div>
        </div>
        <p class="note">审批流程结束后，自动通知提交人</p>
        <p class="note">点 ⊕ 选：加节点 / 并行节点 / 条件分支</p>
      </div>
    </section>`
}

/**
 * Accepts undefined, so callers can look past the end of a list or into an empty one without a
 * check of their own.
 */
const isGroup = (step?: Step): step is Group => typeof step === 'object'

/**
 * The highest node position in the step, at any depth. For a group with the columns [1, 2] and [3]
 * it is 3, so whatever goes in after it comes behind the whole group.
 */
const lastOf = (step: Step): number => (isGroup(step) ? Math.max(...step.columns.flat().map(lastOf)) : step)

/** Each step keeps its elements when others come or go, and a wide group so keeps its place sideways. */
function mainLine(steps: Step[]) {
  // Keys have to be unique, but names may repeat, so each is counted: two nodes named 审批人 get "1
  // 审批人" and "2 审批人". Positions wouldn't do as keys, since an insertion shifts all later ones.
  const namesakes = new Map<string, number>()
  const keys = steps.map((step) => {
    const name = isGroup(step) ? step.id : FREE_DOC.nodes[step]!.name
    namesakes.set(name, (namesakes.get(name) ?? 0) + 1)
    return `${namesakes.get(name)} ${name}`
  })
  return repeat(
    listView(steps, []),
    (_, place) => keys[place],
    (view) => html`<div class="flow-step">${view}</div>`,
  )
}

/** The main line, or with `addHere` the list of a column. */
function listView(steps: Step[], lanes: Lane[], addHere?: () => void): View[] {
  return steps.map((step, place) => {
    // The lanes are those of this list, not of the group's columns, so an addition after a group
    // lands behind the point where its columns meet.
    const addAfter = () => nodeAddMenu(lastOf(step), lanes)
    if (isGroup(step)) return [groupView(step, lanes), plus('在汇合后添加', addAfter)]
    // The first node that stands directly in a condition column, even when a group comes before
    // it. On the main line `lanes` is empty, and the comparison with false fails.
    const isColumnHead = lanes.at(-1)?.parallel === false && step === steps.find((each) => !isGroup(each))
    const name = `在「${FREE_DOC.nodes[step]!.name}」后添加`
    // No plus follows a node right before a group. In a column, a node's plus opens the menu of
    // the whole column, while the plus after a group keeps its own position.
    return [nodeCard(step, isColumnHead), !isGroup(steps[place + 1]) && plus(name, addHere ?? addAfter)]
  })
}

const plus = (name: string, open: () => void) =>
  html`<button type="button" class="flow-plus" aria-label=${name} @click=${open}>+</button>`

/** The condition of a column's head stands in the column's box instead. */
function nodeCard(at: number, isColumnHead: boolean) {
  const { nodes, fields } = FREE_DOC
  const node = nodes[at]!
  const { icon, colour } = ROLE_LOOKS[node.kind]
  const title = node.name.trim() || KIND_LABELS[node.kind]
  const fault = nodeFault(node, fields)
  // Remarks that don't apply are falsy and get filtered out. The one on running beside the
  // previous node needs both nodes to be outside any lanes; columns already show this by their
  // place. A jump's target is a position in the same `nodes`.
  const remarks = [
    standInText(node),
    !isColumnHead && node.conds?.length && `⚡ ${conditionText(node)}`,
    node.parallel &&
      !node.lanes?.length &&
      at > 0 &&
      !nodes[at - 1]!.lanes?.length &&
      html`${FORK} 与上一节点并行`,
    node.branch &&
      `🔀 满足${joinedText(node.bconds, node.blogic)} → ${nodes[node.branch.target]?.name ?? ''}`,
  ].filter(Boolean)
  return html`<div
    class="flow-node own-hue ${fault ? 'faulty' : ''}"
    data-at=${at}
    .style=${`--own: ${colour}`}
  >
    <div>
      <b class="one-line">${icon} ${title}</b>
      <button type="button" aria-label="删除${title}" @click=${() => deleteNode(at)}>✕</button>
    </div>
    <button type="button" class="flow-body" @click=${() => openNode(at)}>
      <p><span class="one-line">${nodeLine(node)}</span>›</p>
      ${remarks.map((remark) => html`<small>${remark}</small>`)}
      ${fault && html`<small class="bad">⚠ ${fault}</small>`}
    </button>
  </div>`
}

function deleteNode(at: number) {
  // A string is the reason why the node has to stay: it is shown, and the draft isn't touched.
  // Otherwise the new list replaces the old one within `change`, which also stores and redraws the
  // draft.
  const remaining = withoutNode(FREE_DOC.nodes, at)
  if (typeof remaining === 'string') toast(remaining, false)
  else change(() => (FREE_DOC.nodes = remaining))
}

function groupView(group: Group, lanes: Lane[]) {
  const { parallel, columns } = group
  // Compared with the columns by identity below, so it has to be looked up from this very group
  // and not from a newly built tree.
  const otherwise = otherwiseOf(FREE_DOC.nodes, group)
  return html`<div class="flow-group">
    <button type="button" class="flow-more" @click=${() => addColumn(group, lanes)}>
      ${parallel ? '＋ 添加并行' : '＋ 添加条件'}
    </button>
    <div class="flow-scroll">
      <div class="flow-columns">
        ${columns.map((steps, at) => columnView(steps, at + 1, lanes.length, steps === otherwise))}
      </div>
    </div>
    <span class="flow-label">汇合</span>
    ${columns.length > 3 && html`<small class="flow-hint">← 左右滑动查看全部 ${columns.length} 路 →</small>`}
  </div>`
}

function columnView(steps: Step[], number: number, depth: number, isOtherwise: boolean) {
  const { nodes } = FREE_DOC
  // Any node of the column knows its lanes, so the first step's last node will do. If that step is
  // a nested group, its node has deeper lanes as well, which the slice cuts off: at depth 0, two
  // lanes become one.
  const lanes = nodes[lastOf(steps[0]!)]!.lanes!.slice(0, depth + 1)
  const addHere = () => branchAddMenu(lanes, number)
  return html`<div class="flow-line flow-column">
    ${
      lanes.at(-1)!.parallel
        ? html`<span class="flow-label">${FORK} 并行 ${number}</span>`
        : conditionBox(
            number,
            steps.find((step): step is number => !isGroup(step)),
            isOtherwise,
          )
    }
    ${plus(`在第 ${number} 路添加`, addHere)} ${listView(steps, lanes, addHere)}
  </div>`
}

function conditionBox(number: number, head: number | undefined, isOtherwise: boolean) {
  // Without a head the column holds only groups, and no node is there to carry a condition. The
  // test is for undefined because position 0 is a valid head.
  const summary = head === undefined ? '' : conditionText(FREE_DOC.nodes[head]!)
  const edit = () => (head === undefined ? toast('请先在本路添加节点', false) : openNode(head, 'adv'))
  return html`<button type="button" class="flow-condition" @click=${edit}>
    <b>条件${number}<small>优先级${number}</small></b>
    ${
      summary ||
      html`<span>${isOtherwise ? '其他情况' : '点击设置条件'}</span>
        <small>${isOtherwise ? '其他各路都不满足时走本路' : '不设条件则本路必走'}</small>`
    }
  </button>`
}

/** With a mouse, the ground can be dragged as a finger would push it. */
function pan(start: PointerEvent) {
  const target = start.target as HTMLElement
  // Touch and pen scroll by themselves. Buttons are left out because capturing the pointer would
  // take their clicks away.
  if (start.pointerType !== 'mouse' || start.button || target.closest('button')) return
  // The selector matches only a group on the main line, so a press within a nested group finds the
  // outermost scroller. Outside any group it is null, and the ground itself moves.
  const sideways = target.closest('.flow-step > .flow-group > .flow-scroll')
  // A press on the scroll bar is the browser's.
  if (target === sideways && start.offsetY > sideways.clientHeight) return
  // Read now, because currentTarget is cleared once the event has been dispatched.
  const ground = start.currentTarget as HTMLElement
  const stop = new AbortController()
  let last = start
  // The group's scroller lies inside the zoomed element, so mouse pixels are converted: at zoom
  // 0.5, a move of 30 scrolls it by 60. The ground lies outside the zoom and takes them as they
  // are. Up and down, the whole page scrolls.
  const follow = (now: PointerEvent) => {
    ;(sideways ?? ground).scrollLeft -= (now.clientX - last.clientX) / (sideways ? zoom : 1)
    scrollBy(0, last.clientY - now.clientY)
    last = now
  }
  // With the capture, moves keep arriving when the mouse leaves the ground.
  ground.setPointerCapture(start.pointerId)
  ground.addEventListener('pointermove', follow, stop)
  // Releasing the button or a cancelled pointer ends the capture. The abort then removes both
  // listeners, which take `stop` as their options for its `signal`; otherwise every drag would
  // leave a pair behind.
  ground.addEventListener('lostpointercapture', () => stop.abort(), stop)
}
