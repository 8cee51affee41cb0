/** The demonstration's call from a chat. The callee's phone rings on this same device, so the user acts both ends. */
import { layer } from '../../kit/dialogs'
import { face } from '../../kit/face'
import { render } from '../../kit/render'
import { html, toast } from '../../kit/page'
import { type Chat, CHATS } from '../../messaging/chats/chats'
import { workingEmployees } from '../../org/people/employees'
import { leaving, screenNow, show } from '../../shell/routing/routing'
import { BRAND, state } from '../../shell/session/user'
import { logCall, type Mode } from '../history/logs'
import { noteInChat } from '../on-device/chat-note'
import { clockText } from '../../../api/times'
import { namedRound, roundButton, pillButton } from '../on-device/call-controls'
import { currentCall, SimulatedCall } from './call'
import { addMember, showCall } from './call-screen'
import { Timers } from '../../kit/timers'

/**
 * Plays a call from a chat with both ends on one device. `vCall` resumes the running call or dials
 * a new one, which rings after 1.6 seconds and is then answered, declined or left to time out.
 * Whichever way it ends, `stop` answers true a single time, so the log and the chat's note are
 * written once. A minimised call lives on in a floating window, and `float` being set is what
 * spares it when its screen is left. The ring's timers and sound output belong to the module, not
 * to a call, which suits one call at a time.
 */
const KINDS = { video: ['📹', '视频'], voice: ['📞', '语音'] } as const

/** Places the call, or returns to it when it runs in the floating window. */
export function vCall(chatId: string, mode: Mode) {
  // Chat and mode must both match. Asking for video while a voice call with the same chat runs
  // makes a new call, and its `begin` has the old one leave.
  const running =
    currentCall instanceof ChatCall &&
    currentCall.chatId === chatId &&
    currentCall.mode === mode &&
    currentCall
  const chat = chatOf(chatId)
  // A running call is resumed even if its chat is no longer listed; only a new one needs the chat.
  const call = running || (chat && new ChatCall(chat, mode))
  if (!call) return show('vChatList')
  // The window goes before `leaving` is set up, since a `float` left over would keep the call
  // alive when this screen is left.
  if (running) call.removeFloat()
  else call.dial()
  leaving(() => call.float || call.leave())
  return showCall(call, () => ({
    title: call.name + (call.group ? ' · 多人通话' : ''),
    tools: html`<div class="party-tools">
      ${pillButton('最小化', () => call.minimize())}
      ${pillButton('模拟对方挂断', () => call.endBy('对方已挂断'))}
    </div>`,
    invite: () => addMember(call),
  }))
}

const chatOf = (chatId: string) => CHATS.find(({ id }) => id === chatId)

class ChatCall extends SimulatedCall {
  readonly chatId: string
  readonly name: string
  readonly group: boolean
  /** The floating window, while the call is minimised. */
  float: HTMLElement | undefined
  /**
   * `mode` is set by the parent's constructor, which has finished when these fields are filled.
   */
  private icon = KINDS[this.mode][0]
  private kind = `${KINDS[this.mode][1]}通话`

  constructor({ id, name, type }: Chat, mode: Mode) {
    super(mode)
    this.chatId = id
    this.name = name
    this.group = type !== '单聊'
  }

  others() {
    // A chat between two has its own name at the far end. A group takes the first three working
    // employees, or four for the chat "all".
    if (!this.group) return [this.name]
    return workingEmployees()
      .slice(0, this.chatId === 'all' ? 4 : 3)
      .map(({ name }) => name)
  }

  dial() {
    // Not awaited: the user may take long to allow the camera, and the ringing should not wait for
    // that. The old call's leaving and the change of `currentCall` still happen at once.
    void this.begin()
    this.status = '正在呼叫…'
    this.timers.after(1600, () => this.ring())
  }

  private ring() {
    // The callee's phone names the group, or else the user who calls.
    const caller = this.group ? this.name : state.user || BRAND
    // Gives up after 30 seconds. The function it returns cancels that, and `answer` calls it first
    // so that an answered call is not ended as missed.
    const stopWaiting = this.timers.after(30_000, () => this.endBy('无人接听'))
    const answer = () => {
      stopWaiting()
      this.sheet?.close()
      answerTone()
      this.answered = true
      this.startClock()
      this.setStatus(`${this.kind}中`)
      toast('对方已接听')
    }
    const view = () =>
      html`<div class="callee night always-dark">
        <p>来电 · ${this.kind}</p>
        <i class="initial">${face('', caller)}</i>
        <h2>${caller}</h2>
        <p>${caller === this.name ? '邀请你加入通话…' : `${this.name} 的来电`}</p>
        <footer class="rounds">
          ${namedRound('📵', '拒绝', () => this.endBy('对方已拒绝'), { look: 'end' })}
          ${namedRound(this.icon, '接听', answer, { look: 'answer' })}
        </footer>
      </div>`
    // `closed` ties the ring to this layer, so answering, declining and hanging up silence it
    // alike by closing the sheet.
    this.over(() => layer(view, { as: 'full', firm: true, closed: stopRing }))
    startRing()
  }

