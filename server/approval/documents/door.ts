/**
 * The one way into the approval flows, for the filing form and for other subsystems:
 *
 *     // Stands in the `hears` of the subsystem's index.ts: documents: [leaveDocuments]
 *     export const leaveDocuments = onStatus('leave', async (change, { no, st }) => {
 *       await LEAVES.put(change, { ...(await LEAVES.get(change, no))!, st })
 *     })
 *
 *     await LEAVES.put(change, leave)
 *     await fileDocument(change, { source: 'leave', no: leave.no, template: 'leave', type: '请假', vals })
 */
import { claimFault, claimFlow } from '../../../api/approval/claims'
import { evalConds, formOf, withoutContact } from '../../../api/approval/conditions'
import { isUnasked, start } from '../../../api/approval/documents/engine'
import {
  type ApprovalDocument,
  type PayProof,
  stateOf,
  type StoredDocument,
} from '../../../api/approval/documents/record'
import type { FlowNode, Meant, Template } from '../../../api/approval/model'
import { DEFAULT_LIMIT, flowOf, nodeOf } from '../../../api/approval/flows'
import { type BuiltInTemplate, isClaimDocument } from '../../../api/approval/templates'
import { timeText } from '../../../api/times'
import { heard } from '../../base/hears'
import { refuse, refuseFor, type Right } from '../../base/endpoints'
import { type Acting, isDemoCompany } from '../../base/lists'
import { nextCount } from '../../base/numbers'
import { notify } from '../../messaging/notices'
import { departmentNames } from '../../org/department-ids'
import { FLOWS, TEMPLATES } from '../forms/lists'
import { type Picks, peopleFor } from './approvers'
import { meantIn } from './names-in-fields'
import { findDocument, saveDocument, withHours } from './store'
import { idsOf } from '../../../api/org/who'

/** Without `deptId`, the filer's department. `dept` is only given where another text stands in its place. */
export interface Filing
  extends
    Pick<ApprovalDocument, 'vals'>,
    Partial<
      Pick<
        ApprovalDocument,
        | 'source'
        | 'no'
        | 'dept'
        | 'deptId'
        | 'coords'
        | 'files'
        | 'invoice'
        | 'attach'
        | 'resubmitOf'
        | 'rejection'
        | 'confidential'
        | 'deciders'
      >
    > {
  /** The id of a template. Its present name becomes the type, so a renamed template keeps serving. */
  template?: string
  /** The type when there is no such template. The flow is found by the type. */
  type: string
  /** Who was chosen in the form's fields for people, departments, customers and suppliers, by label. */
  means?: Record<string, Pick<Meant, 'id' | 'emp' | 'party'>>
  picks?: Picks
}

/**
 * Files a document as the caller. It may be approved at once, when no node applies to it, so a subsystem stores its own
 * row first. Without `no`, it gets the next "C-" number.
 */
export async function fileDocument(
  change: Acting,
  filing: Filing,
  at = timeText(),
): Promise<ApprovalDocument> {
  const { picks, no = await documentNumber(change), ...given } = filing
  const [twin, template, departments] = await Promise.all([
    findDocument(change, no),
    filing.template ? TEMPLATES.get(change, filing.template) : undefined,
    departmentNames(change),
  ])
  if (twin) refuse(`单号 ${no} 已存在`)
  const fields = template?.fields ?? []
  const { deptId = change.session.deptId } = filing
  const means = await meantIn(change, fields, filing)
  // The paper names those who were chosen as they are called today. A partner's contact may stand behind the name, and
  // the demonstration's partners are called after the device's industry.
  const names = Object.entries(means).map(([label, { name, party }]) => {
    const text = filing.vals[label]!
    return [label, party && (isDemoCompany(change) || withoutContact(text) === name) ? text : name]
  })
  const vals = { ...filing.vals, ...Object.fromEntries(names) }
  const type = template?.name ?? filing.type
  refuseFor(isClaimDocument({ ...filing, type }) && claimFault(vals))

  const paper = {
    coords: {},
    files: {},
    attach: [],
    ...given,
    vals,
    means,
    form: template && formOf(fields),
    no,
    type,
    st: '待审批' as const,
    by: change.session.name,
    byId: change.session.user,
    dept: filing.dept ?? departments.get(deptId) ?? '',
    deptId,
    at,
    startedAt: at,
    noInv: vals['无票报销'] === '是',
    cur: 0,
    log: [],
    valsLog: [],
    urges: [],
    urgeReadCount: 0,
    step: 0,
  }
  const doc = start({ ...paper, ...(await routeOf(change, paper, template, picks)) })
  if (!doc.source) await listenerOf(doc)?.(change, { ...withHours(doc), st: '待审批' })
  return keep(change, doc, '待审批')
}

