/**
 * The engine: a document, who acts and what they do go in, and the document's next state comes out. It changes nothing
 * that it is given and knows no database. The back end runs it; a device never posts a state.
 */
import { round } from '../../money'
import { DAY, HOUR, instantOf } from '../../times'
import { CLAIM_TIERS, claimAmount, paysAt } from '../claims'
import { conditionsOf } from '../conditions'
import type { FlowNode, Meant } from '../model'
import { namesOf, stopsAt } from '../flows'
import { type Who, idsOf } from '../../org/who'
import { valuesFault } from './faults'
import { advance, isAgreed, jump, reject, reset, walk, withParallelLanes } from './course'
import { MODIFIED, modifiableIn, modifyFault } from './modifying'
import {
  type DocumentNode,
  editableAt,
  followingOf,
  hiddenAt,
  hasOwnScreen,
  isLeftToFiler,
  type LogEntry,
  mayAddSigner,
  type PayProof,
  turnOf,
  stateOf,
  type StoredDocument,
} from './record'
import { isClaimDocument } from '../templates'

export interface Decision extends Pick<LogEntry, 'ok' | 'op' | 'mentions' | 'sign' | 'signDev' | 'batch'> {
  do: 'decide'
  /** The document's step as the approver saw it. */
  seen: number
  /** New values of the node's editable fields. */
  vals?: Record<string, string>
  /** Whom those of them mean that stand in fields for people, departments, customers and suppliers. */
  means?: Record<string, Meant>
  /** The people of the following node. */
  next?: Who[]
  proof?: Omit<PayProof, 'by'>
}

/** The filer's new values, with the nodes that the flow has for them. */
interface Modification extends Required<Pick<Decision, 'vals' | 'means'>> {
  do: 'modify'
  nodes: FlowNode[]
}

export type Action =
  | Decision
  | { do: 'transfer' | 'addSigner'; to: Who }
  | { do: 'withdraw' }
  /** `nodes` are those of the flow as it is drawn by now. */
  | { do: 'resubmit'; nodes?: FlowNode[] }
  | Modification
  | { do: 'pick'; node: number; to: Who[] }

/** The next state, or the reason why the action isn't possible. */
export function act(before: StoredDocument, actor: Who, action: Action, at: string): StoredDocument | string {
  const doc = structuredClone(before)
  doc.step++
  const refusal = apply({ doc, actor, at }, action)
  if (refusal) return refusal
  advance(doc, at)
  return doc
}

/** Takes a new document to the first nodes at which it has to wait. The first node counts like any other. */
export function start(filed: StoredDocument): StoredDocument {
  const doc = structuredClone(filed)
  doc.nodes = withParallelLanes(doc.nodes)
  advance(doc, doc.startedAt)
  return doc
}

/** Whether the flow has let the document pass every approver whom it names, without a rule that says so. */
export function isUnasked({ st, nodes }: StoredDocument) {
  const stops = nodes.filter(stopsAt)
  const passesByRule = ({ approveType, action }: FlowNode) =>
    approveType === 'autoPass' || action === 'approve'
  const isPassedBy = (node: DocumentNode) =>
    node.state === 'skipped' || (!node.users.length && !passesByRule(node))
  return stateOf(st).passed === true && stops.length > 0 && stops.every(isPassedBy)
}

/** Puts the owner in the place of an approver who has left or is away, so that the document doesn't wait for ever. */
export function standIn(before: StoredDocument, gone: number, owner: Who, at: string, why = '已离开企业') {
  const doc = structuredClone(before)
  doc.step++
  for (const node of doc.nodes.filter(({ state }) => state === 'open')) {
    const absent = node.users.find(({ id }) => id === gone)
    if (!absent) continue
    takeTurn(node, absent, owner)
    askOwner(doc, node, owner, `${absent.name} ${why}`, at)
  }
  return doc
}

