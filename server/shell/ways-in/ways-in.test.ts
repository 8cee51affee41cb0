import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest'
import { COMPANY, openTestApp, OTHER_COMPANY, PASSWORD, PHONES, type TestApp } from '../../testing/app'

let app: TestApp
const terminal = vi.spyOn(console, 'log').mockImplementation(() => {})
beforeAll(async () => (app = await openTestApp()))
afterAll(() => app.close())
afterEach(async () => {
  vi.useRealTimers()
  await app.database.change(({ sql }) => sql`delete from sms_codes`)
})

const device = { device_type: 'pc', device_id: 'D1', device_name: '' }
const WRONG_CODE = { ok: false, msg: '短信验证码错误或已过期' }

/** Asks for a code, and reads it where an administrator would. */
async function codeFor(phone: string) {
  expect(await app.call('POST /auth/sendcode', { body: { phone } })).toMatchObject({ ok: true, data: null })
  const line = terminal.mock.calls.flat().findLast((text) => String(text).includes(phone))
  return /验证码 (\d{6})/.exec(line)![1]!
}

const minutesLater = (minutes: number) =>
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + minutes * 60_000 })
const other = (code: string) => String((Number(code) + 1) % 1_000_000).padStart(6, '0')
const enter = (phone: string, code: string) =>
  app.call('POST /auth/login', { body: { loginType: 'sms', phone, code, ...device } })

describe('a code', () => {
  test('signs its phone in once', async () => {
    const code = await codeFor(PHONES.staff)
    expect(await enter(PHONES.admin, code)).toMatchObject(WRONG_CODE)
    expect(await enter(PHONES.staff, code)).toMatchObject({ ok: true, data: { needSelect: true } })
    expect(await enter(PHONES.staff, code)).toMatchObject(WRONG_CODE)
  })

  test('ends after five minutes', async () => {
    const code = await codeFor(PHONES.staff)
    minutesLater(5.1)
    expect(await enter(PHONES.staff, code)).toMatchObject(WRONG_CODE)
  })

  test('ends after five wrong guesses, also those sent at once', async () => {
    const code = await codeFor('13900000001')
    await Promise.all(Array.from({ length: 5 }, () => enter('13900000001', other(code))))
    expect(await enter('13900000001', code)).toMatchObject(WRONG_CODE)
  })

  test('holds up no new one when it was sent by a clock that ran ahead', async () => {
    const asked = { body: { phone: '13900000019' } }
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 8 * 3_600_000 })
    expect(await app.call('POST /auth/sendcode', asked)).toMatchObject({ ok: true })
    vi.useRealTimers()
    expect(await app.call('POST /auth/sendcode', asked)).toMatchObject({ ok: true })
  })

  test('is sent once a minute, and ten times an hour; asking more often shuts nobody out', async () => {
    const body = { phone: '13900000002' }
    await codeFor(body.phone)
    for (let asked = 0; asked < 12; asked++)
      expect((await app.call('POST /auth/sendcode', { body })).msg).toMatch(
        /^验证码已发送，请 \d+ 秒后再获取$/,
      )
    for (let sent = 1; sent < 10; sent++) {
      minutesLater(1.1)
      expect(await app.call('POST /auth/sendcode', { body })).toMatchObject({ ok: true })
    }
    minutesLater(1.1)
    expect((await app.call('POST /auth/sendcode', { body })).status).toBe(429)
  })

  test('reaches its phone, also while a stranger asks for codes and guesses at them from another network', async () => {
    const phone = PHONES.staff
    let asked = 0
    const stranger = async (path: string, payload: object) =>
      (
        await app.fastify.inject({
          method: 'POST',
          url: `/api/auth/${path}`,
          // One connection has many of these networks.
          remoteAddress: `2001:db8:7:${asked}::1`,
          payload,
        })
      ).json()
    const guess = () => stranger('login', { loginType: 'sms', phone, code: '000000', ...device })
    for (; asked < 10; asked++) {
      expect(await stranger('sendcode', { phone })).toMatchObject({ ok: true })
      await Promise.all(Array.from({ length: 25 }, guess))
      minutesLater(1.1)
    }
    expect((await stranger('sendcode', { phone })).msg).toContain('尝试次数过多')
    const code = await codeFor(phone)
    expect(await enter(phone, other(code))).toMatchObject(WRONG_CODE)
    // Who has left the Wi-Fi types it all the same, once.
    const elsewhere = { method: 'POST', url: '/api/auth/login', remoteAddress: '198.51.100.4' } as const
    const payload = { loginType: 'sms', phone, code, ...device }
    expect((await app.fastify.inject({ ...elsewhere, payload })).json()).toMatchObject({ ok: true })
    expect(await enter(phone, code)).toMatchObject(WRONG_CODE)
  })

  test('goes to the gateway when there is one, and nowhere else', async () => {
    const fetched = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('', { status: 500 }))
    vi.stubEnv('SMS_GATEWAY', 'http://sms.test/send')
    terminal.mockClear()
    const body = { phone: '13900000003' }
    vi.spyOn(console, 'error').mockImplementationOnce(() => {})
    expect(await app.call('POST /auth/sendcode', { body })).toMatchObject({
      ok: false,
      msg: '短信发送失败，请稍后重试',
    })
    fetched.mockResolvedValue(new Response(''))
    expect(await app.call('POST /auth/sendcode', { body })).toEqual({ status: 200, ok: true, data: null })
    expect(JSON.parse(String(fetched.mock.calls.at(-1)![1]!.body))).toMatchObject(body)
    expect(terminal).not.toHaveBeenCalled()
    vi.unstubAllEnvs()
    fetched.mockRestore()
  })
})

