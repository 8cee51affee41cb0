/** How a document goes through the nodes of its flow: past whom it need not ask, and to whom it comes next. */
import { evalConds } from '../conditions'
import { headOf, isConditional, isPayout, namesOf, otherwiseOf, stopsAt, treeOf } from '../flows'
import type { Group, Step } from '../model'
import { type DocumentNode, stateOf, type StoredDocument } from './record'
import { idsOf } from '../../org/who'
import { isClaimDocument } from '../templates'

/** Moves on wherever nobody is awaited, and approves the document when every node has been passed or skipped. */
export function advance(doc: StoredDocument, at: string) {
  if (stateOf(doc.st).waits && run(doc, treeOf(doc.nodes), at, [])) {
    const payout = unpaidPayout(doc)
    if (payout) open(doc, payout, at)
    else Object.assign(doc, { st: '已通过', endedAt: at })
  }
  const stop = ['rejected', 'open'].map((state) => doc.nodes.findIndex((node) => node.state === state))
  doc.cur = stop.find((place) => place >= 0) ?? doc.nodes.length
}

/** Takes the document to its end, and answers the positions at which it has waited. */
export function walk(trial: StoredDocument, agree: (node: DocumentNode) => void = () => {}) {
  // Where everybody agrees, a jump back would come round for ever.
  for (const [place, { branch }] of trial.nodes.entries())
    if (branch && branch.target <= place) trial.nodes[place]!.branch = null
  const stops: number[] = []
  for (advance(trial, trial.at); stateOf(trial.st).waits; advance(trial, trial.at)) {
    const node = trial.nodes[trial.cur]!
    stops.push(trial.cur)
    agree(node)
    node.state = 'passed'
    jump(trial, trial.cur)
  }
  return stops
}

/** A claim that has gone past each of its payouts, by their conditions or by a jump, is paid at the last of them. */
function unpaidPayout(doc: StoredDocument) {
  const { payProof, nodes } = doc
  const isPaid = payProof || nodes.some((node) => isPayout(node) && node.state === 'passed' && node.since)
  return isPaid || !isClaimDocument(doc) ? undefined : nodes.findLast(isPayout)
}

/** Whether all these steps are behind the document. `before` holds those who agreed at the step before them. */
function run(doc: StoredDocument, steps: Step[], at: string, before: number[]): boolean {
  return steps.every((step) => {
    if (!stateOf(doc.st).waits) return false
    const isOver =
      typeof step === 'number' ? runNode(doc, doc.nodes[step]!, at, before) : runGroup(doc, step, at, before)
    const agreed = placesIn([step]).flatMap((place) => doc.nodes[place]!.agreed ?? [])
    if (agreed.length) before = agreed
    return isOver
  })
}

function runGroup(doc: StoredDocument, group: Group, at: string, before: number[]) {
  const isNew = placesIn([group]).every((place) => !doc.nodes[place]!.state)
  if (isNew && !group.parallel) chooseColumns(doc, group)
  return group.columns.map((column) => run(doc, column, at, before)).every(Boolean)
}

/**
 * Of the columns with conditions, the first that holds is run, and with it those whose conditions can't be decided for
 * this document. A last column without conditions means "otherwise".
 */
function chooseColumns(doc: StoredDocument, group: Group) {
  const otherwise = otherwiseOf(doc.nodes, group)
  let isTaken = false
  for (const column of group.columns) {
    const head = headOf(doc.nodes, column)
    if (!isConditional(head) && column !== otherwise) continue
    const holds = !isTaken && (column === otherwise || evalConds(doc, head?.conds, head?.logic))
    // A head that rejects when its conditions fail does so when it is entered.
    const rejects = !isTaken && holds === false && head?.elseAction === 'reject'
    if (holds) isTaken = true
    if (holds === false && !rejects) for (const place of placesIn(column)) doc.nodes[place]!.state = 'skipped'
  }
}

function runNode(doc: StoredDocument, node: DocumentNode, at: string, before: number[]) {
  if (!node.state) enter(doc, node, at, before)
  return node.state === 'passed' || node.state === 'skipped'
}

function enter(doc: StoredDocument, node: DocumentNode, at: string, before: number[]) {
  const isMet = evalConds(doc, node.conds, node.logic)
  if (isMet === false && node.elseAction !== 'reject') {
    node.state = 'skipped'
    return
  }
  const verdict = verdictByRule(doc, node, isMet, before)
  if (verdict) {
    const [ok, op] = verdict
    doc.log.push({ kind: 'auto', node: node.name, user: '系统', userId: 0, ok, op, at })
    if (ok) node.state = 'passed'
    else reject(doc, node, at)
  } else if (stopsAt(node)) open(doc, node, at)
  else inform(doc, node)
}

