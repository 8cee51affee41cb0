import { expect, onTestFinished, test, vi } from 'vitest'
import { DAY, dayText, instantOf, thisMonth } from '../api/times'
import { runDueJobs } from './base/jobs'
import { moveDemoOn } from './demo-days'
import { jobs } from './subsystems'
import { shareTestApp } from './testing/app'

const app = await shareTestApp()

async function plans() {
  const rows = await app.database.sql<{ data: string }>`
    select data from list_rows where company = 8 and list = 'maintenancePlans' and data is not null order by key`
  return rows.map(({ data }) => JSON.parse(data) as { id: string; next: string; rev: number })
}

async function boards() {
  const token = await app.signIn('admin')
  const { pl } = (await app.call(`GET /fin/report?period=${thisMonth()}`, { token })).data!
  return {
    oee: (await app.call('GET /cockpit', { token })).data!.oee,
    visitors: (await app.call('GET /park/access/stats', { token })).data!.inFactory,
    overdue: (await plans()).filter(({ next }) => next < dayText()).length,
    revenue: pl.find(({ key }) => key === 'rev_main')!.value,
  }
}

async function announcements() {
  return (await app.call('GET /ann/list', { token: await app.signIn('staff') })).data!.list
}

test('after 40 days the demonstration is as busy as at first, and a changed row stays as somebody left it', async () => {
  onTestFinished(() => void vi.useRealTimers())
  const [start, first] = [Date.now(), await boards()]
  expect(first.oee).toBeGreaterThan(0)
  const changed = (await plans()).findLast(({ next }) => next > dayText(2))!
  await app.database.change(
    ({ sql }) => sql`update list_rows set version = 99, data = ${JSON.stringify({ ...changed, rev: 99 })}
      where company = 8 and list = 'maintenancePlans' and key = ${changed.id}`,
  )
  const { id: read, at } = (await announcements()).find(({ isRead }) => !isRead)!
  await app.call('POST /ann/confirm', { token: await app.signIn('staff'), body: { id: read } })
  // As a later release may do.
  await app.database.change(({ sql }) => sql`alter table list_rows add column later text not null default ''`)
  for (const days of [1, 2, 40]) {
    vi.useFakeTimers({ toFake: ['Date'], now: start + days * DAY })
    await runDueJobs(app.database, { ...jobs, moveDemoOn }, Date.now())
  }
  expect((await plans()).find(({ id }) => id === changed.id)!.next).toBe(changed.next)
  expect(await boards()).toEqual({ ...first, overdue: first.overdue + 1 })
  const moved = (await announcements()).find(({ id }) => id === read)!
  expect(moved.at.slice(0, 10)).toBe(dayText(40, instantOf(at.slice(0, 10))))
  const twice = await app.database.sql`select card_no from access_passages where company = 8 and card_no <> ''
    group by card_no, direction, substr(at, 1, 10) having count(*) > 1`
  expect(twice).toEqual([])
})
