/** What several of purchasing's screens draw and do alike. */
import { html, nothing } from 'lit-html'
import { round, yuan } from '../../api/money'
import { inUnit } from '../../api/warehouse/units'
import type { Colour } from '../kit/colours'
import { isMeant } from '../kit/dialogs'
import { locked, note, page, type View } from '../kit/page'
import { field } from '../kit/form'
import { drawPage } from '../shell/routing/routing'
import { enteredIn } from '../shell/words/hints'
import { WEIGHTS } from '../production/goods'
import { MATERIALS } from '../warehouse/materials/records'
import { stockRowOf } from '../warehouse/stock/records'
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

/** One line with a text at each end. */
export const pair = (left: View, right: View) =>
  html`<span class="pur-pair"><span>${left}</span><span>${right}</span></span>`

export const hint = (text: View) => (text ? note(text) : nothing)

export const barred = (...pieces: unknown[]) => pieces.filter(Boolean).join(' ｜ ')

/** From whom a price comes. */
export const supplierField = () =>
  field.select('供应商', vendorChoices(), {
    value: VENDORS[0]?.id,
    required: true,
    none: '暂无供应商档案',
    note: enteredIn('供应商档案', 'vVendors', VENDORS),
  })

/** What one of the goods costs at other times, in that unit; nothing where nobody has priced them, or may see that. */
export function usualPrice(sku: string, unit: string) {
  const price = MATERIALS.by('sku').get(sku)?.price ?? 0
  const each = inUnit(1, unit, stockRowOf(sku)?.unit ?? unit, WEIGHTS.by('sku').get(sku)?.kg) ?? 0
  return round(price * each, 4) || undefined
}

/** Whether a price far above the usual one was meant: it may be a slip of the finger. */
export async function isPriceMeant(goods: { sku?: string; name: string; unit: string; price: number }) {
  const { sku = '', name, unit, price } = goods
  const usual = usualPrice(sku, unit)
  const far = `${name} 平时 ${yuan(usual ?? 0)}/${unit}，这次 ${yuan(price)}/${unit}\n确认单价没有填错？`
  return !usual || isMeant(price, 3 * usual, far)
}

/** Stands in place of a screen for who lacks the price right. */
export function lockPanel(head: Parameters<typeof page>[0], text: string, why: string, ...below: View[]) {
  drawPage(head, locked(text, why, '需要查看请联系管理员开通「金额权限」。'), ...below)
}
