/** A voice message in the chat, and playing it. */
import { html } from 'lit-html'
import { link, toast } from '../../../kit/page'
import { leaving } from '../../../shell/routing/routing'
import { type Chat, chatsChanged } from '../chats'
import type { Message } from '../messages'
import { transcribing, voiceToText } from './transcription'

/**
 * Draws voice messages and plays one at a time. `playing` holds the current message with its
 * sound; the bubble compares its own message with it to choose its look, so each change of it is
 * followed by `chatsChanged`.
 */
let playing: { message: Message; audio: HTMLAudioElement } | undefined

export function voiceBubble(chat: Chat, message: Message) {
  const isPlaying = playing?.message === message
  return html`<button
      class="bubble voice ${isPlaying ? 'playing' : ''}"
      aria-label="播放 ${message.voice} 秒语音"
      @click=${() => playVoice(message)}
    >
      <span>${isPlaying ? '⏸' : '▶'}</span>
      <span class="wave"><i></i><i></i><i></i><i></i><i></i></span>
      <span class="num">${message.voice}"</span>
    </button>
    <small class="transcript">
      ${message.txt || (transcribing.has(message) ? '识别中…' : link('转文字', () => voiceToText(chat, message)))}
    </small>`
}

function playVoice(message: Message) {
  const address = message.file?.objUrl
  if (!address) return
  playing?.audio.pause()
  const audio = new Audio(address)
  // Ends this sound only while it is still the current one. A late event from a sound that another
  // has replaced does nothing, and when both the `error` event and the rejected `play` report a
  // failure, the toast comes once.
  const rest = (fault?: string) => {
    if (playing?.audio !== audio) return
    audio.pause()
    playing = undefined
    chatsChanged()
    if (fault) toast(fault, false)
  }
  playing = { message, audio }
  audio.addEventListener('ended', () => rest())
  audio.addEventListener('error', () => rest('语音无法播放'))
  audio.play().catch(() => rest('语音无法播放'))
  // Leaving the page stops the sound too.
  leaving(() => rest())
  chatsChanged()
}
