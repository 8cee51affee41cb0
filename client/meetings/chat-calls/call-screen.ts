/** The screen of a chat call and of a meeting: a head, the tiles of who takes part, and the controls. */
import { sheet } from '../../kit/dialogs'
import { face } from '../../kit/face'
import { video } from '../../kit/media'
import { html, type View, toast } from '../../kit/page'
import { row, rows } from '../../kit/records'
import { workingEmployees } from '../../org/people/employees'
import { drawScreen, passOver } from '../../shell/routing/routing'
import { showsDemo } from '../../shell/storage/lists'
import { clockText } from '../../../api/times'
import { roundButton } from '../on-device/call-controls'
import type { SimulatedCall } from './call'
import { fakeFeed } from './fake-feed'
import './call.css'

/**
 * Draws a call's screen from the state of the call object: head, tiles and controls. `showCall`
 * registers a drawing function that reads the call and asks `around()` anew each time, so a
 * control changes the call and the next drawing shows the result. The tiles form an even grid, one
 * enlarged picture with a strip, or a file on the stage with a strip. Whoever takes part is known
 * by name alone, which the enlarged picture and the guest list rely on too.
 */
const ME = '我'

/** What differs between a chat call and a meeting. */
interface Around {
  title: string
  /** Beside the clock. */
  tools: View
  /** A file that is shown in place of the tiles, which move into a strip. */
  stage?: View
  /** Between the tiles and the controls. */
  below?: View
  /** Before the control that hangs up. */
  more?: View
  /**
   * Runs for the "➕" that a voice call has where a video call switches cameras.
   */
  invite(): unknown
}

export function showCall(call: SimulatedCall, around: () => Around) {
  passOver()
  // `around` is called inside the drawing function, so its title and tools are as fresh as the
  // call's own fields.
  drawScreen(() => screen(call, around()))
  // Goes through the call's own `draw`, which also attaches the simulated feeds and, in a
  // subclass, may draw more.
  call.draw()
}

function screen(call: SimulatedCall, { title, tools, stage, below, more, invite }: Around) {
  const { mode, muted, camOff, spk } = call
  // `justFlipped` holds for 700 ms after a flip, so the button flashes briefly.
  const flip = { id: 'flip', look: call.justFlipped ? 'flash' : '' } as const
  // A call ended by the far end stays on the screen for about a second with its reason; `inert`
  // keeps its buttons from being used meanwhile.
  return html`<main class="on-device night always-dark party" ?inert=${call.ended}>
    <header>
      <div>
        <h1 class="one-line">${title}</h1>
        <p id="callState" class="one-line" role="status">${call.status}</p>
      </div>
      <span id="callTimer" class="num" role="timer">${clockText(call.dur)}</span>
      ${tools}
    </header>
    <div id="callGrid">${grid(call, stage)}</div>
    ${below}
    <footer>
      ${roundButton(muted ? '🔇' : '🎙', '静音', () => call.toggleMute(), { id: 'mute', pressed: muted })}
      ${
        mode === 'video' &&
        roundButton(camOff ? '🚫' : '📷', '关闭摄像头', () => call.toggleCam(), {
          id: 'cam',
          pressed: camOff,
        })
      }
      ${roundButton(spk ? '🔊' : '📱', '听筒', () => call.toggleSpk(), { id: 'spk', pressed: !spk })} ${more}
      ${roundButton('📵', '挂断', () => call.hangup(), { look: 'end' })}
      ${
        mode === 'video'
          ? roundButton('🔄', '切换摄像头', () => call.flipCam(), flip)
          : roundButton('➕', '邀请', invite, { id: 'add' })
      }
    </footer>
  </main>`
}

function grid(call: SimulatedCall, stage: View) {
  // The user comes first, then the far end, then those invited later.
  const names = [ME, ...call.others(), ...call.guests]
  const strip = (shown: string[], taps: boolean) =>
    html`<div class="party-strip">${shown.map((name) => tile(call, name, { taps }))}</div>`
  // A shared file goes before an enlarged picture, and its strip cannot be tapped.
  if (stage) return [stage, strip(names, false)]
  const isVideo = call.mode === 'video'
  // Alone in the call: with the demonstration on, a video call shows the user's picture in a box
  // of its own and a voice call shows no tile. Otherwise it is a plain tile.
  if (names.length === 1) {
    if (!showsDemo()) return tile(call, ME)
    return isVideo && html`<div id="localBox">${tile(call, ME)}</div>`
  }
  // A name that no longer takes part is not found, which brings back the grid.
  const focus = names.find((name) => name === call.focusName)
  if (!focus)
    return html`<div class="party-grid">${names.map((name) => tile(call, name, { taps: isVideo }))}</div>`
  // With three names and the second enlarged, the strip holds the first and the third.
  const rest = names.filter((name) => name !== focus)
  return [tile(call, focus, { taps: true, main: true }), strip(rest, true)]
}

function tile(call: SimulatedCall, name: string, { taps = false, main = false } = {}) {
  // Muting shows on the user's own tile alone. On the enlarged tile a hint on how to shrink it
  // takes this place.
  const mic = name === ME && call.muted ? '🔇' : '🎙'
  const content = html`${picture(call, name)}
    <span class="who one-line">${name}${main ? ' · 主画面' : ''}</span>
    <span class="mic">${main ? '点击还原' : mic}</span>
    ${call.answered && html`<span class="joined">已接通</span>`}`
  return taps
    ? html`<button class="party-tile" @click=${() => setFocus(call, name)}>${content}</button>`
    : html`<div class="party-tile">${content}</div>`
}

function picture({ mode, capture: { stream }, camOff, noCam }: SimulatedCall, name: string) {
  const initial = html`<i class="initial">${face('', name)}</i>`
  // The far end has no real stream, so video shows a simulated feed and voice the initial.
  if (name !== ME) return mode === 'video' ? fakeFeed(name) : initial
  // Needs a video track as well as a stream, as a voice call's stream may carry sound only.
  if (stream?.getVideoTracks().length && !camOff) return video(stream)
  // Names the lack only while there is no stream. A camera switched off by the user is reported in
  // its place.
  const lacking = noCam && !stream ? `摄像头/麦克风\n不可用${showsDemo() ? '（演示）' : ''}` : ''
  return [initial, html`<small class="lines">${camOff ? '摄像头已关闭' : lacking}</small>`]
}

function setFocus(call: SimulatedCall, name: string) {
  // A second tap on the enlarged name clears it, and the toast appears just for enlarging.
  call.focusName = call.focusName === name ? undefined : name
  if (call.focusName) toast(`已放大：${name}`)
}

/** Asks one more simulated person into a voice call. */
export function addMember(call: SimulatedCall) {
  const add = (name: string) => {
    call.guests.push(name)
    call.sheet?.close()
    toast(`已邀请 ${name} 加入`)
  }
  // `over` closes any sheet that is open and keeps this one as `call.sheet`; that is how `add` can
  // close it, and why it goes when the call stops.
  call.over(() =>
    sheet('邀请加入通话', () => [
      html`<p class="note">多人语音 / 视频通话</p>`,
      rows(
        workingEmployees()
          .slice(0, 8)
          .map(({ name }) => row({ icon: face('', name), title: name, end: '＋', open: () => add(name) })),
      ),
    ]),
  )
}
