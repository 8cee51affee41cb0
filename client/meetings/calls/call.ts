/** A voice or video call with one colleague. Its panel lies over whatever screen is open. */
import { html, nothing } from 'lit-html'
import type { CallMode, CallNews, CallSignal } from '../../../api/meetings/calls'
import { type Layer, layer, say } from '../../kit/dialogs'
import { capture, stopTracks, video } from '../../kit/media'
import { Timers } from '../../kit/timers'
import { toast } from '../../kit/page'
import { endings } from '../../shell/routing/endings'
import { touchSession } from '../../shell/ways-in/lockout'
import { clockText } from '../../../api/times'
import { control, trackSwitch } from './controls'
import { iceServers, Peer } from './peers'
import { hearers, isReady, send, connect } from './socket'

export { connect }

interface Call {
  callId: string
  /** The other party's user id. */
  peer: number
  peerName: string
  mode: CallMode
  stage: 'calling' | 'ringing' | 'talking'
  stream?: MediaStream
  link?: Peer
  /** The other side's offer and candidates, while this side still waits for its capture. */
  early: Parameters<Peer['take']>[0][]
  /** Seconds since the call was connected; missing until then. */
  sec?: number
}

let call: Call | undefined
let panel: Layer | undefined
const timers = new Timers()
/** The camera that was chosen last is the next call's too. */
let facing: 'user' | 'environment' = 'user'

export async function callUser(peer: number, name: string, mode: CallMode) {
  if (!isReady()) {
    connect()
    return say('正在连接通话服务，请稍候重试')
  }
  if (call) return say('当前已有通话')
  begin({
    callId: `c${Date.now()}_${peer}_${peer}`, // both times the callee
    peer,
    peerName: name || '同事',
    mode,
    stage: 'calling',
    early: [],
  })
  sendSignal({ t: 'call', mode })
}

function begin(next: Call) {
  call = next
  endings.add(hangUp)
  panel = layer(() => panelOf(next), { id: 'vcPanel', as: 'full', firm: true })
}

function sendSignal(signal: CallSignal) {
  if (call) send({ ...signal, to: call.peer, callId: call.callId })
}

const ENDED = { reject: '对方已拒绝', busy: '对方正在通话中', offline: '对方不在线', hangup: '对方已挂断' }

hearers.call = (news) => {
  if (news.t === 'call') return ring(news)
  if (call && !belongsTo(call, news)) return
  switch (news.t) {
    case 'accept':
      return call?.stage === 'calling' && talk(call, true)
    case 'sdp':
    case 'ice':
      return call?.link ? call.link.take(news) : call?.early.push(news)
    case 'taken':
      return finish()
    default:
      return news.t in ENDED && finish(ENDED[news.t])
  }
}

/** A third colleague's message must not end the call, nor reach its connection. */
function belongsTo({ callId, peer }: Call, news: Partial<CallNews>) {
  return (news.callId ?? callId) === callId && (news.from ?? peer) === peer
}

function ring({ from, fromName, callId, mode }: CallNews & { mode: CallMode }) {
  if (call) return send({ t: 'busy', to: from, callId })
  begin({
    callId,
    peer: from,
    peerName: fromName || '同事',
    mode: mode === 'video' ? 'video' : 'audio',
    stage: 'ringing',
    early: [],
  })
  // A browser lets a page vibrate only after the user has touched it.
  if (navigator.userActivation?.hasBeenActive ?? true) navigator.vibrate?.([300, 200, 300, 200, 300])
}

function accept(own: Call) {
  if (own.stage !== 'ringing') return
  sendSignal({ t: 'accept', mode: own.mode })
  void talk(own, false)
}

function reject() {
  sendSignal({ t: 'reject' })
  finish()
}

function hangUp(reason?: string) {
  sendSignal({ t: 'hangup' })
  finish(reason)
}

const camera = (facingMode: string) => ({
  facingMode,
  width: { ideal: 1280 },
  height: { ideal: 720 },
  frameRate: { ideal: 24 },
})

