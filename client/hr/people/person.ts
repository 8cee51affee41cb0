/** What an employee's dossier and their card for colleagues share: the head of the page, and the ways to reach them. */
import { html, nothing } from 'lit-html'
import { button, twoLines, type View } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { face } from '../../kit/face'
import { tag } from '../../kit/records'
import type { Employee } from '../../org/people/employees'
import { ifMay } from '../../shell/session/user'
import { isDemoCompany } from '../../shell/storage/lists'
import { myScope } from '../employees-in-sight'
import { numberOf } from './demo-dossier'

const FACE_COLOURS = ['#1d4ed8', '#0f766e', '#6d28d9', '#b45309', '#be185d', '#0369a1', '#4d7c0f']

export function personHead(employee: Employee, mark: View, below?: View) {
  const { no, name, dept, pos, join, avatar } = employee
  return html`<div class="hr-person">
    <span class="hr-face" .style=${`background: ${FACE_COLOURS[numberOf(employee) % 7]}`}
      >${face(avatar, name)}</span
    >
    <div>
      <p>${twoLines(html`<b>${name}</b> ${mark}`, `${no} ｜ 入职 ${join || '—'}`)}</p>
      <p>${tag(dept, 'blue')} ${pos ? tag(pos) : nothing} ${below ? headMark(employee) : nothing}</p>
      ${below}
    </div>
  </div>`
}

export const headMark = ({ isHead }: Employee) => (isHead ? tag('部门主管', 'pur') : nothing)
export const dial = (number: string, text: string) => html`<a class="link" href="tel:${number}">${text}</a>`
/** Nobody writes to themselves. */
export const messageButton = (employee: Employee, look: 'main' | 'small' = 'small') =>
  employee.no === myScope().no
    ? nothing
    : ifMay(
        'chat.edit',
        button('💬 发消息', () => chatWith(employee), look),
      )

async function chatWith({ name, userId }: Employee) {
  if (!userId && !isDemoCompany()) return say(`${name} 还没有开通账号，暂时不能发消息`)
  const { directChat, openChat } = await import('../../messaging/chats/chats')
  return openChat(directChat(name, userId).id)
}
