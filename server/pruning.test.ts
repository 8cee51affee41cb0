/** What is kept only for a while is deleted when its time is over, and not before. */
import { expect, test, vi } from 'vitest'
import { buildApp } from './app'
import { runDueJobs } from './base/jobs'
import { jobs } from './subsystems'
import { COMPANY, shareTestApp } from './testing/app'

const app = await shareTestApp()
const DAY = 86_400_000
const now = Date.now()

test('expired rows and old read notices go, the others stay', async () => {
  const later = now + DAY
  await app.database.change(async ({ sql }) => {
    for (const [name, end] of [
      ['over', later - 1],
      ['live', later + 1],
    ] as const) {
      await sql`insert into tickets (token, purpose, data, expires_at) values (${name}, '', '', ${end})`
      await sql`insert into attempts (name, count, until) values (${name}, 1, ${end})`
      await sql`insert into sms_codes (phone, network, code, tries, sent_at, expires_at) values (${name}, '', '', 0, 0, ${end})`
      await sql`insert into desktop_tickets (code, device, expires_at) values (${name}, '', ${end})`
      await sql`insert into invite_codes (code, company, dept, expires_at) values (${name}, ${COMPANY}, '', ${end})`
    }
    for (const [title, days, read] of [
      ['over', 91, true],
      ['live', 89, true],
      ['unread', 400, false],
    ] as const) {
      await sql`insert into notices (company, user_id, id, kind, title, content, created_at, is_read)
        values (${COMPANY}, 0, ${days}, '', ${title}, '', ${later - days * DAY}, ${read})`
    }
  })
  await runDueJobs(app.database, jobs, later)
  const left = await app.database.sql<{ name: string }>`
    select token as name from tickets union all select name from attempts union all
    select phone from sms_codes union all select code from desktop_tickets union all
    select code from invite_codes union all select title from notices where user_id = 0 order by name`
  expect(left.map(({ name }) => name)).toEqual([...Array(6).fill('live'), 'unread'])
})

test('a sign-in ends half a year after its last use', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'], now: now + 100 * DAY })
  const later = buildApp(app.database)
  await later.inject({ url: '/api/me', headers: { authorization: `Bearer ${app.staff}` } })
  vi.advanceTimersByTime(60_000)
  vi.useRealTimers()
  await expect
    .poll(() => app.database.sql`select 1 from sessions where last_at > ${now + DAY}`)
    .toHaveLength(1)
  await later.close()

  const after = async (days: number) => {
    await runDueJobs(app.database, jobs, now + days * DAY)
    return Promise.all(
      [app.admin, app.staff].map(async (token) => (await app.call('GET /me', { token })).status),
    )
  }
  expect(await after(180)).toEqual([200, 200])
  expect(await after(190)).toEqual([401, 200])
  expect(await after(290)).toEqual([401, 401])
})
