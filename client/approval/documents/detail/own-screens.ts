/** The two screens of a leave, overtime, transfer or quote. Each such row has a document of its number, which decides it. */
import { evalConds } from '../../../../api/approval/conditions'
import {
  type ApprovalDocument,
  type DocumentNode,
  isMyTurn,
  hasOwnScreen,
  nodeStatus,
  OWN_SCREENS,
  type KindWithScreen,
  stateOf,
} from '../../../../api/approval/documents/record'
import { namesOf, stopsAt } from '../../../../api/approval/flows'
import { BUILT_IN } from '../../../../api/approval/templates'
import {
  html,
  actionBar,
  decision,
  link,
  callout,
  card,
  panel,
  facts,
  stack,
  minuteOf,
  note,
} from '../../../kit/page'
import { say } from '../../../kit/dialogs'
import { tag, timeline } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { ready, saved } from '../../../shell/requests/service'
import { APPROVAL_PERM, isFlowAdmin } from '../../forms/records'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, here, redraw, show } from '../../../shell/routing/routing'
import { statusColour, statusTag } from '../centre/items'
import { changeNotes, loadDocument, me, openNodes, outcome, toWaiting } from './document'
import { takeOverButtons } from './hand-over'
import type { ListName, Stored } from '../../../../api/records'
import { rowOf } from '../../../shell/requests/mirrors'
import { marginText } from '../../../../api/sales/orders/quote-rules'
import { yuan } from '../../../../api/money'
import { valueText } from '../../../../api/approval/documents/overviews'

/**
 * Overtime is renamed to `ot` because KindWithScreen uses that key, which lets TITLES be written
 * in shorthand.
 */
const { leave, overtime: ot, transfer, quote } = BUILT_IN
const TITLES: Record<KindWithScreen, string> = { leave, ot, transfer, quote }

/** Any other document is decided by whoever's turn it is, and read by everyone else. */
export async function vTodoDetail(no?: string) {
  if (!no) return
  const [doc] = await ready([], loadDocument(no))
  // A document without a screen of its own is passed on by number. Past this line doc.source is
  // known to be a KindWithScreen, which TITLES, FACTS and OWN_SCREENS need as their key.
  if (!hasOwnScreen(doc.source)) return show(isMyTurn(doc, me()) ? 'vDocDetail' : 'vDocTrace', no)
  const values = await here(recordFacts(doc.source, doc, 0))
  const opinion = form({ op: field.text('审批意见（可选）', { hint: '同意 / 请补充材料…', max: 1000 }) })
  const back = toWaiting()
  const decides = isMyTurn(doc, me())
  const todoAct = (ok: boolean) => decide(doc, ok, opinion.draft.op, back[1])

  return drawPage(
    { back, title: TITLES[doc.source], tools: statusTag(doc.st) },
    panel([facts(...values, ['单据编号', no]), changeNotes(doc)]),
    card(
      link('审批流程 ›', () => show('vFlowInfo', no)),
      timeline([
        filedStep(doc, '提交申请'),
        ...levelsOf(doc).map((node) => levelStep(doc, node, node.name, '待处理', '审批意见')),
      ]),
    ),
    callout(wayText(doc, doc.source)),
    decides &&
      panel(
        stack(
          opinion.fields(),
          link('签名 / 转交 / 加签 ›', () => show('vDocDetail', no)),
        ),
      ),
    takeOverButtons(doc),
    !stateOf(doc.st).waits && callout('该单据已处理完成', 'gray'),
    decides && actionBar(decision(['驳回', () => todoAct(false)], ['通过', () => todoAct(true)])),
  )
}

/** Where the document waits, and who decides on it one after another. */
function wayText(doc: ApprovalDocument, kind: KindWithScreen) {
  // With levels A and B the rule reads 由「A」一级审批，通过后流转至「B」二级审批. With A alone it ends in 一级通过即生效.
  const waiting = openNodes(doc).map(({ name, names }) => `${name}（${names}）`)
  const now = `当前节点：${stateOf(doc.st).waits ? waiting.join('、') : '流程已结束'}`
  const [first, ...later] = levelsOf(doc).map(({ users }) => `「${namesOf(users)}」`)
  // If no level applies to this document there is no rule to tell, and the text stops after the
  // current node.
  if (!first) return now
  // `later` starts at the second level while its index starts at 0, hence at + 1: its first entry
  // gets levelName(1), which is 二级审批.
  const onward = later.map((names, at) => `，通过后流转至${names}${levelName(at + 1)}`).join('')
  return `${now}\n审批规则：${OWN_SCREENS[kind]} 单据由${first}一级审批${onward || '，一级通过即生效'}`
}

