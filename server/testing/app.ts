/** The whole back end on a fresh database of the engine under test, and requests as each of its people. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'
import type { Api, BesideOf, DataOf, Reply } from '../../api/contract'
import type { TwinAnswers } from '../../api/same-event'
import { buildApp } from '../app'
import { type Database, openDatabase } from '../base/database'
import { refuseForeignData } from '../base/upgrades'
import { ensureDemo } from '../demo'
import { tables, upgrades } from '../subsystems'
import { newDatabase } from './postgres-database'
import { refuseUnknownJson } from './stored-json'
import { unseen } from './unseen'

export const PASSWORD = 'demo-pass-1'
/** The demonstration company, and the other company of the same people. */
export const COMPANY = 8
export const OTHER_COMPANY = 9
export const PHONES = { admin: '13800000001', manager: '13800000002', staff: '13800000003' }

export interface TestApp {
  database: Database
  fastify: ReturnType<typeof buildApp>
  /** A token of that person's session in that company. */
  signIn(role: keyof typeof PHONES, company?: number): Promise<string>
  /** Sends a request of the contract: `call('PUT /member/7', { token, body })`. */
  call<Key extends string>(key: Key, request?: Asked): Promise<Answer<Key>>
  /** `call` of a second back end on the same database, where the engine serves several. */
  callBeside(): Promise<TestApp['call']>
  close(): Promise<void>
}

interface Asked {
  token?: string
  /** A text is sent as it stands. */
  body?: unknown
  requestKey?: string
  /** Its user says that it corrects what was taken back in an earlier month. */
  corrects?: true
}

type KeyOf<Key extends string> = Key extends `${infer Path}?${string}` ? Path : Key
type Answer<Key extends string> = (KeyOf<Key> extends keyof Api
  ? Reply<DataOf<KeyOf<Key>>, BesideOf<KeyOf<Key>>>
  : Reply<any, any>) & { status: number }

/** On a fresh database, unless `place` has one. */
export async function openTestApp(place?: Place): Promise<TestApp> {
  place ??= await freshDatabase()
  const database = await openDatabase(place)
  await refuseForeignData(database, tables, upgrades)
  await database.migrate(tables)
  await ensureDemo(database, PASSWORD)
  const app = buildApp(database)
  const call = callerOf(app)
  const beside: { close(): Promise<unknown> }[] = []

  return {
    database,
    fastify: app,
    call: call as TestApp['call'],
    async callBeside() {
      if (!place.url) return call as TestApp['call']
      const database = await openDatabase(place)
      const second = buildApp(database)
      beside.push(second, database)
      return callerOf(second) as TestApp['call']
    },
    async signIn(role, company = COMPANY) {
      const device = { device_type: 'pc', device_id: `${role}${company}`, device_name: '测试' }
      const login = await call('POST /auth/login', {
        body: { loginType: 'password', account: PHONES[role], password: PASSWORD, ...device },
      })
      const picked = await call('POST /auth/pick', {
        body: { ticket: login.data.ticket, companyId: company, ...device },
      })
      return picked.data.token
    },
    async close() {
      for (const each of [...beside, app, database]) await each.close()
      if (place.folder) refuseUnknownJson(place.folder)
      await place.drop()
    },
  }
}

function callerOf(app: TestApp['fastify']) {
  /** Whoever is asked whether it is what a colleague has entered says no, unless the body has its own `twins`. */
  async function call(key: string, asked: Asked = {}) {
    const body = (asked.body ?? {}) as object
    const twins: TwinAnswers = {}
    for (;;) {
      const reply = await callSeen(key, asked)
      if (!reply.twin || typeof body === 'string' || 'twins' in body) return reply
      twins[reply.twin.id] = asked.corrects && reply.twin.id.startsWith('mistake') ? 'same' : 'other'
      asked = { ...asked, body: { ...body, twins } }
      if (Object.keys(twins).length > 50) throw new Error(`${key} goes on asking`)
    }
  }

  /** A body without `seen` is sent as by somebody who has just opened the form. */
  async function callSeen(key: string, asked: Asked) {
    const seen = unseen(key.split('?')[0]!, asked.body)
    if (!seen) return answer(key, asked)
    const send = (now: object) =>
      answer(key, { ...asked, body: { ...(asked.body as object), seen: { ...seen, ...now } } })
    const reply = await send({})
    return reply.stands ? send(reply.stands) : reply
  }

  async function answer(key: string, { token = '', body, requestKey }: Asked) {
    const [method, path] = key.split(' ') as ['GET' | 'POST' | 'PUT', string]
    const response = await app.inject({
      method,
      url: `/api${path}`,
      headers: {
        ...(token && { authorization: `Bearer ${token}` }),
        ...(requestKey && { 'idempotency-key': requestKey }),
        ...(method !== 'GET' && { 'content-type': 'application/json' }),
      },
      payload: method === 'GET' ? undefined : ((body ?? {}) as object),
    })
    const isEnvelope = String(response.headers['content-type']).includes('json')
    return {
      status: response.statusCode,
      ...(isEnvelope ? response.json() : { ok: response.statusCode < 300 }),
    }
  }

  return call
}

/** One back end for all tests of a file, and a token of each of its people. */
export async function shareTestApp() {
  const app = await openTestApp()
  afterAll(() => app.close())
  const [admin, manager, staff] = [
    await app.signIn('admin'),
    await app.signIn('manager'),
    await app.signIn('staff'),
  ]
  return { ...app, admin, manager, staff }
}

export interface Place {
  url: string
  folder: string
  drop(): Promise<void>
}

/** An empty database of the engine under test. `npm run older-rows` wants to read it when its test has ended. */
export async function freshDatabase(): Promise<Place> {
  if (process.env.ENGINE === 'postgres') return { ...(await newDatabase()), folder: '' }
  const { KEPT_DATABASES } = process.env
  const folder = mkdtempSync(join(KEPT_DATABASES || tmpdir(), 'factory-test-'))
  const drop = async () => {
    if (!KEPT_DATABASES) rmSync(folder, { recursive: true, force: true })
  }
  return { url: '', folder, drop }
}
