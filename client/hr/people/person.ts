/** What an employee's dossier and their card for colleagues share: the head of the page, and the ways to reach them. */
import { html, button, type View } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { face } from '../../kit/face'
import { tag, tags, row } from '../../kit/records'
import type { Employee } from '../../org/people/employees'
import { may } from '../../shell/session/user'
import { isDemoCompany } from '../../shell/storage/lists'
import { myScope } from '../employees-in-sight'

/**
 * The caller decides what the mark is and whether anything stands below. Without below, the tag
 * for a head of department is left out of the text as well.
 */
export function personHead(employee: Employee, mark: View, below?: View) {
  const { no, name, dept, pos, join, avatar } = employee
  return row({
    icon: face(avatar, name),
    title: name,
    mark,
    text: [
      `${no} ｜ 入职 ${join || '—'}`,
      tags(tag(dept, 'blue'), pos && tag(pos), below && headMark(employee)),
      below,
    ],
  })
}

/**
 * Gives a falsy value for anyone who isn't a head, so it can stand in a list of tags without a
 * condition of its own.
 */
export const headMark = ({ isHead }: Employee) => isHead && tag('部门主管', 'pur')
export const dial = (number: string, text: string) => html`<a class="link" href="tel:${number}">${text}</a>`
/** Nobody writes to themselves. */
export const messageButton = (employee: Employee, look: 'main' | 'small' = 'small') =>
  employee.no !== myScope().no && may('chat.edit') && button('💬 发消息', () => chatWith(employee), look)

/**
 * Without an account there is nobody to receive a message, so it stops with a notice; in the demo
 * company the chat opens all the same. The chat module is loaded only when the button is pressed.
 */
async function chatWith({ name, userId }: Employee) {
  if (!userId && !isDemoCompany()) return say(`${name} 还没有开通账号，暂时不能发消息`)
  const { directChat, openChat } = await import('../../messaging/chats/chats')
  return openChat(directChat(name, userId).id)
}
