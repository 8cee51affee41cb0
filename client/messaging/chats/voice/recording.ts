/** Recording a voice message by holding the chat's text field. */
import { render } from 'lit-html'
import { fmtSize } from '../../../kit/file-kinds'
import { capture, stopTracks } from '../../../kit/media'
import { newRecogniser, transcriptOf } from '../../../kit/speech'
import { html, toast } from '../../../kit/page'
import { leaving } from '../../../shell/routing/routing'
import type { Chat } from '../chats'
import { send } from '../delivery'

const HOLD = 550
/** A finger that is further than this from the window's bottom cancels. */
const CANCEL_ABOVE = 150

interface Recording {
  start: number
  cancels: boolean
  transcript: string
  recorder?: MediaRecorder
  /** Stops everything but the recorder, and removes the overlay. */
  stop(): void
}

let recording: Recording | undefined

/** A press on the field. It stays an ordinary tap, or a drag that marks text, unless it is held still. */
export function holdToSpeak(press: PointerEvent, chat: Chat) {
  if (press.button || recording) return
  const field = press.currentTarget as HTMLTextAreaElement
  const listening = new AbortController()
  const timer = setTimeout(() => {
    field.blur()
    field.readOnly = true
    recording = voiceDown(() => end(false))
  }, HOLD)

  function moved({ clientX, clientY }: PointerEvent) {
    if (recording) recording.cancels = clientY < innerHeight - CANCEL_ABOVE
    else if (Math.hypot(clientX - press.clientX, clientY - press.clientY) > 12) end(false)
  }

  function end(sends: boolean) {
    if (listening.signal.aborted) return
    listening.abort()
    clearTimeout(timer)
    field.readOnly = false
    const ended = recording
    recording = undefined
    if (ended) voiceUp(ended, sends && !ended.cancels ? chat : undefined)
  }

  const options = { capture: true, signal: listening.signal, passive: false }
  addEventListener('pointermove', moved, options)
  addEventListener('pointerup', () => end(true), options)
  addEventListener('pointercancel', () => end(true), options)
  // A phone would offer its own menu, or take the finger's way up for scrolling and end the press.
  addEventListener('contextmenu', (event) => event.preventDefault(), options)
  addEventListener('touchmove', (event) => recording && event.preventDefault(), options)
  leaving(() => end(false))
}

function voiceDown(giveUp: () => void): Recording {
  const overlay = document.createElement('div')
  overlay.className = 'recording'
  overlay.role = 'status'
  document.body.append(overlay)
  const timer = setInterval(draw, 200)
  const stopRecognition = recognise((text) => (self.transcript = text))
  const self: Recording = {
    start: Date.now(),
    cancels: false,
    transcript: '',
    stop() {
      clearInterval(timer)
      stopRecognition()
      overlay.remove()
    },
  }

  function draw() {
    const seconds = Math.floor((Date.now() - self.start) / 1000)
    overlay.classList.toggle('cancels', self.cancels)
    render(
      html`<span>🎤</span>
        <b class="num">${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}</b>
        <p>${self.cancels ? '松开手指，取消发送' : '松开 发送'}</p>
        <p>${self.transcript && `「${self.transcript}」`}</p>
        <small>上滑可取消</small>`,
      overlay,
    )
  }

  async function record() {
    const stream = window.MediaRecorder && (await capture({ audio: true }))
    if (recording !== self) return stopTracks(stream)
    if (!stream) {
      giveUp()
      return toast('无法使用麦克风，请允许本页面录音后再试', false)
    }
    self.recorder = new MediaRecorder(stream)
    self.recorder.start()
  }

  draw()
  // The caller has noted the recording by the time that this runs.
  queueMicrotask(record)
  return self
}

/** Ends the recording, and sends it to the chat if one is given. */
function voiceUp({ start, recorder, transcript, stop }: Recording, chat?: Chat) {
  stop()
  if (!recorder) return
  const seconds = Math.max(1, Math.round((Date.now() - start) / 1000))
  if (chat)
    recorder.addEventListener('dataavailable', ({ data }) => pushVoice(chat, seconds, data, transcript))
  recorder.stop()
  stopTracks(recorder.stream)
}

function pushVoice(chat: Chat, voice: number, audio: Blob, transcript: string) {
  if (!audio.size) return toast('没有录到声音，请按住再说一次', false)
  const type = audio.type.split(';')[0] || 'audio/webm'
  const blob = new Blob([audio], { type })
  const ext = type.split('/')[1]
  const file = { name: `语音.${ext}`, size: fmtSize(blob.size), ext, blob, objUrl: URL.createObjectURL(blob) }
  send(chat, { voice, txt: transcript.trim(), file })
}

/** Lets the device's own speech recognition listen, where it has one. Answers how to stop it. */
function recognise(heard: (text: string) => void) {
  try {
    const recogniser = newRecogniser('zh-CN')
    recogniser.addEventListener('result', (event) => heard(transcriptOf(event)))
    recogniser.start()
    return () => recogniser.stop()
  } catch {
    // The recording goes on without a transcript.
    return () => {}
  }
}
