/** Tells the merchant of new orders while the back office is open. */
import { html, render } from 'lit-html'
import { $ } from '../../kit/dom'
import { apiGet } from '../../shell/rest'
import { here, leaving } from '../../shell/routing'

const POLL_EVERY = 20_000
const BAR_STAYS = 12_000

/** `heard` runs when new orders have come in, `look` when the merchant asks to see them. */
export function watchForOrders({ heard, look }: Record<'heard' | 'look', () => unknown>) {
  let known: number | undefined
  const poll = async () => {
    const reply = await here(apiGet('/shop/stats'))
    if (!reply.ok) return
    const { received } = reply.data
    const fresh = received - (known ??= received)
    if (fresh <= 0) return
    known = received
    beep()
    showBar(fresh, look)
    heard()
  }
  // The first answer only tells how many there are already.
  void poll()
  const timer = setInterval(poll, POLL_EVERY)
  leaving(() => clearInterval(timer))
}

function showBar(count: number, look: () => unknown) {
  $('.order-alert')?.remove()
  const bar = Object.assign(document.createElement('div'), { className: 'order-alert', role: 'alert' })
  render(html`🔔 有 ${count} 个新订单！<button @click=${() => (bar.remove(), look())}>去看 ›</button>`, bar)
  document.body.append(bar)
  // In the browser's top layer the bar stands above sheets too.
  if ('popover' in bar) {
    bar.popover = 'manual'
    bar.showPopover()
  }
  setTimeout(() => bar.remove(), BAR_STAYS)
}

function beep() {
  try {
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
