/** What waits for a person, gathered from all subsystems. */
import { sum } from '../../api/money'
import { TODO_ORDER, type TodoBoard, type TodoGroup, type TodosApi } from '../../api/workbench/todos'
import type { Reminder } from '../../api/workbench/workbench'
import { mayAll } from '../base/caller'
import type { Endpoints } from '../base/endpoints'
import type { Acting } from '../base/lists'
import type { Waiting } from '../base/subsystem'

export const todos = (waiting: Waiting[]): Endpoints<TodosApi> => ({
  'GET /todo/board': {
    right: 'member',
    // A brief board passes 1 instead of 50 to each `find` as `most`.
    run: (reading) => boardOf(waiting, reading, reading.query.brief ? 1 : 50),
  },
})

/** What the workbench tells of the board, beside what has a reminder of its own. */
export function todoReminder(waiting: Waiting[], board: TodoBoard): Reminder[] {
  // Kinds flagged `reminded` are left out of this reminder, so that nobody is told of them twice.
  const reminded = new Set(waiting.filter(({ reminded }) => reminded).map(({ type }) => type))
  const others = board.groups.filter(({ type }) => !reminded.has(type))
  if (!others.length) return []
  const lines = others.map(({ name, count }) => `${name} ${count} 项`)
  // One group of alarms is enough to turn the whole reminder red.
  const tone = others.some(({ type }) => type === 'alarm') ? 'red' : undefined
  // The tab counts them all.
  const more = totalOf(others) < board.total ? '另有 ' : ''
  // With groups of 2 and 4 on a board of 7, the title reads "另有 6 项待办", as 6 is below 7. Were the
  // board's total 6 too, the prefix would be dropped.
  return [{ icon: '📋', title: `${more}${totalOf(others)} 项待办`, lines, view: 'vTodo', tone }]
}

export async function boardOf(waiting: Waiting[], reading: Acting, most: number): Promise<TodoBoard> {
  // Rights are checked before any `find` runs, so a kind that the reader may not see costs no
  // query and never enters the total.
  const allowed = waiting.filter(({ right }) => mayAll(reading.session, right))
  const all = await Promise.all(
    allowed.map(async ({ type, icon, name, title, sub, find }) => {
      return { type, icon, name, title, sub, ...(await find(reading, most)) }
    }),
  )
  const groups = all
    .filter(({ count }) => count)
    .sort((a, b) => TODO_ORDER.indexOf(a.type) - TODO_ORDER.indexOf(b.type))
  return { total: totalOf(groups), groups }
}

const totalOf = (groups: TodoGroup[]) => sum(groups, ({ count }) => count)
