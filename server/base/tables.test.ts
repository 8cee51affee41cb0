/*
 * Builds databases from step lists as older releases had them, migrates them to today's `tables`,
 * and checks the columns and data that come out. `first` cuts the old lists out of the present
 * ones, and `sharedCounters` joins some of them under one name. Each test has a database of its
 * own, closed before it is dropped.
 */
import { expect, onTestFinished, test } from 'vitest'
import { tables } from '../subsystems'
import { freshDatabase } from '../testing/app'
import { openDatabase } from './database'

/** Steps never change once they have run, so the first ones of each list are those that an older release ran. */
const first = (name: string, count = 1) => tables[name]!.slice(0, count)

/** The lists as they were while "org" and "waysIn" each counted several. */
const sharedCounters = (invitationSteps: number) => ({
  session: first('session', 4),
  waysIn: [...first('smsCodes'), ...first('desktopTickets')],
  org: [...first('employees'), ...first('departments'), ...first('invitations', invitationSteps)],
  chats: first('chats', 2),
  ...Object.fromEntries(
    ['industries', 'accounts', 'roles', 'orgLog', 'records', 'messaging', 'workbench', 'backups'].map(
      (name) => [name, first(name)],
    ),
  ),
})

test('a database whose lists took other steps for a while learns of open rows too', async () => {
  const place = await freshDatabase()
  const { sql, migrate, close } = await openDatabase(place)
  onTestFinished(() => close().then(place.drop))
  const passing = `update list_rows set at = 'waiting' where list = 'leaves'`
  // The passing steps change no row, but they are counted: `lists` stands at four steps, of which
  // only the first two are today's.
  await migrate({ counters: first('counters'), lists: [...first('lists', 2), passing, passing] })
  for (let start = 0; start < 2; start++) await migrate(tables)
  // No row was stored, so the query itself is the check: it would fail if the column `is_open`
  // were missing.
  expect(await sql`select is_open from list_rows`).toEqual([])
})

test.each([1, 2])(
  'a database with shared counters (%i of invitations) keeps its data and takes new steps',
  async (steps) => {
    const place = await freshDatabase()
    const { sql, change, migrate, close } = await openDatabase(place)
    onTestFinished(() => close().then(place.drop))
    await migrate(sharedCounters(steps))
    // These rows go in before today's steps run. The application names no role, yet is expected to
    // have 'staff' afterwards.
    await change(async ({ sql }) => {
      await sql`insert into employees (company, no, id, data) values (8, 'E1', 1, '{"name":"王五"}')`
      await sql`insert into applications (company, id, name, phone, password, dept, created_at)
      values (8, 1, '赵六', '13900000000', '', '', 0)`
      await sql`insert into files (id, company, user_id, type, name, bytes, created_at)
      values ('a', 8, 1, 'image/png', '', ${new Uint8Array(300)}, 0)`
      for (const company of [8, 9]) {
        await sql`insert into backups (company, user_id, id, size, note, packed, created_at)
        values (${company}, 1, 1, 20, '', ${new Uint8Array(20)}, 0)`
      }
    })

    const employees = [
      ...tables.employees!,
      `alter table employees add column badge text not null default 'new'`,
    ]
    // If the second round ran the added step again, it would fail, since `badge` is there already.
    for (let start = 0; start < 2; start++) await migrate({ ...tables, employees })

    expect(await sql`select no, data, badge from employees`).toEqual([
      { no: 'E1', data: '{"name":"王五"}', badge: 'new' },
    ])
    expect(await sql`select name, role from applications`).toEqual([{ name: '赵六', role: 'staff' }])
    // Company 8 has 300 bytes of file and 20 of backup, which makes 320; company 9 has the backup
    // alone.
    expect(await sql`select company, bytes from used_space order by company`).toEqual([
      { company: 8, bytes: 320 },
      { company: 9, bytes: 20 },
    ])
  },
)
