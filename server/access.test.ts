/**
 * Calls every endpoint that there is, with a body made from its own schema: without a session, as another company,
 * without the right, and with bad input. An endpoint or a table that is added later is in it by itself. What the test
 * has to be told about a subsystem stands in that subsystem's `access-samples.ts` (see `testing/access.ts`).
 *
 * Every table gets one row of company KEY. Its keys all are KEY too, so whatever an attacker asks for by id is that
 * row; its other texts are SECRET.
 */
import { randomBytes } from 'node:crypto'
import type { TSchema } from '@sinclair/typebox'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import type { Reply } from '../api/contract'
import { groupBy } from '../api/groups'
import type { AnyEndpoint } from './base/endpoints'
import { sources } from './base/lists'
import { hashOf } from './base/caller'
import { endpoints } from './subsystems'
import {
  addSamples,
  BAD_IN_ADDRESS,
  badBodies,
  bodiesFrom,
  declared,
  type EditedRecord,
  editSamples,
  heldIn,
  valueFor,
  watchQuery,
  watchTables,
} from './testing/access'
import { COMPANY, openTestApp, OTHER_COMPANY, type TestApp } from './testing/app'
import { JSON_COLUMNS } from './testing/json-columns'
import { repliesTo } from './testing/replies'
import { unfitting } from './testing/typed-json'

/** Whoever knows the address may call these. A new one is a decision: it needs a limit on attempts, or a secret. */
const OPEN = [
  'POST /auth/login',
  'POST /auth/pick',
  'POST /auth/sendcode',
  'POST /auth/resetpwd',
  'POST /qrlogin/new',
  'GET /qrlogin/qr',
  'GET /qrlogin/poll',
  'POST /company/register',
  'POST /account/apply',
  'POST /invite/accept',
  'GET /company/invite/info',
  'POST /company/invite/join',
  'GET /ind/list',
  'GET /files/:id',
]

/** These are about the person, not one company: switching to another one, the devices that are signed in. */
const ACROSS = [
  'POST /auth/switch',
  'GET /auth/mycompanies',
  'GET /auth/devices',
  'POST /auth/devices/kick',
  'POST /auth/devices/kickall',
]

/** Columns that only take certain values. */
const VALUES: Record<string, string | number> = {
  expires_at: Date.UTC(2100, 0),
  'members.status': 1,
  'members.role': 'staff',
  'roles.perms': '[]',
}
const KEY = 7007007
const SECRET = '甲方机密'
const OTHER = 8008008

for (const { open = [], across = [], values } of declared) {
  OPEN.push(...open)
  ACROSS.push(...across)
  Object.assign(VALUES, values)
}

const entered = Object.entries(endpoints as unknown as Record<string, AnyEndpoint>)
/** An endpoint that adds and edits is tried with both kinds of bodies. */
const all = entered.flatMap(([key, endpoint]): [string, AnyEndpoint][] =>
  endpoint.body?.if
    ? [endpoint.body.else, endpoint.body.then].map((body) => [key, { ...endpoint, body }])
    : [[key, endpoint]],
)
const guarded = all.filter(([key]) => !OPEN.includes(key))
const queryNames = new Map(entered.map(([key, endpoint]) => [key, watchQuery(endpoint)]))

let app: TestApp
let writtenTables: Awaited<ReturnType<typeof watchTables>>
let tables: Map<string, Column[]>
beforeAll(async () => {
  app = await openTestApp()
  tables = await readTables()
  for (const [table, columns] of tables) if (table !== 'migrations') await plant(table, columns)
  await raw(
    `insert into companies (id, name, short_name, industry, created_at) values (${OTHER}, '乙', '乙', '', 0)`,
  )
  await raw(`insert into users (id, password, created_at) values (${OTHER}, '', 0)`)
  writtenTables = await watchTables(app.database, [...tables.keys()].filter(ownerOf))
})
afterAll(() => app.close())

