/**
 * A company's lists. Each row is stored as JSON with the list's version at its last change, so that a device can ask
 * for what is newer than its copy. A deleted row leaves a mark for the same reason.
 */
import type { TObject } from '@sinclair/typebox'
import { DEMO_COMPANY } from '../../api/demo'
import type { Stamps, Window } from '../../api/lists'
import type { ListName, Lists, Stored } from '../../api/records'
import type { Edit } from '../../api/edits'
import { NO_RIGHT } from '../../api/refusals'
import type { Words } from '../../api/word-list'
import type { Caller } from './caller'
import type { Database } from './database'
import { edited, type Readings, type Stood } from './edits'
import { refuse, type Right } from './endpoints'
import { knownToChange, PAGE, whileWriting, withMemory } from './held-rows'
import { inSteps } from './in-steps'
import { listMemory } from './list-memory'
import { type Changed, EVERYTHING, type InCompany, type Key, nextVersion, storedRows } from './list-rows'
import { madeIn } from './made-in'
import { nextCount } from './numbers'

export { type InCompany, nextVersion } from './list-rows'

export const listsTables = madeIn(
  4,
  `create table list_rows (
    company bigint not null, list text not null, key text not null, place bigint not null, version bigint not null,
    ref text not null, at text not null, data text, is_open integer not null default 0,
    primary key (company, list, key));
  create index list_rows_by_version on list_rows (company, list, version);
  create index list_rows_by_place on list_rows (company, list, place);
  create index list_rows_by_time on list_rows (company, list, at);
  create table list_versions (
    company bigint not null, list text not null, version bigint not null, primary key (company, list))`,
  // What still wants something done is found by this index alone, however long its list is.
  `create index list_rows_open on list_rows (company, list, place) where is_open = 1`,
  // Rows are counted by this index alone, and those of a record or a state are read in order, without sorting them.
  `create index list_rows_kept on list_rows (company, list, ref, place) where data is not null`,
)

/** Invented rows and figures belong to this company alone. */
export const isDemoCompany = ({ session }: InCompany) => session.company === DEMO_COMPANY

/** A request of somebody who has signed in. */
export interface Acting extends InCompany {
  session: Caller
}

/** Who sees what of a list. What a caller may not see never leaves the back end. */
export interface Sights<Row, Sight = undefined> {
  read: Exclude<Right, 'everyone'>
  /**
   * What `visible` and `seesAll` need to know beyond the caller, such as the departments that they head: a small value that
   * JSON can hold. When it changes, the caller's devices read the list afresh.
   */
  sight?(reading: Acting): Promise<Sight>
  /** Which rows; all of them without it. It must decide by its arguments alone. */
  visible?(row: Row, caller: Caller, sight: Sight): boolean
  /** Who sees all fields of a row, where not everybody does. */
  seesAll?(caller: Caller, row: Row, sight: Sight): boolean
  /**
   * The fields that all others see, too: 'id name cat'. A new field stays hidden from them until it is named here. The row's
   * type says of hidden fields that they may be missing.
   */
  othersSee?: string
}

type NeverMissing<Row> = { [Field in keyof Row]-?: undefined extends Row[Field] ? never : Field }[keyof Row]

/** Has the compiler say which field `othersSee` forgets, though the row's type says that everybody has it, or misspells. */
type Checked<Row, Seen extends string> = {
  [
    Field in
      | Exclude<NeverMissing<Row>, Words<Seen>>
      | Exclude<Words<Seen>, keyof Row> as `othersSee: ${Field & string}?`
  ]: never
}

/** The field that tells the rows apart, where that isn't `id`. It never changes. */
type Keyed<Row> = 'id' extends keyof Row ? { key?: keyof Row } : { key: keyof Row }