test('a reset password ends every session, and lets in who was locked out', async () => {
  const login = (password: string) =>
    app.call('POST /auth/login', {
      body: { loginType: 'password', account: PHONES.manager, password, ...device },
    })
  const token = await app.signIn('manager')
  // Begun with the old password, and not finished yet.
  const { ticket } = (await login(PASSWORD)).data as { ticket: string }
  const { ticket: desktop } = (await app.call('POST /qrlogin/new', { body: device })).data!
  expect(await app.call('POST /qrlogin/scan', { token, body: { ticket: desktop } })).toMatchObject({
    ok: true,
  })
  for (let guess = 0; guess < 11; guess++) await login('forgotten')
  expect((await login(PASSWORD)).status).toBe(429)

  const code = await codeFor(PHONES.manager)
  const reset = (password: string, given = code) =>
    app.call('POST /auth/resetpwd', { body: { phone: PHONES.manager, code: given, password } })
  expect(await reset('letters only')).toMatchObject({ status: 400 })
  expect(await reset('new-pass-2', other(code))).toMatchObject(WRONG_CODE)
  expect(await reset('new-pass-2')).toMatchObject({ ok: true })
  expect(await reset('new-pass-3')).toMatchObject(WRONG_CODE)

  expect((await app.call('GET /me', { token })).status).toBe(401)
  const pick = { ticket, companyId: COMPANY, ...device }
  expect(await app.call('POST /auth/pick', { body: pick })).toMatchObject({ ok: false })
  expect((await app.call(`GET /qrlogin/poll?ticket=${desktop}`)).data).toEqual({ status: 'expired' })
  expect(await login(PASSWORD)).toMatchObject({ ok: false })
  expect(await login('new-pass-2')).toMatchObject({ ok: true })
})

test('another phone number needs the codes of both, and must be free', async () => {
  const token = await app.signIn('staff')
  const next = '13900000010'
  const change = (oldCode: string, newPhone: string, newCode: string) =>
    app.call('POST /auth/changephone', { token, body: { oldCode, newPhone, newCode } })
  const held = await codeFor(PHONES.staff)
  const taken = await codeFor(PHONES.admin)
  expect(await change(held, PHONES.admin, taken)).toMatchObject({
    ok: false,
    msg: '该手机号已被其他账号使用',
  })
  const code = await codeFor(next)
  expect(await change(other(held), next, code)).toMatchObject(WRONG_CODE)
  expect(await change(held, next, held)).toMatchObject(WRONG_CODE)
  expect(await change(held, next, code)).toMatchObject({ ok: true, data: { phone: next } })
  expect((await app.call('GET /me', { token })).data!.user.phone).toBe(next)
})