/** The company has a new owner. They take the former one's place wherever that only stood in for somebody. */
export function passOwnership(before: StoredDocument, former: number, owner: Who, at: string) {
  const doc = structuredClone(before)
  doc.step++
  for (const node of doc.nodes.filter(({ state }) => !state || state === 'open')) {
    const formerOwner = node.users.find(({ id }) => id === former)
    if (!formerOwner || !node.standIns?.includes(former)) continue
    replace(node, formerOwner, owner)
    node.standIns = node.standIns.map((id) => (id === former ? owner.id : id))
    askOwner(doc, node, owner, '主管理员已移交', at)
  }
  return doc
}

/** The owner is asked again, even after agreeing in their own name. */
function askOwner(doc: StoredDocument, node: DocumentNode, owner: Who, why: string, at: string) {
  node.agreed = node.agreed?.filter((id) => id !== owner.id)
  const op = `${why}，审批转交给 ${owner.name}`
  if (node.state === 'open')
    doc.log.push({ kind: 'transfer', node: '转交', user: owner.name, userId: 0, ok: true, op, at })
}

interface Turn {
  doc: StoredDocument
  actor: Who
  at: string
}

function apply(turn: Turn, action: Action): string | undefined {
  if (action.do === 'withdraw') return withdraw(turn)
  if (action.do === 'resubmit') return resubmit(turn, action.nodes)
  if (action.do === 'modify') return modify(turn, action)
  if (action.do === 'pick') return pick(turn, action.node, action.to)
  const place = turnOf(turn.doc, turn.actor.id)
  if (place < 0) return notYourTurn(turn.doc)
  if (action.do === 'decide') return decide(turn, place, action)
  return (action.do === 'transfer' ? transfer : addSigner)(turn, place, action.to)
}

function notYourTurn({ st, log }: StoredDocument) {
  if (st === '已撤回') return '该单据已撤回，无需处理'
  const last = log.findLast(({ kind }) => kind === 'decision')
  if (!last) return '当前不是由您审批'
  return `该单据已由 ${last.user} ${last.ok ? '通过' : '驳回'}，${stateOf(st).waits ? '当前不是由您审批' : '无需再处理'}`
}

function decide(turn: Turn, place: number, decision: Decision) {
  const { doc, actor, at } = turn
  const { ok, op, seen, vals = {}, next = [], proof, mentions, sign, signDev, batch } = decision
  const node = doc.nodes[place]!
  if (seen < node.fromStep!) return '单据已有新的变动，请查看后再处理'
  if (!ok && node.kind === '处理') return '办理节点不能驳回'
  if (!ok && !op && !hasOwnScreen(doc.source)) return '驳回必须填写审批意见\n请说明驳回原因，便于提交人修改'
  if (!op && doc.rules.commentMode === 'required') return '请填写审批意见'
  const pays = ok && paysAt(node, doc.vals)
  if (pays && !proof) return '请上传打款凭证截图'
  const before = { ...doc.vals }
  const refusal =
    edit(turn, editableAt(doc, node), vals, decision.means) ?? (ok ? dodges(doc, before) : undefined)
  if (refusal) return refusal

  if (ok && node.pickNext && next.length) designate(turn, place, next)
  const times = { cum: hoursBetween(doc.startedAt, at), hours: hoursBetween(node.since!, at) }
  const opinion = { ok, op: op || (ok ? '同意' : ''), mentions, sign, signDev, batch }
  note(turn, { kind: 'decision', node: node.name, ...opinion, ...times })
  if (!ok) return reject(doc, node, at)

  if (pays) Object.assign(doc, { payProof: { ...proof, by: actor.name }, paidAt: at, paidBy: actor.name })
  node.agreed = [...(node.agreed ?? []), actor.id]
  if (isAgreed(node)) {
    node.state = 'passed'
    jump(doc, place)
  } else if (node.mode === '依次审批') node.since = at
  return undefined
}

/** The approver names who decides at the following node. */
function designate(turn: Turn, place: number, next: Who[]) {
  const following = followingOf(turn.doc, place)
  if (!following) return
  nameApprovers(following, next)
  note(turn, { kind: 'designation', node: '指定下一级审批人', op: namesOf(next) })
}

function nameApprovers(node: DocumentNode, people: Who[]) {
  node.users = people
  if (node.mode === '单人' && people.length > 1) node.mode = '多人会签'
}

