/** An approval that its approver puts off goes among their own reminders in the to-do centre. */
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import { menu } from '../../../kit/dialogs'
import { toast } from '../../../kit/page'
import { showTab } from '../../../shell/routing/routing'
import { myName } from '../../../shell/session/user'
import { store } from '../../../shell/storage/only-here'
import { APPROVAL_REMINDERS, fromApproval, newReminder } from '../../../workbench/todos/own-reminders'

/** What is offered, and the words by which the day is reckoned. */
const LIMITS = { 今天: '今天', 明天: '明天', '3天内': '后天', 本周: '本周', 不设时限: '' }

export function decideLater({ no, type, by }: ApprovalDocument) {
  const from = fromApproval(no)
  async function add(when: string) {
    if (APPROVAL_REMINDERS.some((each) => !each.done && each.from === from)) return toast('该审批已在待办中')
    APPROVAL_REMINDERS.unshift(newReminder({ text: `${type} · ${by}（${no}）`, owner: myName(), when, from }))
    store(APPROVAL_REMINDERS, `已加入待办${when && `（${when}）`}`)
    await showTab('todo')
  }
  menu(
    '选择完成时限',
    Object.entries(LIMITS).map(([label, when]) => [label, () => add(when)] as const),
  )
}