describe('a login that is the phone number', () => {
  const login = (account: string, password: string) =>
    app.call('POST /auth/login', { body: { loginType: 'password', account, password, ...device } })
  const person = { n: '周同号', r: '员工', dept: '', password: 'first-holder' }

  async function idOf(token: string, phone: string) {
    return (await app.call('GET /account/list', { token })).data!.find(({ ph }) => ph === phone)!.id
  }
  async function make(token: string, phone: string) {
    await app.call('POST /account/save', { token, body: { ...person, u: phone, ph: phone, st: '启用' } })
    return idOf(token, phone)
  }
  async function edit(token: string, id: number, phone: string) {
    const { data: members } = await app.call('GET /member/list', { token })
    const was = { phone: members!.find((each) => each.id === id)!.phone }
    return app.call(`PUT /member/${id}`, { token, body: { was, now: { phone } } })
  }

  const ways: Record<string, (owner: string, old: string, next: string) => Promise<unknown>> = {
    async 'its holder'(owner, old, newPhone) {
      await make(owner, old)
      const { token } = (await login(old, person.password)).data as { token: string }
      const body = { oldCode: await codeFor(old), newPhone, newCode: await codeFor(newPhone) }
      return app.call('POST /auth/changephone', { token, body })
    },
    'an administrator': async (owner, old, next) => edit(owner, await make(owner, old), next),
    async 'whoever admits the applicant'(token, old, phone) {
      const code = await codeFor(old)
      await app.call('POST /account/apply', { body: { ...person, company: COMPANY, u: old, ph: old, code } })
      const admitted = { name: person.n, phone, deptName: '', pos: '', role: 'staff' }
      const body = { id: await idOf(token, old), action: 'approve', ...admitted }
      return app.call('POST /company/invite/approve', { token, body })
    },
  }

  test.each(Object.keys(ways).map((way, count) => [way, `1370000003${count}`, `1370000004${count}`]))(
    'is free for the number’s next holder once %s has changed the phone',
    async (way, old, next) => {
      const owner = await app.signIn('admin')
      expect(await ways[way]!(owner, old, next)).toMatchObject({ ok: true })
      expect(await login(next, person.password)).toMatchObject({ ok: true })
      expect(await login(old, person.password)).toMatchObject({ ok: false })

      const holder = { ...person, u: `holder${old}`, ph: old, st: '启用', password: 'next-holder' }
      await app.call('POST /account/save', { token: owner, body: holder })
      expect(await login(old, holder.password)).toMatchObject({ ok: true })
    },
  )

  test('can’t be left without a phone', async () => {
    const owner = await app.signIn('admin')
    const { msg } = await edit(owner, await make(owner, '13700000039'), '')
    expect(msg).toBe('该成员用手机号登录，手机号不能为空')
  })
})

