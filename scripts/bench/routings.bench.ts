/** Routings and lines with 300 routings, 40 lines, 5,000 dispatches and 100,000 process reports. */
import { fillRoutings } from './fillers/routings'
import { bench, milliseconds, row } from './harness'

await bench(fillRoutings, async ({ visit, tap, rate }) => {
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
  const report = { no: 'DP-1', seq: 1, qty: 1, by: { id: '', name: '工人1' } }
  row(
    'Dispatch reports a second',
    (await rate('POST /line/dispatch/report', report)).toLocaleString('en'),
    'at least 1,000',
  )
})