/** Whether a node passes or rejects the document by itself, with what the log says of that. Else its people decide. */
function verdictByRule(
  doc: StoredDocument,
  node: DocumentNode,
  isMet: boolean | undefined,
  before: number[],
): [ok: boolean, op: string] | undefined {
  if (isMet === false) return [false, '不满足条件，直接驳回']
  const action = isMet && node.conds?.length ? node.action : undefined
  if (action === 'reject') return [false, '满足条件，直接驳回']
  if (!stopsAt(node)) return undefined
  if (action === 'approve') return [true, '满足条件，直接通过']
  // Where a missing value leaves the conditions open, the node's people decide in their place.
  if (isMet && node.approveType === 'autoReject') return [false, '自动拒绝']
  if (isMet && node.approveType === 'autoPass') return [true, '自动通过']
  if (!node.users.length) return [true, '审批人为空，自动通过']
  const agreedBefore = countEarlierConsent(doc, node, before)
  return agreedBefore ? [true, agreedBefore] : undefined
}

function inform(doc: StoredDocument, node: DocumentNode) {
  const informed = node.kind === '传阅' ? doc.readers : doc.ccs
  for (const who of node.users) if (!informed.some(({ id }) => id === who.id)) informed.push({ ...who })
  node.state = 'passed'
}

/** Counts whoever has agreed to the document before. Where that is enough for the node, answers what the log says of it. */
function countEarlierConsent(doc: StoredDocument, node: DocumentNode, before: number[]) {
  // Paying, handling and an added signer's word are asked for all the same.
  if (node.kind !== '审批' || isPayout(node) || node.added) return undefined
  const { dedupSelf, dedupPrev } = doc.rules
  const everyone = doc.nodes.flatMap(({ agreed = [] }) => agreed)
  const earlier = dedupSelf ? everyone : dedupPrev ? before : []
  const standIns = (node.standIns ?? []).filter((id) => everyone.includes(id) && knows(doc, id))
  node.agreed = idsOf(node.users).filter((id) => [...earlier, ...standIns].includes(id))
  if (!isAgreed(node)) return undefined
  const names = namesOf(node.users.filter(({ id }) => standIns.includes(id)))
  return names ? `本节点由 ${names} 代审，其已同意过本单，自动通过` : '审批人已同意过，自动通过'
}

function open(doc: StoredDocument, node: DocumentNode, at: string) {
  Object.assign(node, { state: 'open', since: at, fromStep: doc.step })
}

/** Whether the document has stayed as it was when this user last decided on it. */
function knows({ log, valsLog }: StoredDocument, user: number) {
  const decided = log.findLast(({ kind, userId }) => kind === 'decision' && userId === user)
  return decided !== undefined && valsLog.every(({ at }) => at <= decided.at)
}

/** A jump leads from the main line to the main line: to its target, or to the group in which the target stands. */
export function jump(doc: StoredDocument, from: number) {
  const { branch, bconds, blogic, lanes } = doc.nodes[from]!
  if (!branch || !bconds?.length || lanes?.length || !evalConds(doc, bconds, blogic)) return
  const mainLine = treeOf(doc.nodes).map((step) => placesIn([step]))
  const stepWith = (place: number) => mainLine.findIndex((places) => places.includes(place))
  const [now, target] = [stepWith(from), stepWith(branch.target)]
  if (target < 0) return
  const nodesIn = (first: number, end: number) => {
    const places = mainLine.slice(first, end).flat()
    return places.map((place) => doc.nodes[place]!)
  }
  if (target <= now) return nodesIn(target, now + 1).forEach(reset)
  // A signer who was added to this node is still asked.
  for (const node of nodesIn(now + 1, target)) if (!node.added || node.lanes?.length) node.state = 'skipped'
}

/** Nodes that run beside the node before them become the columns of a parallel group. */
export function withParallelLanes(nodes: DocumentNode[]): DocumentNode[] {
  const isPlain = (node?: DocumentNode) => node !== undefined && !node.lanes?.length
  const joins = (place: number) =>
    isPlain(nodes[place]) && nodes[place]!.parallel && isPlain(nodes[place - 1])
  let first = 0
  return nodes.map((node, place) => {
    if (!joins(place)) first = place
    return joins(place) || joins(place + 1)
      ? { ...node, lanes: [{ group: `beside ${first}`, col: place, parallel: true }] }
      : node
  })
}

function placesIn(steps: Step[]): number[] {
  return steps.flatMap((step) => (typeof step === 'number' ? step : step.columns.flatMap(placesIn)))
}

export function isAgreed({ mode, users, agreed = [] }: DocumentNode) {
  return users[mode === '多人或签' ? 'some' : 'every'](({ id }) => agreed.includes(id))
}

export function reject(doc: StoredDocument, node: DocumentNode, at: string): undefined {
  node.state = 'rejected'
  Object.assign(doc, { st: '已驳回', endedAt: at })
}

export function reset(node: DocumentNode) {
  for (const key of ['state', 'since', 'fromStep', 'agreed'] as const) delete node[key]
}
