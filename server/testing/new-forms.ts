/**
 * Adds to `older-rows` what later versions will be held against: each form in which today's code stores a record, and which
 * none of its rows has yet. `npm run older-rows` calls this.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { pack, upgradedData } from './older-data'
import { fitting, misfits, type StoredJson, storedJson } from './stored-json'

/** Takes a folder of the tests' databases, and answers the lists and columns of what it has added. */
export async function keepNewForms(databases: string) {
  const place = await upgradedData('older-rows')
  const older = [...storedJson(place.folder)]
  const wrong = misfits(older)
  if (wrong.length) throw new Error(`First bring the older rows into today's form:\n${wrong.join('\n')}`)

  const forms = new Map<string, StoredJson>()
  for (const folder of readdirSync(databases))
    for (const stored of storedJson(join(databases, folder))) forms.set(formOf(stored).join(), stored)
  const added = ofNewForm(older, fitting([...forms.values()]))

  if (added.length) {
    const database = new Sqlite(join(place.folder, 'factory.db'))
    insert(database, added)
    database.exec('vacuum')
    database.pragma('journal_mode = delete')
    database.close()
    pack(place.folder, 'older-rows')
  }
  await place.drop()
  return added.map(({ place }) => place)
}

/** Those that have something which no earlier one has, or lack what each earlier one has. */
function ofNewForm(older: StoredJson[], found: StoredJson[]) {
  const content: Content = new Map()
  for (const stored of [...older, ...found])
    for (const [path, value] of partsOf(stored)) {
      const all = content.get(path) ?? new Set()
      content.set(path, all)
      for (const each of isRecord(value) ? Object.keys(value).filter(isName) : [String(value)]) all.add(each)
    }

  const known = new Set<string>()
  const isNew = (stored: StoredJson) => {
    const before = known.size
    for (const each of formOf(stored, content)) known.add(each)
    return known.size > before
  }
  older.forEach(isNew)
  // The fullest ones first: so fewer do.
  return found.toSorted((one, other) => other.json.length - one.json.length).filter(isNew)
}

/** The fields that the objects at a path have in any row, and the texts that stand there. */
type Content = Map<string, Set<string>>

/** What tells one form of a record from another: the fields that it has and lacks, the kinds of their values, and its states. */
function formOf(stored: StoredJson, content?: Content) {
  const form = new Set<string>()
  for (const [path, value] of partsOf(stored)) {
    if (Array.isArray(value)) form.add(`${path} ${value.length ? 'filled' : 'empty'}`)
    else if (isRecord(value))
      for (const name of content?.get(path) ?? []) form.add(`${path}.${name} ${name in value}`)
    else if (STATE.test(path) && (content?.get(path)?.size ?? 0) <= MOST_STATES) form.add(`${path} ${value}`)
    else form.add(`${path} ${value === null ? null : typeof value}`)
  }
  return [...form].toSorted()
}

/** Fields whose type may name all their values. Where there are more than so many, users type them. */
const STATE = /\.(st|status|state|type|kind|way|mode|level|result|source)$/
const MOST_STATES = 12

/** Everything in it, with its path: "chainOrders.items[].qty". */
function* partsOf({ place, json }: StoredJson): Generator<[path: string, value: unknown]> {
  yield* walk(place, JSON.parse(json))
  function* walk(path: string, value: unknown): Generator<[string, unknown]> {
    yield [path, value]
    if (Array.isArray(value)) for (const item of value) yield* walk(`${path}[]`, item)
    else if (isRecord(value))
      for (const [name, field] of Object.entries(value))
        yield* walk(`${path}.${isName(name) ? name : '*'}`, field)
  }
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Other keys are those of a record, a person or a month. */
const isName = (key: string) => /^[a-z_]+\d?$/i.test(key)

/** Puts each row into the first company that has none of its key. */
function insert(database: Sqlite.Database, stored: StoredJson[]) {
  const companies = database.prepare<[], number>('select id from companies order by id').pluck().all()
  const addCompany =
    database.prepare(`insert or ignore into companies (id, name, short_name, industry, created_at)
    values (?, '旧数据', '旧数据', 'general', 0)`)
  for (const { table, row } of stored) {
    const columns = Object.keys(row)
    const put = database.prepare(
      `insert or ignore into ${table} (${columns.join()}) values (${columns.map((name) => `@${name}`).join()})`,
    )
    const fresh = companies.at(-1)! + 1
    const taker = [...companies, fresh].find(
      (company) => put.run({ ...row, [table === 'companies' ? 'id' : 'company']: company }).changes,
    )
    if (taker !== fresh) continue
    addCompany.run(fresh)
    companies.push(fresh)
  }
}
