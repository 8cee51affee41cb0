/** A faint text over the whole page, so that a photo of the screen can be traced to who took it. */
import { html, render } from 'lit-html'
import { ymd } from '../kit/dates'
import { $ } from '../kit/dom'
import { BRAND, state } from './state'

let guard: ReturnType<typeof setInterval> | undefined

export function wmText() {
  return `${BRAND} · ${state.user || '—'} · ${ymd()}`
}

export function wmRender() {
  $('#__wm')?.remove()
  const layer = document.createElement('div')
  layer.id = '__wm'
  layer.setAttribute('aria-hidden', 'true')
  const text = wmText()
  render(html`<div>${Array.from({ length: 80 }, () => html`<span>${text}</span>`)}</div>`, layer)
  document.body.append(layer)
  clearInterval(guard)
  guard = setInterval(() => {
    const piece = $('#__wm span')
    if (piece ? piece.textContent !== wmText() : state.user) wmRender()
  }, 4000)
}

export function wmStart() {
  setTimeout(wmRender, 500)
}
