/** Human resources with 2,000 employees and a year of punches. */
import { daysFrom, dayText, isWorkDay, thisMonth } from '../../api/times'
import type { Acting } from '../../server/base/lists'
import { addEmployee } from '../../server/org/employees'
import { bench, milliseconds, row } from './harness'

async function fill({ sql, session: { company } }: Acting) {
  for (let i = 1; i <= 2000; i++) {
    const post = { dept: `车间${i % 20}`, pos: i % 3 ? '技术员' : '操作工' }
    await addEmployee(sql, company, {
      no: `E${1000 + i}`,
      name: `员工${i}`,
      ...post,
      join: '2020-01-01',
      salary: 6000 + i,
    })
  }
  for (const day of daysFrom(dayText(-364), 365).filter(isWorkDay)) {
    await sql`insert into attendance (company, day, emp, came, came_st, went, went_st)
      select company, ${day}, no, '08:20', '正常', '17:40', '正常' from employees where company = ${company}`
  }
}

await bench(fill, async ({ ask, visit, page, tap }) => {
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
  ] as const) {
    const times = []
    for (let run = 0; run < 5; run++) times.push((await ask(key)).time)
    row(name, milliseconds(times.sort((a, b) => a - b)[2]!), 'under 300 ms')
  }
  await visit('go=hr')
  await page.waitForSelector('.hr-entries')
  row('From a tap to the drawn pay sheet', milliseconds(await tap('工资管理', 'table')), 'under 300 ms')
})
