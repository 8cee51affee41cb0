/** The lists of documents: the centre, the feed, the message tab's part, and the to-do board's group. */
import type { TodoItems } from '../../../api/workbench/todos'
import {
  aboutOf,
  type ApprovalItem,
  type Circulated,
  type FeedItem,
  isFigure,
  type OverviewsApi,
  type Scope,
  SORTS,
  SYNONYMS,
} from '../../../api/approval/documents/overviews'
import {
  type ApprovalDocument,
  isMyTurn,
  type Status,
  turnOf,
  stateOf,
} from '../../../api/approval/documents/record'
import { EMPTY, URGENCY } from '../../../api/approval/templates'
import { MOST_IN_WINDOW } from '../../../api/lists'
import { sum } from '../../../api/money'
import { dayText, shortDay } from '../../../api/times'
import type { Endpoints } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import type { Acting } from '../../base/lists'
import { counted, type Waiting } from '../../base/subsystem'
import { approvalRights } from '../forms/lists'
import { documentOf, type DocumentRow, type Part } from './store'
import { type Reader, readerOf, shownTo, sightOf } from './who-sees'

/** So many documents are listed, unless a request names another number. */
const PAGE = 50
const PARTS = new Map<string, Part>([
  ['todo', 'turn'],
  ['done', 'done'],
  ['submit', 'filed'],
  ['cc', 'copied'],
])

export const overviews: Endpoints<OverviewsApi> = {
  'GET /approval/docs': {
    right: 'member',
    async run(request, query) {
      const {
        sql,
        session: { company, user },
      } = request
      const { type = '', st = '', search = '' } = query
      const part = PARTS.get(query.scope ?? '') ?? 'turn'
      const sight = await sightOf(request)
      const isAll = query.scope === 'all' && sight.all
      // Only the filer is sure to see every value.
      const text = (part === 'filed' && query.text) || ''
      const prefix = Object.hasOwn(SYNONYMS, type) ? SYNONYMS[type]! : type
      const most = limitOf(query.most, MOST_IN_WINDOW, PAGE)
      const [sort, now] = [SORTS.findIndex((each) => each === query.sort), Date.now()]
      // `replace` tells whether a text occurs, in the same way on both engines and without wildcards.
      const rows = await sql<DocumentRow & { st: Status; place: number; alike: number }>`
        select st, place, alike, type,
          (select data from approval_contents where company = ${company} and doc = found.id) as data from (
          select d.id, d.st, d.type, count(*) over (partition by d.st) as alike, min(d.id) over (partition by d.st) as first,
            row_number() over (order by case
              when ${sort} = 0 and d.due_at < ${now} then 1
              when ${sort} = 1 then coalesce(d.ended_at, ${now}) - d.started_at else 0 end desc, d.id desc) as place
          from (select doc from approval_parts
              where company = ${company} and user_id = ${user} and part = ${part} and ${!isAll} = 1
            union all select id from approval_documents where company = ${company} and ${isAll} = 1
              and (${sight.claims} = 1 or id not in (select doc from claim_figures where company = ${company}))) p
            cross join approval_documents d
          where d.company = ${company} and d.id = p.doc
            and substr(d.type, 1, length(${prefix})) = ${prefix} and (${st} = '' or d.st = ${st})
            and (${search} = '' or replace(lower(d.no), ${search.toLowerCase()}, '') <> lower(d.no)
              or replace(d.by_name, ${search}, '') <> d.by_name or replace(d.type, ${search}, '') <> d.type)
            and (${text} = '' or replace(d.type || d.no, ${text}, '') <> d.type || d.no or exists (
              select 1 from approval_contents c
              where c.company = d.company and c.doc = d.id and replace(c.vals, ${text}, '') <> c.vals))) found
        where id = first or place <= ${most} order by place`
      // Beside the page, one row of each status was read for its count.
      const byStatus = Object.fromEntries(rows.map((row) => [row.st, row.alike]))
      const count = sum(Object.values(byStatus))
      const reader = await readerOf(request)
      const list = rows.filter(({ place }) => place <= most).map((row) => itemOf(documentOf(row), reader))
      return { list, count, byStatus, more: most < count }
    },
  },

  'GET /approval/centre': {
    right: 'member',
    async run(request) {
      const { sql, session } = request
      const [parts, types, [due]] = await Promise.all([
        partCounts(request),
        typesFor(request),
        sql`select id from approval_documents
          where company = ${session.company} and remind_at < ${Date.now()} limit 1`,
      ])
      const chipOf = ({ type }: { type: string }) =>
        Object.keys(SYNONYMS).find((chip) => SYNONYMS[chip] === type) ?? type
      const counts = Object.fromEntries([...PARTS].map(([scope, part]) => [scope, parts(part)]))
      return {
        counts: { ...(counts as Record<Exclude<Scope, 'all'>, number>), all: await countAll(request) },
        types: [...new Set(types.map(chipOf))],
        remind: due !== undefined,
      }
    },
  },

  'GET /approval/feed': {
    right: 'member',
    run: async (request) =>
      feedOf(request, await partCounts(request), limitOf(request.query.most, MOST_IN_WINDOW, PAGE)),
  },

  'GET /approval/inbox': {
    right: 'member',
    async run(request) {
      const parts = await partCounts(request)
      const copies = parts('copied')
      const [{ items, count, pending, badge }, mine, others] = await Promise.all([
        feedOf(request, parts, 1),
        copies ? copiesOf(request) : [],
        copiesOfOthers(request, copies),
      ])
      return {
        first: items[0]?.title ?? '',
        at: items[0]?.doc.at ?? '',
        count,
        pending,
        badge,
        mine,
        others: others.first,
        copied: { mine: copies, others: others.count },
      }
    },
  },
}

