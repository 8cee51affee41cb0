/** Who may read a document, and how much of it. */
import {
  type ApprovalDocument,
  hiddenAt,
  isOpenToLeaders,
  stateOf,
} from '../../../api/approval/documents/record'
import { HR_FIELDS, isClaimDocument, seesAllClaims, seesAllDocuments } from '../../../api/approval/templates'
import { INVITING, isHr } from '../../../api/org/hr-rights'
import { mayAll, mayUse } from '../../base/caller'
import { refuse } from '../../base/endpoints'
import { heard } from '../../base/hears'
import type { Acting } from '../../base/lists'
import { leaderOf } from '../../org/employees'
import { approvalRights } from '../forms/lists'
import { documentOf, type DocumentRow, findDocument, isReached, partsOf } from './store'

/** The document, if the caller takes part in it or may see all. To anyone else it doesn't exist. */
export async function seenDocument(reading: Acting, no: string) {
  const doc = (await findDocument(reading, no)) ?? refuse('单据不存在')
  if (partsOf(doc).some(({ user }) => user === reading.session.user)) return doc
  const rights = await approvalRights(reading)
  const standsIn = rights.onBehalf === reading.session.user && stateOf(doc.st).waits
  const seesIt = isClaimDocument(doc) ? seesAllClaims : seesAllDocuments
  return standsIn || actsNext(reading, doc) || seesIt(rights, reading.session) ? doc : refuse('单据不存在')
}

/** Who does what the document asks for, such as ordering the goods, reads it once it was agreed to. */
function actsNext({ session }: Acting, { st, template }: ApprovalDocument) {
  const right = stateOf(st).passed && heard('actsNext').find((next) => next.template === template)?.right
  return right && mayAll(session, right)
}

/** Whether the caller sees all documents, and all claims among them, beside those in which they take part. */
export async function sightOf(reading: Acting) {
  const rights = await approvalRights(reading)
  return { all: seesAllDocuments(rights, reading.session), claims: seesAllClaims(rights, reading.session) }
}

/** For whom a document is drawn: HR, and who may decide in the owner's place, read more of it than others who may see all. */
export interface Reader {
  user: number
  isHr: boolean
  leads(person: { deptId?: number }): boolean
}

export async function readerOf(reading: Acting): Promise<Reader> {
  const { session } = reading
  const leads = mayUse(session, INVITING) ? await leaderOf(reading) : () => false
  return { user: session.user, isHr: isHr(session), leads }
}

/** When somebody is away concerns their colleagues, why doesn't. */
const WHEN_AWAY: readonly string[] = [...HR_FIELDS.leave, '请假天数']

const readsWhyAway = ({ isHr, leads }: Reader, doc: ApprovalDocument) =>
  isHr || (isOpenToLeaders(doc) && leads(doc))

/** Of the leaves that HR has listed, the numbers of those that the caller decides, or has decided. */
export async function leavesDecidedBy(reading: Acting) {
  const { sql, session } = reading
  const { company, user } = session
  const [reader, asked, open] = await Promise.all([
    readerOf(reading),
    sql<{ no: string }>`
      select d.no from approval_parts p
      join approval_documents d on d.company = p.company and d.id = p.doc
      join list_rows l on l.company = p.company and l.list = 'leaves' and l.key = d.no
      where p.company = ${company} and p.user_id = ${user} and p.part = 'sees'`,
    sql<DocumentRow>`
      select d.type, c.data from list_rows l
      join approval_documents d on d.company = l.company and d.no = l.key
      join approval_contents c on c.company = d.company and c.doc = d.id
      where l.company = ${company} and l.list = 'leaves' and l.is_open = 1`,
  ])
  const free = open.map(documentOf).filter((doc) => readsWhyAway(reader, doc))
  return [...new Set([...asked, ...free].map(({ no }) => no))]
}

/** The labels whose values are for those who take part. */
function confidentialIn(doc: ApprovalDocument, reader: Reader) {
  const { template, vals, confidential = [] } = doc
  if (template !== 'leave' || readsWhyAway(reader, doc)) return confidential
  return Object.keys(vals).filter((label) => !WHEN_AWAY.includes(label))
}

/**
 * The labels that are hidden at every node by which the user has come to the document, or else by every mention.
 * From somebody who takes no part, the confidential ones.
 */
export function hiddenFrom(reader: Reader, doc: ApprovalDocument): string[] {
  const { user } = reader
  if (user === doc.byId) return []
  const isUser = ({ id }: { id: number }) => id === user
  const usersNodes = doc.nodes.filter(({ users, former }) => users.some(isUser) || former?.includes(user))
  const isAsked = usersNodes.some(isReached)
  const nodes = isAsked ? usersNodes.filter(isReached) : usersNodes
  const isCopied = [...doc.readers, ...doc.ccs, ...doc.viewers].some(isUser)
  const mentions = isCopied || isAsked ? [] : doc.log.flatMap(({ mentions = [] }) => mentions.filter(isUser))
  if (!usersNodes.length && !isCopied && !mentions.length) return [...confidentialIn(doc, reader)]
  const [first = [], ...others] = mentions.some(({ hidden }) => hidden)
    ? mentions.map(({ hidden = [] }) => hidden)
    : nodes.map((node) => hiddenAt(doc, node))
  return first.filter((label) => others.every((hidden) => hidden.includes(label)))
}

/** The document as it goes to this user. */
export function shownTo(reader: Reader, doc: ApprovalDocument): ApprovalDocument {
  const labels = hiddenFrom(reader, doc)
  if (!labels.length) return doc
  // An invoice and a proof of payment would tell a hidden amount, and a doctor's note why somebody is ill.
  const secret = confidentialIn(doc, reader)
  const hidesAmount = labels.some((label) => label.includes('金额') || secret.includes(label))
  const hidden = hidesAmount ? [...labels, '发票金额', '无票金额'] : labels
  const without = <Value>(all: Record<string, Value>) =>
    Object.fromEntries(Object.entries(all).filter(([label]) => !hidden.includes(label)))
  const valsLog = doc.valsLog.filter(({ field }) => !hidden.includes(field))
  return {
    ...doc,
    ...(hidesAmount && { invoice: undefined, payProof: undefined, attach: [] }),
    vals: without(doc.vals),
    coords: without(doc.coords),
    files: without(doc.files),
    valsLog,
  }
}
