/*
 * Checks the cockpit and the report centre against the screens they sum up, and checks who may see
 * which part. The first test compares figures within the company that `app.admin` belongs to; the
 * later ones mostly use OTHER_COMPANY, adding employees, stock and punches of their own. They
 * share one app and its sign-ins, and the count of active people relies on just the owner and the
 * manager having signed in there. The last test turns that manager into an administrator with a
 * narrow role, so a test that needs an ordinary manager has to come before it.
 */
import { expect, test } from 'vitest'
import type { Api, DataOf } from '../../../api/contract'
import { dayText } from '../../../api/times'
import { goodRate } from '../../../api/warehouse/units'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'

const app = await shareTestApp()
const owner = await app.signIn('admin', OTHER_COMPANY)
const manager = await app.signIn('manager', OTHER_COMPANY)

/**
 * Fails at once if the reply carries a message, so a refusal cannot pass as data; tests that
 * expect a refusal use `app.call` and look at the status. A key with a query is not a key of
 * `Api`, and its reply is typed as a report table.
 */
async function ask<Key extends string>(key: Key, token: string, body?: unknown) {
  const reply = await app.call(key, { token, body })
  expect(reply.msg).toBeUndefined()
  return reply.data as Key extends keyof Api ? DataOf<Key> : DataOf<'GET /report/table'>
}
const cellsOf = async (k: string, token: string) =>
  (await ask(`GET /report/table?k=${k}`, token)).rows.map(({ cells }) => cells)

test('the cockpit agrees with the screens that it leads to', async () => {
  const { admin } = app
  const cockpit = await ask('GET /cockpit', admin)
  const { stock, work, sales, contracts, accounts, faultyDevices, quality, oee } = cockpit
  const summary = await ask('GET /stock/summary', admin)
  expect([stock!.value, stock!.low.length]).toEqual([summary.value, summary.low])
  const counts = await ask('GET /prod/wo/counts', admin)
  const chained = await ask('GET /wo/list', admin)
  // There are two sorts of work order, each with its own list, and the cockpit shows them as one
  // sum.
  expect(work).toMatchObject({
    total: counts.total + chained.list.length,
    running: chained.running,
    finished: counts.已完工 + chained.made,
  })
  expect(sales!.open).toBe(counts.openOrders)
  const { rate } = (await app.call('GET /aiqc/board?days=366', { token: admin })).data!.total
  // The cockpit gives quantities and the board a rate, so the rate is worked out here before the
  // two are compared.
  expect(goodRate(quality!)).toBe(rate)
  expect((await ask('GET /qc/insp/stats', admin)).ever).toEqual(quality)
  expect(oee).toBe((await ask('GET /oee/board', admin)).total.oee)
  const { reminders } = await ask('GET /dashboard/cfg', admin)
  expect(reminders.map(({ title }) => title)).toContain(`${contracts!.due.length} 份合同 30 天内到期`)
  expect(accounts.count).toBe((await ask('GET /account/list', admin)).length)
  expect(faultyDevices.map(({ name }) => name)).toEqual(['#01 模切机', '#01 装订机'])
})

test('each report has the rows that the centre announces, with a cell under every heading', async () => {
  // Each of the three may see different records, so the announced count has to match the rows for
  // the same caller.
  for (const token of [app.admin, app.manager, owner]) {
    const kinds = await ask('GET /report/list', token)
    expect(kinds.map(({ k }) => k)).toEqual(['order', 'emp', 'att', 'field', 'ann', 'insp', 'expense'])
    for (const { k, count } of kinds) {
      const { headings, rows } = await ask(`GET /report/table?k=${k}`, token)
      // A null cell is a gap, while an empty text or a zero is a value. A row is whole when it has
      // as many values as there are headings.
      const whole = rows.filter(
        ({ cells }) => cells.filter((cell) => cell !== null).length === headings.length,
      )
      // The report's key stands on both sides only so that a failure names the report.
      expect([k, rows.length, whole.length]).toEqual([k, count, count])
    }
  }
})

