/** The classic designer: one flow as a list of nodes. Every edit goes into a draft, which "保存流程" stores. */
import type { FlowNode } from '../../../../api/approval/model'
import { namesOf, stopsAt } from '../../../../api/approval/flows'
import type { Who } from '../../../../api/org/who'
import { templateOf } from '../../../../api/approval/templates'
import {
  html,
  actionBar,
  button,
  buttons,
  link,
  links,
  moveButtons,
  callout,
  card,
  empty,
  fold,
  note,
  notes,
  sideBySide,
} from '../../../kit/page'
import { ask, say } from '../../../kit/dialogs'
import { tag } from '../../../kit/records'
import { loadDepts } from '../../../org/departments/departments'
import { logAudit } from '../../../shell/session/audit'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, redraw, show } from '../../../shell/routing/routing'
import { captioned, confirmSheet } from '../controls'
import { openDesign, saveDesign, TO_GALLERY } from '../designing'
import { addressBookLink, peopleChips, peopleField, stillActive, withPeople } from '../people'
import { claimNotice } from '../form-notices'
import { FLOWS, TEMPLATES } from '../records'
import {
  approverText,
  conditionsToday,
  conditionText,
  joinedText,
  laneText,
  namesToday,
  onlyEnters,
  standInText,
} from '../texts'
import { copyFlowPicker } from './copy'
import { departmentChips } from './department-picks'
import {
  AFTER_SAVING,
  designOf,
  dropDraft,
  flowBody,
  type FlowDesign,
  hasDraft,
  isBehind,
  keepDraft,
  keepNode,
} from './draft'
import { KINDS, MODES, nodeTags } from './node-tags'
import { field, form, section, fieldStack } from '../../../kit/form'

/**
 * Draws a flow as an editable page and writes the edits into one shared draft object.
 * `vFlowDesign` builds an `Editor` and hands it to the functions that draw the sections, so they
 * work on the same design, the same chosen people and the same two forms. People picked on the
 * page wait in `chosen` until a save button copies them into the design. Code that alters the
 * design directly must call `changed` afterwards, which keeps the draft on the device. The server
 * gets the flow when `saveFlowNodes` posts it, and a successful reply drops the draft.
 */
interface Editor {
  design: FlowDesign
  /** Who is chosen, until a button takes them into the draft. */
  chosen: Pick<FlowDesign, 'readers' | 'ccs'>
  /**
   * Takes a partial value, so a section can replace the readers and leave the copy recipients as
   * they are, or the reverse.
   */
  choose(people: Partial<Editor['chosen']>): void
  node: ReturnType<typeof newNode>
  limit: ReturnType<typeof limitForm>
  changed(): void
}

/**
 * The editor is made outside the page callback, so running the callback again keeps the chosen
 * people and what was typed into the forms. A type with neither a draft nor a saved flow gets an
 * empty page instead.
 */
export async function vFlowDesign(type: string) {
  void loadDepts()
  if (!(await openDesign())) return
  const design = designOf(type)
  if (!design) return drawPage({ back: TO_GALLERY }, empty('该单据类型暂无审批流程配置'))
  const editor: Editor = {
    design,
    chosen: { readers: design.readers, ccs: design.ccs },
    // Writes into the existing `chosen` object instead of replacing it. The sections have taken
    // that object out of the editor, and their handlers would go on reading the old lists if it
    // were swapped.
    choose: (people) => Object.assign(editor.chosen, people),
    node: newNode(design),
    limit: limitForm(design),
    // Until the first call the design may be a mere copy of the saved flow. `keepDraft` registers
    // this same object under its type, and from then on `hasDraft` is true.
    changed: () => keepDraft(design),
  }
  // This is the design's own array, held across runs of the callback. Edits therefore change it in
  // place, with `splice` or by index; assigning a new array to `design.nodes` would leave this
  // page showing the old one.
  const { nodes } = design
  drawPage(() => [
    { back: TO_GALLERY, title: html`${type} · 流程设计`, sub: `${nodes.length} 个审批节点` },
    draftNotice(design),
    linkedTemplate(type),
    claimNotice(type),
    readersAndCopies(editor),
    card(
      '审批节点（按顺序流转）',
      nodes.length
        ? fieldStack(nodes.map((node, at) => nodeCard(editor, node, at)))
        : empty('暂无节点，请添加'),
      FLOWS.by('type').has(type) &&
        links(
          link('流程图', () => show('vFlowChartByType', type)),
          link('统计', () => show('vFlowStats', type)),
          link('复制', () => copyFlowPicker(design)),
        ),
    ),
    newNodeCard(editor),
    timeLimit(editor),
    html`<div class="two">
      ${recipients(editor, 'readers', '📖 传阅人（需阅读确认，不参与审批）', '传阅人')}
      ${recipients(editor, 'ccs', '📨 抄送人（仅知会，无需确认）', '抄送人')}
    </div>`,
    notes(
      html`<b>单人</b>：指定 1 人审批`,
      html`<b>多人会签</b>：所有审批人都同意才通过`,
      html`<b>多人或签</b>：任一人同意即通过`,
      html`<b>传阅</b>：审批完成后抄送，不参与审批流转`,
      html`<b>条件</b>：如“请假天数 > 3”才需要本节点审批`,
      html`<b>排序</b>：点 ↑ ↓ 调整节点顺序，或直接拖动卡片`,
    ),
    actionBar(button('保存流程', () => saveFlowNodes(editor), 'main')),
  ])
}

