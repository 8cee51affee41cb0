/*
 * Drives the role requests through a test app as the owner, a manager, an employee and somebody
 * from another company, and checks the replies. Each test starts on an app of its own with three
 * people signed in, and builds the roles it needs through the same requests. Together the tests
 * pin down when a change takes effect, that nobody passes on rights they lack, that the company
 * keeps one owner, and that companies stay apart.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { COMPANY, openTestApp, OTHER_COMPANY, type TestApp } from '../../testing/app'

let app: TestApp
let [owner, manager, staff] = ['', '', '']
beforeEach(async () => {
  app = await openTestApp()
  owner = await app.signIn('admin')
  manager = await app.signIn('manager')
  staff = await app.signIn('staff')
})
afterEach(() => app.close())

const [OWNER, MANAGER, STAFF] = [1, 2, 3]
const post = (token: string, path: string, body: object) => app.call(`POST ${path}`, { token, body })

/**
 * Gives the new role's id, read back by name because saving returns none, or the whole reply if
 * saving was refused. A test that expects a refusal can therefore compare the result directly.
 */
async function makeRole(name: string, perms: string[], token = owner) {
  const saved = await post(token, '/perm/role/save', { name, perms, note: '' })
  if (!saved.ok) return saved
  const { data } = await app.call('GET /perm/roles', { token })
  return data!.find((role) => role.name === name)!.id
}

/**
 * Tries a real edit, so the employee E900 has to exist first. Anything but a 200 counts as not
 * allowed.
 */
const mayKeepEmployees = async (token: string) =>
  (await post(token, '/hr/emp/save', { no: 'E900', was: {}, now: { emg: '家人' } })).status === 200

test('a change of a role holds from the next request on', async () => {
  await post(owner, '/hr/emp/save', { no: 'E900', name: '新人', dept: '', pos: '' })
  expect(await mayKeepEmployees(staff)).toBe(false)
  const id = await makeRole('人事专员', ['hr.view', 'hr.edit'])
  await post(owner, '/perm/assign', { uid: STAFF, roleId: id })
  expect(await mayKeepEmployees(staff)).toBe(true)
  // The server sorts the stored rights before it holds `was` against them, hence `hr.edit` first,
  // although the role was made the other way round.
  await post(owner, '/perm/role/save', {
    id,
    was: { perms: ['hr.edit', 'hr.view'] },
    now: { perms: ['hr.view'] },
  })
  // The token is the same as above, so the right goes without a new sign-in.
  expect(await mayKeepEmployees(staff)).toBe(false)
  expect((await app.call('GET /perm/my', { token: staff })).data).toMatchObject({
    perms: ['hr.view'],
    roleName: '人事专员',
  })

  expect(await post(owner, '/perm/role/del', { id })).toMatchObject({
    msg: expect.stringContaining('李小满'),
  })
  await post(owner, '/perm/assign', { uid: STAFF, roleId: 0 })
  await post(owner, '/perm/role/del', { id })
  expect((await app.call('GET /perm/my', { token: staff })).data!.roleName).toBe('')
  // Newest first: the role taken away, then the role given. An empty text stands for no role.
  const { data: changes } = await app.call('GET /perm/changes', { token: staff })
  expect(
    changes!.map(({ user_name, from_role, to_role, op_name }) => [user_name, from_role, to_role, op_name]),
  ).toEqual([
    ['李小满', '人事专员', '', '岚峪'],
    ['李小满', '', '人事专员', '岚峪'],
  ])
  const { data: log } = await app.call('GET /org/logs?limit=9&module=角色', { token: staff })
  // Five entries for the five changes that went through; the refused deletion left none.
  expect(log!.map((entry) => entry.action)).toEqual([
    '删除角色',
    '分配角色',
    '修改角色',
    '分配角色',
    '新建角色',
  ])
})

