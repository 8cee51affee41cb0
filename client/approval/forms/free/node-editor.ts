/** The panel in which one node of the canvas is set up. It works on a copy, which "保存" puts into the draft. */
import { typedValue } from '../../../../api/approval/conditions'
import type { ApproverType, FlowNode, NodeKind, Condition, Operator } from '../../../../api/approval/model'
import { KIND_LABELS } from '../../../../api/approval/flows'
import type { Who } from '../../../../api/org/who'
import { APPROVER_TYPES, decidesItself } from '../../../../api/approval/forms/rules'
import { html, actionBar, button, callout, note, toast } from '../../../kit/page'
import { asOptions, tabs } from '../../../kit/choices'
import { layer, say } from '../../../kit/dialogs'
import { $ } from '../../../kit/dom'
import { table } from '../../../kit/table'
import {
  captioned,
  chosenChips,
  manyChips,
  numberBox,
  oneChip,
  type Options,
  optionsOf,
  radios,
  selectBox,
  selectField,
  switchRow,
  textField,
  LOGICS,
  textBox,
} from '../controls'
import { activePosts, named, peopleSheet } from '../people'
import { asPaying, payoutSwitch } from '../form-notices'
import { change, editableLabels, FREE_DOC } from './draft'
import { ofKind } from './flow-edits'
import { valueChoice } from '../condition-values'
import { fieldStack } from '../../../kit/form'

/**
 * Opens a layer in which one node of FREE_DOC is edited as a copy, spread over three tabs. The
 * controls hand their new values to `set`, which merges them into the copy, and the tab functions
 * read the copy with defaults for what a node leaves out. Condition rows are the exception: they
 * are changed in place, which is harmless because they belong to the copy too. On saving, the copy
 * is checked, its condition values are converted, and it replaces the node at the same index,
 * while the time limit goes to the document. Cancelling drops the copy.
 */
const KIND_CHIPS = (
  [
    ['审批', '👤', '同意 / 拒绝'],
    ['抄送', '📢', '只读知会'],
    ['处理', '📝', '填写办理'],
  ] as const
).map(([kind, icon, text]) => [kind, html`${icon} ${KIND_LABELS[kind]} <small>${text}</small>`] as const)
const APPROVER_COLUMNS: Record<string, ApproverType[]> = {
  常用审批人: ['member', 'self', 'pick', 'role'],
  主管: ['deptHead', 'deptHead2', 'multiHead'],
  其他: ['formDept', 'formPerson', 'connector'],
}
const APPROVE_TYPES = optionsOf({ manual: '人工审批', autoPass: '自动通过', autoReject: '自动拒绝' })
const MODES: Options<FlowNode['mode']> = optionsOf({
  依次审批: '依次审批（按顺序同意或拒绝）',
  多人会签: '会签（所有审批人都同意才可通过）',
  多人或签: '或签（一人同意或拒绝即可）',
})
const SCOPES = { all: '全公司成员', dept: '仅本部门成员', sub: '本部门及下级部门', list: '仅指定人员' }
/**
 * Not offered for a new choice: `advancedTab` lists one of these only while the node already has
 * it.
 */
const CLASSIC_SCOPES = { role_admin: '仅管理层（总经理/主管）', role_manager: '仅中层及以上' }
const FIELD_RIGHTS = optionsOf({ edit: '可编辑', view: '只读', hide: '隐藏' })

const OPERATIONS = {
  view: '查看表单内容',
  fill: '填写 / 提交表单',
  edit: '编辑表单字段',
  agree: '同意 / 拒绝',
  transfer: '转交他人处理',
  addSign: '加签（添加其他审批人）',
  returnBack: '退回发起人',
  comment: '评论 / 留言',
  progress: '查看审批进度',
  recall: '撤回申请',
}
type Operation = keyof typeof OPERATIONS
const ONLY_INFORMED = { may: ['view', 'comment', 'progress'], never: ['edit', 'agree'] } as const
/**
 * Operations under `may` get a switch, those under `never` are drawn switched off and locked. One
 * that is in neither list isn't shown for that kind, as `transfer` for 抄送.
 */
const NODE_PERMS: Record<NodeKind, Record<'may' | 'never', readonly Operation[]>> = {
  审批: { may: ['view', 'edit', 'agree', 'transfer', 'addSign', 'returnBack', 'comment'], never: ['recall'] },
  处理: { may: ['view', 'fill', 'edit', 'transfer', 'comment'], never: ['agree'] },
  抄送: ONLY_INFORMED,
  传阅: ONLY_INFORMED,
}

const TABS = { approver: '设置审批人', form: '表单操作权限', adv: '高级设置' }

