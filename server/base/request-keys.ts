/**
 * A request that is sent twice counts once. The client gives each POST and PUT a key in the header `Idempotency-Key`,
 * and sends the same key again when it got no answer. The back end stores the first answer and repeats it.
 */
import { hash } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import type { FastifyRequest } from 'fastify'
import { DAY } from '../../api/times'
import { type Change, type Database, onlyReads, type Sql } from './database'
import { pruning } from './jobs'
import { Refusal, refuse } from './refusal'
import { envelopeOf, File, type Outcome } from './replies'
import { decipher, encipher } from './secrets'

export const answersTables = [
  // `answer` is null while an endpoint with `steps` is still working on the request.
  `create table answers (request text primary key, at bigint not null, answer text);
  create index answers_by_age on answers (at)`,
]

/** Long enough for a phone that lost a reply just before the New Year's holidays. */
const KEPT = 21 * DAY

export const pruneAnswers = pruning((sql, now) => sql`delete from answers where at < ${now - KEPT}`)

type Changing = Pick<Database, 'sql' | 'change'>

/** A request that came with a key. */
export interface Keyed {
  key: string
  /** The name of its row in `answers`. */
  id: string
  /** Enciphers its answer, which may hold a token or a password. Only the request itself can give this. */
  secret: Buffer
}

/** The same key from another person, to another path or with another body is another request. */
export function keyedOf({ headers, caller, method, url, body }: FastifyRequest): Keyed | undefined {
  const key = headers['idempotency-key']
  if (key === undefined || method === 'GET' || method === 'HEAD') return undefined
  if (typeof key !== 'string' || !/^[\w-]{24,100}$/.test(key)) refuse('请求格式有误', 400)
  // An open endpoint has no caller, but may check a token of its own.
  const sender = caller?.user ?? headers.authorization
  const isLong = Number(headers['content-length']) > LONG
  const whole = JSON.stringify(
    [key, caller?.company, sender, method, url, body],
    isLong ? shortened : undefined,
  )
  const digest = hash('sha512', whole, 'buffer')
  // The client's keys begin with the time, so new rows go to the end of the index, where writing is cheapest.
  return { key, id: key.slice(0, 9) + digest.toString('base64url', 0, 18), secret: digest.subarray(32) }
}

/** A video is told from another one by its length and its ends: everybody else waits while all of it is hashed. */
const LONG = 1_000_000
const END = 50_000
const shortened = (_: string, value: unknown) =>
  typeof value === 'string' && value.length > 2 * END
    ? [value.length, value.slice(0, END), value.slice(-END)]
    : value

/**
 * Runs `work` and stores its answer in the same transaction. A repeated request runs too, then finds its row taken and
 * is undone. That way the usual request costs one insert and no lookup.
 */
export async function changeOnce(
  database: Changing,
  keyed: Keyed,
  work: (change: Change) => Promise<Outcome>,
): Promise<Outcome> {
  try {
    const { outcome, isStored } = await database.change(async (change) => {
      const watched = watch(change)
      const outcome = await work(watched.change)
      // A POST that only reads may safely run again, and its answer may be large.
      if (!watched.hasChanged()) return { outcome, isStored: false }
      // Fails where the request was repeated.
      await change.sql`insert into answers (request, at, answer) values (${keyed.id}, ${Date.now()}, ${pack(outcome, keyed)})`
      return { outcome, isStored: true }
    })
    return isStored ? outcome : ((await storedAnswer(database, keyed)) ?? outcome)
  } catch (error) {
    // The second run may also have been refused because of the first one: "already approved".
    const first = await storedAnswer(database, keyed)
    if (first) return first
    throw error
  }
}

function watch(change: Change) {
  let changed = false
  const watched: Change = {
    ...change,
    sql(text, ...values) {
      changed ||= !onlyReads(text)
      return change.sql(text, ...values)
    },
    after(effect) {
      changed = true
      change.after(effect)
    },
  }
  return { change: watched, hasChanged: () => changed }
}

/** How long after the first request began a repeated one still waits for its answer. */
const PATIENCE = 30_000
const UNKNOWN = envelopeOf(new Refusal('上次提交的结果未能确认，请先刷新核对，再决定是否重试', 409))

/**
 * For work that has no single transaction and can't be undone. The request claims its row first, and a repeated one
 * waits for the answer. Work that broke off halfway is not run again: the user is asked to look at the result.
 */
export async function stepsOnce(database: Changing, keyed: Keyed, work: () => Promise<Outcome>) {
  while (!(await database.change(({ sql }) => claim(sql, keyed, null)))) {
    const first = await awaitAnswer(database, keyed)
    if (first) return first
  }
  try {
    const outcome = await work()
    await settle(database, keyed, outcome)
    return outcome
  } catch (error) {
    if (!(error instanceof Refusal)) await settle(database, keyed, UNKNOWN)
    // "Try again later" must not be repeated later, and a stranger who is over a limit must not fill the table.
    else await settle(database, keyed, error.status === 429 || error.status > 500 ? null : envelopeOf(error))
    throw error
  }
}

/** False when the request has a row already. */
async function claim(sql: Sql, { id }: Keyed, answer: string | null) {
  const rows = await sql`insert into answers (request, at, answer) values (${id}, ${Date.now()}, ${answer})
    on conflict (request) do nothing returning at`
  return rows.length > 0
}

/** Stores the answer, or gives up the claim. The work is done by now, so the caller gets its answer even if this fails. */
async function settle({ change }: Changing, keyed: Keyed, outcome: Outcome | null) {
  await change(({ sql }) =>
    outcome
      ? sql`update answers set answer = ${pack(outcome, keyed)} where request = ${keyed.id}`
      : sql`delete from answers where request = ${keyed.id}`,
  ).catch((error) => console.error('answer not stored', error))
}

/** Undefined when the first request gave up its claim. */
async function awaitAnswer(database: Changing, keyed: Keyed) {
  for (;;) {
    const row = await rowOf(database, keyed)
    if (!row) return undefined
    if (row.answer !== null) return unpack(row.answer, keyed)
    if (row.at < Date.now() - PATIENCE) return UNKNOWN
    await pause(100)
  }
}

async function storedAnswer(database: Changing, keyed: Keyed) {
  const answer = (await rowOf(database, keyed))?.answer
  return typeof answer === 'string' ? unpack(answer, keyed) : undefined
}

async function rowOf({ sql }: Changing, { id }: Keyed) {
  const [row] = await sql<{ at: number; answer: string | null }>`
    select at, answer from answers where request = ${id}`
  return row
}

/** The most frequent answer holds nothing to hide, and is stored as an empty text. */
const DONE = { status: 200, json: '{"ok":true,"data":null}' }

function pack(outcome: Outcome, { secret }: Keyed) {
  if (outcome instanceof File)
    return encipher(
      JSON.stringify({ ...outcome, bytes: Buffer.from(outcome.bytes).toString('base64') }),
      secret,
    )
  return outcome.json === DONE.json ? '' : encipher(JSON.stringify(outcome), secret)
}

function unpack(answer: string, { secret }: Keyed): Outcome {
  if (!answer) return DONE
  const stored = JSON.parse(decipher(answer, secret))
  return 'bytes' in stored ? new File(stored.type, Buffer.from(stored.bytes, 'base64'), stored.name) : stored
}
