import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'
import { sumDays } from './old-output'
import { finishedToday, lastDaysAt } from './output'

test('what was made before each day had one sum is in it, and known to be reported', async () => {
  const { database } = await shareTestApp()
  const session = { company: OTHER_COMPANY }
  await database.change(async (change) => {
    for (const [op, finished] of Object.entries({ 裁切: 0, 印刷: 5 }))
      await change.sql`insert into daily_output
          (company, day, op, machine, worker, for_pay, demo, reports, good, bad, finished, hours, kwh)
        values (${OTHER_COMPANY}, ${dayText()}, ${op}, '', 'u1', 0, 0, 1, 5, 0, ${finished}, 0, 0)`
    await sumDays({ ...change, session })
  })
  const reading = { sql: database.sql, session }
  expect(await finishedToday(reading)).toBe(5)
  const [today] = await lastDaysAt(reading, { day: dayText(), step: '印刷' })
  expect(today!.reported).toEqual({ good: 5, bad: 0 })
})