  /** The far end has declined, hung up, or never answered. The reason stands on the screen for a moment. */
  endBy(reason: string) {
    // Goes no further for a call that has ended, so a late timer or second tap records nothing
    // twice.
    if (!this.stop()) return
    this.setStatus(reason)
    logCall(this, !this.answered)
    const chat = chatOf(this.chatId)
    // Only a call that was never answered counts as unread.
    if (chat && !this.answered) chat.unread++
    if (chat) void noteInChat(chat, `${this.icon} ${this.kind} · ${reason}`, `📵 ${reason}（${this.kind}）`)
    const stillShown = screenNow()
    // Started after `stop` has cleared the call's timers, or it would be cleared with them. The
    // chat opens only if the user is still on the screen noted above; the toast comes either way.
    this.timers.after(1100, () => {
      if (stillShown()) void this.toChat()
      toast(reason)
    })
  }

  leave() {
    // `hangup` leads to another screen, whose `leaving` handler calls this again; the second time
    // ends here.
    if (!this.stop()) return
    logCall(this)
    const [label, time] = [`${this.icon} ${this.kind}`, clockText(this.dur)]
    const chat = chatOf(this.chatId)
    if (chat) void noteInChat(chat, `${label} · ${time}`, `我：${label} ${time}`)
    toast(`通话结束 · 时长 ${time}`)
  }

  hangup() {
    this.leave()
    return this.toChat()
  }

  override stop() {
    this.removeFloat()
    // Asked before the parent marks the call as ended. The sound is shared, so stopping an old
    // call again must not cut off the ring of a newer one.
    if (!this.ended) silence()
    return super.stop()
  }

  /** The call goes on in a small window, over whatever screens the user opens. */
  minimize() {
    // Set before `toChat` leaves the screen, because the `leaving` handler hangs up a call without
    // a `float`.
    this.float = document.body.appendChild(document.createElement('aside'))
    this.draw()
    toast('通话已最小化，点悬浮窗恢复')
    return this.toChat()
  }

  removeFloat() {
    this.float?.remove()
    this.float = undefined
  }

  override draw() {
    super.draw()
    // The window hangs on the body, outside the routed screen, so it needs a rendering of its own.
    // Its button passes the same chat and mode, by which `vCall` finds this call again.
    if (!this.float) return
    render(
      html`<div class="call-float night always-dark">
        <button title="恢复通话" @click=${() => show('vCall', this.chatId, this.mode)}>
          <i class="initial">${face('', this.name)}</i>
          <b class="one-line">${this.name}</b><span class="num one-line">${clockText(this.dur)}</span>
        </button>
        ${roundButton('📵', '挂断', () => this.hangup(), { look: 'end' })}
      </div>`,
      this.float,
    )
  }

  private toChat() {
    if (!chatOf(this.chatId)) return show('vChatList')
    return show('renderChat', this.chatId)
  }
}

/** How the simulated callee's phone rings. A device without sound or vibration goes on without. */
const timers = new Timers()
/**
 * Made at the first beep and kept until `silence`.
 */
let sound: AudioContext | undefined

function startRing() {
  // The second tone starts at 0.46 s, just after the first has ended at 0.44 s. The pair repeats
  // every 1.9 s.
  const cycle = () => (beep(880, 0, RING), beep(1175, 0.46, RING))
  const shake = () => navigator.vibrate?.([420, 220, 420])
  cycle()
  shake()
  timers.every(1900, cycle)
  timers.every(2000, shake)
}

function stopRing() {
  timers.stop()
  // Zero cancels a vibration pattern that is still running.
  navigator.vibrate?.(0)
}

function answerTone() {
  beep(1046, 0, { gain: 0.13, rise: 0.02, fall: 0.28, end: 0.3 })
}

/** Stops the ring and gives the sound output back. */
function silence() {
  stopRing()
  sound?.close().catch(() => {})
  // A closed context cannot sound again, so the next beep has to make a new one.
  sound = undefined
}

/** How loud a beep gets, and after how many seconds it is loudest, has faded, and ends. */
const RING = { gain: 0.16, rise: 0.03, fall: 0.4, end: 0.44 }

function beep(hertz: number, delay: number, { gain, rise, fall, end }: typeof RING) {
  try {
    sound ??= new AudioContext()
    // Browsers may hold a context suspended until the user has acted; a refusal to resume is
    // ignored.
    sound.resume().catch(() => {})
    const at = sound.currentTime + delay
    const tone = new OscillatorNode(sound, { frequency: hertz })
    const volume = new GainNode(sound)
    // An exponential ramp cannot reach zero, hence 0.0001 at both ends. The ring's second tone,
    // delayed by 0.46 s, is loudest at 0.49 s, has faded at 0.86 s and stops at 0.90 s.
    volume.gain
      .setValueAtTime(0.0001, at)
      .exponentialRampToValueAtTime(gain, at + rise)
      .exponentialRampToValueAtTime(0.0001, at + fall)
    tone.connect(volume).connect(sound.destination)
    tone.start(at)
    tone.stop(at + end)
  } catch {
    // The ring screen works in silence too.
  }
}
