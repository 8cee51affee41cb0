/** How the user's own reminders come about: from a meeting's minutes, and from an approval that is kept for later. */
import { ymdHM } from '../../kit/dates'
import { menu } from '../../kit/dialogs'
import { randomId } from '../../kit/random'
import { toast } from '../../kit/toast'
import { meName } from '../../shell/company'
import { doNav } from '../../shell/routing'
import { APPR_TODO, type ApprovalReminder, MEET_TODO, type Reminder } from '../../workbench/reminders'
import { store } from '../on-device/records'
import { parseDue } from './due'
import type { MinutesRow } from './minutes'

/** A line that is still open from a meeting of the same title isn't added again. */
export async function pushMeetTodos(title: string, todos: MinutesRow[]) {
  let added = 0
  for (const { text, owner, when } of todos) {
    if (MEET_TODO.some((each) => !each.done && each.text === text && each.from === title)) continue
    MEET_TODO.unshift(reminder('mt', { text, owner, when, from: title }))
    added++
  }
  if (!added) return toast('待办已存在或无可加入项')
  store(MEET_TODO, `已加入待办 ${added} 项`)
  await doNav('todo')
}

const LIMITS = { 今天: '今天', 明天: '明天', '3天内': '后天', 本周: '本周', 不设时限: '' }

/** The approvals' way into the reminders: asks for a time limit and enters the item, once while it is open. */
export function apprToTodo(
  { no, type, by, src }: Pick<ApprovalReminder, 'no' | 'type' | 'by' | 'src'>,
  summary = '',
) {
  const add = async (when: string) => {
    if (APPR_TODO.some((each) => !each.done && each.no === no)) return toast('该审批已在待办中')
    const text = `${type} · ${by}（${no}）${summary && `：${summary}`}`
    APPR_TODO.unshift({
      ...reminder('at', { text, owner: meName(), when, from: `审批 ${no}` }),
      no,
      type,
      by,
      src,
    })
    store(APPR_TODO, `已加入待办${when && `（${when}）`}`)
    await doNav('todo')
  }
  menu(
    '选择完成时限',
    Object.entries(LIMITS).map(([label, when]) => [label, () => add(when)]),
  )
}

function reminder(prefix: string, given: Pick<Reminder, 'text' | 'owner' | 'when' | 'from'>): Reminder {
  return { id: prefix + randomId(), ...given, due: parseDue(given.when), at: ymdHM(), done: false }
}
