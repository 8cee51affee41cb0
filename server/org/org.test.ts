/*
 * Drives the server through its endpoints to check how people join a company, who may change its
 * members, and what departments and employee numbers hold on to. One app serves all the tests and
 * is not reset between them, so later tests meet what earlier ones left behind, and new people
 * need fresh phone numbers. `hire` bundles the usual way in: a code, an application, an approval
 * and a sign-in. A missing right shows as status 403, a broken rule as `ok: false` with a message.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { editOf } from '../../api/edits'
import type { MemberFields } from '../../api/org/people'
import type { ServerRole } from '../../api/shell/session'
import { COMPANY, openTestApp, OTHER_COMPANY, PHONES, type TestApp } from '../testing/app'
import { saveEmployee } from '../testing/employees'

/**
 * Filled in by `beforeAll`, so the helpers below can read them only once a test is running.
 */
let app: TestApp
let admin: string
let manager: string
let staff: string
beforeAll(async () => {
  app = await openTestApp()
  admin = await app.signIn('admin')
  manager = await app.signIn('manager')
  staff = await app.signIn('staff')
})
afterAll(() => app.close())

/**
 * Returns the whole reply, since some tests compare the wording of a refusal. The phone doubles as
 * the device id, so two people don't share a device.
 */
const tryIn = (phone: string, password: string) => {
  const device = { device_type: 'pc', device_id: phone, device_name: '' } as const
  return app.call('POST /auth/login', {
    body: { loginType: 'password', account: phone, password, ...device },
  })
}
/**
 * Gives undefined when the sign-in is refused, and also when the reply holds something other than
 * a token.
 */
const enter = async (phone: string, password: string) => {
  const { data } = await tryIn(phone, password)
  return data && 'token' in data ? data.token : undefined
}
/**
 * The default is read at the call, not at the definition, so `manager` already has its token by
 * then.
 */
const newCode = async (token = manager) => {
  const reply = await app.call('POST /company/invite/create', {
    token,
    body: { deptName: '印刷车间', expireDays: 7 },
  })
  return reply.data!.code
}
/**
 * The default password is the one that `hire` signs in with afterwards; the two have to stay the
 * same.
 */
const join = (code: string, phone: string, password = 'secret-1') =>
  app.call('POST /company/invite/join', { body: { code, name: '新同事', phone, password } })
/**
 * The approver sends the person's particulars along with the id of the application. The phone has
 * to be the applicant's own, or the approval is refused.
 */
const approval = (id: number, phone: string, role: ServerRole = 'staff') => ({
  id,
  action: 'approve',
  name: '新同事',
  phone,
  deptName: '印刷车间',
  pos: '机长',
  role,
})
/**
 * Whose applications come back depends on the token: an administrator of the other company gets
 * that company's list.
 */
const pending = async (token = admin) => (await app.call('GET /company/invite/pending', { token })).data!

/** Lets somebody join the company, and signs them in. */
async function hire(phone: string, role: ServerRole = 'staff') {
  await join(await newCode(), phone)
  // Found by phone, because applications of other tests may be waiting too.
  const { id } = (await pending()).find((each) => each.phone === phone)!
  // The admin approves, not the manager who made the code, because a manager can't hand out the
  // role `admin` that one test asks for.
  await app.call('POST /company/invite/approve', { token: admin, body: approval(id, phone, role) })
  return (await enter(phone, 'secret-1'))!
}

test('the list of who can sign in tells no phone number', async () => {
  const members = (await app.call('GET /company/employees', { token: staff })).data!
  expect(members).toContainEqual(expect.objectContaining({ name: '岚峪', role: 'admin' }))
  // Searches the whole answer as text, so the number would be found under any key.
  expect(JSON.stringify(members)).not.toContain(PHONES.admin)
})