/** The filer names who decides at a node that was left to them. */
function pick(turn: Turn, place: number, people: Who[]) {
  const { doc, actor } = turn
  const node = doc.nodes[place]
  if (doc.byId !== actor.id || !node || !isLeftToFiler(doc, node)) return '该节点的审批人不能再指定'
  nameApprovers(node, people)
  node.standIns = []
  return note(turn, { kind: 'designation', node: '指定审批人', op: `${node.name}：${namesOf(people)}` })
}

/** Enters the changes of the values that may be changed. Answers why one of them can't stand. */
function edit(
  { doc, actor, at }: Turn,
  editable: string[],
  vals: Record<string, string>,
  means: Record<string, Meant> = {},
) {
  const conditions = doc.nodes.flatMap(conditionsOf)
  for (const field of editable) {
    const [from, to] = [doc.vals, vals].map((each) => (Object.hasOwn(each, field) ? each[field] : undefined))
    if (!to?.trim() || to.trim() === from) continue
    // What its filer couldn't have entered would no longer meet the conditions of later nodes.
    const formField = doc.form?.find(({ l }) => l === field)
    const fault = formField && valuesFault([{ ...formField, req: false }], { [field]: to }, conditions)
    if (fault) return fault
    if (Number.isFinite(Number(from)) && !Number.isFinite(Number(to))) return `${field}请填数字`
    doc.vals[field] = to.trim()
    if (means[field]) doc.means = { ...doc.means, [field]: means[field] }
    doc.valsLog.push({ field, from, to: to.trim(), by: actor.name, at })
    // Whoever else is deciding at this moment has to see the new value first.
    for (const each of doc.nodes) if (each.state === 'open') each.fromStep = doc.step
  }
  return undefined
}

/** Why an approver's changes can't stand: with the new values, the document needed a node that it has gone past. */
function dodges(doc: StoredDocument, before: StoredDocument['vals']) {
  if (Object.entries(doc.vals).every(([label, value]) => value === before[label])) return undefined
  const passesTier = CLAIM_TIERS.some((tier) => claimAmount(before) <= tier && claimAmount(doc.vals) > tier)
  if (passesTier && isClaimDocument(doc)) return '调高后的金额需要更高一级审批，请驳回后由提交人重新提交'
  const missed = stopsOf(doc)
    .map((place) => doc.nodes[place]!)
    .find(({ state, agreed }) => state === 'skipped' || (state === 'passed' && !agreed?.length))
  return missed && `修改后的内容需要经过「${missed.name}」，请驳回后由提交人重新提交`
}

/** The positions at which the document would wait or be rejected, if it were filed with the values that it has now. */
function stopsOf(doc: StoredDocument) {
  const trial: StoredDocument = structuredClone({ ...doc, rules: {}, log: [] })
  // Counted as paid: a claim that has gone past its payouts would otherwise be held at the last of them.
  trial.payProof ??= { amt: 0, date: '', way: '', serial: '', imgs: [], by: '' }
  trial.nodes.forEach(reset)
  const stops = walk(trial)
  return stateOf(trial.st).passed ? stops : [...stops, trial.cur]
}

/** The nodes that will ask somebody, when a newly filed document stays as it is and everybody agrees. */
export function askedAhead(filed: StoredDocument) {
  const trial: StoredDocument = structuredClone(filed)
  return walk(trial, (node) => {
    node.agreed = idsOf(node.users)
    for (const { id, name } of node.users)
      note({ doc: trial, actor: { id, name }, at: filed.at }, { kind: 'decision', node: node.name, op: '' })
  }).map((place) => filed.nodes[place]!)
}

function transfer(turn: Turn, place: number, to: Who) {
  const node = turn.doc.nodes[place]!
  if (node.perms?.transfer === false) return '本节点不允许转交'
  if (to.id === turn.actor.id) return '不能转交给自己'
  if (node.mode === '多人或签') node.users = [to]
  // Where all have to agree, only the acting person's part is handed over.
  else if (node.users.some(({ id }) => id === to.id)) return `${to.name} 已是本节点的审批人`
  else replace(node, turn.actor, to)
  node.since = turn.at
  keepFormer(node, turn.actor)
  return note(turn, {
    kind: 'transfer',
    node: '转交',
    user: to.name,
    op: `${turn.actor.name} 将审批转交给 ${to.name}`,
  })
}

