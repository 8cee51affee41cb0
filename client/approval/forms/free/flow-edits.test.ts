/*
 * Checks the flow edits by drawing their results as short strings, and by running random series of
 * edits against rules that must hold after each one. The table starts from a few shared flows that
 * are built with the edits themselves. Since the edits return new nodes and leave the given ones
 * alone, the cases can share these flows in any order. Separate tests cover the right to fill in
 * fields and the jumps between nodes.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import type { FlowNode, Group, Step } from '../../../../api/approval/model'
import { nodeOf, treeOf } from '../../../../api/approval/flows'
import {
  addBranchCol,
  addGroup,
  addGroupInBranch,
  addNodeAt,
  addToBranch,
  ofKind,
  withoutNode,
} from './flow-edits'

const line = (...names: string[]) => names.map((name) => nodeOf(name, { id: 1, name: '王' }))
const CONDS: FlowNode['conds'] = [{ field: '金额', op: '>', val: 5 }]

/** A parallel group stands in (), a condition group in [], with "|" between the columns. */
function drawn(nodes: FlowNode[] | string): string {
  // A refusal passes through unchanged, so the table can expect its text like any drawing.
  if (typeof nodes === 'string') return nodes
  const list = (steps: Step[]): string =>
    steps
      .map((step) => {
        // The question mark shows which node carries conditions, and so whether a deletion has
        // handed them on.
        if (typeof step === 'number') return nodes[step]!.name + (nodes[step]!.conds ? '?' : '')
        const columns = step.columns.map(list).join(' | ')
        return step.parallel ? `(${columns})` : `[${columns}]`
      })
      .join(' ')
  return list(treeOf(nodes))
}

const groupsIn = (steps: Step[]): Group[] =>
  steps.flatMap((step) => (typeof step === 'number' ? [] : [step, ...step.columns.flatMap(groupsIn)]))
/**
 * The default refers to `column`, which is declared further down. It is evaluated only on a call,
 * and the calls come after that declaration.
 */
const groupIn = (nodes: FlowNode[], { group } = column[0]!) =>
  groupsIn(treeOf(nodes)).find(({ id }) => id === group)!

/**
 * Draws as "A [条件分支1? | 条件分支2] B", with A at position 0 and B at 3. Only the first column has a
 * condition, so the second is the one for all other cases.
 */
const forked = addGroup(line('A', 'B'), 0, false, []).nodes.map((node, at) =>
  at === 1 ? { ...node, conds: CONDS } : node,
)
const column = forked[1]!.lanes!
const longer = addToBranch(forked, column).nodes
/**
 * The inner group follows 条件分支1 in its column, so its two heads stand at 2 and 3, 条件分支2 at 4 and B
 * at 5.
 */
const nested = addGroupInBranch(forked, true, column).nodes

// The new column 条件分支3 is numbered by count but stands before 条件分支2, which stays last. Deleting
// one of two parallel columns dissolves the group. A column's head can go if it is alone or has an
// heir for its condition, but not if only a group would remain.
test.each([
  [addNodeAt(line('A'), -1, '抄送', []).nodes, '抄送人 A'],
  [addGroup(line('A', 'B'), 0, true, []).nodes, '(A | 并行节点2) B'],
  [addGroup(line('A'), -1, true, []).nodes, '(并行节点1 | 并行节点2) A'],
  [addGroup(forked, 2, true, []).nodes, 'A [条件分支1? | 条件分支2] (并行节点1 | 并行节点2) B'],
  [
    addBranchCol(nested, groupIn(nested), []).nodes,
    'A [条件分支1? (并行节点1 | 并行节点2) | 条件分支3 | 条件分支2] B',
  ],
  [addNodeAt(nested, 3, '审批', column).nodes, 'A [条件分支1? (并行节点1 | 并行节点2) 审批人 | 条件分支2] B'],
  [longer, 'A [条件分支1? 新增节点 | 条件分支2] B'],
  [withoutNode(longer, 1), 'A [新增节点? | 条件分支2] B'],
  [withoutNode(forked, 1), 'A [条件分支2] B'],
  [withoutNode(nested, 2), 'A [条件分支1? 并行节点2 | 条件分支2] B'],
  [withoutNode(nested, 1), '这个节点带着本路的条件，请先删除本路的其他节点'],
])('edit %# draws as expected', (nodes, expected) => expect(drawn(nodes)).toBe(expected))

