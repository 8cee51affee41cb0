/** A figure that several screens show is asked for as each of them asks, and all answers must be one. */
import { beforeAll, describe, expect, test } from 'vitest'
import type { Api, DataOf } from '../api/contract'
import { shiftAt } from '../api/hr/attendance-rules'
import { yuan } from '../api/money'
import { WO } from '../api/sales/orders/states'
import { dayText, timeText } from '../api/times'
import { clockIn } from './hr/attendance/days'
import { groupsOf } from './hr/attendance/groups'
import { COMPANY, OTHER_COMPANY, shareTestApp } from './testing/app'
import { WORKORDERS } from './production/orders/records'
import { CHAIN_WORK } from './sales/orders/records'
import { stockShelf } from './testing/shelf'
import { WAREHOUSES } from './warehouse/masters/warehouses'

const app = await shareTestApp()

// The whole set runs once for each company, since a figure may agree over rich data and part where
// there is little.
describe.each([
  ['the demonstration', COMPANY],
  ['a real company', OTHER_COMPANY],
])('%s', async (_, company) => {
  const token = await app.signIn('admin', company)
  // A refused call fails right here by its message. Otherwise two refused calls could both answer
  // undefined and pass for the same figure.
  async function ask<Key extends keyof Api>(key: Key, body?: unknown) {
    const reply = await app.call(key as string, { token, body })
    expect(reply.msg).toBeUndefined()
    return reply.data as DataOf<Key>
  }

  // Records on which two ways of counting would part.
  beforeAll(async () => {
    // Enrolling comes first because the two employees who clock in below are taken from the list
    // of employees.
    await ask('POST /hr/emp/enrol')
    // A department without people tells a count of departments from a count of those that appear
    // among the employees.
    await ask('POST /dept/save', { id: 0, name: '还没有人的部门' })
    await ask('POST /energy/save', { area: '一车间', kwh: 120.5, cost: 0, note: '' })
    const [late, absent] = await ask('GET /hr/emps')
    await app.database.change(async ({ sql }) => {
      const change = { sql, session: { company, user: 1, name: '仓管' } }
      const fresh = { name: '两处都缺的胶水', min: 10 }
      const stores = (await WAREHOUSES.all(change)).slice(0, 2)
      // One material lies in two warehouses, 1 in each against a minimum of 10. Counted by
      // material it is one kind and one shortage; counted by row it would be two of both.
      await stockShelf(
        change,
        stores.map(({ id }) => ({ sku: 'GLUE', wh: id, qty: 1, fresh })),
      )
      const groupOf = await groupsOf(change, dayText())
      // The index gives the ids: 900 waits and 901 is being made. Both are unfinished, so a screen
      // that takes all unfinished work for running would show one too many.
      for (const [id, status] of [WO.waiting, WO.making].entries()) {
        const made = {
          order_id: 0,
          order_no: '',
          item: 0,
          issued: true,
          mats: [],
          reports: [],
          qty: 5,
          done_qty: 0,
          unit: '件',
          status,
        }
        const named = { wo_no: `WO-链-${id}`, product_name: '货架', customer_name: '', line_name: '' }
        await CHAIN_WORK.put(change, { id: 900 + id, ...named, ps: dayText(), pe: dayText(), ...made })
      }
      const { no, ...made } = { no: 'WO-自', order: '', prod: '托盘', qty: 5, done: 1, unit: '件', ops: [] }
      const planned = { machine: '', team: '', plan: '', due: '', at: timeText() }
      // A work order outside the chain, 1 of 5 done, so that a screen which reads just one of the
      // two stores falls short.
      await WORKORDERS.put(change, { no, ...made, ...planned, st: '生产中', matDone: false, inDone: false })
      // Earlier attendance is cleared so that the fixed numbers expected below, 2 who came and 1
      // late, hold in both companies.
      await sql`delete from attendance where company = ${company}`
      // Each clocks in on the day of their own group's shift, which need not be the calendar day
      // at the hour the test runs.
      await clockIn(change, late!.no, shiftAt(groupOf(late!.no)).day, '08:50', '迟到')
      // This one is marked absent despite having clocked in. They count among the 2 who came, but
      // not as late.
      await clockIn(change, absent!.no, shiftAt(groupOf(absent!.no)).day, '11:00', '旷工')
    })
  })

  test('every figure is the same wherever it is shown', async () => {
    const [workbench, cockpit] = [await ask('GET /dashboard/cfg'), await ask('GET /cockpit')]
    const [assistant, counts] = [await ask('GET /ai/dash'), await ask('GET /ai/counts')]
    const [stock, chain] = [await ask('GET /stock/summary'), await ask('GET /chain/overview')]
    const [erp, desk] = [await ask('GET /sales/home'), await ask('GET /sales/desk')]
    const [accounts, mes] = [await ask('GET /sales/account-totals'), await ask('GET /prod/wo/counts')]
    const [day, risks] = [await ask('GET /att/stats'), (await ask('GET /hr/risk')).summary]
    const [energy, claims] = [(await ask('GET /energy/board')).total, await ask('GET /expense/summary')]
    const [work, board] = [await ask('GET /wo/list'), await ask('GET /wo/board')]
    const reports = await ask('GET /report/list')
    // A tile that isn't on the workbench gives undefined, which counts as a differing answer
    // below. Only running work orders let a missing tile stand for 0.
    const tile = (name: string) => workbench.figures.find(({ label }) => label === name)
    // Takes for granted that the report exists; a key that is gone throws instead of comparing as
    // undefined.
    const rowsOf = (report: string) => reports.find(({ k }) => k === report)!.count

    // Each entry holds one figure as its various screens give it. Some add a number known from the
    // records above, such as 2 for those who came, so that screens which agree on a wrong count
    // fail as well. Output is turned into text because a Set tells objects apart by identity, and
    // equal lists would count as different. Where a tile shows words, the number is put into the
    // same words.
    const places: Record<string, unknown[]> = {
      'kinds of stock': [stock.cnt, chain.stock.sku_count, assistant.stock.cnt],
      'low stock': [
        stock.low,
        chain.stock.low_stock,
        assistant.stock.low,
        cockpit.stock!.low.length,
        tile('库存预警')?.value,
      ],
      'stock value': [stock.value, chain.stock.value, cockpit.stock!.value],
      'running work orders': [
        mes.running,
        cockpit.work!.running,
        tile('在产工单')?.value ?? 0,
        chain.production.open_wo,
        work.running,
        board.total,
        board.groups.flatMap(({ list }) => list).filter(({ status }) => status === WO.making).length,
      ],
      'all work orders': [mes.total + mes.inChain, cockpit.work!.total],
      "today's output": [mes.output, cockpit.work!.output, assistant.prod!.good].map((amounts) =>
        JSON.stringify(amounts),
      ),
      'open orders': [mes.openOrders, cockpit.sales!.open],
      'ordered this month': [erp.ordered, desk.ordered.amount],
      'received this month': [erp.received, desk.paid.amount],
      payments: [desk.payments, cockpit.sales!.payments],
      'owed by customers': [desk.due, accounts.due],
      'purchases on their way': [erp.inTransit, chain.purchase.open_amount],
      customers: [accounts.all, cockpit.customers!.count, (await ask('GET /crm/dashboard')).customers],
      'contracts due': [cockpit.contracts!.due.length, counts.contractsDue],
      'working employees': [
        day.expected,
        risks.headcount,
        assistant.att!.total,
        counts.employees,
        rowsOf('att'),
      ],
      'employee records': [cockpit.people.employees, rowsOf('emp')],
      departments: [`${cockpit.people.depts} 个部门`, tile('企业成员')?.note],
      came: [2, day.came, risks.came, assistant.att!.came],
      late: [1, day.late, assistant.att!.late],
      'leaves that wait': [(await ask('GET /hr/counts')).leaves, assistant.leave!.pending],
      'approvals that wait': [(await ask('GET /approval/centre')).counts.todo, assistant.appr.pending],
      claims: [claims.count, rowsOf('expense')],
      electricity: [energy.month_kwh, tile('本月能耗')?.value],
      'its cost': [`电费 ${yuan(energy.month_cost)}`, tile('本月能耗')?.note],
    }
    // A figure is at fault if its values don't collapse into one. Comparing the leftovers with an
    // empty list makes a failure print the name of each such figure and all its answers.
    expect(Object.entries(places).filter(([, values]) => new Set(values).size > 1)).toEqual([])
    // The month takes that day for an absence.
    expect(JSON.stringify(await ask('GET /hr/risk?list=1' as 'GET /hr/risk'))).not.toContain('迟到（11:00')
  })
})
