/** How the user's own reminders come about from a meeting's minutes. */
import { ymdHM } from '../../kit/dates'
import { randomId } from '../../kit/random'
import { toast } from '../../kit/page'
import { showTab } from '../../shell/routing/routing'
import { MEETING_REMINDERS, type OwnReminder } from '../../workbench/todos/own-reminders'
import { store } from '../on-device/records'
import { parseDue } from './due'
import type { MinutesRow } from './minutes'

/** A line that is still open from a meeting of the same title isn't added again. */
export async function addTodos(title: string, todos: MinutesRow[]) {
  let added = 0
  for (const { text, owner, when } of todos) {
    if (MEETING_REMINDERS.some((each) => !each.done && each.text === text && each.from === title)) continue
    MEETING_REMINDERS.unshift(reminder({ text, owner, when, from: title }))
    added++
  }
  if (!added) return toast('待办已存在或无可加入项')
  store(MEETING_REMINDERS, `已加入待办 ${added} 项`)
  await showTab('todo')
}

function reminder(given: Pick<OwnReminder, 'text' | 'owner' | 'when' | 'from'>): OwnReminder {
  return { id: `mt${randomId()}`, ...given, due: parseDue(given.when), at: ymdHM(), done: false }
}