test('without a session, only what is meant to be open answers', async () => {
  const open = new Set<string>()
  for (const [key, endpoint] of all) {
    const { status } = await app.call(pathOf(key), { body: bodyOf(endpoint) })
    if (status !== 401) open.add(key)
    expect(status, key).toBeLessThan(500)
  }
  expect([...open].toSorted()).toEqual(OPEN.toSorted())
})

test.each([
  ['another company', OTHER, []],
  ['another company of the same person', KEY, ACROSS],
])('%s sees and changes nothing', async (_, user, exceptions) => {
  const faults = []
  const before = await dump(user)
  for (const [key, endpoint] of guarded.filter(([key]) => !exceptions.includes(key))) {
    const ask = async (query = '') =>
      app.call(pathOf(key) + query, { token: await enter(OTHER, user), body: bodyOf(endpoint) })
    const reply = await ask()
    if ([400, 401, 500].includes(reply.status))
      faults.push(`${key} was not really tried: ${JSON.stringify(reply)}`)
    // The first call has shown which query names the endpoint reads.
    const byQuery = queryOf(key) ? await ask(queryOf(key)) : undefined
    if (byQuery?.status === 500) faults.push(`${key}${queryOf(key)} fails, perhaps on a row of company KEY`)
    const text = JSON.stringify([reply, byQuery])
    if (text.includes(SECRET)) faults.push(`${key} shows ${text}`)
    // Reading only the tables that were written to keeps the test's time in proportion to the system's size.
    for (const [table, rows] of await dump(user, [...(await writtenTables()).keys()])) {
      if (rows !== before.get(table)) faults.push(`${key} changes ${difference(before.get(table)!, rows)}`)
      before.set(table, rows)
    }
  }
  expect(faults).toEqual([])
  expect(await dump(user)).toEqual(before)
})

test('who has no right is refused, and changes nothing', async () => {
  const faults = []
  const before = await dump()
  for (const [key, endpoint] of guarded.filter(([, { right }]) => right !== 'member')) {
    const reply = await app.call(pathOf(key), { token: await enter(KEY, KEY), body: bodyOf(endpoint) })
    if (reply.status !== 403) faults.push(`${key} answers ${JSON.stringify(reply)}`)
  }
  expect(faults).toEqual([])
  expect(await dump()).toEqual(before)
})

/**
 * What a request may name and nobody reads again: secrets, what follows from another field, and, as `true`, where other kinds
 * of records have fields of their own.
 */
const UNTOLD: Record<string, string[] | true | undefined> = {
  'POST /archive/product/save': ['party'],
  'POST /archive/save': true,
  'POST /crm/product/save': ['customer_id'],
  'POST /device/check': ['by'],
  'POST /fac/save': true,
  'POST /fin/voucher': ['period'],
  'POST /home/config/save': ['tuya_secret', 'hass_token', 'mqtt_pass', 'http_token'],
  'POST /hr/emp/save': ['userId'],
  'POST /hr/shift/save': ['who'],
  'POST /ops/save': ['sku'],
  'POST /park/access/door/save': ['password'],
  'POST /park/access/person/save': ['emp'],
  'POST /park/access/visitor/invite': ['host'],
  'POST /park/access/visitor/save': ['host'],
  'POST /park/cam/save': ['password'],
  'POST /prodreport/save': ['machine', 'op_name'],
  'POST /shop/platform/save': ['app_secret'],
  'POST /shop/product/save': ['site_id', 'cat_name'],
  // Only a transfer leaves another place.
  'POST /wms/doc/book': ['from'],
}

/** The fields that any text or number fits. */
const changeable = ({ properties = {} }: TSchema) =>
  Object.keys(properties).filter((name) => {
    const { type, pattern, enum: choices, maxLength = 100 } = properties[name]
    return !pattern && !choices && /number|integer|string/.test(type) && maxLength > 3
  })
