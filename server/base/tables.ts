/** The tables of the base itself. They are made before those of any subsystem. */
import { hungPagesTables } from './hung-pages'
import { jobsTables } from './jobs'
import { answersTables } from './request-keys'
import { listsTables } from './lists'
import { madeIn } from './made-in'
import { numbersTables } from './numbers'
import { sameEventTables } from './same-event'
import { upgradesTables } from './upgrades'

export const baseTables: Record<string, string[]> = {
  // What these lists did is done, or part of others.
  counters: madeIn(2),
  stockMoves: madeIn(4),
  lineSideTotals: madeIn(3),
  priceRight: madeIn(1),
  accounts: madeIn(1),
  chatTools: madeIn(1),
  jobs: jobsTables,
  answers: answersTables,
  twins: sameEventTables,
  lists: listsTables,
  numbers: numbersTables,
  upgrades: upgradesTables,
  again: hungPagesTables,
  demos: madeIn(
    2,
    `create table demos (name text primary key)`,
    // The rows of the demonstration as they were made or last moved on, and the day until which they have moved.
    `create table demo_rows (place text primary key, mark text not null);
    create table demo_day (day text primary key)`,
  ),
}
