/** One node of the classic designer. What only the free designer sets, such as the node's column, stays as it is. */
import { type Condition, type FlowNode, type NextScope, OPERATORS } from '../../../../api/approval/model'
import { fieldsOfTemplate, typedValue } from '../../../../api/approval/conditions'
import type { Who } from '../../../../api/org/who'
import { decidesItself } from '../../../../api/approval/forms/rules'
import { templateOf } from '../../../../api/approval/templates'
import { html, actionBar, button, link, card, panel, note, notes } from '../../../kit/page'
import { asOptions } from '../../../kit/choices'
import { say } from '../../../kit/dialogs'
import { endCopy, typing } from '../../../kit/half-written'
import { loadDepts } from '../../../org/departments/departments'
import { formSaved } from '../../../shell/routing/giving-way'
import { drawGone, drawPage, show } from '../../../shell/routing/routing'
import {
  captioned,
  chipRow,
  LOGICS,
  manyChips,
  type Options,
  selectBox,
  selectField,
  textBox,
  textField,
} from '../controls'
import { openDesign } from '../designing'
import { valueChoice } from '../condition-values'
import { peopleField, stillActive, withPeople } from '../people'
import { asPaying, payoutSwitch } from '../form-notices'
import { TEMPLATES } from '../records'
import { approverText } from '../texts'
import { departmentChips } from './department-picks'
import { AFTER_SAVING, designOf, type FlowDesign, keepNode } from './draft'
import { KINDS, MODES } from './node-tags'
import { fieldStack } from '../../../kit/form'

/**
 * Edits a copy of one node and puts it back into the flow's draft on saving. `vNodeEdit` clones
 * the stored node and passes the copy, the original and a shared setter to the functions that draw
 * the fields. They change the copy through `set`, or a condition row directly, and report it with
 * `touch`. `saveNode` checks the result, hands it to `keepNode` and returns to the designer, where
 * the flow itself still has to be saved.
 */
const SCOPES: Options<NextScope> = [
  ['all', '全部在职人员'],
  ['dept', '仅本部门（与提交人同部门）'],
  ['role_admin', '仅管理层（总经理/主管）'],
  ['role_manager', '仅中层及以上'],
]
/**
 * Offered only when the stored node already has that scope, so its present value can be shown and
 * kept.
 */
const CANVAS_SCOPES: Options<NextScope> = [
  ['sub', '本部门及下级部门'],
  ['list', '仅指定人员'],
]
/**
 * Stands for no branch in the select box. Zero would not do, because it is the position of the
 * first node.
 */
const NO_TARGET = -1

interface Editing {
  design: FlowDesign
  /** Where the node stands in the flow. */
  at: number
  /** The node as it was when the page opened. */
  stored: FlowNode
  /** The node as the page shows it. */
  node: FlowNode & { conds: Condition[]; bconds: Condition[] }
  entry: ReturnType<typeof typing>
  /**
   * Changes to the node's own properties go through here, so that `entry` is told about them.
   */
  set(values: Partial<FlowNode>): void
}

/**
 * `stored` is missing both when the type has no design and when the position lies beyond its
 * nodes, and one test covers the two.
 */
export async function vNodeEdit(type: string, at: number) {
  void loadDepts()
  if (!(await openDesign())) return
  const design = designOf(type)
  const stored = design?.nodes[at]
  if (!stored) return drawGone('审批节点')
  // The clone keeps edits, including those to nested condition rows, out of the draft until
  // saving. The empty defaults let the condition editor work on lists without checking for their
  // absence.
  const { users, conds = [], bconds = [], ...rest } = structuredClone(asPaying(stored))
  const node = { ...rest, users: stillActive(users), conds, bconds }
  // The node to which it jumped may be gone.
  if (node.branch && node.branch.target >= design.nodes.length) node.branch = null
  // Changes `node` in place, so functions that hold the object see new values at once. `entry` is
  // declared below, which works because `set` is not called before then.
  const set = (values: Partial<FlowNode>) => {
    Object.assign(node, values)
    entry.touch()
  }
  const entry = typing(() => node, set)
  const editing: Editing = { design, at, stored, node, entry, set }
  drawPage(() => [
    {
      back: ['返回流程设计', () => show('vFlowDesign', type)],
      title: '编辑节点',
      sub: html`${type} · 第 ${at + 1} 个节点`,
    },
    html`<div id="${entry.id}-node">${panel(nodeFields(editing))}</div>`,
    card('下一级审批人', nextApproverFields(editing)),
    card('进入条件（选填：满足才进入本节点）', conditions(editing, 'conds', 'logic')),
    card('分支跳转（选填：满足则跳到指定节点）', branchFields(editing)),
    notes(
      html`<b>审批</b>：参与审批流转，需通过才进入下一节点`,
      html`<b>传阅</b>：审批完成后发送，需确认已阅`,
      html`<b>抄送</b>：审批完成后发送，仅知会`,
      html`<b>单人</b>：1 人处理 ｜ <b>会签</b>：全部同意 ｜ <b>或签</b>：任一人同意`,
    ),
    actionBar(button('保存节点', () => saveNode(editing), 'main')),
  ])
}

