/*
 * Checks that lists answered from memory equal what the database answers, both for later requests
 * and inside the change that writes them. The first test runs its changes in order on one
 * database, so each starts from the rows and the memory the previous one left. The others cover
 * reads that overlap writes within one change, and memory filled by `readAhead` before a reader
 * comes.
 */
import { expect, test } from 'vitest'
import { DEMO_COMPANY } from '../../api/demo'
import { demoPicks } from '../production/orders/demo'
import { PICKS } from '../production/orders/records'
import { openTestApp } from '../testing/app'
import type { Change } from './database'
import { memoryOf, withMemory, withMemoryOfChange } from './held-rows'
import { type InCompany, readAhead } from './lists'

/**
 * Keeps a row only while its `wo` is WO-2, so PL-7 has to enter these rows with one change and
 * leave them with the next.
 */
const pickedForTwo = PICKS.derived(({ no, wo, rev }) => (wo === 'WO-2' ? { no, rev } : undefined))

test('rows from memory are what the database holds, after every kind of change', async () => {
  const { database } = await openTestApp()
  const session = { company: 9 }
  const put = (change: InCompany, i: number, wo = 'WO-1') =>
    PICKS.put(change, { ...demoPicks()[0]!, no: `PL-${i}`, wo })
  const many = (count: number) => async (reading: InCompany) => {
    for (let i = 0; i < count; i++) await put(reading, i)
  }
  /** Between a write's statements, too. */
  const readMeanwhile = async (reading: InCompany) => {
    await reading.sql`select 1 as one`
    await PICKS.all(reading)
  }
  // The order matters: PL-3 is removed before it is put again, and the rejected change has read
  // its own write by then. The last one puts 1001 rows, one more than the `MOST_CHANGES` up to
  // which held rows are caught up.
  const changes: ((reading: InCompany) => Promise<unknown>)[] = [
    many(200),
    (at) => put(at, 7, 'WO-2'),
    (at) => put(at, 7),
    (at) => PICKS.remove(at, 'PL-3'),
    (at) => put(at, 500).then(() => put(at, 3)),
    (at) =>
      put(at, 9, 'WO-2')
        .then(() => PICKS.all(at))
        .then(() => Promise.reject('undone')),
    (at) => Promise.all([put(at, 600), readMeanwhile(at)]),
    (at) => Promise.all([PICKS.remove(at, 'PL-5'), readMeanwhile(at)]),
    many(1001),
  ]
  /** A change reads what it has written itself, and the memory must not keep it. */
  async function changeAndRead(work: (reading: InCompany) => Promise<unknown>, change: Change) {
    // Both read in the same transaction, but `plain` carries no memory, so it shows what the
    // database holds at that moment.
    const [own, plain] = [
      { sql: withMemoryOfChange(database, change), session },
      { ...change, session },
    ]
    const compare = async () => {
      expect(await PICKS.all(own)).toEqual(await PICKS.all(plain))
      expect(await pickedForTwo(own)).toEqual(await pickedForTwo(plain))
    }
    await compare()
    // With `finally`, the rows are compared even when the work rejects, before the change is
    // undone. A failed comparison replaces 'undone' and so fails the check in the caller's
    // `catch`.
    await work(own).finally(compare)
  }
  for (const change of changes) {
    await database.change((at) => changeAndRead(change, at)).catch((why) => expect(why).toBe('undone'))
    // Made anew for each round, because one `sql` asks for the lists' versions once and would miss
    // the next change. The memory behind it stays the same.
    const sql = withMemory(database)
    for (const [company, of] of [[9], [9, 'WO-1'], [DEMO_COMPANY]] as const) {
      const read = (sql: InCompany['sql']) => PICKS.all({ sql, session: { company } }, { of })
      expect(await read(sql)).toEqual(await read(database.sql))
    }
    const answers = await pickedForTwo({ sql, session })
    expect(answers).toEqual(await pickedForTwo({ sql: database.sql, session }))
  }

  const first = async () => (await PICKS.all({ sql: withMemory(database), session }))[0]!
  // Two requests get the very same object, which is why it must be frozen: `pop` on its items
  // throws.
  expect(await first()).toBe(await first())
  await expect(first().then(({ items }) => items.pop())).rejects.toThrow(TypeError)
})

test('a change that reads and writes side by side has what it wrote', async () => {
  const { database } = await openTestApp()
  const session = { company: 9 }
  const pick = (no: string, wo: string) => ({ ...demoPicks()[0]!, no, wo })
  await database.change(({ sql }) => PICKS.put({ sql, session }, pick('PL-1', 'WO-1')))
  await PICKS.all({ sql: withMemory(database), session })

  const found = await database.change(async (change) => {
    const own = { sql: withMemoryOfChange(database, change), session }
    await Promise.all([PICKS.all(own), PICKS.put(own, pick('PL-2', 'WO-2'))])
    // Must count PL-1 and PL-2. Had the overlapping read been held for this change, PL-2 could be
    // missing.
    const { length } = await PICKS.all(own)
    // This one is read while the new text is on its way.
    const read = own.sql`select 1 as one`.then(() => PICKS.get(own, 'PL-1'))
    await Promise.all([read, PICKS.put(own, pick('PL-1', 'WO-2'))])
    return [length, (await PICKS.get(own, 'PL-1'))?.wo]
  })
  expect(found).toEqual([2, 'WO-2'])
})

test('after a start, the first reader of a long list finds it in memory', async () => {
  const { database } = await openTestApp()
  const session = { company: DEMO_COMPANY }
  await database.change(async ({ sql }) => {
    for (let i = 0; i < 400; i++) await PICKS.put({ sql, session }, { ...demoPicks()[0]!, no: `PL-${i}` })
    await sql`insert into sessions (token, user_id, company, device_type, device_id, device_name, created_at, last_at)
      values ('at work', 1, ${DEMO_COMPANY}, 'pc', '', '', 0, ${Date.now()})`
  })
  await readAhead(database)
  // Composed as in `heldRows`: company, list, part.
  const key = `${DEMO_COMPANY} picks derived`
  expect(memoryOf(withMemory(database))!.get(key)).toBeDefined()
})