type Change = (values: Partial<FlowNode>) => void

/**
 * `at` must be the index of an existing node, and saving writes to the same index, so the order of
 * the nodes must not change while the layer is open. `tab` is the tab to start with and afterwards
 * holds the current one, as the tab bar assigns to it.
 */
export function openNodeEditor(at: number, tab: keyof typeof TABS = 'approver') {
  // The engine knows one time limit for the whole flow, so every node shows and sets that one.
  const node: FlowNode = { ...asPaying(structuredClone(FREE_DOC.nodes[at]!)), limit: FREE_DOC.limit }
  // MODES has no entry for 单人, so without this none of the radio buttons would be selected. Both
  // modes carry the same label elsewhere.
  if (node.mode === '单人') node.mode = '依次审批'
  // A key given as undefined overwrites too, which is how callers clear a value, such as
  // `standIns` or `conds`.
  const set: Change = (values) => Object.assign(node, values)

  function neSave() {
    // Takes the limit out of the node again, since it was borrowed from the document and is stored
    // there.
    const { limit, ...edited } = node
    const name = node.name.trim()
    if (!name) return say('请填写节点名称')
    // A node without `atype` counts as 'member', the same default that `approverTab` shows. Such a
    // node needs at least one user unless it decides by itself; for the other approver types an
    // empty `users` is accepted.
    if ((node.atype ?? 'member') === 'member' && !node.users.length && !decidesItself(node))
      return say('请至少选择 1 名审批人')
    // Refuses a limit of 0 as well as a missing one.
    if (!limit) return say('请输入大于 0 的时限')
    // "007" stays a text where texts are compared.
    const conds = node.conds?.map((row) =>
      ['包含', '属于', '不属于'].includes(row.op) ? row : { ...row, val: typedValue(String(row.val)) },
    )
    box.close()
    // Node and limit are written within one `change`, so the draft isn't reported as changed with
    // just one of them in place.
    change(() => {
      FREE_DOC.nodes[at] = { ...edited, name, conds }
      FREE_DOC.limit = limit
    })
    return toast(`✅ 已保存：${name}`)
  }

  // `neSave` above uses `box` to close the layer. That works because it runs on a click, when the
  // layer has been created and the constant has its value.
  const box = layer(
    (self) => [
      html`<div class="sheet-head">
        <h2>${node.name.trim() || KIND_LABELS[node.kind]}</h2>
        <button class="icon" aria-label="关闭" @click=${self.close}>×</button>
      </div>`,
      html`<div class="form editor-body">
        ${textField('节点名称', node.name, (name) => set({ name }), { hint: '如 部门经理审批' })}
        ${captioned('节点类型（这个节点由谁处理）', kindChips(node, set))}
        ${captioned(
          '审批类型',
          html`<div class="in-line">
            ${radios('approveType', APPROVE_TYPES, node.approveType ?? 'manual', (approveType) => set({ approveType }))}
          </div>`,
        )}
        ${tabs(optionsOf(TABS), tab, (key) => (tab = key))}
        ${{ approver: approverTab, form: rightsTab, adv: advancedTab }[tab](node, set)}
      </div>`,
      actionBar(button('取消', self.close), button('保存', neSave, 'main')),
    ],
    { id: 'nodeEditor', firm: true },
  )
  // The conditions are the last section of the advanced tab, so a caller that opens the editor
  // there has them brought into view. `tab` still has the value passed in.
  if (tab === 'adv') $('#nodeEditor .conditions')?.scrollIntoView({ block: 'center' })
}

function kindChips(node: FlowNode, set: Change) {
  // A change to 抄送 keeps the node's other values and drops its conditions. For the other kinds
  // `ofKind` works out the values, given the labels that may be editable.
  const neSetKind = (kind: NodeKind) =>
    set(kind === '抄送' ? { kind, conds: undefined } : ofKind(node, kind, editableLabels()))
  return oneChip('节点类型', KIND_CHIPS, node.kind, neSetKind)
}

