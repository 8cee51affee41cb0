/*
 * Checks notices and the audit log through the endpoints, as users of different roles and
 * companies see them. The tests share one app and its data, so their order matters: the log
 * entries of the second test are expected again in the fourth. Where a test needs something that
 * comes from the back end itself, it calls `notify` or `audit` directly in a database change, and
 * then compares it with what devices send.
 */
import { expect, test } from 'vitest'
import { dayText, timeText } from '../../api/times'
import { COMPANY, shareTestApp, OTHER_COMPANY } from '../testing/app'
import { audit } from '../base/endpoints'
import { notify } from './notices'

const app = await shareTestApp()

test('a notice reaches the company’s members, all or the one it names, and nobody elsewhere', async () => {
  const { admin, staff } = app
  const elsewhere = await app.signIn('staff', OTHER_COMPANY)
  // An empty `to` addresses the whole company.
  const push = (to: string, title: string) =>
    app.call('POST /notice/push', { token: admin, body: { to, title, body: '', category: 'info' } })
  const titles = async (token: string) => {
    const { data } = await app.call('GET /notice/list', { token })
    // A pushed title arrives with its sender in front, as in 💬 同事「李小满」：🔥 火警, so only the part
    // after the full-width colon is compared.
    return [data!.unread, ...data!.list.map((notice) => notice.title.split('：')[1])]
  }
  await push('', '停电通知')
  await push('李小满（装订工）', '请补交单据') // a name may carry a title
  // Newest first, after the number of unread ones. The admin gets 1, not 2, because the second
  // notice names somebody else.
  expect(await titles(staff)).toEqual([2, '请补交单据', '停电通知'])
  expect(await titles(admin)).toEqual([1, '停电通知'])
  expect(await titles(elsewhere)).toEqual([0])

  const { data } = await app.call('GET /notice/list', { token: staff })
  await app.call('POST /notice/read', { token: staff, body: { id: data!.list[0]!.id } })
  // The staff member has read one of two. The notice to the whole company is read by each member
  // separately, so the admin's count stays at 1 here and after `all` below.
  expect([(await titles(staff))[0], (await titles(admin))[0]]).toEqual([1, 1])
  await app.call('POST /notice/read', { token: staff, body: { all: 1 } })
  expect([(await titles(staff))[0], (await titles(admin))[0]]).toEqual([0, 1])
})

test('administrators see the company’s log, everyone else their own entries', async () => {
  for (const role of ['admin', 'manager', 'staff'] as const) {
    const entries = [{ at: '2026-01-05 08:00', action: '登录', detail: role }]
    await app.call('POST /audit/add', { token: await app.signIn(role), body: { entries } })
  }
  const seen = async (role: 'admin' | 'manager', company?: number) => {
    const { data } = await app.call('GET /audit/list', { token: await app.signIn(role, company) })
    return data!.map((entry) => entry.detail)
  }
  // The three were added as admin, manager and staff, and the list starts with the newest.
  expect(await seen('admin')).toEqual(['staff', 'manager', 'admin'])
  expect(await seen('manager')).toEqual(['manager'])
  expect(await seen('admin', OTHER_COMPANY)).toEqual([])
})

const boss = { company: COMPANY, user: 1, name: '岚峪' }

test('a device’s notices show their sender, and don’t push out the system’s', async () => {
  await app.database.change(({ sql }) => notify({ sql, session: boss }, 2, '🔥 火警', '仓库', 'fire'))
  const token = await app.signIn('staff')
  const body = { to: 2, title: '🔥 火警', body: '', category: 'fire' }
  // Nine are sent and eight are asked for, so by time alone the real fire would be gone from the
  // list. It keeps the last place, and the device's own "fire" is shown as `info`.
  for (let sent = 0; sent < 9; sent++) await app.call('POST /notice/push', { token, body })
  const { data } = await app.call('GET /notice/list?limit=8', { token: await app.signIn('manager') })
  expect(data!.list.map(({ kind, title }) => `${kind} ${title}`)).toEqual([
    ...Array(7).fill('info 💬 同事「李小满」：🔥 火警'),
    'fire 🔥 火警',
  ])
})

test('a device’s entries are marked, get the back end’s time, and push out nobody else’s', async () => {
  // Cut to the minute, the start sorts before or equal to any time in the same minute, with or
  // without seconds.
  const start = timeText(Date.now()).slice(0, 16)
  await app.database.change(({ sql }) => audit({ sql, session: boss }, '重置密码', 'real'))
  const entries = Array.from({ length: 500 }, () => ({
    at: '2020-01-01 00:00',
    action: '重置密码',
    detail: 'forged',
  }))
  const token = await app.signIn('staff')
  for (let sent = 0; sent < 3; sent++) await app.call('POST /audit/add', { token, body: { entries } })
  const { data } = await app.call('GET /audit/list', { token: await app.signIn('admin') })
  expect(data![0]).toMatchObject({ by: '李小满', deviceAt: '2020-01-01 00:00' })
  expect(data![0]!.at >= start).toBe(true)
  // The entry `staff` from the second test is missing on purpose: the same person's 1500 newer
  // entries have pushed it out. Those of the others remain.
  expect(data!.filter(({ detail }) => detail !== 'forged')).toMatchObject([
    { detail: 'real', deviceAt: null },
    { detail: 'manager' },
    { detail: 'admin' },
  ])
  // A larger `newest` brings back all 3 × 500 entries, so the shorter list leaves them out without
  // deleting them.
  const longer = await app.call('GET /audit/list?newest=10000', { token: await app.signIn('admin') })
  expect(longer.data!.filter(({ detail }) => detail === 'forged').length).toBe(1500)
})

