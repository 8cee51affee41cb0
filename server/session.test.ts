/*
 * Signs in with the password, enters a company, and checks which sessions and limits the server
 * then keeps. All tests share one application, opened before the first and closed after the last,
 * so what one test leaves behind is there for the next. Where an account has several companies,
 * signing in takes two steps: the password brings a ticket, and the ticket with a company brings
 * the token.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { COMPANY, OTHER_COMPANY, openTestApp, PASSWORD, PHONES, type TestApp } from './testing/app'

let at: TestApp
beforeAll(async () => (at = await openTestApp()))
afterAll(() => at.close())

const login = (account: string, password: string, device_id = 'D1') =>
  at.call('POST /auth/login', {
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
    // The same body goes out twice below: the first pick uses the ticket up, so the second is
    // refused though nothing in it changed.
    const body = { ticket, companyId: OTHER_COMPANY, device_type: 'phone', device_id: 'D1', device_name: '' }
    const entered = await at.call('POST /auth/pick', { body })
    expect(entered.data).toMatchObject({
      company: { id: OTHER_COMPANY },
      user: { role: 'admin', phone: PHONES.admin },
    })
    expect(await at.call('POST /auth/pick', { body })).toMatchObject({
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
      return (await at.call('POST /auth/pick', { body })).data!.token
    }
    // A sign-in ends an earlier one of the same device type: phone `two` ends phone `one`, while
    // the desktop, of type `pc`, stays.
    const desktop = await enter('pc', 'desk')
    const first = await enter('phone', 'one')
    const second = await enter('phone', 'two')
    const states = await Promise.all([desktop, first, second].map((token) => at.call('GET /me', { token })))
    expect(states.map((reply) => reply.status)).toEqual([200, 401, 200])
  })

  test('limits guesses, also those sent at once', async () => {
    const guesses = await Promise.all(
      Array.from({ length: 14 }, (_, i) => login(PHONES.manager, `guess ${i}`)),
    )
    // Ten of the 14 are judged as passwords and four are turned away. If guesses were counted only
    // after their check, those arriving together could pass the limit.
    expect(guesses.filter((reply) => reply.status === 429)).toHaveLength(4)
    // While the limit holds, the right password is refused too, so the reply doesn't give away
    // that it was right.
    expect(await login(PHONES.manager, PASSWORD)).toMatchObject({ status: 429, ok: false })
  })
})

test('switching moves the session: the old token ends', async () => {
  const token = await at.signIn('admin')
  const { data } = await at.call('POST /auth/switch', { token, body: { companyId: OTHER_COMPANY } })
  expect(data!.company.id).toBe(OTHER_COMPANY)
  expect((await at.call('GET /me', { token })).status).toBe(401)
  expect((await at.call('GET /me', { token: data!.token })).data!.company.id).toBe(OTHER_COMPANY)
})