interface Options<Row, Sight> extends Sights<Row, Sight> {
  /** The record or person that a row belongs to, for `{ of }`. */
  of?(row: Row): string | number
  /** The rows are lines, and users count what they belong to. */
  lines?: true
  /** A row's date or time text, for `{ during }`. */
  at?(row: Row): string
  /** Whether a row still wants something done. Such rows come with the list's newest ones, however old they are. */
  open?(row: Row): boolean
  /** For a long list that many requests read whole, or by `of`: they get its rows from memory, as those of short lists. */
  held?: true
  /** The rows with which every company begins. */
  initial?(owner: Owner): Row[]
  /** The demonstration company's rows, oldest first, in place of `initial`. */
  demo?(): Row[]
}

/** The company's owner, and its industry. */
export interface Owner {
  id: number
  name: string
  industry: string
}

/** What devices can mirror. `list` makes one; a subsystem's own table can be one too, by `mirrored`. */
export interface Source extends Sights<any, any> {
  key?: PropertyKey
  /** At most `most` rows whose version is above `since`, by rising version. */
  changes(reading: InCompany, since: number, most: number): Promise<Changed[]>
  /** The rows of a window whose place is below `before`, newest first. */
  page?(reading: InCompany, window: Window, before: number): Promise<Omit<Changed, 'version'>[]>
  /** The rows that are open, oldest first. */
  open?(reading: InCompany): Promise<readonly any[]>
  /** How many rows the caller sees, or how many of them belong to `of`. */
  count?(reading: Acting, of?: Window['of']): Promise<number>
  /** Stores the rows with which a company begins. */
  begin?(change: InCompany, owner: Owner): Promise<void>
}

/** Every list that has been declared, by name. */
export const sources = new Map<string, Source>()

const heldLists: ((reading: InCompany) => Promise<unknown>)[] = []

/** Takes the held lists of the companies that were last at work into memory, so that nobody waits for them after a start. */
export async function readAhead(database: Database) {
  const sql = withMemory(database)
  const last = await sql<{ company: number }>`
    select company from sessions group by company order by max(last_at) desc limit 3`
  // The memory gives up first what it took first.
  for (const session of last.toReversed()) for (const read of heldLists) await read({ sql, session })
}

export function mirrored(name: ListName, source: Source) {
  if (sources.has(name)) throw new Error(`"${name}" is entered twice`)
  sources.set(name, source)
}

export interface List<Row> {
  key: keyof Row
  /** The row, whoever may see it. */
  get(reading: InCompany, key: Key): Promise<(Row & Stamps) | undefined>
  /** The whole row, unless the caller may not see it. An action on a row that not everybody sees begins with this. */
  seen(reading: Acting, key: Key): Promise<(Row & Stamps) | undefined>
  /** The row with what the user changed of these fields. Refuses like `edited`, and where the caller may not see the row. */
  edited(
    reading: Acting,
    key: Key,
    fields: TObject,
    edit: Edit<Row>,
    readings?: Readings<Row>,
  ): Promise<Row & Stamps>
  /** All rows, or those of a window, oldest first, whoever may see them. */
  all(reading: InCompany, window?: Window): Promise<(Row & Stamps)[]>
  /** As `all`, but only the rows and fields that the caller may see: for replies. */
  shown(reading: Acting, window?: Window): Promise<(Row & Stamps)[]>
  /**
   * Makes a reader of what `derive` answers for each row, oldest first; a row for which it answers nothing is left out. It is
   * for sums over lists that grow for ever: a GET has the answers in memory, and only changed rows are read again.
   * Declare it beside the endpoints, not in them.
   */
  derived<Derived>(
    derive: (row: Row & Stamps) => Derived | undefined,
  ): (reading: InCompany) => Promise<readonly Derived[]>
  /** The rows that the list calls open, oldest first, whoever may see them. */
  open(reading: InCompany): Promise<(Row & Stamps)[]>
  /** So many of the newest rows, and before them the older ones that are open: for choices. */
  newestAndOpen(reading: InCompany, newest: number): Promise<(Row & Stamps)[]>
  /**
   * For the `stands` of an action that adds to this list: whether somebody has added the same since the form was opened.
   * `labelOf` answers for such a row what the user reads of it, and nothing for any other.
   */
  sameSince(
    change: InCompany & { body: { seen: { newest: number } } },
    labelOf: (row: Row & Stamps) => string | false | undefined,
  ): Promise<Stood<{ newest: number }>>
  /** How many rows there are, or how many belong to `of`. */
  count(reading: InCompany, of?: Key): Promise<number>
  /** Adds the row, or replaces the one of its key. */
  put(change: InCompany, row: Row & Partial<Stamps>): Promise<Row & Stamps>
  /** The same for many rows, in a fraction of the time. */
  putAll(change: InCompany, rows: readonly (Row & Partial<Stamps>)[]): Promise<(Row & Stamps)[]>
  remove(change: InCompany, key: Key): Promise<void>
  /** A key that was never given before: `format` of a counter that begins after the rows that the list began with. */
  newKey<Made extends Key>(change: InCompany, format: (count: number) => Made): Promise<Made>
}

