import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { expiredAttempts } from '../base/attempts'
import { runDueJobs } from '../base/jobs'
import { COMPANY, OTHER_COMPANY, openTestApp, PASSWORD, PHONES, type TestApp } from '../testing/app'

let app: TestApp
beforeAll(async () => (app = await openTestApp()))
afterAll(() => app.close())

const login = (account: string, password: string, device_id = 'D1') =>
  app.call('POST /auth/login', {
    body: { loginType: 'password', account, password, device_type: 'phone', device_id, device_name: '' },
  })

describe('signing in', () => {
  test('offers the companies, enters the picked one, and remembers it', async () => {
    const offered = await login(PHONES.admin, PASSWORD)
    if (!offered.data || !('needSelect' in offered.data)) throw new Error('no choice was offered')
    expect(offered.data.companies.map(({ id, isDefault }) => [id, isDefault])).toEqual([
      [COMPANY, false],
      [OTHER_COMPANY, false],
    ])
    const { ticket } = offered.data
    const body = { ticket, companyId: OTHER_COMPANY, device_type: 'phone', device_id: 'D1', device_name: '' }
    const entered = await app.call('POST /auth/pick', { body })
    expect(entered.data).toMatchObject({
      company: { id: OTHER_COMPANY },
      user: { role: 'admin', phone: PHONES.admin },
    })
    expect(await app.call('POST /auth/pick', { body })).toMatchObject({
      ok: false,
      msg: '选择已过期，请重新登录',
    })
    expect(await login(PHONES.admin, PASSWORD)).toMatchObject({
      data: { companies: [{ isDefault: false }, { isDefault: true }] },
    })
  })

  test('ends the session of the account’s other phone, and no other one', async () => {
    const enter = async (device_type: string, device_id: string) => {
      const { data } = await login(PHONES.staff, PASSWORD)
      const ticket = (data as { ticket: string }).ticket
      const body = { ticket, companyId: COMPANY, device_type, device_id, device_name: '' }
      return (await app.call('POST /auth/pick', { body })).data!.token
    }
    const desktop = await enter('pc', 'desk')
    const first = await enter('phone', 'one')
    const second = await enter('phone', 'two')
    const states = await Promise.all([desktop, first, second].map((token) => app.call('GET /me', { token })))
    expect(states.map((reply) => reply.status)).toEqual([200, 401, 200])
  })

  test('limits guesses, also those sent at once', async () => {
    const guesses = await Promise.all(
      Array.from({ length: 14 }, (_, i) => login(PHONES.manager, `guess ${i}`)),
    )
    expect(guesses.filter((reply) => reply.status === 429)).toHaveLength(4)
    expect(await login(PHONES.manager, PASSWORD)).toMatchObject({ status: 429, ok: false })
  })

  test.each([
    ['one connection, whichever of its addresses they come from', (i: number) => `2001:db8:0:7::${i}`, 429],
    ['another connection apart', (i: number) => `2001:db8:${i}::1`, 200],
    ['IPv4 addresses apart', (i: number) => `::ffff:192.0.2.${i}`, 200],
  ])('counts %s', async (account, addressOf, last) => {
    const body = { loginType: 'password', account, password: 'guess', device_type: 'pc', device_id: '' }
    const guess = (i: number) =>
      app.fastify.inject({
        method: 'POST',
        url: '/api/auth/login',
        remoteAddress: addressOf(i),
        payload: { ...body, device_name: '' },
      })
    const replies = await Promise.all(Array.from({ length: 11 }, (_, i) => guess(i + 1)))
    expect(Math.max(...replies.map(({ statusCode }) => statusCode))).toBe(last)
  })
})

test('a password that is reset while it is being compared opens no session', async () => {
  const { change } = app.database
  const replace = (from: string, to: string) =>
    change(({ sql }) => sql`update users set password = replace(password, ${from}, ${to}) where id = 1`)
  const spy = vi.spyOn(app.database, 'change').mockImplementationOnce(async (work, turn) => {
    const counted = await change(work, turn)
    await replace('scrypt', 'reset')
    return counted
  })
  expect(await login(PHONES.admin, PASSWORD)).toMatchObject({ ok: false, msg: '账号或密码错误' })
  spy.mockRestore()
  await replace('reset', 'scrypt')
  expect(await login(PHONES.admin, PASSWORD)).toMatchObject({ ok: true })
})