test('nobody gives what they don’t hold, and roles are the owner’s to assign', async () => {
  const id = await makeRole('门店经理', ['store.edit', 'company.edit', 'hr.edit'])
  // An administrator whose own role is small.
  await post(owner, '/account/role', { id: MANAGER, r: '管理层' })
  // The role narrows what the level alone would give: an administrator without one holds `*`, as
  // the former owner does in the test of handing over.
  await post(owner, '/perm/assign', { uid: MANAGER, roleId: id })

  const refused = { ok: false, msg: '不能授予你自己没有的权限' }
  expect(await makeRole('全能', ['*'], manager)).toMatchObject(refused)
  expect(await makeRole('财务', ['fin.view'], manager)).toMatchObject(refused)
  // `store.view` is not in the manager's role by name, but `store.edit` covers it.
  expect(await makeRole('店员', ['store.view'], manager)).toBeTypeOf('number')
  // This request and the next are the owner's alone, so they end in a 403 whatever the
  // administrator's role contains.
  expect(await post(manager, '/perm/assign', { uid: MANAGER, roleId: 0 })).toMatchObject({ status: 403 })
  expect(await post(manager, '/perm/role/del', { id })).toMatchObject({ status: 403 })
  const account = { u: 'boss', n: '二老板', r: '管理层', st: '启用', ph: '', dept: '', password: '' }
  expect(await post(manager, '/account/save', account)).toMatchObject({
    ok: false,
    msg: '不能授予高于自己的权限',
  })
  expect(await post(manager, '/account/role', { id: STAFF, r: '中层' })).toMatchObject({ ok: false })
  // An employee to whom the company has given more than this administrator has.
  await post(owner, '/perm/assign', { uid: STAFF, roleId: await makeRole('出纳', ['fin.edit']) })
  const { data: people } = await app.call('GET /member/list', { token: owner })
  const colleague = people!.find(({ id }) => id === STAFF)!
  const edit = { token: manager, body: { was: { phone: colleague.phone }, now: { phone: '13900000097' } } }
  for (const reply of [
    await post(manager, '/account/delete', { id: STAFF }),
    await app.call(`PUT /member/${STAFF}`, edit),
  ])
    expect(reply).toMatchObject({ ok: false, msg: expect.stringMatching(/权限高于/) })
  expect(await post(staff, '/account/save', account)).toMatchObject({ status: 403 })
  expect(await post(staff, '/perm/role/save', { id: 0, name: 'x', perms: [], note: '' })).toMatchObject({
    status: 403,
  })

  expect(await makeRole('门店经理', [])).toMatchObject({ ok: false, msg: '已有名为「门店经理」的角色' })
  // The module `store` exists, but a right within a module ends in `view` or `edit`.
  expect(await makeRole('x', ['store.own'])).toMatchObject({ ok: false, msg: '未知的权限：store.own' })
  expect(await post(owner, '/perm/role/save', { id: 1, was: {}, now: { name: 'x' } })).toMatchObject({
    ok: false,
  })
})

test('the owner can’t be lost: not by an administrator, not by themselves, only by handing over', async () => {
  await post(owner, '/account/role', { id: MANAGER, r: '管理层' })
  for (const token of [owner, manager]) {
    for (const [path, body] of [
      ['/account/status', { id: OWNER, st: '禁用' }],
      ['/account/role', { id: OWNER, r: '员工' }],
      ['/account/reset', { id: OWNER }],
      ['/account/delete', { id: OWNER }],
      ['/perm/assign', { uid: OWNER, roleId: 0 }],
    ] as const) {
      expect(await post(token, path, body), path).toMatchObject({
        ok: false,
        msg: expect.stringMatching(/主管理员|权限/),
      })
    }
  }

  // Two at once: one of them hands over, the other finds that it's done.
  const both = await Promise.all([MANAGER, STAFF].map((uid) => post(owner, '/perm/transfer', { uid })))
  // Either of the two may win. Sorting puts `false` first, so the test doesn't depend on which.
  expect(both.map((reply) => reply.ok).toSorted()).toEqual([false, true])
  const { data } = await app.call('GET /perm/members', { token: owner })
  expect(data!.list.filter((member) => member.isOwner)).toHaveLength(1)
  // The former owner stays an administrator without a role, hence still `*`.
  expect((await app.call('GET /perm/my', { token: owner })).data).toMatchObject({
    perms: ['*'],
    isOwner: false,
  })
  expect(await post(owner, '/perm/transfer', { uid: STAFF })).toMatchObject({ status: 403 })
})

test('another company’s roles and people are refused', async () => {
  const id = await makeRole('车间主任', ['mes.edit'])
  const stranger = await app.signIn('admin', OTHER_COMPANY)
  const refused = { ok: false, msg: expect.stringMatching(/没有/) }
  expect(await post(stranger, '/perm/role/save', { id, was: {}, now: { name: 'x' } })).toMatchObject(refused)
  expect(await post(stranger, '/perm/role/del', { id })).toMatchObject(refused)
  expect(await post(stranger, '/perm/assign', { uid: STAFF, roleId: id })).toMatchObject(refused)
  // Removed straight in the database while the role stays, so it is the missing person that is
  // refused below.
  await app.database.change(async ({ sql }) => {
    await sql`delete from members where company = ${COMPANY} and user_id = ${STAFF}`
  })
  expect(await post(owner, '/perm/assign', { uid: STAFF, roleId: id })).toMatchObject(refused)
  expect(await post(owner, '/perm/transfer', { uid: STAFF })).toMatchObject(refused)
  // The stranger sees nothing of the role that was made here, and their own refused attempts wrote
  // nothing either.
  expect((await app.call('GET /org/logs', { token: stranger })).data).toEqual([])
})
