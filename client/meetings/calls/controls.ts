/** The round controls of calls and voice rooms. */
import { html, nothing } from 'lit-html'
import { busy } from '../../kit/page'
import './calls.css'

export function control(
  icon: string,
  label: string,
  act: () => unknown,
  look: '' | 'end' | 'answer' | 'thrown' = '',
) {
  return html`<button
    type="button"
    class="voice-control ${look}"
    aria-pressed=${look === 'thrown' ? 'true' : nothing}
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
  return track?.enabled === false ? control(off, label, flip, 'thrown') : control(on, label, flip)
}