const madeUp = ({ type }: TSchema, count: number) => (type === 'string' ? `改${count}` : 10 + count)

/** Those of them that are stored as they are, and told back. */
function told(key: string, schema: TSchema) {
  const untold = UNTOLD[key] ?? []
  return changeable(schema).filter((name) => untold !== true && !untold.includes(name))
}

describe('an edit loses no field, and of two people who edit one record at once, each keeps theirs', () => {
  const edits = guarded.filter(
    ([key, { body }]) =>
      body?.properties?.was &&
      Object.keys(body.properties.now.properties).length > 1 &&
      editSamples[key] !== false,
  )

  test.each(edits)('%s', async (key, { body }) => {
    const token = await app.signIn('admin', OTHER_COMPANY)
    const call = (key: string, body?: unknown) => app.call(key, { token, body })
    const fresh = entered.find(([each]) => each === key)![1].body!.else
    const sample = editSamples[key] || (async () => (await call(key, make(fresh))).data as object)
    if (!fresh && !editSamples[key]) throw new Error('needs a record in `edits` of its access-samples.ts')
    const { fields, values, ...id } = (await sample(call, app.database)) as EditedRecord
    const path = key.replace(/:(\w+)/g, (_, name) => String(id[name]))
    const [one, other] = fields ?? changeable(body!.properties.now)
    if (!one || !other) throw new Error('needs a sample that names two `fields` for any text or number')

    const edit = (was: object, now: object) => call(path, { ...id, was, now })
    const valueOf = (name: string, count: number) =>
      values?.[name] ? values[name][count] : madeUp(body!.properties.now.properties[name], count)
    const both = (count: number) => ({ [one]: valueOf(one, count), [other]: valueOf(other, count) })
    /** Who edits what never stood there is told what does, or fills fields that were empty. */
    const standing = async () => (await edit({ [one]: '-', [other]: '-' }, both(8))).stands ?? both(8)

    const before: Record<string, unknown> = { ...(await standing()) }
    expect(await edit({ [one]: before[one] }, { [one]: valueOf(one, 1) })).toMatchObject({ ok: true })
    expect(await edit({ [other]: before[other] }, { [other]: valueOf(other, 2) })).toMatchObject({ ok: true })
    // What was cleared isn't told.
    expect(await standing()).toEqual({
      [one]: valueOf(one, 1) || undefined,
      [other]: valueOf(other, 2) || undefined,
    })

    const shown = told(key, body!.properties.now)
    const lost = []
    for (const name of shown) {
      const set = (was: unknown, count: number) =>
        edit({ [name]: was }, { [name]: madeUp(body!.properties.now.properties[name], count) })
      const stands = async () => (await set('-', 7)).stands?.[name]
      const { ok } = await set(await stands(), 6)
      if (ok && (await stands()) === undefined) lost.push(name)
    }
    expect(lost).toEqual([])

    // A preset belongs into the form: what was emptied or set to 0 is stored so, or refused.
    const kept = []
    for (const name of shown) {
      const schema = body!.properties.now.properties[name]
      const nothing = schema.type === 'string' ? '' : 0
      const empty = (was: unknown) => edit({ [name]: was }, { [name]: nothing })
      const first = await empty('-')
      const { ok } = first.stands ? await empty(first.stands[name]) : first
      const probe = await edit({ [name]: '-' }, { [name]: madeUp(schema, 4) })
      if (ok && (probe.ok || probe.stands) && (probe.stands?.[name] ?? '') !== nothing) kept.push(name)

      // The same holds for a new record.
      if (!fresh || editSamples[key]) continue
      const another = shown.find((each) => each !== name)!
      const own = { [another]: madeUp(fresh.properties[another], 20 + shown.indexOf(name)), [name]: nothing }
      const added = await call(key, { ...(make(fresh) as object), ...own })
      const was = { [name]: '-' }
      const { stands } = added.ok
        ? await call(path, { ...(added.data as object), was, now: { [name]: madeUp(schema, 4) } })
        : added
      if ((stands?.[name] ?? nothing) !== nothing) kept.push(`${name} of a new record`)
    }
    expect(kept).toEqual([])
  })
})

