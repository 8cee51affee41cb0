/** What the "+" marks of the canvas offer. Each insertion opens the editor on its first new node. */
import type { Group, Lane, NodeKind } from '../../../../api/approval/model'
import { layer } from '../../../kit/dialogs'
import type { Colour } from '../../../kit/colours'
import { html, note, type View, toast } from '../../../kit/page'
import { row, rows, tintedIcon } from '../../../kit/records'
import { FORK } from '../form-notices'
import { change, editableLabels, FREE_DOC } from './draft'
import {
  addBranchCol,
  addGroup,
  addGroupInBranch,
  addNodeAt,
  addToBranch,
  type Insertion,
} from './flow-edits'
import type { openNodeEditor } from './node-editor'

/** For a new step after the node at that position, in the list that `lanes` names. */
export function nodeAddMenu(after: number, lanes: Lane[]) {
  // Returns the action instead of running it: the new nodes are worked out from FREE_DOC when the
  // entry is tapped, and an unused entry changes nothing.
  const node = (kind: NodeKind) => () =>
    insert(
      addNodeAt(FREE_DOC.nodes, after, kind, lanes, editableLabels()),
      '✅ 已生成节点，点击卡片设置审批人',
    )
  // The `false` asks for branches by condition; `parallel` below passes `true` at the same place.
  const conditions = () =>
    insert(addGroup(FREE_DOC.nodes, after, false, lanes), '✅ 已生成 2 路条件分支，点条件框设置条件')
  function parallel() {
    // The result is needed before the message can be chosen: `merges` tells that the new node
    // joined the previous one as a parallel step instead of forming a fork of two columns.
    const added = addGroup(FREE_DOC.nodes, after, true, lanes)
    insert(
      added,
      added.merges
        ? '✅ 已与上一节点并为本级并行，点卡片设置审批人'
        : '✅ 已生成并行分支（2 路），点卡片分别设置',
    )
  }
  // The keys of the object are the captions in the sheet, and the entries appear in the order
  // written here.
  entryMenu('添加节点', '选择要添加的节点类型', {
    人工节点: [
      ['👤', '#ff8f1f', '审批人', '需要同意 / 拒绝', node('审批')],
      ['📢', '#3b9eff', '抄送人', '只读知会，不参与审批', node('抄送')],
      ['📝', '#ef4444', '办理人', '填写并提交表单', node('处理')],
    ],
    分支节点: [
      ['⚡', '#10b981', '条件分支', '按条件自动分流，可多路', conditions],
      [FORK, '#06b6d4', '并行分支', '多路同时进行，之后汇合', parallel],
    ],
  })
}

/**
 * For the "+" within one column: `lanes` says where the additions go, while `number` only appears
 * in the heading.
 */
export function branchAddMenu(lanes: Lane[], number: number) {
  const group = (parallel: boolean, done: string) => () =>
    insert(addGroupInBranch(FREE_DOC.nodes, parallel, lanes), done)
  // With an empty key entryMenu draws no caption, which suits a single group.
  entryMenu(`并行 ${number} · 本路添加`, '在此路内继续往下加，或再分叉', {
    '': [
      ['＋', '#2563eb', '添加节点', '在本路继续往下加', () => insert(addToBranch(FREE_DOC.nodes, lanes))],
      [FORK, '#06b6d4', '添加并行节点', '本路内再分两路并行', group(true, '✅ 本路内已分两路并行')],
      ['⚡', '#10b981', '添加条件分支', '本路内再按条件分路', group(false, '✅ 本路内已分 2 路条件')],
    ],
  })
}

/** The editor loads behind the designer, which shows at once. */
export const openNode = async (...node: Parameters<typeof openNodeEditor>) =>
  (await import('./node-editor')).openNodeEditor(...node)

export function addColumn(group: Group, lanes: Lane[]) {
  // The new column's place is read from the inserted node itself: its last lane is the one just
  // added. `col` counts from 0, so a third column has `col` 2 and is announced as 3.
  const added = addBranchCol(FREE_DOC.nodes, group, lanes)
  const { parallel, col } = added.nodes[added.at]!.lanes!.at(-1)!
  insert(added, `✅ 已添加${parallel ? '并行' : '条件'} ${col + 1}`)
}

/**
 * The common end of each insertion: store the new list, scroll to the first new node, open its
 * editor and tell the user. `at` is a position in the new `nodes`, so the list must be in place
 * before anything uses it.
 */
function insert({ nodes, at }: Insertion, done?: string) {
  // The edit functions return a new list, and the draft takes it over only here, inside `change`.
  change(() => (FREE_DOC.nodes = nodes))
  // It is drawn by then.
  setTimeout(() =>
    document
      .querySelector(`.flow-node[data-at="${at}"]`)
      ?.scrollIntoView({ block: 'nearest', inline: 'nearest' }),
  )
  // Not awaited, because the editor's code may still have to load; the message doesn't wait for
  // it.
  void openNode(at)
  if (done) toast(done)
}

type Entry = [icon: View, colour: Colour, title: string, text: string, run: () => void]

/**
 * Draws the sheet that both "+" menus share. An entry closes the sheet first and then runs, so the
 * editor that `run` opens doesn't come up while the menu is still open.
 */
function entryMenu(title: string, sub: string, groups: Record<string, Entry[]>) {
  layer(
    (box) => [
      html`<div>
        <h2>${title}</h2>
        ${note(sub)}
      </div>`,
      Object.entries(groups).map(([caption, entries]) => [
        caption && note(caption),
        rows(entries, ([icon, colour, title, text, run]) =>
          row({ icon: tintedIcon(icon, colour), title, text, open: () => (box.close(), run()) }),
        ),
      ]),
      html`<button class="menu-item cancel" @click=${box.close}>取消</button>`,
    ],
    { id: 'addMenu' },
  )
}
