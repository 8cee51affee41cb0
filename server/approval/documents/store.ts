/** Where documents are kept. They grow for ever, so whatever is filtered, counted or summed has a column. */
import {
  type ApprovalDocument,
  awaited,
  type DocumentNode,
  READ_LIMIT,
  stateOf,
  type StoredDocument,
} from '../../../api/approval/documents/record'
import { round } from '../../../api/money'
import { dayText, HOUR, instantOf } from '../../../api/times'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { putRow } from '../../base/rows'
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
  const contents = { vals: JSON.stringify(doc.vals), data: JSON.stringify(doc) }
  await putRow(sql, 'approval_contents', { company, doc: id }, contents)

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

/** The document has come to this node, and didn't pass it by. */
export const isReached = ({ state }: DocumentNode) => state !== undefined && state !== 'skipped'

/** What each person has to do with the document. */
export function partsOf(doc: StoredDocument) {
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
