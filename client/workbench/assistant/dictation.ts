/** Dictation into the text field: by the browser's recogniser, or else as a recording that the back end writes down. */
import { toBase64 } from '../../kit/base64'
import { capture, stopTracks } from '../../kit/media'
import { newRecogniser, transcriptOf } from '../../kit/speech'
import { blobToWav } from '../../messaging/chats/voice/wav'
import { apiPost, settled } from '../../shell/requests/rest'
import { device } from '../../shell/storage/device'

/**
 * Lets a user hold the text field to speak and puts what was heard into it, without sending it. A
 * press starts a timer, and when that runs out the browser's recogniser is tried; if it throws, a
 * recording is made, converted to WAV and posted for transcription. Either path installs its own
 * `stopListening`, which `release` calls, so letting go works alike for both. The owner supplies
 * the field and a redraw function, and reads `listening` and `tip` to draw the state.
 */
export const LANGUAGES = {
  'zh-CN': '普通话',
  yue: '粤语',
  sc: '四川话',
  wuu: '上海话',
  nan: '闽南语',
  hakka: '客家话',
}

export const speechLanguage = () => device.get('ly_asr_lang') ?? 'zh-CN'

const NO_MICROPHONE = '❌ 没有麦克风权限，请在系统设置中允许'
/**
 * Codes that aren't listed are shown to the user as they come.
 */
const FAULTS: Record<string, string> = {
  'not-allowed': NO_MICROPHONE,
  'service-not-allowed': NO_MICROPHONE,
  'no-speech': '没听到声音，再说一次',
}

export class Dictation {
  listening = false
  tip = ''
  private stopListening = () => {}
  private pressTimer = 0
  private tipTimer = 0
  /**
   * Checked once a recording has been converted, before anything is posted.
   */
  private isClosed = false

  constructor(
    private field: () => HTMLInputElement,
    private draw: () => void,
  ) {}

  /**
   * Clears an earlier timer first, so repeated presses can't start two sessions. Letting go within
   * 550 ms leaves an ordinary tap.
   */
  press = () => {
    this.dropPress()
    if (!this.listening) this.pressTimer = window.setTimeout(() => this.start(), 550)
  }

  /** The finger scrolls or selects, or the mouse has left the field. */
  dropPress = () => clearTimeout(this.pressTimer)

  release = () => {
    this.dropPress()
    if (this.listening) this.stopListening()
  }

  /** The panel has gone: the microphone is let go, and a recording is sent nowhere. */
  close() {
    this.isClosed = true
    this.release()
  }

  private start() {
    this.listening = true
    this.show('🎙 正在听…松开结束（可编辑后再发送）', { stays: true })
    try {
      // Covers a browser without a recogniser as well as one that refuses to start, as both
      // surface as an exception here.
      this.recognise()
    } catch {
      void this.record()
    }
  }

  private recognise() {
    const recogniser = newRecogniser(speechLanguage())
    // Kept from before the first result, because each result rewrites the field from it. With 订单
    // typed, a later result replaces the earlier one after 订单 instead of piling up.
    const typed = this.field().value
    let fault = ''
    recogniser.addEventListener('result', (heard) => this.write(typed, transcriptOf(heard)))
    recogniser.addEventListener('error', ({ error }) => {
      // Letting go calls `abort`, so that code is the normal way to finish and no fault.
      if (error !== 'aborted') fault = FAULTS[error] ?? `识别出错：${error}`
    })
    recogniser.addEventListener('end', () =>
      this.end(fault || (this.field().value ? '✅ 识别完成，确认无误后点 ➤ 发送' : '')),
    )
    this.stopListening = () => {
      recogniser.stop()
      recogniser.abort()
    }
    recogniser.start()
  }

  private async record() {
    if (!navigator.mediaDevices || !window.MediaRecorder) return this.end('当前环境不支持语音，直接打字即可')
    // The user may let go while the browser still asks for the microphone.
    let isReleased = false
    // Until a recorder exists, letting go can only be noted; the flag is read once the microphone
    // has been granted.
    this.stopListening = () => (isReleased = true)
    const stream = await capture({ audio: true })
    if (!stream) return this.end('❌ 没拿到麦克风权限')
    const chunks: Blob[] = []
    if (!isReleased) {
      const recorder = new MediaRecorder(stream)
      recorder.addEventListener('dataavailable', ({ data }) => chunks.push(data))
      this.stopListening = () => recorder.stop()
      recorder.start()
      // The recorder delivers its last data before it fires `stop`, so the chunks are complete
      // after this wait.
      await new Promise((go) => recorder.addEventListener('stop', go))
    }
    // Reached also when the user let go early, so the microphone doesn't stay on.
    stopTracks(stream)
    const wav = await blobToWav(new Blob(chunks)).catch(() => undefined)
    if (!wav || this.isClosed) return this.end('没录到声音')
    // Cleared before the upload, so a new press is accepted while the back end is still working.
    this.listening = false
    await this.transcribe(wav)
  }

  private async transcribe(wav: Blob) {
    this.show('⏳ 正在识别…', { stays: true })
    const audio = toBase64(new Uint8Array(await wav.arrayBuffer()))
    const reply = await settled(apiPost('/asr', { audio }))
    if (!reply.ok && reply.offline) return this.show('❌ 网络错误', { stays: true })
    // Catches a refusal and also a successful reply with no text in it.
    if (!reply.text) return this.show(`❌ 识别失败：${reply.msg || '服务未就绪'}`, { stays: true })
    // Reads the field afresh, so words typed during the wait are kept in front of the transcript.
    this.write(this.field().value, reply.text)
    this.show('✅ 识别完成，可修改后发送')
  }

  private write(typed: string, heard: string) {
    this.field().value = typed ? `${typed} ${heard}` : heard
  }

  private end(tip: string) {
    this.listening = false
    this.show(tip)
  }

  private show(tip: string, { stays = false } = {}) {
    this.tip = tip
    this.draw()
    // Without this, the timer of an earlier tip would wipe the new one too soon.
    clearTimeout(this.tipTimer)
    if (tip && !stays) this.tipTimer = window.setTimeout(() => this.show(''), 2600)
  }
}