test('a notice carries the key of its record, which its receiver may read', async () => {
  const [admin, manager, staff] = [
    await app.signIn('admin'),
    await app.signIn('manager'),
    await app.signIn('staff'),
  ]
  const notice = async (token: string) => {
    const { kind, record } = (await app.call('GET /notice/list', { token })).data!.list[0]!
    return [kind, record]
  }
  const reads = async (path: string, token: string) => (await app.call(`GET ${path}` as string, { token })).ok

  const text = { type: '通知', body: '正文', scope: '全员', top: false, needRead: true }
  const announced = await app.call('POST /ann/save', { token: admin, body: { title: '年会', ...text } })
  expect(await notice(staff)).toEqual(['公告', String(announced.data!.id)])
  expect(await reads(`/ann/detail?id=${announced.data!.id}`, staff)).toBe(true)

  const vals = { 请假类型: '事假', 开始日期: dayText(), 结束日期: dayText(), 请假天数: '1', 请假事由: '回家' }
  const filed = await app.call('POST /approval/docs', { token: staff, body: { template: 'leave', vals } })
  const { no, nodes } = filed.data!
  await app.call('POST /approval/urge', { token: staff, body: { no } })
  // The first step may fall to either of the two, so the test goes on as whoever was chosen.
  const approver = nodes[0]!.users[0]!.id === 1 ? admin : manager
  expect(await notice(approver)).toEqual(['审批', no])
  expect(await reads(`/approval/doc?no=${no}`, approver)).toBe(true)

  const approvals = async () =>
    (await app.call('GET /notice/list?of=approvals', { token: approver })).data!.list
  const unread = async () => (await app.call('GET /notice/list', { token: approver })).data!.unread
  expect((await approvals()).map(({ record }) => record)).toContain(no)
  expect((await approvals()).every(({ kind }) => kind === '审批')).toBe(true)
  const before = await unread()
  await app.call('POST /notice/read', { token: approver, body: { all: 1, of: 'approvals' } })
  // The unread count falls by exactly the number of approval notices, so unread notices of other
  // kinds were left alone.
  expect(before - (await unread())).toBe((await approvals()).length)

  // Whoever has decided needn't open what had urged them to.
  const settled = await unread()
  await app.call('POST /approval/urge', { token: staff, body: { no } })
  expect(await unread()).toBe(settled + 1)
  const decision = { no, step: filed.data!.step, ok: true, op: '同意' }
  expect(await app.call('POST /approval/decide', { token: approver, body: decision })).toMatchObject({
    ok: true,
  })
  // The count is back where it was without any call to `/notice/read`: the decision itself settled
  // the notice.
  expect(await unread()).toBe(settled)

  const body = { id: 'D-01', fault: '异响', level: '中', by: '李小满' } as const
  const reported = await app.call('POST /device/repair/report', { token: staff, body })
  expect(await notice(manager)).toEqual(['报修', reported.data!.fid])
})

test('a fire stays in sight above whatever was read since, and all that is unread can be reached', async () => {
  const token = await app.signIn('manager')
  // Starts from zero unread, so that the 4 below are the fire and three orders.
  await app.call('POST /notice/read', { token, body: { all: 1 } })
  const tell = (title: string, kind: 'fire' | 'info') =>
    app.database.change((change) => notify({ ...change, session: boss }, 2, title, '', kind))
  const list = async (limit: number) => (await app.call(`GET /notice/list?limit=${limit}`, { token })).data!
  await tell('🔥 火警', 'fire')
  for (let order = 0; order < 3; order++) await tell(`网店订单 ${order}`, 'info')
  // The fire is the oldest of the four and doesn't fit into three, which `more` has to tell.
  expect(await list(3)).toMatchObject({ unread: 4, more: true, list: [{ title: '网店订单 2' }, {}, {}] })
  expect((await list(4)).list.at(-1)!.title).toBe('🔥 火警')
  for (const { id } of (await list(3)).list) await app.call('POST /notice/read', { token, body: { id } })
  // With the orders read, the unread fire moves to the top although it is the oldest, and 网店订单 0
  // drops out of the three.
  expect((await list(3)).list.map(({ title }) => title)).toEqual(['🔥 火警', '网店订单 2', '网店订单 1'])
  await app.call('POST /notice/read', { token, body: { all: 1 } })
})