describe('joining with a code', () => {
  test('takes a code, one application and one approval', async () => {
    const phone = '13900000001'
    const code = await newCode()
    expect(await app.call(`GET /company/invite/info?code=${code}`)).toMatchObject({
      data: { companyName: '岚峪印刷演示工厂', deptName: '印刷车间' },
    })
    expect(await join(code, phone)).toMatchObject({ ok: true, data: { account: phone } })
    expect(await join(code, phone)).toMatchObject({
      ok: false,
      msg: expect.stringContaining('等待管理员审核'),
    })
    // Only the right password learns that an application is waiting. A wrong one gets the general
    // answer, which doesn't give away that somebody has applied.
    expect([(await tryIn(phone, 'secret-1')).msg, (await tryIn(phone, 'secret-2')).msg]).toEqual([
      '加入申请还在等管理员审核，通过后即可登录',
      '账号或密码错误',
    ])

    const { id } = (await pending())[0]!
    const elsewhere = await app.signIn('admin', OTHER_COMPANY)
    expect(await pending(elsewhere)).toEqual([])
    // Without a role, `approval` falls back to `staff`, as a default also replaces an undefined
    // argument.
    const approve = (token: string, role?: ServerRole) =>
      app.call('POST /company/invite/approve', { token, body: approval(id, phone, role) })
    expect((await approve(staff)).status).toBe(403)
    // For another company the application might as well not exist: the answer is the one for an
    // application that was already dealt with.
    expect(await approve(elsewhere)).toMatchObject({ ok: false, msg: '该申请已被处理' })
    expect(await approve(manager, 'admin')).toMatchObject({ ok: false, msg: '不能设置或修改高于自己的角色' })
    // Two approvals at the same moment must make one member, so exactly one succeeds. Sorting puts
    // false first, whichever of them wins. That one succeeds at all shows that the three refusals
    // above left the application waiting.
    const twice = await Promise.all([approve(manager), approve(admin)])
    expect(twice.map((reply) => reply.ok).sort()).toEqual([false, true])

    const token = await enter(phone, 'secret-1')
    // The post was never part of the application. It comes from the approval.
    expect((await app.call('GET /me', { token })).data!.user).toMatchObject({
      name: '新同事',
      role: 'staff',
      dept: '印刷车间',
      pos: '机长',
    })
    expect(await join(code, phone)).toMatchObject({ ok: false, msg: '该手机号已是本企业成员' })
  })

  test('refuses codes that ended or never were', async () => {
    const code = await newCode()
    // Without a condition this ends all the codes made so far, so later tests have to make their
    // own, as `hire` does.
    await app.database.change(async ({ sql }) => void (await sql`update invite_codes set expires_at = 1`))
    // A code that has run out, one that never existed and an empty one are refused alike, both
    // when looked up and when used.
    for (const bad of [code, 'LYJOIN-NOTHING', '']) {
      expect(await app.call(`GET /company/invite/info?code=${bad}`)).toMatchObject({ ok: false })
      expect(await join(bad, '13900000002')).toMatchObject({
        ok: false,
        msg: expect.stringContaining('过期'),
      })
    }
  })

  test('asks an existing account for its own password, and leaves that password alone', async () => {
    await hire('13900000003')
    const token = await app.signIn('admin', OTHER_COMPANY)
    const code = await newCode(token)
    // Whoever knows only the phone number can't apply in its owner's name. The attempt must not
    // replace the password either, which the sign-in at the end proves.
    expect(await join(code, '13900000003', 'stolen-1')).toMatchObject({
      ok: false,
      msg: expect.stringContaining('已有账号'),
    })
    expect(await join(code, '13900000003')).toMatchObject({ ok: true })
    const { id } = (await pending(token))[0]!
    const approve = (phone: string) =>
      app.call('POST /company/invite/approve', { token, body: approval(id, phone) })
    // The approver can't swap in another phone. The refusal leaves the application open, so the
    // approval with the right number still goes through.
    expect(await approve('13900000004')).toMatchObject({ ok: false, msg: expect.stringContaining('本人') })
    expect(await approve('13900000003')).toMatchObject({ ok: true })
    const device = { device_type: 'pc', device_id: 'x', device_name: '' }
    const body = { loginType: 'password', account: '13900000003', password: 'secret-1', ...device }
    // The old password still works, and since the person now belongs to two companies, the answer
    // lists both.
    expect((await app.call('POST /auth/login', { body })).data).toMatchObject({
      companies: [{ id: COMPANY }, { id: OTHER_COMPANY }],
    })
  })
})

