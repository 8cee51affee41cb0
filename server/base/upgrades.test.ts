/*
 * Checks what a back end does with stored data when it starts: it runs upgrades once, refuses data
 * of another age, and gives old rows a value for a new field. The first test makes a small
 * database with an upgrade of its own. The others use the shared app, whose notes of steps and
 * upgrades the second one alters between its checks.
 */
import { expect, onTestFinished, test } from 'vitest'
import { freshDatabase, shareTestApp } from '../testing/app'
import { openCompany } from '../testing/company'
import { tables, upgrades } from '../subsystems'
import { material } from '../testing/materials'
import { MATERIALS } from '../warehouse/masters/materials'
import { openDatabase } from './database'
import { baseTables } from './tables'
import { filled, refuseForeignData, type Upgrade, upgradeCompanies } from './upgrades'

test('an upgrade runs once for each company that was there, however many back ends start together', async () => {
  const place = await freshDatabase()
  const database = await openDatabase(place)
  // Only PostgreSQL serves several.
  const beside = place.url ? await openDatabase(place) : database
  onTestFinished(async () => {
    for (const each of new Set([database, beside])) await each.close()
    await place.drop()
  })
  await database.migrate({ ...baseTables, companies: ['create table companies (id bigint primary key)'] })
  const enter = (id: number) => database.change(({ sql }) => sql`insert into companies (id) values (${id})`)
  await enter(1)
  await enter(2)

  // A plain insert, so a second run for a company can't pass unnoticed: it would leave another row
  // or fail.
  const link: Upgrade = async ({ sql, session }) =>
    void (await sql`insert into counters (company, name, last) values (${session.company}, 'linked', 1)`)
  const upgrades = { link }
  await Promise.all([database, beside].map((each) => upgradeCompanies(each, upgrades)))
  // Company 3 comes after `link` was noted, so the next call skips the upgrade and leaves this
  // company without a row.
  await enter(3)
  await upgradeCompanies(database, upgrades)
  expect(await database.sql`select company from counters order by company`).toEqual([
    { company: 1 },
    { company: 2 },
  ])
})

test('data that a newer version has upgraded isn’t opened, nor data that is too old to be upgraded', async () => {
  const { database } = await shareTestApp()
  const open = (steps: typeof tables, names: typeof upgrades) => refuseForeignData(database, steps, names)
  await open(tables, upgrades)
  const [name] = Object.keys(upgrades) as [string]
  const { [name]: _, ...fewer } = upgrades
  await expect(open(tables, fewer)).rejects.toThrow('更新的版本')
  await expect(open({ ...tables, session: tables.session!.slice(1) }, upgrades)).rejects.toThrow('更新的版本')

  const { length } = tables.stock!
  const take = (step: number) =>
    database.change(({ sql }) => sql`update migrations set step = ${step} where subsystem = 'stock'`)
  // A list is too old while its noted step is no higher than the index of its last `DONE`. Where
  // that is the last step, `length - 1` is refused and `length` passes.
  await take(length - 1)
  await expect(open(tables, upgrades)).rejects.toThrow('换到中间版本')
  // The step is put back first, because a missing retired upgrade is refused in the same words and
  // has to be the only cause here.
  await take(length)
  await database.change(({ sql }) => sql`delete from upgrades where name = 'tellUnmade'`)
  await expect(open(tables, upgrades)).rejects.toThrow('换到中间版本')
})

test('a row that is older than a field gets its value, and one that has the field keeps its own', async () => {
  const app = await shareTestApp()
  const { inside } = await openCompany(app, 720)
  // `filled` asks whether the row has the field at all, and an empty text would count as having
  // it, so `use` is taken out altogether.
  const { use, ...old } = material({ sku: 'OLD', name: '纸' })
  await inside((change) => MATERIALS.put(change, old as typeof old & { use: string }))
  await inside((change) => MATERIALS.put(change, material({ sku: 'NEW', name: '墨', use: '印刷' })))

  const [[name, upgrade]] = Object.entries(filled('materials', MATERIALS, { use: '通用' })) as [
    [string, Upgrade],
  ]
  await app.database.change((change) => upgrade({ ...change, session: { company: 720 } }))
  const uses = await inside(async (reading) => (await MATERIALS.all(reading)).map((row) => row.use))
  expect([name, use, uses.toSorted()]).toEqual(['materials.use', '', ['印刷', '通用']])
})