/** How many documents there are, for who may see all. */
async function countAll(reading: Acting) {
  const { all, claims } = await sightOf(reading)
  if (!all) return undefined
  const { company } = reading.session
  const [counted] = await reading.sql<{ count: number }>`
    select (select count(*) from approval_documents where company = ${company})
      - (select count(*) from claim_figures where company = ${company} and ${!claims} = 1) as count`
  return counted!.count
}

/** The kinds of documents that the caller may see, the one that was last filed first. */
async function typesFor(reading: Acting) {
  const { sql, session } = reading
  const { company, user } = session
  if ((await sightOf(reading)).all)
    // It goes from one type to the next, past the thousands of documents of each.
    return sql<{ type: string }>`
      with recursive types (type) as (
        select min(type) from approval_documents where company = ${company}
        union all select (select min(type) from approval_documents where company = ${company} and type > types.type)
        from types where type is not null)
      select type from types where type is not null
      order by (select max(id) from approval_documents where company = ${company} and type = types.type) desc`
  return sql<{ type: string }>`
    select type from approval_documents
    where company = ${company} and id in (select doc from approval_parts where company = ${company} and user_id = ${user})
    group by type order by max(id) desc`
}

/** The newest documents that were circulated to the caller. */
async function copiesOf(reading: Acting) {
  const { company, user } = reading.session
  const rows = await reading.sql<DocumentRow>`
    select d.type, c.data from approval_parts p
    join approval_documents d on d.company = p.company and d.id = p.doc
    join approval_contents c on c.company = p.company and c.doc = p.doc
    where p.company = ${company} and p.user_id = ${user} and p.part = 'copied' order by p.doc desc limit 5`
  return circulated(reading, rows)
}

/** For who sees all documents: how many were circulated among others, and the newest of them. */
async function copiesOfOthers(reading: Acting, mine: number) {
  const { sql, session } = reading
  const { company, user } = session
  const sight = await sightOf(reading)
  if (!sight.all) return { count: 0, first: [] }
  const [all] = await sql<{ count: number }>`
    select count(*) as count from approval_documents where company = ${company} and copied = 1
      and (${sight.claims} = 1 or id not in (select doc from claim_figures where company = ${company}))`
  const count = all!.count - mine
  const rows = await sql<DocumentRow>`
    select d.type, c.data from approval_documents d join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${company} and d.copied = 1 and not exists (select 1 from approval_parts p
      where p.company = d.company and p.user_id = ${user} and p.part = 'copied' and p.doc = d.id)
      and (${sight.claims} = 1 or d.id not in (select doc from claim_figures where company = ${company}))
    order by d.id desc limit ${Math.min(3, count)}`
  return { count, first: await circulated(reading, rows) }
}

async function circulated(reading: Acting, rows: DocumentRow[]) {
  const reader = await readerOf(reading)
  return rows.map((row) => circulatedOf(documentOf(row), reader))
}

export const waitingDocuments: Waiting<'appr'> = {
  type: 'appr',
  icon: '✅',
  name: '待我审批',
  title: '同事提交的单据等你处理',
  sub: '到审批中心处理',
  right: 'member',
  async find({ sql, session: { company, user } }, most) {
    const rows = await sql<TodoItems['appr'] & { since: number; vals: string; count: number }>`
      select d.type, d.by_name as "by", d.no, d.dept, d.started_at as since, c.vals, (select count(*) from approval_parts
        where company = ${company} and user_id = ${user} and part = 'turn') as count
      from approval_parts p join approval_documents d on d.company = p.company and d.id = p.doc
      join approval_contents c on c.company = p.company and c.doc = p.doc
      where p.company = ${company} and p.user_id = ${user} and p.part = 'turn' order by p.doc limit ${most}`
    return counted(rows, ({ type, by, no, dept, since, vals }) => {
      const urgency = JSON.parse(vals)[URGENCY]
      const isUrgent = urgency && ![EMPTY, '普通'].includes(urgency)
      return { type, by, no, dept, date: shortDay(dayText(0, since)), ...(isUrgent && { urgency }) }
    })
  },
}

