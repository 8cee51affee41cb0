/**
 * Whoever has entered something wrongly takes it back and enters it anew. The new entry belongs to the day of the mistake. Where that
 * lies in an earlier month, the user is asked whether it is the correction or something new.
 */
import { shortDay, dayText, instantOf, thisMonth } from '../../api/times'
import { newId } from '../base/ids'
import type { InCompany } from '../base/lists'
import { type Entry, isSame } from '../base/twins'

export const mistakeTables = [
  // `event` says what has to be entered for the same record, so that it may be the correction.
  `create table mistakes (
    company bigint not null, event text not null, id bigint not null, at bigint not null, day text not null,
    told text not null, primary key (company, event))`,
]

/** Goods that came in, or left, for one reason and one record. */
export const movementOf = (
  { as, serves }: { as: string; serves?: { no?: string } },
  { sku, isIn }: { sku: string; isIn: boolean },
) => `${as} ${isIn ? 'in' : 'out'} ${sku} ${serves?.no ?? ''}`

export const billingOf = (order: string) => `bill ${order}`

/** `told` says what had been entered on that day, and is taken back now. */
export const noteMistake = (
  { sql, session }: InCompany,
  event: string,
  { day, told }: { day: string; told: string },
) => sql`
  insert into mistakes (company, event, id, at, day, told)
  values (${session.company}, ${event}, ${newId()}, ${Date.now()}, ${day}, ${told})
  on conflict (company, event) do update set
    id = excluded.id, at = excluded.at, day = excluded.day, told = excluded.told`

/** Lets the whole request count on the day of the mistake, if the user says that it corrects one of an earlier month. */
export async function askIfCorrected(change: InCompany & { entry?: Entry }, events: readonly string[]) {
  const { sql, session, entry } = change
  for (const event of entry ? new Set(events) : []) {
    if (entry!.day) return
    const [mistake] = await sql<{ id: number; day: string; told: string }>`select id, day, told from mistakes
      where company = ${session.company} and event = ${event} and at >= ${instantOf(dayText(-7))}
        and day < ${`${thisMonth()}-01`}`
    if (!mistake) continue
    const { id, day, told } = mistake
    const question = `${shortDay(day)} 的${told}已撤回。现在登记的是它的更正吗？\n是更正的，仍记在 ${shortDay(day)}`
    if (await isSame(change, { id: `mistake ${id}`, question, same: '更正' })) entry!.day = day
    else await askNextTime(change, event)
  }
}

/** Something else was entered first, so the correction may still come. */
async function askNextTime({ sql, session, entry }: InCompany & { entry?: Entry }, event: string) {
  const id = newId()
  await sql`update mistakes set id = ${id} where company = ${session.company} and event = ${event}`
  entry!.own.add(`mistake ${id}`)
}
