/** What waits for a person: found where it is kept, so that it is gone as soon as it has been settled there. */
import type { TodoBoard, TodoGroup, TodoItems, TodosApi } from '../api/todos'
import { type Caller, mayUse } from './base/caller'
import type { Sql } from './base/database'
import type { Endpoints, Right } from './base/endpoints'
import { applicants } from './org/waiting'

/** One kind of things that wait. */
export interface Waiting<Type extends keyof TodoItems = keyof TodoItems> extends Omit<
  TodoGroup<Type>,
  'count' | 'items'
> {
  /** Who settles them; nobody else hears of them. */
  right: Right
  /**
   * How many wait for the caller, and those that have waited longest, at most `most`. Every user asks at each step
   * through the system, so one query by an index has to do.
   */
  find(sql: Sql, caller: Caller, most: number): Promise<{ count: number; items: TodoItems[Type][] }>
}

/** In the order of the board. A subsystem whose records can wait for somebody enters them here. */
const WAITING: Waiting[] = [applicants]

export const todos: Endpoints<TodosApi> = {
  'GET /todo/board': {
    right: 'member',
    run: ({ sql, session, query }) => boardOf(sql, session, query.brief ? 1 : 50),
  },
}

export async function boardOf(sql: Sql, caller: Caller, most: number): Promise<TodoBoard> {
  const groups: TodoGroup[] = []
  for (const { right, find, ...kind } of WAITING) {
    if (!mayUse(caller, right)) continue
    const found = await find(sql, caller, most)
    if (found.count) groups.push({ ...kind, ...found })
  }
  return { total: groups.reduce((sum, { count }) => sum + count, 0), groups }
}