/**
 * Posts what `flowBody` makes of the draft: the changes against `opened`, or the whole design for
 * a new flow. A refused reply leaves the draft in place, so the user can try again.
 */
function saveFlowNodes(editor: Editor) {
  const { type, nodes } = editor.design
  // The draft goes as soon as it is stored, also when the user has left the screen by then.
  const request = apiPost('/approval/flow/save', flowBody(editor.design)).then(
    (reply) => (reply.ok && dropDraft(type), reply),
  )
  // `request` settles after the draft has been dropped, and the comma expression above still
  // passes the reply on, so `saveDesign` sees the server's answer.
  return saveDesign(
    request,
    `流程已保存\n${type} ｜ ${nodes.length} 个节点`,
    (ok) => ok && show('vFlowConfig'),
  )
}

/**
 * The test for a flow changed by others comes first, because such a draft usually counts as
 * unsaved too and the red notice matters more. Both notices share `discard`, which drops the draft
 * and redraws after the user agrees.
 */
function draftNotice(design: FlowDesign) {
  const { type } = design
  const discard = async () => (await ask('放弃未保存的修改？', '放弃')) && (dropDraft(type), redraw())
  if (isBehind(design))
    return callout(['此流程已被其他人修改，下面是修改前的内容 ', link('载入最新流程', discard)], 'red')
  return (
    hasDraft(type) && callout(['有未保存的修改，点「保存流程」后生效 ', link('放弃修改', discard)], 'amber')
  )
}

/**
 * A type without a template gets a made-up name and no fields, so the card can still be drawn. Up
 * to four labels are listed: with six fields the note counts 6, names the first four and ends with
 * an ellipsis.
 */
function linkedTemplate(type: string) {
  const { name, fields } = templateOf(TEMPLATES, type) ?? { name: `${type}单据`, fields: [] }
  const labels = fields.slice(0, 4).map(({ l }) => l)
  return card(
    html`关联单据模板：${name}`,
    note(`${fields.length} 个字段 · ${labels.join('、')}${fields.length > 4 ? '…' : ''}`),
    button('查看字段', () => show('vFTpl'), 'small'),
  )
}

/**
 * Edits readers and copy recipients together. Chips and department picks change `chosen`; the
 * button then writes both lists into the draft.
 */
function readersAndCopies({ design, chosen, choose, changed }: Editor) {
  const chips = (key: 'readers' | 'ccs', caption: string) =>
    captioned(
      `${caption}${design[key].length ? '' : '暂无'}`,
      peopleChips(caption, chosen[key], (people) => choose({ [key]: people })),
    )
  const picks = (key: 'readers' | 'ccs', target: string) => {
    // Merges the tapped department's people into those already chosen. A remark arrives when a
    // member stands in for a missing head, and is shown so that the user knows who was added.
    const add = (people: Who[], remark?: string) => {
      choose({ [key]: withPeople(chosen[key], people) })
      return remark && say(remark)
    }
    return [
      departmentChips(`按部门整批加入 → ${target}`, false, add),
      departmentChips(`按部门主管 → ${target}`, true, add),
    ]
  }
  // Filters both lists through `stillActive` at the moment of saving, then builds the audit entry
  // and the alert from the filtered lists, so they name exactly who went into the draft.
  function saveFlowReaders() {
    design.readers = stillActive(chosen.readers)
    design.ccs = stillActive(chosen.ccs)
    changed()
    const [readers, ccs] = [design.readers, design.ccs].map((people) => namesOf(people) || '无')
    logAudit('修改传阅抄送', `${design.type} · 传阅 ${readers} · 抄送 ${ccs}`)
    return say(`已保存\n传阅：${readers}\n抄送：${ccs}${AFTER_SAVING}`)
  }
  // The steps come first to whoever designs a flow, and this stands above them.
  return fold(
    '传阅与抄送（全流程级，不阻塞流转）',
    fieldStack(
      chips('readers', '传阅人（审批完成后需确认已阅）：'),
      chips('ccs', '抄送人（仅知会，无需处理）：'),
      html`<div class="panel form one-line-chips">${picks('readers', '传阅')}${picks('ccs', '抄送')}</div>`,
      button('保存传阅与抄送', saveFlowReaders),
    ),
  )
}

