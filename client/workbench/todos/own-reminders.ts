/** What the user has put down to do: from the minutes of meetings, and approvals kept for later. */
import { dayText, daysBetween } from '../../../api/times'
import type { TodoBoard } from '../../../api/workbench/todos'
import { ymdHM } from '../../kit/dates'
import { randomId } from '../../kit/random'
import { tag } from '../../kit/records'
import { parseDue } from '../../meetings/video-meetings/due'
import { keep, type KeptList } from '../../shell/storage/lists'
import { store } from '../../shell/storage/only-here'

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

export function toggleReminder(list: KeptList<OwnReminder>, each: OwnReminder) {
  const reminder = list.now(each)
  if (!reminder) return
  reminder.done = !reminder.done
  store(list, reminder.done ? '已完成' : '已恢复未完成')
}

/** The words in which a deadline was given, such as 明天, say less each day. */
export function dueTag({ due, done }: OwnReminder) {
  if (!due || done) return false
  const days = daysBetween(dayText(), dayText(0, due))
  if (days < 0) return tag(`逾期 ${-days} 天`, 'red')
  return days > 1 ? tag(`剩 ${days} 天`, 'blue') : tag(days ? '明天到期' : '今天到期', 'amber')
}

/** An approval that was decided, here or elsewhere, needs no reminder. */
export function forgetDecided({ groups }: TodoBoard) {
  const { items = [], count = 0 } = groups.find(({ type }) => type === 'appr') ?? {}
  if (items.length < count) return
  const waiting = new Set(items.map((item) => 'no' in item && fromApproval(item.no)))
  const left = APPROVAL_REMINDERS.filter(({ from }) => waiting.has(from))
  if (left.length === APPROVAL_REMINDERS.length) return
  APPROVAL_REMINDERS.splice(0, Infinity, ...left)
  APPROVAL_REMINDERS.save()
}

export const fromApproval = (no: string | number) => `审批 ${no}`