export function list<Name extends ListName, Sight = undefined, Seen extends string = string>(
  name: Name,
  options: Options<Lists[Name], Sight> &
    Keyed<Lists[Name]> & { othersSee?: Seen } & Checked<Lists[Name], Seen>,
): List<Lists[Name]> {
  type Row = Stored<Name>
  const isOpen = (row: Row) => options.open?.(row) === true
  const ownerOf = (row: Row) => String(options.of?.(row) ?? '')
  const stored = storedRows(name)
  const memory = listMemory<Row>(name, stored, { held: options.held, ownerOf, isOpen })
  /** The database answers the newest first. */
  const parsed = async (texts: { data: string }[]) =>
    (await inSteps(texts, ({ data }): Row => JSON.parse(data))).toReversed()

  /** All rows, or those of one owner. A change reads them in pages, as nothing else changes meanwhile. */
  async function whole(reading: InCompany, of?: Key) {
    const most = knownToChange(reading.sql) ? PAGE : EVERYTHING
    const pages: Row[][] = []
    let page: { place: number; data: string }[] = []
    do {
      page = await stored.page(reading, { of, newest: most }, page.at(-1)?.place ?? EVERYTHING)
      pages.unshift(await parsed(page))
    } while (page.length === most)
    return pages.flat()
  }

  const self: List<Lists[Name]> = {
    key: (options.key ?? 'id') as keyof Lists[Name],

    async get(reading, key) {
      const text = await stored.text(reading, key)
      return text === undefined ? undefined : JSON.parse(text)
    },

    async seen(reading, key) {
      const row = await self.get(reading, key)
      return row && shownTo(reading.session, options, await options.sight?.(reading))(row) && row
    },

    async edited(reading, key, fields, edit, readings) {
      const row = (await self.seen(reading, key)) ?? refuse('这条记录不存在，可能已被删除')
      const hides = hiddenFrom(reading.session, options, await options.sight?.(reading))(row)
      if (Object.keys({ ...edit.was, ...edit.now }).some(hides)) refuse(`${NO_RIGHT}，请联系管理员`, 403)
      return edited<Row>(fields, row, edit as Edit<Row>, readings as Readings<Row>)
    },

    async all(reading, { during, newest, of } = {}) {
      if (during || newest !== undefined)
        return parsed(await stored.page(reading, { during, newest, of }, EVERYTHING))
      const held = await memory.rows(reading, of)
      return held ? [...held] : whole(reading, of)
    },

    derived<Derived>(derive: (row: Row) => Derived | undefined) {
      if (!memory.hasReaders()) heldLists.push(memory.derived)
      const answers = memory.deriving(derive)
      return async (reading: InCompany) =>
        (await answers(reading)) ??
        (await self.all(reading)).map((row) => derive(row)).filter((answer) => answer !== undefined)
    },

    async shown(reading, window) {
      const show = shownTo(reading.session, options, await options.sight?.(reading))
      return (await self.all(reading, window)).flatMap((row) => show(row) ?? [])
    },

    async open(reading) {
      const held = await memory.open(reading)
      return held ? [...held] : parsed(await stored.open(reading, EVERYTHING, EVERYTHING))
    },

    async newestAndOpen(reading, most) {
      const newest = await self.all(reading, { newest: most })
      const listed = new Set(newest.map((row) => row[self.key]))
      return [...(await self.open(reading)).filter((row) => !listed.has(row[self.key])), ...newest]
    },

    async sameSince(change, labelOf) {
      const { newest } = change.body.seen
      for (const { data } of await stored.added(change, newest)) {
        const row: Row = JSON.parse(data)
        const why = labelOf(row)
        if (why) return { newest: row.rev, why }
      }
      return { newest }
    },

    async count(reading, of) {
      const held = of === undefined ? await memory.count(reading) : undefined
      return held ?? stored.count(reading, of)
    },

    async put(change, row) {
      const [written] = await self.putAll(change, [row])
      return written!
    },

    async putAll(change, rows) {
      if (!rows.length) return []
      return whileWriting(change.sql, async () => {
        let rev = (await nextVersion(change, name, rows.length)) - rows.length
        const written = rows.map((row) => ({ ...(row as object), rev: ++rev }) as typeof row & Stamps)
        for (const row of written)
          await stored.put(change, {
            key: row[self.key] as Key,
            rev: row.rev,
            of: ownerOf(row),
            at: options.at?.(row) ?? '',
            isOpen: isOpen(row),
            data: JSON.stringify(row),
          })
        return written
      })
    },

    remove: (change, key) => whileWriting(change.sql, () => stored.remove(change, key)),

    async newKey(change, format) {
      for (;;) {
        const key = format(await nextCount(change, name, async () => (await self.count(change)) + 1))
        if (!(await stored.isTaken(change, key))) return key
      }
    },
  }

  if (options.held) heldLists.push((reading) => self.all(reading))
  mirrored(name, {
    ...(options as Sights<any, any>),
    key: self.key,
    open: options.open && self.open,
    changes: stored.changes,
    page: stored.page,
    async count(reading, of) {
      if (options.visible) return (await self.shown(reading, { of })).length
      return options.lines && of === undefined ? stored.countRecords(reading) : self.count(reading, of)
    },
    async begin(change, owner) {
      const rows = (isDemoCompany(change) && options.demo?.()) || options.initial?.(owner)
      for (const row of rows ?? []) await self.put(change, row)
    },
  })
  return self
}

