/** The work orders' screens with 10,000 work orders of three operations, as many picks, and twenty lines. */
import { DAY, dayText, timeText } from '../../api/times'
import type { Acting } from '../../server/base/lists'
import { demoPicks, demoWorkOrders } from '../../server/production/orders/demo'
import { PICKS, WORKORDERS } from '../../server/production/orders/records'
import { demoLines } from '../../server/production/structure/demo-lines'
import { LINES } from '../../server/production/structure/records'
import { bench, milliseconds, row } from './harness'

async function fill(change: Acting) {
  const [workOrder, pick, line] = [demoWorkOrders()[0]!, demoPicks()[1]!, demoLines()[0]!]
  for (let i = 0; i < 10_000; i++) {
    const [no, at] = [`WO-${2203 + i}`, timeText(Date.now() - (1 - i / 10_000) * 365 * DAY)]
    const st = (['待开工', '生产中', '已完工'] as const)[i % 3]!
    await WORKORDERS.put(change, {
      ...workOrder,
      no,
      at,
      st,
      plan: dayText(i % 4),
      due: dayText(3 + (i % 4)),
    })
    await PICKS.put(change, { ...pick, no: `PL-${1102 + i}`, wo: no, at })
  }
  for (let i = 0; i < 20; i++) await LINES.put(change, { ...line, id: `L-${i}`, wo: `WO-${2203 + i * 3}` })
}

await bench(fill, async ({ visit, tap, ask }) => {
  const aim = 'at most 300 ms'
  await visit('go=mes')
  row('List of 10,000 work orders, first opening', milliseconds(await tap('生产工单管理', 'table')), aim)
  row('Factory board', milliseconds(await tap('全厂生产看板', '.bar')), aim)
  await tap('产线管理', '.kpi')
  row('Gantt', milliseconds(await tap('排程甘特图', '.wo-track button')), aim)
  await tap('WO-2203', 'table')
  row('Quality trace', milliseconds(await tap('质量追溯', '.steps')))
  await tap('返回工单', 'table')
  row('Margins of all work orders', milliseconds(await tap('销售毛利分析', 'table')))
  row('To-do count', milliseconds((await ask('GET /todo/board?brief=1')).time))
})
