/** Having the back end write down what a voice message says. The text stays on this device. */
import { drawAgain } from '../../../kit/following'
import { toBase64 } from '../../../kit/base64'
import { say } from '../../../kit/dialogs'
import { apiPost, settled } from '../../../shell/requests/rest'
import type { Chat } from '../chats'
import { saveMessages, type Message } from '../messages'
import { blobToWav } from './wav'

/**
 * Messages whose recognition is under way. The bubble shows 识别中… in place of the link for them,
 * and a weak set keeps no message alive.
 */
export const transcribing = new WeakSet<Message>()

export async function voiceToText(chat: Chat, message: Message) {
  if (transcribing.has(message)) return
  const { blob, objUrl } = message.file ?? {}
  if (!blob && !objUrl) return say('这条语音没有音频数据（演示消息或未录音）')
  transcribing.add(message)
  // `recognised` turns a failure into a `msg` instead of throwing, so the mark set above is taken
  // off again either way.
  const { text, msg } = await recognised(blob ?? objUrl!)
  transcribing.delete(message)
  // The message may have been recalled while the answer was on its way; its text is then neither
  // kept nor stored.
  if (text && !message.recalled) {
    message.txt = text
    void saveMessages(chat.id, message)
  }
  drawAgain()
  if (!text) await say(`识别失败：${msg || '请重试'}`)
}

async function recognised(source: Blob | string): Promise<{ text?: string; msg?: string }> {
  try {
    const wav = await blobToWav(typeof source === 'string' ? await (await fetch(source)).blob() : source)
    return await settled(apiPost('/asr', { audio: toBase64(new Uint8Array(await wav.arrayBuffer())) }))
  } catch {
    return { msg: '语音无法读取' }
  }
}
