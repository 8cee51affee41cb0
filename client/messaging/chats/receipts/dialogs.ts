/** The receipt of a message, and the choice of a way to remind. */
import type { Reader } from '../../../../api/messaging/chat-tools'
import { smsTest } from '../../../enterprise/operator/sms-test'
import { html, actions, button, facts } from '../../../kit/page'
import { menu, say, sheet } from '../../../kit/dialogs'
import { logAudit } from '../../../shell/session/audit'
import { myName, may } from '../../../shell/session/user'
import { apiPost, settled } from '../../../shell/requests/rest'
import { here } from '../../../shell/routing/routing'
import type { Chat } from '../chats'
import type { Message } from '../messages'
import { type Reaching, textEach, callEach } from './phone'
import { isCarried, readersOf, remind } from './readers'

/**
 * Shows who has read a message and, where some have not, leads on to a menu of ways to remind
 * them. The main button closes the sheet and passes the unread count to the menu, whose first
 * three entries each hand their way to `remindBy`. That calls `remind` first whichever way was
 * chosen, because its answer names the people whom the phone helpers then text or ring one by one.
 */
export async function showRead(chat: Chat, message: Message) {
  const readers = await here(readersOf(chat, message))
  if (!readers) return
  const { read, unread } = readers
  const names = (people: Reader[]) => people.map(({ name }) => name).join('、') || '暂无'
  sheet(html`${chat.name} · 消息已读情况`, (box) => [
    facts(
      ['已读', `${read.length} 人`],
      ['未读', `${unread.length} 人`],
      ['已读成员', names(read)],
      ['未读成员', names(unread)],
    ),
    actions(
      unread.length && may('chat.edit')
        ? button(
            `🔔 提醒未读 ${unread.length} 人`,
            () => (box.close(), remindType(chat, message, unread.length)),
            'main',
          )
        : button('关闭', box.close),
    ),
  ])
}

function remindType(chat: Chat, message: Message, unread: number) {
  menu(
    html`<b>📣 选择提醒方式</b><br />${unread} 位成员未读${message.t && `「${message.t.slice(0, 100)}」`}`,
    [
      ['📱 应用内提醒', () => remindBy(chat, message, 'app')],
      ['💬 短信提醒', () => remindBy(chat, message, 'sms')],
      ['📞 电话提醒', () => remindBy(chat, message, 'tel')],
      ['📲 发送测试短信（输入手机号验证）', smsTest],
    ],
  )
}

async function remindBy(chat: Chat, message: Message, way: 'app' | 'sms' | 'tel') {
  // `remind` gives nothing when no notice was sent and has already told the user why, so this ends
  // without a second message.
  const { people } = (await remind(chat, message, way)) ?? {}
  if (!people) return
  if (way === 'app') return say(`已通过应用内提醒 ${people.length} 位成员\n${chat.name}`)
  // A message without an id is not carried by the back end, so no request goes out: each person
  // counts as `noPhone` and the result is 0 reached.
  const reach: Reaching = async ({ id: uid }) =>
    isCarried(message)
      ? settled(apiPost('/corp/remind/phone', { ckey: chat.ckey!, id: message.id!, uid, way }))
      : { ok: true, data: 'noPhone' }
  const body = bodyOf(message)
  const reached = await (way === 'sms'
    ? textEach(people, `【${chat.name}】${myName()}发来消息：${body}，请及时查看。`, reach)
    : callEach(people, `您好，${chat.name} 有未读消息：${body}。请及时查看。`, reach))
  // A group message by SMS is logged as 群消息短信催读, and only if somebody was reached.
  const action = `${chat.type === '单聊' ? '单聊' : '群消息'}${way === 'sms' ? '短信' : '电话'}催读`
  if (reached) logAudit(action, `${chat.name} 提醒${reached}人`)
}

/**
 * The order matters: a voice message has its sound in `file` too, so `voice` has to be tested
 * before `file`.
 */
function bodyOf({ t, voice, txt, file }: Message) {
  if (t) return t
  if (voice) return txt ? `语音消息：${txt}` : '语音消息'
  return file ? `文件：${file.name}` : '新消息'
}
