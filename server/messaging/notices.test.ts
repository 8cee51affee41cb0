import { expect, test } from 'vitest'
import { shareTestApp, OTHER_COMPANY } from '../testing/app'

const at = await shareTestApp()

test('a notice reaches the company’s members, all or the one it names, and nobody elsewhere', async () => {
  const { admin, staff } = at
  const elsewhere = await at.signIn('staff', OTHER_COMPANY)
  const push = (to: string, title: string) =>
    at.call('POST /notice/push', { token: admin, body: { to, title, body: '', category: 'info' } })
  const titles = async (token: string) => {
    const { data } = await at.call('GET /notice/list', { token })
    return [data!.unread, ...data!.list.map((notice) => notice.title)]
  }
  await push('', '停电通知')
  await push('李小满（装订工）', '请补交单据') // a name may carry a title
  expect(await titles(staff)).toEqual([2, '请补交单据', '停电通知'])
  expect(await titles(admin)).toEqual([1, '停电通知'])
  expect(await titles(elsewhere)).toEqual([0])

  const { data } = await at.call('GET /notice/list', { token: staff })
  await at.call('POST /notice/read', { token: staff, body: { id: data!.list[0]!.id } })
  expect([(await titles(staff))[0], (await titles(admin))[0]]).toEqual([1, 1])
  await at.call('POST /notice/read', { token: staff, body: { all: 1 } })
  expect([(await titles(staff))[0], (await titles(admin))[0]]).toEqual([0, 1])
})

test('administrators see the company’s log, everyone else their own entries', async () => {
  for (const role of ['admin', 'manager', 'staff'] as const) {
    const entries = [{ at: '2026-01-05 08:00', action: '登录', detail: role }]
    await at.call('POST /audit/add', { token: await at.signIn(role), body: { entries } })
  }
  const seen = async (role: 'admin' | 'manager', company?: number) => {
    const { data } = await at.call('GET /audit/list', { token: await at.signIn(role, company) })
    return data!.map((entry) => entry.detail)
  }
  expect(await seen('admin')).toEqual(['staff', 'manager', 'admin'])
  expect(await seen('manager')).toEqual(['manager'])
  expect(await seen('admin', OTHER_COMPANY)).toEqual([])
})
