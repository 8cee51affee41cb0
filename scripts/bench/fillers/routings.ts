/** 300 routings, 40 lines, and for each year 5,000 dispatches and 100,000 process reports. */
import type { Acting } from '../../../server/base/lists'
import { demoDispatches, demoLines } from '../../../server/production/structure/demo-lines'
import { demoRoutings } from '../../../server/production/structure/demo-routings'
import { keepLog } from '../../../server/production/structure/process-logs'
import { LINE_DISPATCHES, LINES, ROUTINGS } from '../../../server/production/structure/records'
import { overYears } from './years'

export async function fillRoutings(change: Acting, years = 1) {
  // Copies of one demonstration routing that differ only in code, RT-0 to RT-299. They share its
  // `steps` array, so a change to a step of one would show in the others.
  const routings = Array.from({ length: 300 }, (_, i) => ({ ...demoRoutings()[0]!, code: `RT-${i}` }))
  // The work orders are made by one of the demonstration's.
  for (const routing of [...demoRoutings(), ...routings]) await ROUTINGS.put(change, routing)
  for (let i = 0; i < 40; i++) await LINES.put(change, { ...demoLines()[0]!, id: `L-${i}` })
  const dispatch = demoDispatches()[0]!
  // Only dispatches older than a year get their own date and the finished state. The newer ones
  // keep the sample's date and state.
  for (const { i, day, isOld } of overYears(years, 5000))
    await LINE_DISPATCHES.put(change, {
      ...dispatch,
      ...(isOld && { date: day, st: '已完工' }),
      no: `DP-${i}`,
      lineId: `L-${i % 40}`,
      rt: 'RT-1',
    })
  for (const { i, day } of overYears(years, 100_000)) {
    const routing = routings[i % 300]!
    // Seven reports in a row take the steps 0, 1, 2, 3, 4, 0, 1, so the first two steps get twice
    // as many. The routing needs at least five steps.
    const { id: stepId, seq, name: step, mode, rate } = routing.steps[(i % 7) % 5]!
    const pieces = { qty: 500, good: 500, bad: 0, finished: 0, unit: routing.unit, wage: 500 * rate }
    // The worker changes after seven reports: 0 to 6 are by worker 0, 7 to 13 by worker 1, and
    // after 420 reports worker 0 is back.
    const whose = { by: `工人${Math.floor(i / 7) % 60}`, filedBy: change.session.user, date: day }
    await keepLog(change, { rt: routing.code, wo: '—', stepId, seq, step, mode, rate, ...pieces, ...whose })
  }
}
