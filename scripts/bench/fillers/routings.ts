/** 300 routings, 40 lines, 5,000 dispatches and 100,000 process reports. */
import { dayText } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { demoDispatches, demoLines } from '../../../server/production/structure/demo-lines'
import { demoRoutings } from '../../../server/production/structure/demo-routings'
import { logProcess } from '../../../server/production/structure/process-logs'
import { LINE_DISPATCHES, LINES, ROUTINGS } from '../../../server/production/structure/records'

export async function fillRoutings(change: Acting) {
  const routings = Array.from({ length: 300 }, (_, i) => ({ ...demoRoutings()[0]!, code: `RT-${i}` }))
  for (const routing of routings) await ROUTINGS.put(change, routing)
  for (let i = 0; i < 40; i++) await LINES.put(change, { ...demoLines()[0]!, id: `L-${i}` })
  for (let i = 0; i < 5000; i++)
    await LINE_DISPATCHES.put(change, {
      ...demoDispatches()[0]!,
      no: `DP-${i}`,
      lineId: `L-${i % 40}`,
      rt: 'RT-1',
    })
  for (let i = 0; i < 100_000; i++) {
    const routing = routings[i % 300]!
    const report = { qty: 500, by: { id: '', name: `工人${Math.floor(i / 7) % 60}` } }
    await logProcess(change, routing, routing.steps[(i % 7) % 5]!, report, {
      date: dayText(Math.floor(i / 274) - 364),
    })
  }
}