/** Makes of a row what this caller may see of it, or nothing. */
export function shownTo<Row>(caller: Caller, sights: Sights<Row, any>, sight: unknown) {
  const hiddenIn = hiddenFrom(caller, sights, sight)
  return <Given extends Row>(row: Given): Given | undefined => {
    if (sights.visible && !sights.visible(row, caller, sight)) return undefined
    const hidden = Object.keys(row as object).filter(hiddenIn(row))
    if (!hidden.length) return row
    const shown = { ...row }
    for (const field of hidden) delete shown[field as keyof Row]
    return shown
  }
}

/** Answers for a row which of its fields this caller may not see. */
function hiddenFrom<Row>(caller: Caller, { seesAll, othersSee }: Sights<Row, any>, sight: unknown) {
  const seen = othersSee && new Set(['rev', ...othersSee.split(' ')])
  return (row: Row) => {
    const seesWhole = !seen || seesAll?.(caller, row, sight)
    return (field: string) => !seesWhole && !seen.has(field)
  }
}

/** Gives a company the first rows of every list that it has never had: at its registration, and after an upgrade. */
export async function beginLists(change: InCompany) {
  const { sql, session } = change
  const begun = await sql<{ list: string }>`select list from list_versions where company = ${session.company}`
  const [owner] = await sql<Owner>`
    select members.user_id as id, members.name, companies.industry
    from members join companies on companies.id = members.company
    where members.company = ${session.company} and members.owner = 1`
  if (!owner) return
  for (const [name, source] of sources) {
    if (!begun.some(({ list }) => list === name)) await source.begin?.(change, owner)
  }
}