describe('what two people enter at once counts once, and an older form adds only what is meant', () => {
  const people: ((key: string, body: unknown, requestKey?: string) => Promise<Answer>)[] = []
  type Answer = Reply<any> & { stands?: object; twin?: object }
  beforeAll(async () => {
    const backEnds = [app.call, await app.callBeside()]
    for (const [at, role] of (['admin', 'manager'] as const).entries()) {
      await app.database.change(
        ({ sql }) =>
          sql`update members set role = 'admin' where company = ${OTHER_COMPANY} and user_id = ${at + 1}`,
      )
      const token = await app.signIn(role, OTHER_COMPANY)
      people.push((key, body, requestKey) => backEnds[at]!(key, { token, body, requestKey }))
    }
  })

  test.each(guarded.filter(([key, { body }]) => body?.properties?.seen && addSamples[key] !== false))(
    '%s',
    async (key) => {
      const sample = addSamples[key]
      if (!sample) throw new Error('needs a body in `adding` of its access-samples.ts')
      const fields = await sample((key, body = {}) => people[0]!(key, body), app.database)
      const path = key.replace(/:(\w+)/g, (_, name) => String(Reflect.get(fields, name)))
      const { seen: schema } = endpointOf(key).body!.properties
      const nothing = { ...(make(schema) as object), ...none(schema) }
      /** As from a form that was opened before anything had happened, but for what it has been told since. */
      const send = (who: number, stand: object, requestKey?: string) =>
        people[who]!(path, { ...fields, seen: { ...nothing, ...stand }, twins: {} }, requestKey)

      const keys = [newKey(), newKey()]
      const both = (stands: object[]) => Promise.all(stands.map((seen, who) => send(who, seen, keys[who])))
      let seen: object[] = [{}, {}]
      let replies = await both(seen)
      if (!replies.some(({ ok }) => ok)) {
        seen = replies.map(({ stands }) => stands!)
        replies = await both(seen)
      }
      const answers = `The body in access-samples.ts was answered: ${replies.map(({ msg }) => msg).join(', ')}`
      expect(
        replies.filter(({ ok }) => ok),
        answers,
      ).toHaveLength(OWN_WORK.includes(key) ? 2 : 1)
      // The other reads what has moved since, or is asked whether it is the same.
      expect(replies.filter(({ ok, stands, twin }) => !ok && !stands && !twin)).toEqual([])

      // The first one's answer was lost, so their device sends the same again.
      const first = replies.findIndex(({ ok }) => ok)
      expect(await send(first, seen[first]!, keys[first])).toEqual(replies[first])
      const late = await send(first, seen[first]!)
      expect(late).toMatchObject({ ok: false, stands: expect.anything() })
      expect(await send(first, { ...seen[first], ...late.stands })).toMatchObject({ ok: true })
    },
  )

  /** Colleagues who report what they have made themselves don't stop each other. */
  const OWN_WORK = ['POST /asm/report', 'POST /asm/line', 'POST /asm/simple']
  const newKey = () => randomBytes(18).toString('hex')
  const endpointOf = (key: string) => entered.find(([each]) => each === key)![1]
  const none = ({ properties }: TSchema) =>
    Object.fromEntries(
      Object.keys(properties).flatMap((name) => (properties[name].type === 'string' ? [] : [[name, 0]])),
    )
})

/**
 * What people do send twice: files, a further visitor's link, and one more lesson for the assistant. Any other new record
 * has to be noticed: where the answer doesn't name it, by `again: true`.
 */
