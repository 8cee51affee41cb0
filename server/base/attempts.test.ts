/*
 * Runs countFailure against a fresh, migrated database that both tests share, so each test counts
 * under a limit name of its own. Refusals are caught and turned into their messages, which the
 * tests compare.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Database, openDatabase } from './database'
import { freshDatabase } from '../testing/app'
import { tables } from '../subsystems'
import { countFailure } from './attempts'
import { refuse } from './refusal'

let place: Awaited<ReturnType<typeof freshDatabase>>
let database: Database
beforeAll(async () => {
  place = await freshDatabase()
  database = await openDatabase(place)
  await database.migrate(tables)
})
afterAll(async () => {
  await database.close()
  await place.drop()
})

test('only failures count, so those who share an address don’t shut each other out', async () => {
  const limits = [{ name: 'join 192.0.2.1', most: 10, minutes: 10 }]
  const attempt = (works: boolean) =>
    countFailure(database.change, limits, async () => works || refuse('密码错误')).catch(
      ({ message }: Error) => message,
    )
  for (let person = 0; person < 30; person++) expect(await attempt(true)).toBe(true)
  // Each guess is counted before its work runs: counts 1 to 10 reach the password check, the other
  // two are refused at 11. The count stays above 10, so even a right attempt is refused next.
  const guesses = await Promise.all(Array.from({ length: 12 }, () => attempt(false)))
  expect(guesses.filter((answer) => answer === '密码错误')).toHaveLength(10)
  expect(await attempt(true)).toMatch(/^尝试次数过多，请 \d+ 分钟后再试$/)
})

test('a clock that ran ahead keeps nobody out once it is right', async () => {
  const limits = [{ name: 'login 192.0.2.2', most: 1, minutes: 10 }]
  const attempt = () =>
    countFailure(database.change, limits, async () => refuse('密码错误')).catch(({ message }) => message)
  // Only the date is moved. The stored end lies 8 hours and 10 minutes ahead; back in real time,
  // anything beyond 11 minutes starts again at 1.
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  await attempt()
  expect(await attempt()).toMatch('尝试次数过多')
  vi.useRealTimers()
  expect(await attempt()).toBe('密码错误')
})