/**
 * Edits one of the two lists. It shares `chosen` with `readersAndCopies`, so a person picked in
 * one place is also chosen in the other, but its button writes just the list under `key`.
 */
function recipients(
  { design, chosen, choose, changed }: Editor,
  key: 'readers' | 'ccs',
  title: string,
  what: string,
) {
  function save() {
    design[key] = stillActive(chosen[key])
    changed()
    const names = namesOf(design[key]) || '无'
    logAudit(`修改${what}`, `${design.type} · ${names}`)
    return say(`${what}已保存\n${design.type} ｜ ${names}${AFTER_SAVING}`)
  }
  return section(
    title,
    peopleField(what, chosen[key], (people) => choose({ [key]: people })),
    note(`已选：${namesToday(design[key]) || '未设置'}`),
    button(`保存${what}`, save),
  )
}

/** The position of the card that is being dragged. */
let dragged: number | undefined

/**
 * `at` is the card's zero-based position when it was drawn, and the handlers below use it as an
 * index into the shared array. The page shows `at + 1`, and likewise a stored branch target of 2
 * reads as node 3.
 */
function nodeCard({ design, changed }: Editor, node: FlowNode, at: number) {
  const { type, nodes } = design
  const { name, branch, bconds, blogic } = node
  // `currentTarget` is the card that carries the listener, whereas `target` could be a child
  // element under the pointer.
  const mark = (event: Event, look: string, on: boolean) =>
    (event.currentTarget as HTMLElement).classList.toggle(look, on)
  function dropNode(event: DragEvent) {
    event.preventDefault()
    mark(event, 'over', false)
    // Undefined means that something other than a node card was dropped here. The comparison is
    // explicit because 0 is a valid position.
    if (dragged === undefined || dragged === at) return
    // The inner `splice` runs first and takes the node out, then the outer one puts it in at `at`.
    // With A B C D, dragging A (0) onto C (2) gives B C A D, while dragging D (3) onto B (1) gives
    // A D B C: a node moved down lands after the target, one moved up lands before it.
    nodes.splice(at, 0, ...nodes.splice(dragged, 1))
    changed()
  }
  async function delNode() {
    const lines = ['删除后该节点审批人不再参与流转', '已提交单据的审批记录保留']
    if (!(await confirmSheet(`确定删除节点「${name}」？`, lines))) return
    nodes.splice(at, 1)
    changed()
    await say(`已删除节点：${name}${AFTER_SAVING}`)
  }
  // The browser fires `drop` on the card only because `dragover` is cancelled. `dragend` also
  // comes when a drag is abandoned, so `dragged` is cleared there and not in `dropNode`.
  return html`<div
    class="panel node-card"
    draggable="true"
    @dragstart=${(event: DragEvent) => ((dragged = at), event.dataTransfer?.setData('text/plain', name), mark(event, 'dragged', true))}
    @dragover=${(event: DragEvent) => (event.preventDefault(), mark(event, 'over', true))}
    @dragleave=${(event: DragEvent) => mark(event, 'over', false)}
    @drop=${dropNode}
    @dragend=${(event: DragEvent) => ((dragged = undefined), mark(event, 'dragged', false))}
  >
    <div class="panel-head">
      <b>${at + 1}. ${name} <small>⠿ 可拖动</small></b>
      ${moveButtons(nodes, at, name, changed)} ${link('编辑', () => show('vNodeEdit', type, at))}
      ${link('删除', delNode)}
    </div>
    <p>
      ${nodeTags(node)} ${laneText(node) && tag(laneText(node), 'green')}
      ${stopsAt(node) ? '审批人' : '接收人'}：${approverText(node)}
    </p>
    ${note(entryText(node))} ${standInText(node) && note(standInText(node))}
    ${branch && note(`🔀 分支${joinedText(bconds, blogic)} → 跳到 第 ${branch.target + 1} 个节点`)}
  </div>`
}

/**
 * A missing and an empty condition list both count as unconditional. The short wording is for
 * nodes that `onlyEnters` accepts; other conditional nodes need the fuller `conditionText`.
 */
