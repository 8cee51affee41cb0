/** What tests of the park begin with: a real company that has a gateway key, and stand-ins for the outside. */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, expect } from 'vitest'
import type { DataOf } from '../../api/contract'
import type { Job } from '../base/jobs'
import { OTHER_COMPANY, shareTestApp, type TestApp } from './app'

export const DOOR = {
  name: '正门',
  code: '',
  location: '',
  brand: 'generic',
  way: '刷卡',
  ip: '',
  port: 80,
  username: '',
  password: '',
}

export const GATEWAY_KEY = '0123456789abcdef01234567'

export async function sharePark() {
  const people = await shareTestApp()
  const as = (token: string) => {
    const call = <Key extends string>(key: Key, body?: unknown) => people.call(key, { token, body })
    /** The data of a request that has to succeed. */
    async function must<Key extends string>(key: Key, body?: unknown) {
      const reply = await call(key, body)
      expect(reply, key).toMatchObject({ ok: true })
      return reply.data as DataOf<Key extends `${infer Path}?${string}` ? Path : Key>
    }
    const notices = async (kind: string) =>
      (await must('GET /notice/list')).list.filter((each) => each.kind === kind)
    return { call, must, notices }
  }
  const admin = as(await people.signIn('admin', OTHER_COMPANY))
  await admin.must('POST /park/access/integration/save', {
    provider: 'http',
    was: {},
    now: { push_key: GATEWAY_KEY },
  })
  // Managers see the park only with a role of the company's own. One for everything doesn't make them the gate's guards.
  await people.database.change(async ({ sql }) => {
    await sql`insert into roles (company, id, name, note, perms) values (${OTHER_COMPANY}, 2, '总监', '', '["*"]')`
    await sql`update members set role_id = 2 where company = ${OTHER_COMPANY} and role = 'manager'`
  })
  return {
    app: people.fastify,
    database: people.database,
    admin,
    manager: as(await people.signIn('manager', OTHER_COMPANY)),
    staff: as(await people.signIn('staff', OTHER_COMPANY)),
    /** The administrator of the demonstration company. */
    elsewhere: as(people.admin),
    gateway: (path: string, body?: object, key = GATEWAY_KEY) => asGateway(people, path, body, key),
    /** Runs a job as if so many minutes had passed. */
    runAfter: (minutes: number, job: Job) =>
      people.database.change((change) => job.run(change, Date.now() + minutes * 60_000, people.database)),
  }
}

async function asGateway({ fastify: app }: TestApp, path: string, body: object | undefined, key: string) {
  const headers = { 'x-gw-key': key }
  const reply = await app.inject({
    method: body ? 'POST' : 'GET',
    url: `/api/park${path}`,
    headers,
    payload: body,
  })
  return { status: reply.statusCode, ...reply.json() }
}

/** A server on this machine that stands in for a device or a service. `answer` gives the body of its reply. */
export async function standIn(
  answer: (request: IncomingMessage, body: string, response: ServerResponse) => string,
) {
  const server = createServer(async (request, response) =>
    response.end(answer(request, await text(request), response)),
  )
  await once(server.listen(0, '127.0.0.1'), 'listening')
  afterAll(() => void server.close())
  const { port } = server.address() as AddressInfo
  return { port, address: `http://127.0.0.1:${port}` }
}