async function talk(own: Call, isCaller: boolean) {
  const isVideo = own.mode === 'video'
  own.stage = 'talking'
  hearers.talk?.(true)
  panel?.redraw()
  const asked = iceServers()
  const stream = await capture({ audio: true, video: isVideo && camera(facing) })
  // The call may have ended while the user was asked for the permission.
  if (call !== own) return stopTracks(stream)
  if (!stream) return hangUp(isVideo ? '无法访问摄像头/麦克风，请允许权限' : '无法访问麦克风，请允许权限')
  own.stream = stream
  panel?.redraw()
  const servers = await asked
  if (call !== own) return
  try {
    const link = (own.link = new Peer(servers, stream, {
      describe: (sdp) => call === own && sendSignal({ t: 'sdp', sdp }),
      propose: (cand) => sendSignal({ t: 'ice', cand }),
      changed: () => follow(own),
    }))
    for (const signal of own.early.splice(0)) void link.take(signal)
    if (isCaller) await link.offer()
  } catch {
    if (call === own) hangUp('无法建立连接')
  }
}

function follow(own: Call) {
  const { state, remote } = own.link!
  if (state === 'failed' || state === 'disconnected') return hangUp('连接中断')
  if (own.sec === undefined && (remote || state === 'connected')) {
    own.sec = 0
    timers.seconds((seconds) => {
      own.sec = seconds
      // Talking counts as work: the session must not end for idleness during a long call.
      touchSession()
      panel?.redraw()
    })
  }
  panel?.redraw()
}

async function switchCamera(own: Call) {
  const { stream, link } = own
  if (!stream || !link) return
  const next = facing === 'environment' ? 'user' : 'environment'
  const other = await capture({ video: camera(next) })
  if (!other || call !== own) return stopTracks(other)
  const [old, track] = [stream.getVideoTracks()[0]!, other.getVideoTracks()[0]!]
  // A camera that the user has switched off stays off.
  track.enabled = old.enabled
  old.stop()
  own.stream = new MediaStream([...stream.getAudioTracks(), track])
  facing = next
  panel?.redraw()
  await link.sendVideo(track)
}

function finish(reason?: string) {
  timers.stop()
  if (call?.stage === 'talking') hearers.talk?.(false)
  call?.link?.close()
  stopTracks(call?.stream)
  panel?.close()
  call = panel = undefined
  endings.delete(hangUp)
  if (reason) toast(reason)
}

function panelOf(own: Call) {
  const { stage, mode, peerName, stream, link, sec } = own
  const isVideo = mode === 'video'
  const showsVideo = isVideo && stage === 'talking'
  const line = {
    calling: isVideo ? '视频呼叫中…' : '正在呼叫…',
    ringing: isVideo ? '邀请你视频通话…' : '邀请你语音通话…',
    talking: sec === undefined ? '接通中…' : '通话中',
  }[stage]
  const sign = stage === 'talking' ? '🎙' : isVideo ? '📹' : '📞'
  // The panel takes the focus itself: a key meant for the screen below must not decline the call.
  return html`<div class="real-call ${showsVideo ? 'with-video' : ''}" tabindex="-1" autofocus>
    ${showsVideo ? [video(link?.remote, 'far'), video(stream, 'near')] : nothing}
    <div class="peer">
      ${showsVideo ? nothing : html`<span class="sign" aria-hidden="true">${sign}</span>`}
      <h2>${peerName}</h2>
      <p role="status">${line}</p>
      ${sec === undefined ? nothing : html`<time class="num">${clockText(sec)}</time>`}
    </div>
    <div class="voice-controls">${controlsOf(own)}</div>
  </div>`
}

function controlsOf(own: Call) {
  if (own.stage === 'ringing')
    return html`${control('📵', '拒绝', reject, 'end')}${control('📞', '接听', () => accept(own), 'answer')}`
  const end = control('📵', '挂断', hangUp, 'end')
  if (own.stage === 'calling') return end
  const redraw = () => panel?.redraw()
  const forVideo = [trackSwitch('video', own.stream, redraw), control('🔄', '翻转', () => switchCamera(own))]
  return [trackSwitch('audio', own.stream, redraw), own.mode === 'video' ? forVideo : nothing, end]
}
