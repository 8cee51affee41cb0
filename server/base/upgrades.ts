/** Puts what companies have stored into the form that today's code reads, where a table's step in SQL can't do it. */
import type { ListName, Lists } from '../../api/lists'
import type { Change, Database } from './database'
import type { InCompany, List } from './lists'
import { CannotStart } from './settings'

/** Runs once for each company that was there before it. It takes old rows as they are, and never fails on one. */
export type Upgrade = (change: Change & InCompany) => Promise<void>

export const upgradesTables = [`create table upgrades (name text primary key)`]

/** Upgrades that no database needs any more, but that older ones have noted as done. Whoever removes one enters it. */
const RETIRED = /^(closeOrders|requestsThatWait|\w+\.open)$/

/**
 * Refuses data that a newer version has already brought into its own form: this one would read it wrongly. The newer
 * one has noted steps or upgrades that this one doesn't know.
 */
export async function refuseNewerData(
  { sql }: Database,
  tables: Record<string, string[]>,
  upgrades: Record<string, Upgrade>,
) {
  const steps = await sql<{ subsystem: string; step: number }>`select subsystem, step from migrations`
  const names = await sql<{ name: string }>`select name from upgrades`
  const isNewer =
    steps.some(({ subsystem, step }) => step > (tables[subsystem]?.length ?? 0)) ||
    names.some(({ name }) => !(name in upgrades) && !RETIRED.test(name))
  if (isNewer)
    throw new CannotStart('数据已由更新的版本升级过，当前版本无法使用。请换回更新的版本，或恢复升级前的备份')
}

/** Runs what hasn't run on this database yet, in the order in which it is entered. */
export async function upgradeCompanies(database: Database, upgrades: Record<string, Upgrade>) {
  const done = new Set(
    (await database.sql<{ name: string }>`select name from upgrades`).map(({ name }) => name),
  )
  for (const [name, upgrade] of Object.entries(upgrades)) {
    if (done.has(name)) continue
    await database.change(async (change) => {
      // Of several back ends that start together, one does it.
      const [mine] = await change.sql`
        insert into upgrades (name) values (${name}) on conflict (name) do nothing returning name`
      if (!mine) return
      for (const { id } of await change.sql<{ id: number }>`select id from companies order by id`)
        await upgrade({ ...change, session: { company: id } })
    })
  }
}

/** An upgrade for each of these fields: rows that were stored before it existed get this value. */
export const filled = <Name extends ListName>(
  name: Name,
  list: List<Lists[Name]>,
  fields: Partial<Lists[Name]>,
) =>
  Object.fromEntries(
    Object.entries(fields).map(([field, value]): [string, Upgrade] => [
      `${name}.${field}`,
      (change) =>
        renewRows(change, list, (row) => (field in (row as object) ? undefined : { ...row, [field]: value })),
    ]),
  )

/** Stores each row of a list that `renew` answers in another form. It answers nothing for a row that stays as it is. */
export async function renewRows<Row>(
  change: InCompany,
  list: List<Row>,
  renew: (row: Row) => Row | undefined,
) {
  await list.putAll(
    change,
    (await list.all(change)).flatMap((row) => renew(row) ?? []),
  )
}
