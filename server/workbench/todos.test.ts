import { expect, test } from 'vitest'
import { shareTestApp, OTHER_COMPANY } from '../testing/app'

const app = await shareTestApp()

test('newcomers wait for who may let them in, in their own company, until somebody has decided', async () => {
  // Nothing waits in this company at first.
  const admin = await app.signIn('admin', OTHER_COMPANY)
  const manager = await app.signIn('manager', OTHER_COMPANY)
  const staff = await app.signIn('staff', OTHER_COMPANY)
  const boards = () =>
    Promise.all(
      [admin, manager, staff].map(async (token) => {
        const { total, groups } = (await app.call('GET /todo/board', { token })).data!
        return [total, ...groups.map(({ type, count, items }) => `${type} ${count} ${items.length}`)]
      }),
    )
  expect(await boards()).toEqual([[0], [0], [0]])

  const invite = { deptName: '印刷车间', expireDays: 7 }
  const { code } = (await app.call('POST /company/invite/create', { token: manager, body: invite })).data!
  for (const phone of ['13900000001', '13900000002']) {
    const body = { code, name: `新同事 ${phone.at(-1)}`, phone, password: 'secret-1' }
    await app.call('POST /company/invite/join', { body })
  }
  expect(await boards()).toEqual([[2, 'join 2 2'], [2, 'join 2 2'], [0]])
  const elsewhere = (await app.call('GET /todo/board', { token: app.admin })).data!
  expect(elsewhere.groups.map(({ type }) => type)).not.toContain('join')
  expect((await app.call('GET /todo/board?brief=1', { token: admin })).data).toMatchObject({
    total: 2,
    groups: [{ count: 2, items: [{ name: '新同事 1', dept: '印刷车间' }] }],
  })

  const waits = async (token: string) =>
    (await app.call('GET /dashboard/cfg', { token })).data!.reminders.filter(({ view }) => view === 'todo')
  expect(await waits(manager)).toMatchObject([{ title: '2 项待办', lines: ['加入申请 2 项'] }])
  expect(await waits(staff)).toEqual([])

  const [first] = (await app.call('GET /company/invite/pending', { token: manager })).data!
  const rejection = { id: first!.id, action: 'reject' }
  await app.call('POST /company/invite/approve', { token: manager, body: rejection })
  expect(await boards()).toEqual([[1, 'join 1 1'], [1, 'join 1 1'], [0]])
})
