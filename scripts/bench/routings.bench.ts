/** Routings and lines with 300 routings, 40 lines, 5,000 dispatches and 100,000 process reports. */
import { dayText } from '../../api/times'
import type { Acting } from '../../server/base/lists'
import { demoDispatches, demoLines } from '../../server/production/structure/demo-lines'
import { demoRoutings } from '../../server/production/structure/demo-routings'
import { logProcess } from '../../server/production/structure/process-logs'
import { DISPATCHES, LINES, ROUTINGS } from '../../server/production/structure/records'
import { bench, milliseconds, row } from './harness'

async function fill(change: Acting) {
  const routings = Array.from({ length: 300 }, (_, i) => ({ ...demoRoutings()[0]!, code: `RT-${i}` }))
  for (const routing of routings) await ROUTINGS.put(change, routing)
  for (let i = 0; i < 40; i++) await LINES.put(change, { ...demoLines()[0]!, id: `L-${i}` })
  for (let i = 0; i < 5000; i++)
    await DISPATCHES.put(change, {
      ...demoDispatches()[0]!,
      no: `DP-${i}`,
      lineId: `L-${i % 40}`,
      rt: 'RT-1',
    })
  for (let i = 0; i < 100_000; i++) {
    const routing = routings[i % 300]!
    const report = { qty: 500, by: `工人${Math.floor(i / 7) % 60}` }
    await logProcess(change, routing, routing.steps[(i % 7) % 5]!, report, {
      date: dayText(Math.floor(i / 274) - 364),
    })
  }
}

await bench(fill, async ({ visit, tap, rate }) => {
  await visit('go=mes')
  const screens = [
    ['工艺路线', 'Routing list', '.plant-cells'],
    ['报工汇总', 'Summary of process reports', 'table'],
    ['生产线派工', 'Dispatch board', '.plant-tags'],
  ] as const
  for (const [text, name, selector] of screens) {
    row(`${name}, at its first opening`, milliseconds(await tap(text, selector)), 'at most 300 ms')
    await tap('返回', '.kpi')
  }
  const report = { no: 'DP-1', seq: 1, qty: 1, by: '工人1' }
  row(
    'Dispatch reports a second',
    (await rate('POST /line/dispatch/report', report)).toLocaleString('en'),
    'at least 1,000',
  )
})