/**
 * The flow as its own page, reached from the detail screen. It reads the same row as vTodoDetail
 * but takes the second label of each fact, and it adds the settings and the closing step to the
 * timeline.
 */
export async function vFlowInfo(no?: string) {
  if (!no) return
  const [doc] = await ready([APPROVAL_PERM], loadDocument(no))
  if (!hasOwnScreen(doc.source)) return show('vDocDetail', no)
  const values = await here(recordFacts(doc.source, doc, 1))
  const levels = levelsOf(doc)
  const opinion = form({ op: field.text('审批意见', { hint: '同意 / 不同意，请填写意见', max: 1000 }) })
  // An approval may go without an opinion. A rejection with an empty one only shows the message,
  // and nothing is sent.
  function doFlowApprove(ok: boolean) {
    const { op } = opinion.draft
    return ok || op ? decide(doc, ok, op) : say('驳回时请填写审批意见')
  }
  // Levels not yet passed, in the order of the flow, including those that haven't started.
  const ahead = levels.filter(({ state }) => state !== 'passed').map(({ users }) => namesOf(users))
  // The circled digits of Unicode run from ① at 0x2460 to ⑳, so index 19 is the last to get one
  // and index 20 becomes "21.". Filing takes ①, so the first level is number(1), ②; with two
  // levels the closing step is number(3), ④.
  const number = (at: number) => (at < 20 ? String.fromCodePoint(0x2460 + at) : `${at + 1}.`)
  const isApproved = stateOf(doc.st).passed
  const decides = isMyTurn(doc, me())

  return drawPage(
    { back: ['返回单据', () => show('vTodoDetail', no)], title: '审批流详情', sub: no },
    card('申请详情', [facts(...values), changeNotes(doc)]),
    card('审批配置', settings(doc, doc.source)),
    card(
      '流转记录',
      timeline([
        filedStep(doc, '① 提交'),
        ...levels.map((node, at) => levelStep(doc, node, `${number(at + 1)} ${node.name}`, '处理中', '意见')),
        {
          title: html`${number(levels.length + 1)} 归档生效
          ${isApproved ? tag('已完成', 'green') : tag('待完成')}`,
          text: '自动归档至员工档案',
          colour: isApproved ? 'green' : undefined,
        },
      ]),
    ),
    decides &&
      card(
        '审批操作',
        stack(
          opinion.fields(),
          note(`当前审批人：${ahead.join(' → ')}${levels.length > 1 ? '' : '（一级通过即生效）'}`),
        ),
        isFlowAdmin() && link('⚙️ 自定义审批人 ›', () => show('vFlowConfig')),
      ),
    !stateOf(doc.st).waits && conclusion(doc),
    decides &&
      actionBar(decision(['✖ 驳回', () => doFlowApprove(false)], ['✅ 通过', () => doFlowApprove(true)])),
  )
}

/**
 * Both screens decide through here. `step` comes from the document as the screen loaded it, not
 * from a fresh reading, so it names the state the user was looking at. On refusal the page is
 * drawn again.
 */
function decide({ no, step }: ApprovalDocument, ok: boolean, op: string, next?: () => unknown) {
  const done = (doc: ApprovalDocument) => outcome(doc) + (op && `\n审批意见：${op}`)
  return saved(apiPost('/approval/decide', { no, step, ok, op }), {
    alert: true,
    done,
    next,
    refused: redraw,
  })
}

/** The approval nodes that this document has met, or will meet as its values stand. */
function levelsOf(doc: ApprovalDocument) {
  // A node that has a state is judged by it: it stays unless it was skipped. A node not reached
  // yet has none, so its conditions are evaluated against the document's present values. The
  // result can therefore change when values are modified.
  return doc.nodes.filter(
    (node) => stopsAt(node) && (node.state ? node.state !== 'skipped' : concerns(doc, node)),
  )
}

