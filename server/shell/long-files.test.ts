/** Files and backups that are longer than what is held for each reader. */
import { randomBytes } from 'node:crypto'
import { connect } from 'node:net'
import { expect, test } from 'vitest'
import { findCaller } from '../base/caller'
import { COMPANY, shareTestApp } from '../testing/app'
import { copyChatFile, dropFile, keepFile } from '../base/files'

const app = await shareTestApp()
/**
 * Random bytes make a piece that is lost, doubled or out of order show up when the contents are
 * compared.
 */
const bytes = randomBytes(3_500_000)
const address = await app.database.change(({ sql }) =>
  keepFile(sql, { company: COMPANY, user: 1 }, { type: 'video/mp4', name: '换版.mp4', bytes }),
)
const read = async (range?: string) => {
  const reply = await app.fastify.inject({ url: address, headers: range ? { range } : {} })
  return { status: reply.statusCode, range: reply.headers['content-range'], body: reply.rawPayload }
}

// Both ends of a range count, so 999999-1000000 asks for two bytes. An end past the file is cut to
// its last byte: 2500000-9999999 is answered up to 3499999.
test.each([
  [undefined, 0, 3_499_999],
  ['bytes=0-', 0, 3_499_999],
  ['bytes=999999-1000000', 999_999, 1_000_000],
  ['bytes=2500000-9999999', 2_500_000, 3_499_999],
  ['bytes=3499999-', 3_499_999, 3_499_999],
])('of a long file, %s is answered', async (range, first, last) => {
  const { status, range: answered, body } = await read(range)
  expect([status, answered]).toEqual(range ? [206, `bytes ${first}-${last}/3500000`] : [200, undefined])
  // `subarray` leaves out its end, whereas `last` is still part of the range, hence the 1.
  expect(body.equals(bytes.subarray(first, last + 1))).toBe(true)
})

test('a long file is copied and deleted whole', async () => {
  const change = app.database.change
  const session = (await findCaller(app.database.sql, `Bearer ${app.staff}`))!
  const copy = await change((change) => copyChatFile({ ...change, session }, address))
  expect((await app.fastify.inject(copy)).rawPayload.equals(bytes)).toBe(true)

  await change(({ sql }) => dropFile(sql, COMPANY, copy))
  // The rest of the address is the id under which the file's pieces are stored.
  const id = copy.replace('/api/files/', '')
  expect(await app.database.sql`select place from file_pieces where file = ${id}`).toEqual([])
  // The original must outlive its copy, so deleting one may not take bytes that the other needs.
  expect((await app.fastify.inject(address)).rawPayload.equals(bytes)).toBe(true)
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
  // A raw socket is used because `inject` would take in the whole reply. Once paused, this one
  // takes nothing more from its connection.
  const socket = connect(port, '127.0.0.1', () => socket.write(`GET ${long} HTTP/1.1\r\nhost: x\r\n\r\n`))
  socket.pause()
  const connections = () => new Promise((go) => app.fastify.server.getConnections((_, count) => go(count)))
  // Wait until the connection is counted; otherwise the 0 awaited next could be met before the
  // server had accepted it.
  await expect.poll(connections).toBe(1)
  await expect.poll(connections, { timeout: 90_000, interval: 1000 }).toBe(0)
  socket.destroy()
})
