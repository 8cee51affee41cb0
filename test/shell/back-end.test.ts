/** The back end as it runs at a company: stopped, killed and started again. */
import { once } from 'node:events'
import { request } from 'node:http'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { startPostgres } from '../../server/testing/postgres'
import { newDatabase } from '../../server/testing/postgres-database'
import { newStore } from '../../server/testing/materials'
import { type BackEnd, launch, newFolder, send, signIn, start, stop } from '../back-ends'

/** The names of the warehouses that the test has added to the six of the demonstration. */
async function added(backEnd: BackEnd, token: string): Promise<string[]> {
  const { data } = await send(backEnd, 'GET /lists/window?list=warehouses', token)
  return data.rows.slice(0, -6).map(({ name }: { name: string }) => name)
}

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
        const reply = await send(first, 'POST /wms/warehouse/save', token, newStore(id))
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
  const kept = new Set(await added(second, token))
  expect(acknowledged.filter((id) => !kept.has(id))).toEqual([])
})

test('a setting that can’t be used ends the start with a sentence', async () => {
  const first = await start({ DATA_DIR: newFolder() })
  const { port } = new URL(first.address)
  for (const [settings, advice] of [
    [{ PORT: port }, `端口 ${port} 已被占用，可以换一个：PORT=${Number(port) + 1} npm start`],
    [{ PORT: '80808' }, 'PORT 必须是 1 到 65535 的端口号，例如 8080'],
    [{ HOST: '192.0.2.1' }, 'HOST=192.0.2.1 不是本机的网络地址'],
    [{ DEVICE_NETWORKS: '192.168.1/24' }, 'DEVICE_NETWORKS 格式不正确'],
    [{ DATABASE_URL: 'postgres://me:p#ss@localhost/x' }, 'DATABASE_URL 格式不正确'],
  ] as [Record<string, string>, string][]) {
    const { process, said } = await start({ DATA_DIR: newFolder(), ...settings })
    expect(said).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d ❌ [^\n]+\n$/)
    expect([said.includes(advice), process.exitCode]).toEqual([true, 1])
  }
})

test('a data folder serves one back end at a time, also after a kill', async () => {
  const settings = { DATA_DIR: newFolder() }
  const first = await start(settings)
  expect((await start(settings)).said).toContain('同一目录只能启动一个')
  await stop(first, 'SIGKILL')
  expect((await start(settings)).address).not.toBe('')
})

test('a back end that is up before its database waits for it', async () => {
  const server = await startPostgres()
  onTestFinished(server.remove)
  await server.stop()
  const early = launch({ DATABASE_URL: server.url, DATA_DIR: newFolder() })
  await expect.poll(() => early.said).toContain('数据库暂时无法连接')
  await server.start()
  await early.ready
  expect(early.said).toMatch(/数据库已恢复连接.*\/factory\//s)
  const refused = await start({ DATABASE_URL: `${server.url}-none`, DATA_DIR: newFolder() })
  expect(refused.said).toContain('数据库拒绝连接，请检查 DATABASE_URL')
})

test('stopping waits for a slow upload', async () => {
  const settings = { DATA_DIR: newFolder() }
  const first = await start(settings)
  const token = await signIn(first)
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  // The back end says that it has begun to read.
  const asking = { ...headers, expect: '100-continue' }
  const upload = request(`${first.address}/api/wms/warehouse/save`, { method: 'POST', headers: asking })
  const body = JSON.stringify(newStore('slow'))
  upload.flushHeaders()
  await once(upload, 'continue')
  upload.write(body.slice(0, 20))
  const stopped = stop(first, 'SIGTERM')
  await pause(12_000)
  upload.end(body.slice(20))
  const [response] = await once(upload, 'response')
  expect(response.statusCode).toBe(200)
  response.resume()
  await stopped
  const second = await start(settings)
  expect(await added(second, token)).toEqual(['slow'])
})

test('stopping answers the requests under way', async () => {
  const settings = { DATA_DIR: newFolder() }
  const first = await start(settings)
  const token = await signIn(first)
  const changes = Array.from({ length: 50 }, (_, i) =>
    send(first, 'POST /wms/warehouse/save', token, newStore(`L${i}`)),
  )
  await Promise.race(changes)
  await stop(first, 'SIGTERM')
  expect(first.process.exitCode).toBe(0)
  const replies = await Promise.allSettled(changes)
  const answered = replies.filter((reply) => reply.status === 'fulfilled' && reply.value.ok)
  const third = await start(settings)
  expect(await added(third, token)).toHaveLength(answered.length)
})

test('two back ends on one PostgreSQL serve one company', async () => {
  const { url: DATABASE_URL } = await newDatabase()
  // Both at once on an empty database, each with a folder of its own, as on two machines.
  const both = await Promise.all([1, 2].map(() => start({ DATABASE_URL, DATA_DIR: newFolder() })))
  const [one, two] = both as [BackEnd, BackEnd]

  const tokens = [await signIn(one), await signIn(two, '13800000002')]
  expect(await send(two, 'GET /me', tokens[0])).toMatchObject({ ok: true, data: { user: { id: 1 } } })

  const book = (i: number, kind: string, qty: number) =>
    send(both[i % 2]!, 'POST /wms/doc/book', tokens[0], {
      kind,
      sku: 'P-001',
      qty,
      wh: 'WH-04',
      loc: 'A-01',
      // The very same once more would be asked about.
      rel: `领料 ${i}`,
      by: '',
    })
  await book(0, '入库', 50)
  const replies = await Promise.all(Array.from({ length: 200 }, (_, i) => book(i, '出库', 1)))
  expect(replies.filter(({ ok }) => ok)).toHaveLength(50)
  expect(replies.filter(({ msg }) => msg?.startsWith('出库数量超出现有库存'))).toHaveLength(150)
  const { list } = (await send(one, 'GET /wms/docs?wh=WH-04', tokens[1])).data
  expect(new Set(list.map(({ no }: { no: string }) => no)).size).toBe(51)
  const { rows } = (await send(two, 'GET /lists?stock=', tokens[0])).data.stock
  expect(rows.at(-1)[1]).toMatchObject({ sku: 'P-001', wh: 'WH-04', qty: 0 })
})
