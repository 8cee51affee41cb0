/** Patrols of 200 points with a month's log, and a year of inspection orders. */
import { fillQuality } from './fillers/quality'
import { bench, row } from './harness'

await bench(fillQuality, async ({ time }) => {
  row('Today’s 400 patrols', await time('GET /patrol/today'), 'under 300 ms')
  row('The month’s figures of 6,000 patrols', await time('GET /patrol/figures'), 'under 300 ms')
  row('The newest of 20,000 inspection orders', await time('GET /qc/insp/list'), 'under 300 ms')
  row('Their figures', await time('GET /qc/insp/stats'), 'under 300 ms')
  row('The quality board', await time('GET /aiqc/board'), 'under 300 ms')
})
