/** Human resources with 2,000 employees and a year of punches. */
import { thisMonth } from '../../api/times'
import { fillEmployees } from './fillers/hr'
import { bench, row } from './harness'

await bench(fillEmployees, async ({ ask, time, visit, tap }) => {
  const month = thisMonth()
  // `ask` throws unless the reply starts with `{"ok":true`, so a failed enrolment ends the run
  // before anything is timed.
  await ask('POST /hr/emp/enrol', { body: {} })
  // Timed by a single request, where the reads below give the median of five; they come after it,
  // on the database it has worked on.
  row(
    'Calculating everybody’s pay',
    (await ask('POST /hr/pay/auto', { body: { month, dept: '全部部门' } })).time,
  )
  row('Month statistics', await time('GET /att/month'), 'under 300 ms')
  row('The day’s statistics', await time('GET /att/stats'), 'under 300 ms')
  row('Pay sheet', await time('GET /hr/pay/sheet'), 'under 300 ms')
  row('What pay is reckoned from', await time('GET /hr/pay/basis'), 'under 300 ms')
  await visit('go=hr')
  row('From a tap to the drawn pay sheet', await tap('工资管理', 'table'), 'under 300 ms')
})
