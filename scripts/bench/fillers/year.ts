/** One company with all that the subsystems are measured with, after one year or several, and 200 people who are signed in. */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../../api/demo'
import { dayText } from '../../../api/times'
import { hashOf } from '../../../server/base/caller'
import type { Sql } from '../../../server/base/database'
import type { Acting } from '../../../server/base/lists'
import { notify } from '../../../server/messaging/notices'
import { linkRecord } from '../../../server/org/record-links'
import { fillAnnouncements } from './announcements'
import { fillApprovals } from './approval-centre'
import { fillOrdersAndLogs } from './cockpit'
import { fillCustomers } from './customers'
import { fillDevices } from './devices'
import { fillExpenses } from './expenses'
import { fillLedger } from './finance'
import { fillFireDevices } from './fire'
import { fillEmployees } from './hr'
import { fillMeetings } from './meetings'
import { fillOtherRecords } from './other-records'
import { fillPurchases } from './purchasing'
import { fillQuality } from './quality'
import { fillRoutings } from './routings'
import { fillSales } from './sales'
import { fillShopFloor } from './shop-floor'
import { fillShop } from './shops'
import { fillWarehouse } from './warehouse'
import { fillWorkOrders } from './work-orders'

/** The first 200 of the members that `fillAnnouncements` enters: 4 administrators, 36 managers and 160 workers. */
const MEMBERS = Array.from({ length: 200 }, (_, i) => ({
  id: 100 + i,
  role: i < 4 ? 'admin' : i < 40 ? 'manager' : 'staff',
}))
export const PEOPLE = [{ id: DEMO_PEOPLE[0]!.id, role: 'owner' }, ...MEMBERS]
export const tokenOf = (company: number, id: number) => `${company}-${id}`

/** Each gives the company what it holds and what so many years have added. A later row replaces one of the same key. */
const FILLERS: ((change: Acting, years: number) => Promise<unknown>)[] = [
  fillApprovals,
  (change, years) => fillExpenses(change, years, 5000),
  fillWarehouse,
  fillSales,
  fillCustomers,
  fillOrdersAndLogs,
  fillPurchases,
  fillWorkOrders,
  fillRoutings,
  fillShopFloor,
  fillDevices,
  fillQuality,
  fillLedger,
  (change, years) => fillEmployees(change, years, 300),
  fillAnnouncements,
  fillMeetings,
  fillFireDevices,
  fillShop,
  fillOtherRecords,
  fillOtherLists,
  signIn,
]

export const fillYears = (years: number) => async (change: Acting) => {
  for (const fill of FILLERS) await fill(change, years)
}

/** A list that is still empty gets the demonstration's few rows, so that the screens of its records can be opened. */
async function fillOtherLists({ sql, session: { company } }: Acting) {
  const empty = await sql<{ list: string; version: number }>`
    select list, version from list_versions where company = ${DEMO_COMPANY}
    and list not in (select list from list_versions where company = ${company})`
  for (const { list, version } of empty) {
    await sql`insert into list_versions (company, list, version) values (${company}, ${list}, ${version})`
    await sql`insert into list_rows (company, list, key, place, version, ref, at, data)
      select ${company}, list, key, place, version, ref, at, data from list_rows
      where company = ${DEMO_COMPANY} and list = ${list}`
  }
}

async function signIn(change: Acting) {
  const { sql } = change
  const { company } = change.session
  for (const { id, role } of MEMBERS) {
    await sql`insert into users (id, password, created_at) values (${id}, '', 0)`
    await sql`update members set role = ${role}, see_price = ${role !== 'staff'}
      where company = ${company} and user_id = ${id}`
    await linkRecord(sql, company, `E${1000 + id}`, id)
  }
  await openSessions(sql, company)
  // Nobody has punched yet.
  await sql`delete from attendance where company = ${company} and day = ${dayText()}`
  const everybody = MEMBERS.map(({ id }) => id)
  for (let i = 0; i < 100; i++)
    await notify(change, everybody, '📋 新的派工', `WO-${2203 + i} 已派给你`, '生产')
}

export async function openSessions(sql: Sql, company: number) {
  for (const { id } of PEOPLE)
    await sql`insert into sessions (token, user_id, company, device_type, device_id, device_name, created_at, last_at)
      values (${hashOf(tokenOf(company, id))}, ${id}, ${company}, 'pc', 'bench', '', ${Date.now()}, ${Date.now()})`
}
