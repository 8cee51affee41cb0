/*
 * Stores rows in the shape they had before ids, runs the upgrades over them and checks the links
 * through the records and the endpoints. A single routing, RT, ties the rows together: a line, two
 * reports and a dispatch all name its steps, partly by numbers that are out of date. The names are
 * chosen so that some mean one thing, some mean several and some mean nothing. The upgrades run in
 * order within one change, with linkProduction first, and everything is read back after it.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'
import { stockShelf } from '../testing/shelf'
import { demoDispatches, demoLines } from './structure/demo-lines'
import { demoRoutings } from './structure/demo-routings'
import { linkProduction } from './old-links'
import { linkFinished, sumDays } from './old-output'
import { priceShifts } from './old-shifts'
import { finishedToday } from './output'
import { PROCESS_LOGS } from './structure/process-logs'
import { LINE_DISPATCHES, LINES, ROUTINGS } from './structure/records'

const app = await shareTestApp()
const session = { company: OTHER_COMPANY, user: 1, name: '岚峪' }

test('rows from before steps, people and goods had ids are linked where their names mean one', async () => {
  const token = await app.signIn('admin', OTHER_COMPANY)
  const get = async (path: string) => (await app.call(`GET ${path}`, { token })).data
  await app.database.change(async (change) => {
    // The change gets the session of the other company, so that the rows and the upgrades belong
    // to it.
    const within = { ...change, session }
    // Paper is the name of one material, ink that of two, and glue isn't stocked at all. Hence
    // only paper gets a code below, and the other two stay empty.
    for (const sku of ['M-1', 'M-2', 'M-3'])
      await stockShelf(within, [{ sku, wh: 'WH-01', qty: 9, fresh: { name: sku === 'M-1' ? '纸' : '墨' } }])
    const [printing, cutting] = demoRoutings()[0]!.steps
    const ins = ['纸', '墨', '胶'].map((name) => ({ ...printing!.ins[0]!, sku: '', name }))
    const old = (step: object, name: string) => ({
      ...step,
      id: undefined,
      name,
      ins,
      outSku: '',
      outName: '',
    })
    // The second step was the first one when the reports were filed, and the one that was third is gone.
    const steps = [old(cutting!, '裁切'), old(printing!, '印刷')]
    await ROUTINGS.put(within, { ...demoRoutings()[0]!, code: 'RT', steps, lastStep: undefined } as never)
    // The second member is nobody's name in the company, so it must keep its name with an empty
    // id.
    const line = { ...demoLines()[0]!, leader: '陈国梁', members: ['李小满', '外人'] }
    const lineSteps = [{ name: '印刷', speed: 9, unit: '' }]
    await LINES.put(within, { ...line, steps: lineSteps, cur: undefined } as never)
    const log = { rt: 'RT', wo: '—', mode: '计件', rate: 1, unit: '张', date: '2026-01-01', filedBy: 1 }
    // PR-1 says number 1, but its name now belongs to step 2, and the name wins. PR-2 names a step
    // that is gone: the routing has two, so it gets the next id, 3.
    for (const [no, seq, step, by] of [
      ['PR-1', 1, '印刷', '李小满'],
      ['PR-2', 3, '包装', '外人'],
    ] as const)
      await PROCESS_LOGS.put(within, { ...log, no, seq, step, by, qty: 10, wage: 10 } as never)
    const dispatched = [{ seq: 1, name: '印刷', plan: 9, done: 0 }]
    const dispatch = { ...demoDispatches()[0]!, rt: 'RT', steps: dispatched, members: ['李小满'] }
    await LINE_DISPATCHES.put(within, dispatch as never)
    await linkProduction(within)
    // Two operations with 5 good pieces each on the same day. The 5 expected below shows that they
    // aren't added up to 10.
    for (const op of ['裁切', '印刷'])
      await change.sql`insert into daily_output
          (company, day, op, machine, worker, for_pay, demo, reports, good, bad, hours, kwh)
        values (${OTHER_COMPANY}, ${dayText()}, ${op}, '', 'u1', 0, 0, 1, 5, 0, 0, 0)`
    for (const upgrade of [linkFinished, priceShifts, sumDays]) await upgrade(within)
  })

  const reading = { sql: app.database.sql, session }
  const [worker, stranger] = [
    { id: 'u3', name: '李小满' },
    { id: '', name: '外人' },
  ]
  const routing = (await ROUTINGS.get(reading, 'RT'))!
  expect(routing.steps.map(({ id, name }) => `${id} ${name}`)).toEqual(['1 裁切', '2 印刷'])
  expect(routing.steps[0]!.ins.map(({ sku }) => sku)).toEqual(['M-1', '', ''])
  expect(await LINES.get(reading, 'L-01')).toMatchObject({
    leader: { id: 'u2', name: '陈国梁' },
    members: [worker, stranger],
    steps: [{ id: 1, does: ['RTS-RT-2'] }],
  })
  expect(await finishedToday(reading)).toBe(5)
  const logs = await PROCESS_LOGS.all(reading)
  // A report whose worker is unknown has none stored, which prints as "3 " with nothing after the
  // space.
  expect(logs.map(({ stepId, worker = '' }) => `${stepId} ${worker}`)).toEqual(['2 u3', '3 '])
  expect((await LINE_DISPATCHES.all(reading))[0]).toMatchObject({ steps: [{ id: 2 }], members: [worker] })
  expect(await get('/proc/summary')).toMatchObject({ all: { reports: 2, wage: 20 } })
  // Both reports count in the summary, 10 + 10, but the line's only step does step 2 of the
  // routing, so it has the wages of PR-1 alone.
  expect(await get('/mat/line-wages?line=L-01')).toEqual({ reports: 1, wage: 10 })
})
