/*
 * Sends requests with idempotency keys to small endpoints on a test database, and checks that
 * repeats do the work once and get the first answer again. `run` leaves three traces: a row in
 * `deeds`, an entry in `effects` and a random token in its answer, so a second run that counted
 * would show. The tests share the database, so each uses names of its own.
 */
import fastify from 'fastify'
import { afterAll, expect, test } from 'vitest'
import { shareTestApp } from '../testing/app'
import { type AnyEndpoint, File, refuse, serveEndpoints } from './endpoints'
import type { Change, Database } from './database'
import { newToken } from './caller'
import { runDueJobs } from './jobs'
import { pruneAnswers } from './request-keys'

const { database, admin, staff } = await shareTestApp()
await database.migrate({ test: ['create table deeds (name text not null)'] })

type Asked = Change & Pick<Database, 'change'> & { body: { name: string } }
/**
 * Endpoints pass the `sql` of their own change, so that the look and the insert belong to one
 * transaction.
 */
const count = async (name: string, sql = database.sql) =>
  (await sql`select name from deeds where name = ${name}`).length

/** Leaves a row each time that it counts, and answers something new each time. */
async function run({ sql, after, body }: Change & Pick<Asked, 'body'>) {
  await sql`insert into deeds (name) values (${body.name})`
  // A repeated `run` is undone by its transaction, and then this effect must not happen either.
  after(() => effects.push(body.name))
  return `secret ${newToken()}`
}
const effects: string[] = []
/**
 * Opens its change itself, so the key has to be claimed before the work begins instead of being
 * stored along with it.
 */
const steps = ({ change, body }: Asked) => change((change) => run({ ...change, body }))

const endpoints: Record<string, AnyEndpoint> = {
  'POST /run': { right: 'member', run },
  'PUT /open': { right: 'everyone', run },
  'POST /steps': { right: 'member', steps },
  'POST /open-steps': { right: 'everyone', steps },
  'POST /file': {
    right: 'member',
    run: async (asked: Asked) => new File('audio/wav', Buffer.from(await run(asked))),
  },
  'POST /only-once': {
    right: 'member',
    // A repeat that comes later finds the row and is refused; the first answer must still win over
    // that refusal.
    run: async (asked: Asked) => ((await count(asked.body.name, asked.sql)) ? refuse('已处理') : run(asked)),
  },
  'POST /if-new': {
    right: 'member',
    // Here the repeat writes nothing and ends well, so no insert into `answers` fails: the stored
    // answer has to be looked up all the same.
    run: async (asked: Asked) => ((await count(asked.body.name, asked.sql)) ? 'nothing to do' : run(asked)),
  },
}
/**
 * Fastify's usual limit of 1 MiB would turn away the long bodies below.
 */
const app = fastify({ bodyLimit: 2_000_000 })
/**
 * The row is committed before the parsing throws, so the work is done though the request fails.
 */
const broken = { right: 'member', steps: (asked: Asked) => steps(asked).then(() => JSON.parse('{')) }
serveEndpoints(app, database, { ...endpoints, 'POST /broken': broken } as never)
afterAll(() => app.close())

async function send(route: string, name: string, key: string, token = admin) {
  const [method, path] = route.split(' ') as ['POST', string]
  const headers = { authorization: `Bearer ${token}`, 'idempotency-key': key }
  const { statusCode, body } = await app.inject({ method, url: `/api${path}`, headers, payload: { name } })
  return `${statusCode} ${body}`
}

// Over 1,000,000 bytes, a long text is told by its length and its first and last 50,000
// characters. Both names have 1,200,001 characters and differ only in the last.
test('a long request that is sent again counts once, and one with another end is another', async () => {
  const [key, long] = [newToken(), 'x'.repeat(1_200_000)]
  const first = await send('POST /run', `${long}a`, key)
  expect(await send('POST /run', `${long}a`, key)).toBe(first)
  expect(await send('POST /run', `${long}b`, key)).not.toBe(first)
})

test.each(Object.keys(endpoints))('%s counts once, sent at the same moment and later', async (route) => {
  const key = newToken()
  const replies = await Promise.all([1, 2, 3].map(() => send(route, route, key)))
  replies.push(await send(route, route, key))
  expect(replies[0]).toMatch(/^200 .*secret/)
  expect(new Set(replies).size).toBe(1)
  expect(await count(route)).toBe(1)
  expect(effects.filter((name) => name === route)).toHaveLength(1)
})

test('another key, person or body is another request', async () => {
  const key = newToken()
  const replies = [
    await send('POST /run', 'a', key),
    await send('POST /run', 'a', newToken()),
    await send('POST /run', 'a', key, staff),
    await send('POST /run', 'b', key),
  ]
  expect(new Set(replies).size).toBe(4)
  // Three rows for `a`: the first, the one with a new key and the one from `staff`. The fourth
  // request left its row under `b`.
  expect(await count('a')).toBe(3)
})

test('steps that broke off, or whose back end died, are not run again', async () => {
  const key = newToken()
  expect(await send('POST /broken', 'broken', key)).toMatch(/^500/)
  expect(await send('POST /broken', 'broken', key)).toMatch(/^409 .*未能确认/)
  // A claim without an answer, a minute old, is what a back end that died leaves behind. It is
  // past the 30 seconds that a repeat waits, so the reply comes at once.
  await database.change(({ sql }) => sql`update answers set answer = null, at = at - 60000`)
  expect(await send('POST /broken', 'broken', key)).toMatch(/^409 .*未能确认/)
  expect(await count('broken')).toBe(1)
})

test('the database shows neither answer nor key, and forgets them after some weeks', async () => {
  const key = newToken()
  await send('POST /run', 'kept', key)
  const stored = () => database.sql<{ answer: string | null }>`select * from answers`
  const rows = await stored()
  // Text that was merely encoded as base64 would become readable here.
  const decoded = rows.map(({ answer }) => Buffer.from(answer ?? '', 'base64').toString())
  expect(JSON.stringify([rows, decoded])).not.toMatch(new RegExp(`secret|${key}`))

  // Answers are kept for 21 days, so 14 days remove none and 30 remove all.
  const afterDays = (days: number) => runDueJobs(database, { pruneAnswers }, Date.now() + days * 86_400_000)
  await afterDays(14)
  expect(await stored()).toHaveLength(rows.length)
  await afterDays(30)
  expect(await stored()).toEqual([])
})