/**
 * The remark about automatic handling looks at `stored`, so it does not vanish while people are
 * being picked. Changing the people clears `standIns`, which belonged to the former choice.
 * Ticking a field as editable takes it out of `hidden`: with A and B hidden, ticking A leaves B.
 */
function nodeFields(editing: Editing) {
  const { design, stored, node, set } = editing
  const labels = templateOf(TEMPLATES, design.type)?.fields.map(({ l }) => l) ?? []
  const add = (people: Who[]) => addPeople(editing, people)
  return fieldStack(
    textField('节点名称', node.name, (name) => set({ name })),
    html`<div class="side-by-side">
      ${selectField('节点类型', asOptions(KINDS), node.kind, (kind) => set({ kind }))}
      ${selectField('选择模式', asOptions(MODES), node.mode, (mode) => set({ mode }))}
    </div>`,
    isFoundLater(stored) && note(`当前由「${approverText(stored)}」处理，可以不选人员`),
    peopleField(
      '节点人员（可多选，单选模式限 1 人）',
      node.users,
      (users) => set({ users, standIns: undefined }),
      html`<div class="panel form one-line-chips">
        ${departmentChips('按部门快选（点一下全选该部门人员）', false, add)}
        ${departmentChips('按主管快选（只加该部门主管/经理）', true, add)}
      </div>`,
    ),
    payoutSwitch(node, set),
    captioned(
      '审批人可修改的字段（选填，勾选后该节点审批时可改）',
      manyChips('可修改的字段', asOptions(labels), node.editable ?? [], (editable) =>
        set({ editable, hidden: node.hidden?.filter((label) => !editable.includes(label)) }),
      ),
    ),
  )
}

/** Whether the node's people are only known once a document is filed, so that nobody need be chosen here. */
const isFoundLater = (node: FlowNode) => (node.atype ?? 'member') !== 'member' || decidesItself(node)

function addPeople({ node, set }: Editing, people: Who[]) {
  set({ users: withPeople(node.users, people), standIns: undefined })
  // `set` has already updated this same `node`, so the length includes the people just added. This
  // is a mere warning and the people stay chosen; `saveNode` is what refuses the combination.
  if (node.mode === '单人' && node.users.length > 1)
    void say('当前为「单人」模式，已选多人\n请把选择模式改为「多人会签」或「多人或签」')
}

function nextApproverFields({ stored, node, set }: Editing) {
  // At most one of the extra scopes is appended, namely the one equal to the stored value. It
  // stays on offer even after another is selected on the page.
  const scopes = [...SCOPES, ...CANVAS_SCOPES.filter(([key]) => key === stored.nextScope)]
  return fieldStack(
    chipRow(
      '下一级审批人',
      asOptions(['允许本节点审批人指定下一级审批人']),
      () => set({ pickNext: !node.pickNext }),
      () => !!node.pickNext,
    ),
    selectField('可选范围（指定下一级时的候选人）', scopes, node.nextScope ?? 'all', (nextScope) =>
      set({ nextScope }),
    ),
  )
}

function branchFields(editing: Editing) {
  const { design, node, set } = editing
  // The value is the zero-based position and the label counts from one, so choosing "3." stores
  // target 2. The placeholder turns the branch into null.
  const targets = design.nodes.map(({ name }, at) => [at, `${at + 1}. ${name}`] as const)
  return fieldStack(
    conditions(editing, 'bconds', 'blogic'),
    selectField(
      '跳到节点',
      [[NO_TARGET, '— 选择目标节点 —'], ...targets],
      node.branch?.target ?? NO_TARGET,
      (target) => set({ branch: target === NO_TARGET ? null : { target } }),
    ),
  )
}

