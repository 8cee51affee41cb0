/*
 * Sends a notice through the endpoints of one test app, opened before the tests and closed after
 * them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestApp, type TestApp } from './testing/app'

let at: TestApp
beforeAll(async () => (at = await openTestApp()))
afterAll(() => at.close())

test('a notice reaches the person it names, also by a name with a title, and nobody else', async () => {
  const [admin, staff] = [await at.signIn('admin'), await at.signIn('staff')]
  const body = { to: '李小满（装订工）', title: '⏰ 催办', body: '请尽快处理', category: '审批' }
  await at.call('POST /notice/push', { token: admin, body })
  const lists = [admin, staff].map(async (token) => (await at.call('GET /notice/list', { token })).data!)
  // The lists keep the order of the sign-ins, admin first. `toMatchObject` also compares array
  // lengths, so `[]` demands an empty list.
  expect(await Promise.all(lists)).toMatchObject([
    { unread: 0, list: [] },
    { unread: 1, list: [{ title: '⏰ 催办', kind: '审批', is_read: false }] },
  ])
})
