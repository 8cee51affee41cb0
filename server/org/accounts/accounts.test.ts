/*
 * Tests the life of a sign-in account through the HTTP endpoints: made by the owner or applied for
 * with a texted code, then used, disabled, reset, deleted or approved. One app serves the whole
 * file, so what a test stores is still there for later ones. Sessions are checked with GET /me,
 * where 401 means that the token has ended. A second company's administrator shows where one
 * company's reach stops.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { NewAccount } from '../../../api/org/accounts'
import { COMPANY, shareTestApp, OTHER_COMPANY, PASSWORD, PHONES } from '../../testing/app'

const app = await shareTestApp()

/** The owner of the company, and of the other company, whose people the first must not touch. */
let owner: string
let stranger: string
beforeEach(async () => {
  owner = await app.signIn('admin')
  stranger = await app.signIn('admin', OTHER_COMPANY)
})

/**
 * Shared by makeAccount and apply and never set back, so that default logins and phones differ
 * from test to test.
 */
let made = 0
/**
 * Saves an account and answers its row from the list, which has the id, together with the password
 * from the save reply. A login left out becomes person1, person2 and so on.
 */
async function makeAccount(fields: Partial<NewAccount> = {}, token = owner) {
  const u = `person${++made}`
  const body = { u, n: `同事${made}`, r: '员工', st: '启用', ph: '', dept: '生产部', password: '', ...fields }
  const reply = await app.call('POST /account/save', { token, body })
  // Throwing the server's message lets the tests of refusals compare it by rejects.toThrow.
  if (!reply.ok) throw new Error(reply.msg)
  const { data } = await app.call('GET /account/list', { token })
  return { ...data!.find((row) => row.u === body.u)!, password: reply.data.password }
}

const login = (account: string, password: string) =>
  app.call('POST /auth/login', {
    body: { loginType: 'password', account, password, device_type: 'pc', device_id: '', device_name: '' },
  })

/**
 * Signs in where success is expected; the check for a token also narrows the type, as a login may
 * answer data without one.
 */
async function enter({ u, password }: { u: string; password: string }) {
  const { data } = await login(u, password)
  if (!data || !('token' in data)) throw new Error(`${u} cannot sign in`)
  return data
}

describe('an account', () => {
  test('signs in with its initial password, which is to be changed and is stored nowhere', async () => {
    const person = await makeAccount({ ph: '13911112222' })
    const { token, user } = await enter(person)
    expect(user).toMatchObject({ name: person.n, role: 'staff', dept: '生产部', mustChange: true })
    expect(JSON.stringify(await app.database.sql`select * from users`)).not.toContain(person.password)

    // A second session of the same person, opened by phone number instead of login. Changing the
    // password in the first must end this one and leave the first signed in.
    const elsewhere = (await enter({ ...person, u: '13911112222' })).token
    const change = (oldPwd: string, newPwd: string) =>
      app.call('POST /auth/change-pwd', { token, body: { oldPwd, newPwd } })
    expect(await change('wrong-one', 'my-own-1')).toMatchObject({ ok: false, msg: '原密码不正确' })
    expect(await change(person.password, 'my-own-1')).toMatchObject({ ok: true })
    expect((await app.call('GET /me', { token })).data!.user.mustChange).toBe(false)
    expect((await app.call('GET /me', { token: elsewhere })).status).toBe(401)
    expect((await login(person.u, person.password)).ok).toBe(false)
    expect((await login(person.u, 'my-own-1')).ok).toBe(true)
  })

  test.each<[Partial<NewAccount>, string]>([
    [{ u: 'taken' }, '账号「taken」已存在，请更换'],
    [{ u: PHONES.manager }, '登录账号不能只有数字'],
    [{ u: 'free1', ph: PHONES.manager }, '该手机号已有账号，请在通讯录中邀请对方加入'],
    [{ u: 'free2', ph: '12' }, '手机号格式不正确'],
    [{ u: 'free3', password: '123' }, '密码至少 6 位'],
    [{ u: ' ' }, '请填写登录账号'],
  ])('is refused as %o', async (fields, msg) => {
    // Runs before each row, so from the second time on the login exists and the refusal is
    // swallowed. Only the first row needs it.
    await makeAccount({ u: 'taken' }).catch(() => {})
    await expect(makeAccount(fields)).rejects.toThrow(msg)
  })

  test('ends at once: disabled, deleted, or with its password reset', async () => {
    const person = await makeAccount({ ph: '13911113333' })
    const status = (st: string) =>
      app.call('POST /account/status', { token: owner, body: { id: person.id, st } })
    const { token } = await enter(person)
    await status('禁用')
    expect((await app.call('GET /me', { token })).status).toBe(401)
    expect((await login(person.u, person.password)).ok).toBe(false)
    await status('启用')
    // Enabling the account again doesn't revive a token from before it was disabled; the person
    // has to sign in anew.
    expect((await app.call('GET /me', { token })).status).toBe(401)

    const { token: second } = await enter(person)
    const reset = await app.call('POST /account/reset', { token: owner, body: { id: person.id } })
    expect((await app.call('GET /me', { token: second })).status).toBe(401)
    const { token: third } = await enter({ u: person.u, password: reset.data!.password })

    await app.call('POST /account/delete', { token: owner, body: { id: person.id } })
    expect((await app.call('GET /me', { token: third })).status).toBe(401)
    // Login and phone are free again.
    await makeAccount({ u: person.u, ph: '13911113333' })
  })

  test('of another company’s people is out of reach, but for the membership', async () => {
    const person = await makeAccount()
    // One body does for all four endpoints: st is there for status and r for role.
    const requests = ['status', 'role', 'reset', 'delete'].map((what) =>
      app.call(`POST /account/${what}`, { token: stranger, body: { id: person.id, st: '禁用', r: '员工' } }),
    )
    for (const reply of await Promise.all(requests))
      expect(reply).toMatchObject({ ok: false, msg: expect.stringMatching(/没有这个账号/) })

    // A manager of both companies: one of them ends the membership, and the account lives on.
    const shared = { token: owner, body: { id: 2 } }
    expect(await app.call('POST /account/reset', shared)).toMatchObject({
      ok: false,
      msg: expect.stringMatching(/也属于其他企业/),
    })
    expect(await app.call('POST /account/delete', shared)).toMatchObject({ ok: true })
    // The old password still works and leads to the other company, so neither the refused reset
    // nor the ended membership has touched the account itself.
    expect((await login(PHONES.manager, PASSWORD)).data).toMatchObject({ company: { id: OTHER_COMPANY } })
  })
})

