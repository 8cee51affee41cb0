/*
 * Runs the upgrades of daily sums against a test database and reads the results back through the
 * queries that production itself uses. One case starts from rows of `daily_output` and needs both
 * steps, while the other writes sums without a unit and has only their units filled in. Each works
 * under its own company, so neither sees the other's sums.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../testing/app'
import { sumDays, unitsOfDays } from './old-output'
import { addToDay, finishedToday, lastDaysAt, madeSince } from './output'
import { ROUTINGS } from './structure/records'

test('what was made before each day had one sum is in it, and known to be reported', async () => {
  const { database } = await shareTestApp()
  const session = { company: OTHER_COMPANY }
  await database.change(async (change) => {
    for (const [op, finished] of Object.entries({ 裁切: 0, 印刷: 5 }))
      await change.sql`insert into daily_output
          (company, day, op, machine, worker, for_pay, demo, reports, good, bad, finished, hours, kwh)
        values (${OTHER_COMPANY}, ${dayText()}, ${op}, '', 'u1', 0, 0, 1, 5, 0, ${finished}, 0, 0)`
    // The order matters: this writes its sums with an empty unit, and `unitsOfDays` fills in only
    // such rows. It also does nothing once the company has any row in `work_days`.
    await sumDays({ ...change, session })
    await unitsOfDays({ ...change, session })
  })
  const reading = { sql: database.sql, session }
  expect(await finishedToday(reading)).toEqual([{ qty: 5, unit: '件' }])
  const [today] = await lastDaysAt(reading, { day: dayText(), step: '印刷', unit: '件', worker: 'u1' })
  expect([today!.good.reported, today!.bad.reported]).toEqual([5, 0])
})

test('older sums learn from the routings and reports what they add up', async () => {
  const { database } = await shareTestApp()
  const reading = { sql: database.sql, session: { company: 7451 } }
  const made = await database.change(async (begun) => {
    const change = { ...begun, session: reading.session }
    const [routing] = await ROUTINGS.all({ ...begun, session: { company: COMPANY } })
    // As the routing's only step it is also the last, so what finishes here is counted in the
    // routing's unit, not in kg.
    const filled = { ...routing!.steps[0]!, id: 1, name: '灌装', outUnit: 'kg' }
    await ROUTINGS.put(change, { ...routing!, code: 'RT-1', unit: '杯', steps: [filled] })
    const day = { day: dayText(), unit: '', machine: '', worker: '', bad: 0 }
    await addToDay(change, {
      ...day,
      step: 'RTS-RT-1-1',
      op: '灌装',
      good: 20,
      finished: { qty: 100, unit: '' },
    })
    // No routing, order or log knows this step, so its unit falls back to 件.
    await addToDay(change, { ...day, step: '包装', op: '包装', good: 7 })
    await unitsOfDays(change)
    return madeSince(change, dayText())
  })
  // The one 灌装 entry was split: 20 good stay in kg with nothing finished, and the 100 finished
  // move to a new 件 row with no good.
  expect(made.map(({ op, unit, good, finished }) => [op, unit, good, finished])).toEqual([
    ['包装', '件', 7, 0],
    ['灌装', 'kg', 20, 0],
    ['灌装', '件', 0, 100],
  ])
  expect(await finishedToday(reading)).toEqual([{ qty: 100, unit: '件' }])
})