test('who handles a document may fill it in, and keeps what somebody has set', () => {
  const [node] = line('A')
  expect(ofKind(node!, '处理', ['金额', '事由']).editable).toEqual(['金额', '事由'])
  expect(ofKind({ ...node!, editable: ['事由'] }, '处理', ['金额', '事由']).editable).toEqual(['事由'])
})

test('a jump follows its target, and goes with it', () => {
  const [first, ...rest] = line('A', 'B', 'C')
  // The jump leads from A to C at position 2. Two new columns after A move C to 4, deleting B
  // moves it to 1, and deleting C removes the jump.
  const nodes = [{ ...first!, bconds: CONDS, branch: { target: 2 } }, ...rest]
  expect(addGroup(nodes, 0, false, []).nodes[0]!.branch).toEqual({ target: 4 })
  expect((withoutNode(nodes, 1) as FlowNode[])[0]!.branch).toEqual({ target: 1 })
  expect((withoutNode(nodes, 2) as FlowNode[])[0]!.branch).toBeUndefined()
})

test('after any edits, every node that wasn’t deleted is drawn once, in its old order and under its old conditions', () => {
  const inOrder = (steps: Step[]): number[] =>
    steps.flatMap((step) => (typeof step === 'number' ? step : step.columns.flatMap(inOrder)))
  // Parallel lanes are left out because they may rightly vanish when a group shrinks to one
  // column. Column numbers are left out too, as edits renumber them.
  const conditionGroups = (node: FlowNode) =>
    node.lanes?.filter(({ parallel }) => !parallel).map(({ group }) => group) ?? []

  function edited(nodes: FlowNode[], edit: number, at: number, parallel: boolean) {
    const lanes = nodes[at]?.lanes ?? []
    // No node in this test ever gets conditions, so withoutNode has no reason to refuse, and the
    // cast of the result below holds.
    if (edit === 0 && nodes.length) return withoutNode(nodes, at)
    if (!lanes.length)
      return (edit % 2 ? addNodeAt(nodes, at, '审批', []) : addGroup(nodes, at, parallel, [])).nodes
    // Adds to the innermost group around the node; without their last entry, the lanes name the
    // list in which that group stands.
    if (edit === 1) return addBranchCol(nodes, groupIn(nodes, lanes.at(-1)), lanes.slice(0, -1)).nodes
    return (edit === 2 ? addToBranch(nodes, lanes) : addGroupInBranch(nodes, parallel, lanes)).nodes
  }

  fc.assert(
    fc.property(
      fc.array(fc.tuple(fc.nat(3), fc.nat(), fc.boolean()), { maxLength: 30, size: 'max' }),
      (edits) => {
        let nodes: FlowNode[] = []
        for (const [turn, [edit, somewhere, parallel]] of edits.entries()) {
          // Folds any number onto an existing position. An empty flow gets -1, and even edit 0
          // then adds something.
          const at = nodes.length ? somewhere % nodes.length : -1
          const after = edited(nodes, edit, at, parallel) as FlowNode[]
          const kept = nodes.filter((_, place) => edit !== 0 || place !== at)
          // Nodes that have been through an earlier turn are named with "#", so new ones are told
          // apart by their default names.
          const old = after.filter(({ name }) => name.startsWith('#'))
          expect(old.map((node) => [node.name, conditionGroups(node)])).toEqual(
            kept.map((node) => [node.name, conditionGroups(node)]),
          )
          // Walking the tree has to give 0, 1, 2 and so on: no node is missing or drawn twice, and
          // the list is in the order of the drawing.
          expect(inOrder(treeOf(after))).toEqual([...after.keys()])
          // Turn and place together make each new name unique, so the next turn can follow every
          // node.
          nodes = after.map((node, place) =>
            old.includes(node) ? node : { ...node, name: `#${turn}.${place}` },
          )
        }
      },
    ),
  )
})
