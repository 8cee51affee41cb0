/** The statements about one list's stored rows. Every one names the company. */
import type { Window } from '../../api/lists'
import type { Caller } from './caller'
import type { Sql } from './database'
import { knownToChange, readOnce } from './held-rows'

/** Where a list is read or changed. An action hands over what it was given; a job names the company itself. */
export interface InCompany {
  sql: Sql
  session: Pick<Caller, 'company'>
}

export type Key = string | number
export const EVERYTHING = Number.MAX_SAFE_INTEGER

/** A changed row as it is stored; a deleted one has no data. */
export interface Changed {
  place: number
  version: number
  data: string | null
}

/** A row to be stored, with what it is found by. */
interface Stored {
  key: Key
  rev: number
  of: string
  at: string
  isOpen: boolean
  data: string
}

/**
 * Gives a change of a list its version, or the last one of `count` changes. Changes of one list take turns here, so
 * versions rise in the order of commits.
 */
export async function nextVersion({ sql, session }: InCompany, name: string, count = 1) {
  const [row] = await sql<{ version: number }>`
    insert into list_versions (company, list, version) values (${session.company}, ${name}, ${count})
    on conflict (company, list) do update set version = list_versions.version + ${count} returning version`
  knownToChange(sql)?.versions.set(`${session.company} ${name}`, row!.version)
  return row!.version
}

export type StoredRows = ReturnType<typeof storedRows>

export function storedRows(name: string) {
  type Page = { place: number; data: string }
  const idOf = ({ session }: InCompany, key: Key) => `${session.company} ${name} ${key}`

  return {
    text: (reading: InCompany, key: Key) =>
      readOnce(reading.sql, idOf(reading, key), async () => {
        const [row] = await reading.sql<{ data: string | null }>`
          select data from list_rows
          where company = ${reading.session.company} and list = ${name} and key = ${String(key)}`
        return row?.data ?? undefined
      }),

    /** Whether the key was ever given to a row, also to one that is deleted by now. */
    async isTaken({ sql, session }: InCompany, key: Key) {
      const [taken] = await sql`
        select 1 as one from list_rows
        where company = ${session.company} and list = ${name} and key = ${String(key)}`
      return taken !== undefined
    },

    /** At most `most` rows whose version is above `since`, by rising version. */
    changes: ({ sql, session }: InCompany, since: number, most: number) => sql<Changed>`
      select place, version, data from list_rows
      where company = ${session.company} and list = ${name} and version > ${since} order by version limit ${most}`,

    /** The rows whose place is above `newest`, newest first. */
    added: ({ sql, session }: InCompany, newest: number) => sql<Page>`
      select place, data from list_rows
      where company = ${session.company} and list = ${name} and place > ${newest} and data is not null
      order by place desc`,

    open: ({ sql, session }: InCompany, before: number, most: number) => sql<Page>`
      select place, data from list_rows
      where company = ${session.company} and list = ${name} and is_open = 1 and place < ${before}
      order by place desc limit ${most}`,

    /**
     * The rows of a window whose place is below `before`, newest first. Each kind of window has a statement of its own, so
     * that the database takes the right index.
     */
    page(
      { sql, session: { company } }: InCompany,
      { key, of, during = '', newest = EVERYTHING }: Window,
      before: number,
    ) {
      // Every date and time text that begins with `during` sorts before this one, in any collation.
      const after = `${during}z`
      if (key !== undefined)
        return sql<Page>`select place, data from list_rows
          where company = ${company} and list = ${name} and key = ${String(key)} and place < ${before}
            and data is not null`
      if (of !== undefined)
        return sql<Page>`select place, data from list_rows
          where company = ${company} and list = ${name} and ref = ${String(of)} and place < ${before} and data is not null
            and substr(at, 1, ${during.length}) = ${during}
          order by place desc limit ${newest}`
      if (during)
        return sql<Page>`select place, data from list_rows
          where company = ${company} and list = ${name} and at >= ${during} and at < ${after} and place + 0 < ${before}
            and data is not null and substr(at, 1, ${during.length}) = ${during}
          order by place + 0 desc limit ${newest}`
      return sql<Page>`select place, data from list_rows
        where company = ${company} and list = ${name} and place < ${before} and data is not null
        order by place desc limit ${newest}`
    },

    async count({ sql, session: { company } }: InCompany, of?: Key) {
      const [rows] = await (of === undefined
        ? sql<{ count: number }>`
          select count(*) as count from list_rows where company = ${company} and list = ${name} and data is not null`
        : sql<{ count: number }>`
          select count(*) as count from list_rows
          where company = ${company} and list = ${name} and ref = ${String(of)} and data is not null`)
      return rows!.count
    },

    /** How many records the rows belong to. */
    async countRecords({ sql, session }: InCompany) {
      const [records] = await sql<{ count: number }>`
        select count(distinct ref) as count from list_rows
        where company = ${session.company} and list = ${name} and data is not null`
      return records!.count
    },

    async put(change: InCompany, { key, rev, of, at, isOpen, data }: Stored) {
      await change.sql`insert into list_rows (company, list, key, place, version, ref, at, is_open, data)
        values (${change.session.company}, ${name}, ${String(key)}, ${rev}, ${rev}, ${of}, ${at}, ${isOpen}, ${data})
        on conflict (company, list, key) do update set
          version = excluded.version, ref = excluded.ref, at = excluded.at, is_open = excluded.is_open,
          data = excluded.data`
      knownToChange(change.sql)?.rows.set(idOf(change, key), data)
    },

    /** Leaves a mark of the deleted row, for the devices that have a copy. */
    async remove(change: InCompany, key: Key) {
      await change.sql`update list_rows set data = null, is_open = 0, version = ${await nextVersion(change, name)}
        where company = ${change.session.company} and list = ${name} and key = ${String(key)}`
      knownToChange(change.sql)?.rows.set(idOf(change, key), undefined)
    },
  }
}