function entryText(node: FlowNode) {
  const { conds, logic, kind } = node
  if (!conds?.length) return kind === '传阅' ? '审批完成后抄送，需确认已阅' : '无条件（始终流转）'
  return onlyEnters(node)
    ? `⚡ 条件：${conditionsToday(conds, logic)} 时才进入本节点`
    : `⚡ ${conditionText(node)}`
}

/**
 * Counts the nodes now in the draft, so with two nodes the suggestion is level 3.
 */
const nextName = ({ nodes }: FlowDesign) => `第 ${nodes.length + 1} 级审批`

/**
 * Makes the form for one node to be added. The people check reads `entry.draft.mode` when it runs,
 * by which time `entry` exists, so it follows the mode currently selected.
 */
const newNode = (design: FlowDesign) => {
  const entry = form({
    name: field.text('节点名称', { value: nextName(design) }),
    kind: field.select('节点类型', KINDS, { value: '审批', required: true }),
    mode: field.select('选择模式', MODES, { value: '单人', required: true }),
    users: field.custom<Who[]>(
      '审批人（可多选）',
      [],
      (users, change) => [
        peopleChips('审批人（可多选）', users, change),
        buttons(addressBookLink(users, change)),
      ],
      {
        required: '请至少选择 1 名审批人',
        // The written return type is needed: `check` refers to `entry`, whose own type is being
        // inferred from this call. Two people under 单人 give the message; under another mode the
        // result is false.
        check: (users): string | false =>
          entry.draft.mode === '单人' &&
          users.length > 1 &&
          '单人审批只能选 1 人\n多人请选择「多人会签」或「多人或签」',
      },
    ),
    field: field.text('条件字段', { hint: '如 请假天数' }),
    op: field.select('比较', ['>', '<', '='], { value: '>', required: true }),
    val: field.number('阈值', { hint: '如 3' }),
  })
  return entry
}

function newNodeCard({ design, node, chosen, choose }: Editor) {
  const add = () =>
    node.submit(({ name: typed, kind, mode, users, field, op, val }) => {
      // The name is worked out again here because nodes may have been added or deleted since the
      // form was filled with its suggestion.
      const name = typed || nextName(design)
      // A condition needs both a field and a threshold, otherwise the node is unconditional.
      // Comparing with undefined lets a threshold of 0 count.
      const conds = field && val !== undefined ? [{ field, op, val }] : undefined
      // An index equal to the length appends the node and makes `keepNode` log it as new.
      // `keepNode` also stores the draft, so `changed` is not called here.
      keepNode(design, design.nodes.length, { name, kind, mode, users, conds })
      // The form's initial name dates from when the page was opened, so the next level is set
      // after the reset. If it opened with two nodes, the suggestion moves from level 3 to level
      // 4.
      node.reset()
      node.set({ name: nextName(design) })
      // `keepNode` has added these people to the draft's lists but not to `chosen`. Without this
      // step, a later save of readers or copy recipients would overwrite the draft's list and lose
      // them.
      choose({
        readers: withPeople(chosen.readers, kind === '传阅' ? users : []),
        ccs: withPeople(chosen.ccs, kind === '抄送' ? users : []),
      })
      return say(`已添加节点：${name}\n${kind} ｜ ${mode} ｜ ${namesOf(users)}${AFTER_SAVING}`)
    })
  return section(
    '添加审批节点',
    node.fields('name'),
    sideBySide(node.fields('kind', 'mode')),
    node.fields('users'),
    note('条件（选填，填写后满足条件才进入本节点）'),
    sideBySide(node.fields('field', 'op', 'val')),
    button('+ 添加节点', add),
  )
}

const limitForm = ({ limit }: FlowDesign) =>
  form({
    limit: field.number('节点审批时限（小时）', {
      value: limit,
      required: '请输入大于 0 的时限',
      // Zero and negative hours give the message, while a fraction such as 0.5 passes.
      check: (hours) => hours <= 0 && '请输入大于 0 的时限',
    }),
  })

/**
 * `limit` in the editor is the form, renamed `entry` here to keep it apart from the number that it
 * yields and that goes into the design.
 */
function timeLimit({ design, limit: entry, changed }: Editor) {
  const save = () =>
    entry.submit(({ limit }) => {
      design.limit = limit
      changed()
      logAudit('修改审批时限', `${design.type} · ${limit}h`)
      return say(`审批时限已保存\n${design.type} ｜ ${limit} 小时${AFTER_SAVING}`)
    })
  return section(
    '⏱ 审批时限',
    entry.fields(),
    note('超过时限未处理，单据在待办与看板中标红，可一键催办'),
    button('保存时限', save),
  )
}
