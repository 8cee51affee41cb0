/** What a company shares without a resource of its own: lists of rows. */
import type { Module } from '../../api/modules'
import { KINDS, type Kind, type RecordsApi, RowChanges } from '../../api/shell/records'
import { type Caller, mayUse } from '../base/caller'
import type { Sql } from '../base/database'
import { type Endpoints, refuse } from '../base/endpoints'

export const recordsTables = [
  `create table shared_rows (
    company bigint not null, kind text not null, id text not null, place bigint not null, user_id bigint not null,
    data text not null, primary key (company, kind, id));
  create table applied_changes (
    company bigint not null, once text not null, at bigint not null, primary key (company, once));
  create table files (
    id text primary key, company bigint not null, user_id bigint not null, type text not null, name text not null,
    bytes blob not null, created_at bigint not null)`,
]

interface SharedRow {
  kind: Kind
  id: string
  data: string
}

export const records: Endpoints<RecordsApi> = {
  'GET /biz/store': {
    right: 'member',
    async run({ sql, session, query }) {
      const kinds = (Object.keys(KINDS) as Kind[]).filter(
        (kind) => (!query.kind || query.kind === kind) && mayKeep(session, kind, false),
      )
      if (query.kind && !kinds.length) refuse('没有权限查看这些数据', 403)
      const lists: Partial<Record<Kind, { id: string; row: Record<string, unknown> }[]>> = {}
      for (const kind of kinds) {
        const rows = await sql<SharedRow>`
          select id, data from shared_rows where company = ${session.company} and kind = ${kind} order by place`
        lists[kind] = rows.map(({ id, data }) => ({ id, row: JSON.parse(data) }))
      }
      return lists
    },
  },

  'POST /biz/store': {
    right: 'member',
    body: RowChanges,
    limit: 8_000_000,
    async run({ sql, session, body }) {
      const { kind } = body
      if (!mayKeep(session, kind, true)) refuse('没有权限修改这些数据', 403)
      const [fresh] = await sql`insert into applied_changes (company, once, at)
        values (${session.company}, ${body.once}, ${Date.now()}) on conflict (company, once) do nothing returning at`
      if (fresh) {
        for (const id of body.gone) {
          await sql`delete from shared_rows where company = ${session.company} and kind = ${kind} and id = ${id}`
        }
        // Each new first row goes before all others, so the last of them is placed first.
        const first = body.rows.filter((row) => row.place === 'first').toReversed()
        const others = body.rows.filter((row) => row.place !== 'first')
        for (const row of [...first, ...others]) await keepRow(sql, session, kind, row)
      }
      const rows = []
      for (const { id } of body.rows) {
        const [row] = await sql<SharedRow>`
          select id, data from shared_rows where company = ${session.company} and kind = ${kind} and id = ${id}`
        if (row) rows.push({ id, row: JSON.parse(row.data) })
      }
      return rows
    },
  },
}

function mayKeep(caller: Caller, kind: Kind, edit: boolean) {
  const { module }: { module?: Module } = KINDS[kind]
  return !module || mayUse(caller, edit ? { module, edit } : { module })
}

/** Merges one row into what stands. A new row never takes the place of another, also not of one from the user's other device. */
async function keepRow(sql: Sql, { company, user }: Caller, kind: Kind, change: RowChanges['rows'][number]) {
  const { id, set, add = {}, first, place } = change
  const [old] = await sql<{ data: string }>`
    select data from shared_rows where company = ${company} and kind = ${kind} and id = ${id}`
  if (old && place) refuse(`编号 ${id} 已被占用，请换一个编号`)
  // A colleague has deleted it meanwhile; the fields that changed don't make a row.
  if (!old && !first && !place) return
  const row: Record<string, unknown> = { ...(old ? JSON.parse(old.data) : first), ...set }
  for (const [field, more] of Object.entries(add)) row[field] = Number(row[field] ?? 0) + more
  const data = JSON.stringify(row)
  if (old) {
    await sql`update shared_rows set data = ${data} where company = ${company} and kind = ${kind} and id = ${id}`
  } else {
    const [edge] = await sql<{ first: number; last: number }>`
      select coalesce(min(place), 0) as first, coalesce(max(place), 0) as last
      from shared_rows where company = ${company} and kind = ${kind}`
    const at = place === 'first' ? edge!.first - 1 : edge!.last + 1
    await sql`insert into shared_rows (company, kind, id, place, user_id, data)
      values (${company}, ${kind}, ${id}, ${at}, ${user}, ${data})`
  }
}
