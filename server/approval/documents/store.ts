/** Where documents are kept. They grow for ever, so whatever is filtered, counted or summed has a column. */
import {
  type ApprovalDocument,
  awaited,
  type DocumentNode,
  hiddenAt,
  isOpenToLeaders,
  READ_LIMIT,
  stateOf,
  type StoredDocument,
} from '../../../api/approval/documents/record'
import {
  type BuiltInTemplate,
  HR_FIELDS,
  seesAllClaims,
  seesAllDocuments,
  isClaimDocument,
} from '../../../api/approval/templates'
import { round } from '../../../api/money'
import { INVITING, isHr } from '../../../api/org/hr-rights'
import { dayText, HOUR, instantOf } from '../../../api/times'
import { heard } from '../../base/hears'
import { mayAll, mayUse } from '../../base/caller'
import { refuse, type Right } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { Acting, InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { leaderOf } from '../../org/employees'
import { approvalRights } from '../forms/lists'
import { keepClaimFigures } from './claim-figures'
import { idsOf } from '../../../api/org/who'

export const documentsTables = madeIn(
  6,
  // `due_at` is null unless the document is pending, and `remind_at` unless readers have yet to confirm it. `copied` is 1
  // when it has readers, copy recipients or viewers. `approval_steps` holds the log's entries, for statistics.
  `create table approval_documents (
    company bigint not null, id bigint not null, no text not null, type text not null, st text not null,
    by_id bigint not null, by_name text not null, dept text not null, started_at bigint not null, ended_at bigint,
    due_at bigint, remind_at bigint, urges bigint not null, copied bigint not null,
    dept_id bigint not null default 0, primary key (company, id), unique (company, no));
  create index approval_documents_by_type on approval_documents (company, type, id);
  create index approval_documents_pending on approval_documents (company, due_at) where due_at is not null;
  create index approval_documents_unread on approval_documents (company, remind_at) where remind_at is not null;
  create index approval_documents_copied on approval_documents (company, id) where copied = 1;
  create table approval_contents (
    company bigint not null, doc bigint not null, vals text not null, data text not null, primary key (company, doc));
  create table approval_parts (
    company bigint not null, user_id bigint not null, part text not null, doc bigint not null, times bigint not null,
    primary key (company, user_id, part, doc));
  create index approval_parts_by_doc on approval_parts (company, doc, user_id);
  create table approval_steps (
    company bigint not null, doc bigint not null, place bigint not null, kind text not null, node text not null,
    user_id bigint not null, user_name text not null, ok bigint not null, hours double precision not null,
    primary key (company, doc, place))`,
  // The dashboard counts over all years, and reads nothing but these two.
  `create index approval_documents_counted on approval_documents
    (company, type, dept_id, dept, st, by_id, id, started_at, ended_at, due_at, urges);
  create index approval_steps_counted on approval_steps (company, user_id, doc, place, kind, ok, hours, user_name)`,
  `create index approval_documents_pending_of on approval_documents (company, by_id, due_at) where due_at is not null`,
  `create index approval_documents_urged on approval_documents (company, id) where urges > 0`,
  // How much waits for somebody is counted by this index alone, however much they have approved.
  `create index approval_parts_counted on approval_parts (company, user_id, part, times)`,
)

/** What a person has to do with a document. Any part lets them see it. */
export type Part = 'filed' | 'turn' | 'done' | 'copied' | 'cc' | 'unread' | 'mentioned' | 'sees'

/** The document, whoever may see it. */
export async function findDocument({ sql, session }: InCompany, no: string) {
  const [row] = await sql<DocumentRow>`
    select d.type, c.data from approval_documents d join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${session.company} and d.no = ${no}`
  return row && documentOf(row)
}

/** Whether the caller sees all documents, and all claims among them, beside those in which they take part. */
export async function sightOf(reading: Acting) {
  const rights = await approvalRights(reading)
  return { all: seesAllDocuments(rights, reading.session), claims: seesAllClaims(rights, reading.session) }
}

declare module '../../base/hears' {
  interface Hears {
    /** Who does what a document of this template asks for, such as ordering the goods, may read it once it was agreed to. */
    actsNext: { template: BuiltInTemplate; right: Right | readonly Right[] }
  }
}

function actsNext({ session }: Acting, { st, template }: ApprovalDocument) {
  const right = stateOf(st).passed && heard('actsNext').find((next) => next.template === template)?.right
  return right && mayAll(session, right)
}

/** The document, if the caller takes part in it or may see all. To anyone else it doesn't exist. */
export async function seenDocument(reading: Acting, no: string) {
  const doc = (await findDocument(reading, no)) ?? refuse('单据不存在')
  if (partsOf(doc).some(({ user }) => user === reading.session.user)) return doc
  const rights = await approvalRights(reading)
  const standsIn = rights.onBehalf === reading.session.user && stateOf(doc.st).waits
  const seesIt = isClaimDocument(doc) ? seesAllClaims : seesAllDocuments
  return standsIn || actsNext(reading, doc) || seesIt(rights, reading.session) ? doc : refuse('单据不存在')
}

/** So many whole documents are in memory at once. */
const STEP = 500

/**
 * What `tell` answers of each expense claim, or of those that one user has filed, newest first, whoever may see them. It also
 * gets the filer's department of that day.
 */
export async function claimDocuments<Answer>(
  reading: InCompany,
  tell: (doc: ApprovalDocument, filerDept: number) => Answer,
  by?: number,
) {
  const answers: Answer[] = []
  for (let before = Number.MAX_SAFE_INTEGER; ;) {
    const rows = await claimsBefore(reading, before, by)
    for (const row of rows) answers.push(tell(documentOf(row), row.filer_dept_id))
    if (rows.length < STEP) return answers
    before = rows.at(-1)!.doc
    // An export of many years takes its time. Other people's requests are answered in between.
    await new Promise(setImmediate)
  }
}

/** Each has a statement of its own, so that the database takes the right index. */
function claimsBefore({ sql, session: { company } }: InCompany, before: number, by?: number) {
  type Row = DocumentRow & { doc: number; filer_dept_id: number }
  if (by === undefined)
    return sql<Row>`select f.doc, f.filer_dept_id, d.type, c.data from claim_figures f
      join approval_documents d on d.company = f.company and d.id = f.doc
      join approval_contents c on c.company = f.company and c.doc = f.doc
      where f.company = ${company} and f.doc < ${before} order by f.doc desc limit ${STEP}`
  return sql<Row>`select f.doc, f.filer_dept_id, d.type, c.data from claim_figures f
    join approval_documents d on d.company = f.company and d.id = f.doc
    join approval_contents c on c.company = f.company and c.doc = f.doc
    where f.company = ${company} and f.by_id = ${by} and f.doc < ${before} order by f.doc desc limit ${STEP}`
}

export interface DocumentRow {
  type: string
  data: string
}

/** The type is taken from its column, which follows a renamed template. */
export function documentOf({ type, data }: DocumentRow): ApprovalDocument {
  return withHours({ ...JSON.parse(data), type })
}

export function withHours(doc: StoredDocument): ApprovalDocument {
  const end = doc.endedAt ? instantOf(doc.endedAt) : Date.now()
  return { ...doc, hours: round((end - instantOf(doc.startedAt)) / HOUR, 1) }
}

/** Adds the document, or replaces the one of its number. */
export async function saveDocument(change: InCompany, doc: StoredDocument) {
  const { sql } = change
  const { company } = change.session
  const started = instantOf(doc.startedAt)
  const due = stateOf(doc.st).waits ? Math.round(started + doc.limit * HOUR) : null
  const fresh = newId()
  const [row] = await sql<{ id: number }>`
    insert into approval_documents (company, id, no, type, st, by_id, by_name, dept, dept_id, started_at, ended_at, due_at,
      remind_at, urges, copied)
    values (${company}, ${fresh}, ${doc.no}, ${doc.type}, ${doc.st}, ${doc.byId}, ${doc.by}, ${doc.dept}, ${doc.deptId ?? 0}, ${started},
      ${doc.endedAt ? instantOf(doc.endedAt) : null}, ${due}, ${reminderTime(doc)}, ${doc.urges.length},
      ${Math.sign(doc.readers.length + doc.ccs.length + doc.viewers.length)})
    on conflict (company, no) do update set st = excluded.st, started_at = excluded.started_at,
      ended_at = excluded.ended_at, due_at = excluded.due_at, remind_at = excluded.remind_at,
      urges = excluded.urges, copied = excluded.copied
    returning id`
  const { id } = row!
  await sql`insert into approval_contents (company, doc, vals, data)
    values (${company}, ${id}, ${JSON.stringify(doc.vals)}, ${JSON.stringify(doc)})
    on conflict (company, doc) do update set vals = excluded.vals, data = excluded.data`

  await keepClaimFigures(change, id, doc)

  const isNew = id === fresh
  if (!isNew) await sql`delete from approval_parts where company = ${company} and doc = ${id}`
  for (const { user, part, times } of partsOf(doc)) {
    await sql`insert into approval_parts (company, user_id, part, doc, times) values (${company}, ${user}, ${part}, ${id}, ${times})`
  }

  // The log only grows, so what is stored of it stays.
  const [stored] = await sql<{ count: number }>`
    select count(*) as count from approval_steps where company = ${company} and doc = ${id}`
  for (const [place, entry] of [...doc.log.entries()].slice(stored!.count)) {
    const { kind, node, userId, user, ok, hours = 0 } = entry
    await sql`insert into approval_steps (company, doc, place, kind, node, user_id, user_name, ok, hours)
      values (${company}, ${id}, ${place}, ${kind}, ${node}, ${userId}, ${user}, ${ok ? 1 : 0}, ${hours})`
  }
}

export async function renameDocuments({ sql, session }: InCompany, from: string, to: string) {
  await sql`update approval_documents set type = ${to} where company = ${session.company} and type = ${from}`
}

/** Readers are reminded once their time is over, and then once a day. */
function reminderTime({ st, readers, endedAt, autoUrgeAt }: StoredDocument) {
  if (!stateOf(st).passed || readers.every(({ readAt }) => readAt)) return null
  return autoUrgeAt ? instantOf(dayText(1, instantOf(autoUrgeAt))) : instantOf(endedAt!) + READ_LIMIT * HOUR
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

const isReached = ({ state }: DocumentNode) => state !== undefined && state !== 'skipped'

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

function partsOf(doc: StoredDocument) {
  const parts: Record<Part, number[]> = {
    filed: [doc.byId],
    turn: idsOf(awaited(doc)),
    done: doc.log.map(({ userId }) => userId).filter((user) => user !== doc.byId),
    copied: idsOf([...doc.readers, ...doc.ccs, ...doc.viewers]),
    cc: stateOf(doc.st).waits ? [] : idsOf(doc.ccs),
    unread: idsOf(doc.readers.filter(({ readAt }) => !readAt)),
    mentioned: idsOf(doc.log.flatMap(({ mentions = [] }) => mentions)),
    sees: doc.nodes.filter(isReached).flatMap(({ users, former = [] }) => [...idsOf(users), ...former]),
  }
  return Object.entries(parts).flatMap(([part, users]) =>
    [...new Set(users)].filter(Boolean).map((user) => {
      const times = part === 'mentioned' ? users.filter((each) => each === user).length : 1
      return { user, part, times }
    }),
  )
}