describe('a desktop', () => {
  const ask = async () => (await app.call('POST /qrlogin/new', { body: device })).data!.ticket
  const poll = async (ticket: string) => (await app.call(`GET /qrlogin/poll?ticket=${ticket}`)).data
  const scan = (token: string, ticket: string) => app.call('POST /qrlogin/scan', { token, body: { ticket } })
  const REFUSED = { ok: false, msg: '二维码已失效，请刷新后重新扫码' }

  test('gets a session of its own, once, after a phone has confirmed', async () => {
    const token = await app.signIn('admin')
    const ticket = await ask()
    expect(ticket).toMatch(/^[A-Za-z0-9]{32}$/)
    expect(await poll(ticket)).toEqual({ status: 'waiting' })
    expect((await scan('', ticket)).status).toBe(401)
    expect(await scan(token, ticket)).toMatchObject({ ok: true })
    expect(await scan(token, ticket)).toMatchObject(REFUSED)
    const answers = await Promise.all([poll(ticket), poll(ticket)])
    const entered = answers.find((answer) => answer!.status === 'ok') as { token: string }
    expect(answers).toContainEqual({ status: 'expired' })
    expect(entered.token).not.toBe(token)
    for (const each of [token, entered.token]) {
      expect((await app.call('GET /me', { token: each })).data).toMatchObject({
        company: { id: COMPANY },
        user: { phone: PHONES.admin },
      })
    }
  })

  test('is refused with a ticket that is old, guessed or another’s', async () => {
    const token = await app.signIn('admin')
    const ticket = await ask()
    expect(await poll('0'.repeat(32))).toEqual({ status: 'expired' })
    expect(await scan(token, '0'.repeat(32))).toMatchObject(REFUSED)
    expect(await scan(token, '')).toMatchObject(REFUSED)
    minutesLater(2.2)
    expect(await scan(token, ticket)).toMatchObject(REFUSED)
    expect(await poll(ticket)).toEqual({ status: 'expired' })
  })

  test('shows a picture from which its session can’t be fetched', async () => {
    const ticket = await ask()
    const picture = await app.fastify.inject(`/api/qrlogin/qr?t=${ticket}`)
    expect(picture.headers).toMatchObject({ 'content-type': 'image/png', 'cache-control': 'no-store' })
    const [row] = await app.database.sql<{
      code: string
    }>`select code from desktop_tickets order by expires_at desc`
    await scan(await app.signIn('admin'), row!.code)
    expect(await poll(row!.code)).toEqual({ status: 'expired' })
    expect(await poll(ticket)).toMatchObject({ status: 'ok' })
  })
})

describe('registering a company', () => {
  const company = {
    companyName: '海棠服饰有限公司',
    industry: 'textile',
    scale: '50-100人',
    phone: '13900000020',
    password: '123456',
    name: '沈海棠',
    agentCode: '',
    province: '浙江',
    city: '义乌市',
  }
  const register = (change: Partial<typeof company> & { code: string }) =>
    app.call('POST /company/register', { body: { ...company, ...change } })

  test('begins it clean: its owner, and what the industry’s list promises', async () => {
    const code = await codeFor(company.phone)
    expect(await register({ code, industry: 'mining' })).toMatchObject({ ok: false })
    expect(await register({ code, agentCode: 'LYQH' })).toMatchObject({
      msg: '推荐码无效，请核对后重填，或留空',
    })
    expect(await register({ code: other(code) })).toMatchObject(WRONG_CODE)
    const reply = await register({ code })
    expect(reply.data).toMatchObject({
      // Nobody operates this platform, so nobody finds the company a provider.
      inPool: false,
      company: { name: company.companyName, shortName: '海棠服饰', industry: 'textile' },
      user: { name: company.name, role: 'admin', phone: company.phone },
    })
    expect(await register({ code })).toMatchObject(WRONG_CODE)

    const { token, company: made } = reply.data!
    expect((await app.call('GET /perm/my', { token })).data).toMatchObject({ isOwner: true })
    expect((await app.call('GET /hr/emps', { token })).data).toEqual([
      expect.objectContaining({ no: 'E001', name: company.name, isHead: true, st: '在职' }),
    ])
    expect((await app.call('GET /lists?stock=&warehouses=', { token })).data).toMatchObject({
      stock: { rows: [] },
      warehouses: { rows: { length: 3 } },
    })
    expect((await app.call('GET /notice/list', { token })).data!.list).toEqual([])

    const listed = (await app.call('GET /ind/list')).data!.list.find((each) => each.code === 'textile')!
    const operations = await app.database.sql<{ name: string; unit: string }>`
      select name, unit from standard_operations where company = ${made.id} order by seq`
    expect(operations.map(({ name }) => name)).toEqual(listed.op_names)
  })

  test('goes by the account that the phone has, which then enters each of its companies', async () => {
    const phone = '13900000021'
    const first = await register({ phone, code: await codeFor(phone), password: 'first-1' })
    minutesLater(1.1)
    const second = { phone, companyName: '海棠家纺', code: await codeFor(phone), password: 'other-2' }
    const reply = await register(second)
    expect(reply.data).toMatchObject({ known: true, user: { id: first.data!.user.id } })
    const { data } = await app.call('GET /auth/mycompanies', { token: reply.data!.token })
    expect(data!.map(({ name }) => name)).toEqual([company.companyName, second.companyName])
    const login = (password: string) =>
      app.call('POST /auth/login', {
        body: { loginType: 'password', account: phone, password, ...device },
      })
    expect([(await login('first-1')).ok, (await login('other-2')).ok]).toEqual([true, false])
  })
})

