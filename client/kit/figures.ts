import { html, nothing, type TemplateResult } from 'lit-html'
import type { View } from './page'

export type Colour = 'blue' | 'green' | 'yellow' | 'amber' | 'red' | 'pur' | 'gray'

const grouped = new Intl.NumberFormat('zh-CN', { maximumFractionDigits: 3 })

/** 186000 → 186,000; a text comes back unchanged. */
export function fmt(value: number | string): string {
  return typeof value === 'number' ? grouped.format(value) : value
}

/** A small coloured chip. */
export function tag(text: View, colour: Colour = 'gray'): TemplateResult {
  return html`<span class="tag ${colour}">${text}</span>`
}

/** A figure card; the mark `wn` warns, `dn` means danger. */
export function kpi(
  label: View,
  value: View,
  unit?: View,
  sub?: View,
  mark?: 'wn' | 'dn' | '',
): TemplateResult {
  return html`<div class="kpi ${mark ?? ''}">
    <label>${label}</label><strong>${value}${unit ? html`<small>${unit}</small>` : nothing}</strong>
    ${sub ? html`<p>${sub}</p>` : nothing}
  </div>`
}

export function kpis(...cards: View[]): TemplateResult {
  return html`<div class="kpis">${cards}</div>`
}

/** A labelled bar, filled to the share that `value` has of `max`. */
export function barRow(
  label: View,
  value: number,
  max: number,
  colour: Colour = 'blue',
  text: View = fmt(value),
): TemplateResult {
  const share = Math.min(100, Math.max(4, Math.round((value / max) * 100) || 0))
  return html`<div class="bar ${colour}">${label}<i .style=${`--share: ${share}%`}></i><b>${text}</b></div>`
}

const ORDER_COLOURS: Record<string, Colour> = {
  待报价: 'amber',
  待排产: 'blue',
  生产中: 'green',
  待备料: 'pur',
  待审核: 'amber',
  已完成: 'green',
}

/** The chip colour of a sales order's status. */
export function stColor(status: string): Colour {
  return ORDER_COLOURS[status] ?? 'gray'
}
