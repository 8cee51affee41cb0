/** A voice or video call with one colleague. Its panel lies over whatever screen is open. */
import type { CallMode, CallNews, CallSignal } from '../../../api/meetings/calls'
import { type Layer, layer, say } from '../../kit/dialogs'
import { drawAgain } from '../../kit/following'
import { capture, stopTracks, video } from '../../kit/media'
import { Timers } from '../../kit/timers'
import { html, toast } from '../../kit/page'
import { endings } from '../../shell/routing/endings'
import { touchSession } from '../../shell/ways-in/lockout'
import { clockText } from '../../../api/times'
import { namedRound } from '../on-device/call-controls'
import { trackSwitch } from './controls'
import './calls.css'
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

let currentCall: Call | undefined
let panel: Layer | undefined
const timers = new Timers()
/** The camera that was chosen last is the next call's too. */
let facing: 'user' | 'environment' = 'user'

export async function callUser(peer: number, name: string, mode: CallMode) {
  if (!isReady()) {
    connect()
    return say('正在连接通话服务，请稍候重试')
  }
  if (currentCall) return say('当前已有通话')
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
  currentCall = next
  endings.add(hangUp)
  panel = layer(() => panelOf(next), { id: 'vcPanel', as: 'full', firm: true })
}

function sendSignal(signal: CallSignal) {
  if (currentCall) send({ ...signal, to: currentCall.peer, callId: currentCall.callId })
}

const ENDED = { reject: '对方已拒绝', busy: '对方正在通话中', offline: '对方不在线', hangup: '对方已挂断' }

hearers.call = (news) => {
  if (news.t === 'call') return ring(news)
  if (currentCall && !belongsTo(currentCall, news)) return
  switch (news.t) {
    case 'accept':
      return currentCall?.stage === 'calling' && talk(currentCall, true)
    case 'sdp':
    case 'ice':
      return currentCall?.link ? currentCall.link.take(news) : currentCall?.early.push(news)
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
  if (currentCall) return send({ t: 'busy', to: from, callId })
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

function accept(call: Call) {
  if (call.stage !== 'ringing') return
  sendSignal({ t: 'accept', mode: call.mode })
  void talk(call, false)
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

async function talk(call: Call, isCaller: boolean) {
  const isVideo = call.mode === 'video'
  call.stage = 'talking'
  hearers.talk?.(true)
  const asked = iceServers()
  const stream = await capture({ audio: true, video: isVideo && camera(facing) })
  // The call may have ended while the user was asked for the permission.
  if (currentCall !== call) return stopTracks(stream)
  if (!stream) return hangUp(isVideo ? '无法访问摄像头/麦克风，请允许权限' : '无法访问麦克风，请允许权限')
  call.stream = stream
  drawAgain()
  const servers = await asked
  if (currentCall !== call) return
  try {
    const link = (call.link = new Peer(servers, stream, {
      describe: (sdp) => currentCall === call && sendSignal({ t: 'sdp', sdp }),
      propose: (cand) => sendSignal({ t: 'ice', cand }),
      changed: () => follow(call),
    }))
    for (const signal of call.early.splice(0)) void link.take(signal)
    if (isCaller) await link.offer()
  } catch {
    if (currentCall === call) hangUp('无法建立连接')
  }
}

function follow(call: Call) {
  const { state, remote } = call.link!
  if (state === 'failed' || state === 'disconnected') return hangUp('连接中断')
  if (call.sec === undefined && (remote || state === 'connected')) {
    call.sec = 0
    timers.seconds((seconds) => {
      call.sec = seconds
      // Talking counts as work: the session must not end for idleness during a long call.
      touchSession()
      drawAgain()
    })
  }
  drawAgain()
}

async function switchCamera(call: Call) {
  const { stream, link } = call
  if (!stream || !link) return
  const next = facing === 'environment' ? 'user' : 'environment'
  const other = await capture({ video: camera(next) })
  if (!other || currentCall !== call) return stopTracks(other)
  const [old, track] = [stream.getVideoTracks()[0]!, other.getVideoTracks()[0]!]
  // A camera that the user has switched off stays off.
  track.enabled = old.enabled
  old.stop()
  call.stream = new MediaStream([...stream.getAudioTracks(), track])
  facing = next
  await link.sendVideo(track)
}

function finish(reason?: string) {
  timers.stop()
  if (currentCall?.stage === 'talking') hearers.talk?.(false)
  currentCall?.link?.close()
  stopTracks(currentCall?.stream)
  panel?.close()
  currentCall = panel = undefined
  endings.delete(hangUp)
  if (reason) toast(reason)
}

function panelOf(call: Call) {
  const { stage, mode, peerName, stream, link, sec } = call
  const isVideo = mode === 'video'
  const showsVideo = isVideo && stage === 'talking'
  const line = {
    calling: isVideo ? '视频呼叫中…' : '正在呼叫…',
    ringing: isVideo ? '邀请你视频通话…' : '邀请你语音通话…',
    talking: sec === undefined ? '接通中…' : '通话中',
  }[stage]
  const sign = stage === 'talking' ? '🎙' : isVideo ? '📹' : '📞'
  // The panel takes the focus itself: a key meant for the screen below must not decline the call.
  return html`<div class="callee night always-dark" tabindex="-1" autofocus>
    ${showsVideo ? [video(link?.remote, 'far'), video(stream, 'near')] : html`<i class="initial" aria-hidden="true">${sign}</i>`}
    <h2>${peerName}</h2>
    <p role="status">${line}</p>
    ${sec !== undefined && html`<time class="num">${clockText(sec)}</time>`}
    <footer class="rounds">${controlsOf(call)}</footer>
  </div>`
}

function controlsOf(call: Call) {
  if (call.stage === 'ringing')
    return [
      namedRound('📵', '拒绝', reject, { look: 'end' }),
      namedRound('📞', '接听', () => accept(call), { look: 'answer' }),
    ]
  const end = namedRound('📵', '挂断', hangUp, { look: 'end' })
  if (call.stage === 'calling') return end
  const forVideo = [trackSwitch('video', call.stream), namedRound('🔄', '翻转', () => switchCamera(call))]
  return [trackSwitch('audio', call.stream), call.mode === 'video' && forVideo, end]
}
