/** What a subsystem brings to the back end. Its `index.ts` declares it, and `server/subsystems.ts` lists them all. */
import type { FastifyInstance } from 'fastify'
import type { Findings } from '../../api/finance/ledger/health'
import { joined } from '../../api/joined'
import type { TodoGroup, TodoItems } from '../../api/workbench/todos'
import type { Figure, Reminder } from '../../api/workbench/workbench'
import type { Change, Database } from './database'
import type { Endpoints, Right } from './endpoints'
import type { Hearing } from './hears'
import type { Job } from './jobs'
import type { Acting } from './lists'
import type { Upgrade } from './upgrades'

export interface Subsystem<Contract = object> {
  endpoints: Endpoints<Contract>
  /**
   * Lists of steps that make its tables, each under a name of its own. The database counts the steps that have run
   * for each name, so a new step goes to the end of its list, and neither old steps nor names ever change.
   */
  tables?: Record<string, string[]>
  /** Puts rows of older versions into today's form, where a step in SQL can't. Each runs once, like a table's step. */
  upgrades?: Record<string, Upgrade>
  /** Fills the demonstration company. Each of these runs once on a database. */
  demo?: Record<string, (change: Change) => Promise<void>>
  /** Work that comes by the clock. */
  jobs?: Record<string, Job>
  /** Sets up what stays connected, such as a socket. It lets go in the app's `onClose` hook. */
  attach?(app: FastifyInstance, database: Database): void
  /** Groups of the to-do board. */
  waiting?: Waiting[]
  /** Reminders at the head of the workbench. */
  reminders?: Teller<Reminder>[]
  /** Figures on the workbench. */
  figures?: Teller<Figure>[]
  /** What 数据体检 says of its records. */
  checks?: Check[]
  /** What it follows of others, and who of its own does. */
  hears?: Hearing | readonly Hearing[]
}

/** Joins the topics of a large subsystem, each of which declares what it brings. Their order is kept. */
export function joinedTopics<const Topics extends readonly Subsystem[]>(...topics: Topics) {
  return {
    endpoints: joined(...(topics.map((each) => each.endpoints) as Topics[number]['endpoints'][])),
    tables: joined(...topics.map((each) => each.tables ?? {})),
    upgrades: joined(...topics.map((each) => each.upgrades ?? {})),
    demo: joined(...topics.map((each) => each.demo ?? {})),
    jobs: joined(...topics.map((each) => each.jobs ?? {})),
    attach: (app: FastifyInstance, database: Database) =>
      topics.forEach((each) => each.attach?.(app, database)),
    waiting: topics.flatMap((each) => each.waiting ?? []),
    reminders: topics.flatMap((each) => each.reminders ?? []),
    figures: topics.flatMap((each) => each.figures ?? []),
    checks: topics.flatMap((each) => each.checks ?? []),
    hears: topics.flatMap((each) => each.hears ?? []),
  }
}

/** Tells how complete the data behind the books is, as the records stand now. */
export type Check = (reading: Acting) => Promise<Findings>

/** One kind of things that wait for somebody. They are counted where they are kept, so a settled one is gone at once. */
export interface Waiting<Type extends keyof TodoItems = keyof TodoItems> extends Omit<
  TodoGroup<Type>,
  'count' | 'items'
> {
  /** Who settles them; nobody else hears of them. Of several rights, they have all. */
  right: Right | readonly Right[]
  /** The subsystem has a reminder of its own for them, so the workbench doesn't count them among the others. */
  reminded?: true
  /**
   * How many wait for the caller, and those that have waited longest, at most `most`. Every open page asks often, so
   * one query by an index has to do.
   */
  find(reading: Acting, most: number): Promise<{ count: number; items: TodoItems[Type][] }>
}

/** For `find`, where all that wait are at hand, the oldest first. */
export const firstOf = <Row, Item>(waiting: readonly Row[], most: number, tell: (row: Row) => Item) => {
  return { count: waiting.length, items: waiting.slice(0, most).map(tell) }
}

/** For `find`, where a query answers only the first of them, and with each the `count` of all. */
export const counted = <Row extends { count: number }, Item>(first: Row[], tell: (row: Row) => Item) => {
  return { count: first[0]?.count ?? 0, items: first.map(tell) }
}

/** Tells the workbench something about a subsystem's records. Where it answers nothing, nothing is drawn. */
export interface Teller<Answer> {
  right: Right
  tell(reading: Acting): Promise<Answer | undefined>
}