describe('an invited person', () => {
  const invite = async (phone: string) => {
    const id = `invite ${phone}`
    await app.database.change(
      ({ sql }) => sql`insert into invites (id, company, phone, name, dept, pos, role, created_at)
        values (${id}, ${COMPANY}, ${phone}, '周新禾', '生产部', '学徒', 'staff', ${Date.now()})`,
    )
    return id
  }
  const accept = (inviteId: string, password?: string) =>
    app.call('POST /invite/accept', { body: { inviteId, password } })

  test('without an account proves the phone before joining', async () => {
    const phone = '13900000030'
    const raw = await invite(phone)
    const typed = await app.call('POST /auth/login', {
      body: { loginType: 'password', account: phone, password: 'whatever', ...device },
    })
    // Whoever types a number learns neither who is invited nor by whom.
    expect(typed).toMatchObject({ ok: true, needJoin: true })
    expect(typed.invite).toEqual({ id: '', company: '' })
    for (const id of ['', raw]) expect((await accept(id, 'secret-1')).ok).toBe(false)

    const proven = await enter(phone, await codeFor(phone))
    expect(proven.invite).toMatchObject({ known: false, dept: '生产部' })
    expect(await accept(proven.invite!.id)).toMatchObject({ ok: false, msg: '请设置登录密码' })
    expect(await accept(proven.invite!.id, 'secret-1')).toMatchObject({
      data: { company: { id: COMPANY }, user: { name: '周新禾', phone, role: 'staff' } },
    })
    expect((await accept(proven.invite!.id, 'secret-1')).ok).toBe(false)
  })

  test('enters alone, whoever else has made an account for the phone', async () => {
    const phone = '13900000031'
    await invite(phone)
    const stranger = await app.signIn('admin', OTHER_COMPANY)
    const made = { u: 'lurker', n: '周新禾', r: '员工', st: '启用', ph: phone, dept: '', password: 'known-1' }
    expect(await app.call('POST /account/save', { token: stranger, body: made })).toMatchObject({ ok: true })
    const lurk = (password: string) =>
      app.call('POST /auth/login', {
        body: { loginType: 'password', account: phone, password, ...device, device_id: 'D2' },
      })
    const lurking = await lurk('known-1')
    expect(lurking).toMatchObject({ data: { company: { id: OTHER_COMPANY } }, needJoin: true })
    expect(lurking.invite).toEqual({ id: '', company: '' })

    const proven = await enter(phone, await codeFor(phone))
    expect(proven.invite).toMatchObject({ known: false, name: '周新禾' })
    expect(await accept(proven.invite!.id)).toMatchObject({ ok: false, msg: '请设置登录密码' })
    expect(await accept(proven.invite!.id, 'secret-1')).toMatchObject({ data: { company: { id: COMPANY } } })
    const { token } = lurking.data as { token: string }
    expect((await app.call('GET /me', { token })).status).toBe(401)
    expect(await lurk('known-1')).toMatchObject({ ok: false })
    expect(await lurk('secret-1')).toMatchObject({ ok: true })
  })

  test('with an account joins with no further password', async () => {
    await invite(PHONES.admin)
    const login = await enter(PHONES.admin, await codeFor(PHONES.admin))
    expect(login).toMatchObject({ invite: { known: true }, data: { needSelect: true } })
    expect(await accept(login.invite!.id)).toMatchObject({ data: { company: { id: COMPANY } } })
  })
})
