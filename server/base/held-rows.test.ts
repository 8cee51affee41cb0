import { expect, test } from 'vitest'
import { DEMO_COMPANY } from '../../api/demo'
import { demoWorkOrders } from '../production/orders/demo'
import { WORKORDERS } from '../production/orders/records'
import { openTestApp } from '../testing/app'
import { memoryOf, withMemory } from './held-rows'
import { type InCompany, readAhead } from './lists'

test('rows from memory are what the database holds, after every kind of change', async () => {
  const { database } = await openTestApp()
  const session = { company: 9 }
  const sql = withMemory(database)
  const put = (change: InCompany, i: number, st: '生产中' | '已完工' = '生产中') =>
    WORKORDERS.put(change, { ...demoWorkOrders()[0]!, no: `WO-${i}`, st })
  const many = (count: number) => async (reading: InCompany) => {
    for (let i = 0; i < count; i++) await put(reading, i)
  }
  const changes: ((reading: InCompany) => Promise<unknown>)[] = [
    many(200),
    (at) => put(at, 7, '已完工'),
    (at) => put(at, 7),
    (at) => WORKORDERS.remove(at, 'WO-3'),
    (at) => put(at, 500).then(() => put(at, 3)),
    (at) =>
      put(at, 9, '已完工')
        .then(() => WORKORDERS.all(at))
        .then(() => Promise.reject('undone')),
    many(1001),
  ]
  for (const change of changes) {
    await database.change((at) => change({ sql: at.sql, session })).catch((why) => expect(why).toBe('undone'))
    for (const [company, of] of [[9], [9, '生产中'], [DEMO_COMPANY]] as const) {
      const read = (sql: InCompany['sql']) => WORKORDERS.all({ sql, session: { company } }, { of })
      expect(await read(sql)).toEqual(await read(database.sql))
    }
  }

  const first = async () => (await WORKORDERS.all({ sql, session }))[0]!
  expect(await first()).toBe(await first())
  await expect(first().then(({ ops }) => ops.pop())).rejects.toThrow(TypeError)
})

test('after a start, the first reader of a long list finds it in memory', async () => {
  const { database } = await openTestApp()
  const session = { company: DEMO_COMPANY }
  await database.change(async ({ sql }) => {
    for (let i = 0; i < 200; i++)
      await WORKORDERS.put({ sql, session }, { ...demoWorkOrders()[0]!, no: `WO-${i}` })
    await sql`insert into sessions (token, user_id, company, device_type, device_id, device_name, created_at, last_at)
      values ('at work', 1, ${DEMO_COMPANY}, 'pc', '', '', 0, ${Date.now()})`
  })
  await readAhead(database)
  expect([...memoryOf(withMemory(database))!.keys()]).toEqual([expect.stringContaining('workOrders')])
})
