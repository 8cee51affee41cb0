/** A faint text over the whole page, so that a photo of the screen can be traced to who took it. */
import { html } from '../../kit/page'
import { render } from 'lit-html'
import { ymd } from '../../kit/dates'
import { $ } from '../../kit/dom'
import { BRAND, state } from '../session/user'

let guard: ReturnType<typeof setInterval> | undefined

function watermarkText() {
  return `${BRAND} · ${state.user || '—'} · ${ymd()}`
}

export function drawWatermark() {
  $('#__wm')?.remove()
  const layer = document.createElement('div')
  layer.id = '__wm'
  layer.setAttribute('aria-hidden', 'true')
  const text = watermarkText()
  render(
    html`<div>${Array.from({ length: piecesOf(screen) }, () => html`<span>${text}</span>`)}</div>`,
    layer,
  )
  document.body.append(layer)
  clearInterval(guard)
  guard = setInterval(() => {
    const piece = $('#__wm span')
    if (piece ? piece.textContent !== watermarkText() : state.user) drawWatermark()
  }, 4000)
}

/** Enough for the tilted block behind a window that fills the screen; each piece takes some 190 by 78 pixels. */
function piecesOf({ width, height }: Screen) {
  return Math.max(80, Math.ceil((1.8 * width * 1.8 * height) / (190 * 78)))
}

export function startWatermark() {
  setTimeout(drawWatermark, 500)
}
