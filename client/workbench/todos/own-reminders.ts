/** What the user has put down to do: from the minutes of meetings, and approvals kept for later. */
import { ymdHM } from '../../kit/dates'
import { toast } from '../../kit/page'
import { randomId } from '../../kit/random'
import { parseDue } from '../../meetings/video-meetings/due'
import { keep, type KeptList } from '../../shell/storage/lists'

export interface OwnReminder {
  id: string
  text: string
  /** Display name of who does it. */
  owner: string
  /** The deadline in the words in which it was given. */
  when: string
  due: number | null
  /** The title of the meeting, or the number of the approval. */
  from: string
  at: string
  done: boolean
}

/** Newest first. */
export const MEETING_REMINDERS = keep<OwnReminder>('ly_meettodo_v1', { key: 'id', cap: 200, personal: true })
export const APPROVAL_REMINDERS = keep<OwnReminder>('ly_apprtodo_v1', { key: 'id', cap: 200, personal: true })

export function newReminder(given: Pick<OwnReminder, 'text' | 'owner' | 'when' | 'from'>): OwnReminder {
  return { id: randomId(), ...given, due: parseDue(given.when), at: ymdHM(), done: false }
}

export function toggleReminder(list: KeptList<OwnReminder>, { id }: OwnReminder) {
  const reminder = list.now({ id })
  if (!reminder) return
  reminder.done = !reminder.done
  if (list.save() === 'kept') toast(reminder.done ? '已完成' : '已恢复未完成')
}

export function deleteReminder(list: KeptList<OwnReminder>, { id }: OwnReminder) {
  const reminder = list.now({ id })
  if (!reminder) return
  list.splice(list.indexOf(reminder), 1)
  if (list.save() === 'kept') toast('已删除')
}
