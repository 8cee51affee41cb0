/** Code that is sent in a chat. Few write any, so this loads with the first tap. */
import { field, form } from '../../../kit/form'
import type { Chat } from '../chats'
import { send } from '../delivery'

/** Asks for it in a field that keeps its line breaks. */
export function sendCode(chat: Chat) {
  const code = form({
    text: field.text('粘贴代码内容', { lines: 8, as: 'code', required: true }),
    lang: field.text('语言标记（可留空）', { value: 'js', max: 50 }),
  })
  code.sheet('代码', '发送', ({ lang, text }, box) => {
    send(chat, { code: { lang: lang || 'code', text } })
    box.close()
  })
}
