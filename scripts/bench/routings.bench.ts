/** Routings and lines with 300 routings, 40 lines, 5,000 dispatches and 100,000 process reports. */
import type { Acting } from '../../server/base/lists'
import { workerId } from '../../server/production/floor/workers'
import { fillRoutings } from './fillers/routings'
import { bench, row, SEEN_ALL } from './harness'

async function fill(change: Acting) {
  await fillRoutings(change)
  // Those who report, each at a routing of their own.
  for (let i = 0; i < 300; i++)
    await change.sql`insert into members (company, user_id, name, role)
      values (${change.session.company}, ${`1${i}`}, ${`报工人${i}`}, 'staff')`
}

await bench(fill, async ({ visit, tap, rate }) => {
  await visit('go=mes')
  const screens = [
    ['工艺路线', 'Routing list', '.row'],
    ['报工汇总', 'Summary of process reports', 'table'],
    ['生产线派工', 'Dispatch board', '.row'],
  ] as const
  for (const [text, name, selector] of screens) {
    row(`${name}, at its first opening`, await tap(text, selector), 'at most 300 ms')
    // Each `tap` looks for its button in the page as it stands, so the walk must be back at the
    // start before the next screen's button can be found.
    await tap('返回', '.kpi')
  }
  // Every `%` of one request becomes the same number: turn 301 reports on RT-1, by the worker
  // whose id ends in that 1.
  const report = { rt: 'RT-%', step: 1, qty: 1, wo: '', by: { id: `${workerId(1)}%`, name: '' }, ...SEEN_ALL }
  row('Process reports a second', await rate('POST /proc/report', report), 'at least 1,000')
})
