/** Patrols of 200 points with a month's log, and a year of inspection orders. */
import { fillQuality } from './fillers/quality'
import { bench, milliseconds, row } from './harness'

await bench(fillQuality, async ({ time }) => {
  for (const [name, key] of [
    ['Today’s 400 patrols', 'GET /patrol/today'],
    ['The month’s figures of 6,000 patrols', 'GET /patrol/figures'],
    ['The newest of 20,000 inspection orders', 'GET /qc/insp/list'],
    ['Their figures', 'GET /qc/insp/stats'],
    ['The quality board', 'GET /aiqc/board'],
  ] as const)
    row(name, milliseconds(await time(key)), 'under 300 ms')
})
