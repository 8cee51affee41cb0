import { html, type TemplateResult } from 'lit-html'
import type { View } from './page'
import { toast } from './toast'

type Look = '' | 'main' | 'danger' | 'small' | 'small main' | 'small danger'

/** A button that rests until what it started has finished: a double tap does nothing twice. */
export function button(text: View, act: () => unknown, look: Look = '', meanwhile?: string): TemplateResult {
  return html`<button
    type="button"
    class="btn ${look}"
    @click=${(event: MouseEvent) => busy(event.currentTarget as HTMLElement, act, meanwhile)}
  >
    ${text}
  </button>`
}

/** As `button`, with the look of a link within a text or at the right of a card's title. */
export function link(text: View, act: () => unknown): TemplateResult {
  return html`<button
    type="button"
    class="link"
    @click=${(event: MouseEvent) => busy(event.currentTarget as HTMLElement, act)}
  >
    ${text}
  </button>`
}

/** Runs the work while the element is marked busy, showing `meanwhile` in its place; ignored if it is busy. */
export async function busy(element: HTMLElement | null, act: () => unknown, meanwhile = '') {
  if (element?.ariaBusy === 'true') return
  const work = act()
  if (!(work instanceof Promise)) return
  if (element) {
    element.ariaBusy = element.ariaDisabled = 'true'
    element.dataset.busy = meanwhile
  }
  try {
    await work
  } catch (error) {
    toast('操作没有完成，请重试', false)
    throw error
  } finally {
    if (element) {
      element.ariaBusy = element.ariaDisabled = null
      delete element.dataset.busy
    }
  }
}

/** Buttons side by side, sharing the width. */
export function actions(...buttons: View[]): TemplateResult {
  return html`<div class="actions">${buttons}</div>`
}

/** The last part of a page: its buttons stay in sight at the bottom while the page scrolls. */
export function actionBar(...buttons: View[]): TemplateResult {
  return html`<div class="actions bar-below">${buttons}</div>`
}