const SENT_TWICE = [
  'POST /ai/learn',
  'POST /files',
  'POST /meet/file/upload',
  'POST /park/access/visitor/invite',
  'POST /shop/upload',
]
/** Whatever somebody does, it may leave rows here. */
const LOGS = /^(audit_log|just_entered|known_devices|notices|org_log|sessions)$/

/** What deletes adds nothing, and would take away what others need. */
const DELETES = /del|remove|clear|reset|kick/

test('a new record keeps each text, and whoever enters it once more is asked whether it is meant', async () => {
  const adding = new Set<string>()
  const lost: string[] = []
  let count = 0
  const held = heldIn(await recordsOf(COMPANY))
  for (const [key, { body, run, stands, again }] of guarded) {
    const isAdding = run && !stands && again !== false && !body?.properties?.was
    if (!isAdding || key.startsWith('GET ') || DELETES.test(key)) continue
    const token = await enter(COMPANY, OTHER)
    const send = async (fields: object) => {
      await writtenTables()
      const { ok, twin } = await app.call(key.replace(/:\w+/g, '1'), {
        token,
        body: { ...fields, twins: {} },
      })
      const written = [...(await writtenTables())].filter(([table]) => !LOGS.test(table))
      const adds = ok && written.some(([, grown]) => grown > 0)
      return { adds, isAsked: twin?.id.startsWith('again'), written }
    }
    for (const fields of body ? bodiesFrom(held, key, body) : [{}]) {
      if (!(await send(fields)).adds) continue
      const { adds, isAsked } = await send(fields)
      if (adds) adding.add(key)
      if (!adds && !isAsked) continue
      for (const name of body ? told(key, body) : []) {
        if (body!.properties[name].type !== 'string') continue
        const text = `改${++count}`
        const { adds, written } = await send({ ...fields, [name]: text })
        const rows = await Promise.all(written.map(([table]) => raw(`select * from ${table}`)))
        if (adds && !JSON.stringify(rows).includes(text)) lost.push(`${key} ${name}`)
      }
      break
    }
  }
  expect([...adding].toSorted()).toEqual(SENT_TWICE)
  expect(lost).toEqual([])
})

const readable = () =>
  new Map([...queryNames].filter(([key]) => key.startsWith('GET ') && !key.includes(':')))

test('what is answered has each field that the contract promises', async () => {
  const reads = readable()
  const replies = []
  // The second company has what the edits and actions above have added.
  for (const company of [COMPANY, OTHER_COMPANY]) {
    const token = await app.signIn('admin', company)
    replies.push(...(await repliesTo((key) => app.call(key, { token }), reads)))
  }
  const answered = new Set(replies.map(({ place }) => place))
  expect(unfitting(replies, 'what is answered')).toEqual([])
  expect(answered.size).toBeGreaterThan(0.9 * reads.size)
})

/** Each row gets a field that `othersSee` doesn't name, as a new one is. */
test('what a list hides from somebody is in no other reply to them', async () => {
  const hiding = [...sources].flatMap(([name, { othersSee }]) => (othersSee ? name : []))
  for (const list of hiding) {
    await raw(
      `update list_versions set version = version + 1 where company = ${COMPANY} and list = '${list}'`,
    )
    await raw(`update list_rows set data = '{"unnamed":"${SECRET} ${list}",' || substr(data, 2), version = (
      select version from list_versions as now where now.company = list_rows.company and now.list = list_rows.list)
      where company = ${COMPANY} and list = '${list}' and data is not null`)
  }
  await raw(`update members set see_price = 0 where company = ${COMPANY}`)
  const token = await app.signIn('manager')
  const replies = await repliesTo((key) => app.call(key, { token }), readable())
  const shown = groupBy(replies, ({ place }) => place)
  const faults = []
  for (const list of hiding) {
    const secret = `${SECRET} ${list}`
    if (JSON.stringify(await app.call(`GET /lists?${list}=`, { token })).includes(secret)) continue
    for (const [key, own] of shown)
      if (own.some(({ json }) => json.includes(secret))) faults.push(`${key} shows ${list}`)
  }
  expect(faults, 'Answer with what `shown` gives of the list').toEqual([])
})