function approverTab({ atype = 'member', users, posts = [], mode }: FlowNode, set: Change) {
  const column = ([title, types]: [string, ApproverType[]]) =>
    html`<div>
      ${note(title)}
      ${radios(
        'atype',
        types.map((type) => [type, APPROVER_TYPES[type]] as const),
        atype,
        (atype) => set({ atype }),
      )}
    </div>`
  // Extra controls by approver type; a type without an entry, such as 'self' or 'deptHead', adds
  // nothing below the choice. Picking other members also clears `standIns`, which would otherwise
  // remain from the former choice. The posts on offer are the active ones joined with those
  // already chosen, so a chosen post that is no longer active can still be seen and deselected.
  const further: Partial<Record<ApproverType, unknown>> = {
    member: captioned(
      `已选审批人（${users.length}）`,
      peopleChoice('+ 从通讯录选择', '选择审批人', users, (users) => set({ users, standIns: undefined })),
    ),
    pick: captioned('自选设置', note('发起人提交时，从全公司选择一个或多个审批人（不能选自己）')),
    role: captioned('角色（担任这些职务的在职成员）', [
      manyChips('角色', asOptions([...new Set([...activePosts(), ...posts])]), posts, (posts) =>
        set({ posts }),
      ),
      !activePosts().length && note('还没有员工填写职务，请先到员工档案里设置'),
    ]),
    formPerson: note('由表单里第一个「人员」字段填写的人审批，发起人也可以填自己'),
    connector: callout('本系统没有连接器，这个节点由主管理员代审', 'amber'),
  }
  return fieldStack(
    captioned(
      '请选择该节点的审批人',
      html`<div class="approver-types">${Object.entries(APPROVER_COLUMNS).map(column)}</div>`,
    ),
    further[atype],
    captioned(
      '多人审批时采用的审批方式',
      html`<div>${radios('mode', MODES, mode, (mode) => set({ mode }))}</div>`,
    ),
  )
}

/**
 * Both ways of changing the choice hand `changed` the whole new list and leave `chosen` itself
 * untouched.
 */
function peopleChoice(add: string, title: string, chosen: Who[], changed: (people: Who[]) => void) {
  return [
    chosenChips(named(chosen), '未选择', (gone) => changed(chosen.filter((who) => who !== gone))),
    button(add, () => peopleSheet(title, { chosen, changed }), 'small'),
  ]
}

function rightsTab({ kind, editable = [], hidden = [], perms }: FlowNode, set: Change) {
  const fieldRight = (label: string) => {
    // Takes the label out first and appends it if wanted, so it can't be in a list twice. Setting
    // 金额 from editable to hidden turns editable [金额] and hidden [] into [] and [金额]; setting it to
    // read-only leaves it in neither.
    const marked = (labels: string[], isOn: boolean) => [
      ...labels.filter((each) => each !== label),
      ...(isOn ? [label] : []),
    ]
    // A label in both lists counts as hidden, and one in neither as read-only.
    const now = hidden.includes(label) ? 'hide' : editable.includes(label) ? 'edit' : 'view'
    return selectBox(`${label}的权限`, FIELD_RIGHTS, now, (right) =>
      set({ editable: marked(editable, right === 'edit'), hidden: marked(hidden, right === 'hide') }),
    )
  }
  // An operation without an entry in `perms` counts as allowed, so a switch stands at on until
  // somebody turns it off.
  const { may, never } = NODE_PERMS[kind]
  return fieldStack(
    captioned(
      '字段操作权限',
      table(
        FREE_DOC.fields,
        [
          ['字段', ({ l }) => l],
          ['权限', ({ l }) => fieldRight(l)],
        ],
        { none: '先到表单设计添加控件' },
      ),
    ),
    captioned('操作权限', [
      html`<div>
        ${may.map((key) => switchRow(OPERATIONS[key], perms?.[key] ?? true, (on) => set({ perms: { ...perms, [key]: on } })))}
        ${never.map((key) => switchRow(OPERATIONS[key], false, () => {}, true))}
      </div>`,
      note('关闭「查看」「填写」「编辑」「转交」「加签」后本节点不能再用；其余几项不影响单据'),
    ]),
  )
}