test('a direct invitation gives no role above the inviter’s, and is offered to that phone', async () => {
  const invite = (token: string, phone: string, role: ServerRole) =>
    app.call('POST /company/invite/direct', {
      token,
      body: { name: '小满', phone, deptName: '销售部', pos: '业务员', role },
    })
  expect((await invite(staff, '13900000011', 'staff')).status).toBe(403)
  expect(await invite(manager, '13900000011', 'admin')).toMatchObject({ ok: false })
  expect(await invite(manager, PHONES.staff, 'staff')).toMatchObject({ msg: '该手机号已是本企业成员' })

  const elsewhere = await app.signIn('admin', OTHER_COMPANY)
  // The phone needs an account before the other company invites it, as `offered` signs in with the
  // password that `hire` set.
  await hire('13900000012')
  expect(await invite(elsewhere, '13900000012', 'manager')).toMatchObject({ ok: true })
  const body = { loginType: 'password', account: '13900000012', password: 'secret-1' }
  const device = { device_type: 'pc', device_id: 'y', device_name: '' }
  // Signs in anew at each call, so it shows whether an invitation stands at that moment.
  const offered = async () => (await app.call('POST /auth/login', { body: { ...body, ...device } })).needJoin
  expect(await offered()).toBe(true)

  // Who no longer belongs to the company lets nobody in.
  expect(await invite(await app.signIn('manager', OTHER_COMPANY), '13900000012', 'staff')).toMatchObject({
    ok: true,
  })
  const status = (st: string) => app.call('POST /account/status', { token: elsewhere, body: { id: 2, st } })
  expect(await status('禁用')).toMatchObject({ ok: true })
  // The administrator had invited the same phone before, yet nothing is offered now: the manager's
  // later invitation is the one that counts, and it falls with the manager's account.
  expect(await offered()).toBe(undefined)
  // Account 2 is enabled again, so that it is left as it was found.
  await status('启用')
})

