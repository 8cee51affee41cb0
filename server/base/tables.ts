/** The tables of the base itself. They are made before those of any subsystem. */
import { jobsTables } from './jobs'
import { answersTables } from './once'
import { listsTables } from './lists'
import { numbersTables } from './numbers'
import { twinsTables } from './twins'
import { upgradesTables } from './upgrades'

/**
 * Older databases counted several lists of steps under "org" and "waysIn". Each of those lists had one step, except
 * the invitations: they came last under "org", so every step after the first two was theirs.
 */
const ownCounters = `
  insert into migrations (subsystem, step)
    select own.name, case when own.name = 'invitations' then migrations.step - 2 else 1 end from migrations, (
      select 'org' as shared, 'employees' as name union all select 'org', 'departments' union all
      select 'org', 'invitations' union all select 'waysIn', 'smsCodes' union all select 'waysIn', 'desktopTickets'
    ) own where migrations.subsystem = own.shared;
  delete from migrations where subsystem in ('org', 'waysIn')`

/** For some hours the lists had two steps in place of their third one, which such a database still lacks. */
const listsAgain = `update migrations set step = 2 where subsystem = 'lists' and step = 4`

export const baseTables: Record<string, string[]> = {
  counters: [ownCounters, listsAgain],
  jobs: jobsTables,
  answers: answersTables,
  twins: twinsTables,
  lists: listsTables,
  numbers: numbersTables,
  upgrades: upgradesTables,
  demos: [
    `create table demos (name text primary key)`,
    // The rows of the demonstration as they were made or last moved on, and the day until which they have moved.
    `create table demo_rows (place text primary key, mark text not null);
    create table demo_day (day text primary key)`,
  ],
}
