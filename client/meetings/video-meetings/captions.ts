/** Live captions. Each line joins the meeting's chat, and so its minutes. */
import { type Heard, newRecogniser } from '../../kit/speech'
import { Timers } from '../../kit/timers'
import { html, toast } from '../../kit/page'
import { device } from '../../shell/storage/device'
import { showsDemo } from '../../shell/storage/lists'
import { touchSession } from '../../shell/ways-in/lockout'
import { spokenDay } from '../on-device/simulation'
import type { Said } from './minutes'

/** What the demonstration's members say where the device recognises no speech: whose turn it is, and the words. */
const POOL = [
  [0, `这批春联大单 ${spokenDay(2)}号 之前必须出货`],
  [1, '夜班加开两台机，人手明天调过来'],
  [2, '金卡纸库存还剩多少？我去查一下'],
  [1, '设备点检完成 96%，还有 2 项没闭环'],
  [2, '库存清单我明天上午发群里'],
  [0, '好，就这么定了，各环节都按这个时间走'],
  [1, `礼盒包装单交期是 ${spokenDay(10)}号，尽早排产`],
  [2, '印刷车间的领纸我来负责跟进'],
  [0, '本周产量 86 万印，比上周高了 8%'],
  [1, '还需要一台机，明天到位'],
] as const

interface Meeting {
  muted: boolean
  speaker(turn: number): string
  say(line: Said): void
  draw(): void
}

export class Captions {
  on = false
  /** The last 300 lines since the captions were switched on. */
  private lines: Said[] = []
  /** Words that the recogniser isn't sure of yet. */
  private interim = ''
  private stopListening = () => {}
  private timers = new Timers()

  constructor(private meeting: Meeting) {}

  toggle() {
    if (this.on) {
      this.stop()
      return toast(`语音识别已关闭 · 共记录 ${this.lines.length} 条发言`)
    }
    this.on = true
    this.lines = []
    if (this.listen()) toast('语音识别已开启（系统识别）')
    else if (this.goOnWithout('本机不支持语音识别，可在会议内聊天里记录发言')) toast('语音识别已开启')
  }

  stop() {
    this.on = false
    this.stopListening()
    this.timers.stop()
    this.meeting.draw()
  }

  bar() {
    if (!this.on) return false
    const { interim, lines } = this
    const state = lines.length ? `语音识别中 · 已记录 ${lines.length} 条` : '语音识别已开启，正在实时转文字…'
    const shown = interim ? [{ n: '我', m: interim }] : lines.slice(-2)
    return html`<div id="asrBar">
      <small><i></i>${interim ? '识别中…' : state}</small>
      ${shown.map(({ n, m }) => html`<p><b>${n}</b>：${m}</p>`)}
    </div>`
  }

  /** False when the device has no recogniser, or it doesn't start. */
  private listen() {
    const listening = new AbortController()
    try {
      const recogniser = newRecogniser(device.get('ly_asr_lang') ?? 'zh-CN')
      const on = (type: string, act: (event: Heard) => unknown) =>
        recogniser.addEventListener(type, act, { signal: listening.signal })
      on('result', ({ results }) => this.hear(results[results.length - 1]))
      on('error', ({ error }) => {
        // A pause in a real meeting is no failure: the recogniser ends, and is started again.
        if (error !== 'no-speech' || showsDemo()) this.goOnWithout('语音识别不可用，请检查麦克风权限和网络')
      })
      on('end', () => attempt(() => recogniser.start()))
      this.stopListening = () => {
        this.interim = ''
        listening.abort()
        attempt(() => recogniser.abort())
      }
      recogniser.start()
      return true
    } catch {
      return false
    }
  }

  private hear(result: SpeechRecognitionResult | undefined) {
    const text = result?.[0]?.transcript.trim()
    if (!text || this.meeting.muted) return
    // Nobody touches a device that takes the minutes, and its session must not end for idleness.
    touchSession()
    this.interim = result!.isFinal ? '' : text
    // Some recognisers repeat a finished sentence.
    const isNew = !this.lines.slice(-6).some(({ n, m }) => n === '我' && m === text)
    if (result!.isFinal && isNew) this.record('我', text)
    else this.meeting.draw()
  }

  /** Without a recogniser the demonstration plays its lines. In a real company the captions end, and say why. */
  private goOnWithout(why: string) {
    this.stopListening()
    if (!showsDemo()) {
      this.stop()
      toast(why, false)
      return false
    }
    let at = 0
    const tick = () => {
      const [turn, text] = POOL[at++ % POOL.length]!
      this.record(this.meeting.speaker(turn), text)
    }
    this.timers.after(1200, tick)
    this.timers.every(6500, tick)
    return true
  }

  private record(n: string, m: string) {
    const line: Said = { n, m, asr: true }
    this.lines = [...this.lines.slice(-299), line]
    this.meeting.say(line)
  }
}

/** A recogniser throws when it is started or stopped in the wrong moment, which changes nothing. */
function attempt(act: () => void) {
  try {
    act()
  } catch {
    // It runs already, or no longer.
  }
}