test('guesses from many networks end in an SMS code, except on devices that the account knows', async () => {
  const account = PHONES.staff
  await app.signIn('staff')
  const guess = (i: number, password: string, device_id: string) =>
    app.fastify.inject({
      method: 'POST',
      url: '/api/auth/login',
      remoteAddress: `192.0.2.${i % 250}`,
      payload: { loginType: 'password', account, password, device_type: 'pc', device_id, device_name: '' },
    })
  for (let i = 0; i < 100; i += 10)
    await Promise.all(Array.from({ length: 10 }, (_, more) => guess(i + more, 'guess', '')))
  const stranger = await guess(240, PASSWORD, 'unknown')
  expect(stranger.json()).toMatchObject({ ok: false, msg: '该账号密码错误次数过多，请改用短信验证码登录' })
  expect((await guess(241, PASSWORD, `staff${COMPANY}`)).json()).toMatchObject({ ok: true })
})

test('wrong passwords on a colleague’s phone shut out nobody’s own, and a reset one lets in at once', async () => {
  const token = await app.signIn('admin', OTHER_COMPANY)
  const member = {
    u: 'forgetful',
    n: '王忘',
    ph: '13900000077',
    r: '员工',
    st: '启用',
    dept: '',
    password: PASSWORD,
  }
  expect(await app.call('POST /account/save', { token, body: member })).toMatchObject({ ok: true })
  const { data } = await login(member.ph, PASSWORD, 'own')
  const {
    token: own,
    user: { id },
  } = data as { token: string; user: { id: number } }
  const change = (token: string, oldPwd: string) =>
    app.call('POST /auth/change-pwd', { token, body: { oldPwd, newPwd: 'changed-pass-1' } })
  for (let guess = 0; guess < 11; guess++) await change(own, 'guess')
  expect((await change(own, PASSWORD)).status).toBe(429)

  for (let guess = 0; guess < 11; guess++) await login(member.ph, 'guess', 'other')
  expect((await login(member.ph, PASSWORD, 'other')).status).toBe(429)
  expect(await login(member.ph, PASSWORD, 'own')).toMatchObject({ ok: true })

  // So does one on a Wi-Fi where many have forgotten theirs.
  await app.database.change(({ sql }) => sql`update attempts set count = 300 where name = 'login 127.0.0.1'`)
  expect((await login('somebody else', 'guess', 'other')).status).toBe(429)
  const { password } = (await app.call('POST /account/reset', { token, body: { id } })).data!
  expect(await login(member.ph, password, 'other')).toMatchObject({ ok: true })
  const renewed = await login(member.u, password, 'new')
  expect(renewed).toMatchObject({ ok: true, data: { user: { mustChange: true } } })
  expect(await change((renewed.data as { token: string }).token, password)).toMatchObject({ ok: true })
})

test('guesses leave nothing behind: none is kept past the limit of an address, nor past its time', async () => {
  const names = async () =>
    (await app.database.sql<{ name: string }>`select name from attempts`).map(({ name }) => name)
  const count = (most: number, until: number) =>
    app.database.change(
      ({ sql }) => sql`insert into attempts (name, count, until) values ('login 127.0.0.1', ${most}, ${until})
        on conflict (name) do update set count = excluded.count, until = excluded.until`,
    )
  await count(300, Date.now() + 60_000)
  expect(await login('nobody', 'guess')).toMatchObject({ status: 429 })
  expect(await names()).not.toContain('login nobody 127.0.0.1')
  await count(0, Date.now() + 60_000)
  await login('nobody', 'guess')
  expect(await names()).toContain('login nobody 127.0.0.1')
  await app.database.change(({ sql }) => sql`update attempts set until = 1`)
  await runDueJobs(app.database, { expiredAttempts }, Date.now())
  expect(await names()).not.toContain('login nobody 127.0.0.1')
})

test('a token far too long to be one is refused, and not kept in memory', async () => {
  const remember = vi.spyOn(app.database, 'remember')
  expect((await app.call('GET /me', { token: 'short' })).status).toBe(401)
  expect(remember).toHaveBeenCalledOnce()
  expect((await app.call('GET /me', { token: 'x'.repeat(15_000) })).status).toBe(401)
  expect(remember).toHaveBeenCalledOnce()
})

test('switching moves the session: the old token ends', async () => {
  const token = await app.signIn('admin')
  const { data } = await app.call('POST /auth/switch', { token, body: { companyId: OTHER_COMPANY } })
  expect(data!.company.id).toBe(OTHER_COMPANY)
  expect((await app.call('GET /me', { token })).status).toBe(401)
  expect((await app.call('GET /me', { token: data!.token })).data!.company.id).toBe(OTHER_COMPANY)
})
