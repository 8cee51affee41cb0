/** The tables of the base itself. They are made before those of any subsystem. */
import { againTables } from './again'
import { jobsTables } from './jobs'
import { answersTables } from './once'
import { listsTables } from './lists'
import { numbersTables } from './numbers'
import { twinsTables } from './twins'
import { upgradesTables } from './upgrades'

export const baseTables: Record<string, string[]> = {
  // What they did is behind every database that can still be upgraded.
  counters: ['select 1', 'select 1'],
  jobs: jobsTables,
  answers: answersTables,
  twins: twinsTables,
  lists: listsTables,
  numbers: numbersTables,
  upgrades: upgradesTables,
  again: againTables,
  demos: [
    `create table demos (name text primary key)`,
    // The rows of the demonstration as they were made or last moved on, and the day until which they have moved.
    `create table demo_rows (place text primary key, mark text not null);
    create table demo_day (day text primary key)`,
  ],
}
