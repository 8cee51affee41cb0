/** Writing with a friend. Nothing of it is kept on the device. */
import type { DataOf } from '../../../api/contract'
import { html, button, link, empty, failed, loading } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { typed } from '../../kit/drawing'
import { typing } from '../../kit/half-written'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { drawScreen, leaving, newest, screenNow, show } from '../../shell/routing/routing'
import { avatar } from '../avatar'
import { isSendKey } from '../chats/window/send-key'
import '../chats/window/chat.css'

/** So many messages are shown at first, and as many more at each tap. */
const SPAN = 100

export async function vFriendChat(fid: number, name: string) {
  // Taken before anything is awaited, so that it stands for this screen; deliver asks it later
  // whether the user is still here.
  const stillShown = screenNow()
  let talk: DataOf<'GET /friend/msgs'> | undefined
  // What the log shows until the first messages arrive: the loading sign, or a failure that offers
  // load again. Once talk is set, a failed refresh leaves the last messages standing.
  let waiting = loading()
  let most = SPAN
  let draft = ''
  const entry = typing(
    () => ({ draft }),
    (before) => write(before.draft!),
  )
  /** Messages go out one after the other, in the order in which they were written. */
  let sending = Promise.resolve()

  async function load() {
    const reply = await newest('friend', apiGet(`/friend/msgs?fid=${fid}&most=${most}`))
    // The last id before the new reply is taken over. The log scrolls down when this id changes,
    // so a refresh without news, or one that adds older messages at the top, leaves the reader
    // where they are.
    const before = talk?.msgs.at(-1)?.id
    if (reply.ok) talk = reply.data
    else waiting = failed(reply.msg || '加载失败', load)
    const log = $('.chat .log')!
    // It is drawn by then.
    if (talk?.msgs.at(-1)?.id !== before) setTimeout(() => (log.scrollTop = log.scrollHeight))
  }

  function write(text: string) {
    draft = text
    entry.touch()
  }

  function send() {
    const content = draft.trim()
    if (!content) return
    write('')
    // Each delivery hangs on the one before: if A and B are sent quickly, B is posted after A has
    // been answered. A refused message does not break the chain, as deliver handles the refusal
    // itself.
    sending = sending.then(() => deliver(content))
  }

  async function deliver(content: string) {
    const reply = await settled(apiPost('/friend/msg', { fid, content }))
    // The reload is started but not awaited, so the next message in line need not wait for it.
    if (reply.ok) return void (stillShown() && load())
    // The refused text goes in front of what has been typed since: A refused while B stands in the
    // field gives A, a line break, then B. The filter avoids a stray break when the field is
    // empty.
    draft = [content, draft].filter(Boolean).join('\n')
    await say(reply.msg || '发送失败')
  }

  function messages() {
    if (!talk) return waiting
    const { me, msgs } = talk
    if (!msgs.length) return empty('还没有消息，打个招呼吧 👋', undefined, '💬')
    // Raises the span from 100 to 200, 300 and so on, and fetches the whole of it again, not just
    // the older part.
    const older = () => ((most += SPAN), load())
    return [
      // The first message of two friends has the id 1.
      msgs[0]!.id > 1 && html`<p class="day">${link('更早的消息', older)}</p>`,
      msgs.map(
        ({ from_uid, content }) =>
          html`<div class="said ${from_uid === me ? 'own' : ''}">
            ${from_uid !== me && avatar({ name })}
            <div><p class="bubble">${content}</p></div>
          </div>`,
      ),
    ]
  }

  drawScreen(
    () =>
      html`<main class="chat">
        <header>
          <button class="back" @click=${() => show('vFriendList')}>‹ 返回</button>
          <h1>${name}</h1>
        </header>
        <div class="log" role="log" tabindex="0"><div>${messages()}</div></div>
        <footer>
          <textarea
            id="${entry.id}-text"
            rows="1"
            placeholder="发消息…"
            aria-label="发消息"
            enterkeyhint="send"
            .value=${typed(draft)}
            @input=${({ target }: Event) => write((target as HTMLTextAreaElement).value)}
            @keydown=${(event: KeyboardEvent) => isSendKey(event) && (event.preventDefault(), send())}
          ></textarea>
          ${button('发送', send, 'main')}
        </footer>
      </main>`,
  )
  // New messages are asked for every five seconds, but not while the page is hidden.
  const timer = setInterval(() => document.hidden || load(), 5000)
  // Without this the timer would go on asking after the user has left the chat.
  leaving(() => clearInterval(timer))
  await load()
}
