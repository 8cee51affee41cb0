/** What the user has put down to do: from the minutes of meetings, and approvals kept for later. */
import { toast } from '../kit/toast'
import { keep, type KeptList } from '../shell/storage/lists'

export interface OwnToDo {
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

/** An approval, and where it lives. */
export interface ApprovalToDo extends OwnToDo {
  no: string
  type: string
  by: string
  src: { k: string; i: number }
}

/** Newest first. */
export const MEET_TODO = keep<OwnToDo>('ly_meettodo_v1', { key: 'id', cap: 200, personal: true })
export const APPR_TODO = keep<ApprovalToDo>('ly_apprtodo_v1', { key: 'id', cap: 200, personal: true })

export const toggleMeetTodo = (id: string) => toggle(MEET_TODO, id)
export const toggleApprTodo = (id: string) => toggle(APPR_TODO, id)
export const delMeetTodo = (id: string) => remove(MEET_TODO, id)
export const delApprTodo = (id: string) => remove(APPR_TODO, id)

function toggle(list: KeptList<OwnToDo>, id: string) {
  const reminder = list.now({ id })
  if (!reminder) return
  reminder.done = !reminder.done
  if (list.save() === 'kept') toast(reminder.done ? '已完成' : '已恢复未完成')
}

function remove(list: KeptList<OwnToDo>, id: string) {
  const reminder = list.now({ id })
  if (!reminder) return
  list.splice(list.indexOf(reminder), 1)
  if (list.save() === 'kept') toast('已删除')
}
