/*
 * Signs one account in twice and another once, then lists and ends sign-ins through the endpoints.
 * Whether a session has ended shows in `GET /me`, which answers 401 to its token.
 */
import { expect, test } from 'vitest'
import { shareTestApp } from '../testing/app'

const app = await shareTestApp()

test('an account sees and ends its own sign-ins, and nobody else’s', async () => {
  const desk = await app.signIn('admin', 8)
  const other = await app.signIn('admin', 9)
  const stranger = await app.signIn('staff')
  const listed = async (token: string) =>
    (await app.call('GET /auth/devices', { token })).data!.list.map(({ dev_id }) => dev_id)
  expect(await listed(desk)).toEqual(['admin9', 'admin8'])

  const [newest] = (await app.call('GET /auth/devices', { token: desk })).data!.list
  expect(newest!.last_at).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d/)
  const kick = (token: string) => app.call('POST /auth/devices/kick', { token, body: { id: newest!.id } })
  // The deletion matches the id and the asking user together, so a stranger who knows the id finds
  // no row and is refused.
  expect(await kick(stranger)).toMatchObject({ ok: false })
  expect((await app.call('GET /me', { token: other })).status).toBe(200)
  expect(await kick(desk)).toMatchObject({ ok: true })
  expect((await app.call('GET /me', { token: other })).status).toBe(401)

  // The kicked device comes back, so that `kickall` has one session to end besides the asking one.
  await app.signIn('admin', 9)
  const body = { dev: 'admin8', dtype: 'pc' }
  expect(await app.call('POST /auth/devices/kickall', { token: desk, body })).toMatchObject({
    data: { kicked: 1 },
  })
  expect(await listed(desk)).toEqual(['admin8'])
  expect(await listed(stranger)).toEqual(['staff8'])
})
