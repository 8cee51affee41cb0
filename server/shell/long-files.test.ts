/** Files and backups that are longer than what is held for each reader. */
import { randomBytes } from 'node:crypto'
import { connect } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { findCaller } from '../base/caller'
import { openDatabase } from '../base/database'
import { COMPANY, freshDatabase, shareTestApp } from '../testing/app'
import { backupsTables } from '../org/backups'
import { piecesOf } from '../base/replies'
import { copyChatFile, dropFile, findFile, keepFile, pieceReader } from '../base/files'
import { filesTables, firstTables } from './files'

const app = await shareTestApp()
const bytes = randomBytes(3_500_000)
const address = await app.database.change(({ sql }) =>
  keepFile(sql, { company: COMPANY, user: 1 }, { type: 'video/mp4', name: '换版.mp4', bytes }),
)
const read = async (range?: string) => {
  const reply = await app.fastify.inject({ url: address, headers: range ? { range } : {} })
  return { status: reply.statusCode, range: reply.headers['content-range'], body: reply.rawPayload }
}

test.each([
  [undefined, 0, 3_499_999],
  ['bytes=0-', 0, 3_499_999],
  ['bytes=999999-1000000', 999_999, 1_000_000],
  ['bytes=2500000-9999999', 2_500_000, 3_499_999],
  ['bytes=3499999-', 3_499_999, 3_499_999],
])('of a long file, %s is answered', async (range, first, last) => {
  const { status, range: answered, body } = await read(range)
  expect([status, answered]).toEqual(range ? [206, `bytes ${first}-${last}/3500000`] : [200, undefined])
  expect(body.equals(bytes.subarray(first, last + 1))).toBe(true)
})

test('a long file is copied and deleted whole', async () => {
  const change = app.database.change
  const session = (await findCaller(app.database.sql, `Bearer ${app.staff}`))!
  const copy = await change((change) => copyChatFile({ ...change, session }, address))
  expect((await app.fastify.inject(copy)).rawPayload.equals(bytes)).toBe(true)

  await change(({ sql }) => dropFile(sql, COMPANY, copy))
  const id = copy.replace('/api/files/', '')
  expect(await app.database.sql`select place from file_pieces where file = ${id}`).toEqual([])
  expect((await app.fastify.inject(address)).rawPayload.equals(bytes)).toBe(true)
})

test('long files that were stored whole are kept piece by piece after an upgrade', async () => {
  const place = await freshDatabase()
  const database = await openDatabase(place)
  onTestFinished(async () => {
    await database.close()
    await place.drop()
  })
  const sizes = { short: 1_000_000, even: 2_000_000, long: 3_500_000 }
  const firstBackups = backupsTables.slice(0, 3)
  await database.migrate({ records: firstTables, files: filesTables.slice(0, 2), backups: firstBackups })
  await database.change(async ({ sql }) => {
    for (const [id, size] of Object.entries(sizes))
      await sql`insert into files (id, company, user_id, type, name, bytes, created_at)
        values (${id}, 1, 1, '', '', ${bytes.subarray(0, size)}, 0)`
    await sql`insert into backups (company, user_id, id, size, note, packed, created_at)
      values (1, 2, 3, ${bytes.length}, '', ${bytes}, 0)`
  })
  await database.migrate({ records: firstTables, files: filesTables, backups: backupsTables })
  const backup = []
  for await (const piece of piecesOf(pieceReader(database.sql, 'backup 1 2 3'), 0, bytes.length - 1))
    backup.push(piece)
  expect(Buffer.concat(backup).equals(bytes)).toBe(true)
  for (const [id, size] of Object.entries(sizes)) {
    expect((await findFile(database.sql, id))?.size).toBe(size)
    const stored = await database.sql<{ bytes: Uint8Array }>`select bytes from files where id = ${id}`
    const pieces = await database.sql<{ bytes: Uint8Array }>`
      select bytes from file_pieces where file = ${id} order by place`
    expect(pieces).toHaveLength(size > 1_000_000 ? Math.ceil(size / 1_000_000) : 0)
    const whole = Buffer.concat([...stored, ...pieces].map((piece) => piece.bytes))
    expect(whole.equals(bytes.subarray(0, size))).toBe(true)
  }
})

test('whoever takes nothing is read no more than a few pieces, and is closed', async () => {
  await app.fastify.listen({ port: 0, host: '127.0.0.1' })
  const { port } = app.fastify.server.address() as { port: number }
  const long = await app.database.change(({ sql }) =>
    keepFile(
      sql,
      { company: COMPANY, user: 1 },
      { type: 'video/mp4', name: '', bytes: randomBytes(20_000_000) },
    ),
  )
  const socket = connect(port, '127.0.0.1', () => socket.write(`GET ${long} HTTP/1.1\r\nhost: x\r\n\r\n`))
  socket.pause()
  const connections = () => new Promise((go) => app.fastify.server.getConnections((_, count) => go(count)))
  await expect.poll(connections).toBe(1)
  await expect.poll(connections, { timeout: 90_000, interval: 1000 }).toBe(0)
  socket.destroy()
})
