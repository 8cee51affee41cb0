/*
 * Calls the backup endpoints as a client does, to show that a backup returns unaltered, stays with
 * its maker and counts towards a limit. Both tests share one app, so the second works as the
 * manager, whose backups the first never touches.
 */
import { expect, test } from 'vitest'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'

const app = await shareTestApp()

const upload = (token: string, data: string) =>
  app.call('POST /backup/upload', { token, body: { data, note: '手动备份' } })

test('a backup is seen, read and deleted by its maker alone, in its company', async () => {
  const { admin, staff } = app
  const elsewhere = await app.signIn('admin', OTHER_COMPANY)
  // The inner quotes must survive escaping on download. The four million Chinese letters take
  // three bytes each, so a `rawSize` counted in letters would not match.
  const data = JSON.stringify({ 'ly_cust_v2@8': '[{"name":"海纳 🏭"}]', big: '客户'.repeat(2_000_000) })
  expect((await upload(admin, data)).data).toMatchObject({ rawSize: Buffer.byteLength(data) })
  const { list, usedMb } = (await app.call('GET /backup/list', { token: admin })).data!
  const id = list[0]!.id
  expect([list.length, list[0]!.note, usedMb]).toEqual([1, '手动备份', expect.any(Number)])
  expect((await app.call(`GET /backup/download?id=${id}`, { token: admin })).data).toEqual({ data })
  for (const token of [elsewhere, staff]) {
    expect((await app.call('GET /backup/list', { token })).data!.list).toEqual([])
    expect(await app.call(`GET /backup/download?id=${id}`, { token })).toMatchObject({ ok: false })
    expect(await app.call('POST /backup/delete', { token, body: { id } })).toMatchObject({ ok: false })
  }
  expect((await app.call('POST /backup/delete', { token: admin, body: { id } })).ok).toBe(true)
  expect((await app.call('GET /backup/list', { token: admin })).data!.list).toEqual([])
})

test('the newest ten stay, and what goes beyond the quota is refused and changes nothing', async () => {
  const token = app.manager
  for (let i = 0; i < 11; i++) await upload(token, `{"n":"${i}"}`)
  const list = async () => (await app.call('GET /backup/list', { token })).data!.list.map(({ id }) => id)
  const before = await list()
  expect(before).toHaveLength(10)
  const read = await app.call(`GET /backup/download?id=${before[9]}`, { token })
  expect(read.data).toEqual({ data: '{"n":"1"}' })
  // The quota is 512 MB, or 536,870,912 bytes, so this row alone exceeds it. It has to be a newer
  // one, since an upload drops the oldest before it adds up the sizes.
  await app.database.change(
    ({ sql }) => sql`update backups set whole = 600000000 where company = ${COMPANY} and id = ${before[0]!}`,
  )
  expect(await upload(token, '{"n":"12"}')).toMatchObject({
    ok: false,
    msg: '云端空间不足，请先删除旧的备份',
  })
  // By the refusal the oldest had already been deleted, so this shows that the deletion was
  // undone.
  expect(await list()).toEqual(before)
})
