/** Human resources with 2,000 employees and a year of punches. */
import { thisMonth } from '../../api/times'
import { fillEmployees } from './fillers/hr'
import { bench, milliseconds, row } from './harness'

await bench(fillEmployees, async ({ ask, time, visit, page, tap }) => {
  const month = thisMonth()
  await ask('POST /hr/emp/enrol', { body: {} })
  row(
    'Calculating everybody’s pay',
    milliseconds((await ask('POST /hr/pay/auto', { body: { month, dept: '全部部门' } })).time),
  )
  for (const [name, key] of [
    ['Month statistics', 'GET /att/month'],
    ['The day’s statistics', 'GET /att/stats'],
    ['Pay sheet', 'GET /hr/pay/sheet'],
    ['What pay is reckoned from', 'GET /hr/pay/basis'],
  ] as const)
    row(name, milliseconds(await time(key)), 'under 300 ms')
  await visit('go=hr')
  await page.waitForSelector('.hr-entries')
  row('From a tap to the drawn pay sheet', milliseconds(await tap('工资管理', 'table')), 'under 300 ms')
})
