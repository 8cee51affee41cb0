/** Choosing several messages of a chat, and sending them on to another. */
import { drawAgain } from '../../../kit/following'
import { html, toast } from '../../../kit/page'
import { sheet } from '../../../kit/dialogs'
import { row, rows } from '../../../kit/records'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import { here } from '../../../shell/routing/routing'
import { avatar } from '../../avatar'
import { type Chat, keyWith } from '../chats'
import { fetchChats } from '../receiving'
import type { Message } from '../messages'

/** The chosen messages while the user is choosing. */
export let selection: Set<Message> | undefined

/**
 * The Set constructor takes undefined as nothing, so starting without a first message gives an
 * empty set, which still counts as choosing because it is truthy. The redraw comes after the
 * assignment, so that it finds the new set.
 */
export function beginChoosing(first?: Message) {
  selection = new Set(first && [first])
  navigator.vibrate?.(15)
  drawAgain()
}

export function endChoosing() {
  selection = undefined
  drawAgain()
}

export const toggleChoosing = () => (selection ? endChoosing() : beginChoosing())

/**
 * Set.delete tells whether the message was in the set: if so, it is now out and nothing more
 * happens; if not, it is added. Outside of choosing, both calls are skipped.
 */
export function toggleChosen(message: Message) {
  if (!selection?.delete(message)) selection?.add(message)
}

export async function forwardChosen({ ckey = '' }: Chat, chosen: Message[]) {
  if (!chosen.length) return toast('请先选择消息', false)
  // Messages that have no id yet, or were recalled, drop out. Ascending order keeps the sequence
  // of ids whatever the order of the taps: ids 7, none and 3 become [3, 7].
  const ids = chosen.flatMap(({ id, recalled }) => (id && !recalled ? [id] : [])).sort((a, b) => a - b)
  if (!ids.length) return toast('没有可转发的内容', false)
  return chooseChat('转发到', `共 ${ids.length} 条消息`, (to, name) => forwardTo(ckey, ids, to, name), ckey)
}

/** Offers the user's chats and colleagues, but for the chat that they come from. */
export async function chooseChat(
  title: string,
  about: string,
  send: (ckey: string, name: string) => unknown,
  from = '',
) {
  const reply = await here(apiGet('/corp/chats'))
  if (!reply.data) return toast(reply.msg || '加载会话失败', false)
  const { me, chats, members = [] } = reply.data
  const colleagues = members
    .filter(({ id }) => id !== me)
    .map(({ id, name }) => ({ ckey: keyWith(id), name }))
  // One entry stands for each key. Where a colleague's key equals that of a chat, the entry keeps
  // the chat's place in the list but takes the colleague's name, because the later value wins.
  const targets = new Map([...chats, ...colleagues].map((each) => [each.ckey, each.name]))
  targets.delete(from)
  if (!targets.size) return toast('没有其他会话可转发', false)
  sheet(title, (box) => [
    html`<p class="note">${about}</p>`,
    rows([...targets], ([to, name]) =>
      row({
        icon: avatar({ name }),
        title: name,
        open: () => (box.close(), send(to, name)),
      }),
    ),
  ])
}

async function forwardTo(ckey: string, ids: number[], to: string, name: string) {
  const refusals = []
  // Each request is awaited before the next begins, so the messages go out in the order of their
  // ids. A refusal is noted and the rest still go: 5 ids with 2 refusals give 3 sent.
  for (const id of ids) {
    const reply = await settled(apiPost('/corp/forward', { ckey, id, to }))
    if (!reply.ok) refusals.push(reply.msg)
  }
  const sent = ids.length - refusals.length
  // When nothing went out, the choice stays for another try.
  if (!sent) return toast(refusals[0] || '转发失败', false)
  toast(`✅ 已转发 ${sent} 条到「${name}」`)
  endChoosing()
  await fetchChats()
}