function advancedTab(node: FlowNode, set: Change) {
  const {
    kind,
    limit = 0,
    pickNext = false,
    nextScope = 'all',
    nextUsers = [],
    emptyAction = 'admin',
    lanes,
  } = node
  // 传阅 can't be newly chosen here. A node that has this kind keeps it in the list, or the select
  // box would have no entry for its present value.
  const kinds = optionsOf({ ...KIND_LABELS, 处理: '处理人（经办人）' }).filter(
    ([key]) => key !== '传阅' || key === kind,
  )
  // The four usual scopes, plus a classic one if the node has it: with `role_admin` the list has
  // five entries, with `dept` four.
  const scopes = optionsOf({ ...SCOPES, ...CLASSIC_SCOPES }).filter(
    ([key]) => key in SCOPES || key === nextScope,
  )
  // The last lane is the column the node stands in. Inside a column the switch is locked and shows
  // the column's setting, falling back to the node's own if the column has none.
  const inColumn = lanes?.at(-1)
  return fieldStack(
    note('节点名称在上方顶部修改'),
    html`<div class="side-by-side">
      ${selectField('节点类型', kinds, kind, (kind) => set(ofKind(node, kind, editableLabels())))}
      ${captioned(
        '审批时限（整个流程共用）',
        html`<div class="in-line">
          ${numberBox('审批时限', limit, (limit) => set({ limit }))}<span>小时</span>
        </div>`,
      )}
    </div>`,
    payoutSwitch(node, set),
    captioned('可指定下一级审批人', [
      switchRow(pickNext ? '已开启' : '已关闭', pickNext, (pickNext) => set({ pickNext })),
      note(
        '开启后，本节点审批人同意时，可指定下一个节点由谁审批（如总经理指定部门经理，部门经理再指定下一人）',
      ),
    ]),
    pickNext && selectField('可选范围', scopes, nextScope, (nextScope) => set({ nextScope })),
    pickNext &&
      nextScope === 'list' &&
      peopleChoice('+ 选择可指定的人员', '选择可指定的人员', nextUsers, (nextUsers) => set({ nextUsers })),
    selectField(
      '审批人为空时',
      optionsOf({ auto: '自动通过', admin: '转交管理员' }),
      emptyAction,
      (emptyAction) => set({ emptyAction }),
    ),
    switchRow(
      '平级并行',
      inColumn?.parallel ?? node.parallel ?? false,
      (parallel) => set({ parallel }),
      !!inColumn,
    ),
    conditionSection(node, set),
  )
}

/** The section of the node editor in which a node, or the column that it heads, gets its condition. */
const OPERATORS: Options<Operator> = [
  ...asOptions(['=', '≠', '>', '<'] as const),
  ['>=', '≥'],
  ['<=', '≤'],
  ...asOptions(['包含', '属于', '不属于'] as const),
]
const ACTIONS = optionsOf({ enter: '进入本节点审批', approve: '直接通过', reject: '直接驳回' })
const ELSE_ACTIONS = optionsOf({ skip: '跳过本节点', reject: '直接驳回' })

/**
 * A node without these settings is shown with its defaults: all conditions must hold, then the
 * node is entered, otherwise it is skipped.
 */
function conditionSection(node: FlowNode, set: (values: Partial<FlowNode>) => void) {
  const { conds = [], logic = 'and', action = 'enter', elseAction = 'skip' } = node
  // The three starter attributes come first and exist for any form; the rest are the labels of the
  // form's fields, as they stand at this drawing.
  const fields = ['发起人', '发起人部门', '发起人职务', ...FREE_DOC.fields.map(({ l }) => l)]
  // Choosing another field empties the value, people and departments, because they were picked for
  // the former field; the operator stays. The joining word is left out before the first row.
  const conditionRow = (row: Condition, at: number) => {
    // Changes the row in place instead of calling `set`, as the row is part of the node's copy and
    // not of the draft.
    const put = (values: Partial<Condition>) => Object.assign(row, values)
    return html`${!!at && html`<span class="joiner">${logic === 'or' ? '或' : '且'}</span>`}
      <div class="condition-row">
        ${selectBox('条件字段', asOptions(fields), row.field, (field) => put({ field, val: '', people: undefined, depts: undefined }))}
        ${selectBox('比较', OPERATORS, row.op, (op) => put({ op }))} ${valueEditor(row, put)}
        <button class="icon" aria-label="删除条件" @click=${() => set({ conds: conds.toSpliced(at, 1) })}>
          ✕
        </button>
      </div>`
  }
  return html`<div class="panel form conditions">
    ${selectField('条件分支（满足才进入本节点）', LOGICS, logic, (logic) => set({ logic }))}
    <div class="field">
      ${conds.length ? conds.map(conditionRow) : note('暂无条件（不设条件则该节点必走）')}
    </div>
    ${button('+ 添加条件', () => set({ conds: [...conds, { field: '发起人', op: '=', val: '' }] }), 'small')}
    <div class="side-by-side">
      ${selectField('满足时', ACTIONS, action, (action) => set({ action }))}
      ${selectField('不满足时', ELSE_ACTIONS, elseAction, (elseAction) => set({ elseAction }))}
    </div>
  </div>`
}

/**
 * Uses the control that `valueChoice` offers for the field and falls back to a plain text box when
 * it offers none. The form field is undefined for a starter attribute, unless a field has that
 * same label.
 */
function valueEditor(row: Condition, put: (values: Partial<Condition>) => void) {
  const formField = FREE_DOC.fields.find(({ l }) => l === row.field)
  const hint = row.field === '发起人职务' ? '如 总经理' : '值'
  return valueChoice(row, formField, put) ?? textBox('值', String(row.val), (val) => put({ val }), { hint })
}
