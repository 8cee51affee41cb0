/** What the screens about devices, patrols and quality share. */
import './equipment.css'
import { html } from 'lit-html'
import type { Reply } from '../../api/contract'
import { empty, type View } from '../kit/page'
import { here, redrawInPlace } from '../shell/routing'
import { saved } from '../shell/saving'

/** Sends an action and tells how it went. The screen is read anew after a refusal too, since it may have been stale. */
export async function act<Data>(request: Promise<Reply<Data>>, done?: string | ((data: Data) => string)) {
  await here(saved(request, { alert: true, done }))
  await redrawInPlace()
}

/** Whoever enters readings and downtimes on the boards. */
export const RECORDING = { module: ['device', 'mes'], edit: true } as const

export const small = (text: View) => html`<small class="dev-small">${text}</small>`

/** `wide` leaves room for two figures behind each bar. */
export const bars = (list: View[], wide = false) =>
  list.length ? html`<div class="dev-bars ${wide ? 'two-figures' : ''}">${list}</div>` : empty('暂无数据')
