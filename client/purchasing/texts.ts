/** The texts of purchasing's tables and cards, and what stands there for who may not read them. */
import type { Colour } from '../kit/colours'
import { html, locked, note, page, type View } from '../kit/page'
import { field } from '../kit/form'
import { drawPage } from '../shell/routing/routing'
import { enteredIn } from '../shell/words/hints'
import { vendorChoices, VENDORS } from '../warehouse/vendors'
import './purchasing.css'

type Hue = Exclude<Colour, `#${string}`>

/** A small line under a cell's text. */
export const below = (text: View, colour: Hue = 'gray') =>
  html`<small class="under toned ${colour}">${text}</small>`

/** A cell's text that may wrap. The best offer's highlights its line of the table. */
export function named(text: View, isBest = false) {
  return html`<span class="wraps ${isBest ? 'pur-best' : ''}">${text}</span>`
}

export const hint = (text: View) => !!text && note(text)

export const barred = (...pieces: unknown[]) => pieces.filter(Boolean).join(' ｜ ')

/** From whom a price comes. */
export const supplierField = () =>
  field.select('供应商', vendorChoices(), {
    value: VENDORS[0]?.id,
    required: true,
    none: '暂无供应商档案',
    note: enteredIn('供应商档案', 'vVendors', VENDORS),
  })

/** Stands in place of a screen for who lacks the price right. */
export function lockPanel(head: Parameters<typeof page>[0], text: string, why: string, ...below: View[]) {
  drawPage(head, locked(text, why, '需要查看请联系管理员开通「金额权限」。'), ...below)
}
