/*
 * Runs `bindRoles` and `trustCollectors` on companies whose roles and audit log were written by
 * hand, then asks the endpoints what the members may do now and what the owner is told. The rows
 * must be there before the call, and each test keeps to its own company.
 */
import { expect, test } from 'vitest'
import { shareTestApp } from '../testing/app'
import { openCompany } from '../testing/company'
import { bindRoles, trustCollectors } from './links'

const app = await shareTestApp()

test('an older company’s administrators and bookkeepers go on, and the owner reads whom a role limits', async () => {
  const { inside, get } = await openCompany(app, 470)
  await inside(async (change) => {
    const { sql } = change
    await sql`insert into roles (company, id, name, note, perms) values (470, 77, '会计', '', '["fin.edit"]')`
    await sql`update members set role_id = 77 where company = 470 and user_id = 2`
    await sql`insert into audit_log (company, id, user_id, name, at, action, detail)
      values (470, 1, 2, '陈国梁', '2026-12-01 08:00:00', '新建凭证', '')`
    // Whatever is handed to `after` is dropped here, so the checks rest on what the call itself
    // has written.
    await bindRoles({ ...change, after: () => {} })
  })
  expect(await get('/stock/perm', 'manager')).toMatchObject({ meCanSee: true })
  const { list } = await get('/notice/list')
  expect(list[0]).toMatchObject({ kind: '角色', content: expect.stringContaining('陈国梁（会计）') })
  // A second run over the same company, with account 2 now an administrator who still has role 77.
  // Its single right, `fin.edit`, is then joined by three others.
  await inside(async (change) => {
    await change.sql`update members set role = 'admin' where company = 470 and user_id = 2`
    await bindRoles({ ...change, after: () => {} })
  })
  expect((await get('/perm/my', 'manager')).perms).toEqual([
    'fin.edit',
    'company.view',
    'company.edit',
    'dashboard.view',
  ])
  expect(await get('/account/list', 'manager')).toHaveLength(3)
})

test('who kept the customers’ debts goes on to see amounts, and the owner reads who does', async () => {
  const { inside, get } = await openCompany(app, 471)
  await inside(async (change) => {
    const { sql } = change
    await sql`insert into roles (company, id, name, note, perms) values (471, 78, '出纳', '', '["fin.edit"]')`
    // Manager and staff get the same role. Only account 2 has a log entry, so that entry alone
    // explains why one sees amounts and the other doesn't.
    await sql`update members set role_id = 78 where company = 471 and owner = 0`
    await sql`insert into audit_log (company, id, user_id, name, at, action, detail)
      values (471, 1, 2, '陈国梁', '2026-12-01 08:00:00', '编辑应收', '')`
    await trustCollectors({ ...change, after: () => {} })
  })
  const sees = async (who: 'manager' | 'staff') => (await get('/stock/perm', who)).meCanSee
  expect([await sees('manager'), await sees('staff')]).toEqual([true, false])
  expect((await get('/notice/list')).list[0].content).toContain('陈国梁')
})
