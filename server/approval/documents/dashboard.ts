/** Counts the figures of the efficiency dashboard from the documents' columns. Only the listed documents are read. */
import type { Dashboard, DashboardApi, Share } from '../../../api/approval/documents/dashboard'
import { type Status, stateOf } from '../../../api/approval/documents/record'
import { seesAllDocuments } from '../../../api/approval/templates'
import { round, sum } from '../../../api/money'
import { HOUR } from '../../../api/times'
import type { Endpoints } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { departmentNames } from '../../org/department-ids'
import { approvalRights } from '../forms/lists'
import { documentOf, type DocumentRow } from './store'

/** The most documents in each of the dashboard's lists. */
const LISTED = 50

/** Which documents count: those that `filer` has filed and in which `party` takes part. 0 stands for anybody. */
interface Scope {
  filer: number
  party: number
}

export const dashboard: Endpoints<DashboardApi> = {
  'GET /approval/dashboard': {
    right: { role: 'manager', module: 'appr' },
    async run(reading, query): Promise<Dashboard> {
      const { session } = reading
      const scope = {
        filer: query.scope === 'mine' ? session.user : 0,
        party: seesAllDocuments(await approvalRights(reading), session) ? 0 : session.user,
      }
      const now = Date.now()
      return {
        ...(await volumes(reading, scope, now)),
        ...(await handling(reading, scope)),
        overdueDocs: await dueBetween(reading, scope, 0, now),
        soonDocs: await dueBetween(reading, scope, now, now + 2 * HOUR),
        urgedDocs: await urged(reading, scope),
      }
    },
  },
}

interface Volume {
  type: string
  /** 0 where only the name that it had then is known. */
  deptId: number
  dept: string
  st: Status
  filer: number
  count: number
  time: number
  overdue: number
  soon: number
  urged: number
}

async function volumes({ sql, session: { company } }: Acting, { filer, party }: Scope, now: number) {
  const names = await departmentNames({ sql, session: { company } })
  const groups = await sql<Volume>`
    select type, dept_id as "deptId", dept, st, by_id as filer, count(*) as count,
      cast(sum(coalesce(ended_at, ${now}) - started_at) as double precision) as time,
      count(*) filter (where due_at < ${now}) as overdue,
      count(*) filter (where due_at >= ${now} and due_at < ${now + 2 * HOUR}) as soon,
      count(*) filter (where urges > 0) as urged
    from approval_documents
    where company = ${company} and (by_id = ${filer} or ${filer ? 0 : 1} = 1) and (${party ? 0 : 1} = 1
      or id in (select doc from approval_parts where company = ${company} and user_id = ${party}))
    group by type, dept_id, dept, st, by_id order by max(id) desc`
  const total = (figure: 'count' | 'time' | 'overdue' | 'soon' | 'urged') =>
    sum(groups, (each) => each[figure])
  const inState = (is: (st: Status) => unknown) => sum(groups, ({ st, count }) => (is(st) ? count : 0))
  const shares = (nameOf: (group: Volume) => string): Share[] => {
    const counts = new Map<string, number>()
    for (const each of groups) counts.set(nameOf(each), (counts.get(nameOf(each)) ?? 0) + each.count)
    return [...counts].map(([name, count]) => ({ name, count }))
  }
  return {
    documents: total('count'),
    submitters: new Set(groups.map(({ filer }) => filer)).size,
    pending: inState((st) => stateOf(st).waits),
    passed: inState((st) => stateOf(st).passed),
    rejected: inState((st) => st === '已驳回'),
    overdue: total('overdue'),
    soon: total('soon'),
    urged: total('urged'),
    hours: mean(total('time') / HOUR, total('count')),
    types: shares(({ type }) => type),
    depts: shares(({ deptId, dept }) => (deptId ? names.get(deptId) : dept) || '未分配部门').sort(
      (a, b) => b.count - a.count,
    ),
  }
}

/** A step counts for the person who took it. What a node does by its own rule counts for nobody. */
async function handling({ sql, session: { company } }: Acting, { filer, party }: Scope) {
  const people = await sql<Share & { passed: number; hours: number; decisions: number }>`
    select coalesce((select name from members where company = ${company} and user_id = s.user_id), max(s.user_name))
        as name,
      count(*) as count, count(*) filter (where s.ok = 1) as passed, sum(s.hours) as hours,
      count(*) filter (where s.kind = 'decision') as decisions
    from approval_steps s
    where s.company = ${company} and s.user_id <> 0 and (${filer ? 0 : 1} = 1
        or s.doc in (select id from approval_documents where company = ${company} and by_id = ${filer}))
      and (${party ? 0 : 1} = 1
        or s.doc in (select doc from approval_parts where company = ${company} and user_id = ${party}))
    group by s.user_id order by max(s.doc) desc, min(s.place)`
  return {
    nodeHours: mean(
      sum(people, ({ hours }) => hours),
      sum(people, ({ decisions }) => decisions),
    ),
    approvers: people.map(({ name, count, passed, hours }) => ({
      name,
      count,
      passed,
      hours: mean(hours, count),
    })),
  }
}

async function dueBetween(
  { sql, session: { company } }: Acting,
  { filer, party }: Scope,
  from: number,
  to: number,
) {
  const rows = await sql<DocumentRow>`
    select d.type, c.data from approval_documents d join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${company} and d.due_at >= ${from} and d.due_at < ${to}
      and (d.by_id = ${filer} or ${filer ? 0 : 1} = 1) and (${party ? 0 : 1} = 1
        or d.id in (select doc from approval_parts where company = ${company} and user_id = ${party}))
    order by d.due_at limit ${LISTED}`
  return rows
    .map(documentOf)
    .map(({ no, type, by, st, hours, limit, urges }) => ({ no, type, by, st, hours, limit, urges }))
}

async function urged({ sql, session: { company } }: Acting, { filer, party }: Scope) {
  const rows = await sql<DocumentRow>`
    select d.type, c.data from approval_documents d join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${company} and d.urges > 0
      and (d.by_id = ${filer} or ${filer ? 0 : 1} = 1) and (${party ? 0 : 1} = 1
        or d.id in (select doc from approval_parts where company = ${company} and user_id = ${party}))
    order by d.id desc limit ${LISTED}`
  return rows.map(documentOf).map(({ no, type, urges }) => ({ no, type, urges }))
}

const mean = (total: number, count: number) => (count ? round(total / count, 1) : 0)
