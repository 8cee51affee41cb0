/** The cockpit and the reports in a company with 300 people and a busy year. */
import { DEMO_COMPANY } from '../../api/demo'
import { daysFrom, dayText, isWorkDay } from '../../api/times'
import { fileDocument } from '../../server/approval/documents/door'
import type { Acting, List } from '../../server/base/lists'
import { DEVICES } from '../../server/equipment/devices/records'
import { ILOG } from '../../server/equipment/patrols/records'
import { FIELD_PUNCHES } from '../../server/hr/punch-requests'
import { parsed, store } from '../../server/messaging/announcements/records'
import { audit } from '../../server/messaging/notices'
import { addEmployee } from '../../server/org/employees'
import { WORKORDERS } from '../../server/production/orders/records'
import { CUSTOMERS } from '../../server/sales/customers/parties'
import { CONTRACTS } from '../../server/sales/customers/records'
import { ORDERS } from '../../server/sales/orders/orders'
import { PAYMENTS } from '../../server/sales/orders/records'
import { MATERIALS } from '../../server/warehouse/materials'
import { bench, milliseconds, row } from './harness'

const dayOf = (i: number) => dayText(-(i % 365))

async function fill(change: Acting) {
  const { sql } = change
  const { company } = change.session
  /** So many rows after the pattern of the demonstration company's. */
  async function copy<Row>(list: List<Row>, count: number, own: (i: number) => object) {
    const patterns = await list.all({ sql, session: { company: DEMO_COMPANY } })
    for (let i = 0; i < count; i++)
      await list.put(change, { ...patterns[i % patterns.length]!, demo: undefined, ...own(i) })
  }
  await copy(ORDERS, 10_000, (i) => ({
    id: `SO-${i}`,
    st: i % 10 ? '已完成' : '生产中',
    tl: [['接单', `${dayOf(i)} 09:00`, 'done']],
  }))
  await copy(PAYMENTS, 10_000, (i) => ({ no: `R-${i}`, at: dayOf(i) }))
  await copy(WORKORDERS, 10_000, (i) => ({ no: `WO-${i}`, st: i % 10 ? '已完工' : '生产中' }))
  await copy(CUSTOMERS, 2000, (i) => ({ id: `C-${i + 1000}`, rid: i + 1000 }))
  await copy(CONTRACTS, 2000, (i) => ({ id: i + 1, to: dayText(i % 365) }))
  await copy(MATERIALS, 2000, (i) => ({ sku: `M-${i}` }))
  await copy(DEVICES, 200, (i) => ({ id: `D-${i}` }))
  await copy(ILOG, 7000, (i) => ({ id: i + 1, time: `${dayOf(i)} 09:00` }))
  await copy(FIELD_PUNCHES, 5000, (i) => ({ no: `W-${i}`, emp: `E${1000 + (i % 300)}`, date: dayOf(i) }))

  for (let i = 0; i < 2000; i++) {
    await sql`insert into stock (company, sku, wh, name, cat, unit, qty, min, loc, upd, demo, place, version)
      values (${company}, ${`M-${i}`}, 'WH-01', ${`物料${i}`}, '原料', '件', ${i % 100}, 5, '', '', 0, ${i}, ${i})`
    const vals = { 报销类型: '差旅费', 报销金额: String(100 + i) }
    await fileDocument(change, { no: `C-${i}`, template: 'claim', type: '费用报销', vals })
  }
  for (let i = 0; i < 300; i++)
    await addEmployee(sql, company, { no: `E${1000 + i}`, name: `员工${i}`, dept: `车间${i % 10}`, pos: '' })
  for (const day of daysFrom(dayText(-364), 365).filter(isWorkDay)) {
    await sql`insert into attendance (company, day, emp, came, came_st, went, went_st)
      select company, ${day}, no, '08:20', '正常', '17:40', '正常' from employees where company = ${company}`
  }
  const [pattern] = await sql<{ data: string }>`select data from announcements where st = 'published' limit 1`
  for (let id = 1; id <= 300; id++) await store(change, { ...parsed(pattern!), id, scope: '全员' })
  for (let i = 0; i < 100_000; i++) await audit(change, '报工', `WO-${i} +100`)
}

await bench(fill, async ({ ask, visit, page, tap }) => {
  const kinds = ['order', 'emp', 'att', 'field', 'ann', 'insp', 'expense']
  for (const [name, key] of [
    ['The cockpit', 'GET /cockpit'],
    ['The workbench with its figures', 'GET /dashboard/cfg'],
    ['The report centre', 'GET /report/list'],
    ...kinds.map((k) => [`The report "${k}"`, `GET /report/table?k=${k}`]),
  ] as [string, string][]) {
    const times = []
    for (let run = 0; run < 5; run++) times.push((await ask(key)).time)
    row(name, milliseconds(times.sort((a, b) => a - b)[2]!), 'under 300 ms')
  }
  await visit('go=dashboard')
  await page.waitForSelector('.kpi')
  row('From a tap to the drawn cockpit', milliseconds(await tap('管理层驾驶舱', '.kpi')), 'under 300 ms')
})
