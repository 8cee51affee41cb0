/** The round controls and the clock of calls and voice rooms. */
import { html, nothing } from 'lit-html'
import { busy } from '../../kit/buttons'
import './calls.css'

export function control(
  icon: string,
  label: string,
  act: () => unknown,
  look: '' | 'end' | 'answer' | 'off' = '',
) {
  return html`<button
    type="button"
    class="voice-control ${look}"
    aria-pressed=${look === 'off' ? 'true' : nothing}
    @click=${(event: Event) => busy(event.currentTarget as HTMLElement, act)}
  >
    <span aria-hidden="true">${icon}</span>${label}
  </button>`
}

const SWITCHES = {
  audio: { label: '静音', on: '🎤', off: '🔇' },
  video: { label: '摄像头', on: '📷', off: '🚫' },
}

/** Switches the microphone or the camera. The track stays in its connections and sends silence or black. */
export function trackSwitch(kind: 'audio' | 'video', stream: MediaStream | undefined, redraw: () => void) {
  const { label, on, off } = SWITCHES[kind]
  const track = stream?.getTracks().find((each) => each.kind === kind)
  const flip = () => {
    if (track) track.enabled = !track.enabled
    redraw()
  }
  return track?.enabled === false ? control(off, label, flip, 'off') : control(on, label, flip)
}

/** Minutes and seconds since then: 61:00 after 61 minutes. */
export function elapsed(since: number) {
  const seconds = Math.round((Date.now() - since) / 1000)
  return [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, '0')).join(':')
}
