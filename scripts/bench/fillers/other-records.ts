/** What else grows with a company's years, after the pattern of the demonstration company's records. */
import { DEMO_COMPANY } from '../../../api/demo'
import type { ListName } from '../../../api/records'
import { customerId } from '../../../api/sales/customers/party-rules'
import { instantOf, monthBefore, thisMonth } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { newId } from '../../../server/base/database'
import { type Row, statement } from '../../../server/demo-days'
import { keepSlip } from '../../../server/hr/pay/kept'
import { payrollOf } from '../../../server/hr/pay/payslips'
import { postMessage } from '../../../server/messaging/chats'
import { datedBack, overYears } from './years'

/** How many rows a year brings, and the state in which they end. A list without one holds no open records. */
const LISTS: { [Name in ListName]?: [aYear: number, ended?: string] } = {
  arrivalInspections: [3000],
  assemblyReports: [2000, '已审核'],
  budgetLog: [200],
  counts: [500, '已完成'],
  customerFollows: [5000],
  deviceChecks: [10_000],
  downtime: [2000],
  fixCards: [3000, '已通过'],
  inspect: [10_000, '已完成'],
  logiOrders: [2000, '已签收'],
  machineDays: [2000],
  maintenanceLog: [2000],
  meterReadings: [1000],
  partyVisits: [5000],
  purchases: [5000, '已入库'],
  rectifications: [500, '已完成'],
  salesInvoices: [5000, '已开票'],
  semiLogs: [5000],
  shipments: [10_000, '已发货'],
  spareUses: [2000],
  stockTransfers: [2000, '已入库'],
  supplierQuotations: [500],
  usageAudits: [5000],
}

/** These rows bear the numbers of approval documents. */
const FILED: { [Name in ListName]?: string } = {
  leaves: '请假申请',
  overtime: '加班申请',
  quotes: '报价审批',
  transfers: '调岗申请',
}

/** The same for tables, with the columns that tell their rows apart, and what an ended record has. */
const TABLES: Record<string, [aYear: number, ids?: string[], ended?: Row]> = {
  access_passages: [100_000, ['event']],
  batch_moves: [20_000],
  fin_invoices: [3000, ['number']],
  pick_requests: [5000, ['no'], { is_waiting: 0 }],
  visitors: [3000, ['qr'], { status: '已离开' }],
  work_logs: [10_000],
}

export async function fillOtherRecords(change: Acting, years = 1) {
  const { sql, session } = change
  const { company } = session
  for (const [list, [aYear, ended]] of Object.entries(LISTS)) await growList(list, aYear, ended)
  for (const [list, type] of Object.entries(FILED)) {
    const filed = await sql<{ no: string }>`
      select no from approval_documents where company = ${company} and type = ${type} order by id`
    const numbers = filed.map(({ no }) => no)
    await growList(list, numbers.length / years, '已通过', () => numbers.shift()!)
  }
  for (const [table, [aYear, ids, ended]] of Object.entries(TABLES)) await growTable(table, aYear, ids, ended)
  await sql`update fin_invoices set voucher = 1, status = 1, data = replace(data, '"status":0', '"status":1')
    where company = ${company}
      and id not in (select id from fin_invoices where company = ${company} order by id desc limit 100)`
  for (let months = 12 * years; months > 0; months--) {
    const { slips } = await payrollOf(change, monthBefore(thisMonth(), months))
    for (const slip of slips) await keepSlip(change, { ...slip, st: '已确认' })
  }
  await chat()

  async function growList(list: string, aYear: number, ended?: string, newKey?: () => string) {
    const rows = await sql<{ key: string; ref: string; at: string; data: string }>`
      select key, ref, at, data from list_rows where company = ${DEMO_COMPANY} and list = ${list} and data is not null`
    const patterns = rows.filter(({ data }) => !ended || data.includes(`"st":"${ended}"`))
    let version = 0
    for (const { i, day } of overYears(years, aYear)) {
      const { key, at, data, ...pattern } = patterns[i % patterns.length]!
      const row = datedBack(JSON.parse(data), day)
      let { ref } = pattern
      // The demonstration's few customers and orders would else have thousands of rows each.
      for (const [name, value] of Object.entries({ party: customerId(1 + (i % 500)), order: `SO-${i}` })) {
        if (!row[name]) continue
        if (row[name] === ref) ref = value
        row[name] = value
      }
      const field = Object.keys(row).find((name) => String(row[name]) === key)!
      row[field] = newKey?.() ?? (typeof row[field] === 'number' ? 1000 + i : `${key}-${i}`)
      row.rev = ++version
      const order = list === 'shipments' && (row.order = `SO-${i}`)
      if (list === 'purchases') {
        // Two lines make an order.
        row.oid = 10_000 + Math.floor(i / 2)
        row.no = `PO-${row.oid}`
        ref = String(row.oid)
      }
      await sql`insert into list_rows (company, list, key, place, version, ref, at, data)
        values (${company}, ${list}, ${String(row[field])}, ${version}, ${version}, ${order || ref}, ${at && day},
          ${JSON.stringify({ ...row, demo: undefined })})`
    }
    await sql`insert into list_versions (company, list, version) values (${company}, ${list}, ${version})`
  }

  async function growTable(table: string, aYear: number, ids: string[] = [], ended: Row = {}) {
    const rows = await statement(sql, `select * from ${table} where company = ?`, [DEMO_COMPANY])
    const patterns = rows.filter((row) => Object.entries(ended).every(([name, value]) => row[name] === value))
    for (const { i, day } of overYears(years, aYear)) {
      const pattern = patterns[i % patterns.length]!
      let text = JSON.stringify(datedBack({ ...pattern, company }, day))
      for (const id of ids) text = text.replaceAll(String(pattern[id]), `${pattern[id]}-${i}`)
      const row: Row = { ...JSON.parse(text), id: newId() }
      if (typeof row.data === 'string') row.data = row.data.replace(`"id":${pattern.id},`, `"id":${row.id},`)
      const places = Object.keys(row).map(() => '?')
      await statement(
        sql,
        `insert into ${table} (${Object.keys(row)}) values (${places})`,
        Object.values(row),
      )
    }
  }

  /** 20,000 messages a year in the company's own group. */
  async function chat() {
    let id = 0
    for (const { at } of overYears(years, 20_000))
      await sql`insert into chat_messages (company, ckey, id, change, user_id, at, content, more, once)
        values (${company}, 'all', ${++id}, ${id}, ${100 + (id % 200)}, ${instantOf(at)}, '已换版，可以上纸', null, ${`m${id}`})`
    await sql`insert into chats (company, ckey, changes, last, last_user, last_at)
      values (${company}, 'all', ${id}, '', 100, 0)`
    await postMessage(sql, session, { ckey: 'all', content: '明天盘点' })
  }
}
