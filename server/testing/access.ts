/** What `server/access.test.ts` needs to try every endpoint, apart from the tests themselves. */
import { randomBytes } from 'node:crypto'
import type { Api } from '../../api/contract'
import type { Database } from '../base/database'
import type { AnyEndpoint } from '../base/endpoints'

/**
 * What the access test can't work out about a subsystem by itself. The subsystem declares it in a file
 * `access-samples.ts` in its own folder: `export const samples: AccessSamples = { … }`.
 */
export interface AccessSamples {
  /** Requests that need no session. Each one needs a limit on attempts, or a secret. */
  open?: (keyof Api)[]
  /** Requests about the person, which may show or change something at another of their companies. */
  across?: (keyof Api)[]
  /** A value for each column that only takes certain ones: `{ 'visits.status': '待审批' }`. */
  values?: Record<string, string | number>
  /** A text for each pattern in a body's schema that no known text fits. */
  forms?: string[]
  /**
   * For edits whose record can't be added with made-up values: makes one and answers its key, as the edit's body or path
   * names it. What no request could add to a real company is put into the database. False stands where no request makes
   * a record, or no two fields take any text or number; the subsystem's own test then tries the edit.
   */
  edits?: { [Key in keyof Api]?: EditSample | false }
  /**
   * For each action whose body has a `seen`: makes what it needs and answers its body. False where it can't be carried
   * out twice; the subsystem's own test then tries what a second person's form does.
   */
  adding?: { [Key in keyof Api]?: AddSample | false }
}

/** What `server/access.test.ts` sends: a body without `seen`, to an action that can be carried out several times. */
type AddSample = (call: Call, database: Database) => Promise<object>

export interface EditedRecord {
  /** Two fields that take any text or number, where the first ones of the schema don't. */
  fields?: [string, string]
  /** Where one takes only certain values, those that are tried: 1 for the first field, 2 for the second, 8 for either. */
  values?: Record<string, Record<number, unknown>>
  [key: string]: unknown
}

type EditSample = (call: Call, database: Database) => Promise<EditedRecord>

/** Sends a request as the owner of a real company. */
export type Call = (key: string, body?: unknown) => Promise<{ ok: boolean; data?: any }>

export const declared = Object.values(
  import.meta.glob<AccessSamples>('../**/access-samples.ts', { eager: true, import: 'samples' }),
)

export const editSamples: Record<string, EditSample | false> = Object.assign(
  {},
  ...declared.map(({ edits }) => edits),
)

export const addSamples: Record<string, AddSample | false> = Object.assign(
  {},
  ...declared.map(({ adding }) => adding),
)

/** Lets the database note each table that is written to. The answered function names those since its last call. */
export async function watchTables(database: Database, tables: string[]) {
  const triggers =
    process.env.ENGINE === 'postgres'
      ? [
          `create function note_written() returns trigger language plpgsql as
            $$ begin insert into written values (tg_table_name); return null; end $$`,
          ...tables.map(
            (table) => `create trigger written after insert or update or delete on ${table}
              for each row execute function note_written()`,
          ),
        ]
      : tables.flatMap((table) =>
          ['insert', 'update', 'delete'].map(
            (event) => `create trigger written_${table}_${event} after ${event} on ${table}
              begin insert into written values ('${table}'); end`,
          ),
        )
  await database.migrate({ written: ['create table written (name text not null)', ...triggers] })
  return async () => {
    const rows = await database.change(({ sql }) => sql<{ name: string }>`delete from written returning name`)
    return [...new Set(rows.map(({ name }) => name))]
  }
}

/** The contract doesn't list query names. This set fills with those that the endpoint reads while it is called. */
export function watchQuery(endpoint: AnyEndpoint) {
  const names = new Set<string>()
  const way = endpoint.steps ? 'steps' : 'run'
  const answer = endpoint[way]!.bind(endpoint)
  endpoint[way] = (request: { query: Record<string, string> }) => {
    const query = new Proxy(request.query, {
      get: (given, name) => (typeof name === 'string' ? (names.add(name), given[name]) : undefined),
    })
    return answer({ ...request, query })
  }
  return names
}

const BAD_NUMBERS = [null, 0, -1, 1.5, Number.MAX_SAFE_INTEGER, 1e300]
/** The last one is too long for an index, and can't be compressed to fit. */
const BAD_TEXTS = [
  null,
  '',
  'abc',
  '9999-99-99',
  'a\0b',
  'a\ud83d',
  '__proto__',
  randomBytes(1600).toString('hex'),
]

/** As they stand in an address, where a text often becomes a number. */
export const BAD_IN_ADDRESS = [
  ...[...BAD_NUMBERS, ...BAD_TEXTS].map((value) => encodeURIComponent(String(value).replace('\ud83d', ''))),
  '%ED%A0%BD',
  'constructor',
]

/** Stands for 5,000 nested lists, which `JSON.stringify` couldn't write. */
const DEEP = '<deep>'

/** The body as JSON, again and again, each time with one bad value in it. */
export function badBodies(body: unknown) {
  const deep = '['.repeat(5000) + ']'.repeat(5000)
  return [null, ...spoiled(body)].map((each) => JSON.stringify(each).replace(`"${DEEP}"`, deep))
}

function spoiled(value: unknown): unknown[] {
  if (typeof value === 'number') return BAD_NUMBERS
  if (typeof value === 'string') return BAD_TEXTS
  if (typeof value !== 'object' || !value) return []
  if (Array.isArray(value))
    return [
      [],
      [...value, ...value],
      ...value.flatMap((item, at) => spoiled(item).map((bad) => value.with(at, bad))),
    ]
  return [
    { ...value, more: DEEP },
    ...Object.entries(value).flatMap(([name, field]) =>
      [undefined, ...spoiled(field)].map((bad) => ({ ...value, [name]: bad })),
    ),
  ]
}
