/** What several of purchasing's screens draw and do alike. */
import { html, nothing } from 'lit-html'
import type { Edit } from '../../api/edits'
import type { PurchasePrice } from '../../api/purchasing/orders/orders'
import type { Colour } from '../kit/colours'
import { askText } from '../kit/dialogs'
import { locked, note, page, type View } from '../kit/page'
import { drawPage, redraw } from '../shell/routing'
import { saved } from '../shell/saving'
import './purchasing.css'

type Hue = Exclude<Colour, `#${string}`>

/** A small line under a cell's text. */
export const below = (text: View, colour: Hue = 'gray') =>
  html`<small class="under toned ${colour}">${text}</small>`

/** A cell's text that may wrap. The best offer's highlights its line of the table. */
export function named(text: View, isBest = false) {
  return html`<span class="wraps ${isBest ? 'pur-best' : ''}">${text}</span>`
}

/** One line with a text at each end. */
export const pair = (left: View, right: View) =>
  html`<span class="pur-pair"><span>${left}</span><span>${right}</span></span>`

export const stack = (...parts: View[]) => html`<div class="pur-stack">${parts}</div>`
export const hint = (text: View) => (text ? note(text) : nothing)

export const barred = (...pieces: unknown[]) => pieces.filter(Boolean).join(' ｜ ')

/** Asks for the right price, and stores the edit of it by `save`. */
export async function correctPrice(
  price: number,
  save: (edit: Edit<PurchasePrice>) => Parameters<typeof saved>[0],
) {
  const now = Number(await askText('单价录错了？请输入正确的单价（元）', String(price)))
  if (now)
    await saved(save({ was: { price }, now: { price: now } }), {
      done: '单价已更正，库存、成本和应付随之更正',
      next: redraw,
    })
}

/** Stands in place of a screen for who lacks the price right. */
export function lockPanel(head: Parameters<typeof page>[0], text: string, why: string, ...below: View[]) {
  drawPage(head, locked(text, why, '需要查看请联系管理员开通「金额权限」。'), ...below)
}
