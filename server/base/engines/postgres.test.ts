import { expect, onTestFinished, test, vi } from 'vitest'
import { buildApp } from '../../app'
import { tables } from '../../subsystems'
import { startPostgres } from '../../testing/postgres'
import { openDatabase, Unavailable } from '../database'

const onPostgres = test.runIf(process.env.ENGINE === 'postgres')
const until = (holds: () => boolean) => expect.poll(holds, { timeout: 60_000, interval: 10 }).toBe(true)

onPostgres('ten restarts under eight writers lose no acknowledged change', { timeout: 300_000 }, async () => {
  const logs = [vi.spyOn(console, 'error').mockReturnValue(), vi.spyOn(console, 'log').mockReturnValue()]
  const server = await startPostgres()
  const database = await openDatabase({ url: server.url, folder: '' })
  const app = buildApp(database)
  const done = new AbortController()
  onTestFinished(async () => {
    done.abort()
    await app.close()
    await database.close()
    await server.remove()
    logs.forEach((log) => log.mockRestore())
  })
  await database.migrate({ ...tables, halves: ['create table halves (id text, half bigint)'] })
  const heard = new Set<unknown>()
  database.subscribe((_, id) => heard.add(id))

  const acknowledged: string[] = []
  const faults: unknown[] = []
  async function write(writer: number) {
    for (let i = 0; !done.signal.aborted; i++) {
      const id = `${writer}-${i}`
      try {
        await database.change(async ({ sql, after }) => {
          for (const half of [1, 2]) await sql`insert into halves (id, half) values (${id}, ${half})`
          after(() => database.publish('written', id))
        })
        acknowledged.push(id)
      } catch (error) {
        if (!(error instanceof Unavailable)) faults.push(error)
        await new Promise((go) => setTimeout(go, 10))
      }
    }
  }
  const writers = Array.from({ length: 8 }, (_, writer) => write(writer))
  const moreWritten = (than = acknowledged.length) => until(() => acknowledged.length > than + 40)
  const ask = () => app.inject('/api/files/none')

  for (let restart = 0; restart < 10; restart++) {
    await moreWritten()
    await server.stop()
    const meanwhile = await ask()
    expect([meanwhile.statusCode, meanwhile.json().msg]).toEqual([503, '数据库暂时无法连接，请稍后重试'])
    await server.start()
  }
  await moreWritten()
  done.abort()
  await Promise.all(writers)

  expect(faults).toEqual([])
  expect((await ask()).statusCode).toBe(404)
  const rows = await database.sql<{ id: string; n: number }>`select id, count(*) as n from halves group by id`
  const kept = new Set(rows.map(({ id }) => id))
  expect(acknowledged.filter((id) => !kept.has(id))).toEqual([])
  expect(rows.filter(({ n }) => n !== 2)).toEqual([])
  await until(() => acknowledged.every((id) => heard.has(id)))
})
