/** The back end as it runs at a company: in processes of its own, stopped, killed and started again. */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { RowChanges } from '../../api/shell/records'
import type { Reply } from '../../api/contract'
import { newDatabase } from '../../server/testing/postgres-database'

const PASSWORD = 'demo-pass-1'

interface BackEnd {
  address: string
  process: ChildProcess
  /** What it has printed. */
  said: string
}

const started: BackEnd[] = []
const folders: string[] = []
afterEach(async () => {
  await Promise.all(started.splice(0).map((each) => stop(each, 'SIGKILL')))
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true })
})

function newFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'factory-back-end-'))
  folders.push(folder)
  return folder
}

async function start(settings: Record<string, string>): Promise<BackEnd> {
  const child = spawn(process.execPath, ['dist/server/main.js'], {
    env: { ...process.env, PORT: '0', DATABASE_URL: '', DEMO_PASSWORD: PASSWORD, ...settings },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const backEnd = { address: '', process: child, said: '' }
  started.push(backEnd)
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (backEnd.said += text))
  await Promise.race([once(child.stdout, 'data'), once(child, 'close')])
  backEnd.address = /http:\S+:\d+/.exec(backEnd.said)?.[0] ?? ''
  return backEnd
}

async function stop({ process: child }: BackEnd, signal: NodeJS.Signals) {
  if (child.exitCode !== null || child.signalCode !== null) return
  child.kill(signal)
  await once(child, 'exit')
}

async function send({ address }: BackEnd, key: string, token = '', body?: unknown): Promise<Reply<any>> {
  const [method, path] = key.split(' ')
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const response = await fetch(`${address}/api${path}`, { method, headers, body: JSON.stringify(body) })
  return response.json()
}

async function signIn(backEnd: BackEnd, account = '13800000001') {
  const device = { device_type: 'pc', device_id: `${account} test`, device_name: '' }
  const login = { loginType: 'password', account, password: PASSWORD, ...device }
  const { data } = await send(backEnd, 'POST /auth/login', '', login)
  const picked = await send(backEnd, 'POST /auth/pick', '', { ticket: data.ticket, companyId: 8, ...device })
  return picked.data.token as string
}

const leave = (id: string, row: Partial<RowChanges['rows'][number]>) => ({
  kind: 'leaves',
  once: `change ${id}`,
  rows: [{ id, set: {}, ...row }],
  gone: [],
})

test('every acknowledged change outlives a kill', async () => {
  const settings = { DATA_DIR: newFolder() }
  const first = await start(settings)
  const token = await signIn(first)
  const acknowledged: string[] = []
  let lost = 0
  /** Fifty people who save twenty times each, one after another. */
  async function save(person: number) {
    for (let i = 0; i < 20; i++) {
      const id = `L${person}-${i}`
      try {
        const reply = await send(first, 'POST /biz/store', token, leave(id, { place: 'last' }))
        if (reply.ok) acknowledged.push(id)
      } catch {
        lost++
      }
      if (acknowledged.length === 300) first.process.kill('SIGKILL')
    }
  }
  await Promise.all(Array.from({ length: 50 }, (_, person) => save(person)))
  expect(acknowledged.length + lost).toBe(1000)
  expect(lost).toBeGreaterThan(0)

  const second = await start(settings)
  const { data } = await send(second, 'GET /biz/store?kind=leaves', token)
  const kept = new Set(data.leaves.map((row: { id: string }) => row.id))
  expect(acknowledged.filter((id) => !kept.has(id))).toEqual([])
})

test('stopping answers the requests under way, and says why a port can’t be had', async () => {
  const settings = { DATA_DIR: newFolder() }
  const first = await start(settings)
  const port = new URL(first.address).port
  const second = await start({ DATA_DIR: newFolder(), PORT: port })
  expect(second.said.trim()).toBe(`端口 ${port} 已被占用，可以换一个：PORT=${Number(port) + 1} npm start`)

  const token = await signIn(first)
  const changes = Array.from({ length: 50 }, (_, i) =>
    send(first, 'POST /biz/store', token, leave(`L${i}`, { place: 'last' })),
  )
  await Promise.race(changes)
  await stop(first, 'SIGTERM')
  expect(first.process.exitCode).toBe(0)
  const replies = await Promise.allSettled(changes)
  const answered = replies.filter((reply) => reply.status === 'fulfilled' && reply.value.ok)
  const third = await start(settings)
  const { data } = await send(third, 'GET /biz/store?kind=leaves', token)
  expect(data.leaves).toHaveLength(answered.length)
})

test('two back ends on one PostgreSQL serve one company', async () => {
  const { url: DATABASE_URL } = await newDatabase()
  // Both at once on an empty database, each with a folder of its own, as on two machines.
  const both = await Promise.all([1, 2].map(() => start({ DATABASE_URL, DATA_DIR: newFolder() })))
  const [one, two] = both as [BackEnd, BackEnd]

  const tokens = [await signIn(one), await signIn(two, '13800000002')]
  expect(await send(two, 'GET /me', tokens[0])).toMatchObject({ ok: true, data: { user: { id: 1 } } })

  const replies = await Promise.all(
    Array.from({ length: 200 }, (_, i) => {
      const body = leave(`L${i}`, { place: 'last' })
      body.rows.push({ id: 'sum', set: {}, add: { days: i }, first: {} })
      return send(both[i % 2]!, 'POST /biz/store', tokens[(i >> 1) % 2], body)
    }),
  )
  expect(replies.filter((reply) => !reply.ok)).toEqual([])
  const { data } = await send(one, 'GET /biz/store?kind=leaves', tokens[1])
  expect(data.leaves).toHaveLength(201)
  expect(data.leaves.find(({ id }: { id: string }) => id === 'sum').row).toEqual({ days: (199 * 200) / 2 })
})
