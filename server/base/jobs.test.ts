import { afterAll, expect, test, vi } from 'vitest'
import { freshDatabase } from '../testing/app'
import { openDatabase } from './database'
import { type Job, jobsTables, runDueJobs } from './jobs'

const place = await freshDatabase()
const one = await openDatabase(place)
// Only PostgreSQL is shared between back ends.
const two = place.url ? await openDatabase(place) : one
await one.migrate({ jobs: jobsTables, rounds: ['create table rounds (job text, at bigint)'] })
afterAll(async () => {
  for (const database of new Set([one, two])) await database.close()
  await place.drop()
})

const noting = (name: string, then = () => {}): Job => ({
  every: 1000,
  async run({ sql }, now) {
    await sql`insert into rounds (job, at) values (${name}, ${now})`
    then()
  },
})
const roundsOf = async (name: string) =>
  (await one.sql<{ at: number }>`select at from rounds where job = ${name} order by at`).map(({ at }) => at)

test('each round runs once, although two back ends look for it', async () => {
  for (const now of [5000, 5999, 6000, 9000]) {
    await Promise.all([one, two, one, two].map((each) => runDueJobs(each, { tick: noting('tick') }, now)))
  }
  expect(await roundsOf('tick')).toEqual([5000, 6000, 9000])
})

test('a round that a clock running ahead has noted holds up none', async () => {
  const [hour, now] = [3_600_000, 1e12]
  for (const at of [now + 8 * hour, now, now + 10, now + 1000])
    await runDueJobs(one, { early: noting('early') }, at)
  expect(await roundsOf('early')).toEqual([now, now + 1000, now + 8 * hour])
})

test('a failing job changes nothing, stops no other, and is tried again at the next look', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const failOnce = vi.fn<() => void>().mockImplementationOnce(() => {
    throw new Error('this job fails')
  })
  const jobs = { shaky: noting('shaky', failOnce), steady: noting('steady') }
  for (const now of [5000, 5005]) await runDueJobs(one, jobs, now)
  expect([await roundsOf('shaky'), await roundsOf('steady')]).toEqual([[5005], [5000]])
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
})
