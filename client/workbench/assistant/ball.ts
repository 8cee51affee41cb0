/** The floating ball that opens the assistant. It is all of the assistant that loads with a session. */
import './ball.css'
import { busy } from '../../kit/page'
import { $ } from '../../kit/dom'
import { device } from '../../shell/storage/device'

/** The ball's left and top edge, in pixels. */
type Place = { l: number; t: number }

export function showBall() {
  if ($('#aiFab')) return
  const ball = Object.assign(document.createElement('button'), {
    id: 'aiFab',
    className: 'no-print',
    textContent: 'AI',
    ariaLabel: 'AI 智能助手',
  })
  const stored = device.read<Partial<Place>>('ly_ai_fab', {})
  if (typeof stored.l === 'number') put(ball, { l: stored.l, t: Number(stored.t) || 0 })
  makeMovable(ball, () => busy(ball, async () => (await import('./panel')).openPanel()))
  // Inside the application's frame it is hidden behind the sign-in card, and rests while a session ends.
  $('#app')!.append(ball)
}

/** The style sheet keeps the ball inside the window, also after the device has been turned. */
function put(ball: HTMLElement, { l, t }: Place) {
  ball.classList.add('placed')
  ball.style.setProperty('--left', `${l}px`)
  ball.style.setProperty('--top', `${t}px`)
}

function makeMovable(ball: HTMLElement, tapped: () => unknown) {
  let press: { x: number; y: number; corner: DOMRect } | undefined
  let moved = false
  ball.addEventListener('pointerdown', ({ button, pointerId, x, y }) => {
    if (button !== 0) return
    press = { x, y, corner: ball.getBoundingClientRect() }
    moved = false
    ball.setPointerCapture(pointerId)
  })
  ball.addEventListener('pointermove', ({ x, y }) => {
    if (!press) return
    const [across, down] = [x - press.x, y - press.y]
    moved ||= Math.abs(across) > 6 || Math.abs(down) > 6
    if (moved) put(ball, { l: press.corner.left + across, t: press.corner.top + down })
  })
  ball.addEventListener('lostpointercapture', () => {
    press = undefined
    const { left, top } = ball.getBoundingClientRect()
    if (moved) device.write('ly_ai_fab', { l: left, t: top })
  })
  // Dragging the ball from the left edge is no swipe back.
  ball.addEventListener('touchstart', (event) => event.stopPropagation(), { passive: true })
  // The end of a drag is a click too; one by the keyboard has no `detail`.
  ball.addEventListener('click', ({ detail }) => (moved && detail ? undefined : tapped()))
}