/**
 * Only an outright false rules the node out. Any other answer of evalConds keeps it in the flow.
 */
const concerns = (doc: ApprovalDocument, { conds, logic }: DocumentNode) =>
  evalConds(doc, conds, logic) !== false
/**
 * Index 0 gives 一级审批 and 9 gives 十级审批. Beyond the ten characters the figure itself is used, so 10
 * gives 11级审批.
 */
const levelName = (at: number) => `${'一二三四五六七八九十'[at] ?? at + 1}级审批`

function filedStep({ by, at }: ApprovalDocument, title: string) {
  return {
    title: html`${title} ${tag('已完成', 'green')}`,
    text: `${by} · ${minuteOf(at)}`,
    colour: 'green',
  } as const
}

/**
 * One level of the timeline. The two screens differ only in what they pass: the title, the word
 * shown in place of 处理中, and the label put before an opinion.
 */
function levelStep(
  doc: ApprovalDocument,
  node: DocumentNode,
  title: string,
  waiting: string,
  opinion: string,
) {
  const status = nodeStatus(doc, node)
  // A node without a state has no colour and reads 未开始, whatever nodeStatus answers for it.
  const colour = node.state && statusColour(status)
  const word = !node.state ? '未开始' : status === '处理中' ? waiting : status
  // What was said before a withdrawal no longer counts.
  const round = doc.log.slice(doc.log.findLastIndex(({ kind }) => kind === 'resubmission') + 1)
  // Without a resubmission findLastIndex gives -1, so `round` is the whole log; with the last one
  // at index 3 it starts at index 4. Entries are matched by node name alone, so nodes of one name
  // would share their lines.
  const decisions = round.filter((entry) => entry.node === node.name)
  // The second line is added only where an opinion was given.
  const lines = decisions.map(({ user, op, at }) => `${user} · ${minuteOf(at)}${op && `\n${opinion}：${op}`}`)
  return {
    title: html`${title} ${tag(word, colour)}`,
    text: html`<span class="lines">${[`审批人：${namesOf(node.users)}`, ...lines].join('\n')}</span>`,
    colour,
  }
}

/**
 * An operator missing here is shown as it is written in the condition.
 */
const OPERATOR_WORDS: Record<string, string> = {
  '>': '大于',
  '<': '小于',
  '=': '等于',
  '>=': '不小于',
  '<=': '不大于',
}

/**
 * Describes the flow as configured, so it starts from every node with a stop, including
 * conditional ones this document doesn't meet. levelsOf leaves those out, so the second approver
 * named here need not appear in the timeline.
 */
function settings(doc: ApprovalDocument, kind: KindWithScreen) {
  const drawn = doc.nodes.filter(stopsAt)
  const conditional = drawn.filter(({ conds }) => conds?.length)
  // A condition on 请假天数 with > and 3 reads 请假天数 大于 3 时加签, followed by the approvers. The tag comes
  // from the same test that levelsOf uses for nodes not reached yet.
  const rule = (node: DocumentNode) => {
    // conds is present here because `rule` is called only for the nodes in `conditional`, which
    // have at least one condition.
    const conds = node.conds!.map(({ field, op, val }) => `${field} ${OPERATOR_WORDS[op] ?? op} ${val}`)
    const hit = concerns(doc, node) ? tag('本单已触发', 'amber') : tag('本单未触发')
    return html`${conds.join(node.logic === 'or' ? ' 或 ' : ' 且 ')} 时加签 ${namesOf(node.users)} ${hit}`
  }
  return facts(
    ['单据类型', `${OWN_SCREENS[kind]}申请`],
    ['适用范围', '全部部门'],
    ['一级审批人', namesOf(drawn[0]?.users ?? [])],
    ['二级审批人', namesOf(drawn[1]?.users ?? [])],
    ['审批方式', drawn.length > 1 ? '逐级审批' : '一级通过即生效'],
    ...conditional.map((node) => ['条件审批', rule(node)] as const),
    ['传阅人', namesOf(doc.readers)],
    ['抄送人', namesOf(doc.ccs)],
    ['单据状态', doc.st],
  )
}