function addSigner(turn: Turn, place: number, to: Who) {
  const { nodes } = turn.doc
  const { lanes } = nodes[place]!
  if (!mayAddSigner(nodes[place]!)) return '本节点不允许加签'
  if (nodes.filter(({ added }) => added).length >= 20) return '加签人数已达上限'
  for (const { branch } of nodes) if (branch && branch.target > place) branch.target++
  nodes.splice(place + 1, 0, {
    name: `加签·${to.name}`,
    kind: '审批',
    mode: '多人或签',
    users: [to],
    hidden: hiddenAt(turn.doc, nodes[place]!),
    lanes,
    added: true,
  })
  return note(turn, { kind: 'signer', node: '加签', user: to.name, op: `${turn.actor.name} 加签 ${to.name}` })
}

function withdraw(turn: Turn) {
  const { doc, actor, at } = turn
  const { allowRevoke = true, revokeDays = Infinity } = doc.rules
  if (doc.byId !== actor.id) return '只能撤回自己提交的单据'
  if (!stateOf(doc.st).waits || doc.payProof)
    return `该单据当前状态不可撤回（${doc.payProof ? '已打款' : doc.st}）`
  if (!allowRevoke) return '该类单据不允许撤回'
  if (instantOf(at) - instantOf(doc.startedAt) > revokeDays * DAY)
    return `已超过可撤销期限（${revokeDays} 天）`
  Object.assign(doc, { st: '已撤回', endedAt: at })
  return note(turn, { kind: 'withdrawal', node: '撤回', op: '' })
}

function resubmit(turn: Turn, nodes?: FlowNode[]) {
  const { doc, actor } = turn
  if (doc.byId !== actor.id) return '只能重新提交自己的单据'
  if (doc.st !== '已撤回') return '仅已撤回的单据可重新提交'
  beginAgain(turn, nodes)
  return note(turn, { kind: 'resubmission', node: '重新提交', op: '' })
}

/** Whoever has agreed did so to other values, so all are asked again. */
function modify(turn: Turn, { vals, means, nodes }: Modification) {
  const { doc, actor, at } = turn
  if (doc.byId !== actor.id) return '只能修改自己提交的单据'
  const refusal = modifyFault(doc, instantOf(at))
  if (refusal) return refusal
  beginAgain(turn, nodes)
  const changes = doc.valsLog.length
  const fault = edit(turn, modifiableIn(doc), vals, means)
  if (fault) return fault
  if (doc.valsLog.length === changes) return '内容没有变化'
  return note(turn, { kind: 'resubmission', node: MODIFIED, op: '' })
}

function beginAgain({ doc, at }: Turn, nodes?: FlowNode[]) {
  Object.assign(doc, { st: '待审批', startedAt: at, endedAt: undefined })
  if (nodes) doc.nodes = withParallelLanes(structuredClone(nodes))
  doc.nodes.forEach(reset)
}

/** Somebody decides in the place of who was asked. That person may still read what has become of it. */
export function takeTurn(node: DocumentNode, who: Who, by: Who) {
  replace(node, who, by)
  keepFormer(node, who)
}

const keepFormer = (node: DocumentNode, { id }: Who) => void (node.former = [...(node.former ?? []), id])

function replace(node: DocumentNode, who: Who, by: Who) {
  node.users = node.users.filter(({ id }) => id !== by.id).map((each) => (each.id === who.id ? by : each))
}

function note(
  { doc, actor, at }: Turn,
  entry: Pick<LogEntry, 'kind' | 'node' | 'op'> & Partial<LogEntry>,
): undefined {
  doc.log.push({ user: actor.name, userId: actor.id, ok: true, at, ...entry })
}

const hoursBetween = (from: string, to: string) => round((instantOf(to) - instantOf(from)) / HOUR, 1)
