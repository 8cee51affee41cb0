/** A bar across the top of the page, with a sound, for what can't wait. */
import { html } from './page'
import { render } from 'lit-html'
import { $ } from './dom'
import './styles/alert-bar.css'

interface Manner {
  /** For so many milliseconds. Without it, the bar stays until its button is pressed. */
  stays?: number
  /** Good news needs no sound. */
  calm?: boolean
}

/** Several stand below each other: what goes by itself never hides what somebody has to see. */
export function alertBar(text: string, label: string, act: () => unknown, { stays, calm }: Manner = {}) {
  const bar = Object.assign(document.createElement('div'), { className: 'alert-bar', role: 'alert' })
  bar.classList.toggle('calm', calm === true)
  render(html`<span>${text}</span><button @click=${() => (bar.remove(), act())}>${label}</button>`, bar)
  const bars = $('.alert-bars') ?? document.createElement('div')
  bars.className = 'alert-bars'
  if (stays) bars.append(bar)
  else bars.prepend(bar)
  document.body.append(bars)
  // In the browser's top layer the bars stand above sheets too, also above one that was opened since the last.
  if ('popover' in bars) {
    bars.popover = 'manual'
    bars.showPopover()
  }
  if (stays) setTimeout(() => bar.remove(), stays)
  if (!calm) beep()
  return bar
}

function beep() {
  try {
    // A browser lets a page vibrate only after the user has touched it.
    if (navigator.userActivation?.hasBeenActive) navigator.vibrate?.([300, 200, 300])
    const audio = new AudioContext()
    for (const delay of [0, 0.18, 0.36]) {
      const start = audio.currentTime + delay
      const [tone, volume] = [new OscillatorNode(audio, { frequency: 880 }), new GainNode(audio)]
      volume.gain
        .setValueAtTime(0.001, start)
        .exponentialRampToValueAtTime(0.28, start + 0.02)
        .exponentialRampToValueAtTime(0.001, start + 0.16)
      tone.connect(volume).connect(audio.destination)
      tone.start(start)
      tone.stop(start + 0.18)
    }
    setTimeout(() => audio.close().catch(() => {}), 900)
  } catch {
    // A device without sound still shows the bar.
  }
}
