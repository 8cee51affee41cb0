import { expect, onTestFinished, test } from 'vitest'
import { freshDatabase } from '../testing/app'
import { openDatabase } from './database'
import { baseTables } from './tables'
import { type Upgrade, upgradeCompanies } from './upgrades'

test('an upgrade runs once for each company that was there, however many back ends start together', async () => {
  const place = await freshDatabase()
  const databases = [await openDatabase(place), await openDatabase(place)]
  const [database] = databases as [(typeof databases)[0]]
  onTestFinished(async () => {
    for (const each of databases) await each.close()
    await place.drop()
  })
  await database.migrate({ ...baseTables, companies: ['create table companies (id bigint primary key)'] })
  const enter = (id: number) => database.change(({ sql }) => sql`insert into companies (id) values (${id})`)
  await enter(1)
  await enter(2)

  const link: Upgrade = async ({ sql, session }) =>
    void (await sql`insert into counters (company, name, last) values (${session.company}, 'linked', 1)`)
  const upgrades = { link }
  await Promise.all(databases.map((each) => upgradeCompanies(each, upgrades)))
  await enter(3)
  await upgradeCompanies(database, upgrades)
  expect(await database.sql`select company from counters order by company`).toEqual([
    { company: 1 },
    { company: 2 },
  ])
})
