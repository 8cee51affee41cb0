/** The cockpit and the reports in a company with 300 people and a busy year. */
import { fillCockpit } from './fillers/cockpit'
import { bench, milliseconds, row } from './harness'

await bench(fillCockpit, async ({ time, visit, page, tap }) => {
  const kinds = ['order', 'emp', 'att', 'field', 'ann', 'insp', 'expense']
  for (const [name, key] of [
    ['The cockpit', 'GET /cockpit'],
    ['The workbench with its figures', 'GET /dashboard/cfg'],
    ['The report centre', 'GET /report/list'],
    ...kinds.map((k) => [`The report "${k}"`, `GET /report/table?k=${k}`]),
  ] as [string, string][])
    row(name, milliseconds(await time(key)), 'under 300 ms')
  await visit('go=dashboard')
  await page.waitForSelector('.kpi')
  row('From a tap to the drawn cockpit', milliseconds(await tap('管理层驾驶舱', '.kpi')), 'under 300 ms')
})
