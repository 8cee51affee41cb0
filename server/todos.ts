/** What waits for a person: found where it is kept, so that it is gone as soon as it has been settled there. */
import type { TodoGroup, TodoItems, TodosApi } from '../api/todos'
import { type Caller, mayUse } from './caller'
import type { Sql } from './database'
import type { Endpoints, Right } from './endpoints'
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
    async run({ sql, session, query }) {
      const groups: TodoGroup[] = []
      for (const { right, find, ...kind } of WAITING) {
        if (!mayUse(session, right)) continue
        const found = await find(sql, session, query.brief ? 1 : 50)
        if (found.count) groups.push({ ...kind, ...found })
      }
      return { total: groups.reduce((sum, { count }) => sum + count, 0), groups }
    },
  },
}