test('a real company has no invented rows, and active is who was there in the last seven days', async () => {
  for (const k of ['order', 'field', 'insp', 'expense']) expect(await cellsOf(k, owner)).toEqual([])
  await ask('POST /hr/emp/save', owner, { no: 'X010', name: '周师傅', dept: '生产部', pos: '' })
  // Someone who has never punched still gets a row of zeros. This has to be read before punches
  // are inserted for X010 below.
  expect(await cellsOf('att', owner)).toContainEqual(['周师傅', '生产部', 0, 0, 0, 0, 0])

  expect(await cellsOf('emp', owner)).toContainEqual(['X010', '周师傅', '生产部', '', '在职', '未登记', ''])

  // Each call adds a punch and leaves it there, so the calls build on one another.
  const activeAfterPunch = async (days: number) => {
    await app.database.change(
      ({ sql }) => sql`insert into attendance (company, day, emp, came, came_st)
        values (${OTHER_COMPANY}, ${dayText(days)}, 'X010', '08:00', '正常')`,
    )
    return (await ask('GET /cockpit', owner)).people.active
  }
  const employed = async () => (await ask('GET /cockpit', owner)).people.employees
  const before = await employed()
  await ask('POST /hr/emp/save', owner, { no: 'X012', name: '短工', dept: '生产部', pos: '' })
  expect(await employed()).toBe(before + 1)
  // Someone who has left stays on record but is no longer counted as employed.
  await ask('POST /hr/emp/state', owner, { no: 'X012', st: '离职', account: false })
  expect(await employed()).toBe(before)

  const texts = { spec: '', std: '', use: '', loc: '', cat: '其他', min: 0, shelf: 0, price: 0 }
  const { sku } = await ask('POST /mat/save', owner, { ...texts, name: '圆钢', unit: '根' })
  // One material in two warehouses is still one kind.
  for (const wh of ['WH-01', 'WH-02'])
    await ask('POST /wms/doc/book', owner, { kind: '入库', sku, qty: 1, wh, loc: '', rel: '', by: '' })
  expect((await ask('GET /cockpit', owner)).stock).toMatchObject({ kinds: 1 })

  // The owner and the manager have signed in.
  expect([await activeAfterPunch(-7), await activeAfterPunch(-6)]).toEqual([2, 3])
})

test('figures and reports go only to those who may see their records', async () => {
  expect((await app.call('GET /cockpit', { token: manager })).status).toBe(403)
  expect((await app.call('GET /report/list', { token: app.staff })).status).toBe(403)
  const names = async (token: string) => (await cellsOf('emp', token)).map(([, name]) => name)
  await ask('POST /hr/emp/save', owner, { no: 'X011', name: '别部门的', dept: '研发部', pos: '' })
  expect(await names(owner)).toContain('别部门的')
  // The manager may open the employee report, but 研发部 is not the manager's department, so its
  // people are missing from the rows.
  expect(await names(manager)).not.toContain('别部门的')

  // An administrator whose own role holds two modules.
  await app.database.change(async ({ sql }) => {
    await sql`insert into roles (company, id, name, note, perms)
      values (${OTHER_COMPANY}, 77, '仓储总监', '', ${JSON.stringify(['dashboard.view', 'report.view', 'wms.view'])})`
    // The rank of administrator does not widen the role: its permissions still decide which parts
    // are shown.
    await sql`update members set role = 'admin', role_id = 77 where company = ${OTHER_COMPANY} and role = 'manager'`
  })
  const parts = Object.keys(await ask('GET /cockpit', manager))
  const ofModules = ['sales', 'contracts', 'customers', 'work', 'lines', 'quality', 'leave', 'stock']
  // Only the parts tied to a module are compared; others may be present as well.
  expect(ofModules.filter((part) => parts.includes(part))).toEqual(['stock'])
  expect((await ask('GET /report/list', manager)).map(({ k }) => k)).toEqual(['expense'])
  // Leaving a report out of the list is not enough; asking for it by its key must be refused too.
  for (const k of ['order', 'emp', 'att', 'field'])
    expect((await app.call(`GET /report/table?k=${k}`, { token: manager })).status).toBe(403)
})
