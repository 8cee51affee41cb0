/** The words that the company screens, and the request to let a message with one of them pass. */
import { hitsIn } from '../../../../api/messaging/screening'
import { ask, say } from '../../../kit/dialogs'
import { pause } from '../../../kit/pause'
import { inTime } from '../../../shell/requests/connections'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import type { Chat } from '../chats'
import { wayOf } from '../delivery'

let listedWords: string[] = []
let askedAt = -Infinity
let asking: Promise<void> | undefined

/** Asked for at most once a minute. Without an answer, the last list serves. */
export async function loadListedWords(): Promise<string[]> {
  if (performance.now() - askedAt >= 60_000) {
    asking ??= askWords().finally(() => (asking = undefined))
    // A slow network doesn't hold a message up: the back end screens it too.
    await Promise.race([asking, pause(300)])
  }
  return listedWords
}

async function askWords() {
  const at = performance.now()
  const reply = await inTime((signal) => apiGet('/sens/words', signal))
  if (!reply.ok || !reply.data.words) return
  listedWords = reply.data.words.map(({ word }) => word)
  askedAt = at
}

/** The listed words that the text holds, at most eight. */
export async function listedWordsIn(text: string) {
  return hitsIn(text, await loadListedWords())
}

/** Whether the request to let the message pass has been made. */
export async function askForRelease(chat: Chat, text: string, hits: string[]) {
  const found = hits.join('、')
  const wants = await ask(
    `⚠️ 内容含敏感词：${found}\n\n该消息不能直接发送。\n如需发送，需申请管理员放行，全程留痕。\n\n是否提交强制发送申请？`,
    '提交申请',
  )
  if (!wants) return false
  // Finds the key of a chat in which nothing has been written yet.
  wayOf(chat)
  const reply = await settled(
    apiPost('/msg/force/request', { content: text, kind: 'chat', toId: 0, ckey: chat.ckey ?? '' }),
  )
  await say(
    reply.ok
      ? `✅ 已提交放行申请\n命中词：${found}\n申请编号：${reply.data.auditId}\n\n管理员批准后将自动发送。`
      : reply.msg || '提交失败',
  )
  return reply.ok
}
