/** What `server/access.test.ts` needs to try every endpoint, apart from the tests themselves. */
import { randomBytes } from 'node:crypto'
import type { TSchema } from '@sinclair/typebox'
import type { Api } from '../../api/contract'
import { groupBy } from '../../api/groups'
import { sum } from '../../api/money'
import { dayText } from '../../api/times'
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

/** Texts that have a form of their own. */
const FORMS = [
  ...(
    '13912345678 123456 abc123 A1 2026-01-05 2026-01 08:30 2026-01-05T08:30 data:image/png;base64,iVBORw0KGgo= #1d4ed8 ' +
    '/api/files/7007007 a@example.com https://example.com/ 浙A12345 91330106MA27XXXX1X 110101199003070011'
  ).split(' '),
  ...declared.flatMap(({ forms = [] }) => forms),
]

/** A value that the schema takes. Where it may, each text and number is the given one. */
export function valueFor(schema: TSchema, given: { text: string; number: number }): unknown {
  if ('const' in schema) return schema.const
  if (schema.enum) return schema.enum[0]
  if (schema.anyOf) return valueFor(schema.anyOf[0], given)
  switch (schema.type) {
    case 'object':
      return Object.fromEntries(
        Object.entries(schema.properties ?? {}).map(([name, field]) => [
          name,
          valueFor(field as TSchema, given),
        ]),
      )
    case 'array':
      return [schema.items].flat().map((item) => valueFor(item, given))
    case 'boolean':
      return true
    case 'integer':
    case 'number':
      return Math.max(
        schema.minimum ?? 0,
        Math.min(given.number, (schema.maximum ?? schema.exclusiveMaximum - 1) || given.number),
      )
    case 'string':
      return textFor(schema, given.text)
  }
  return given.text
}

function textFor({ pattern, minLength = 0, maxLength = Infinity }: TSchema, given: string) {
  const texts = [given, given.padEnd(minLength, '0'), given.slice(0, maxLength), ...FORMS]
  const fits = (text: string) =>
    text.length >= minLength && text.length <= maxLength && (!pattern || new RegExp(pattern, 'u').test(text))
  const text = texts.find(fits)
  if (text === undefined) throw new Error(`FORMS needs a text for ${pattern}`)
  return text
}

/**
 * Lets the database note each table that is written to. The answered function names those since its last call, each with
 * the number of rows by which it has grown.
 */
export async function watchTables(database: Database, tables: string[]) {
  const events = { insert: 1, update: 0, delete: -1 }
  const triggers = tables.flatMap((table) =>
    Object.entries(events).map(([event, grown]) =>
      process.env.ENGINE === 'postgres'
        ? `create trigger written_${event} after ${event} on ${table} for each row execute function note_written('${grown}')`
        : `create trigger written_${table}_${event} after ${event} on ${table}
            begin insert into written values ('${table}', ${grown}); end`,
    ),
  )
  if (process.env.ENGINE === 'postgres')
    triggers.unshift(`create function note_written() returns trigger language plpgsql as
      $$ begin insert into written values (tg_table_name, tg_argv[0]::int); return null; end $$`)
  await database.migrate({
    written: ['create table written (name text not null, grown int not null)', ...triggers],
  })
  return async () => {
    const rows = await database.change(
      ({ sql }) => sql<{ name: string; grown: number }>`delete from written returning name, grown`,
    )
    const byTable = groupBy(rows, ({ name }) => name)
    return new Map([...byTable].map(([name, own]) => [name, sum(own, ({ grown }) => grown)]))
  }
}

/** The contract doesn't list query names. This set fills with those that the endpoint reads while it is called. */
export function watchQuery(endpoint: AnyEndpoint) {
  const names = new Set<string>()
  const way = endpoint.steps ? 'steps' : 'run'
  const answer = endpoint[way]!.bind(endpoint)
  endpoint[way] = (request: { query: Record<string, string> }, said: unknown) => {
    const query = new Proxy(request.query, {
      get: (given, name) => (typeof name === 'string' ? (names.add(name), given[name]) : undefined),
    })
    return answer({ ...request, query }, said === request.query ? query : said)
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

/** A short text or number of a company's records. */
interface Held {
  /** The table or the list that it stands in. */
  place: string
  name: string
  value: string | number
  /** How many others its place has under this name before it. */
  rank: number
}

/** What stands in these records, by the names of their fields. */
export function heldIn(records: { place: string; data: object }[]) {
  const found = new Map<string, Map<unknown, Held>>()
  const note = (place: string, data: object) => {
    for (const [name, value] of Object.entries(data)) {
      if (value && typeof value === 'object') note(place, value)
      if (!value || !/string|number/.test(typeof value) || String(value).length > 60) continue
      const field = `${place} ${name}`
      const own = found.get(field) ?? new Map<unknown, Held>()
      if (!own.has(value)) found.set(field, own.set(value, { place, name, value, rank: own.size }))
    }
  }
  for (const { place, data } of records) note(place.toLowerCase(), data)
  return groupBy(
    [...found.values()].flatMap((own) => [...own.values()]),
    ({ name }) => name,
  )
}

/** Which of the optional fields are sent, by their place in the body. */
const PARTS = [() => true, () => false, (at: number) => at % 2 === 0, (at: number) => at % 2 === 1]

/**
 * Bodies for a request about records that are there: a field such as `device_id` or `emp` takes what stands under its name,
 * or a key from the place that it names, first from those places that the request's path names too.
 */
export function* bodiesFrom(held: ReturnType<typeof heldIn>, path: string, body: TSchema) {
  const words = path.toLowerCase().match(/\w{3,}/g) ?? []
  const near = ({ place }: Held) => words.filter((word) => place.includes(word.replace(/s$/, ''))).length
  const fitting = new Map<TSchema, unknown[]>()
  const known = (schema: TSchema, name: string) => {
    const about = name.replace(/(_?(ids?|no|code)|s)$/i, '').toLowerCase()
    const keys = ['id', 'no', 'code', 'sku'].filter((key) => key !== name && about.length > 1)
    const ofPlace = keys
      .flatMap((key) => held.get(key) ?? [])
      .filter(({ place }) => place.includes(about.slice(0, 3)))
    return [...(held.get(name) ?? []), ...ofPlace]
      .filter(({ value }) => valueFor(schema, { text: `${value}`, number: Number(value) }) === value)
      .toSorted((a, b) => near(b) - near(a) || a.rank - b.rank)
      .map(({ value }) => value)
  }
  const fill = (schema: TSchema, name: string, round: number, part: number): unknown => {
    if (schema.type === 'array') return [schema.items].flat().map((item) => fill(item, name, round, part))
    if (schema.type === 'object') {
      const fields = Object.entries<TSchema>(schema.properties ?? {})
      const sent = fields.filter(([name], at) => schema.required?.includes(name) || PARTS[part]!(at))
      return Object.fromEntries(sent.map(([name, field]) => [name, fill(field, name, round, part)]))
    }
    if (schema.enum) return schema.enum[round % schema.enum.length]
    if (!fitting.has(schema)) fitting.set(schema, known(schema, name))
    const [first, ...others] = fitting.get(schema)!
    const madeUp = valueFor(schema, { text: ['改一', dayText(), ''][round % 3]!, number: 3 })
    const values = [first ?? madeUp, madeUp, ...others]
    return values[round % values.length]
  }
  const sent = new Set<string>()
  for (let round = 0; round < 6; round++)
    for (const part of PARTS.keys()) {
      const made = fill(body, '', round, part) as object
      if (!sent.has(JSON.stringify(made))) yield made
      sent.add(JSON.stringify(made))
    }
}
