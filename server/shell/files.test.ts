/*
 * Uploads files and backups, reads files back by their address, and follows what counts towards a
 * company's quota. The quota comes from the environment, so the test that needs a small one sets
 * `FILE_QUOTA_MB` itself, and the setting is undone after each test. That test is one long
 * sequence, in which each step relies on the space that the steps before it left.
 */
import { randomBytes } from 'node:crypto'
import { afterEach, expect, test, vi } from 'vitest'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../testing/app'
import { dropFile, keepFile } from '../base/files'

const app = await shareTestApp()
const { staff } = app
afterEach(() => vi.unstubAllEnvs())

test.each([
  ['image/png', 'image/png', 'inline'],
  ['application/pdf', 'application/pdf', 'inline'],
  ['image/svg+xml', 'application/octet-stream', 'attachment'],
  ['image/png+xml', 'application/octet-stream', 'attachment'],
  ['video/any+xml', 'application/octet-stream', 'attachment'],
  ['text/html', 'application/octet-stream', 'attachment'],
])('a stored file of type %s comes back as %s, %s', async (type, served, shown) => {
  // The byte 0xff can't occur in UTF-8 text, so bytes that were turned into a string on the way
  // would come back changed.
  const bytes = Buffer.from([0, 1, 0xff, 0x3c])
  const data = `data:${type};base64,${bytes.toString('base64')}`
  // Unless they are percent-encoded, the quotes would break a quoted name and the line break would
  // end the header line.
  const stored = await app.call('POST /files', { token: staff, body: { data, name: '图 "1"\r\n.png' } })
  const response = await app.fastify.inject(stored.data!.url)
  expect(response.rawPayload).toEqual(bytes)
  expect(response.headers).toMatchObject({
    'content-type': served,
    'content-disposition': `${shown}; filename*=UTF-8''%E5%9B%BE%20%221%22%0D%0A.png`,
    'x-content-type-options': 'nosniff',
  })
  // The same bytes get another address the second time. Reading a file needs no session, so its
  // address must not follow from its content.
  const other = await app.call('POST /files', { token: staff, body: { data } })
  expect(stored.data!.url).toMatch(/^\/api\/files\/[\w-]{43}$/)
  expect(other.data!.url).not.toBe(stored.data!.url)
})

test('files and backups share the company’s quota, and what is deleted makes room again', async () => {
  vi.stubEnv('FILE_QUOTA_MB', '1')
  const token = await app.signIn('staff', OTHER_COMPANY)
  const full = { ok: false, msg: expect.stringContaining('存储空间已满（上限 1 MB）') }
  // Three uploads make 900,000 bytes and a fourth would make 1,200,000, so two of the five sent at
  // once must fail.
  const data = `data:image/png;base64,${randomBytes(300_000).toString('base64')}`
  const upload = (as = token) => app.call('POST /files', { token: as, body: { data } })
  const backUp = (size: number) =>
    app.call('POST /backup/upload', { token, body: { data: randomBytes(size).toString('base64'), note: '' } })
  const drop = (company: number, url: string) => app.database.change(({ sql }) => dropFile(sql, company, url))

  const uploads = await Promise.all([1, 2, 3, 4, 5].map(() => upload()))
  expect(uploads.filter(({ ok }) => !ok)).toMatchObject([full, full])
  expect(await backUp(300_000)).toMatchObject(full)
  expect(await upload(staff)).toMatchObject({ ok: true })

  const { url } = uploads.find(({ ok }) => ok)!.data!
  // Dropping the file in another company's name frees nothing, so the next upload still finds the
  // space full.
  await drop(COMPANY, url)
  expect(await upload()).toMatchObject(full)
  await drop(OTHER_COMPANY, url)
  expect(await backUp(300_000)).toMatchObject({ ok: true })
  expect(await upload()).toMatchObject(full)

  const [backup] = (await app.call('GET /backup/list', { token })).data!.list
  await app.call('POST /backup/delete', { token, body: { id: backup!.id } })
  expect(await upload()).toMatchObject({ ok: true })
  // Ten of these fit. Each further one pushes out the oldest, and takes its room.
  for (let i = 0; i < 15; i++) expect(await backUp(13_000)).toMatchObject({ ok: true })

  // A company above a lowered quota can still delete.
  vi.stubEnv('FILE_QUOTA_MB', '0.1')
  // `find` took the first upload that succeeded and `findLast` takes the third, so this file is
  // still there to drop.
  await drop(OTHER_COMPANY, uploads.findLast(({ ok }) => ok)!.data!.url)
})

test('the back end stores bytes of its own', async () => {
  // The view starts one byte into its buffer. Storing the whole buffer would put the 9 in front.
  const bytes = new Uint8Array([9, 0, 1, 255]).subarray(1)
  const url = await app.database.change(({ sql }) =>
    keepFile(sql, { company: COMPANY, user: 1 }, { type: 'image/jpeg', bytes }),
  )
  const response = await app.fastify.inject(url)
  expect([response.headers['content-type'], ...response.rawPayload]).toEqual(['image/jpeg', 0, 1, 255])
})