describe('bad input never gives a server error', () => {
  // Reads come last, so that they meet whatever the changes have stored.
  const isRead = ([key]: [string, unknown]) => Number(key.startsWith('GET '))
  beforeAll(() => vi.spyOn(console, 'warn').mockReturnValue().mockRestore)

  test.each(all.toSorted((a, b) => isRead(a) - isRead(b)))('%s', async (key, endpoint) => {
    const body = JSON.stringify(bodyOf(endpoint))
    const requests = [
      ...(body ? badBodies(bodyOf(endpoint)) : []).map((body) => ({ path: pathOf(key), body })),
      ...badAddresses(key).map((path) => ({ path, body })),
    ]
    const faults = []
    let token = await enter(OTHER, OTHER)
    for (const { path, body } of requests) {
      let reply = await app.call(path, { token, body })
      // The request before has ended the session, or taken its rights.
      if ([401, 403].includes(reply.status))
        reply = await app.call(path, { token: (token = await enter(OTHER, OTHER)), body })
      if (reply.status >= 500) faults.push(`${path} ${body ?? ''}`.replace(/\w{100,}|[[\]]{100,}/g, '…'))
    }
    expect(faults).toEqual([])
  })
})

/** The request's address with one bad value in its path or its query, and with each query name twice. */
function badAddresses(key: string) {
  const inPath = (key.match(/:\w+/g) ?? []).flatMap((name) =>
    BAD_IN_ADDRESS.map((bad) => pathOf(key.replace(name, bad))),
  )
  const inQuery = [...queryNames.get(key)!].flatMap((name) =>
    [...BAD_IN_ADDRESS, `1&${name}=2`].flatMap((bad) => [`?${name}=${bad}`, queryOf(key, { [name]: bad })]),
  )
  return [...inPath, ...[...new Set(['', ...inQuery])].map((query) => pathOf(key) + query)]
}

/** Every query name that the endpoint has read so far, with the key of company KEY's rows unless `given` has another. */
function queryOf(key: string, given: Record<string, string> = {}) {
  const pairs = [...queryNames.get(key)!].map((name) => `${name}=${given[name] ?? KEY}`)
  return pairs.length ? `?${pairs.join('&')}` : ''
}

/** A new session for each request, since some requests end it, or the membership. At company OTHER it is the owner's. */
async function enter(company: number, user: number) {
  const token = Math.random().toString(36)
  await app.database.change(async ({ sql }) => {
    if (company === OTHER) {
      await sql`delete from members where company = ${OTHER}`
      await sql`insert into members (company, user_id, name, role, owner) values (${OTHER}, ${user}, '乙', 'admin', 1)`
    }
    if (company === COMPANY)
      await sql`insert into members (company, user_id, name, role) values (${COMPANY}, ${user}, '乙', 'admin')
        on conflict (company, user_id) do update set role = 'admin'`
    await sql`
      insert into sessions (token, user_id, company, device_type, device_id, device_name, created_at, last_at)
      values (${hashOf(token)}, ${user}, ${company}, 'pc', '', '', 0, 0)`
  })
  return token
}

const pathOf = (key: string) => key.replace(/:\w+/g, String(KEY))
const bodyOf = ({ body }: AnyEndpoint) => body && make(body)

/** Where it may, each value is the key of company KEY's rows. */
const make = (schema: TSchema) => valueFor(schema, { text: String(KEY), number: KEY })

interface Column {
  tbl: string
  name: string
  type: string
  is_key: number
  has_default: number
}