async function feedOf(reading: Acting, parts: (part: Part) => number, most: number) {
  const { sql, session } = reading
  const { company, user } = session
  const onBehalf = (await approvalRights(reading)).onBehalf === user
  const [[filedByMe], [ofEveryone], rows] = await Promise.all([
    sql<{ waiting: number }>`
      select count(*) as waiting from approval_documents
      where company = ${company} and by_id = ${user} and due_at is not null`,
    onBehalf
      ? sql<{ waiting: number }>`
          select count(*) as waiting from approval_documents where company = ${company} and due_at > 0`
      : [],
    // "+ 0" keeps the database from walking all documents in their order, in search of the few that concern the user.
    sql<DocumentRow>`
      select d.type, c.data from (
        select doc + 0 as id from approval_parts
        where company = ${company} and user_id = ${user} and part in ('turn', 'unread', 'cc', 'mentioned', 'filed')
        union select id + 0 from approval_documents where company = ${company} and due_at is not null and ${onBehalf} = 1
        order by id desc limit ${most + 1}) newest
      cross join approval_documents d join approval_contents c on c.company = d.company and c.doc = d.id
      where d.company = ${company} and d.id = newest.id order by newest.id desc`,
  ])
  const toApprove = ofEveryone ? ofEveryone.waiting : parts('turn')
  const badge = toApprove + parts('unread') + parts('mentioned')
  const reader = await readerOf(reading)
  return {
    items: rows.slice(0, most).flatMap((row) => feedItems(documentOf(row), reader, onBehalf)),
    more: rows.length > most,
    count: badge + parts('cc') + parts('filed'),
    pending: toApprove + filedByMe!.waiting,
    badge,
  }
}

function feedItems(whole: ApprovalDocument, reader: Reader, onBehalf: boolean): FeedItem[] {
  const { user } = reader
  const { no, type, st, by, byId, nodes, cur, readers, ccs, log } = whole
  const doc = itemOf(whole, reader)
  const items: FeedItem[] = []
  const add = (kind: FeedItem['kind'], title: string, desc: string, st: string) =>
    items.push({ kind, title: `${title}：${type}`, desc, st, doc })
  const node = nodes[turnOf(whole, user)] ?? (onBehalf && stateOf(st).waits && nodes[cur])
  if (node) add('approve', '待你审批', `${node.name} · ${no}`, '待审批')
  if (readers.some(({ id, readAt }) => id === user && !readAt))
    add('read', '传阅待确认', `${no} ｜ ${by}`, '待阅读')
  if (!stateOf(st).waits && ccs.some(({ id }) => id === user))
    add('cc', '抄送知会', `${no} ｜ ${st}`, '已抄送')
  for (const entry of log.filter(({ mentions }) => mentions?.some(({ id }) => id === user)))
    add('mention', '@你', `${entry.user} 在审批意见中@了你：${entry.op}`, '待查看')
  if (byId === user) add('mine', '我提交的', `${no} ｜ ${st}`, st)
  return items
}

function itemOf(doc: ApprovalDocument, reader: Reader): ApprovalItem {
  const { no, type, source, st, by, dept, at, hours, limit, noInv, step, nodes, cur, log } = doc
  const shown = shownTo(reader, doc)
  const vals = Object.entries(shown.vals).filter(([label], place) => place < 3 || isFigure(label))
  const copied = { no, type, source, st, by, dept, at, hours, limit, noInv, step }
  return {
    ...copied,
    vals: Object.fromEntries(
      vals.map(([label, value]) => [label, value.length > 80 ? `${value.slice(0, 80)}…` : value]),
    ),
    about: aboutOf(shown)?.slice(0, 80),
    prog: nodes.length ? `${cur}/${nodes.length}` : '—',
    logs: log.length,
    myTurn: isMyTurn(doc, reader.user),
  }
}

function circulatedOf(doc: ApprovalDocument, reader: Reader): Circulated {
  const copied = doc.readers.find(({ id }) => id === reader.user)
  return {
    ...itemOf(doc, reader),
    readers: doc.readers,
    ccs: doc.ccs,
    isRead: copied && Boolean(copied.readAt),
  }
}

/** In how many documents the caller has each part. */
async function partCounts({ sql, session }: Acting) {
  const rows = await sql<{ part: Part; count: number }>`
    select part, cast(sum(times) as bigint) as count from approval_parts
    where company = ${session.company} and user_id = ${session.user} group by part`
  return (part: Part) => rows.find((row) => row.part === part)?.count ?? 0
}