describe('changing a member', () => {
  // Reads the member first, because the request is built from the present values together with the
  // change.
  const edit = async (token: string, id: number, change: Partial<MemberFields>) => {
    const members = (await app.call('GET /member/list', { token })).data!
    // A caller from the other company doesn't find the id in their own list. Some other member
    // then fills the body, while the path keeps the id asked for, so the refusal comes from the
    // server and not from a crash here.
    const member = (members.find((each) => each.id === id) ?? members[0]!) as MemberFields
    return app.call(`PUT /member/${id}`, { token, body: editOf(member, change) })
  }
  const idOf = async (token: string) => (await app.call('GET /me', { token })).data!.user.id

  test('holds from the next request on', async () => {
    // The same token serves to the end of the test: rights are looked up at each request, not
    // fixed at sign-in.
    const token = await hire('13900000021')
    const id = await idOf(token)
    const code = () =>
      app.call('POST /company/invite/create', { token, body: { deptName: '', expireDays: 1 } })
    expect((await code()).status).toBe(403)
    expect(await edit(admin, id, { role: 'manager' })).toMatchObject({ ok: true })
    expect((await code()).status).toBe(200)
    await edit(admin, id, { role: 'staff' })
    expect((await code()).status).toBe(403)
    await edit(admin, id, { status: 0 })
    // A disabled member loses the running session as well as the next sign-in. The answer is 401,
    // not the 403 of a missing right.
    expect((await app.call('GET /me', { token })).status).toBe(401)
    expect(await enter('13900000021', 'secret-1')).toBeUndefined()
  })

  test('keeps to the company, the ranks and the owner', async () => {
    // An administrator who is not the owner, needed to show that the role alone doesn't reach the
    // owner.
    const token = await hire('13900000022', 'admin')
    const id = await idOf(token)
    const [owner, middle, worker] = [1, 2, 3]
    // Each row holds the caller, the member to change, the change, and a part of the expected
    // message. The empty change in the first row shows that staff are refused whatever they send.
    const refused: [string, number, Partial<MemberFields>, string][] = [
      [staff, middle, {}, '没有权限'],
      [manager, worker, { role: 'admin' }, '高于自己'],
      [manager, id, { status: 0 }, '高于自己'],
      [token, owner, { status: 0 }, '本人'],
      [admin, owner, { status: 0 }, '主管理员不能停用'],
      [admin, owner, { role: 'staff' }, '主管理员不能停用'],
      // A slip here would lock the owner out, and let a stranger in.
      [admin, owner, { phone: '13900000098' }, '更换手机号'],
      [token, id, { status: 0 }, '不能停用自己'],
      [await app.signIn('admin', OTHER_COMPANY), id, { name: '别人' }, '不在本企业'],
      // These people belong to a second company, where the number signs them in as well.
      [admin, worker, { phone: '13900000099' }, '其他企业'],
      [admin, id, { phone: PHONES.staff }, '已被其他账号使用'],
      [admin, id, { phone: '' }, '不能为空'],
      [admin, id, { name: '  ' }, '姓名'],
    ]
    // The inner `token` and `id` hide the outer ones. The message given to `expect` names the row
    // that fails.
    for (const [token, id, change, msg] of refused) {
      expect(await edit(token, id, change), msg).toMatchObject({
        ok: false,
        msg: expect.stringContaining(msg),
      })
    }
  })
})

