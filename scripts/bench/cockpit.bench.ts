/** The cockpit and the reports in a company with 300 people and a busy year. */
import { fillCockpit } from './fillers/cockpit'
import { bench, row } from './harness'

await bench(fillCockpit, async ({ time, visit, page, tap }) => {
  row('The cockpit', await time('GET /cockpit'), 'under 300 ms')
  row('The workbench with its figures', await time('GET /dashboard/cfg'), 'under 300 ms')
  row('The report centre', await time('GET /report/list'), 'under 300 ms')
  // Each kind is asked for by itself and gets its own row, so one slow report cannot hide behind
  // the others.
  for (const kind of ['order', 'emp', 'att', 'field', 'ann', 'insp', 'expense'])
    row(`The report "${kind}"`, await time(`GET /report/table?k=${kind}`), 'under 300 ms')
  await visit('go=dashboard')
  // Figures on the workbench show that it has been drawn, so the entry to the cockpit can be
  // tapped.
  await page.waitForSelector('.kpi')
  row('From a tap to the drawn cockpit', await tap('管理层驾驶舱', '.kpi'), 'under 300 ms')
})
