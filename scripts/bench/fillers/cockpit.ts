/** What the cockpit and the reports add up, for 300 people. */
import { customerId } from '../../../api/sales/customers/party-rules'
import { daysFrom, dayText, isWorkDay } from '../../../api/times'
import { fileDocument } from '../../../server/approval/documents/door'
import type { Acting } from '../../../server/base/lists'
import { DEVICES } from '../../../server/equipment/devices/records'
import { PATROL_LOG } from '../../../server/equipment/patrols/records'
import { FIELD_PUNCHES } from '../../../server/hr/attendance/punch-requests'
import { parsed, storeAnnouncement } from '../../../server/messaging/announcements/records'
import { addEmployee } from '../../../server/org/employees'
import { WORKORDERS } from '../../../server/production/orders/records'
import { CUSTOMERS } from '../../../server/sales/customers/parties'
import { CONTRACTS } from '../../../server/sales/customers/records'
import { ORDERS } from '../../../server/sales/orders/orders'
import { PAYMENTS } from '../../../server/sales/orders/records'
import { newId } from '../../../server/base/database'
import { MATERIALS } from '../../../server/warehouse/masters/materials'
import { copy, overYears } from './years'

/** 10,000 orders a year with their payments, 5,000 field punches and 100,000 entries of the audit log. */
export async function fillOrdersAndLogs(change: Acting, years = 1) {
  await copy(change, ORDERS, years, 10_000, ({ i, at, isOld }) => ({
    id: `SO-${i}`,
    party: customerId(1 + (i % 500)),
    st: i % 10 || isOld ? '已完成' : '生产中',
    tl: [['接单', at.slice(0, 16), 'done']],
  }))
  await copy(change, PAYMENTS, years, 10_000, ({ i, day }) => ({
    no: `R-${i}`,
    party: customerId(1 + (i % 500)),
    at: day,
  }))
  await copy(change, FIELD_PUNCHES, years, 5000, ({ i, day, isOld }) => ({
    no: `W-${i}`,
    emp: `E${1000 + (i % 300)}`,
    st: i % 100 || isOld ? '已通过' : '待确认',
    date: day,
  }))
  const { company, user, name } = change.session
  for (const { i, at } of overYears(years, 100_000))
    await change.sql`insert into audit_log (company, id, user_id, name, at, action, detail)
      values (${company}, ${newId()}, ${user}, ${name}, ${at.slice(0, 16)}, '报工', ${`WO-${i} +100`})`
}

export async function fillCockpit(change: Acting) {
  const { sql } = change
  const { company } = change.session
  await fillOrdersAndLogs(change)
  await copy(change, WORKORDERS, 1, 10_000, ({ i }) => ({ no: `WO-${i}`, st: i % 10 ? '已完工' : '生产中' }))
  await copy(change, CUSTOMERS, 1, 2000, ({ i }) => ({ id: `C-${i + 1000}`, rid: i + 1000 }))
  await copy(change, CONTRACTS, 1, 2000, ({ i }) => ({ id: i + 1, to: dayText(i % 365) }))
  await copy(change, MATERIALS, 1, 2000, ({ i }) => ({ sku: `M-${i}` }))
  await copy(change, DEVICES, 1, 200, ({ i }) => ({ id: `D-${i}` }))
  await copy(change, PATROL_LOG, 1, 7000, ({ i, at }) => ({ id: i + 1, time: at }))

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
  for (let id = 1; id <= 300; id++)
    await storeAnnouncement(change, { ...parsed(pattern!), id, scope: '全员' })
}