describe('an application from the sign-in card', () => {
  // Keeps the log quiet and records it, since apply reads the texted code from there.
  const terminal = vi.spyOn(console, 'log').mockImplementation(() => {})

  // Requests a code for a fresh phone, reads it from the log and applies with it. The given fields
  // go in last, so a test can spoil one value of an otherwise valid application.
  async function apply(fields: object) {
    // Padded to four digits to keep the number at eleven: 7 gives 13912340007.
    const ph = `1391234${String(++made).padStart(4, '0')}`
    await app.call('POST /auth/sendcode', { body: { phone: ph } })
    // The last line that names this phone, as the log holds the codes of earlier applications too.
    const line = terminal.mock.calls.flat().findLast((text) => String(text).includes(ph))
    const code = /验证码 (\d{6})/.exec(line)![1]!
    const body = {
      company: COMPANY,
      u: `new${made}`,
      n: '新人',
      r: '中层',
      ph,
      code,
      dept: '',
      password: 'secret1',
    }
    return app.call('POST /account/apply', { body: { ...body, ...fields } })
  }
  const waiting = async (u: string) =>
    (await app.call('GET /account/list', { token: owner })).data!.find(
      (row) => row.u === u && row.st === '待审核',
    )

  test('reaches the administrators, and opens the account once it is approved', async () => {
    expect(await apply({ u: 'hopeful' })).toMatchObject({ ok: true })
    const asked = (await waiting('hopeful'))!
    expect(asked).toMatchObject({ r: '中层', dept: '未分部门' })
    const { data } = await app.call('GET /notice/list', { token: owner })
    expect(data!.list[0]).toMatchObject({ title: '📝 新账号待审核', content: 'hopeful（新人）申请中层 角色' })
    const [entry] = (await app.call('GET /audit/list', { token: owner })).data!
    expect(entry).toMatchObject({ action: '注册账号', detail: 'hopeful（新人）申请中层' })

    // The password is right, but the account can't be used until it is approved.
    expect((await login('hopeful', 'secret1')).ok).toBe(false)
    const approve = (token: string) => app.call('POST /account/approve', { token, body: { id: asked.id } })
    // The order matters: the stranger's attempt must leave the application waiting, the owner's
    // then succeeds, and a repeat finds nothing left to approve.
    expect(await approve(stranger)).toMatchObject({ ok: false })
    expect(await approve(owner)).toMatchObject({ ok: true })
    expect(await approve(owner)).toMatchObject({ ok: false })
    // The applicant chose this password, so it needn't be changed, unlike the initial one of an
    // account the owner makes.
    expect((await enter({ u: 'hopeful', password: 'secret1' })).user).toMatchObject({
      role: 'manager',
      mustChange: false,
    })
  })

  // TAKEN collides with the login “taken” stored by the table of refusals above, so case makes no
  // difference, and this row needs those tests to have run first.
  test.each([
    [{ code: '000000' }, '短信验证码错误或已过期'],
    [{ company: 12345 }, '没有找到该企业，请向管理员索取邀请码'],
    [{ u: 'TAKEN' }, '该账号已被注册'],
    [{ u: '13800000002' }, '登录账号不能只有数字'],
    [{ password: '12345' }, '密码至少 6 位'],
  ])('is refused as %o', async (fields, msg) => {
    expect(await apply(fields)).toMatchObject({ ok: false, msg })
  })
})