function conclusion({ st, log }: ApprovalDocument) {
  // A withdrawn document may still have earlier decisions in its log, but none of them brought
  // about its end, so no approver is named. Otherwise the latest decision counts, be it a person's
  // or an automatic one.
  const last =
    st === '已撤回' ? undefined : log.findLast(({ kind }) => kind === 'decision' || kind === 'auto')
  return card('审批结果', [
    html`<p>审批结论：${tag(st, stateOf(st).passed ? 'green' : 'red')}</p>`,
    last && html`<p class="note">审批人：${last.user} ｜ 意见：${last.op || '—'}</p>`,
  ])
}

/** A value with its label on the detail screen and on the flow screen. It isn't shown where its label is empty. */
type Fact = [onDetail: string, onFlow: string, value: string | undefined]

/** An approver who may not read the row itself gets the values of its document. */
async function recordFacts(kind: KindWithScreen, doc: ApprovalDocument, screen: 0 | 1) {
  // `shown` is undefined when the row could not be had, and only then do the document's own values
  // step in. Facts with an empty label for this screen are dropped: 发起人 and 提交人 appear on the
  // detail screen but not on the flow screen.
  const shown = (await FACTS[kind](doc))?.filter((fact) => fact[screen])
  return (
    shown?.map((fact) => [fact[screen], fact[2]] as const) ??
    Object.entries(doc.vals).map(([label, text]) => [label, valueText(label, text)] as const)
  )
}

/**
 * Only a missing amount is left out; an amount of 0 is still shown as money.
 */
const yuanIfAny = (amount?: number) => (amount === undefined ? undefined : yuan(amount))

/**
 * Binds a list to the function that reads its rows, so that `read` gets the row type of that very
 * list. The row is found by the document's number, which both share.
 */
const factsOf =
  <Name extends ListName>(list: Name, read: (row: Stored<Name>, doc: ApprovalDocument) => Fact[]) =>
  async (doc: ApprovalDocument) => {
    const { data } = await rowOf(list, doc.no)
    // Passes on a missing row as undefined, which sends recordFacts to the document's values.
    return data && read(data, doc)
  }

/**
 * The facts of each kind in the order shown. A leave's reason falls back to the document's value
 * only when the row has none at all; an empty reason stays. The margin needs both cost and price
 * to be present and not 0, otherwise it has no value.
 */
const FACTS: Record<KindWithScreen, (doc: ApprovalDocument) => Promise<Fact[] | undefined>> = {
  leave: factsOf('leaves', (row, { vals }) => [
    ['申请人', '申请人', row.name],
    ['部门', '部门', row.dept],
    ['请假类型', '请假类型', row.type],
    ['请假时间', '起止日期', `${row.from} 至 ${row.to}`],
    ['请假天数', '请假天数', `${row.days} 天`],
    ['事由', '请假事由', row.reason ?? vals['请假事由']],
  ]),
  ot: factsOf('overtime', (row) => [
    ['申请人', '申请人', row.name],
    ['部门', '部门', row.dept],
    ['加班日期', '加班日期', row.date],
    ['加班时长', '加班时长', `${row.hours} 小时`],
    ['事由', '加班事由', row.reason],
  ]),
  transfer: factsOf('transfers', (row) => [
    ['员工', '调岗员工', row.name],
    ['原岗位', '原部门岗位', row.from],
    ['调入岗位', '调入部门岗位', row.to],
    ['生效日期', '生效日期', row.date],
    ['事由', '调岗原因', row.reason],
    ['发起人', '', row.by],
  ]),
  quote: factsOf('quotes', (row) => [
    ['客户', '客户', row.cus],
    ['产品', '产品', row.prod],
    ['综合成本', '成本', yuanIfAny(row.cost)],
    ['系统建议', '建议价', yuanIfAny(row.sug)],
    ['实际报价', '实际报价', yuanIfAny(row.real)],
    ['毛利率', '毛利率', row.cost && row.real ? marginText(row.real, row.cost) : undefined],
    ['提交人', '', row.by],
  ]),
}
