/** What waits for a person, gathered from all subsystems. */
import { TODO_ORDER, type TodoBoard, type TodoGroup, type TodosApi } from '../../api/workbench/todos'
import type { Reminder } from '../../api/workbench/workbench'
import { type Caller, mayUse } from '../base/caller'
import type { Sql } from '../base/database'
import type { Endpoints } from '../base/endpoints'
import type { Teller, Waiting } from '../base/subsystem'

export const todos = (waiting: Waiting[]): Endpoints<TodosApi> => ({
  'GET /todo/board': {
    right: 'member',
    run: ({ sql, session, query }) => boardOf(waiting, sql, session, query.brief ? 1 : 50),
  },
})

export const todoReminder = (waiting: Waiting[]): Teller<Reminder> => ({
  right: 'member',
  async tell(sql, caller) {
    const others = waiting.filter(({ reminded }) => !reminded)
    const { total, groups } = await boardOf(others, sql, caller, 1)
    if (!total) return undefined
    const lines = groups.map(({ name, count }) => `${name} ${count} 项`)
    return { icon: '📋', title: `${total} 项待办`, lines, view: 'todo' }
  },
})

async function boardOf(waiting: Waiting[], sql: Sql, caller: Caller, most: number): Promise<TodoBoard> {
  const groups: TodoGroup[] = []
  for (const { right, find, reminded: _, ...kind } of waiting) {
    if (!mayUse(caller, right)) continue
    const found = await find(sql, caller, most)
    if (found.count) groups.push({ ...kind, ...found })
  }
  groups.sort((a, b) => TODO_ORDER.indexOf(a.type) - TODO_ORDER.indexOf(b.type))
  return { total: groups.reduce((sum, { count }) => sum + count, 0), groups }
}