async function readTables() {
  const columns = await raw<Column>(
    process.env.ENGINE === 'postgres'
      ? `select c.table_name as tbl, c.column_name as name, c.data_type as type,
          (c.column_default is not null)::int as has_default,
          (exists (select 1 from information_schema.key_column_usage k
            where k.table_name = c.table_name and k.column_name = c.column_name))::int as is_key
        from information_schema.columns c where c.table_schema = 'public' order by 1, c.ordinal_position`
      : `select m.name as tbl, c.name, c.type, c.dflt_value is not null as has_default,
          exists (select 1 from pragma_index_list(m.name) i, pragma_index_info(i.name) k
            where i."unique" = 1 and k.name = c.name) or c.pk > 0 as is_key
        from sqlite_master m, pragma_table_info(m.name) c where m.type = 'table' order by 1, c.cid`,
  )
  return groupBy(columns, ({ tbl }) => tbl)
}

async function plant(table: string, columns: Column[]) {
  const valueOf = ({ name, type, is_key, has_default }: Column) => {
    const given = VALUES[`${table}.${name}`] ?? VALUES[name]
    if (given !== undefined) return `'${given}'`
    if (has_default) return undefined
    if (/blob|bytea/i.test(type)) return `'${SECRET}'`
    if (is_key || !/text/i.test(type)) return `'${KEY}'`
    const place = `${table}.${name}`
    return place === 'list_rows.data' || place in JSON_COLUMNS ? `'{"secret":"${SECRET}"}'` : `'${SECRET}'`
  }
  const filled = columns.filter((column) => valueOf(column) !== undefined)
  const names = filled.map(({ name }) => `"${name}"`)
  await raw(`insert into ${table} (${names}) values (${filled.map(valueOf)})`)
}

/** The rows of company KEY as a text for each table, apart from sessions and from what is the asking person's own. */
async function dump(user = OTHER, names = [...tables.keys()]) {
  const dumped = new Map<string, string>()
  for (const table of names) {
    const owner = ownerOf(table)
    if (!owner || table === 'sessions' || (table === 'users' && user === KEY)) continue
    const own = await raw(`select * from ${table} where ${owner} = '${KEY}'`)
    dumped.set(
      table,
      own
        .map((row) => `${table} ${JSON.stringify(row)}`)
        .toSorted()
        .join('\n'),
    )
  }
  return dumped
}

/** What a company's tables and lists hold. */
async function recordsOf(company: number) {
  const records: { place: string; data: object }[] = []
  for (const [table, columns] of tables) {
    if (LOGS.test(table) || !columns.some(({ name }) => name === 'company')) continue
    const rows = await raw(`select * from ${table} where company = '${company}'`)
    // The engines answer in orders of their own.
    for (const row of rows.toSorted((a, b) => (JSON.stringify(a) < JSON.stringify(b) ? -1 : 1))) {
      const fields = Object.entries(row).map(([name, value]) => {
        const isJson = `${table}.${name}` in JSON_COLUMNS || `${table}.${name}` === 'list_rows.data'
        return [name, isJson && value ? JSON.parse(String(value)) : value]
      })
      records.push({ place: String(row.list ?? table), data: Object.fromEntries(fields) })
    }
  }
  return records
}

/** The column that tells whose row it is. */
function ownerOf(table: string) {
  return ['company', 'id'].find((name) => tables.get(table)!.some((column) => column.name === name))
}

function difference(before: string, after: string) {
  const [old, now] = [before.split('\n'), after.split('\n')]
  return JSON.stringify({
    gone: old.filter((row) => !now.includes(row)),
    come: now.filter((row) => !old.includes(row)),
  })
}

const texts = new Map<string, TemplateStringsArray>()

/** Runs a text that is put together here. Each one is kept, so that it is prepared once. */
function raw<Row = Record<string, unknown>>(text: string): Promise<Row[]> {
  if (!texts.has(text)) texts.set(text, Object.assign([text], { raw: [text] }))
  return app.database.change(({ sql }) => sql<Row>(texts.get(text)!))
}