type Route = Pick<StoredDocument, 'pos' | 'nodes' | 'limit' | 'rules' | 'readers' | 'ccs' | 'viewers'>

/** The way that a document of the caller takes as its flow is drawn now, with everybody who is asked or informed. */
export async function routeOf(
  change: Acting,
  paper: Omit<StoredDocument, keyof Route>,
  template: Template | undefined,
  picks?: Picks,
): Promise<Route> {
  const { vals, source, deptId = 0, means = {}, form = [], deciders } = paper
  const [flows, people] = await Promise.all([
    FLOWS.all(change),
    peopleFor(change, { deptId, means, fields: form }),
  ])
  const flow = flowOf(flows, paper.type)
  const route: Route = {
    pos: people.pos,
    nodes: [],
    limit: flow?.limit || DEFAULT_LIMIT,
    rules: template?.adv ?? {},
    readers: people.present(flow?.readers),
    ccs: people.present(flow?.ccs),
    viewers: await people.viewersOf(template),
  }
  // Where a missing value leaves a node's conditions open, its people decide. So it needs somebody.
  const isOpen = ({ conds, logic }: FlowNode) =>
    evalConds({ ...paper, pos: people.pos }, conds, logic) === undefined
  const asking = flow?.nodes.map((node) => (isOpen(node) ? { ...node, emptyAction: 'admin' as const } : node))
  const chosen = deciders && [nodeOf('管理层审批', people.owner, { mode: '多人或签', users: [...deciders] })]
  const drawn = await people.atNodes(chosen ?? asking ?? [], picks)
  const nodes = isClaimDocument(paper) ? claimFlow(vals, drawn, people.owner) : drawn
  // A form without a flow is archived at once, but a subsystem's request always needs somebody's consent.
  const isDecided =
    source || heard('documents').some((each) => each.decided && each.template === paper.template)
  if (isDecided && !nodes.length) nodes.push(nodeOf('一级审批', people.owner))
  if (isUnasked(start({ ...paper, ...route, st: '待审批', nodes })))
    nodes.push(nodeOf('主管理员审批', people.owner))
  return { ...route, nodes }
}

/** "C-1001" and on. */
export async function documentNumber(change: Acting) {
  return `C-${await nextCount(change, 'approvalDocuments', 1001)}`
}

type Listener = (change: Acting, doc: ApprovalDocument) => Promise<unknown>

declare module '../../base/hears' {
  interface Hears {
    /** Follows the documents of a subsystem, or those of a template. `onStatus` and `onForm` make it. */
    documents: { source?: string; template?: BuiltInTemplate; decided?: boolean; listener: Listener }
    /** Hears of each payout, in the transaction of that step. `paid` is this one; the document's proof holds all together. */
    paidOut(change: Acting, doc: ApprovalDocument, paid: PayProof): Promise<unknown>
    /** Who does what a document of this template asks for may read it once it was agreed to. */
    actsNext: { template: BuiltInTemplate; right: Right | readonly Right[] }
  }
}

const listenerOf = ({ source, template }: Pick<ApprovalDocument, 'source' | 'template'>) =>
  heard('documents').find((each) =>
    source ? each.source === source : template && each.template === template,
  )?.listener

/**
 * Tells a subsystem when one of its documents is approved, rejected, withdrawn, or pending again after a withdrawal.
 * The listener runs in the transaction of that step, as the person who took it; its refusal undoes the step.
 */
export const onStatus = (source: string, listener: Listener) => ({ source, listener })

/**
 * Tells a subsystem of the documents that users file from this template on the general form: as `onStatus` does, and also of
 * the filing itself, as a pending document. Without `decided`, one that has no flow needs nobody's consent.
 */
export const onForm = (template: BuiltInTemplate, listener: Listener, { decided } = { decided: true }) => {
  return { template, listener, decided }
}

export async function tellPayout(change: Acting, doc: ApprovalDocument, paid: PayProof) {
  for (const listener of heard('paidOut')) await listener(change, doc, paid)
}

/** Stores a document after a step, and tells its readers and its subsystem when the step changed its status. */
export async function keep(change: Acting, after: StoredDocument, statusBefore: StoredDocument['st']) {
  const isNew = after.st !== statusBefore
  const isApproved = isNew && stateOf(after.st).passed
  // Who has read it before hasn't read what was approved.
  const readers = isApproved ? after.readers.map((who) => ({ ...who, readAt: undefined })) : after.readers
  const doc = withHours({ ...after, readers })
  await saveDocument(change, doc)
  if (!isNew) return doc
  if (isApproved) {
    const title = `📖 传阅：《${doc.type}》${doc.no} 请您确认已阅`
    await notify(change, idsOf(readers), title, '点击单据查看并点「我已阅」', '传阅', doc.no)
  }
  await listenerOf(doc)?.(change, doc)
  return doc
}
