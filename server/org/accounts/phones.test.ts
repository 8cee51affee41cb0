/*
 * Checks, through the app's endpoints, what happens when a manager enters a new phone number for a
 * colleague. The number shows at once in the member list and the employee records, but the old one
 * keeps signing in until the holder accepts the new one, by an answer or with their password.
 * Declining brings the old number back in both places. The cases share one app and its data, so
 * each worker gets a pair of numbers of their own. SMS codes are read from what the app logs to
 * the console.
 */
import { describe, expect, test, vi } from 'vitest'
import { shareTestApp } from '../../testing/app'

/**
 * Stands before the app starts, and is never restored: codeFor finds its codes in the calls that
 * this spy records.
 */
const terminal = vi.spyOn(console, 'log').mockImplementation(() => {})
const app = await shareTestApp()
const device = { device_type: 'pc', device_id: 'D1', device_name: '' }

/**
 * Takes the newest logged line that mentions the phone, since lines from earlier requests stay
 * recorded. If there is none, the match is null and the test fails here.
 */
async function codeFor(phone: string) {
  await app.call('POST /auth/sendcode', { body: { phone } })
  const line = terminal.mock.calls.flat().findLast((text) => String(text).includes(phone))
  return /验证码 (\d{6})/.exec(line)![1]!
}
const enter = (phone: string, code: string) =>
  app.call('POST /auth/login', { body: { loginType: 'sms', phone, code, ...device } })

describe('a number that a colleague has entered', () => {
  const OLD = '13700000050'
  const login = (account: string, password = 'their-own-1') =>
    app.call('POST /auth/login', { body: { loginType: 'password', account, password, ...device } })

  /** A manager enters their own second phone for a worker of their department. */
  async function enterFor(old: string, next: string) {
    const owner = app.admin
    const manager = app.manager
    const worker = {
      u: `worker${old}`,
      n: `工人${old}`,
      r: '员工',
      ph: old,
      st: '启用',
      password: 'their-own-1',
    }
    // The worker is put in the manager's own department, because PUT /member/:id refuses a new
    // number for members out of the caller's scope.
    const { dept } = (await app.call('GET /me', { token: manager })).data!.user
    expect(await app.call('POST /account/save', { token: owner, body: { ...worker, dept } })).toMatchObject({
      ok: true,
    })
    const { id } = (await app.call('GET /member/list', { token: owner })).data!.find(
      ({ phone }) => phone === old,
    )!
    // The second half of seen looks up an employee record by the worker's userId, so enrolment
    // comes before it.
    await app.call('POST /hr/emp/enrol', { token: owner })
    // Signs in while the old number is still the only one. The tests use this token later to
    // answer as the worker.
    const { token } = (await login(old)).data as { token: string }
    const body = { was: { phone: old }, now: { phone: next } }
    expect(await app.call(`PUT /member/${id}`, { token: manager, body })).toMatchObject({ ok: true })
    const seen = async () => {
      const members = (await app.call('GET /member/list', { token: owner })).data!
      const records = (await app.call('GET /hr/emps', { token: owner })).data!
      return [members.find((each) => each.id === id)!.phone, records.find((each) => each.userId === id)!.ph]
    }
    return { token, seen }
  }

  test('shows everywhere, and signs in only after its holder’s word', async () => {
    const next = '13700000051'
    const { seen } = await enterFor(OLD, next)
    expect(await seen()).toEqual([next, next])
    // A code sent to the new number doesn't sign in yet, as nobody has confirmed whose number it
    // is.
    expect(await enter(next, await codeFor(next))).toMatchObject({ ok: false })
    const code = await codeFor(OLD)
    const reset = { phone: next, code: '000000', password: 'taken-over-1' }
    expect(await app.call('POST /auth/resetpwd', { body: reset })).toMatchObject({ ok: false })
    const { token } = (await enter(OLD, code)).data as { token: string }
    const notices = (await app.call('GET /notice/list', { token })).data!.list
    expect(notices[0]).toMatchObject({ kind: '手机号', content: expect.stringContaining(next) })

    const answer = (mine: boolean) => app.call('POST /auth/newphone', { token, body: { phone: next, mine } })
    // While the answer is pending, the worker's own view keeps the two apart: phone is the sign-in
    // number, newPhone the entered one.
    expect((await app.call('GET /me', { token })).data!.user).toMatchObject({ phone: OLD, newPhone: next })
    expect(await answer(true)).toMatchObject({ ok: true })
    expect((await app.call('GET /me', { token })).data!.user).toMatchObject({ phone: next, newPhone: '' })
    // A code was already requested for this number above. With the table emptied, the next request
    // starts afresh.
    await app.database.change(({ sql }) => sql`delete from sms_codes`)
    expect(await enter(next, await codeFor(next))).toMatchObject({ ok: true })
    // The first answer settled the matter, so a second finds nothing waiting.
    expect(await answer(true)).toMatchObject({ ok: false })
  })

  test('is confirmed by the password, or given back', async () => {
    await enterFor('13700000052', '13700000053')
    expect(await login('13700000053', 'guess')).toMatchObject({ ok: false })
    // The right password given with the new number counts as the holder's word: the number becomes
    // theirs, and the old one stops signing in.
    expect(await login('13700000053')).toMatchObject({ data: { user: { phone: '13700000053' } } })
    expect(await login('13700000052')).toMatchObject({ ok: false })

    const { token, seen } = await enterFor('13700000054', '13700000055')
    await app.call('POST /auth/newphone', { token, body: { phone: '13700000055', mine: false } })
    expect(await seen()).toEqual(['13700000054', '13700000054'])
  })
})
