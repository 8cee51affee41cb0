/** The work orders' screens with 10,000 work orders of three operations, as many picks, and twenty lines. */
import { fillWorkOrders } from './fillers/work-orders'
import { bench, row } from './harness'

await bench(fillWorkOrders, async ({ visit, tap, ask }) => {
  const aim = 'at most 300 ms'
  await visit('go=mes')
  row('List of 10,000 work orders, first opening', await tap('生产工单管理', 'table'), aim)
  row('Factory board', await tap('全厂生产看板', '.bar'), aim)
  await tap('产线管理', '.kpi')
  row('Gantt', await tap('排程甘特图', '.wo-track button'), aim)
  await tap('WO-11203', 'table')
  row('Quality trace', await tap('质量追溯', '.steps'))
  await tap('返回工单', 'table')
  row('Margins of all work orders', await tap('销售毛利分析', 'table'))
  row('To-do count', (await ask('GET /todo/board?brief=1')).time)
})
