/** How the user's own reminders come about from a meeting's minutes. */
import { toast } from '../../kit/page'
import { showTab } from '../../shell/routing/routing'
import { MEETING_REMINDERS, newReminder } from '../../workbench/todos/own-reminders'
import { store } from '../../shell/storage/only-here'
import type { MinutesRow } from './minutes'

/** A line that is still open from a meeting of the same title isn't added again. */
export async function addTodos(title: string, todos: MinutesRow[]) {
  let added = 0
  for (const { text, owner, when } of todos) {
    if (MEETING_REMINDERS.some((each) => !each.done && each.text === text && each.from === title)) continue
    MEETING_REMINDERS.unshift(newReminder({ text, owner, when, from: title }))
    added++
  }
  if (!added) return toast('待办已存在或无可加入项')
  store(MEETING_REMINDERS, `已加入待办 ${added} 项`)
  await showTab('todo')
}