describe('departments', () => {
  test('a new name takes everyone and everything along', async () => {
    // Two things carry the department's name here, a member and an employee record, and the new
    // name has to reach both.
    const token = await hire('13900000031')
    await app.call('POST /hr/emp/save', {
      token: admin,
      body: { no: 'E300', name: '周建军', dept: '印刷车间', pos: '机长' },
    })
    const { data: before } = await app.call('GET /dept/list', { token })
    const { id } = before!.find((dept) => dept.name === '印刷车间')!
    const save = (token: string, change: object) =>
      app.call('POST /dept/save', { token, body: { id, ...editOf({ name: '印刷车间' }, change) } })
    expect((await save(token, { name: '印刷一车间' })).status).toBe(403)
    // A name that another department bears is refused, as two of the same name could not be told
    // apart.
    expect(await save(admin, { name: '财务部' })).toMatchObject({ ok: false, msg: '已有部门「财务部」' })
    const { data: after } = await save(admin, { name: '印刷一车间' })
    expect(after!.map((dept) => dept.name)).toContain('印刷一车间')
    expect((await app.call('GET /me', { token })).data!.user.dept).toBe('印刷一车间')
    const { data: people } = await app.call('GET /hr/emps', { token: admin })
    expect(people!.find((each) => each.no === 'E300')).toMatchObject({ dept: '印刷一车间' })
  })

  test('one that takes a deleted one’s place keeps its people’s logs and announcements', async () => {
    const save = async (body: object) =>
      (await app.call('POST /dept/save', { token: admin, body: body as { name: string } })).data!
    // The test before gave this department another name, so it is created again here. `hire` needs
    // it, as its approvals name it.
    const { id } = (await save({ name: '印刷车间' })).find(({ name }) => name === '印刷车间')!
    const [writer, reader] = [await hire('13900000041'), await hire('13900000042')]
    const values = { done: '印刷', plan: '装订', issue: '' }
    await app.call('POST /worklog/save', { token: writer, body: { values } })
    const notice = { title: '换班', type: '通知' as const, body: '周一起', top: false, needRead: true }
    await app.call('POST /ann/save', { token: admin, body: { ...notice, scope: '印刷车间' } })
    // Counts the colleagues' logs that the reader sees, and the people whom the announcement is
    // meant for.
    const seen = async () => {
      const { team } = (await app.call('GET /worklog/list?tab=team', { token: reader })).data!
      const { list } = (await app.call('GET /ann/stats', { token: admin })).data!
      return [team, list.find(({ title }) => title === '换班')!.targets]
    }
    // One log, by the writer, and two people to reach: the writer and the reader.
    expect(await seen()).toEqual([1, 2])
    expect(await app.call('POST /dept/del', { token: admin, body: { id } })).toMatchObject({ ok: true })
    // The new department starts under another name and only then takes the deleted one's. Its
    // people, their logs and the announcement have to meet again although it was created
    // separately.
    const heir = (await save({ name: '数码组' })).find(({ name }) => name === '数码组')!
    await save({ id: heir.id, was: { name: '数码组' }, now: { name: '印刷车间' } })
    expect(await seen()).toEqual([1, 2])
  })

  test('form no circle, and keep two people’s posts', async () => {
    const { data: all } = await app.call('GET /dept/list', { token: admin })
    const id = (name: string) => all!.find((dept) => dept.name === name)!.id
    const under = (parent: number) =>
      app.call('POST /dept/save', {
        token: admin,
        body: { id: id('生产部'), ...editOf({ parent: id('总经办') }, { parent }) },
      })
    // A department can't stand under itself, for one. Status 200 with `ok: false` marks a broken
    // rule, not a missing right.
    for (const parent of [id('生产部'), id('生产二部'), 4])
      expect(await under(parent)).toMatchObject({ status: 200, ok: false })
    // Parent 0 puts the department at the top, under no other.
    expect(await under(0)).toMatchObject({ ok: true })
    // Both posts are sent at once. If the server read the list and wrote it back without care, the
    // later write would drop the other's post.
    await Promise.all(
      ['甲', '乙'].map((name) =>
        app.call('POST /dept/post', { token: admin, body: { dept: id('财务部'), name } }),
      ),
    )
    const { data: now } = await app.call('GET /dept/list', { token: admin })
    // `sort` goes by character codes, hence this order and not that of pronunciation.
    expect(now!.find((dept) => dept.name === '财务部')!.posts.sort()).toEqual(['乙', '会计', '出纳', '甲'])
  })
})

test('an employee number never passes to another person', async () => {
  const save = (body: object) => app.call('POST /hr/emp/save', { token: admin, body })
  const person = { no: 'E401', name: '甲', dept: '财务部', pos: '会计', ph: '13700000001', salary: 9000 }
  await save(person)
  // Same number, but another name and phone: taken for a different person, and refused with the
  // holder's name.
  expect(await save({ ...person, name: '乙', ph: '13700000002' })).toMatchObject({
    ok: false,
    msg: '工号 E401 已属于甲，请换一个工号',
  })
  // A new name and department alone don't make another person when the record is edited as the
  // existing one.
  const changed = { ...person, name: '甲甲', dept: '销售部' }
  expect(await saveEmployee(app, admin, changed)).toMatchObject({ ok: true })
  const { data } = await app.call('GET /hr/emps', { token: admin })
  expect(data!.find((each) => each.no === 'E401')).toMatchObject({
    name: '甲甲',
    dept: '销售部',
    salary: 9000,
  })
  const seenByStaff = (await app.call('GET /hr/emps', { token: staff })).data!.find(
    (each) => each.no === 'E401',
  )
  // The key itself has to be missing, as an empty salary would still tell that there is one.
  expect(seenByStaff).not.toHaveProperty('salary')
})
