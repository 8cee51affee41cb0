/** The filer sends what a document says to a chat, where its template allows that. */
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import { EMPTY } from '../../../../api/approval/templates'
import { valueText } from '../../../../api/approval/documents/overviews'
import { button } from '../../../kit/page'
import { chooseChat } from '../../../messaging/chats/window/forwarding'
import { apiPost } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { me } from './document'

/**
 * Offers the filer a button that puts the document's number, state and values into one text and
 * posts it to the chosen chat.
 */
export const sendButton = (doc: ApprovalDocument) =>
  doc.byId === me() && doc.rules.sendChat && button('💬 发送到聊天', () => send(doc))

function send({ no, type, st, vals }: ApprovalDocument) {
  // Compares the stored text, before `valueText` words it for reading, so fields holding `EMPTY`
  // get no line.
  const values = Object.entries(vals).filter(([, text]) => text !== EMPTY)
  const lines = [
    `📄 ${type} ${no}（${st}）`,
    ...values.map(([label, text]) => `${label}：${valueText(label, text)}`),
  ]
  // Cuts from the end, so a long document loses its last values but keeps its heading.
  const content = lines.join('\n').slice(0, 2000)
  return chooseChat('发送到', `${type} ${no}`, (ckey, name) =>
    saved(apiPost('/corp/msg', { ckey, content }), { done: `已发送到「${name}」` }),
  )
}