/**
 * Serves both the entry conditions and the branch conditions; the two keys say which list and
 * which and/or setting of the node it edits.
 */
function conditions(editing: Editing, key: 'conds' | 'bconds', logic: 'logic' | 'blogic') {
  const { node, set } = editing
  // The new row starts without a field or a value, and `filledConditions` drops it on saving if it
  // stays that way.
  const add = () => set({ [key]: [...node[key], { field: '', op: '>', val: '' }] })
  // Compares by identity, so of two rows with the same content just the tapped one goes.
  const remove = (row: Condition) => set({ [key]: node[key].filter((each) => each !== row) })
  return html`<div class="field">
    <div class="in-line">
      ${selectBox('条件关系', LOGICS, node[logic] ?? 'and', (chosen) => set({ [logic]: chosen }))}
      ${link('+ 添加条件', add)}
    </div>
    ${node[key].map((row) => conditionRow(editing, row, () => remove(row)))}
  </div>`
}

function conditionRow(editing: Editing, row: Condition, remove: () => void) {
  const { type } = editing.design
  // A row is nested inside the node, so it is changed directly and `touch` is called here, as the
  // editor's `set` would do.
  const set = (values: Partial<Condition>) => (Object.assign(row, values), editing.entry.touch())
  const all = fieldsOfTemplate(TEMPLATES, type)
  const fields = all.map(({ l, t }) => [l, `${l}（${t}）`] as const)
  const formField = templateOf(TEMPLATES, type)?.fields.find(({ l }) => l === row.field)
  // Picking another field clears `people` and `depts`, which were chosen for the previous one.
  // Where `valueChoice` has no control to offer, a plain text box takes its place.
  return html`<div class="condition-row">
    ${selectBox('条件字段', [['', '— 选择单据字段 —'], ...fields], row.field, (field) =>
      set({ field, people: undefined, depts: undefined }),
    )}
    ${selectBox('比较', asOptions(OPERATORS.slice(0, 6)), row.op, (op) => set({ op }))}
    ${valueChoice(row, formField, set) ?? textBox('值', String(row.val), (val) => set({ val }), { hint: '值' })}
    <button class="icon" aria-label="删除条件" @click=${remove}>×</button>
  </div>`
}

/**
 * The checks return before anything reaches the draft. An empty list of people is accepted if the
 * stored node finds its handler later.
 */
async function saveNode({ design, at, stored, node, entry }: Editing) {
  const { mode, users } = node
  if (!node.name.trim()) return say('请填写节点名称')
  if (!users.length && !isFoundLater(stored)) return say('请至少选择 1 名人员')
  if (mode === '单人' && users.length > 1)
    return say('单人模式只能选 1 人\n多人请选择「多人会签」或「多人或签」')
  // Filtered ahead of the node because the branch depends on it: with no complete condition left,
  // the branch is dropped.
  const bconds = filledConditions(node.bconds)
  // Naming people clears `atype`, which `isFoundLater` then reads as 'member', so the chosen
  // people replace the former way of finding an approver.
  const edited: FlowNode = {
    ...node,
    name: node.name.trim(),
    atype: users.length ? undefined : node.atype,
    conds: filledConditions(node.conds),
    bconds,
    branch: bconds.length ? node.branch : null,
  }
  keepNode(design, at, edited)
  // The half-written copy is ended once the draft holds the node, and before the page is left.
  endCopy(entry)
  await say(
    `节点已保存\n${edited.name} ｜ ${edited.kind} ｜ ${mode} ｜ ${approverText(edited)}${AFTER_SAVING}`,
  )
  formSaved()
  return show('vFlowDesign', design.type)
}

/** Rows without a field or a value are left out. */
function filledConditions(rows: readonly Condition[]) {
  // Compares the value with the empty string, so a numeric 0 counts as filled in. Values become
  // text first because `typedValue` is given the same form whether they were typed now or stored
  // earlier.
  return rows
    .filter(({ field, val }) => field && val !== '')
    .map((row) => ({ ...row, val: typedValue(String(row.val)) }))
}
